// BMP pictures of 8, 24 and 32 bits, stored bottom-up without compression or palette.
#include "picture/jdec_bmp.h"

#include "picture/bmp.h"
#include "picture/colour_pixel.h"
#include "picture/jdec_picture.h"
#include "platform/align.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "jdec_drv");

namespace {

using dsp::BmpHeader;

u32 pixelBytesOf(const BmpHeader &header)
{
    return header.bitCount / 8;
}

/** Pictures stored top-down (with a negative height) are refused too. */
bool holdsItsPixels(const BmpHeader &header, u32 fileLength)
{
    const i64 dataLength = i64(fileLength) - header.dataOffset;
    const u32 pixelBytes = pixelBytesOf(header);
    // Divided: the product of three hostile numbers leaves 64 bits.
    return header.width > 0 && header.height > 0 && dataLength >= 0 &&
           (pixelBytes == 0 || i64(header.width) * header.height <= dataLength / pixelBytes);
}

using ConvertRow = void (*)(const u8 *pixel, u32 width, u8 *luma, u8 *chroma);

ConvertRow converterFor(u32 pixelBytes)
{
    switch (pixelBytes) {
    case 1:
        return dsp::convertBgrRow<1>;
    case 3:
        return dsp::convertBgrRow<3>;
    case 4:
        return dsp::convertBgrRow<4>;
    }
    return nullptr;
}

} // namespace

i32 Jdec_drvBmpParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight)
{
    if (!pPic->virAddr[0] || pPic->bufLen < sizeof(BmpHeader)) {
        LOG_ERROR("bmp input null err ! %x %d", uintptr_t(pPic->virAddr[0]), pPic->bufLen);
        return -1;
    }
    BmpHeader header = dsp::readBmpHeader({pPic->virAddr[0], pPic->bufLen});
    if (header.type != dsp::bmpType) {
        LOG_ERROR("bfType : %x ", header.type);
        return -1;
    }
    if (!holdsItsPixels(header, pPic->bufLen)) {
        LOG_ERROR("1 %x, %d %d %d %d %d  %d %d %d", header.type, header.fileSize, header.infoSize,
                  header.imageSize, header.width, header.height, pPic->bufLen, header.dataOffset,
                  pixelBytesOf(header));
        return -1;
    }
    *pWidth = dsp::alignDown(header.width, 2);
    *pHeight = dsp::alignDown(header.height, 2);
    return 0;
}

i32 Jdec_drvSoftBmpProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!pPic->virAddr[0] || pPic->bufLen < sizeof(BmpHeader)) {
        LOG_ERROR("!!!");
        return -1;
    }
    BmpHeader header = dsp::readBmpHeader({pPic->virAddr[0], pPic->bufLen});
    ConvertRow convert = converterFor(pixelBytesOf(header));
    if (!convert) {
        LOG_ERROR("not 1 or 3 or 4 chans bmp not support chans %d !!!!", pixelBytesOf(header));
        return -1;
    }
    if (header.type != dsp::bmpType) {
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
    u32 rowBytes = pixelBytesOf(header) * header.width;
    u32 paddedBytes = dsp::alignUp(rowBytes, 4);
    if (u64(paddedBytes) * (header.height - 1) + rowBytes <= dataLength)
        rowBytes = paddedBytes;

    // An 8-bit picture is as wide as its stored rows.
    bool showsWholeRows = pixelBytesOf(header) == 1 && u64(rowBytes) * header.height <= dataLength;
    u32 width = showsWholeRows ? rowBytes : header.width;
    dsp::DecodedLayout layout(width, header.height, pOut->align);
    if (!layout.fits(*pOut)) {
        LOG_ERROR("decbuf not enough %d < %d", pOut->bufLen, u32(layout.size()));
        return -1;
    }

    // The bottom row comes first; of an odd height the topmost row is left out.
    const u8 *pixels = pPic->virAddr[0] + header.dataOffset;
    u8 *luma = pOut->virAddr[0];
    u8 *chroma = luma + layout.lumaSize();
    for (u32 y = 0; y < layout.height; y++, luma += layout.stride) {
        const u8 *row = pixels + size_t(rowBytes) * (layout.height - 1 - y);
        bool hasChroma = y % 2 == 0;
        convert(row, layout.width, luma, hasChroma ? chroma : nullptr);
        if (hasChroma)
            chroma += layout.stride;
    }
    layout.describe(*pOut);
    return 0;
}
