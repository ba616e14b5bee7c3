// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "display/disp_drv.h"
#include "display/disp_eif_drv.h"
#include "display/disp_shell.h"
#include "display/disp_tsk.h"
#include "display/fb_drv.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Disp_tskModuleInit)
FINDS_NOTHING(Disp_tskCheckDevIllegal, u32)
FINDS_NOTHING(Fb_drvCheckFbIllegal, u32)
REFUSES(Disp_tskInit, u32)
REFUSES(Disp_tskSetViDisp, u32, DISP_SRC_PRM *)
REFUSES(Disp_tskSetVdecDisp, u32, DISP_SRC_PRM *)
REFUSES(Disp_tskSetNosignalDisp, u32, void *)
REFUSES(Disp_drvStart, u32, void *)
REFUSES(Disp_drvStop, u32, void *)
REFUSES(Disp_drvSetVideoRoi, u32, DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRegion, u32, DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRotate, u32, void *)
REFUSES(Disp_drvSetVideoMirror, u32, DISP_MIRROR_PRM *)
REFUSES(Disp_drvDrawCorner, u32, void *)
REFUSES(Disp_drvSetVideoOutCsc, u32, void *)
REFUSES(Disp_drvSetVideoOut, u32, void *)
REFUSES(Disp_drvSetDispPtz, u32, void *)
REFUSES(Disp_drvSetFbe, u32, void *)
REFUSES(Disp_drvSetThermoPrm, u32, void *)
REFUSES(Fb_drvMmap, u32, void *)
REFUSES(Fb_drvUmap, u32)
REFUSES(Fb_drvFresh, u32, void *)
REFUSES(Fb_drvSnap, u32)
HAS_NO_SHELL(Disp_drvProcProcess, Disp_drvHelpInfo, Disp_tskGetFuncitonList)
HAS_NO_SHELL(Fb_hal_drvProcProcess, Fb_hal_drvHelpInfo, Fb_hal_drvGetFuncitonList)
void Disp_drvStatusInfoToFile(FILE *)
{
}

DISP_EIF_INFO gDispEifInfo;
ACCEPTS(Disp_drvStartEifJob)
ACCEPTS(Disp_drvEndEifJob)
ACCEPTS(Disp_drvSetJobPrm, u32)
