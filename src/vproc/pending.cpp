// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "vproc/eif_drv.h"
#include "vproc/eif_tsk.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Eif_tskInit)
REFUSES(CmdProc_eifCmdProc, u32, u32, void *)
FINDS_NOTHING(Eif_drvGetFrame, u32, LATEST_FRAME_REF *)
ACCEPTS(Eif_drvPutFrame, u32, const LATEST_FRAME_REF *)
ACCEPTS(Eif_drvVencSetDupHandle, DUP_CHAN_HANDLE *)
FINDS_NOTHING(Eif_drvIsStart)
FINDS_NOTHING(Eif_drvSetBvDist, const float *)
HAS_NO_SHELL(Eif_drvProcProcess, Eif_drvHelpInfo, Eif_tskGetFuncitonList)

ACCEPTS(ZorFlow_tskInit)
REFUSES(FUN_HOST_CMD_ZORFLOW_GET_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
REFUSES(FUN_HOST_CMD_ZORFLOW_PUT_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
HAS_NO_SHELL(Zorflow_drvProcProcess, Zorflow_drvHelpInfo, Zorflow_tskGetFuncitonList)
