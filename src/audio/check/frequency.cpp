// In whole numbers: angles have 7 bits behind the point.
#include "audio/check/frequency.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <numbers>

#include "audio/audio_status.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/heap.h"

namespace {

constexpr i32 unit = 128;
// Divides each part before it is squared, to keep the sum of squares within 32 bits. A part of
// 250,000 becomes 25 and adds 625; one below 10,000 adds nothing.
constexpr i32 powerScale = 10000;

struct Complex {
    i32 re;
    i32 im;
};

// Turns clockwise by the angle: (100, 0) at a quarter turn has cosine 0 and sine -128 and becomes
// (0, -100). The products are 64 bits wide, as the factor 128 could overflow 32.
Complex turned(Complex value, double angle)
{
    const i64 cosine = std::cos(angle) * unit, sine = -std::sin(angle) * unit;
    return {i32((cosine * value.re - sine * value.im) / unit),
            i32((cosine * value.im + sine * value.re) / unit)};
}

/** Puts each sample where its index, read from the other end, says. */
void reverseBits(i16 *samples, u32 n, u32 bits)
{
    for (u32 i = 0; i < n; i++) {
        u32 reversed = 0;
        for (u32 bit = 0; bit < bits; bit++)
            reversed |= (i >> bit & 1) << (bits - 1 - bit);
        // Swaps a pair once, from its lower index; a second swap would undo it. With n = 8, index
        // 1 (001) trades places with 4 (100).
        if (i < reversed)
            std::swap(samples[i], samples[reversed]);
    }
}

} // namespace

void FFT(i16 *samples, i32 *power, u32 n)
{
    // For n = 8 this is the width of 4, which is 3, and 1 << 3 gives 8 again. 6 leads to 4 and 0
    // leads to 1, so both are refused.
    const u32 bits = std::bit_width(n / 2);
    if (n != 1U << bits) {
        printf("size_n!=(1<<k), size_n: %d, 1<<k: %d\n", n, 1 << bits);
        return;
    }
    reverseBits(samples, n, bits);
    const u32 start = SysHal_drvGettime();
    auto *values = static_cast<Complex *>(SAL_memAlloc(n * sizeof(Complex), "Auido"));
    if (!values) {
        printf("SAL_memAlloc Err!\n");
        return;
    }
    dsp::Cleanup freeValues([&] { SAL_allocMemFree(values); });
    for (u32 i = 0; i < n; i++)
        values[i] = {samples[i], 0};

    // Each pass joins neighbouring transforms of length half into one of twice that length; for n
    // = 8 half is 1, 2, 4. This relies on the reversed order made above.
    for (u32 half = 1; half < n; half *= 2)
        for (u32 group = 0; group < n; group += 2 * half)
            for (u32 i = 0; i < half; i++) {
                Complex &first = values[group + i], &second = values[group + i + half];
                const Complex part = turned(second, std::numbers::pi * i / half);
                // Must come before the next line, which overwrites the first value that both
                // results need.
                second = {first.re - part.re, first.im - part.im};
                first = {first.re + part.re, first.im + part.im};
            }
    for (u32 i = 0; i < n; i++) {
        const i32 re = values[i].re / powerScale, im = values[i].im / powerScale;
        power[i] = re * re + im * im;
    }
    printf("FFT use time :%d ms for Datasize of:%d\n", SysHal_drvGettime() - start, n);
}

void Find_freq(const i32 *power, u32 n, float *freq)
{
    // For real samples the upper half mirrors the lower, so only the lower is searched. With n =
    // 1024 a step is 15.625 Hz, and index 64 means 1,000 Hz.
    const u32 strongest = std::max_element(power, power + n / 2) - power;
    *freq = strongest * (float(AUDIO_DEVICE_RATE) / n);
}

i32 comparef(float a, float b, float eps)
{
    return std::fabs(a - b) < eps ? 0 : -1;
}
