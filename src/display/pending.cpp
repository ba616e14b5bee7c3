// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "display/disp_drv.h"
#include "display/disp_eif_drv.h"
#include "display/disp_hal.h"
#include "display/disp_shell.h"
#include "display/disp_tsk.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Disp_tskModuleInit)
FINDS_NOTHING(Disp_tskCheckDevIllegal, u32)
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
HAS_NO_SHELL(Disp_drvProcProcess, Disp_drvHelpInfo, Disp_tskGetFuncitonList)
void Disp_drvStatusInfoToFile(FILE *)
{
}

DISP_EIF_INFO gDispEifInfo;
ACCEPTS(Disp_drvStartEifJob)
ACCEPTS(Disp_drvEndEifJob)
ACCEPTS(Disp_drvSetJobPrm, u32)

// What framebuffers ask of display devices: where the picture's memory lies, and how the panel
// hangs.
DISP_HAL_DEV_PRM g_stDispHalDev[DSP_MAX_DISP];
i32 Disp_halGetFbPhyAddr(u32 voDev, u32 *phyAddr)
{
    if (voDev >= DSP_MAX_DISP || g_stDispHalDev[voDev].fbPhyAddr == 0)
        return -1;
    *phyAddr = g_stDispHalDev[voDev].fbPhyAddr;
    return 0;
}
DISP_CHN *Disp_drvGetDevChn(u32 voDev, u32 uiChan)
{
    static DISP_CHN chan;
    chan.rotate = BoardTypeParse_DispRotation();
    return voDev == 0 && uiChan == 0 ? &chan : nullptr;
}
