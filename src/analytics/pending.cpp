// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "analytics/cd_drv.h"
#include "analytics/ocr_hal.h"

LOG_SOURCE("DSP", "pending");

CD_DRV_CTRL *Cd_drvGetDrvCtrl()
{
    static CD_DRV_CTRL ctrl;
    return &ctrl;
}
REFUSES(Cd_drvCtrl, u32, const CD_CTRL_PARAM *)

ACCEPTS(OcrHal_DeinitEng)
