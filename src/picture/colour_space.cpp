// Converts whole pictures pixel by pixel. Offered to modules and host.
#include "picture/colour_space.h"

#include "dsp/colour.h"
#include "picture/colour_pixel.h"

namespace {

using dsp::Chroma;
using dsp::Rgb;

/** Where a picture goes that has a plane for each of hue, saturation and value. */
auto intoHsvPlanes(u8 *hue, u8 *saturation, u8 *value)
{
    return [=](u32 x, Rgb pixel) {
        const dsp::Hsv hsv = dsp::hsvOf(pixel);
        hue[x] = hsv.hue;
        saturation[x] = hsv.saturation;
        value[x] = hsv.value;
    };
}

struct Planes {
    u8 *first;
    u8 *second;
    u8 *third;
};

// `into` makes the store of a row, or of a whole picture, from the places in its planes.

template <auto into>
void convertYuv444(const u8 *y, const u8 *u, const u8 *v, const Planes &out, u32 w, u32 h)
{
    auto store = into(out.first, out.second, out.third);
#pragma GCC ivdep // a picture may be replaced in place, pixel by pixel
    for (u32 i = 0; i < w * h; i++)
        store(i, dsp::colourOf(y[i], dsp::shareOf({u[i], v[i]})));
}

template <auto into>
void convertI420(const u8 *y, const u8 *u, const u8 *v, const Planes &out, u32 w, u32 h)
{
    const Chroma chroma(dsp::planarChroma(u, v, w / 2), w, h);
    for (u32 row = 0, at = 0; row < h; row++, at += w)
        dsp::convertRow(y + at, chroma.row(row), w,
                        into(out.first + at, out.second + at, out.third + at));
}

/**
 * An odd column takes the pair to its right, the last one the first pair of the next row: these
 * pictures have always been converted so. Between its ends a row is like any other.
 */
template <auto into>
void convertSemiPlanar(const u8 *y, const u8 *uv, const Planes &out, u32 w, u32 h)
{
    const Chroma chroma(dsp::nv12Chroma(uv, w), w, h);
    for (u32 row = 0, at = 0; row < h && w > 0; row++, at += w) {
        auto convert = [&](u32 x, auto pairs, u32 width) {
            const u32 start = at + x;
            dsp::convertRow(y + start, pairs, width,
                            into(out.first + start, out.second + start, out.third + start));
        };
        auto pairs = chroma.row(row);
        const bool endsInNextRow = w % 2 == 0 && row / 2 + 1 < h / 2;
        convert(0, pairs, 1);
        if (pairs.pairs > 1)
            pairs = {pairs.u + 2, pairs.v + 2, pairs.pairs - 1};
        convert(1, pairs, w - 1 - endsInNextRow);
        if (endsInNextRow)
            convert(w - 1, chroma.row(row + 2), 1);
    }
}

} // namespace

void VCA_cvt_color_img(const u8 *in0, const u8 *in1, const u8 *in2, u8 *out0, u8 *out1, u8 *out2,
                       u32 w, u32 h, u32 code)
{
    switch (code) {
    case VCA_I420_TO_RGB:
        return convertI420<dsp::intoPlanes>(in0, in1, in2, {out0, out1, out2}, w, h);
    case VCA_SEMI_TO_RGB:
        return VCA_cvt_YUV420MV2RGB_img(in0, in1, out0, out1, out2, w, h);
    case VCA_YUV444_TO_RGB:
        return VCA_cvt_YUV2RGB_img(in0, in1, in2, out0, out1, out2, w, h);
    case VCA_RGB_TO_YUV444:
        return VCA_cvt_RGB2YUV_img(in0, in1, in2, out0, out1, out2, w, h);
    case VCA_I420_TO_HSV:
        return VCA_cvt_YUV4202HSV_img(in0, in1, in2, out0, out1, out2, w, h);
    case VCA_SEMI_TO_HSV:
        return VCA_cvt_YUV420MV2HSV_img(in0, in1, out0, out1, out2, w, h);
    case VCA_YUV444_TO_HSV:
        return VCA_cvt_YUV2HSV_img(in0, in1, in2, out0, out1, out2, w, h);
    }
}

void VCA_cvt_YUV2RGB_img(const u8 *y, const u8 *u, const u8 *v, u8 *r, u8 *g, u8 *b, u32 w, u32 h)
{
    convertYuv444<dsp::intoPlanes>(y, u, v, {r, g, b}, w, h);
}

void VCA_cvt_YUV2HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut, u32 w,
                         u32 h)
{
    convertYuv444<intoHsvPlanes>(y, u, v, {hOut, sOut, vOut}, w, h);
}

void VCA_cvt_RGB2YUV_img(const u8 *r, const u8 *g, const u8 *b, u8 *y, u8 *u, u8 *v, u32 w, u32 h)
{
#pragma GCC ivdep
    for (u32 i = 0; i < w * h; i++) {
        Rgb pixel = {r[i], g[i], b[i]};
        y[i] = dsp::lumaOf(pixel);
        u[i] = dsp::uOf(pixel);
        v[i] = dsp::vOf(pixel);
    }
}

void VCA_cvt_YUV4202HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut,
                            u32 w, u32 h)
{
    convertI420<intoHsvPlanes>(y, u, v, {hOut, sOut, vOut}, w, h);
}

void VCA_cvt_YUV420MV2RGB_img(const u8 *y, const u8 *uv, u8 *r, u8 *g, u8 *b, u32 w, u32 h)
{
    convertSemiPlanar<dsp::intoPlanes>(y, uv, {r, g, b}, w, h);
}

void VCA_cvt_YUV420MV2HSV_img(const u8 *y, const u8 *uv, u8 *hOut, u8 *sOut, u8 *vOut, u32 w, u32 h)
{
    convertSemiPlanar<intoHsvPlanes>(y, uv, {hOut, sOut, vOut}, w, h);
}

void VCA_cvt_YUV4202ARGB_img(const u8 *nv12, u8 *out, u32 w, u32 h)
{
    const Chroma chroma(dsp::nv12Chroma(nv12 + w * h, w), w, h);
    for (u32 y = 0; y < h; y++) {
        u8 *row = out + y * w * 4;
        dsp::convertRow(nv12 + y * w, chroma.row(y), w, [row](u32 x, Rgb pixel) {
            row[x * 4] = pixel.red;
            row[x * 4 + 1] = pixel.green;
            row[x * 4 + 2] = pixel.blue;
        });
    }
}
