// Start codes of H.264 and H.265: 00 00 01 or 00 00 00 01 before each NAL unit. For the MP4 muxer,
// which replaces them by lengths, and for playback, which looks for them in what it receives.
#pragma once

#include <span>

#include "dsp/types.h"

namespace dsp {

/** Where the next 00 00 01 begins, or the end of the data. */
const u8 *findStartCode(std::span<const u8> data);

/** The length of the start code with which the data begins: 3, 4, or 0 for none. */
u32 startCodeLength(std::span<const u8> data);

} // namespace dsp
