// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "analytics/cd_drv.h"
#include "analytics/md_drv.h"
#include "analytics/md_tsk.h"
#include "analytics/ocr_hal.h"
#include "analytics/qr_drv.h"

LOG_SOURCE("DSP", "pending");

MD_DRV_CTRL *Mtd_drvGetDrvCtrl()
{
    static MD_DRV_CTRL ctrl;
    return &ctrl;
}
ACCEPTS(Md_tskInit)
ACCEPTS(ZorMd_drvFrmDemuxLock, u32)
ACCEPTS(ZorMd_drvFrmDemuxUnlock, u32)
REFUSES(Md_CmdStart, u32, u32)
REFUSES(Md_CmdStop, u32, u32)
REFUSES(Md_CmdSetPrm, u32, void *)
HAS_NO_SHELL(Md_drvProcProcess, Md_drvHelpInfo, Md_tskGetFuncitonList)

CD_DRV_CTRL *Cd_drvGetDrvCtrl()
{
    static CD_DRV_CTRL ctrl;
    return &ctrl;
}
REFUSES(Cd_drvCtrl, u32, const CD_CTRL_PARAM *)

ACCEPTS(Qr_tskInit)
REFUSES(Qr_CmdStart, u32, void *)
REFUSES(Qr_CmdStop, u32, void *)
REFUSES(Qr_CmdStartSaveYUV, u32)
REFUSES(Qr_CmdStoptSaveYUV)
HAS_NO_SHELL(Qr_drvProcProcess, Qr_drvHelpInfo, Qr_tskGetFuncitonList)
ACCEPTS(Qr_drvIdrProcLog, u32)

ACCEPTS(OcrHal_DeinitEng)
