// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/codec/audio_codec.h"

LOG_SOURCE("DSP", "pending");

void Audio_DrvEncReister(AUDIO_CODEC_HNDL *)
{
}
void Audio_DrvDecReister(AUDIO_CODEC_HNDL *, u32)
{
}
FINDS_NOTHING(Audio_drvProcess, u32, AUDIO_CODEC_HNDL *)
ACCEPTS(Audio_HalMP3DecDeInit, AUDIO_CODEC_HNDL *)
bool dsp::takePcmLeft(AUDIO_CODEC_HNDL &, u32)
{
    return false;
}
