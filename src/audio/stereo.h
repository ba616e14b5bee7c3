// Interleaved stereo samples, taken apart.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Copies n pairs: left samples to `first`, right ones to `second`. */
void Audio_drvDoub2Sign(const i16 *source, i16 *first, i16 *second, u32 n);
}
