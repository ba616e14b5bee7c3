// Words for the speech engine: by host commands and the microphone, and what the engine may answer.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <initializer_list>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/neural/output.h"
#include "dsp/system.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "soc/speech_graphs.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "speech/engine/intent_slots.h"
#include "speech/engine/svr_callback.h"
#include "speech/speech_feed.h"
#include "tests/speech/hearing.h"
#include "tests/support/device_file.h"
#include "tests/support/wait.h"

namespace {

using test::nextWordEvent;
using test::say;

/** Whether the engine takes two more packages without an event. */
bool staysQuiet()
{
    const u32 before = board::callCount("QRN_InputData_V2");
    return waitUntil([=] { return board::callCount("QRN_InputData_V2") >= before + 2; }) &&
           TestHost::takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty();
}

void startRing(TestHost &host)
{
    static const std::vector<i16> ring = test::tone(700, 16000, 20 * 16000);
    ASSERT_EQ(host.send(HOST_CMD_START_AUDIO_PLAY_BACK, 0, test::rawClip(ring)), 0);
    ASSERT_TRUE(waitUntil([] {
        const std::vector<i16> played = board::playedSound(0).samples;
        return std::ranges::count_if(played, [](i16 sample) { return sample > 1000; }) > 1000;
    }));
}

} // namespace

TEST(EngineRecognition, HearsWakeWordAndCommandAtTheMicrophone)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_STOP_SPEECH_RECOG), -1); // never started
    for (u32 type : {1, 3, 4, 5})
        EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_RECOG_PRM{type, 1}), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_RECOG_PRM{2, 600}), 0);
    board::failNext("QRN_Create_V2 2");
    EXPECT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), -1);
    EXPECT_EQ(Audio_drvGetKwsParam(0), 0u) << "nobody listens";
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0); // sets the type back

    // A command without wake word, and words that are one decibel too faint.
    say({{5, -20}, {0, -26}, {0, -25}, {5, -28}, {0, -20}, {5, -27}, {6, -20}, {0, -20}});
    const HostEvent woken = host.waitFor(STREAM_ELEMENT_SPEECH_RECOG);
    EXPECT_EQ(woken.info.subCode, SPEECH_EVENT_WAKE);
    ASSERT_EQ(woken.payload.size(), 172u);
    EXPECT_EQ(*reinterpret_cast<const u32 *>(woken.payload.data()), 0x70002u);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 4);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);

    // The host's time, although it was set before the start.
    board::advanceClock(280'000);
    EXPECT_TRUE(staysQuiet());
    board::advanceClock(20'100);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_CONFIRM);
    board::advanceClock(270'000);
    EXPECT_TRUE(staysQuiet());
    board::advanceClock(30'000);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_TIMEOUT);

    // After the time-out a command needs the wake word again.
    say({{7, -20}, {0, -20}, {16, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 15);

    EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_RECOG_PRM{2, 600}), 0);
    say({{0, -20}, {7, -20}, {8, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 6);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 7);
}

TEST(EngineRecognition, HearsBesideARing)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    startRing(host);
    say({{0, -20}, {4, -20}, {0, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 3);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty()); // it still rings
    board::advanceClock(8'000);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_CONFIRM);
    board::advanceClock(7'500);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_TIMEOUT);
}

TEST(EngineRecognition, HearsNoWordsBesideVoices)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_DVPR_REGIST), 0);
    say({{0, -20}});
    ASSERT_TRUE(waitUntil([&] {
        return std::ranges::any_of(
            host.takeEvents(STREAM_ELEMENT_DVPR_RESULT),
            [](const HostEvent &event) { return event.as<DVPR_EVENT_INFO>().level > 50; });
    }));
    ASSERT_EQ(host.send(HOST_CMD_STOP_DVPR_REGIST), 0);
    EXPECT_TRUE(staysQuiet());
    say({{3, -20}, {0, -20}, {4, -20}, {0, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 3);

    // The wait for a command ends in its time.
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    ASSERT_EQ(host.send(HOST_CMD_START_DVPR_REGIST), 0);
    board::advanceClock(8'000);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_CONFIRM);
    board::advanceClock(7'500);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_TIMEOUT);
}

TEST(EngineRecognition, CanBeStoppedFromItsEvent)
{
    TestHost host(108, [](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_SPEECH_RECOG) {
            EXPECT_EQ(TestHost::send(HOST_CMD_STOP_SPEECH_RECOG), 0);
        }
    });
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    say({{0, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    // The next start knows nothing of the wake word.
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    board::advanceClock(20'000);
    EXPECT_TRUE(staysQuiet());
    say({{3, -20}, {0, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
}

TEST(EngineRecognition, HearsTheCommandBehindANewHoldTime)
{
    TestHost host(108, [](HostEvent &event) {
        if (event.info.subCode == SPEECH_EVENT_WAKE) {
            EXPECT_EQ(TestHost::send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_RECOG_PRM{0, 600}),
                      0);
        }
    });
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    say({{0, -20}, {4, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 3);
}

TEST(EngineRecognition, DoesNotKeepTheProcessFromItsEnd)
{
    board::machinePath("/var"); // the root is the test's
    static constexpr auto end = [] { TestHost::send(HOST_CMD_DSP_DEINIT); };
    constexpr TestHost::EventHook endInEvent = [](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_SPEECH_RECOG)
            end();
    };
    for (TestHost::EventHook hook : {endInEvent, TestHost::EventHook()})
        EXPECT_EXIT(
            {
                TestHost host(108, hook);
                if (host.start() != 0 || host.send(HOST_CMD_START_SPEECH_RECOG) != 0)
                    _exit(1);
                say({{0, -20}, {1, -20}, {0, -20}, {1, -20}});
                nextWordEvent();
                end();
            },
            testing::ExitedWithCode(0), "");
}

namespace {

constexpr u32 blockBytes = 1280;

/** Offers two packages with words at the module's door, as the capture thread does. */
void hearWords(std::initializer_list<board::SpokenWord> words)
{
    std::vector<i16> sound = test::speakWords(words);
    sound.resize(2 * SOC_SPEECH_SAMPLES);
    const auto bytes = std::as_bytes(std::span(sound));
    for (size_t i = 0; i < bytes.size(); i += blockBytes)
        EXPECT_EQ(Audio_SendDataToLasrMod(&bytes[i], blockBytes), 0);
}

/** Starts the recognition after each of these steps has failed once. Answers what heap it takes. */
u32 startAfter(std::initializer_list<const char *> failures)
{
    const u32 before = SAL_memTotalLen();
    for (const char *step : failures) {
        board::failNext(step);
        EXPECT_NE(Audio_LasrStart(), 0) << step;
    }
    EXPECT_EQ(Audio_LasrStart(), 0);
    return SAL_memTotalLen() - before;
}

/** Lets the engine answer a package. */
template <typename Fill>
void answer(SOC_SPEECH_OUT type, Fill fill)
{
    SOC_SPEECH_REQUEST request = {};
    QRN_INPUT_PACKAGE package = {};
    package.request = &request;
    board::Output output(package);
    auto &result = output.add<SOC_SPEECH_RESULT>(SOC_DATA_SPEECH);
    result.eOutType = type;
    fill(result);
    EXPECT_EQ(QRN_OutDataCallback_svr(SOC_NODE_SPEECH, 0, &output, 0, 0, 0), 0);
}

std::string readDump(const char *name)
{
    return test::readFile<std::string>(std::string(dsp::dataFolder) + name);
}

/** Hears words by the engine. */
struct EngineBoard : TestHost {
    explicit EngineBoard(u32 type) : TestHost(type)
    {
        Audio_kwsSetSupport();
        Audio_DvprSetSupport();
    }
};

} // namespace

TEST(EngineRecognition, GoesOnAfterFailures)
{
    const std::string path = testing::TempDir() + "heap";
    EXPECT_EXIT(
        {
            EngineBoard board(108);
            std::ofstream(path) << startAfter({});
            _exit(0);
        },
        testing::ExitedWithCode(0), "");
    u32 heap = 0;
    std::ifstream(path) >> heap;

    EngineBoard board(108);
    EXPECT_EQ(startAfter({"SVRE_GetVersion", "QRN_Init_V2", "QRN_LoadModel_V2 1", "QRN_Create_V2 1",
                          "QRN_LoadModel_V2 2", "QRN_Create_V2 2", "QRN_SetCallback_V2",
                          "QRN_SetConfig_V2"}),
              heap);
    EXPECT_GT(heap, 24 * blockBytes);

    // A package that is lost takes its word along, and no more.
    const auto offered = [] { return board::callCount("QRN_InputData_V2"); };
    board::failNext("hd_common_mem_flush_cache");
    hearWords({{0, -20}});
    ASSERT_TRUE(waitUntil([&] { return offered() == 1; }));
    constexpr u32 attempts = 500;
    board::failNext("QRN_InputData_V2", attempts);
    hearWords({{0, -20}});
    ASSERT_TRUE(waitUntil([&] { return offered() == 1 + attempts + 1; }));
    hearWords({{1, -20}});
    ASSERT_TRUE(waitUntil([&] { return offered() == 1 + attempts + 3; }));
    hearWords({{0, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_TRUE(board.takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty());
}

TEST(EngineRecognition, EndsWithTheEngine)
{
    EngineBoard board(108);
    ASSERT_EQ(Audio_LasrStart(), 0);
    EXPECT_EQ(Audio_lasrDestory(), 0);
    EXPECT_FALSE(Audio_LasrGetModeInfo().isRunning);
    EXPECT_EQ(Audio_LasrStart(), -1);
}

TEST(EngineRecognition, StartsOnceForSeveralThreads)
{
    EngineBoard board(108);
    {
        std::jthread threads[4];
        for (std::jthread &thread : threads)
            thread = std::jthread([] { EXPECT_EQ(Audio_LasrStart(), 0); });
    }
    EXPECT_EQ(board::callCount("QRN_Init_V2"), 1u);
    EXPECT_EQ(board::callCount("ZOR_ANR_Create"), 1u);
}

TEST(EngineRecognition, TellsTheHostOnlyOfWhatCounts)
{
    EngineBoard board(108);
    ASSERT_EQ(Audio_LasrStart(), 0);
    constexpr SPEECH_RECOG_PRM commandsOnly = {SPEECH_RECOG_COMMAND, 15};
    ASSERT_EQ(Audio_SetLasrParam(&commandsOnly), 0);
    // The engine begins anew with the next package, and then waits for the wake word again.
    answer(SOC_SPEECH_WAKE_WORD, [](SOC_SPEECH_RESULT &result) { result.word = {0, -20}; });
    EXPECT_TRUE(board.takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty());
    hearWords({});
    ASSERT_TRUE(waitUntil([] { return board::callCount("QRN_InputData_V2") == 2; }));
    constexpr u32 none = 0;
    struct {
        SOC_SPEECH_OUT type;
        SOC_WORD_RESULT word;
        u32 event;
    } cases[] = {
        {SOC_SPEECH_WAKE_WORD, {3, 0}, none},
        {SOC_SPEECH_WAKE_WORD, {0, -90}, SPEECH_EVENT_WAKE},
        {SOC_SPEECH_COMMAND, {0, -20}, none},
        {SOC_SPEECH_COMMAND, {1, -28}, none},
        {SOC_SPEECH_COMMAND, {1, -27}, SPEECH_EVENT_COMMAND},
        {SOC_SPEECH_COMMAND, {16, -20}, SPEECH_EVENT_COMMAND + 15},
        {SOC_SPEECH_COMMAND, {17, -20}, none},
    };
    for (const auto &[type, word, event] : cases) {
        answer(type, [&](SOC_SPEECH_RESULT &result) { result.word = word; });
        const std::vector<HostEvent> events = board.takeEvents(STREAM_ELEMENT_SPEECH_RECOG);
        ASSERT_EQ(events.size(), event != none) << type << ": " << word.kws_id;
        if (event != none) {
            EXPECT_EQ(events[0].info.subCode, event);
        }
    }
    ASSERT_EQ(Audio_LasrStop(), 0);
    answer(SOC_SPEECH_COMMAND, [](SOC_SPEECH_RESULT &result) { result.word = {1, -20}; });
    EXPECT_TRUE(board.takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty());
}

TEST(EngineRecognition, KeepsWhatTheShellWants)
{
    EngineBoard board(108);
    Audio_lasrSetSupport();
    ASSERT_EQ(Audio_LasrStart(), 0);
    for (const char *command : {"saveKwsData 1 1", "saveLasrData 1 1", "saveLog 0 1"})
        EXPECT_EQ(Audio_SpeehRecProcProcess(std::string(command).data()), 0);

    hearWords({{0, -20}});
    const size_t packages = 2 * SOC_SPEECH_SAMPLES * sizeof(i16);
    EXPECT_TRUE(
        waitUntil([&] { return readDump("Audio_LASR_Before_SVRE.pcm").size() == packages; }));
    EXPECT_EQ(readDump("Audio_KWSRec_Before_SVRE.pcm"), ""); // this start looks for sentences

    // Sentences are kept, not told; their intent ends the wait.
    answer(SOC_SPEECH_WAKE_WORD, [](SOC_SPEECH_RESULT &result) { result.word = {0, -20}; });
    EXPECT_TRUE(Audio_LasrGetModeInfo().isWoken);
    answer(SOC_SPEECH_SENTENCE, [](SOC_SPEECH_RESULT &result) {
        strcpy(result.sentence.lasr_out, "call the lift");
        result.sentence.hasIntent = 1;
        result.sentence.true_num_slots = 1;
        result.sentence.slots[0] = {11, "lift"};
    });
    EXPECT_FALSE(Audio_LasrGetModeInfo().isWoken);
    EXPECT_EQ(board.takeEvents(STREAM_ELEMENT_SPEECH_RECOG).size(), 1u);
    EXPECT_EQ(readDump("Audio_LASR_Callback.txt"),
              "Lasr_out: call the lift \ntslot_types: 11, slots: lift\n");
}

TEST(IntentSlots, FindAWordInTheFirstClassThatHasIt)
{
    const std::pair<const char *, i32> cases[] = {
        {"门", 10}, {"电梯", 11}, {"管理中心", 5}, {"管理", 1}, {"理,管", 1}, {"", 0}, {"x", -1},
    };
    for (const auto &[word, slot] : cases)
        EXPECT_EQ(Audio_LasrIsfResultProc(word), slot) << word;
    EXPECT_EQ(Audio_LasrIsfResultProc(nullptr), -1);
}
