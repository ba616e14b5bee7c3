// Dumps for the debug shell: while a switch is on, the threads append what passes to files.
#pragma once

#include <atomic>

#include "audio/audio_switch.h"
#include "dsp/types.h"

/** Set by the shell, which starts the count anew; the thread counts each frame that it saves. */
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
