// What tests do with the board's sound.
#pragma once

#include <span>
#include <vector>

#include "dsp/types.h"

namespace board {

enum class SoundInput { Microphone, Line };

/**
 * Lets an input hear these samples of 16,000 Hz behind those that it has not heard yet; then comes
 * silence. They wait while nobody captures. The microphone also hears the speaker, and until the
 * first call, which may bring no samples, a tick at each full second and the scene file's words.
 */
void appendSound(SoundInput input, std::span<const i16> samples);

/** Captured blocks that were lost because nobody took them: a busy machine, or a fault. */
u32 missedBlocks();

struct PlayedSound {
    u32 sampleRate;
    std::vector<i16> samples;
};

/** The last 30 s that the speaker (0) or the line output (1) took; a new rate begins anew. */
PlayedSound playedSound(u32 device);
void clearPlayedSound(u32 device);

} // namespace board
