/*
 * Finds 2D codes in a luma plane and draws a text as the squares of a QR code, both with ZXing.
 * The functions share no state, and their results are copies, so nothing returned points into the
 * picture or into ZXing's objects.
 */
#include "board/codec/codes.h"

#define ZX_USE_UTF8 // texts come as std::string
#include <ZXing/BitMatrix.h>
#include <ZXing/MultiFormatWriter.h>
#include <ZXing/ReadBarcode.h>

namespace board {

std::vector<FoundCode> findCodes(const Plane &luma)
{
    ZXing::ImageView image(luma.data, luma.width, luma.height, ZXing::ImageFormat::Lum,
                           luma.stride);
    ZXing::DecodeHints hints;
    // Linear bar codes are left out of the search, and at most 10 codes come back from a picture.
    hints.setFormats(ZXing::BarcodeFormat::MatrixCodes);
    hints.setMaxNumberOfSymbols(10);
    std::vector<FoundCode> codes;
    for (const ZXing::Result &result : ZXing::ReadBarcodes(image, hints)) {
        FoundCode code = {result.text(), {}, result.orientation()};
        for (u32 i = 0; i < std::size(code.corners); i++)
            code.corners[i] = {result.position()[i].x, result.position()[i].y};
        codes.push_back(std::move(code));
    }
    return codes;
}

CodeSquares drawCode(const std::string &text)
{
    ZXing::MultiFormatWriter writer(ZXing::BarcodeFormat::QRCode);
    // The margin is 4 squares on each side, so the smallest code of 21 squares gives 29 rows of
    // 29.
    writer.setEncoding(ZXing::CharacterSet::UTF8).setMargin(4);
    ZXing::BitMatrix code = writer.encode(text, 0, 0); // a pixel for each square
    CodeSquares squares(code.height(), std::vector<bool>(code.width()));
    for (int y = 0; y < code.height(); y++)
        for (int x = 0; x < code.width(); x++)
            squares[y][x] = code.get(x, y);
    return squares;
}

} // namespace board
