// BT.601 studio-range colour arithmetic: lookup tables, single pixels, and conversions of whole
// pictures with tightly packed planes. Results are clamped to 0..255.
//
// BGR planes: blue, green, red one after another; BGRY: the same, then luma.
#pragma once

#include <array>

#include "dsp/types.h"

using ColourTable = std::array<i16, 256>;
using HsvTable = std::array<i32, 256>;

extern "C" {
// Y = Y_R[R] + 16 + Y_G[G] + Y_B[B]
// U = 128 - U_R[R] - U_G[G] + U_B[B]
// V = V_R[R] + 128 - V_G[G] - V_B[B]
extern const ColourTable Y_R, Y_G, Y_B, U_R, U_G, U_B, V_R, V_G, V_B;
// R = R_Y[Y] + R_V[V]
// G = R_Y[Y] - G_U[U] - G_V[V]
// B = R_Y[Y] + B_U[U]
extern const ColourTable R_Y, R_V, G_V, G_U, B_U;
// 4096 times 255 / i and 180 / (6 * i), for saturation and hue
extern const HsvTable div_table, hdiv_table180;

/** Modes: 0 RGB to YUV, 1 YUV to RGB, 2 YUV to HSV (hue 0..179). */
void VCA_cvt_color_pix(u8 a, u8 b, u8 c, u8 *pOut0, u8 *pOut1, u8 *pOut2, u32 mode);
i32 VCA_cvt_YUV2HSV_pix(u8 y, u8 u, u8 v, u8 *pH, u8 *pS, u8 *pV);

void SAL_NV21ToNV12(const u8 *src, u8 *dst, u32 w, u32 h);
void SAL_I420ToNV21(const u8 *src, u8 *dst, u32 w, u32 h);
void SAL_I420ToNV12(const u8 *src, u8 *dst, u32 w, u32 h);
void SAL_I420ToAlignNV12(const u8 *src, u8 *dst, u32 w, u32 h, u32 stride, u32 dstHeight);
void NV12ToAlignSAL_I420(const u8 *src, u8 *dst, u32 w, u32 h, u32 stride);
void SAL_BGRCross2BGRPlane(const u8 *packed, u8 *planes, u32 h, u32 w);
void SAL_BGR2YUV420(u8 *dst, u32 w, u32 h, const u8 *planes);
void SAL_NV12ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst);
void SAL_NV21ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst);
void SAL_Y420ToBGRY(const u8 *src, u32 w, u32 h, u8 *dst);
void SAL_BGRYToNV21(const u8 *src, u32 w, u32 h, u8 *dst);
void SAL_RGBPackToNV12(const u8 *src, u32 w, u32 h, u8 *dst);
void SAL_RGBPackToYUV420(const u8 *src, u32 w, u32 h, u8 *dst);
/** Both cut the picture's sizes down to multiples of 16. */
i32 SAL_I420To16Align(u32 *pW, u32 *pH, const u8 *src, u8 *dst);
i32 SAL_NV21To16Align(u32 *pW, u32 *pH, const u8 *src, u8 *dst);
}
