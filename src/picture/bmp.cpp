// Reads and writes uncompressed BMP pictures. Called by the picture decoder, and by the encoder and
// the display for pictures that the host supplies.
#include "picture/bmp.h"

#include <algorithm>
#include <cstring>

#include "picture/colour_pixel.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_bmp");

namespace {

using dsp::BmpHeader;
using dsp::Rgb;

constexpr u32 infoHeaderSize = 40;
constexpr u32 pixelsPerMetre = 3780;

/** Where the pixels of a 24-bit picture lie. */
struct BmpPixels {
    const u8 *firstRow; // the picture's bottom
    u32 rowSize;
    u32 width;
    u32 height;
};

/** Checks a file from outside; everything behind it relies on the answer. */
bool SAL_bmpGetPicInfo(std::span<const u8> bmp, BmpPixels &pixels)
{
    const u32 len = bmp.size();
    BmpHeader header = dsp::readBmpHeader(bmp);
    if (len <= sizeof(header) || header.type != dsp::bmpType || header.fileSize <= sizeof(header) ||
        header.infoSize < infoHeaderSize || header.width <= 0 || header.height <= 0) {
        LOG_ERROR("bfType : %x FlieSize = %d biSize = %d, w = %d, h = %d", header.type,
                  header.fileSize, header.infoSize, header.width, header.height);
        return false;
    }
    if (header.bitCount != 24) {
        LOG_ERROR("bmp with %d bits a pixel, not 24", header.bitCount);
        return false;
    }
    if (header.fileSize != len) {
        LOG_ERROR("wrong bmp data, FlieSize : %d , bmpLen : %d", header.fileSize, len);
        return false;
    }

    u32 dataSize = len < header.dataOffset ? 0 : len - header.dataOffset;
    u64 pixelBytes = u64{3} * static_cast<u32>(header.width) * static_cast<u32>(header.height);
    if (dataSize < pixelBytes) {
        LOG_ERROR("1 %x, %d %d %d %d %d  %d %d", header.type, header.fileSize, header.infoSize,
                  header.imageSize, header.width, header.height, len, header.dataOffset);
        return false;
    }
    // Whatever lies behind the pixels is taken as padding of the rows.
    u32 padding = static_cast<u32>(dataSize - pixelBytes) / header.height;
    LOG_INFO("PIC INFO : W %d, H %d, biBitCount %d, length %d,  validW %d, validH %d , "
             "widthAlign %d!!!",
             header.width, header.height, header.bitCount, dataSize, 0, 0, padding);
    pixels.firstRow = bmp.data() + header.dataOffset;
    pixels.width = static_cast<u32>(header.width);
    pixels.height = static_cast<u32>(header.height);
    pixels.rowSize = pixels.width * 3 + padding;
    return true;
}

u64 bmpSize(u32 width, u32 height, u32 bytesPerPixel)
{
    constexpr u64 tooMany = u64{1} << 32;
    return std::min(u64{width} * height, tooMany) * bytesPerPixel + sizeof(BmpHeader);
}

/** Where the rows of an NV12 picture lie: each pair of luma rows has a row of chroma. */
struct Nv12Rows {
    u8 *luma;
    i32 lumaPitch; // from row to row within a pair
    i32 lumaPairPitch;
    u8 *chroma;
    i32 chromaPitch;

    u8 *lumaOf(u32 y) const { return luma + i32(y / 2) * lumaPairPitch + i32(y % 2) * lumaPitch; }
    u8 *chromaOf(u32 y) const { return chroma + i32(y / 2) * chromaPitch; }
};

/**
 * Moves a picture to the end of the buffer that its BMP will fill: rows in the order of the file,
 * each pair behind its chroma. So every row is read before the pixels that are written from the
 * start reach it, and no second buffer is needed.
 */
Nv12Rows moveToEnd(const Nv12Rows &from, u32 width, u32 height, u8 *end, bool isBottomFirst)
{
    const i32 row = width;
    const i32 pair = 3 * row;
    u8 *start = end - (height + 1) / 2 * pair;
    const Nv12Rows to = isBottomFirst ? Nv12Rows{end - row, -row, -pair, end - pair, -pair}
                                      : Nv12Rows{start + row, row, pair, start, pair};
    for (u32 y = 0; y < height; y++) {
        memcpy(to.lumaOf(y), from.lumaOf(y), width);
        if (y % 2 == 0 && height > 1) // an odd last row shares the chroma before it
            memmove(to.chromaOf(y), from.chromaOf(std::min(y, height - 2)), width);
    }
    return to;
}

/** Replaces an NV12 picture by a BMP of every `step`-th pixel and row. */
template <u32 bytesPerPixel>
i32 writeBmp(u8 *nv12, u32 width, u32 height, u32 bufSize, u32 *pBmpLen, u32 step)
{
    constexpr bool isBottomFirst = bytesPerPixel == 3; // hosts read the others from the top
    constexpr u8 alpha = 240;
    const u32 outWidth = width / step;
    const u32 outHeight = height / step;
    if (outWidth == 0 || outHeight == 0) {
        LOG_ERROR("bmp of %d x %d has no pixels", outWidth, outHeight);
        return -1;
    }
    const u64 size = bmpSize(outWidth, outHeight, bytesPerPixel);
    if (size > bufSize) {
        LOG_ERROR("bmp too large to save bm-%d buf-%d", static_cast<u32>(size), bufSize);
        return -1;
    }
    auto *line = static_cast<u8 *>(SAL_memAlloc(sizeof(BmpHeader) + width * bytesPerPixel,
                                                isBottomFirst ? "bmpline" : "32bmpline"));
    if (!line) {
        LOG_ERROR("pRgbLine %p", line);
        return -1;
    }
    dsp::Cleanup release([&] { SAL_allocMemFree(line); });

    const i32 pitch = width;
    Nv12Rows rows = {nv12, pitch, 2 * pitch, nv12 + width * height, pitch};
    if (step == 1)
        rows = moveToEnd(rows, width, height, nv12 + size, isBottomFirst);
    // With pixels left out the picture shrinks, and only the header could reach rows that are still
    // to be read: so the file leaves the line one header late.
    u8 *pixels = dsp::writeBmpHeader(line, outWidth, outHeight, bytesPerPixel);
    u8 *out = nv12;
    const u32 rowSize = outWidth * bytesPerPixel;
    for (u32 i = 0; i < outHeight; i++, out += rowSize) {
        const u32 y = (isBottomFirst ? outHeight - 1 - i : i) * step;
        const u8 *pairs = rows.chromaOf(y);
        const dsp::ChromaRow<2> chroma = {pairs, pairs + 1, height < 2 ? 0 : width / 2};
        dsp::convertRow(rows.lumaOf(y), chroma, width, dsp::intoBgr<bytesPerPixel>(pixels, alpha));
        for (u32 x = 1; x < outWidth && step > 1; x++)
            memcpy(pixels + x * bytesPerPixel, pixels + x * step * bytesPerPixel, bytesPerPixel);
        memcpy(out, line, rowSize);
        memmove(line, line + rowSize, sizeof(BmpHeader));
    }
    memcpy(out, line, sizeof(BmpHeader));
    *pBmpLen = static_cast<u32>(size);
    return 0;
}

/** Rows of pixel data without a header are padded to words; row 0 is the picture's top. */
const u8 *rowOf(const SAL_BMP_PIC &picture, i32 y)
{
    i32 rowSize = (picture.width + 1) * 3 & ~3;
    return picture.pData + (picture.height - 1 - y) * rowSize;
}

// The direct conversions have a rounding of their own, close to that of the colour tables.
u8 directLuma(Rgb pixel)
{
    return static_cast<u8>(((66 * pixel.red + 129 * pixel.green + 25 * pixel.blue + 128) >> 8) +
                           16);
}

u8 directU(Rgb pixel)
{
    return static_cast<u8>(((-38 * pixel.red - 74 * pixel.green + 112 * pixel.blue + 128) >> 8) +
                           128);
}

u8 directV(Rgb pixel)
{
    return static_cast<u8>(((112 * pixel.red - 94 * pixel.green - 18 * pixel.blue + 128) >> 8) +
                           128);
}

} // namespace

dsp::BmpHeader dsp::readBmpHeader(std::span<const u8> bmp)
{
    BmpHeader header = {};
    memcpy(&header, bmp.data(), std::min(bmp.size(), sizeof(header)));
    return header;
}

u8 *dsp::writeBmpHeader(u8 *bmp, u32 width, u32 height, u32 bytesPerPixel)
{
    BmpHeader header = {};
    header.type = bmpType;
    header.imageSize = width * height * bytesPerPixel;
    header.fileSize = header.imageSize + sizeof(header);
    header.dataOffset = sizeof(header);
    header.infoSize = infoHeaderSize;
    header.width = static_cast<i32>(width);
    header.height = static_cast<i32>(height);
    header.planes = 1;
    header.bitCount = static_cast<u16>(bytesPerPixel * 8);
    header.xPixelsPerMetre = pixelsPerMetre;
    header.yPixelsPerMetre = pixelsPerMetre;
    memcpy(bmp, &header, sizeof(header));
    return bmp + sizeof(header);
}

i32 dsp::decodeBmp(std::span<const u8> bmp, std::span<u8> nv12, u32 *width, u32 *height)
{
    BmpPixels pixels;
    if (!SAL_bmpGetPicInfo(bmp, pixels))
        return -1;
    const u32 w = pixels.width;
    const u32 h = pixels.height;
    if (u64{w} * h + h / 2 * u64{w} > nv12.size()) {
        LOG_ERROR("bmp %d x %d is too large for buf-%zu", w, h, nv12.size());
        return -1;
    }
    u8 *luma = nv12.data();
    u8 *chroma = luma + w * h;
    for (u32 y = 0; y < h; y++) {
        const u8 *row = pixels.firstRow + (h - 1 - y) * pixels.rowSize;
        const bool hasChroma = y % 2 == 0 && y + 1 < h;
        convertBgrRow<3>(row, w, luma + y * w, hasChroma ? chroma + y / 2 * w : nullptr);
    }
    *width = w;
    *height = h;
    return 0;
}

i32 SAL_bmpPicDec(const u8 *bmp, u32 len, u8 *nv12Out, u32 *pWidth, u32 *pHeight)
{
    if (!bmp) {
        LOG_ERROR("!!!");
        return -1;
    }
    constexpr size_t unlimited = SIZE_MAX;
    return dsp::decodeBmp({bmp, len}, {nv12Out, unlimited}, pWidth, pHeight);
}

i32 SAL_nv12Tobmp(u8 *nv12, u32 width, u32 height, u32 bufSize, u32 *pBmpLen)
{
    return writeBmp<3>(nv12, width, height, bufSize, pBmpLen, 1);
}

i32 SAL_nv12To32Bmp(u8 *nv12, u32 width, u32 height, u32 bufSize, u32 *pBmpLen, u32 pixelInter)
{
    if (pixelInter == 0) {
        LOG_ERROR("pixelInter(%d) prm is err", pixelInter);
        return -1;
    }
    return writeBmp<4>(nv12, width, height, bufSize, pBmpLen, pixelInter);
}

i32 SAL_32bitBmpGetInfo(const u8 *bmp, u32 len, SAL_BMP_INFO *pInfo)
{
    constexpr i32 largestSide = 1920;
    BmpHeader header = dsp::readBmpHeader({bmp, len});
    if (header.type != dsp::bmpType || len < sizeof(header)) {
        LOG_ERROR("bmp head type(%x) is err", header.type);
        return -1;
    }
    if (header.width > largestSide || header.height > largestSide)
        LOG_WARN("bmp w(%d)||h(%d) is err", header.width, header.height);
    u32 dataSize = len - sizeof(header);
    if (dataSize != header.imageSize)
        LOG_WARN("down dataSize is %d,but bmp real size is %d ", dataSize, header.imageSize);
    pInfo->pData = bmp + sizeof(header);
    pInfo->width = header.width;
    pInfo->height = header.height;
    pInfo->bytesPerPixel = header.bitCount / 8;
    return 0;
}

i32 SAL_bmpTonv12(const SAL_BMP_PIC *pPic, u8 *nv12Out)
{
    const i32 width = pPic->width;
    const i32 height = pPic->height;
    u8 *chroma = nv12Out + width * height;
    for (i32 y = 0; y < height && width > 0; y++) {
        const bool hasChroma = y % 2 == 0 && y + 1 < height;
        dsp::convertBgrRow<3, directLuma, directU, directV>(
            rowOf(*pPic, y), width, nv12Out + y * width,
            hasChroma ? chroma + y / 2 * width : nullptr);
    }
    return 0;
}

i32 SAL_bmpToBGRY(const SAL_BMP_PIC *pPic, u32 width, u32 height, u8 *yOut, u8 *bOut, u8 *gOut,
                  u8 *rOut)
{
    for (u32 y = 0; y < height; y++) {
        const u8 *bgr = rowOf(*pPic, static_cast<i32>(y));
        for (u32 x = 0; x < width; x++, bgr += 3) {
            *yOut++ = directLuma(dsp::bgrPixel(bgr));
            *bOut++ = bgr[0];
            *gOut++ = bgr[1];
            *rOut++ = bgr[2];
        }
    }
    return 0;
}
