// The face library's input: a picture as planes of blue, green, red and grey ("BGRG"), made of NV12
// by the SoC's pre-processor. The face library calls the conversion for every picture.
#pragma once

#include "dsp/types.h"
#include "soc/face_library.h"
#include "soc/preprocessor.h"

/** Answers to the face library, in its own codes. */
constexpr i32 FACE_PLANES_NO_RECORD = i32(0x88005A00);
constexpr i32 FACE_PLANES_WRONG_FORMAT = i32(0x8A120040);

extern "C" {
i32 KOJ_YUV2BGRG_HW_Process(const SOC_FACE_IMAGE *src, const SOC_FACE_IMAGE *dst);

/** `size` holds the width in its low and the height in its high half. */
i32 preproc_init_parm_dsp(SOC_PREPROC_PARM *parm, u32 srcPhyAddr, u32 dstPhyAddr, u32 size,
                          u32 inFormat);

// The same in software, for comparison.
/** Kept for its name. */
i32 ZOR_NIA_YUV2BGRG_HW98535_Process(const SOC_FACE_IMAGE *src, const SOC_FACE_IMAGE *dst);
i32 TEST_NT_YUV2BGRG(const u8 *yuv, u8 *bgrg, u32 width, u32 height);
i32 TEST_NT_Cvt_YUV420MV2RGB_img(const u8 *y, const u8 *uv, u8 *red, u8 *green, u8 *blue, u32 width,
                                 u32 height);
}
