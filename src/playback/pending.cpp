// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "playback/convert/ps_to_rtp.h"
#include "playback/convert/rtp_to_ps.h"

LOG_SOURCE("DSP", "pending");

// Libraries: they can be created, and then find nothing.
#define ANSWERS(result, function, ...)                                                             \
    u32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return result;                                                                             \
    }

// --- Headers and converters ----------------------------------------------------------------------

ANSWERS(RTPTOPS_OK, RTPTOPS_GetMemSize, RTPTOPS_PARAM *)
ANSWERS(RTPTOPS_OK, RTPTOPS_Create, RTPTOPS_PARAM *, void **)
ANSWERS(RTPTOPS_ERR_NULL, RTPTOPS_Process, void *, RTPTOPS_PROC_PARAM *)
ANSWERS(PSTORTP_OK, PSTORTP_GetMemSize, PSTORTP_PARAM *)
ANSWERS(PSTORTP_OK, PSTORTP_Create, PSTORTP_PARAM *, void **)
ANSWERS(PSTORTP_OK, PSTORTP_SetOutBuf, u8 *, u32, void *)
ANSWERS(PSTORTP_ERR_NULL, PSTORTP_Process, PSTORTP_PROC_PARAM *, void *)
