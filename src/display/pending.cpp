// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "display/disp_dec_drv.h"
#include "display/disp_dev.h"
#include "display/disp_draw_drv.h"
#include "display/disp_drv.h"
#include "display/disp_dump.h"
#include "display/disp_dup_drv.h"
#include "display/disp_eif_drv.h"
#include "display/disp_fbe.h"
#include "display/disp_nosignal_drv.h"
#include "display/disp_settings.h"
#include "display/disp_shell.h"
#include "display/disp_source.h"
#include "display/disp_thermo_drv.h"
#include "display/disp_thread.h"
#include "display/disp_tsk.h"
#include "display/ptz_drv.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "pending");

// --- Devices, channels, settings -----------------------------------------------------------------

constinit DISP_COMMON g_stDispCommon = {};

// ACCEPTS, REFUSES and FINDS_NOTHING take a function's name and then its parameter types, which
// have to be those of the header that declares it. Which macro is used decides what a caller
// meets, so look at how callers read the result before moving a function to another one.
ACCEPTS(Disp_tskModuleInit)
FINDS_NOTHING(Disp_tskCheckDevIllegal, u32)
REFUSES(Disp_tskInit, u32)
REFUSES(Disp_tskSetViDisp, u32, const DISP_SRC_PRM *)
REFUSES(Disp_tskSetVdecDisp, u32, const DISP_SRC_PRM *)
REFUSES(Disp_tskSetNosignalDisp, u32, const DISP_NOSIGNAL_PRM *)
REFUSES(Disp_drvStart, u32, DISP_START_PRM *)
REFUSES(Disp_drvStop, u32, const DISP_STOP_PRM *)
REFUSES(Disp_drvSetVideoRoi, u32, DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRegion, u32, const DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRotate, u32, const DISP_ROTATE_PRM *)
REFUSES(Disp_drvSetVideoMirror, u32, const DISP_MIRROR_PRM *)
REFUSES(Disp_drvSetVideoOutCsc, u32, void *)
REFUSES(Disp_drvSetVideoOut, u32, const u32 *)
REFUSES(Disp_drvSetDispPtz, u32, const u32 *)
REFUSES(Disp_drvSetFbe, u32, const DISP_FBE_PRM *)
HAS_NO_SHELL(Disp_drvProcProcess, Disp_drvHelpInfo, Disp_tskGetFuncitonList)
void Disp_drvStatusInfoToFile(FILE *)
{
}

// Disp_drvSaveFrame is asked before a picture is shown: both show functions of the sources drop
// the picture when it answers anything but 0. Disp_drvCalFps is called there too, with its result
// unused.
ACCEPTS(Disp_drvRelease, DISP_CHN *)
ACCEPTS(Disp_drvPrintfAllBind, u32)
ACCEPTS(Disp_drvCalFps, DISP_CHN *)
ACCEPTS(Disp_drvSaveFrame, const SAL_FRAME_BUF *, u32)
DISP_DEV *Disp_drvGetDev(u32 voDev)
{
    // g_stDispCommon starts as zeros, so devCnt is 0 and each device number gets null until
    // somebody sets the count. With a count of 1, voDev 0 gets the first device and voDev 1 null.
    return voDev < g_stDispCommon.devCnt ? &g_stDispCommon.dev[voDev] : nullptr;
}
DISP_CHN *Disp_drvGetDevChn(u32 voDev, u32 uiChan)
{
    // One channel stands for all: the first of the first device, whatever devCnt says. It is
    // looked up before the numbers are checked, so its rotate is written anew by each call, also
    // by one that gets null.
    DISP_CHN &chn = g_stDispCommon.dev[0].szLayer.chn[0];
    chn.rotate = BoardTypeParse_DispRotation(); // the debug overlay asks how the panel hangs
    return voDev == 0 && uiChan == 0 ? &chn : nullptr;
}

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
// Disp_drvNormalQueueProcess reads 0 from Disp_drvEifIsStarted as yes and then shows fused
// pictures instead of the camera's. An answer of 0 here would leave the camera unread.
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
