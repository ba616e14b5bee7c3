// What the debug shell lets the module of voiceprints write down.
#pragma once

#include "audio/audio_dump.h"

namespace dsp {

struct VoiceDumps {
    AUDIO_DUMP pieces;     // that the engine hears
    AUDIO_DUMP recordings; // at their end
    AUDIO_DUMP registered; // models and packs
    AUDIO_DUMP recognised;
    AUDIO_DUMP compared;
    AUDIO_DUMP imported;
    std::atomic<u32> logsResults; // every one of the engine's
};

inline constinit VoiceDumps voiceDumps = {};

} // namespace dsp
