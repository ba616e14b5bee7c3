// Converts whole pictures pixel by pixel. Offered to modules and host.
#include "picture/colour_space.h"

#include "dsp/colour.h"
#include "picture/colour_pixel.h"

namespace {

using dsp::Chroma;
using dsp::ChromaPair;
using dsp::ChromaRow;

struct Planes {
    u8 *first;
    u8 *second;
    u8 *third;
};

void putRgb(u8 y, ChromaPair chroma, const Planes &out, u32 at)
{
    dsp::Rgb pixel = dsp::PixelColour(chroma)(y);
    out.first[at] = pixel.red;
    out.second[at] = pixel.green;
    out.third[at] = pixel.blue;
}

void putHsv(u8 y, ChromaPair chroma, const Planes &out, u32 at)
{
    VCA_cvt_YUV2HSV_pix(y, chroma.u, chroma.v, out.first + at, out.second + at, out.third + at);
}

/** Converts each pixel with `put`; chromaOf(y) answers a function from column to chroma. */
template <typename Put, typename ChromaOf>
void convert(const u8 *luma, const Planes &out, u32 w, u32 h, Put put, ChromaOf chromaOf)
{
    for (u32 y = 0, at = 0; y < h; y++) {
        auto chroma = chromaOf(y);
        for (u32 x = 0; x < w; x++, at++)
            put(luma[at], chroma(x), out, at);
    }
}

template <typename Put>
void convertYuv444(const u8 *y, const u8 *u, const u8 *v, const Planes &out, u32 w, u32 h, Put put)
{
    convert(y, out, w, h, put, [=](u32 row) {
        return [=](u32 x) { return ChromaPair{u[row * w + x], v[row * w + x]}; };
    });
}

template <typename Put>
void convertI420(const u8 *y, const u8 *u, const u8 *v, const Planes &out, u32 w, u32 h, Put put)
{
    const Chroma chroma(dsp::ChromaPlace{u, v, 1, w / 2}, w, h);
    convert(y, out, w, h, put,
            [&](u32 row) { return [pairs = chroma.row(row)](u32 x) { return pairs.at(x); }; });
}

/**
 * An odd column takes the pair to its right, the last one the first pair of the next row: these
 * pictures have always been converted so.
 */
template <typename Put>
void convertSemiPlanar(const u8 *y, const u8 *uv, const Planes &out, u32 w, u32 h, Put put)
{
    const Chroma chroma(dsp::nv12Chroma(uv, w), w, h);
    convert(y, out, w, h, put, [&](u32 row) {
        ChromaRow pairs = chroma.row(row);
        ChromaPair last = row / 2 + 1 < h / 2 ? chroma.row(row + 2).at(0) : pairs.at(w);
        return [=](u32 x) { return x % 2 && x + 1 == w ? last : pairs.at(x + x % 2); };
    });
}

} // namespace

void VCA_cvt_color_img(const u8 *in0, const u8 *in1, const u8 *in2, u8 *out0, u8 *out1, u8 *out2,
                       u32 w, u32 h, u32 code)
{
    switch (code) {
    case VCA_I420_TO_RGB:
        return convertI420(in0, in1, in2, {out0, out1, out2}, w, h, putRgb);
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
    convertYuv444(y, u, v, {r, g, b}, w, h, putRgb);
}

void VCA_cvt_YUV2HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut, u32 w,
                         u32 h)
{
    convertYuv444(y, u, v, {hOut, sOut, vOut}, w, h, putHsv);
}

void VCA_cvt_RGB2YUV_img(const u8 *r, const u8 *g, const u8 *b, u8 *y, u8 *u, u8 *v, u32 w, u32 h)
{
    for (u32 i = 0; i < w * h; i++) {
        dsp::Rgb pixel = {r[i], g[i], b[i]};
        y[i] = dsp::lumaOf(pixel);
        u[i] = dsp::uOf(pixel);
        v[i] = dsp::vOf(pixel);
    }
}

void VCA_cvt_YUV4202HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut,
                            u32 w, u32 h)
{
    convertI420(y, u, v, {hOut, sOut, vOut}, w, h, putHsv);
}

void VCA_cvt_YUV420MV2RGB_img(const u8 *y, const u8 *uv, u8 *r, u8 *g, u8 *b, u32 w, u32 h)
{
    convertSemiPlanar(y, uv, {r, g, b}, w, h, putRgb);
}

void VCA_cvt_YUV420MV2HSV_img(const u8 *y, const u8 *uv, u8 *hOut, u8 *sOut, u8 *vOut, u32 w, u32 h)
{
    convertSemiPlanar(y, uv, {hOut, sOut, vOut}, w, h, putHsv);
}

void VCA_cvt_YUV4202ARGB_img(const u8 *nv12, u8 *out, u32 w, u32 h)
{
    const Chroma chroma(dsp::nv12Chroma(nv12 + w * h, w), w, h);
    for (u32 y = 0; y < h; y++) {
        dsp::convertRow(nv12 + y * w, chroma.row(y), w, [&](dsp::Rgb pixel) {
            out[0] = pixel.red;
            out[1] = pixel.green;
            out[2] = pixel.blue;
            out += 4;
        });
    }
}
