// Conversions of whole pictures between YUV, RGB and HSV planes, chosen by a code.
#pragma once

#include "dsp/types.h"

/** Sources are three planes, or a luma and an interleaved chroma plane (SEMI). */
enum VcaConversion : u32 {
    VCA_I420_TO_RGB = 16,
    VCA_SEMI_TO_RGB = 17,
    VCA_YUV444_TO_RGB = 18,
    VCA_RGB_TO_YUV444 = 19,
    VCA_I420_TO_HSV = 32,
    VCA_SEMI_TO_HSV = 33,
    VCA_YUV444_TO_HSV = 34,
};

extern "C" {
/** Kept for its name. */
void VCA_cvt_color_img(const u8 *in0, const u8 *in1, const u8 *in2, u8 *out0, u8 *out1, u8 *out2,
                       u32 w, u32 h, u32 code);
void VCA_cvt_YUV2RGB_img(const u8 *y, const u8 *u, const u8 *v, u8 *r, u8 *g, u8 *b, u32 w, u32 h);
void VCA_cvt_YUV2HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut, u32 w,
                         u32 h);
void VCA_cvt_RGB2YUV_img(const u8 *r, const u8 *g, const u8 *b, u8 *y, u8 *u, u8 *v, u32 w, u32 h);
void VCA_cvt_YUV4202HSV_img(const u8 *y, const u8 *u, const u8 *v, u8 *hOut, u8 *sOut, u8 *vOut,
                            u32 w, u32 h);
void VCA_cvt_YUV420MV2RGB_img(const u8 *y, const u8 *uv, u8 *r, u8 *g, u8 *b, u32 w, u32 h);
void VCA_cvt_YUV420MV2HSV_img(const u8 *y, const u8 *uv, u8 *hOut, u8 *sOut, u8 *vOut, u32 w,
                              u32 h);
/** Red, green, blue to the first three bytes of each pixel; the fourth stays. */
void VCA_cvt_YUV4202ARGB_img(const u8 *nv12, u8 *out, u32 w, u32 h); // kept for its name
}
