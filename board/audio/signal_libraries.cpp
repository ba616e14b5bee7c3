// Echo cancellation, noise reduction, gain and level control, and the mixer.
#include <cstring>

#include "board/audio/instance.h"
#include "board/audio/sound.h"

namespace {

using namespace board;

using SignalInstance = KeyedInstance<ZOR_AUDIO_PARAMETERS>;

// The libraries have a type each, so templates such as findInstance, setKey and process are
// instantiated for one library at a time and know whose handle they get.
struct EchoCanceller : SignalInstance {};
struct NoiseReducer : SignalInstance {};
struct GainControl : SignalInstance {};
struct LevelControl : SignalInstance {};
struct Mixer : SignalInstance {};

constexpr i32 levelKey = 1; // a percentage

// Hands a frame through unchanged. It fits every SignalInstance, because it needs only the frame
// length given at creation and looks at no key.
void copyFrame(SignalInstance &instance, const ZOR_AUDIO_IN &in, ZOR_AUDIO_OUT &out)
{
    // memmove also copes with input and output that overlap, as when a caller works in place.
    memmove(out.samples, in.samples, instance.parameters.frameSamples * sizeof(i16));
}

} // namespace

AUDIO_LIBRARY(ZOR_AECSP, EchoCanceller, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)
AUDIO_LIBRARY(ZOR_ANR, NoiseReducer, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)
AUDIO_LIBRARY(ZOR_AGC, GainControl, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)
AUDIO_LIBRARY(ZOR_ALC, LevelControl, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)
AUDIO_LIBRARY(ZOR_AMER, Mixer, ZOR_AUDIO_PARAMETERS, ZOR_AUDIO_MEMORY)

i32 ZOR_AECSP_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    constexpr i32 words = 6;
    // This one command bypasses the keys. Its `length` counts words, not bytes: a caller passes 6,
    // while 24 bytes are noted.
    if (command != ZOR_AECSP_SIX_WORDS)
        return setKey<EchoCanceller>(__func__, handle, command, values, length);
    if (auto ordered = noteConfig(__func__, command, values, words * sizeof(i32)))
        return *ordered;
    // The six words are not stored here, and ZOR_AECSP_Process works without them.
    return findInstance<EchoCanceller>(handle) && values && length == words ? ZOR_AUDIO_OK
                                                                            : audioFailure;
}

i32 ZOR_AECSP_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<EchoCanceller, ZOR_AECSP_IN, ZOR_AECSP_OUT>(
        __func__, handle, in, inBytes, out, outBytes,
        [](EchoCanceller &instance, const ZOR_AECSP_IN &in, ZOR_AECSP_OUT &out) {
            // The echo is removed by plain subtraction, sample by sample, and both outputs get the
            // same result. The difference is formed in 32 bits and then cut: 20000 - (-20000) =
            // 40000 becomes 32767.
            for (i32 i = 0; i < instance.parameters.frameSamples; i++)
                out.talk[i] = out.speech[i] = limitSample(in.microphone[i] - in.reference[i]);
        });
}

i32 ZOR_ANR_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<NoiseReducer>(__func__, handle, command, values, length);
}

i32 ZOR_ANR_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    // The samples leave as they came: copyFrame reads no key, so nothing set through
    // ZOR_ANR_SetConfig changes them.
    return process<NoiseReducer, ZOR_AUDIO_IN, ZOR_AUDIO_OUT>(__func__, handle, in, inBytes, out,
                                                              outBytes, copyFrame);
}

i32 ZOR_AGC_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<GainControl>(__func__, handle, command, values, length);
}

i32 ZOR_AGC_GetConfig(void *handle, i32 command, void *values, i32 length)
{
    return getKey<GainControl>(__func__, handle, command, values, length);
}

i32 ZOR_AGC_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<GainControl, ZOR_AUDIO_IN, ZOR_AUDIO_OUT>(__func__, handle, in, inBytes, out,
                                                             outBytes, copyFrame);
}

i32 ZOR_ALC_SetCongfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<LevelControl>(__func__, handle, command, values, length);
}

// Works on bare samples instead of input and output records, so it does not go through process().
// The length comes from `inBytes`, not from the instance's frameSamples.
i32 ZOR_ALC_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    if (auto ordered = countCall(__func__))
        return *ordered;
    auto *instance = findInstance<LevelControl>(handle);
    // One loop count serves both buffers, so their sizes must be equal.
    if (!instance || !in || !out || inBytes != outBytes)
        return audioFailure;
    i32 level = *instance->valueToGet(levelKey);
    auto *from = static_cast<const i16 *>(in);
    auto *to = static_cast<i16 *>(out);
    // The signed cast keeps the division signed: a negative size gives no rounds instead of a huge
    // count. An odd last byte is left out. Multiplying before dividing keeps the precision: at
    // level 150 a sample of 3 becomes 4, and 30000 becomes 45000, cut to 32767. The product fits
    // 32 bits for levels from 0 to 65535.
    for (i32 i = 0; i < inBytes / i32(sizeof(i16)); i++)
        to[i] = limitSample(from[i] * level / 100);
    return ZOR_AUDIO_OK;
}

i32 ZOR_AMER_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<Mixer>(__func__, handle, command, values, length);
}

i32 ZOR_AMER_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<Mixer, ZOR_AMER_IN, ZOR_AMER_OUT>(
        __func__, handle, in, inBytes, out, outBytes,
        [](Mixer &instance, const ZOR_AMER_IN &in, ZOR_AMER_OUT &out) {
            // Exactly two sources are added, without being halved first, so a single voice keeps
            // its loudness; 20000 + 20000 is cut to 32767.
            for (i32 i = 0; i < instance.parameters.frameSamples; i++)
                out.mixed[i] = limitSample(in.sources[0][i] + in.sources[1][i]);
        });
}
