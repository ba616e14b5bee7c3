// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "playback/vdec_drv.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP", "pending");

VDEC_DRV_STATUS g_stVdecDrvStatus;
VDEC_OBJ_COMMON g_stVdecObjCommon;

FINDS_NOTHING(Vdec_drvAskCreateChn, u32, VDEC_CHAN_HANDLE **, const DUP_ASK_PRM *)
FINDS_NOTHING(Vdec_drvAskDeleteChn, VDEC_CHAN_HANDLE *)

ACCEPTS(Vdec_tskModuleInit)
REFUSES(Vdec_tskHostDecStart, u32, u32, void *)
REFUSES(Vdec_tskHostDecStop, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransPack, u32, u32, void *)
REFUSES(Vdec_tskHostDecAttri, u32, u32, void *)
REFUSES(Vdec_tskHostDecJpeg, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransToEnc, u32, u32, void *)
REFUSES(Vdec_tskHostDecStreamType, u32, u32, void *)
HAS_NO_SHELL(Vdec_drvProcProcess, Vdec_drvHelpInfo, Vdec_tskGetFuncitonList)
