// Pixels between YUV and RGB, one by one and in rows: the inner steps of all conversions of whole
// pictures. Their loops are plain, so that the compiler makes vector code of them.
#pragma once

#include <algorithm>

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

/** Rows are converted in pieces, whose parts lie in planes as vector code needs them. */
constexpr u32 pieceWidth = 1024;

// --- YUV to RGB ---------------------------------------------------------------------------------

/** What a chroma pair adds to the luma samples that it serves. */
struct ChromaShare {
    i16 red;
    i16 green;
    i16 blue;
};

inline ChromaShare shareOf(ChromaPair pair)
{
    return {redOfV(pair.v), i16(-greenOfU(pair.u) - greenOfV(pair.v)), blueOfU(pair.u)};
}

inline Rgb colourOf(u8 luma, ChromaShare share)
{
    const i16 level = levelOf(luma);
    auto add = [level](i16 part) { return u8(std::clamp<i16>(level + part, 0, 255)); };
    return {add(share.red), add(share.green), add(share.blue)};
}

/**
 * The chroma pairs of one row, `step` bytes from one to the next: each serves two columns. An odd
 * last column shares the pair of its neighbour; a picture of one row or column has none and is
 * grey.
 */
template <u32 step>
struct ChromaRow {
    const u8 *u;
    const u8 *v;
    u32 pairs;

    ChromaPair at(u32 x) const
    {
        if (pairs == 0)
            return {neutralChroma, neutralChroma};
        u32 offset = std::min(x / 2, pairs - 1) * step;
        return {u[offset], v[offset]};
    }
};

/** Where the chroma of a 4:2:0 picture lies: interleaved (step 2) or in planes (step 1). */
template <u32 step, typename Byte>
struct ChromaPlace {
    Byte *u;
    Byte *v;
    u32 pitch; // bytes from row to row
};

/** Pairs of U and V behind each other, as NV12 has them. */
template <typename Byte>
ChromaPlace<2, Byte> nv12Chroma(Byte *pairs, u32 pitch)
{
    return {pairs, pairs + 1, pitch};
}

template <typename Byte>
ChromaPlace<1, Byte> planarChroma(Byte *u, Byte *v, u32 pitch)
{
    return {u, v, pitch};
}

/** Copies chroma from one layout to another. */
template <u32 from, u32 to>
void copyPairs(ChromaPlace<from, const u8> src, ChromaPlace<to, u8> dst, u32 pairs, u32 rows)
{
    for (u32 y = 0; y < rows; y++) {
        const u8 *u = src.u + y * src.pitch;
        const u8 *v = src.v + y * src.pitch;
        u8 *toU = dst.u + y * dst.pitch;
        u8 *toV = dst.v + y * dst.pitch;
        for (u32 i = 0; i < pairs; i++) {
            toU[i * to] = u[i * from];
            toV[i * to] = v[i * from];
        }
    }
}

/** The chroma of a 4:2:0 picture: each row serves two luma rows, the last one also an odd rest. */
template <u32 step>
class Chroma {
public:
    template <typename Byte>
    Chroma(const ChromaPlace<step, Byte> &place, u32 width, u32 height)
        : first_{place.u, place.v, height < 2 ? 0 : width / 2},
          lastRow_(height < 2 ? 0 : height / 2 - 1), pitch_(place.pitch)
    {
    }

    ChromaRow<step> row(u32 lumaRow) const
    {
        u32 offset = std::min(lumaRow / 2, lastRow_) * pitch_;
        return {first_.u + offset, first_.v + offset, first_.pairs};
    }

private:
    ChromaRow<step> first_;
    u32 lastRow_;
    u32 pitch_;
};

/** Gives `store` the column and the colour of each pixel of a row. */
template <u32 step, typename Store>
void convertRow(const u8 *luma, const ChromaRow<step> &chroma, u32 width, Store store)
{
    i16 red[pieceWidth], green[pieceWidth], blue[pieceWidth];

    const u32 paired = std::min(chroma.pairs, width / 2) * 2;
    for (u32 start = 0; start < paired; start += pieceWidth) {
        const u32 columns = std::min(pieceWidth, paired - start);
        const u8 *u = chroma.u + start / 2 * step;
        const u8 *v = chroma.v + start / 2 * step;
        for (u32 i = 0; i < columns / 2; i++) {
            const ChromaShare share = shareOf({u[i * step], v[i * step]});
            red[2 * i] = red[2 * i + 1] = share.red;
            green[2 * i] = green[2 * i + 1] = share.green;
            blue[2 * i] = blue[2 * i + 1] = share.blue;
        }
        for (u32 i = 0; i < columns; i++)
            store(start + i, colourOf(luma[start + i], {red[i], green[i], blue[i]}));
    }
    for (u32 x = paired; x < width; x++)
        store(x, colourOf(luma[x], shareOf(chroma.at(x))));
}

/** Where convertRow puts a row of a picture that has a plane for each colour. */
inline auto intoPlanes(u8 *red, u8 *green, u8 *blue)
{
    return [=](u32 x, Rgb pixel) {
        red[x] = pixel.red;
        green[x] = pixel.green;
        blue[x] = pixel.blue;
    };
}

/** The same for pixels stored as blue, green, red and, where they have four bytes, alpha. */
template <u32 PixelBytes>
auto intoBgr(u8 *row, u8 alpha = 0)
{
    return [=](u32 x, Rgb colour) {
        u8 *pixel = row + x * PixelBytes;
        pixel[0] = colour.blue;
        pixel[1] = colour.green;
        pixel[2] = colour.red;
        if constexpr (PixelBytes == 4)
            pixel[3] = alpha;
    };
}

/** Hue in steps of 2 degrees. */
struct Hsv {
    u8 hue;
    u8 saturation;
    u8 value;
};

inline Hsv hsvOf(Rgb pixel)
{
    constexpr i32 half = 2048; // of the tables' 12 fraction bits
    const auto [red, green, blue] = pixel;
    const u8 highest = std::max({red, green, blue});
    const i32 spread = highest - std::min({red, green, blue});
    const i32 sector = highest == red     ? green - blue
                       : highest == green ? blue - red + 2 * spread
                                          : red - green + 4 * spread;
    const i32 hue = (sector * hdiv_table180[spread] + half) >> 12;
    return {u8(hue < 0 ? hue + 180 : hue), u8((spread * div_table[highest] + half) >> 12), highest};
}

// --- RGB to YUV ---------------------------------------------------------------------------------

// Studio range: none of these sums leaves 0..255.
inline u8 lumaOf(Rgb pixel)
{
    return static_cast<u8>(yOfRed(pixel.red) + 16 + yOfGreen(pixel.green) + yOfBlue(pixel.blue));
}

inline u8 uOf(Rgb pixel)
{
    return static_cast<u8>(128 - uOfRed(pixel.red) - uOfGreen(pixel.green) + uOfBlue(pixel.blue));
}

inline u8 vOf(Rgb pixel)
{
    return static_cast<u8>(vOfRed(pixel.red) + 128 - vOfGreen(pixel.green) - vOfBlue(pixel.blue));
}

/** A pixel stored as blue, green, red; a single byte is a grey level. */
template <u32 PixelBytes = 3>
Rgb bgrPixel(const u8 *pixel)
{
    return {pixel[2 % PixelBytes], pixel[1 % PixelBytes], pixel[0]};
}

/** A piece of a row, with a plane for each colour. */
struct RgbPiece {
    void put(u32 x, Rgb pixel)
    {
        red[x] = pixel.red;
        green[x] = pixel.green;
        blue[x] = pixel.blue;
    }
    Rgb at(u32 x) const { return {red[x], green[x], blue[x]}; }

    u8 red[pieceWidth];
    u8 green[pieceWidth];
    u8 blue[pieceWidth];
};

/** One row of luma and, unless `pairs` is null, the chroma of every second pixel. */
template <u32 PixelBytes, auto toLuma = lumaOf, auto toU = uOf, auto toV = vOf>
void convertBgrRow(const u8 *row, u32 width, u8 *luma, u8 *pairs)
{
    RgbPiece piece;
    for (u32 start = 0; start < width; start += pieceWidth) {
        const u32 columns = std::min(pieceWidth, width - start);
        for (u32 i = 0; i < columns; i++)
            piece.put(i, bgrPixel<PixelBytes>(row + (start + i) * PixelBytes));
        for (u32 i = 0; i < columns; i++)
            luma[start + i] = toLuma(piece.at(i));
        for (u32 i = 0; pairs && i + 1 < columns; i += 2) {
            pairs[start + i] = toU(piece.at(i));
            pairs[start + i + 1] = toV(piece.at(i));
        }
    }
}

} // namespace dsp
