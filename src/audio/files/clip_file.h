// The device's own sound files: prompts, and the tones of self-tests.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** The bytes in front of a file's samples. */
constexpr u32 CLIP_HEADER = 44;

/** Reads as much as fits: the number of bytes, or -1 when the file does not open. */
i32 readClip(const char *path, void *buffer, u32 size);

} // namespace dsp
