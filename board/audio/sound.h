// What the audio units share: their clock, the air between speaker and microphone, and calls that
// both take alike.
#pragma once

#include <algorithm>
#include <span>

#include "board/memory/clock.h"
#include "board/memory/paths.h"
#include "dsp/types.h"

namespace board {

constexpr u32 soundRate = 16000;

/** The board's clock in samples. */
inline u64 soundClock()
{
    return nowUs() * (soundRate / 1000) / 1000;
}

/** Cuts a sum or a product to 16 bits. */
constexpr i16 limitSample(i32 sample)
{
    return std::clamp(sample, INT16_MIN, INT16_MAX);
}

/**
 * Fills the echo reference of a captured block: what the speaker had played up to a moment and no
 * block has held yet, behind silence.
 */
void takeReference(std::span<i16> reference, u64 until);

i32 openSoundPath(const char *function, Unit unit, u32 in, u32 out, u32 *path);

/** Takes a record or a vendor's value for any path of the unit; a size of 0 refuses it. */
i32 setSoundPath(const char *function, Unit unit, u32 path, u32 number, const void *value,
                 u32 size);

} // namespace board
