// Finds the tone in a few samples. Used by the check of the line input.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Turns n samples, a power of two, into the power of n frequencies. Changes their order. */
void FFT(i16 *samples, i32 *power, u32 n);

/** The strongest frequency of samples that were captured with 16,000 Hz. */
void Find_freq(const i32 *power, u32 n, float *freq);

/** 0 when two numbers differ by less than eps, else -1. */
i32 comparef(float a, float b, float eps);
}
