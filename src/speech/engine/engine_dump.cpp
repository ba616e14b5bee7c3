#include "speech/engine/engine_dump.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "platform/log.h"
#include "soc/speech_graphs.h"

LOG_SOURCE("DSP", "audio_lasr");

constinit dsp::EngineDump dsp::engineDump = {};

namespace {

struct DumpRow {
    AUDIO_DUMP &dump;
    u32 kinds[2]; // SOC_SPEECH_KIND
    const char *wholeName;
    const char *name;
    const char *refusal;
};
constexpr DumpRow rows[] = {
    {dsp::engineDump.words,
     {SOC_WORDS_COMMAND, SOC_WORDS_WAKE_COMMAND},
     "KWSRec",
     "KWS",
     "This device is not support kws recongnize, data is not save!!!"},
    {dsp::engineDump.sentences,
     {SOC_WORDS_SENTENCE, SOC_WORDS_WAKE_SENTENCE},
     "LASR",
     "LASR",
     "This device is not support lasr recongnize, data is not save!!!"},
};

// Each wait for a command has a file of its own.
u32 waitNum;
bool wasWoken;

} // namespace

void dsp::dumpPackage(u32 kind, std::span<const std::byte> speech, bool isWoken)
{
    waitNum += wasWoken && !isWoken;
    wasWoken = isWoken;
    for (const auto &[dump, kinds, wholeName, name, refusal] : rows) {
        if (!dump.enable)
            continue;
        if (std::ranges::find(kinds, kind) == std::end(kinds)) {
            LOG_WARN("%s", refusal);
            continue;
        }
        if (engineDump.isWhole)
            dumpAudio(dump, speech.data(), speech.size(), "Audio_%s_Before_SVRE.pcm", wholeName);
        else if (isWoken)
            dumpAudio(dump, speech.data(), speech.size(), "Audio_%s_Before_SVRE_%d.pcm", name,
                      waitNum);
        else
            continue;
        dump.count++;
    }
}

void dsp::dumpResult(const char *name, const char *format, ...)
{
    if (!engineDump.results.enable)
        return;
    char line[1100];
    va_list values;
    va_start(values, format);
    vsnprintf(line, sizeof(line), format, values);
    va_end(values);
    dumpAudio(engineDump.results, line, strlen(line), "%s", name);
    engineDump.results.count++;
}
