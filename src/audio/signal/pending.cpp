// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_resample.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_drvAmerInit, u32)
FINDS_NOTHING(Audio_drvAmerPutSrcData, u32, u32, const void *, u32)
FINDS_NOTHING(Audio_drvAmerProcess, u32)
FINDS_NOTHING(Audio_drvAmerGetDstData, u32, void *, u32 *)

ACCEPTS(Audio_resampleInit)
FINDS_NOTHING(Audio_resampleProc, const void *, void *, u32)
FINDS_NOTHING(Audio_drvResampleTo16KProc, AUDIO_RESAMPLE_HNDL *, const void *, u32, u32, void *,
              u32 *)
FINDS_NOTHING(Audio_drvResampleProc, AUDIO_RESAMPLE_HNDL *, const void *, u32, u32, u32, void *,
              u32 *)
