// The SoC's audio devices: one for capture with two inputs, and an output for each channel, with
// the speaker's amplifier. Called by the threads for samples, by the host's commands for gains.
#pragma once

#include "dsp/types.h"

/** Pairs of samples in a captured block: 32 ms. */
constexpr u32 AUDIO_CAPT_PAIRS = 512;

struct AUDIO_HAL_PRM {
    u32 sampleRate;
    u32 bitWidth;
    u32 soundMode; // 1 mono, 2 stereo
    u32 frameRate;
    u32 frameLen; // bytes of a captured block
};

/** A captured block, in its caller's memory. */
struct AUDIO_HAL_FRAME {
    i16 samples[2 * AUDIO_CAPT_PAIRS]; // in turn microphone and line input, or echo reference
    u32 len;                           // bytes
    i16 reference[AUDIO_CAPT_PAIRS];   // the echo reference of boards that have it apart
    u32 referenceLen;                  // else 0
    u64 time;                          // milliseconds
};

extern "C" {
i32 Audio_halSetParam(const AUDIO_HAL_PRM *prm);
i32 Audio_halGetParam(AUDIO_HAL_PRM **prm);
i32 Audio_halCreateDev(u32 chnNum);

i32 Audio_halAiStartChn(u32 chan);
i32 Audio_halAiStopChn(u32 chan);
i32 Audio_halAiReset(u32 chan); // a running input takes over a changed gain
/** Waits up to 300 ms. */
i32 Audio_halAiGetFrame(u32 chan, AUDIO_HAL_FRAME *frame);

i32 Audio_halAoStartChn(u32 chan);
i32 Audio_halAoStopChn(u32 chan);
i32 Audio_halAoReset(u32 chan);
/** Takes samples of 16,000 Hz. Waits while the output has enough: this paces the playback. */
i32 Audio_halAoSendFrame(u32 chan, const void *data, u32 len);
i32 Audio_halAoSetInputSampleRate(u32 chan, u32 sampleRate);

// The board's own gain, whatever the level; levels are applied to the samples.
i32 Audio_halAiSetVolume(u32 chan, u32 level);
i32 Audio_halAoSetVolume(u32 chan, u32 level);
// A gain of 0 to 100, for the factory.
i32 Audio_halTestAiSetVolume(u32 chan, u32 gain);
i32 Audio_halTestAoSetVolume(u32 chan, u32 gain);

/** The speaker's amplifier; outputs switch it as they start and stop. */
i32 Audio_halSetAmpOnOrOff(u32 on);
}

namespace dsp {

/** What the SoC makes of a sample rate: 8,000 for one that it does not know. */
u32 socSampleRate(u32 sampleRate);

} // namespace dsp
