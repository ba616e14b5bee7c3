/*
 * Evens out the loudness of sound with the ZOR_AGC library. Instances stand in a table by adjust
 * type, with a second one for output types that feed the mixer. Audio_drvAgcInit opens them and
 * must come first; after that gains can be read and changed, and Audio_drvAgcProcess sends samples
 * through the instance that mixerInput picks from the shared mixer state.
 */
#include "audio/signal/audio_agc.h"

#include "audio/audio_status.h"
#include "audio/signal/audio_volume.h"
#include "audio/signal/stage_library.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "audio_agc");

namespace {

constexpr dsp::StageLibrary gainControl = {ZOR_AGC_GetMemSize, ZOR_AGC_Create, ZOR_AGC_SetConfig,
                                           ZOR_AGC_Process};

constexpr i32 gainKey = 0;
constexpr u32 gainMax = 30;
constexpr u32 samplesMax = 10240;

/** The second instance is for the mixer's second input. */
dsp::LibraryInstance stages[AUDIO_ADJUST_TYPE_CNT][2];

/** Only channel 0 has a mixer. */
constexpr bool isForMixer(u32 type)
{
    return dsp::isOutputType(type) && type == dsp::adjustKind(type);
}

i32 startGain(u32 type)
{
    if (type == AUDIO_IN_16K_HIGH)
        return gainMax;
    u32 kind = dsp::adjustKind(type);
    bool isTalk = kind == AUDIO_IN_8K || kind == AUDIO_IN_16K;
    return isTalk && BoardTypeParse_AudioInAdjustType() == 1 ? 10 : 20;
}

i32 createStage(u32 type, dsp::LibraryInstance &stage)
{
    // A frame lasts a 25th of a second, 40 ms: 16000 / 25 = 640 samples. Audio_drvAgcProcess has
    // to pass the same length.
    i32 rate = dsp::adjustTypeRate(type);
    i32 mode = type == AUDIO_IN_16K_HIGH ? 2 : 1;
    i32 gain = startGain(type);
    LOG_INFO("[type %d] agc gain: %d, target level: %ddB", type, gain, gain - 33);
    dsp::LibraryResult result =
        dsp::openStage(gainControl, stage, "AudAgc", {1, rate, 16, rate / 25},
                       {{1, mode}, {gainKey, gain}, {2, -30}, {3, 1}, {4, 30}, {5, 0}, {6, 0}});
    if (!result.failed) {
        LOG_INFO("<chan: %d> Audio Agc Init Finish!", type);
        return 0;
    }
    // Here no library call was refused, so there is no answer to log.
    if (result.failed == dsp::LibraryResult::MEMORY)
        LOG_ERROR("memory calloc failed!");
    else
        LOG_ERROR("%x ", result.answer);
    return -1;
}

bool hasType(u32 type)
{
    if (type < AUDIO_ADJUST_TYPE_CNT)
        return true;
    LOG_ERROR("Agc Type err: %d, Max: %d", type, AUDIO_ADJUST_TYPE_CNT - 1);
    return false;
}

} // namespace

// With an instance for each of the mixer's inputs, the gain found for one sound does not act on
// the other. Types without a second instance get 0, which keeps Audio_drvAgcProcess on the one
// that was opened.
u32 dsp::mixerInput(u32 type)
{
    const AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[0];
    return isForMixer(type) && mixer.bEnable == 1 ? mixer.curIdx : 0;
}

i32 Audio_drvAgcInit(u32 chnNum)
{
    // Two channels open every type; otherwise the step of 2 opens types 0, 2, 4 and so on and
    // leaves the odd ones without an instance.
    for (u32 type = 0; type < AUDIO_ADJUST_TYPE_CNT; type += chnNum == 2 ? 1 : 2) {
        if (createStage(type, stages[type][0]) != 0)
            return -1;
        if (isForMixer(type) && createStage(type, stages[type][1]) != 0)
            return -1;
    }
    return 0;
}

i32 Audio_drvAgcGetParam(u32 type, u32 *gain)
{
    if (!hasType(type))
        return -1;
    // Only the key goes in; the value comes back from the library, and the caller's gain is
    // written only on success.
    ZOR_AUDIO_CONFIG setting = {gainKey, 0};
    i32 answer =
        ZOR_AGC_GetConfig(stages[type][0].handle, ZOR_AUDIO_ONE_KEY, &setting, sizeof(setting));
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("ZOR_AGC_GetConfig err! ret: %x ", answer);
        return -1;
    }
    *gain = setting.value;
    return 0;
}

i32 Audio_drvAgcSetParam(u32 type, u32 gain)
{
    if (!hasType(type))
        return -1;
    // A gain of 31 is refused and the old one stays, whereas Audio_drvAlcSetLev lowers too high a
    // level to its maximum.
    if (gain > gainMax) {
        LOG_ERROR("Agc gain level err: %d, must between [0,30]", gain);
        return -1;
    }
    i32 answer = dsp::configureStage(gainControl, stages[type][0].handle, {{gainKey, i32(gain)}});
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("ZOR_AGC_SetConfig err! ret:%x ", answer);
        return -1;
    }
    return 0;
}

i32 Audio_drvAgcProcess(u32 type, const i16 *in, i16 *out, u32 samples)
{
    if (!hasType(type))
        return -1;
    if (!in || !out) {
        LOG_ERROR("input pointer is NULL !!!");
        return -1;
    }
    if (samples > samplesMax) {
        LOG_ERROR("Inlen: %d > MaxLen: %d !!!", samples, samplesMax);
        return -1;
    }
    // The instance is chosen anew at each call, since the mixer's state may have changed after the
    // last one.
    i32 answer = dsp::processStage(gainControl, stages[type][dsp::mixerInput(type)].handle,
                                   dsp::adjustTypeRate(type) / 25, in, out, samples);
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("ZOR_AGC_Process err! ret:%x ", answer);
        return -1;
    }
    return 0;
}
