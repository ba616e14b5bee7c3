/*
 * Holds the switches and counters of the dumps, and writes an event's model and pack under one
 * shared number.
 */
#include "speech/voiceprints/voice_dumps.h"

namespace dsp {

constinit VoiceDumps voiceDumps = {};

void saveVoice(AUDIO_DUMP &dump, const char *name, const DVPR_EVENT_INFO &event)
{
    if (!dump.enable)
        return;
    const u32 number = dump.count;
    if (event.model) {
        dumpAudio(dump, event.model, event.modelLen, "%sModel_%d.ml", name, number);
        dumpAudio(dump, event.audioPack, event.audioPackLen, "%sPackModel_%d.ml", name, number);
    }
    // An event without a model uses up a number, too.
    dump.count++;
}

} // namespace dsp
