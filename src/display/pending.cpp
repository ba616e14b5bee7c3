// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "display/disp_dec_drv.h"
#include "display/disp_dev.h"
#include "display/disp_draw_drv.h"
#include "display/disp_dup_drv.h"
#include "display/disp_eif_drv.h"
#include "display/disp_fbe.h"
#include "display/disp_hal.h"
#include "display/disp_mask.h"
#include "display/disp_merge.h"
#include "display/disp_nosignal_drv.h"
#include "display/disp_picture.h"
#include "display/disp_standby.h"
#include "display/disp_thermo_drv.h"
#include "display/ptz_drv.h"

LOG_SOURCE("DSP", "pending");

// --- Output --------------------------------------------------------------------------------------

DISP_HAL_DEV_PRM g_stDispHalDev[DSP_MAX_DISP];
i32 Disp_halGetFbPhyAddr(u32 voDev, u32 *phyAddr)
{
    if (voDev >= DSP_MAX_DISP || g_stDispHalDev[voDev].fbPhyAddr == 0)
        return -1;
    *phyAddr = g_stDispHalDev[voDev].fbPhyAddr;
    return 0;
}
FINDS_NOTHING(Disp_halGetVoDevPrm, u32, DISP_HAL_DEV_PRM *)
ACCEPTS(Disp_halCreateDev, u32, const DISP_HAL_DEV_PRM *)
ACCEPTS(Disp_halSetPath, u32, const SAL_CROP *)
ACCEPTS(Disp_halRotateChn, u32, u32)
ACCEPTS(Disp_halMirrorChn, u32, u32)
ACCEPTS(Disp_halSetLogFlag, u32)
ACCEPTS(Disp_halPushInFrame, u32, const SOC_VIDEO_FRAME *)
ACCEPTS(Disp_halStandbyStart, u32)
ACCEPTS(Disp_halStandbyStop, u32)
FINDS_NOTHING(Disp_halEnableChn, u32)
FINDS_NOTHING(Disp_halDisableChn, u32)
FINDS_NOTHING(Disp_halSendFrame, u32, u32, const SAL_FRAME_BUF *, bool *)
FINDS_NOTHING(Disp_halFaceCrop, const SAL_CROP *, const SAL_FRAME_BUF *, const SAL_FRAME_BUF *)
FINDS_NOTHING(Disp_halSetCropFrameInfo, const SAL_CROP *, SAL_FRAME_BUF *)
FINDS_NOTHING(Disp_halFrameScale, const SAL_FRAME_BUF *, const SAL_FRAME_BUF *)
FINDS_NOTHING(Disp_halDrawFaceCorner, u32, u32, const DISP_FACE_CORNER_PRM *)
ACCEPTS(Disp_halStopFaceCorner, u32, i32)
FINDS_NOTHING(Disp_halHdmiDaulOutputProtocol, const SAL_FRAME_BUF *, u32)

// --- Sources -------------------------------------------------------------------------------------

FINDS_NOTHING(Disp_drvAskHandleVdec, DISP_CHN *, u32)
ACCEPTS(Disp_drvPutVdec, DISP_CHN *)
FINDS_NOTHING(Disp_drvSetChnVdec, DISP_CHN *)
FINDS_NOTHING(Disp_halBindVdec, DISP_CHN *)
ACCEPTS(Disp_halUnBindVdec, DISP_CHN *)
FINDS_NOTHING(Disp_drvGetLastDevNoVdec, const DISP_CHN *)
FINDS_NOTHING(Disp_drvModeProcessVdec, DISP_CHN *)

FINDS_NOTHING(Disp_drvAskHandleDup, DISP_CHN *, u32)
ACCEPTS(Disp_drvPutDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvSetChnDup, DISP_CHN *)
FINDS_NOTHING(Disp_halBindDup, DISP_CHN *)
ACCEPTS(Disp_halUnBindDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvGetLastDevNoDup, const DISP_CHN *)
FINDS_NOTHING(Disp_drvNormalQueueProcessDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvNormalBindProcessDup, DISP_CHN *)

DISP_EIF_INFO gDispEifInfo;
ACCEPTS(Disp_drvStartEifJob)
ACCEPTS(Disp_drvEndEifJob)
ACCEPTS(Disp_drvSetJobPrm, u32)
FINDS_NOTHING(Disp_drvEifIsStarted, const DISP_CHN *)

REFUSES(Disp_drvSetThermoPrm, u32, const DISP_THERMO_PRM *)
REFUSES(Disp_drvSetNoSignalDisp, u32, u32, const DISP_NOSIGNAL_PRM *)
REFUSES(Disp_drvFbeSetDebugRoi, u32, float, float)

// --- Faces ---------------------------------------------------------------------------------------

ACCEPTS(Disp_drvDrawAIContent, DISP_CHN *)
REFUSES(Disp_drvDrawCorner, u32, const void *)
ACCEPTS(dsp::hideFaces, DISP_CHN &)
FINDS_NOTHING(PTZ_drvGetHandle, DISP_CHN *)
FINDS_NOTHING(PTZ_drvProcess, DISP_CHN *)
