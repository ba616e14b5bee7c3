// Converts pixels and whole pictures between layouts. Offered to all modules and the host.
#include "dsp/colour.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "picture/colour_pixel.h"
#include "platform/align.h"

namespace {

using dsp::ChromaPlace;
using dsp::copyPairs;
using dsp::nv12Chroma;
using dsp::Rgb;

// NV21 puts V before U in each pair, so only the two start pointers differ from NV12; the step
// stays 2.
template <typename Byte>
ChromaPlace<2, Byte> nv21Chroma(Byte *pairs, u32 pitch)
{
    return {pairs + 1, pairs, pitch};
}

/** Two planes, the second right behind the first. */
template <typename Byte>
ChromaPlace<1, Byte> i420Chroma(Byte *chroma, u32 width, u32 height)
{
    // Both halves round down, so a 5 x 5 picture has chroma planes of 2 x 2 and V begins 4 bytes
    // after U.
    return dsp::planarChroma(chroma, chroma + (width / 2) * (height / 2), width / 2);
}

// Bytes between width and the destination pitch keep what they held.
void copyRows(const u8 *src, u32 srcPitch, u8 *dst, u32 dstPitch, u32 width, u32 height)
{
    for (u32 y = 0; y < height; y++)
        memcpy(dst + y * dstPitch, src + y * srcPitch, width);
}

/** Blue, green, red and luma planes of a picture with luma pitch w. */
template <u32 step>
void writeBgry(const u8 *luma, const ChromaPlace<step, const u8> &place, u32 w, u32 h, u8 *dst)
{
    // Clamps the rows and columns that an odd size leaves without chroma of their own.
    const dsp::Chroma chroma(place, w, h);
    const u32 plane = w * h;
    for (u32 y = 0; y < h; y++) {
        u8 *out = dst + y * w;
        dsp::convertRow(luma + y * w, chroma.row(y), w,
                        dsp::intoPlanes(out + 2 * plane, out + plane, out));
    }
    // Luma is read again here, after the colour planes are written, so dst must not overlap the
    // source. It needs room for 4 x w x h bytes.
    memcpy(dst + 3 * plane, luma, plane);
}

/** The mean of `part`, U or V, over a block of four pixels. */
template <auto part>
inline u8 meanOf(const dsp::RgbPiece (&rows)[2], u32 x)
{
    // The sum is an int and cannot overflow; adding 2 rounds to nearest: 100, 101, 101, 101 give
    // 405 / 4 = 101.
    return (part(rows[0].at(x)) + part(rows[0].at(x + 1)) + part(rows[1].at(x)) +
            part(rows[1].at(x + 1)) + 2) /
           4;
}

/** Luma of each pixel, and the mean chroma of each block of four. */
template <u32 step>
void convertRgbPack(const u8 *src, u32 w, u32 h, u8 *luma, ChromaPlace<step, u8> chroma)
{
    // Holds the current row and the one before it, for one strip only. The picture is therefore
    // walked in vertical strips, each over its full height, so that both rows of a block are at
    // hand when its chroma is due.
    dsp::RgbPiece rows[2];
    for (u32 x = 0; x < w; x += dsp::pieceWidth) {
        // The last strip takes the rest: a width of 1500 gives strips of 1024 and 476.
        const u32 columns = std::min(dsp::pieceWidth, w - x);
        for (u32 y = 0; y < h; y++) {
            dsp::RgbPiece &row = rows[y % 2];
            const u32 start = y * w + x;
            for (u32 i = 0; i < columns; i++) {
                const u8 *pixel = src + (start + i) * 3;
                row.put(i, {pixel[0], pixel[1], pixel[2]});
            }
            for (u32 i = 0; i < columns; i++)
                luma[start + i] = dsp::lumaOf(row.at(i));
            // Chroma waits for the odd row that completes the blocks; an odd last row yields luma
            // only.
            if (y % 2 == 0)
                continue;
            // x is a multiple of pieceWidth and thus even, so no block straddles two strips. The
            // strip at x = 1024 starts at pair 512: byte 1024 of an interleaved row, byte 512 of a
            // planar one.
            u8 *u = chroma.u + y / 2 * chroma.pitch + x / 2 * step;
            u8 *v = chroma.v + y / 2 * chroma.pitch + x / 2 * step;
            // An odd last column has no block and adds no chroma.
            for (u32 i = 0; i < columns / 2; i++) {
                u[i * step] = meanOf<dsp::uOf>(rows, 2 * i);
                v[i * step] = meanOf<dsp::vOf>(rows, 2 * i);
            }
        }
    }
}

} // namespace

// Mode 0 turns RGB into YUV, 1 YUV into RGB and 2 YUV into HSV. With another mode or a null output
// nothing is written.
void VCA_cvt_color_pix(u8 a, u8 b, u8 c, u8 *pOut0, u8 *pOut1, u8 *pOut2, u32 mode)
{
    if (!pOut0 || !pOut1 || !pOut2)
        return;
    if (mode == 0) {
        Rgb pixel = {a, b, c};
        *pOut0 = dsp::lumaOf(pixel);
        *pOut1 = dsp::uOf(pixel);
        *pOut2 = dsp::vOf(pixel);
    } else if (mode == 1) {
        Rgb pixel = dsp::colourOf(a, dsp::shareOf({b, c}));
        *pOut0 = pixel.red;
        *pOut1 = pixel.green;
        *pOut2 = pixel.blue;
    } else if (mode == 2) {
        VCA_cvt_YUV2HSV_pix(a, b, c, pOut0, pOut1, pOut2);
    }
}

i32 VCA_cvt_YUV2HSV_pix(u8 y, u8 u, u8 v, u8 *pH, u8 *pS, u8 *pV)
{
    if (!pH || !pS || !pV)
        return -1;
    const dsp::Hsv hsv = dsp::hsvOf(dsp::colourOf(y, dsp::shareOf({u, v})));
    *pH = hsv.hue;
    *pS = hsv.saturation;
    *pV = hsv.value;
    return 0;
}

// Needs separate buffers: in place, copyPairs would overwrite V with U before reading it, and both
// bytes of a pair would end up as U.
void SAL_NV21ToNV12(const u8 *src, u8 *dst, u32 w, u32 h)
{
    memcpy(dst, src, w * h);
    copyPairs(nv21Chroma(src + w * h, w), nv12Chroma(dst + w * h, w), w / 2, h / 2);
}

void SAL_I420ToNV21(const u8 *src, u8 *dst, u32 w, u32 h)
{
    memcpy(dst, src, w * h);
    copyPairs(i420Chroma(src + w * h, w, h), nv21Chroma(dst + w * h, w), w / 2, h / 2);
}

void SAL_I420ToNV12(const u8 *src, u8 *dst, u32 w, u32 h)
{
    if (!src || !dst) {
        printf("Input NULL!\n");
        return;
    }
    memcpy(dst, src, w * h);
    copyPairs(i420Chroma(src + w * h, w, h), nv12Chroma(dst + w * h, w), w / 2, h / 2);
}

// Source offsets use w even when a smaller stride crops the rows. dstHeight must be at least h, or
// the chroma overwrites the last luma rows.
void SAL_I420ToAlignNV12(const u8 *src, u8 *dst, u32 w, u32 h, u32 stride, u32 dstHeight)
{
    if (stride != w)
        printf("w = %d, h = %d, stride = %d\n", w, h, stride);
    u32 width = std::min(w, stride);
    // The rows lie further apart than stride if it is no multiple of 4: 642 becomes 644.
    u32 pitch = dsp::alignUp(stride, 4);
    copyRows(src, w, dst, pitch, width, h);
    copyPairs(i420Chroma(src + w * h, w, h), nv12Chroma(dst + pitch * dstHeight, pitch), width / 2,
              h / 2);
}

void NV12ToAlignSAL_I420(const u8 *src, u8 *dst, u32 w, u32 h, u32 stride)
{
    if (stride != w)
        printf("w = %d, h = %d, stride = %d\n", w, h, stride);
    u32 width = std::min(w, stride);
    copyRows(src, w, dst, stride, width, h);
    // Unlike in SAL_I420ToAlignNV12, stride is not rounded up and the chroma follows row h
    // directly. With stride 720 and h 480, U starts at 345600 and V at 432000.
    copyPairs(nv12Chroma(src + w * h, w), i420Chroma(dst + stride * h, stride, h), width / 2,
              h / 2);
}

void SAL_BGRCross2BGRPlane(const u8 *packed, u8 *planes, u32 h, u32 w)
{
    const u32 plane = w * h;
    for (u32 i = 0; i < plane; i++, packed += 3) {
        planes[i] = packed[0];
        planes[i + plane] = packed[1];
        planes[i + 2 * plane] = packed[2];
    }
}

void SAL_BGR2YUV420(u8 *dst, u32 w, u32 h, const u8 *planes)
{
    const u32 plane = w * h;
    // An odd last column or row is dropped, and the output is packed to the even size, while the
    // source is still stepped by w.
    const u32 evenW = dsp::alignDown(w, 2);
    const u32 evenH = dsp::alignDown(h, 2);
    u8 *u = dst + evenW * evenH;
    u8 *v = u + evenW / 2 * (evenH / 2);
    for (u32 y = 0; y < evenH; y++, dst += evenW) {
        auto pixelAt = [blue = planes + y * w, plane](u32 x) {
            return Rgb{blue[x + 2 * plane], blue[x + plane], blue[x]};
        };
        for (u32 x = 0; x < evenW; x++)
            dst[x] = dsp::lumaOf(pixelAt(x));
        if (y % 2 != 0)
            continue;
        // Chroma comes from the top left pixel of each block, not from a mean as in
        // convertRgbPack.
        for (u32 i = 0; i < evenW / 2; i++) {
            u[i] = dsp::uOf(pixelAt(2 * i));
            v[i] = dsp::vOf(pixelAt(2 * i));
        }
        u += evenW / 2;
        v += evenW / 2;
    }
}

void SAL_NV12ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst)
{
    if (src && dst)
        writeBgry(src, nv12Chroma(src + w * h, w), w, h, dst);
}

void SAL_NV21ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst)
{
    if (src && dst)
        writeBgry(src, nv21Chroma(src + w * h, w), w, h, dst);
}

void SAL_Y420ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst)
{
    if (src && dst)
        writeBgry(src, i420Chroma(src + w * h, w, h), w, h, dst);
}

void SAL_BGRYToNV21(const u8 *src, u32 w, u32 h, u8 *dst)
{
    const u32 plane = w * h;
    // Luma is taken from the fourth plane rather than computed from the colours again.
    memcpy(dst, src + 3 * plane, plane);
    auto meanAt = [&](const u8 *block) {
        // Rounds down, unlike meanOf: 100, 101, 101, 101 give 100.
        return static_cast<u8>((block[0] + block[1] + block[w] + block[w + 1]) >> 2);
    };
    // Only whole blocks are visited, so block[w + 1] stays inside its plane; the chroma of an odd
    // edge is left unwritten.
    for (u32 y = 0; y + 1 < h; y += 2) {
        u8 *out = dst + plane + y / 2 * w;
        for (u32 x = 0; x + 1 < w; x += 2) {
            const u8 *block = src + y * w + x;
            Rgb mean = {meanAt(block + 2 * plane), meanAt(block + plane), meanAt(block)};
            out[x] = dsp::vOf(mean);
            out[x + 1] = dsp::uOf(mean);
        }
    }
}

void SAL_RGBPackToNV12(const u8 *src, u32 w, u32 h, u8 *dst)
{
    convertRgbPack(src, w, h, dst, nv12Chroma(dst + w * h, w));
}

void SAL_RGBPackToYUV420(const u8 *src, u32 w, u32 h, u8 *dst)
{
    convertRgbPack(src, w, h, dst, i420Chroma(dst + w * h, w, h));
}

i32 SAL_I420To16Align(u32 *pW, u32 *pH, const u8 *src, u8 *dst)
{
    if (!pW || !pH || !src || !dst)
        return -1;
    // Crops at the right and bottom: 1000 x 500 becomes 992 x 496. A side below 16 becomes 0, and
    // nothing is copied though the answer is 0.
    u32 w = dsp::alignDown(*pW, 16);
    u32 h = dsp::alignDown(*pH, 16);
    copyRows(src, *pW, dst, w, w, h);
    // The source chroma is found by the old size, so *pW and *pH may change only after this copy.
    copyPairs(i420Chroma(src + *pW * *pH, *pW, *pH), i420Chroma(dst + w * h, w, h), w / 2, h / 2);
    *pW = w;
    *pH = h;
    return 0;
}

i32 SAL_NV21To16Align(u32 *pW, u32 *pH, const u8 *src, u8 *dst)
{
    if (!pW || !pH || !src || !dst)
        return -1;
    u32 w = dsp::alignDown(*pW, 16);
    u32 h = dsp::alignDown(*pH, 16);
    copyRows(src, *pW, dst, w, w, h);
    // Pairs keep their order, so a chroma row is copied as w plain bytes.
    copyRows(src + *pW * *pH, *pW, dst + w * h, w, w, h / 2);
    *pW = w;
    *pH = h;
    return 0;
}
