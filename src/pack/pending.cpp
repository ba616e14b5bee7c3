// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "pack/cipher_drv.h"
#include "pack/cipher_tsk.h"
#include "pack/mp4_muxer.h"
#include "pack/vca_venc.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Cipher_tskInit)
REFUSES(CmdProc_cipherCmdProc, u32, u32, void *)
ACCEPTS(Cipher_drvGetState, u32)
FINDS_NOTHING(Cipher_drvGetEmptyStreamData, u32, CIPHER_STREAM_SLOT **)
FINDS_NOTHING(Cipher_drvPutFullStreamData, u32, CIPHER_STREAM_SLOT *)
HAS_NO_SHELL(Cipher_drvProcProcess, Cipher_drvHelpInfo, Cipher_tskGetFuncitonList)

ACCEPTS(Vca_vencMakeAlgPackInit)
ACCEPTS(Vca_vencMakeAlgPack, VENC_CHN *)

// --- The MP4 muxer -----------------------------------------------------------------------------

#define RECORDS_NOTHING(function, ...)                                                             \
    u32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return MP4MUX_ERR_UNSUPPORTED;                                                             \
    }

RECORDS_NOTHING(MP4MUX_GetMemSize, MP4MUX_PARAM *)
RECORDS_NOTHING(MP4MUX_Create, MP4MUX_PARAM *, void **)
RECORDS_NOTHING(MP4MUX_Process, void *, MP4MUX_PROC_PARAM *)
RECORDS_NOTHING(MP4MUX_BuildIndex, void *, MP4MUX_INDEX_PARAM *)
RECORDS_NOTHING(MP4MUX_Detroy, void *)
RECORDS_NOTHING(MP4MUX_SetFMP4Para, void *, MP4MUX_FMP4_PARA *)
RECORDS_NOTHING(MP4MUX_BuildSegmentIndex, void *, MP4MUX_SEGMENT_PARAM *)
