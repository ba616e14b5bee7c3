// Announcements beside other sounds: files that go on unheard, and the live stream.
#include "audio/files/audio_broadcast.h"

#include "audio/play/source_choice.h"
#include "tests/audio/play_board.h"
#include "tests/support/sound.h"

namespace {

/** The next frame that the channel plays, without its thread; empty when there is none. */
Samples nextSamples()
{
    void *data;
    u32 len, sampleRate;
    if (Audio_drvGetPlayData(0, &data, &len, &sampleRate) != 0)
        return {};
    // The length is in bytes: 1280 of them make a frame of 640 samples. The samples are copied, so
    // they stay as they are when the next frame is fetched.
    return {static_cast<i16 *>(data), static_cast<i16 *>(data) + len / sizeof(i16)};
}

/** Its first sample; 0 when there is none. */
i16 nextFrame()
{
    const Samples samples = nextSamples();
    // A frame of silence gives 0 as well, so the tests mark their sounds with values other than 0.
    return samples.empty() ? 0 : samples.front();
}

} // namespace

TEST(Broadcast, GoesOnUnheardUnderARing)
{
    PlayBoard host;
    ASSERT_EQ(Audio_drvBroadCastInit(0), 0);
    ASSERT_TRUE(dsp::createRing(0));
    // Thirty frames of 640 samples, 40 ms each at 16000 Hz.
    Samples samples(30 * 640);
    for (u32 i = 0; i < samples.size(); i++)
        samples[i] = 1 + i / 640; // each frame tells its number
    AUDIO_BROADCAST_PRM file = {};
    file.broadcastType = AUDIO_BROADCAST_FILE;
    file.audioBuf = samples.data();
    file.audioDataLen = samples.size() * sizeof(i16);
    file.chanNum = 1;
    file.sampleRate = 16000;
    file.isFinalData = 1;
    EXPECT_EQ(Audio_drvStartBroadcast(0, &file), -1) << "no number";
    file.fileID = 7;
    ASSERT_EQ(Audio_drvStartBroadcast(0, &file), 0);
    // Asked repeatedly, because the first frames may not be ready yet. A frame that was fetched is
    // gone, so each number can be seen just once and a skipped one would fail the next wait.
    EXPECT_TRUE(waitUntil([] { return nextFrame() == 1; }));
    for (i16 i = 2; i <= 5; i++)
        EXPECT_TRUE(waitUntil([i] { return nextFrame() == i; }));

    playClip(0, Samples(5 * 640, -1));
    for (u32 i = 0; i < 5 + 5; i++)
        EXPECT_LE(nextFrame(), 0); // with the silence behind it
    // Ten frames were fetched since number 5, five of the clip and five of silence. The file went
    // on beneath them from 6 to 15, so 16 is the next to be heard.
    EXPECT_EQ(nextFrame(), 16);
    EXPECT_EQ(TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).size(), 1U); // the ring's
    // The file has 14 frames left, 17 to 30, and this clip covers 20. The file therefore ends
    // unheard, and its end has to be told all the same.
    playClip(0, Samples(20 * 640, -1));
    for (u32 i = 0; i < 20; i++)
        EXPECT_EQ(nextFrame(), -1);
    auto end = TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>();
    EXPECT_EQ(end.fileID, 7U);
    EXPECT_EQ(end.playSource, AUDIO_PLAY_SOURCE_BROADCAST);

    // It was played to its end, so it can be played again, also after another one.
    for (u32 fileID : {8, 7}) {
        file.fileID = fileID;
        EXPECT_EQ(Audio_drvStartBroadcast(0, &file), 0);
        // No thread plays here, so the file gets on only while this loop fetches frames. The event
        // is looked for after each of them.
        EXPECT_TRUE(waitUntil([] {
            nextFrame();
            return !TestHost::takeEvents(STREAM_ELEMENT_AUDIO_PLAY_END).empty();
        }));
    }
}

TEST(RealtimeBroadcast, IsHeardWhileItIsOn)
{
    PlayBoard host;
    ASSERT_EQ(Audio_drvBroadCastInit(0), 0);
    std::vector<u8> memory(1 << 16);
    SHARE_RING_INFO &ring = host.para.broadcastShareBuf[0];
    ring.pVirtAddr = memory.data();
    ring.bufLen = memory.size();
    const std::vector<u8> stream = test::mp3Tone(500, 44100, 60);
    // Writes the whole stream into the shared ring in one go, as the host does.
    auto send = [&] {
        EXPECT_EQ(SystemPrm_writeBroadcastSharedPool(0, stream.data(), stream.size()), 0);
    };
    AUDIO_BROADCAST_PRM live = {};
    live.broadcastType = AUDIO_BROADCAST_REALTIME;
    live.enAudFileType = AUDIO_ENC_TYPE_MP3;
    auto turn = [&](u32 enable) {
        live.enable = enable;
        EXPECT_EQ(Audio_drvStartBroadcast(0, &live), 0);
    };

    turn(1);
    send();
    Samples sound;
    // Gathers 9600 samples, which are 0.6 s. Empty answers in between add nothing.
    EXPECT_TRUE(waitUntil([&] {
        std::ranges::copy(nextSamples(), std::back_inserter(sound));
        return sound.size() >= 9600;
    }));
    // The first 0.2 s are left out, so that the beginning does not spoil the measurement.
    EXPECT_GT(test::strength(std::span(sound).subspan(3200, 6400), 500, 16000), 5500);

    // Also when seconds of it come at once.
    const std::vector<u8> seconds = test::mp3Tone(500, 24000, 250, 8000);
    // At 24000 Hz an MP3 frame has 576 samples, so 250 frames last 6 s.
    EXPECT_EQ(SystemPrm_writeBroadcastSharedPool(0, seconds.data(), seconds.size()), 0);
    EXPECT_TRUE(waitUntil([&] {
        std::ranges::copy(nextSamples(), std::back_inserter(sound));
        // `sound` still holds what came before, so the sum covers both streams: 60 * 1152 / 44100
        // is about 1.57 s, and 5.8 s of the 6 s must follow. That makes about 117900 samples.
        return sound.size() >= (60 * 1152 / 44100. + 5.8) * 16000;
    }));

    // What was not heard is gone when it is switched on again.
    turn(0);
    // Switching off moves the reader up to the writer, which throws away what is left in the ring.
    EXPECT_EQ(ring.rIdx, ring.wIdx);
    turn(1);
    EXPECT_TRUE(nextSamples().empty());
    send();
    EXPECT_TRUE(waitUntil([] { return !nextSamples().empty(); }));
    EXPECT_EQ(Audio_drvStopBroadcast(0, &live), 0);
    // Stopping goes further than switching off: the read index is back at its beginning.
    EXPECT_EQ(ring.rIdx, 0U);
    EXPECT_TRUE(nextSamples().empty());

    live.enAudFileType = AUDIO_ENC_TYPE_AAC;
    EXPECT_EQ(Audio_drvStartBroadcast(0, &live), -1);
    // A kind of broadcast that is not known is refused by the start and by the stop.
    live.broadcastType = 5;
    EXPECT_EQ(Audio_drvStartBroadcast(0, &live), -1);
    EXPECT_EQ(Audio_drvStopBroadcast(0, &live), -1);
}

TEST(RingList, GivesWayToAClip)
{
    PlayBoard host;
    ASSERT_EQ(Audio_drvRingQueInit(0), 0);
    ASSERT_TRUE(dsp::createRing(0));
    const Samples samples(6400, 400);
    AUDIO_PLAY_PRM piece = {};
    piece.fileID = 3;
    piece.audioPlayType = 1;
    piece.sampleRate = 16000;
    piece.channelNum = 1;
    piece.audioBuf = samples.data();
    piece.audioDataLen = samples.size() * sizeof(i16);
    ASSERT_EQ(Audio_drvSetQueRingPlayParam(0, &piece), 0);
    EXPECT_TRUE(waitUntil([] { return nextFrame() == 400; }));
    // A clip of one frame is enough to cut the list off. The event then names file 3 with a
    // playEnd of 0, as it did not reach its end.
    playClip(0, Samples(1 * 640, -1));
    auto end = TestHost::waitFor(STREAM_ELEMENT_AUDIO_PLAY_END).as<AUDIO_PLAY_END_INFO>();
    EXPECT_EQ(end.fileID, 3U);
    EXPECT_EQ(end.playEnd, 0U);
    EXPECT_EQ(Audio_drvSetQueRingPlayParam(0, &piece), -1) << "of the file that was cut off";
    EXPECT_EQ(nextFrame(), -1);
    // The clip has been heard, but the ring goes on with silent frames for a while. They have to
    // be fetched here, or it would never end and the list would stay locked.
    while (host.status.dnLine[0].ring.ringPlaying)
        EXPECT_EQ(nextFrame(), 0);
    EXPECT_EQ(Audio_drvSetQueRingPlayParam(0, &piece), 0) << "when the clip is over";

    // Speech that is played has its rank, too.
    AUDIO_RING &ring = host.status.dnLine[0].ring;
    EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
    ring.ttsActive = 1;
    // Speech is only pretended, by its flag and its rank. A piece of play type 1 has to give way
    // to it; one of type 2 is taken and ends the speech.
    ring.ttsRank = {2, 0};
    EXPECT_EQ(Audio_drvSetQueRingPlayParam(0, &piece), -1);
    piece.audioPlayType = 2;
    EXPECT_EQ(Audio_drvSetQueRingPlayParam(0, &piece), 0);
    EXPECT_EQ(ring.ttsActive, 0U);
}
