// Module numbers, and the task ids with which modules name their objects to one another.
#pragma once

#include "dsp/types.h"

enum SYSTEM_MOD_ID : u32 {
    SYSTEM_MOD_ID_CAPT = 2,
    SYSTEM_MOD_ID_VENC = 3,
    SYSTEM_MOD_ID_JPEG = 4,
    SYSTEM_MOD_ID_VDEC = 5,
    SYSTEM_MOD_ID_DISP = 6,
    SYSTEM_MOD_ID_DUP = 8,
    SYSTEM_MOD_ID_NULL = 9,
    SYSTEM_MOD_ID_MD = 10,
    SYSTEM_MOD_ID_QR = 11,
    SYSTEM_MOD_ID_DFR = 12,
    SYSTEM_MOD_ID_FRAME_OUT = 13,
    SYSTEM_MOD_ID_OSD = 17,
    SYSTEM_MOD_ID_ZORFLOW = 18,
    SYSTEM_MOD_ID_CD = 19,
    SYSTEM_MOD_ID_EIF = 20,
    SYSTEM_MOD_ID_OCR = 21,
};

/** 0xAB000000 | module << 16 | channel << 8 | output index */
using DSP_TSK_ID = u32;

extern "C" {
DSP_TSK_ID System_commonMakeTskID(u32 module, u32 channel);
DSP_TSK_ID System_commonMakeTskOutID(DSP_TSK_ID id, u32 output); // kept for its name
u32 System_commonGetModID(DSP_TSK_ID id);
u32 System_commonGetModChn(DSP_TSK_ID id);
u32 System_commonGetModSubChn(DSP_TSK_ID id); // kept for its name
}
