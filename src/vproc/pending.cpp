// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(ZorFlow_tskInit)
REFUSES(FUN_HOST_CMD_ZORFLOW_GET_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
REFUSES(FUN_HOST_CMD_ZORFLOW_PUT_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
HAS_NO_SHELL(Zorflow_drvProcProcess, Zorflow_drvHelpInfo, Zorflow_tskGetFuncitonList)
