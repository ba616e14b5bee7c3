// BMP pictures of 8, 24 and 32 bits, stored bottom-up without compression or palette.
#include "capture/jdec_bmp.h"

#include <cstring>

#include "capture/jdec_picture.h"
#include "platform/align.h"
#include "platform/colour_pixel.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "jdec_drv");

namespace {

constexpr u32 headerSize = 54;
constexpr u16 bmpType = 0x4D42; // "BM"

struct BmpHeader {
    u16 type;
    u32 fileSize;
    u16 dataOffset; // the low half of the field
    u32 infoSize;
    i32 width;
    i32 height;
    u16 bitCount;
    u32 imageSize;

    u32 pixelBytes() const { return bitCount / 8; }
    /** What pixels without gaps take. */
    i64 packedSize() const { return i64(pixelBytes()) * width * height; }
};

template <typename T>
T readField(const u8 *file, u32 offset)
{
    T value;
    memcpy(&value, file + offset, sizeof(value));
    return value;
}

BmpHeader readHeader(const u8 *file)
{
    return {
        .type = readField<u16>(file, 0),
        .fileSize = readField<u32>(file, 2),
        .dataOffset = readField<u16>(file, 10),
        .infoSize = readField<u32>(file, 14),
        .width = readField<i32>(file, 18),
        .height = readField<i32>(file, 22),
        .bitCount = readField<u16>(file, 28),
        .imageSize = readField<u32>(file, 34),
    };
}

/** Pictures stored top-down (with a negative height) are refused too. */
bool holdsItsPixels(const BmpHeader &header, u32 fileLength)
{
    return header.width > 0 && header.height > 0 &&
           i64(fileLength) - header.dataOffset >= header.packedSize();
}

/** One row of luma, and of chroma for every second row. A pixel of one byte is a grey level. */
template <u32 PixelBytes>
void convertRow(const u8 *pixel, u32 width, u8 *luma, u8 *chroma)
{
    for (u32 x = 0; x < width; x++, pixel += PixelBytes) {
        dsp::Rgb colour = {pixel[2 % PixelBytes], pixel[1 % PixelBytes], pixel[0]};
        luma[x] = dsp::lumaOf(colour);
        if (chroma && x % 2 == 0) {
            chroma[x] = dsp::uOf(colour);
            chroma[x + 1] = dsp::vOf(colour);
        }
    }
}

using ConvertRow = void (*)(const u8 *pixel, u32 width, u8 *luma, u8 *chroma);

ConvertRow converterFor(u32 pixelBytes)
{
    switch (pixelBytes) {
    case 1:
        return convertRow<1>;
    case 3:
        return convertRow<3>;
    case 4:
        return convertRow<4>;
    }
    return nullptr;
}

} // namespace

i32 Jdec_drvBmpParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight)
{
    if (!pPic->virAddr[0] || pPic->bufLen < headerSize) {
        LOG_ERROR("bmp input null err ! %x %d", uintptr_t(pPic->virAddr[0]), pPic->bufLen);
        return -1;
    }
    BmpHeader header = readHeader(pPic->virAddr[0]);
    if (header.type != bmpType) {
        LOG_ERROR("bfType : %x ", header.type);
        return -1;
    }
    if (!holdsItsPixels(header, pPic->bufLen)) {
        LOG_ERROR("1 %x, %d %d %d %d %d  %d %d %d", header.type, header.fileSize, header.infoSize,
                  header.imageSize, header.width, header.height, pPic->bufLen, header.dataOffset,
                  header.pixelBytes());
        return -1;
    }
    *pWidth = dsp::alignDown(header.width, 2);
    *pHeight = dsp::alignDown(header.height, 2);
    return 0;
}

i32 Jdec_drvSoftBmpProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!pPic->virAddr[0] || pPic->bufLen < headerSize) {
        LOG_ERROR("!!!");
        return -1;
    }
    BmpHeader header = readHeader(pPic->virAddr[0]);
    ConvertRow convert = converterFor(header.pixelBytes());
    if (!convert) {
        LOG_ERROR("not 1 or 3 or 4 chans bmp not support chans %d !!!!", header.pixelBytes());
        return -1;
    }
    if (header.type != bmpType) {
        LOG_ERROR("bfType : %x ", header.type);
        return -1;
    }
    if (!holdsItsPixels(header, pPic->bufLen)) {
        LOG_ERROR("1 %x, %d %d %d %d %d  %d %d", header.type, header.fileSize, header.infoSize,
                  header.imageSize, header.width, header.height, pPic->bufLen, header.dataOffset);
        return -1;
    }

    // Rows are stored in whole words. A file that is too short for that has rows without gaps, as
    // our own writer stores them.
    u32 dataLength = pPic->bufLen - header.dataOffset;
    u32 rowBytes = header.pixelBytes() * header.width;
    u32 paddedBytes = dsp::alignUp(rowBytes, 4);
    if (u64(paddedBytes) * (header.height - 1) + rowBytes <= dataLength)
        rowBytes = paddedBytes;

    // An 8-bit picture is as wide as its stored rows.
    bool showsWholeRows = header.pixelBytes() == 1 && u64(rowBytes) * header.height <= dataLength;
    u32 width = showsWholeRows ? rowBytes : header.width;
    dsp::DecodedLayout layout(width, header.height, pOut->align);
    if (!layout.fits(*pOut)) {
        LOG_ERROR("decbuf not enough %d < %d", pOut->bufLen, u32(layout.size()));
        return -1;
    }

    // The bottom row comes first; of an odd height the topmost row is left out.
    const u8 *row = pPic->virAddr[0] + header.dataOffset + u64(rowBytes) * (layout.height - 1);
    u8 *luma = pOut->virAddr[0];
    u8 *chroma = luma + layout.lumaSize();
    for (u32 y = 0; y < layout.height; y++, row -= rowBytes, luma += layout.stride) {
        convert(row, layout.width, luma, y % 2 == 0 ? chroma : nullptr);
        if (y % 2 == 0)
            chroma += layout.stride;
    }
    layout.describe(*pOut);
    return 0;
}
