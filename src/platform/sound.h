// What audio/ and speech/ share: the frames of sound, the switches for audio's threads, and dumps.
#pragma once

#include <atomic>

#include "dsp/types.h"

/** All sound is handled in frames of 40 ms. */
constexpr u32 AUDIO_FRAMES_PER_SECOND = 25;

namespace dsp {

/** Bytes of a frame, one channel. */
constexpr u32 audioFrameBytes(u32 sampleRate)
{
    return sampleRate / AUDIO_FRAMES_PER_SECOND * 2;
}

/** Lets the threads of audio/ look at their switches again: they rest while all are off. */
void wakeAudioThreads();

} // namespace dsp

/** Whoever sets one wakes the threads. */
struct AUDIO_SWITCH : std::atomic<u32> {
    u32 operator=(u32 value)
    {
        store(value);
        dsp::wakeAudioThreads();
        return value;
    }
};

/**
 * While a dump of the debug shell is on, threads append what passes to files. The shell starts the
 * count anew; the thread counts each frame that it saves.
 */
struct AUDIO_DUMP {
    AUDIO_SWITCH enable;
    std::atomic<u32> count;
};

namespace dsp {

/**
 * Appends data to a file in the dump folder while the switch is on. A frame can have several files;
 * its thread counts it behind the last one.
 */
void dumpAudio(const AUDIO_DUMP &dump, const void *data, u32 length, const char *name, ...)
    __attribute__((format(printf, 4, 5)));

} // namespace dsp
