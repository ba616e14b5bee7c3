// What the board can do, as a question for each capability. No module compares board types for
// these itself. Every call reads the board type afresh; mind the three ways of answering.
#pragma once

#include "dsp/types.h"

extern "C" {
// --- 0 for yes, -1 for no ------------------------------------------------------------------------

i32 BoardTypeParse_IsSupport(); // the board is known; logs when it is not
i32 BoardTypeParse_CpldIsSupport();
i32 BoardTypeParse_useFrameOut();
i32 BoardTypeParse_useVencRoute(); // logs its no
i32 BoardTypeParse_AudioInIsSupport();
i32 BoardTypeParse_SensorPower();
i32 BoardTypeParse_SensorReset();
i32 BoardTypeParse_Scale();
i32 BoardTypeParse_HDR();
i32 BoardTypeParse_WlUseRefPath();
i32 BoardTypeParse_IrUseRefPath();
i32 BoardTypeParse_MdUsePhyPath();
i32 SystemPrm_isDevSupportUsbCam();

// The pair of liveness models that the board uses.
i32 BoardTypeParse_FaceLDModel_RK7();
i32 BoardTypeParse_FaceLDModel_R73();
i32 BoardTypeParse_FaceLDModel_R52();
i32 BoardTypeParse_FaceLDModel_R81();
i32 BoardTypeParse_FaceLDModel_R96();
i32 BoardTypeParse_FaceLDModel_R64();
i32 BoardTypeParse_FaceLDModel_W29();
i32 BoardTypeParse_FaceLDModel_W43();

// --- 1 for yes, 0 for no -------------------------------------------------------------------------

u32 BoardTypeParse_IsBindVprc();
u32 BoardTypeParse_AudioReferDataType();
u32 BoardTypeParse_AudioInAdjustType();
u32 BoardTypeParse_TwoRes();
u32 BoardTypeParse_SrcResBm();
u32 BoardTypeParse_FaceDetectOnly();
u32 BoardTypeParse_checkMem();
u32 BoardTypeParse_checkFace();
u32 BoardTypeParse_CheckIdr();
u32 BoardTypeParse_getPlatformType(); // 0 is the smaller platform
u32 BoardTypeParse_DevType();
u32 BoardTypeParse_aecRefLenLevel();
u32 BoardTypeParse_KwsSupport();
u32 BoardTypeParse_EifIsSupport();
u32 BoardTypeParse_WdrSupport();
u32 BoardTypeParse_DvprSupport();
u32 BoardTypeParse_DvprUseSecondPath();
u32 BoardTypeParse_AmerSupport();
u32 BoardTypeParse_NotSupportQoxLive();
u32 BoardTypeParse_SupportBroadcast();
u32 SystemPrm_isDevSupportZorflow();
u32 BoardTypeParse_ViMirror();
u32 BoardTypeParse_FaceLDMode();
u32 BoardTypeParse_KwsThr();
u32 BoardTypeParse_LasrSupport();

// --- Numbers -------------------------------------------------------------------------------------

u32 BoardTypeParse_AudioOutAdjustType();
u32 BoardTypeParse_AudioInGain();
u32 BoardTypeParse_AudioOutGain();
u32 BoardTypeParse_DispRotation();  // quarter turns
u32 BoardTypeParse_DispSleepTime(); // milliseconds
u32 BoardTypeParse_MicType();

/** Sets the face distance in metres on boards that have a preset, else leaves it. */
i32 BoardTypeParse_PreDistance(float *distance);
/** 0 on the model whose panel sits behind a bridge, 1 on others, -1 without a hardware record. */
i32 BoardTypeParse_DispBspStandby();
}
