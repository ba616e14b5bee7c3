// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "playback/demux/demux.h"
#include "playback/vdec_drv.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP", "pending");

#define ANSWERS(result, function, ...)                                                             \
    u32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return result;                                                                             \
    }

// --- Decoder -------------------------------------------------------------------------------------

VDEC_DRV_STATUS g_stVdecDrvStatus;
ACCEPTS(Vdec_drvCreate, u32)
ACCEPTS(Vdec_drvDelete, u32)
REFUSES(Vdec_drvStart, u32)
ACCEPTS(Vdec_drvStop, u32)
FINDS_NOTHING(Vdec_drvProc, u32, const SAL_FRAME_BUF *)
ANSWERS(0, Vdec_drvOpenDecLog, u32)
ANSWERS(0, DemPrintChnInfoCheckFlag, u32, u32)
ANSWERS(0, DemSaveStreamCheckFlag, u32)
FINDS_NOTHING(Vdec_drvAskCreateChn, u32, VDEC_CHAN_HANDLE **, const DUP_ASK_PRM *)
FINDS_NOTHING(Vdec_drvAskDeleteChn, VDEC_CHAN_HANDLE *)
HAS_NO_SHELL(Vdec_drvProcProcess, Vdec_drvHelpInfo, Vdec_tskGetFuncitonList)

// --- Host commands, threads and dispatcher -------------------------------------------------------

VDEC_OBJ_COMMON g_stVdecObjCommon;
ACCEPTS(Vdec_tskModuleInit)
REFUSES(Vdec_tskHostDecStart, u32, u32, void *)
REFUSES(Vdec_tskHostDecStop, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransPack, u32, u32, void *)
REFUSES(Vdec_tskHostDecAttri, u32, u32, void *)
REFUSES(Vdec_tskHostDecJpeg, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransToEnc, u32, u32, void *)
REFUSES(Vdec_tskHostDecStreamType, u32, u32, void *)
REFUSES(Vdec_tskModuleCreate, u32, CIPHER_DEC_START_PRM *)
REFUSES(Vdec_tskEncryptCtrl, u32, u32)
REFUSES(Vdec_tskDemuxCtrl, u32, u32)
REFUSES(Vdec_tskDemuxreset, u32)
