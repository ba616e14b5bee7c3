// Turns what the pools hold into files that an ordinary player plays.
#pragma once

#include <cstdio>
#include <span>

#include "dsp/types.h"

/** Appends a recording, an MPEG program stream. */
void writeProgramStream(FILE *file, std::span<u8> stream);

/** Appends the H.264 units of a live stream's RTP packets, and answers how many frames they were.
 */
u32 writeLiveStream(FILE *file, std::span<const u8> packets);
