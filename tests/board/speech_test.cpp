// The speech graphs of the simulated neural engine, with spoken codes and with voices.
#include <gtest/gtest.h>

#include <initializer_list>
#include <utility>
#include <vector>

#include "board/soc/speech_graphs.h"
#include "tests/board/graph_client.h"
#include "tests/support/sound.h"

namespace {

/** A speech graph, and what it says. */
struct Speech {
    explicit Speech(u32 id = SOC_GRAPH_SPEECH) : graph(framework, QRN_MODEL_SPEECH, id)
    {
        graph.listen({SOC_NODE_SPEECH, SOC_NODE_RECORDING}, [this](u32 node, void *output) {
            const u32 data = node == SOC_NODE_SPEECH ? SOC_DATA_SPEECH : SOC_DATA_RECORDING;
            results.push_back(test::copyOf<SOC_SPEECH_RESULT>(output, data));
        });
    }
    ~Speech() { framework.end(); }

    void hear(u32 inputType, SOC_SPEECH_REQUEST request)
    {
        test::Package package(&request);
        package.inputType = inputType;
        package.run(graph);
    }

    /** Cuts sound into packages, as the library does; the first can begin anew. */
    void hear(SOC_SPEECH_KIND kind, std::vector<i16> sound, bool restart = false)
    {
        const bool isVoice = kind == SOC_VOICE_RECOGNISE || kind == SOC_VOICE_ENROL;
        sound.resize((sound.size() + SOC_SPEECH_SAMPLES - 1) / SOC_SPEECH_SAMPLES *
                     SOC_SPEECH_SAMPLES);
        for (size_t i = 0; i < sound.size(); i += SOC_SPEECH_SAMPLES)
            hear(isVoice ? SOC_SPEECH_VOICE : SOC_SPEECH_WORDS,
                 {kind, &sound[i], SOC_SPEECH_SAMPLES, restart && i == 0, {}});
    }

    test::Framework framework;
    test::Graph graph;
    std::vector<SOC_SPEECH_RESULT> results;
};

using Words = std::vector<std::pair<i32, i32>>; // id and score

/** The words that have been reported since the last question. */
Words takeWords(Speech &speech)
{
    Words words;
    for (const SOC_SPEECH_RESULT &result : std::exchange(speech.results, {})) {
        EXPECT_EQ(result.eOutType, result.word.kws_id ? SOC_SPEECH_COMMAND : SOC_SPEECH_WAKE_WORD);
        words.emplace_back(result.word.kws_id, result.word.score);
    }
    return words;
}

} // namespace

TEST(SpokenWords, CountWithAHigherScoreThanTheThreshold)
{
    Speech speech;
    ASSERT_EQ(speech.graph.status, 0);
    const auto sound =
        test::speakWords({{0, -25}, {5, -27}, {0, -26}, {0, -25}, {5, -28}, {6, -27}});
    speech.hear(SOC_WORDS_WAKE_COMMAND, sound);
    EXPECT_EQ(takeWords(speech), (Words{{0, -25}, {5, -27}, {0, -26}, {5, -28}}));
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_WAKE_THRESHOLD, -26);
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_COMMAND_THRESHOLD, -28);
    speech.hear(SOC_WORDS_WAKE_COMMAND, sound);
    EXPECT_EQ(takeWords(speech), (Words{{0, -25}, {5, -27}, {0, -25}, {6, -27}}));
}

TEST(SpokenWords, AreTakenInTheirOrder)
{
    Speech speech;
    speech.hear(SOC_WORDS_WAKE_COMMAND, test::speakWords({{3, -20}, {0, -20}, {0, -20}}));
    EXPECT_EQ(takeWords(speech), (Words{{0, -20}}));
    speech.hear(SOC_WORDS_WAKE_COMMAND, test::speakWords({{4, -20}, {0, -20}}), true);
    EXPECT_EQ(takeWords(speech), (Words{{0, -20}})) << "a restart waits for the wake word again";

    // Two that end within one package.
    std::vector<i16> quick = board::speakWord({7, -20});
    const std::vector<i16> second = board::speakWord({16, -21});
    quick.insert(quick.end(), second.begin(), second.end());
    quick.insert(quick.begin(), 3200, 0);
    speech.hear(SOC_WORDS_COMMAND, test::speakWords({{0, -20}}));
    speech.hear(SOC_WORDS_COMMAND, quick);
    EXPECT_EQ(takeWords(speech), (Words{{7, -20}, {16, -21}}));
    speech.hear(SOC_WORDS_SENTENCE, test::speakWords({{0, -20}, {7, -20}}));
    speech.hear(SOC_WORDS_WAKE_SENTENCE, test::speakWords({{0, -20}, {7, -20}}));
    EXPECT_TRUE(speech.results.empty());
}
