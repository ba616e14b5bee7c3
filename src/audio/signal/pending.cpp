// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/signal/audio_aec.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_eq.h"
#include "audio/signal/audio_resample.h"
#include "audio/signal/audio_volume.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_drvAecInit)
ACCEPTS(Audio_drvAnrInit)
FINDS_NOTHING(Audio_drvAecProcess, u32, const i16 *, const i16 *, i16 *, i16 *, u32)
FINDS_NOTHING(Audio_drvAnrProcess, u32, const i16 *, i16 *, u32)

ACCEPTS(Audio_drvAgcInit, u32)
ACCEPTS(Audio_drvAlcInit, u32)
FINDS_NOTHING(Audio_drvVolControl, u32, u32, const void *, u32, void *)
u32 dsp::audioLevel(u32, u32)
{
    return 0;
}

ACCEPTS(Audio_drvEqInit)
FINDS_NOTHING(Audio_drvEqProcess, const void *, void *, u32)
FINDS_NOTHING(Audio_drvEqSetAllParam, const AUDIO_EQ_PRM *)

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
