// Both graphs hear alike; each has its own settings, and its own memory of what it has heard.
#include "board/neural/speech_graphs.h"

#include <climits>
#include <cstring>
#include <span>

#include "board/speech/spoken_code.h"
#include "board/speech/utterance.h"
#include "board/speech/voice_model.h"
#include "soc/speech_graphs.h"

namespace board {
namespace {

struct Nodes {
    u32 engine; // has the settings
    u32 result;
    u32 data; // number of the result
};

constexpr Nodes liveNodes = {SOC_NODE_SPEECH_ENGINE, SOC_NODE_SPEECH, SOC_DATA_SPEECH};
constexpr Nodes recordingNodes = {SOC_NODE_RECORDING_ENGINE, SOC_NODE_RECORDING,
                                  SOC_DATA_RECORDING};

/** Waits for words. */
struct WordEngine {
    WordFinder finder;
    i32 wakeThreshold = INT_MIN;
    i32 commandThreshold = INT_MIN;
    bool isAwake = false; // the next word is a command

    bool takes(const SpokenWord &word, u32 kind)
    {
        const bool isCommand = word.id > 0;
        if (word.level <= (isCommand ? commandThreshold : wakeThreshold))
            return false;
        if (kind == SOC_WORDS_COMMAND)
            return isCommand;
        if (kind != SOC_WORDS_WAKE_COMMAND || isCommand != isAwake)
            return false;
        isAwake = !isAwake;
        return true;
    }
};

/** Makes a voiceprint of utterances. */
struct VoiceEngine {
    UtteranceFinder finder;
    VoiceEnergy voice; // of the utterances held
    u32 heldNum = 0;
    bool isFinished = false;

    void forget()
    {
        voice = {};
        heldNum = 0;
        isFinished = false;
    }

    void take(const Utterance &utterance, u32 neededNum, SOC_VOICE_RESULT &result)
    {
        result.nVoiceSampleLen = utterance.samples;
        result.nVoiceSampleDel = utterance.samplesAfter;
        if (!utterance.isLong()) {
            result.eStatus = SOC_VOICE_REFUSED;
            return;
        }
        voice.add(utterance.voice);
        if (++heldNum < neededNum)
            return;
        result.eStatus = SOC_VOICE_FINISHED;
        const VoiceModel model = voice.model();
        memcpy(result.model, &model, sizeof(model));
        isFinished = true;
    }
};

struct SpeechState {
    WordEngine words;
    VoiceEngine voices;
};

/** A package on its way through a graph. */
struct Hearing {
    Graph &graph;
    const Nodes &nodes;
    QRN_INPUT_PACKAGE &package;
    const Report &report;

    const SOC_SPEECH_REQUEST &request() const
    {
        return *static_cast<const SOC_SPEECH_REQUEST *>(package.request);
    }
    std::span<const i16> samples() const { return {request().samples, request().sampleNum}; }

    template <typename Value>
    void takeNewSetting(u32 key, Value &value) const
    {
        if (graph.isNew(nodes.engine, key))
            value = graph.get<Value>(nodes.engine, key);
    }

    template <typename Fill>
    void tell(SOC_SPEECH_OUT type, Fill fill) const
    {
        Output output(package);
        auto &result = output.add<SOC_SPEECH_RESULT>(nodes.data);
        result.eOutType = type;
        fill(result);
        report(nodes.result, output);
    }
};

void hearWords(WordEngine &engine, const Hearing &hearing)
{
    hearing.takeNewSetting(SOC_SPEECH_WAKE_THRESHOLD, engine.wakeThreshold);
    hearing.takeNewSetting(SOC_SPEECH_COMMAND_THRESHOLD, engine.commandThreshold);
    const u32 kind = hearing.request().kind;
    if (hearing.request().restart)
        engine.isAwake = false;
    for (auto samples = hearing.samples(); !samples.empty();) {
        const auto word = engine.finder.hear(takeWindow(samples));
        if (!word || !engine.takes(*word, kind))
            continue;
        hearing.tell(word->id ? SOC_SPEECH_COMMAND : SOC_SPEECH_WAKE_WORD,
                     [&](SOC_SPEECH_RESULT &result) {
                         result.word = {i32(word->id), word->level};
                     });
    }
}

void hearVoice(VoiceEngine &engine, const Hearing &hearing)
{
    const u32 kind = hearing.request().kind;
    if (hearing.request().restart)
        engine = {};
    const bool isRecording = kind == SOC_VOICE_RECORDING;
    if (hearing.graph.isNew(hearing.nodes.engine, SOC_SPEECH_ENROL_RESET) ||
        (isRecording && engine.isFinished))
        engine.forget();

    const auto utterance =
        isRecording ? hearRecording(hearing.samples()) : engine.finder.hear(hearing.samples());
    if (engine.isFinished)
        return;
    constexpr u32 usualNum = 5;
    const u32 setNum = hearing.graph.get<u32>(hearing.nodes.engine, SOC_SPEECH_ENROL_NUM);
    const u32 neededNum = kind == SOC_VOICE_RECOGNISE ? 1 : setNum ? setNum : usualNum;
    hearing.tell(SOC_SPEECH_VOICEPRINT, [&](SOC_SPEECH_RESULT &result) {
        if (utterance)
            engine.take(*utterance, neededNum, result.voice);
        result.voice.enroll_num = engine.heldNum;
    });
}

} // namespace

void hearSpeech(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report)
{
    auto &state = graph.state<SpeechState>();
    const Nodes &nodes = graph.row.id == SOC_GRAPH_SPEECH ? liveNodes : recordingNodes;
    const Hearing hearing = {graph, nodes, package, report};
    if (package.inputType == SOC_SPEECH_WORDS)
        hearWords(state.words, hearing);
    else if (package.inputType == SOC_SPEECH_VOICE)
        hearVoice(state.voices, hearing);
}

} // namespace board
