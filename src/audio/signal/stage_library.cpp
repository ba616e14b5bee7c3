#include "audio/signal/stage_library.h"

#include <algorithm>

#include "audio/audio_status.h"

namespace {

i32 processFrame(const dsp::StageLibrary &library, void *handle, const i16 *in, i16 *out)
{
    ZOR_AUDIO_IN input = {in};
    ZOR_AUDIO_OUT output = {out, 0};
    return library.process(handle, &input, sizeof(input), &output, sizeof(output));
}

} // namespace

i32 dsp::configureStage(const StageLibrary &library, void *handle, StageSettings settings)
{
    for (const ZOR_AUDIO_CONFIG &setting : settings) {
        i32 answer = library.setConfig(handle, ZOR_AUDIO_ONE_KEY, &setting, sizeof(setting));
        if (answer != ZOR_AUDIO_OK)
            return answer;
    }
    return ZOR_AUDIO_OK;
}

dsp::LibraryResult dsp::openStage(const StageLibrary &library, LibraryInstance &instance,
                                  const char *tag, const ZOR_AUDIO_PARAMETERS &parameters,
                                  StageSettings settings)
{
    LibraryResult result =
        openInstance(instance, tag, parameters, library.getMemSize, library.create);
    if (result.failed)
        return result;
    result.answer = configureStage(library, instance.handle, settings);
    if (result.answer != ZOR_AUDIO_OK) {
        closeInstance(instance);
        result.failed = LibraryResult::SETTING;
    }
    return result;
}

i32 dsp::processStage(const StageLibrary &library, void *handle, u32 frameSamples, const i16 *in,
                      i16 *out, u32 samples)
{
    for (; samples >= frameSamples; samples -= frameSamples) {
        i32 answer = processFrame(library, handle, in, out);
        if (answer != ZOR_AUDIO_OK)
            return answer;
        in += frameSamples;
        out += frameSamples;
    }
    if (samples == 0)
        return ZOR_AUDIO_OK;
    i16 lastIn[AUDIO_FRAME_MAX / sizeof(i16)] = {};
    i16 lastOut[std::size(lastIn)] = {};
    std::copy_n(in, samples, lastIn);
    i32 answer = processFrame(library, handle, lastIn, lastOut);
    if (answer == ZOR_AUDIO_OK)
        std::copy_n(lastOut, samples, out);
    return answer;
}
