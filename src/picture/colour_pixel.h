// One pixel between YUV and RGB, without a branch or a multiplication: the inner step of all
// conversions of whole pictures.
#pragma once

#include <algorithm>
#include <array>

#include "dsp/types.h"
#include "picture/colour_tables.h"

namespace dsp {

struct Rgb {
    u8 red;
    u8 green;
    u8 blue;
};

/** The chroma of two columns and, in 4:2:0 pictures, two rows. */
struct ChromaPair {
    u8 u;
    u8 v;
};

constexpr u8 neutralChroma = 128;

/** Clamps by look-up: the sums of the colour tables lie between these limits. */
constexpr i32 lowestSum = -275;
constexpr i32 highestSum = 534;
inline constexpr auto clampedSums = [] {
    std::array<u8, highestSum - lowestSum + 1> clamped = {};
    for (i32 sum = 0; sum <= highestSum; sum++)
        clamped[sum - lowestSum] = sum > 255 ? 255 : sum;
    return clamped;
}();

/** What a chroma pair means for the luma samples that it serves. */
class PixelColour {
public:
    explicit PixelColour(ChromaPair chroma)
        : red_(clampedSums.data() - lowestSum + R_V[chroma.v]),
          green_(clampedSums.data() - lowestSum - G_U[chroma.u] - G_V[chroma.v]),
          blue_(clampedSums.data() - lowestSum + B_U[chroma.u])
    {
    }

    Rgb operator()(u8 luma) const
    {
        i32 level = R_Y[luma];
        return {red_[level], green_[level], blue_[level]};
    }

private:
    const u8 *red_;
    const u8 *green_;
    const u8 *blue_;
};

/**
 * The chroma pairs of one row: each serves two columns. An odd last column shares the pair of its
 * neighbour; a picture of one row or column has none and is grey.
 */
struct ChromaRow {
    const u8 *u;
    const u8 *v;
    u32 step; // bytes from one pair to the next
    u32 pairs;

    ChromaPair at(u32 x) const
    {
        if (pairs == 0)
            return {neutralChroma, neutralChroma};
        u32 offset = std::min(x / 2, pairs - 1) * step;
        return {u[offset], v[offset]};
    }
};

/** Where the chroma of a 4:2:0 picture lies. */
template <typename Byte>
struct ChromaPlace {
    Byte *u;
    Byte *v;
    u32 step;  // bytes from one pair to the next: 2 interleaved, 1 in planes
    u32 pitch; // bytes from row to row
};

/** Pairs of U and V behind each other, as NV12 has them. */
template <typename Byte>
ChromaPlace<Byte> nv12Chroma(Byte *pairs, u32 pitch)
{
    return {pairs, pairs + 1, 2, pitch};
}

/** Copies chroma from one layout to another. */
inline void copyPairs(ChromaPlace<const u8> src, ChromaPlace<u8> dst, u32 pairs, u32 rows)
{
    for (; rows > 0; rows--) {
        for (u32 i = 0; i < pairs; i++) {
            dst.u[i * dst.step] = src.u[i * src.step];
            dst.v[i * dst.step] = src.v[i * src.step];
        }
        src.u += src.pitch;
        src.v += src.pitch;
        dst.u += dst.pitch;
        dst.v += dst.pitch;
    }
}

/** The chroma of a 4:2:0 picture: each row serves two luma rows, the last one also an odd rest. */
class Chroma {
public:
    template <typename Byte>
    Chroma(const ChromaPlace<Byte> &place, u32 width, u32 height)
        : first_{place.u, place.v, place.step, height < 2 ? 0 : width / 2},
          lastRow_(height < 2 ? 0 : height / 2 - 1), pitch_(place.pitch)
    {
    }

    ChromaRow row(u32 lumaRow) const
    {
        ChromaRow row = first_;
        u32 offset = std::min(lumaRow / 2, lastRow_) * pitch_;
        row.u += offset;
        row.v += offset;
        return row;
    }

private:
    ChromaRow first_;
    u32 lastRow_;
    u32 pitch_;
};

/** Gives the colours of a row's pixels to `store`, one after another. */
template <typename Store>
void convertRow(const u8 *luma, const ChromaRow &chroma, u32 width, Store store)
{
    const u8 *end = luma + width;
    const u8 *u = chroma.u;
    const u8 *v = chroma.v;
    for (u32 pair = 0; pair < chroma.pairs; pair++) {
        PixelColour colour({*u, *v});
        store(colour(*luma++));
        store(colour(*luma++));
        u += chroma.step;
        v += chroma.step;
    }
    for (u32 x = chroma.pairs * 2; luma < end; x++)
        store(PixelColour(chroma.at(x))(*luma++));
}

/** Where convertRow puts a row of a picture that has a plane for each colour. */
inline auto intoPlanes(u8 *red, u8 *green, u8 *blue)
{
    return [=](Rgb pixel) mutable {
        *red++ = pixel.red;
        *green++ = pixel.green;
        *blue++ = pixel.blue;
    };
}

// Studio range: none of these sums leaves 0..255.
inline u8 lumaOf(Rgb pixel)
{
    return static_cast<u8>(Y_R[pixel.red] + 16 + Y_G[pixel.green] + Y_B[pixel.blue]);
}

inline u8 uOf(Rgb pixel)
{
    return static_cast<u8>(128 - U_R[pixel.red] - U_G[pixel.green] + U_B[pixel.blue]);
}

inline u8 vOf(Rgb pixel)
{
    return static_cast<u8>(V_R[pixel.red] + 128 - V_G[pixel.green] - V_B[pixel.blue]);
}

/** A pixel stored as blue, green, red; a single byte is a grey level. */
template <u32 PixelBytes = 3>
Rgb bgrPixel(const u8 *pixel)
{
    return {pixel[2 % PixelBytes], pixel[1 % PixelBytes], pixel[0]};
}

/** One row of luma and, unless `pairs` is null, the chroma of every second pixel. */
template <u32 PixelBytes>
void convertBgrRow(const u8 *row, u32 width, u8 *luma, u8 *pairs)
{
    for (u32 x = 0; x < width; x++)
        luma[x] = lumaOf(bgrPixel<PixelBytes>(row + x * PixelBytes));
    if (!pairs)
        return;
    for (u32 x = 0; x + 1 < width; x += 2) {
        Rgb pixel = bgrPixel<PixelBytes>(row + x * PixelBytes);
        pairs[x] = uOf(pixel);
        pairs[x + 1] = vOf(pixel);
    }
}

} // namespace dsp
