// The shared parameter block and what it says of the board. Asked by every module.
#pragma once

#include "dsp/dsp.h"

extern "C" {
i32 SystemPrm_initDspPara(DSP_INIT_PARA **ppDspInitPara, DSP_DATA_CALLBACK callback);

DSP_INIT_PARA *SystemPrm_getDspInitPara();           // NULL before InitDspSys
u32 SystemPrm_getDevBoardType();                     // 0xFFFFFFFF before InitDspSys
i32 SystemPrm_getNoSignalInfo(NO_SIGNAL_INFO *info); // kept for its name
i32 SystemPrm_getSysVideoFormat();                   // 0 when every camera is PAL, else -1
u32 SystemPrm_getStreamType();                       // kept for its name
void SystemPrm_helpInfo();                           // kept for its name
}

namespace dsp {

/** Pictures a second of every camera: 25 when all are PAL, else 30. */
u32 cameraFrameRate();

/** The block; without one NULL, and an error line. */
DSP_INIT_PARA *requireInitPara();

} // namespace dsp
