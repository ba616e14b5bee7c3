// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "vproc/vpe_merge.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(ZorFlow_tskInit)
REFUSES(FUN_HOST_CMD_ZORFLOW_GET_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
REFUSES(FUN_HOST_CMD_ZORFLOW_PUT_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
HAS_NO_SHELL(Zorflow_drvProcProcess, Zorflow_drvHelpInfo, Zorflow_tskGetFuncitonList)

FINDS_NOTHING(vpe_halMergeProcInit, VPE_MERGE_PRM *, const SAL_CROP *, u32, u32)
FINDS_NOTHING(vpe_getMergeOutFrame, VPE_MERGE_PRM *, SAL_FRAME_BUF *)
ACCEPTS(vpe_putMergeOutFrame, VPE_MERGE_PRM *, SAL_FRAME_BUF *)
