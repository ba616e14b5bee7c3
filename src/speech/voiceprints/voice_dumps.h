// What the debug shell lets the module of voiceprints write down.
#pragma once

#include "dsp/audio.h"
#include "platform/sound.h"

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

extern VoiceDumps voiceDumps;

/** Saves what an event brings, while the switch is on; the next one gets another number. */
void saveVoice(AUDIO_DUMP &dump, const char *name, const DVPR_EVENT_INFO &event);

} // namespace dsp
