// Words for the speech engine: by host commands and the microphone, and what the engine may answer.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <initializer_list>
#include <string>
#include <vector>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/neural/control.h"
#include "board/soc/speech_graphs.h"
#include "platform/heap.h"
#include "speech/audio_lasr.h"
#include "speech/intent_slots.h"
#include "tests/speech/hearing.h"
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
    AUDIO_PLAY_PRM clip = {};
    clip.audioBuf = ring.data();
    clip.audioDataLen = ring.size() * sizeof(i16);
    clip.enType = AUDIO_CLIP_RAW;
    clip.sampleRate = 16000;
    clip.audioPlayType = 1;
    ASSERT_EQ(host.send(HOST_CMD_START_AUDIO_PLAY_BACK, 0, clip), 0);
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
    EXPECT_TRUE(staysQuiet());
    say({{7, -20}, {0, -20}, {16, -20}});
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(nextWordEvent(), SPEECH_EVENT_COMMAND + 15);

    EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_RECOG_PRM{2, 600}), 0);
    EXPECT_TRUE(staysQuiet());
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
