// The speech graphs of the simulated neural engine, with spoken codes and with voices.
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "soc/speech_graphs.h"
#include "tests/board/graph_client.h"
#include "tests/support/sound.h"

namespace {

/** A speech graph, and what it says. */
struct Speech {
    // The listener keeps a pointer to this object, so a Speech has to stay where it was built.
    explicit Speech(u32 id = SOC_GRAPH_SPEECH) : graph(framework, QRN_MODEL_SPEECH, id)
    {
        graph.listen({SOC_NODE_SPEECH, SOC_NODE_RECORDING}, [this](u32 node, void *output) {
            // The node that reports decides which kind of data its output is read as.
            const u32 data = node == SOC_NODE_SPEECH ? SOC_DATA_SPEECH : SOC_DATA_RECORDING;
            results.push_back(test::copyOf<SOC_SPEECH_RESULT>(output, data));
        });
    }
    // Ends the framework while the graph and the list of results, which the listener writes to,
    // still exist.
    ~Speech() { framework.end(); }

    // Takes the request by value, so that the package can point to it while it runs.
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
        // Rounds up to whole packages and fills the last one with silence: one sample more than a
        // package makes two packages.
        sound.resize((sound.size() + SOC_SPEECH_SAMPLES - 1) / SOC_SPEECH_SAMPLES *
                     SOC_SPEECH_SAMPLES);
        for (size_t i = 0; i < sound.size(); i += SOC_SPEECH_SAMPLES)
            hear(isVoice ? SOC_SPEECH_VOICE : SOC_SPEECH_WORDS,
                 {kind, &sound[i], SOC_SPEECH_SAMPLES, restart && i == 0, {}});
    }

    // Declared before the graph, whose construction needs it.
    test::Framework framework;
    test::Graph graph;
    std::vector<SOC_SPEECH_RESULT> results;
};

using Words = std::vector<std::pair<i32, i32>>; // id and score

/** The words that have been reported since the last question. */
Words takeWords(Speech &speech)
{
    Words words;
    // Takes the list and leaves an empty one, so the next question sees new words only.
    for (const SOC_SPEECH_RESULT &result : std::exchange(speech.results, {})) {
        // Id 0 is the wake word, and other ids are commands.
        EXPECT_EQ(result.eOutType, result.word.kws_id ? SOC_SPEECH_COMMAND : SOC_SPEECH_WAKE_WORD);
        words.emplace_back(result.word.kws_id, result.word.score);
    }
    return words;
}

} // namespace

// Wake word and command take turns, and a word counts only if its score lies above the threshold,
// not on it.
TEST(SpokenWords, CountWithAHigherScoreThanTheThreshold)
{
    Speech speech;
    ASSERT_EQ(speech.graph.status, 0);
    const auto sound =
        test::speakWords({{0, -25}, {5, -27}, {0, -26}, {0, -25}, {5, -28}, {6, -27}});
    speech.hear(SOC_WORDS_WAKE_COMMAND, sound);
    // The second wake word in a row is passed over because a command is awaited, and the last
    // command because no wake word came before it.
    EXPECT_EQ(takeWords(speech), (Words{{0, -25}, {5, -27}, {0, -26}, {5, -28}}));
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_WAKE_THRESHOLD, -26);
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_COMMAND_THRESHOLD, -28);
    speech.hear(SOC_WORDS_WAKE_COMMAND, sound);
    // Now -26 and -28 only equal their thresholds. The weaker wake word drops out, the next one
    // takes its place, and the command after that is 6 instead of 5.
    EXPECT_EQ(takeWords(speech), (Words{{0, -25}, {5, -27}, {0, -25}, {6, -27}}));
}

TEST(SpokenWords, AreTakenInTheirOrder)
{
    Speech speech;
    speech.hear(SOC_WORDS_WAKE_COMMAND, test::speakWords({{3, -20}, {0, -20}, {0, -20}}));
    // Command 3 comes before the wake word, and the second wake word comes where a command is
    // expected.
    EXPECT_EQ(takeWords(speech), (Words{{0, -20}}));
    // Without the restart the 4 would count, since the wake word has already been heard.
    speech.hear(SOC_WORDS_WAKE_COMMAND, test::speakWords({{4, -20}, {0, -20}}), true);
    EXPECT_EQ(takeWords(speech), (Words{{0, -20}})) << "a restart waits for the wake word again";

    // Two that end within one package.
    std::vector<i16> quick = board::speakWord({7, -20});
    const std::vector<i16> second = board::speakWord({16, -21});
    quick.insert(quick.end(), second.begin(), second.end());
    // 200 ms of silence in front, at 16 samples per millisecond.
    quick.insert(quick.begin(), 3200, 0);
    speech.hear(SOC_WORDS_COMMAND, test::speakWords({{0, -20}}));
    speech.hear(SOC_WORDS_COMMAND, quick);
    // This kind takes commands without a wake word and does not report the wake word spoken first.
    // Both commands come through, in their order.
    EXPECT_EQ(takeWords(speech), (Words{{7, -20}, {16, -21}}));
    // Neither of the two sentence kinds reports single words.
    speech.hear(SOC_WORDS_SENTENCE, test::speakWords({{0, -20}, {7, -20}}));
    speech.hear(SOC_WORDS_WAKE_SENTENCE, test::speakWords({{0, -20}, {7, -20}}));
    EXPECT_TRUE(speech.results.empty());
}

// --- Voices --------------------------------------------------------------------------------------

namespace {

/**
 * The result that tells of the utterance, which begins with the first package; else the last one.
 * Every package brings one.
 */
SOC_VOICE_RESULT speakTo(Speech &speech, SOC_SPEECH_KIND kind, u32 hertz, u32 ms,
                         bool restart = false)
{
    speech.results.clear();
    speech.hear(kind, test::speakUtterance(hertz, ms), restart);
    SOC_VOICE_RESULT last = {};
    // Counts the samples up to the result being looked at, which works because each package brings
    // one result.
    i32 heard = 0;
    for (const SOC_SPEECH_RESULT &result : speech.results) {
        EXPECT_EQ(result.eOutType, SOC_SPEECH_VOICEPRINT);
        last = result.voice;
        heard += SOC_SPEECH_SAMPLES;
        // A length of 0 says that no utterance has ended yet.
        if (last.nVoiceSampleLen == 0)
            continue;
        EXPECT_EQ(last.nVoiceSampleLen, i32(ms * 16));
        // Length and remainder add up to what has been heard: 1000 ms are 16000 samples, and the
        // rest is the sound beyond the utterance.
        EXPECT_EQ(last.nVoiceSampleDel, heard - last.nVoiceSampleLen);
        break;
    }
    EXPECT_GE(heard, i32(ms * 16));
    return last;
}

float compare(const SOC_VOICE_RESULT &first, const SOC_VOICE_RESULT &second)
{
    // Starts at a value that no check accepts, so a similarity that was not written is noticed.
    float similarity = -1;
    EXPECT_EQ(
        SVRE_Compare1v1(first.model, SVRE_MODEL_SIZE, second.model, SVRE_MODEL_SIZE, &similarity),
        0);
    return similarity;
}

} // namespace

// Under 200 ms a sound is noise and changes nothing; from there to below 800 ms it is refused;
// from 800 ms it counts. Five that count finish the enrolment.
TEST(Voices, AreEnrolledByTheirLongUtterances)
{
    Speech speech;
    const struct {
        u32 ms;
        i32 status, heldNum;
    } utterances[] = {{1000, 0, 1}, {780, SOC_VOICE_REFUSED, 1},  {800, 0, 2},
                      {180, 0, 2},  {200, SOC_VOICE_REFUSED, 2},  {1500, 0, 3},
                      {900, 0, 4},  {2000, SOC_VOICE_FINISHED, 5}};
    for (const auto &[ms, status, heldNum] : utterances) {
        // All go to the same graph, so the number held grows from row to row and stays the same
        // where an utterance does not count.
        const SOC_VOICE_RESULT result = speakTo(speech, SOC_VOICE_ENROL, 400, ms);
        EXPECT_EQ(result.eStatus, status) << ms;
        EXPECT_EQ(result.enroll_num, heldNum) << ms;
        EXPECT_EQ(result.nVoiceSampleLen > 0, ms >= 200) << "else it was only a noise";
    }

    speech.results.clear();
    speech.hear(SOC_VOICE_ENROL, test::speakUtterance(400, 1000));
    EXPECT_TRUE(speech.results.empty()) << "it has finished";
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_ENROL_RESET, 0);
    // Two utterances are enough from here on. The reset in between shows that the count starts
    // again at 1 while the new number stays in force.
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_ENROL_NUM, 2);
    EXPECT_EQ(speakTo(speech, SOC_VOICE_ENROL, 400, 1000).enroll_num, 1);
    speech.graph.set(SOC_NODE_SPEECH_ENGINE, SOC_SPEECH_ENROL_RESET, 0);
    EXPECT_EQ(speakTo(speech, SOC_VOICE_ENROL, 400, 1000).enroll_num, 1);
    EXPECT_EQ(speakTo(speech, SOC_VOICE_ENROL, 400, 1000).eStatus, SOC_VOICE_FINISHED);
    // A restart in the first package does the same as a reset.
    EXPECT_EQ(speakTo(speech, SOC_VOICE_ENROL, 400, 1000, true).enroll_num, 1);
}

TEST(Voices, AreKnownLiveAndFromRecordings)
{
    Speech live, recordings(SOC_GRAPH_RECORDING);
    recordings.graph.set(SOC_NODE_RECORDING_ENGINE, SOC_SPEECH_ENROL_NUM, 2);
    // A recording comes as one package with one result, however long it is, while live sound is
    // cut up.
    auto import = [&](const std::vector<i16> &sound) {
        recordings.results.clear();
        recordings.hear(SOC_SPEECH_VOICE, {SOC_VOICE_RECORDING, sound.data(), sound.size(), 0, {}});
        EXPECT_EQ(recordings.results.size(), 1U);
        return recordings.results.empty() ? SOC_VOICE_RESULT{} : recordings.results[0].voice;
    };
    std::vector<i16> longest = test::speakUtterance(400, 1000);
    std::ranges::copy(test::speakUtterance(400, 1000), std::back_inserter(longest));
    // Two utterances with a pause between them, brought to 6 seconds.
    longest.resize(96'000);
    const SOC_VOICE_RESULT first = import(longest);
    EXPECT_EQ(first.enroll_num, 1);
    // At most 40'000 samples are used; the other 56'000 of the 96'000 are reported as left over.
    EXPECT_EQ(first.nVoiceSampleLen, 40'000) << "a pause does not end it";
    EXPECT_EQ(first.nVoiceSampleDel, 56'000);
    // Silence is refused and does not count, so the next good recording is the second and
    // finishes.
    EXPECT_EQ(import(std::vector<i16>(20'000)).eStatus, SOC_VOICE_REFUSED);
    const SOC_VOICE_RESULT anna = speakTo(live, SOC_VOICE_RECOGNISE, 400, 1000);
    EXPECT_EQ(anna.eStatus, SOC_VOICE_FINISHED) << "one utterance is enough";
    const SOC_VOICE_RESULT ben = speakTo(live, SOC_VOICE_RECOGNISE, 690, 900, true);
    const SOC_VOICE_RESULT imported = import(test::tone(410, 16000, 32'000));
    EXPECT_EQ(imported.eStatus, SOC_VOICE_FINISHED);
    EXPECT_EQ(imported.enroll_num, 2);
    EXPECT_EQ(import(longest).enroll_num, 1) << "the next import begins anew";

    EXPECT_EQ(compare(anna, anna), 1);
    // 400 and 410 hertz pass for one voice, even though one was spoken live and the other
    // imported; 690 against 400 does not.
    EXPECT_GT(compare(anna, imported), 0.9F);
    EXPECT_LT(compare(ben, anna), 0.1F);
    EXPECT_EQ(SVRE_CheckFeature(anna.model, SVRE_MODEL_SIZE), 0);
    // The size has to match exactly, and a result that was never filled holds no usable model.
    EXPECT_NE(SVRE_CheckFeature(anna.model, SVRE_MODEL_SIZE - 1), 0);
    EXPECT_NE(SVRE_CheckFeature(SOC_VOICE_RESULT{}.model, SVRE_MODEL_SIZE), 0);
}
