#include "speech/speech_feed.h"

#include "audio/audio_status.h"

namespace {

i32 store(AUDIO_SWITCH AUDIO_UPLINE_CHN::*word, u32 chan, const u32 *enable)
{
    if (chan >= AUDIO_CHN_MAX || !enable)
        return -1;
    g_stAudioDrvStatus.upLine[chan].*word = *enable;
    return 0;
}

u32 load(AUDIO_SWITCH AUDIO_UPLINE_CHN::*word, u32 chan)
{
    return chan < AUDIO_CHN_MAX ? (g_stAudioDrvStatus.upLine[chan].*word).load() : 0;
}

} // namespace

u32 Audio_drvGetKwsParam(u32 chan)
{
    return load(&AUDIO_UPLINE_CHN::kwsEnable, chan);
}

i32 Audio_drvSetKwsParam(u32 chan, const u32 *enable)
{
    return store(&AUDIO_UPLINE_CHN::kwsEnable, chan, enable);
}

u32 Audio_drvGetDvprParam(u32 chan)
{
    return load(&AUDIO_UPLINE_CHN::dvprEnable, chan);
}

i32 Audio_drvSetDvprParam(u32 chan, const u32 *enable)
{
    return store(&AUDIO_UPLINE_CHN::dvprEnable, chan, enable);
}
