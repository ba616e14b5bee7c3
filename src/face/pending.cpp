// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "face/dfr_depth.h"
#include "face/dfr_drv.h"
#include "face/dfr_match.h"
#include "face/dfr_shell.h"
#include "face/dfr_tsk.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Dfr_tskInit)
ACCEPTS(Dfr_tskDeInit)
ACCEPTS(Dfr_CablicCreate)
ACCEPTS(Dfr_CablicInit, u32)
ACCEPTS(Dfr_DepthCreate)
ACCEPTS(Dfr_drvSetRotation, u32)
REFUSES(Dfr_CablicParam, const DFR_CALIB_PARAM *)
REFUSES(Dfr_DepthParam, const DFR_CALIB_PARAM *)
REFUSES(Dfr_drvSolidSetPrm, u32, u32, u32)
REFUSES(Dfr_tskCmdProc, u32, u32, void *)
HAS_NO_SHELL(Dfr_drvProcProcess, Dfr_drvHelpInfo, Dfr_tskGetFuncitonList)
HAS_NO_SHELL(Dfr_imageProcProcess, Dfr_imageHelpInfo, Dfr_tskGetBmFuncitonList)
void Dfr_drvBuffStatusTofile(FILE *)
{
}
