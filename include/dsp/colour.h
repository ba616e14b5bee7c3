// BT.601 studio-range conversions of single pixels and of whole pictures with tightly packed
// planes.
//
// BGR planes: blue, green, red one after another; BGRY: the same, then luma.
#pragma once

#include "dsp/types.h"

extern "C" {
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
