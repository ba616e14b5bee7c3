// Prompts for events, the checks of speaker and inputs, and the debug shell that starts them.
#include <gtest/gtest.h>

#include <cstdio>

#include "audio/audio_shell.h"
#include "audio/audio_tips.h"
#include "audio/check/frequency.h"
#include "board/device/control.h"
#include "tests/audio/play_board.h"
#include "tests/support/log.h"
#include "tests/support/sound.h"

namespace {

/** A started device with two channels. */
struct StartedHost : TestHost {
    StartedHost() : TestHost(123)
    {
        para.audioAttr.chnCnt = 2;
        EXPECT_EQ(start(), 0);
    }
};

i32 shell(std::string command)
{
    return Audio_drvProcProcess(command.data());
}

void tell(u32 type, u32 count)
{
    DSP_CB_INFO event = {};
    event.type = type;
    for (u32 i = 0; i < count; i++)
        EXPECT_EQ(Audio_drvProcTipsGetCbInfo(&event), 0);
}

/** Longer than a test, and above all that the library plays by itself. */
void playImportantRing(u32 chan = 0)
{
    // A constant level holds no tone, so isPlayed() cannot take this ring for a prompt.
    const Samples sound(160000, 400);
    AUDIO_PLAY_PRM ring = test::rawClip(sound);
    ring.audioPlayType = 0xFF;
    EXPECT_EQ(TestHost::send(HOST_CMD_START_AUDIO_PLAY_BACK, chan, ring), 0);
}

bool isPlayed(u32 hertz)
{
    const Samples samples = heard(0);
    return !samples.empty() && test::strength(samples, hertz, 16000) > 1000;
}

} // namespace

TEST(Tips, ComeWhenEnoughHasHappened)
{
    StartedHost host;
    // Events before the prompts are switched on must not count: afterwards three more stay silent
    // and only the fourth sounds.
    tell(STREAM_ELEMENT_MD_RESULT, 20); // nobody counts
    EXPECT_EQ(shell("AudTips 4 1"), -1);
    EXPECT_EQ(shell("AudTips 0 1"), 0);
    tell(STREAM_ELEMENT_MD_RESULT, 3);
    tell(STREAM_ELEMENT_FD_RESULT, 11);
    // Silence cannot be waited for, so a wrong prompt gets 100 ms to show itself.
    SAL_msleep(100);
    EXPECT_TRUE(heard(0).empty());
    tell(STREAM_ELEMENT_MD_RESULT, 1);
    EXPECT_TRUE(waitUntil([] { return isPlayed(600); }));

    // While something more important sounds, none comes, and nothing is wrong. What was read once
    // is not read again.
    playImportantRing();
    remove(board::machinePath("/home/zor/dsp/AI/audio/tips/Tips_MD.wav").c_str());
    // The refused prompt is logged as a warning, so the level is changed just for this wait. No
    // line with ERROR may come of it.
    dsp::recordLevel = LOG_LEVEL_WARN;
    tell(STREAM_ELEMENT_MD_RESULT, 4);
    EXPECT_TRUE(waitUntil([] { return test::logged("CHAN_UNREADY") == 1; }));
    dsp::recordLevel = LOG_LEVEL_ERROR;
    EXPECT_EQ(test::logged("ERROR"), 0U);
    ASSERT_EQ(host.send(HOST_CMD_STOP_AUDIO_PLAY_BACK), 0);
    // Else the 600 Hz heard earlier would fulfil the next wait.
    board::clearPlayedSound(0);
    tell(STREAM_ELEMENT_MD_RESULT, 4);
    EXPECT_TRUE(waitUntil([] { return isPlayed(600); }));

    // A type that has waited to be switched on comes with the next event. A missing file does not
    // keep the others from coming.
    remove(board::machinePath("/home/zor/dsp/AI/audio/tips/Tips_1VN.wav").c_str());
    EXPECT_EQ(shell("audtips 3 1"), 0);
    tell(STREAM_ELEMENT_FR_RESULT, 6);
    EXPECT_TRUE(waitUntil([] { return isPlayed(800); }));
    EXPECT_TRUE(waitUntil([] { return test::logged("OPEN FILE ERR!") == 1; }));
    board::clearPlayedSound(0);
    tell(STREAM_ELEMENT_MD_RESULT, 4);
    EXPECT_TRUE(waitUntil([] { return isPlayed(600); }));
}

TEST(Alarm, IsNotStartedAgainWhileItPlays)
{
    StartedHost host;
    const std::string path = board::machinePath("/home/zor/audio/prompt_alarm_ringtone.wav");
    const std::string elsewhere = path + "_";
    rename(path.c_str(), elsewhere.c_str());
    // Both calls fail because the file is away. The first failure must not leave the alarm marked
    // as playing, or the second call would return 0, as it does further down.
    EXPECT_EQ(Audio_drvAlarmTipsPlay(), -1);
    EXPECT_EQ(Audio_drvAlarmTipsPlay(), -1) << "nothing plays yet";
    rename(elsewhere.c_str(), path.c_str());
    playImportantRing();
    EXPECT_EQ(Audio_drvAlarmTipsPlay(), -1);
    ASSERT_EQ(host.send(HOST_CMD_STOP_AUDIO_PLAY_BACK), 0);
    // While the channel is still busy with the ring the alarm could be refused again, so the test
    // waits until it is idle.
    EXPECT_TRUE(waitUntil([] { return g_stAudioDrvStatus.dnLine[0].curSource == AUDIO_CUR_NONE; }));
    board::clearPlayedSound(0);
    EXPECT_EQ(Audio_drvAlarmTipsPlay(), 0);
    // This call reports success but starts nothing: one end event comes, and about 16000 samples
    // are heard instead of 32000.
    EXPECT_EQ(Audio_drvAlarmTipsPlay(), 0);
    host.waitFor(STREAM_ELEMENT_AUDIO_PLAY_END);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty());
    EXPECT_NEAR(heard(0).size(), 16000, 100);
}

TEST(SelfTest, HearsItsToneThroughEitherInput)
{
    StartedHost host;
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 0), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 1), -1) << "nothing joins the lines";
    board::appendSound(board::SoundInput::Line, test::tone(1000, 16000, 16000));
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 1), 0);
    board::failNext("vendor_audiocap_get");
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 0), -1);
    // Four checks were asked for and two of them failed, yet each start of the input has its stop.
    EXPECT_EQ(board::callCount("hd_audiocap_start"), 4U);
    EXPECT_EQ(board::callCount("hd_audiocap_stop"), 4U);
    EXPECT_EQ(g_stAudioDrvStatus.dnLine[0].ring.ringPlaying, 0U);
}

TEST(SelfTest, LeavesARingAloneThatHasTakenOver)
{
    StartedHost host;
    const AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[1].ring;
    // Steps in only when the check's own tone is playing on channel 1, so the ring replaces it in
    // the middle of the check. The check must then fail and, as it ends, leave alone a ring that
    // is not its own.
    std::jthread visitor([&] {
        EXPECT_TRUE(waitUntil([&] { return ring.ringPlaying == 1; }));
        playImportantRing(1);
    });
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 1), -1) << "nothing joins the lines";
    // Joined first: only then has the ring surely been sent.
    visitor.join();
    EXPECT_EQ(ring.ringPlaying, 1U);
    EXPECT_EQ(host.send(HOST_CMD_SET_AUDIO_LOOPBACK, 1), -1) << "the tone does not sound";
    EXPECT_EQ(ring.ringPlaying, 1U);
}

TEST(SelfTest, JudgesSpeakerAndMicrophone)
{
    StartedHost host;
    FastPlay fast;
    // The verdict is read from printed text, so the output is caught around the command.
    testing::internal::CaptureStdout();
    EXPECT_EQ(shell("autoCheck"), 0);
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_NE(text.find("Mic and SPk are healthy"), std::string::npos);
}

TEST(Frequency, IsFoundInItsBin)
{
    // 512 points at 16 kHz make bins of 31.25 Hz. The three tones fall exactly on bins 32, 96 and
    // 224, so they can be compared without a tolerance.
    for (u32 hertz : {1000U, 3000U, 7000U}) {
        Samples samples = test::tone(hertz, 16000, 512, 30000);
        i32 power[512];
        float found;
        FFT(samples.data(), power, 512);
        Find_freq(power, 512, &found);
        EXPECT_EQ(found, hertz);
    }
}

TEST(AudioShell, SwitchesDumpsAndShowsTables)
{
    StartedHost host;
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[1];
    // A count left over, to see that switching on begins anew.
    line.dumpPcm.count = 7;
    EXPECT_EQ(shell("dnPCM 1 1"), 0);
    EXPECT_EQ(line.dumpPcm.enable, 1U);
    EXPECT_EQ(line.dumpPcm.count, 0U);
    EXPECT_EQ(shell("DNpcm 1 0"), 0);
    EXPECT_EQ(line.dumpPcm.enable, 0U);
    EXPECT_EQ(shell("DNpcm 1"), -1);
    // The host has channels 0 and 1, so 2 is out of range.
    EXPECT_EQ(shell("DNpcm 2 1"), -1);
    EXPECT_EQ(shell("TBaec 1 1"), -1);
    EXPECT_EQ(g_stAudioDrvStatus.upLine[1].dumpTbAec.enable, 0U);
    EXPECT_EQ(shell("KWSdebug 0 1 test.mp3"), -1);
    EXPECT_EQ(test::logged("KWSrectest: 0 enable <bloop> "), 1U);
    EXPECT_EQ(shell("KWSdebug 2 1"), 0);

    char text[8192] = {};
    FILE *file = fmemopen(text, sizeof(text), "w");
    Audio_drvStatusInfoToFile(file);
    // The text is sure to be in the buffer only when the stream is closed, so this comes before
    // the search.
    fclose(file);
    EXPECT_TRUE(strstr(text, "|       0|       2|         0|         1|       16000|        16|"));
    EXPECT_TRUE(strstr(text, "UpLine sdk talkback info"));
}
