// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "playback/demux/demux.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP", "pending");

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
