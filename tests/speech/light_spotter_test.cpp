// The light keyword spotter: by host commands and the microphone, and at its own door.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "speech/audio_kws.h"
#include "speech/keywords/keyword_library.h"
#include "tests/speech/hearing.h"
#include "tests/support/device_file.h"
#include "tests/support/wait.h"

namespace {

using test::readFile;
using test::say;

constexpr u32 blockBytes = 1280;
constexpr u32 pieceBytes = 8192;

/** Whether the spotter works on two more pieces without an event. */
bool staysQuiet()
{
    const u32 before = board::callCount("ZORSPEECH_KWS_Process");
    return waitUntil([=] { return board::callCount("ZORSPEECH_KWS_Process") >= before + 2; }) &&
           TestHost::takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty();
}

/** Offers blocks at the module's door until the spotter has taken them. */
void offer(std::vector<u8> sound)
{
    sound.resize((sound.size() + blockBytes - 1) / blockBytes * blockBytes);
    for (size_t i = 0; i < sound.size(); i += blockBytes)
        EXPECT_EQ(Audio_SpeechSendDataToKwsMod(&sound[i], blockBytes), 0);
}

std::vector<u8> bytesOf(const std::vector<i16> &samples)
{
    auto *bytes = reinterpret_cast<const u8 *>(samples.data());
    return {bytes, bytes + samples.size() * sizeof(i16)};
}

std::string capturePath(const std::string &serial, const std::string &name, u32 wordId)
{
    DATE_TIME now;
    SAL_getDateTime(&now);
    const std::string speaker = serial + "_" + std::to_string(now.year) +
                                std::to_string(now.month) + std::to_string(now.day);
    return "/home/config/kws_audio_" + speaker + "/" + name + "_" + speaker + "/WORD_" +
           std::to_string(wordId) + "_seri_" + speaker + ".pcm";
}

} // namespace

TEST(LightSpotter, HearsWakeWordAndCommandAtTheMicrophone)
{
    TestHost host(118);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_STOP_SPEECH_RECOG), -1); // never started
    SPEECH_KWS_PRM prm = {};
    prm.holdTime = 600;
    EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, prm), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);

    // A command without wake word, and words that are one decibel too faint.
    say({{5, -20}, {0, -26}, {0, -25}, {5, -28}, {0, -20}, {5, -27}, {6, -20}, {0, -20}});
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 4);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);

    // The host's time, although it was set before the start.
    board::advanceClock(280'000);
    EXPECT_TRUE(staysQuiet());
    board::advanceClock(20'100);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_CONFIRM);
    board::advanceClock(270'000);
    EXPECT_TRUE(staysQuiet());
    board::advanceClock(30'000);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_TIMEOUT);

    say({{7, -20}, {0, -20}, {16, -20}});
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 15);
}

TEST(LightSpotter, HearsTheWordsOfTheSceneFile)
{
    const std::string path = testing::TempDir() + "spotter.scene";
    std::ofstream(path) << "words 0 3\n";
    setenv("BOARD_SCENE", path.c_str(), 1);
    TestHost host(118);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), 0);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 2);
}

TEST(LightSpotter, CanBeStoppedFromItsEvent)
{
    TestHost host(118, [](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_SPEECH_RECOG) {
            EXPECT_EQ(Audio_SpeechStopKws(), 0);
        }
    });
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    const std::vector<u8> words = bytesOf(test::speakWords({{0, -20}, {3, -20}}));
    offer(words);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    // The next start knows nothing of the wake word.
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    offer(bytesOf(test::speakWords({{3, -20}, {0, -20}})));
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
}

TEST(LightSpotter, DropsWhatItHasNoRoomFor)
{
    // While the host answers the event, nobody empties the queue of 90 blocks.
    TestHost host(118, [](HostEvent &event) {
        if (event.info.type != STREAM_ELEMENT_SPEECH_RECOG)
            return;
        EXPECT_EQ(Audio_SpeechStopKws(), 0);
        SPEECH_KWS_PRM prm = {};
        prm.capture = 1;
        EXPECT_EQ(Audio_SpeechSetKwsParam(&prm), 0);
        EXPECT_EQ(Audio_SpeechStartKws(), 0);
        for (u8 i = 0; i < 100; i++)
            offer(std::vector<u8>(blockBytes, i));
    });
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    std::vector<u8> word = bytesOf(board::speakWord({0, -20}));
    word.resize(7 * blockBytes);
    offer(word);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    const std::string path = capturePath("", "", 0);
    EXPECT_TRUE(waitUntil([&] { return readFile(path).size() >= 90 * blockBytes; }));
    offer(std::vector<u8>(blockBytes, 200)); // there is room again
    EXPECT_TRUE(waitUntil([&] { return readFile(path).size() >= 91 * blockBytes; }));
    const std::vector<u8> kept = readFile(path);
    ASSERT_EQ(kept.size(), 91 * blockBytes);
    EXPECT_EQ(kept[89 * blockBytes], 89);
    EXPECT_EQ(kept[90 * blockBytes], 200);
}

TEST(LightSpotter, GoesOnAfterAFailure)
{
    TestHost host(118);
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    board::failNext("ZORSPEECH_KWS_Process");
    offer(std::vector<u8>(pieceBytes));
    offer(bytesOf(test::speakWords({{0, -20}})));
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
}

TEST(LightSpotter, CollectsSpeechInFiles)
{
    TestHost host(118);
    SPEECH_KWS_PRM prm = {};
    prm.capture = 1;
    prm.wordId = 7;
    for (const char *name : {"../x", "a/b", ".."}) {
        strcpy(prm.name, name);
        EXPECT_EQ(Audio_SpeechSetKwsParam(&prm), -1) << name;
    }
    strcpy(prm.name, "anna");
    memset(prm.serial, 'S', sizeof(prm.serial)); // fills its field
    ASSERT_EQ(Audio_SpeechSetKwsParam(&prm), 0);
    ASSERT_EQ(Audio_SpeechStartKws(), 0);

    const std::string path = capturePath(std::string(32, 'S'), "anna", 7);
    std::vector<u8> speech = bytesOf(test::speakWords({{0, -20}}));
    speech.resize(10 * blockBytes);
    offer(speech);
    EXPECT_TRUE(waitUntil([&] { return readFile(path).size() >= speech.size(); }));
    EXPECT_EQ(readFile(path), speech);
    EXPECT_EQ(board::callCount("ZORSPEECH_KWS_Process"), 0u);
}

TEST(LightSpotter, AwaitsACommandUnlessItCollects)
{
    TestHost host(118);
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    SPEECH_KWS_PRM prm = {};
    prm.holdTime = 15;
    prm.capture = 1;
    strcpy(prm.serial, "full"); // its folder can't be made: a file has the name
    const std::string path = capturePath(prm.serial, "", 0);
    std::ofstream(board::machinePath(path.substr(0, path.find("/_")))) << "x";
    offer(bytesOf(test::speakWords({{0, -20}})));
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(Audio_SpeechSetKwsParam(&prm), -1);
    offer(bytesOf(test::speakWords({{5, -20}, {0, -20}})));
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 4);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);

    strcpy(prm.serial, "good");
    EXPECT_EQ(Audio_SpeechSetKwsParam(&prm), 0);
    constexpr size_t mode = sizeof(ZORSPEECH_KWS_ALL_KEYS) + offsetof(ZORSPEECH_KWS_CONFIG, mode);
    EXPECT_EQ(board::calls("ZORSPEECH_KWS_SetConfig").back().word(mode),
              u32(dsp::LISTENS_FOR_WAKE_WORD));
    board::advanceClock(20'000);
    prm.capture = 0;
    EXPECT_EQ(Audio_SpeechSetKwsParam(&prm), 0);
    const u32 before = board::callCount("ZORSPEECH_KWS_Process");
    offer(std::vector<u8>(3 * pieceBytes));
    EXPECT_TRUE(waitUntil([=] { return board::callCount("ZORSPEECH_KWS_Process") > before + 1; }));
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_SPEECH_RECOG).empty());
}

TEST(LightSpotter, KeepsWhatItHearsAndHearsItAgain)
{
    TestHost host(118);
    ASSERT_EQ(Audio_SpeechStartKws(), 0);
    ASSERT_EQ(Audio_SpeechSetPrcoParam(1, 0, 0), 0);
    std::vector<u8> speech = bytesOf(test::speakWords({{0, -20}, {2, -20}}));
    speech.resize(5 * pieceBytes);
    offer(speech);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 1);
    AUDIO_KWS_INFO *info = nullptr;
    EXPECT_TRUE(waitUntil(
        [&] { return Audio_SpeechGetPrcoParam(&info) == 0 && info->savedLen == speech.size(); }));
    EXPECT_EQ(readFile(std::string(dsp::dataFolder) + "Audio_Befor_KWSRecog.pcm"), speech);

    // Each wake period has a file of its own, with two seconds from before.
    ASSERT_EQ(Audio_SpeechSetPrcoParam(1, 1, 0), 0);
    ASSERT_EQ(Audio_SpeechDebugProc(0, 1, nullptr, nullptr), 0);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_COMMAND + 1);
    const std::string period = std::string(dsp::dataFolder) + "Audio_Befor_KWSRecog_0.pcm";
    EXPECT_TRUE(waitUntil([&] { return readFile(period).size() > 8 * pieceBytes; }));
    EXPECT_EQ(Audio_SpeechDebugProc(0, 0, nullptr, nullptr), 0);
    EXPECT_EQ(Audio_SpeechDebugProc(2, 0, nullptr, nullptr), -1);
}

TEST(SpokenCode, IsFoundAtAnyPlaceWithItsLevel)
{
    for (u32 id = 0; id <= 16; id++)
        for (u32 offset = 0; offset < 320; offset += 37) {
            std::vector<i16> sound(offset);
            const i32 level = -20 - i32(id % 9);
            const std::vector<i16> word = board::speakWord({id, level});
            sound.insert(sound.end(), word.begin(), word.end());
            sound.resize(sound.size() + 1600);
            board::WordFinder finder;
            std::vector<board::SpokenWord> heard;
            for (size_t i = 0; i < sound.size(); i += 1000)
                if (auto found = finder.hear(
                        std::span(sound).subspan(i, std::min<size_t>(1000, sound.size() - i))))
                    heard.push_back(*found);
            ASSERT_EQ(heard.size(), 1u) << id << " at " << offset;
            EXPECT_EQ(heard[0].id, id);
            EXPECT_EQ(heard[0].level, level);
        }
}
