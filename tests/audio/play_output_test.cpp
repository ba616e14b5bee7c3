// Speaker and line output under the playback threads: when they run, and what comes to them.
#include "audio/play/output.h"
#include "audio/signal/audio_eq.h"
#include "board/device/control.h"
#include "tests/audio/play_board.h"
#include "tests/support/sound.h"

namespace {

constexpr u32 closingTime = 700; // milliseconds: the threads wait for 600

void waitForEnd()
{
    TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END);
}

/** Waits until so many outputs were closed. */
void waitForStops(u32 count)
{
    // The count runs from the start of the test and includes calls that failed. It must match
    // exactly, so one stop too many fails as well.
    EXPECT_TRUE(waitUntil([&] { return board::callCount("hd_audioout_stop") == count; }));
}

} // namespace

TEST(Outputs, RunWhileThereIsSound)
{
    PlayBoard host;
    host.play(0);
    const Samples samples(6400, 400);
    playClip(0, samples);
    waitForEnd();
    EXPECT_EQ(board::callCount("hd_audioout_stop"), 0U);
    board::advanceClock(closingTime);
    waitForStops(1);

    // With this set, the output stays open past the closing time: the second clip makes the second
    // start, and the third clip needs none.
    host.status.dnLine[0].aoCtrlOff = 1;
    playClip(0, samples);
    waitForEnd();
    EXPECT_EQ(board::callCount("hd_audioout_start"), 2U);
    board::advanceClock(closingTime);
    playClip(0, samples);
    waitForEnd();
    EXPECT_EQ(board::callCount("hd_audioout_start"), 2U) << "it was kept open";

    // A device that refuses is asked again.
    host.status.dnLine[0].aoCtrlOff = 0;
    // The refused stop counts as the second call; the third is the repeat after another closing
    // time.
    board::failNext("hd_audioout_stop", 1);
    board::advanceClock(closingTime);
    waitForStops(2);
    board::advanceClock(closingTime);
    waitForStops(3);
    // Each refused start costs one block of 640 samples, so 4,480 of the 6,400 are heard.
    board::failNext("hd_audioout_start", 3);
    board::clearPlayedSound(0);
    playClip(0, samples);
    waitForEnd();
    EXPECT_EQ(heard(0).size(), 6400U - 3 * 640);
}

TEST(Outputs, HaveNothingToPlayAfterWeeksOfSilence)
{
    PlayBoard host;
    host.play(0);
    playClip(0, Samples(6400, 400));
    waitForEnd();
    // Seven weeks are 4,233,600,000 ms, just below 2^32; the eighth passes it.
    for (u32 week = 1; week <= 8; week++) { // the clock wraps after seven
        board::advanceClock(7 * 24 * 3600 * 1000);
        EXPECT_EQ(dsp::soundAhead(0, 0), 0U) << "after " << week;
    }
}

TEST(Outputs, CloseAfterTheLastOfTheirChannels)
{
    PlayBoard host;
    host.play(0);
    host.play(1);
    // The sound of channel 0's stream goes to the line output, where a ring is heard too.
    AUDIO_STREAM_SOUND &sound = host.status.dnLine[0].stAudTbDn;
    sound.enType = AUDIO_ENC_TYPE_G711A;
    sound.chan = 1;
    sound.active = 1;
    auto sendStream = [&] {
        std::lock_guard guard(sound.lock);
        // One byte is one sample of 8,000 Hz, so 320 of them become 640 samples at 16,000 Hz.
        std::fill_n(sound.data, 320, 0x80);
        sound.fill = 320;
    };
    auto isTaken = [&] {
        std::lock_guard guard(sound.lock);
        return sound.fill == 0;
    };
    playClip(1, Samples(640, 400));
    waitForEnd();
    sendStream();
    EXPECT_TRUE(waitUntil(isTaken));
    // The clip alone gives 640 samples, so more than that proves that the stream was heard on the
    // same output.
    EXPECT_TRUE(waitUntil([] { return heard(1).size() > 640; }));
    EXPECT_TRUE(board::playedSound(0).samples.empty());
    EXPECT_EQ(board::callCount("hd_audioout_start"), 1U);
    board::advanceClock(closingTime);
    waitForStops(1);
}

TEST(Outputs, GetEqualisedSoundWithTheVolumeOfItsKind)
{
    PlayBoard host;
    ASSERT_EQ(Audio_drvEqInit(), 0);
    host.status.eqEnabled = 1;
    host.status.aoVolumeRing = 0;
    host.status.dnLine[0].dumpPcm.enable = 1;
    host.play(0);
    playClip(0, Samples(640, 400));
    waitForEnd();
    EXPECT_TRUE(heard(0).empty());
    // One block of sound and five of silence behind it pass the equaliser and the dump, even at
    // volume 0.
    EXPECT_EQ(host.status.dnLine[0].dumpPcm.count, 6U);
    EXPECT_EQ(board::callCount("ZOR_EQ_Process"), 6U);
}
