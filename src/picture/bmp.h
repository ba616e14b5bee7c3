// BMP pictures to NV12 and back, in ordinary memory. NV12 is tightly packed here: the luma plane,
// then the interleaved chroma plane, both with a pitch of the picture's width.
#pragma once

#include <cstddef>
#include <span>

#include "dsp/types.h"

/** Pixel data of a 24-bit picture, bottom row first, rows padded to words. */
struct SAL_BMP_PIC {
    const u8 *pData;
    i32 width;
    i32 height;
};
static_assert(sizeof(SAL_BMP_PIC) == 12);

struct SAL_BMP_INFO {
    const u8 *pData;
    u32 width;
    u32 height;
    u32 bytesPerPixel;
};
static_assert(sizeof(SAL_BMP_INFO) == 16);

extern "C" {
/**
 * nv12Out needs room for width x height x 3 / 2 bytes: see dsp::decodeBmp for outside pictures.
 * Kept for its name.
 */
i32 SAL_bmpPicDec(const u8 *bmp, u32 len, u8 *nv12Out, u32 *pWidth, u32 *pHeight);
/** The writers replace the NV12 picture in its own buffer of bufSize bytes. */
i32 SAL_nv12Tobmp(u8 *nv12, u32 width, u32 height, u32 bufSize, u32 *pBmpLen);
/** 32 bits a pixel, of every pixelInter-th pixel and row; the top row comes first. */
i32 SAL_nv12To32Bmp(u8 *nv12, u32 width, u32 height, u32 bufSize, u32 *pBmpLen, u32 pixelInter);
i32 SAL_32bitBmpGetInfo(const u8 *bmp, u32 len, SAL_BMP_INFO *pInfo); // kept for its name
i32 SAL_bmpTonv12(const SAL_BMP_PIC *pPic, u8 *nv12Out);              // kept for its name
/** Kept for its name. */
i32 SAL_bmpToBGRY(const SAL_BMP_PIC *pPic, u32 width, u32 height, u8 *yOut, u8 *bOut, u8 *gOut,
                  u8 *rOut);
}

namespace dsp {

constexpr u16 bmpType = 0x4D42; // "BM"

/** The start of a file. */
struct __attribute__((packed)) BmpHeader {
    u16 type;
    u32 fileSize;
    u32 reserved;
    u16 dataOffset; // of the pixels; the upper half of the field is ignored
    u16 dataOffsetHigh;
    u32 infoSize;
    i32 width;
    i32 height; // positive: the bottom row comes first
    u16 planes;
    u16 bitCount;
    u32 compression;
    u32 imageSize;
    u32 xPixelsPerMetre;
    u32 yPixelsPerMetre;
    u32 coloursUsed;
    u32 coloursImportant;
};
static_assert(sizeof(BmpHeader) == 54);
static_assert(offsetof(BmpHeader, bitCount) == 28);

/** The header, with zeros for what a short file lacks. */
BmpHeader readBmpHeader(std::span<const u8> bmp);

/** Begins a file whose rows have no gaps; answers where its pixels go. */
u8 *writeBmpHeader(u8 *bmp, u32 width, u32 height, u32 bytesPerPixel);

/** SAL_bmpPicDec with a limit: a picture that does not fit into `nv12` is refused. */
i32 decodeBmp(std::span<const u8> bmp, std::span<u8> nv12, u32 *width, u32 *height);

} // namespace dsp
