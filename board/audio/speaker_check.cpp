// The check of speaker and microphone: compares what was played with what was captured.
#include <cstdlib>
#include <span>

#include "board/audio/instance.h"

namespace {

using namespace board;

struct SpeakerCheck : KeyedInstance<ZOR_AUDIO_PARAMETERS> {
    static constexpr i32 keyCommand = ZORALD_ONE_KEY;
};

/** The mean square. */
double energyOf(std::span<const i16> samples)
{
    // A square reaches 2^30, so two samples of -32768 would already overflow an i32.
    double sum = 0;
    for (i16 sample : samples)
        sum += double(sample) * sample;
    // No samples count as silence; this also avoids dividing by zero.
    return samples.empty() ? 0 : sum / samples.size();
}

ZORALD_VERDICT judge(double reference, double captured)
{
    // About 1074 as a mean square: a steady 32 (1024) is still silence, a steady 33 (1089) is not.
    constexpr double silence = 32768.0 * 32768.0 / 1e6; // -60 dB
    // Silence is tested first, so a quiet microphone is reported as not working even when nothing
    // was played. With a reference of 10000, a captured energy of 20000 is still healthy and
    // anything above it noisy.
    return captured < silence         ? ZORALD_NOT_WORKING
           : captured > 2 * reference ? ZORALD_NOISY
                                      : ZORALD_HEALTHY;
}

} // namespace

AUDIO_LIBRARY(ZORALD, SpeakerCheck, ZOR_AUDIO_PARAMETERS, ZORALD_MEMORY)

i32 ZORALD_SetCongfig(void *handle, i32 command, const void *values, i32 length)
{
    return setKey<SpeakerCheck>(__func__, handle, command, values, length);
}

i32 ZORALD_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<SpeakerCheck, ZORALD_IN, ZORALD_OUT>(
        __func__, handle, in, inBytes, out, outBytes,
        [](SpeakerCheck &, const ZORALD_IN &in, ZORALD_OUT &out) {
            out = {judge(energyOf({in.reference, in.referenceCount}),
                         energyOf({in.captured, in.capturedCount})),
                   {}};
        });
}

void *aligned_malloc(u32 size, u32 alignment)
{
    void *block = nullptr;
    // posix_memalign returns its error instead of setting errno. The alignment must be a power of
    // two and a multiple of sizeof(void *); otherwise the result is null.
    return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

void aligned_free(void *block)
{
    free(block);
}
