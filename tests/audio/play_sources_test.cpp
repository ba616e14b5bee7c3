// Which sounds of a channel are heard, and how late: asked frame by frame, without the thread.
#include "audio/play/source_choice.h"

#include <array>

#include "audio/codec/g711.h"
#include "audio/play/mixing.h"
#include "audio/play/output.h"
#include "audio/play/talk_sources.h"
#include "audio/stream_sound.h"
#include "tests/audio/play_board.h"
#include "tests/support/sound.h"

namespace {

/** A channel whose live sources get a frame in each tick. Its samples tell source and tick. */
struct LiveBoard : PlayBoard {
    enum Source { LOOPBACK, TALKBACK, STREAM, RING, SOURCES };

    // The tests call the play code for channel 0 directly, so its ring and talk sources are made
    // here. loopSrc is 1 because feed() writes the loop-back into upLine[1]. Both talk paths get
    // A-law, the codec that valueOf() decodes.
    LiveBoard()
    {
        EXPECT_TRUE(dsp::createRing(0));
        EXPECT_TRUE(dsp::createTalkSources(0));
        line.loopSrc = 1;
        line.sdkTbEnType = AUDIO_ENC_TYPE_G711A;
        line.stAudTbDn.enType = AUDIO_ENC_TYPE_G711A;
    }

    // Switches a source as one that has just started or stopped: a live source gets its isNew flag
    // with either change, and bytes left in the stream's buffer are dropped. The ring is one
    // constant value, so expected() need not know how far it has come.
    void set(Source source, bool isOn)
    {
        isActive[source] = isOn;
        switch (source) {
        case LOOPBACK:
            line.loopIsNew = 1;
            line.loopbackActive = isOn;
            break;
        case TALKBACK:
            line.sdkTbIsNew = 1;
            line.sdkTbActive = isOn;
            break;
        case STREAM:
            line.stAudTbDn.isNew = 1;
            line.stAudTbDn.fill = 0;
            line.stAudTbDn.active = isOn;
            break;
        default:
            if (isOn)
                playClip(0, Samples(640 * 100, valueOf(RING, 0)));
            else
                EXPECT_EQ(Audio_drvStopPlayAudio(0), 0);
        }
    }

    /** 40 ms pass. */
    void feed()
    {
        tick++;
        if (isActive[LOOPBACK]) {
            AUDIO_LOOP_RING &ring = status.upLine[1].loopRing;
            std::ranges::fill_n(reinterpret_cast<i16 *>(ring.slot[ring.wIdx]), 320,
                                valueOf(LOOPBACK, tick));
            ring.wIdx = (ring.wIdx + 1) % ring.slotCnt;
        }
        // Two slots make the 40 ms of a tick. Both carry the same code, so a frame that ends with
        // either tells the same tick.
        if (isActive[TALKBACK])
            for (u32 i = 0; i < 2; i++) {
                TALKBACK_POOL &pool = para.talkBackPool;
                std::ranges::fill(pool.in[pool.HostWIdx], codeOf(TALKBACK, tick));
                pool.HostWIdx = (pool.HostWIdx + 1) % TALKBACK_FRAME_CNT;
            }
        AUDIO_STREAM_SOUND &sound = line.stAudTbDn;
        if (isActive[STREAM] && sound.fill + 320 <= sizeof(sound.data)) {
            std::fill_n(sound.data + sound.fill, 320, codeOf(STREAM, tick));
            sound.fill += 320;
        }
    }

    /** The last sample of the next frame; 0 for none. */
    i16 next(AUDIO_GET_DATA getData = Audio_drvGetPlayData)
    {
        void *data;
        u32 len, sampleRate;
        // A frame of silence gives 0 as well. A source's own sample cannot be 0, since A-law has
        // no code for it.
        if (getData(0, &data, &len, &sampleRate) != 0)
            return 0;
        EXPECT_EQ(len, dsp::audioFrameBytes(sampleRate));
        return static_cast<i16 *>(data)[len / 2 - 1];
    }

    /** What shall be heard now. */
    i16 expected() const
    {
        if (isActive[RING])
            return valueOf(RING, 0);
        for (Source live : {STREAM, TALKBACK})
            if (isActive[live])
                return valueOf(live, tick);
        // The loop-back is heard two ticks late: at tick 10 it has the value of tick 8. Below tick
        // 2 the difference wraps, but codeOf() takes it modulo 0x20, so it stays a valid code.
        return isActive[LOOPBACK] ? valueOf(LOOPBACK, tick - 2) : 0;
    }

    // Bits 5 and 6 tell the source, the lower five the tick: talkback at tick 35 is 0x20 + 3 =
    // 0x23. After 32 ticks, or 1280 ms, the codes repeat, so a delay of just that length would
    // look like none.
    static u8 codeOf(Source source, u32 tick) { return 0x20 * source + tick % 0x20; }
    static i16 valueOf(Source source, u32 tick)
    {
        u8 code = codeOf(source, tick);
        i16 value;
        G711DEC_Decode(AUDIO_ENC_TYPE_G711A, 1, &value, &code);
        return value;
    }

    AUDIO_DNLINE_CHN &line = status.dnLine[0];
    std::array<bool, SOURCES> isActive = {};
    u32 tick = 0;
};

// Registers itself as an encoder. The handle points into the object's own arrays, so the object
// must stay where it is while it is in use. The caller sets the type and the input before it calls
// Audio_drvProcess().
struct Encoder : AUDIO_CODEC_HNDL {
    Encoder() : AUDIO_CODEC_HNDL()
    {
        outAddr = coded.data();
        outSize = coded.size();
        workBuf = work.data();
        workSize = work.size();
        Audio_DrvEncReister(this);
    }

    std::array<u8, AUDIO_ENC_OUT_SIZE> coded;
    std::array<u8, AUDIO_ENC_WORK_SIZE> work;
};

} // namespace

TEST(PlaySources, AreHeardByTheirRankInWhateverOrderTheyStart)
{
    LiveBoard host;
    // Must begin in ascending order: next_permutation() ends at the descending one, so only from
    // here do all 24 orders come.
    std::array order = {LiveBoard::LOOPBACK, LiveBoard::TALKBACK, LiveBoard::STREAM,
                        LiveBoard::RING};
    auto checkTop = [&] {
        for (u32 i = 0; i < 12; i++) {
            host.feed();
            i16 expected = host.expected();
            i16 sample = host.next();
            ASSERT_TRUE(sample == expected || i < 2) << "in turn " << i; // the loop-back's reserve
        }
    };
    do {
        for (bool isOn : {true, false})
            for (LiveBoard::Source source : order) {
                host.set(source, isOn);
                ASSERT_NO_FATAL_FAILURE(checkTop()) << source << (isOn ? " on" : " off");
            }
    } while (std::ranges::next_permutation(order).found);
}

TEST(PlaySources, StayLiveUnderOneThatIsSilent)
{
    LiveBoard host;
    host.set(LiveBoard::LOOPBACK, true);
    host.set(LiveBoard::TALKBACK, true);
    // Set past set(), so isActive stays false for the stream and feed() gives it no bytes: it
    // ranks above the others and has nothing to play.
    host.line.stAudTbDn.active = 1; // as with a stream that has pictures alone
    // Four seconds in which talkback and loop-back are fed but not heard. What they bring must be
    // discarded all the while, or it would be played late afterwards.
    for (u32 i = 0; i < 100; i++) {
        host.feed();
        ASSERT_EQ(host.next(), 0);
    }
    host.line.stAudTbDn.active = 0;
    host.feed();
    EXPECT_EQ(host.next(), host.expected());
    host.set(LiveBoard::TALKBACK, false);
    // The loop-back gets no turns of grace here: its reserve has stood ready below the others, so
    // tick 102 brings tick 100 at once.
    host.feed();
    EXPECT_EQ(host.next(), host.expected());
}

TEST(PlaySources, CatchUpWithTalkThatHasPiledUp)
{
    LiveBoard host;
    // One turn of 40 ms in which sender, clock and player keep step. True if the newest tick is
    // heard, which for the loop-back is the one two ticks back.
    auto isLive = [&] {
        host.feed();
        board::advanceClock(40);
        return host.next() == host.expected();
    };
    for (LiveBoard::Source source : {LiveBoard::TALKBACK, LiveBoard::LOOPBACK}) {
        host.set(source, true);
        for (u32 i = 0; i < 10; i++)
            isLive();
        EXPECT_TRUE(isLive()) << source;
        // Ten ticks, 400 ms, arrive without a turn of playing. That is well below the 32 ticks
        // after which a late sample would look live.
        for (u32 i = 0; i < 10; i++) // who sends was held up
            host.feed();
        // For 20 turns, 800 ms, the backlog is still played with its delay. It may be dropped in
        // the ten turns after these.
        for (u32 i = 0; i < 20; i++)
            EXPECT_FALSE(isLive()) << source;
        for (u32 i = 0; i < 10; i++)
            isLive();
        for (u32 i = 0; i < 50; i++)
            EXPECT_TRUE(isLive()) << source;
        host.set(source, false);
    }
}

TEST(PlaySources, LoseSpeechToLatePacketsOnce)
{
    // In turns of 40 ms: a minute in all, every 2.4 s a pause of 160 ms, and a delay of at most
    // 350 / 40 = 8 ticks.
    constexpr u32 ticks = 1500, latePeriod = 60, lateTicks = 4, most = 350 / 40;
    for (u32 fastPeriod : {0, 100}) { // a sender whose clock is 1 % fast has a frame more in each
        SCOPED_TRACE(fastPeriod);
        LiveBoard host;
        host.set(LiveBoard::TALKBACK, true);
        u32 said = 0, heard = 0, delay = 0;
        for (u32 i = 1; i <= ticks; i++) {
            board::advanceClock(40);
            said += fastPeriod && i % fastPeriod == 0 ? 2 : 1;
            // In turns 56 to 59 nothing arrives; turn 60 then brings five ticks at once.
            if (i % latePeriod < latePeriod - lateTicks)
                while (host.tick < said)
                    host.feed();
            const i16 sample = host.next();
            if (sample == 0)
                continue;
            heard++;
            // Looks back from the newest tick until the value fits. The limit of 8 also keeps the
            // search from reaching the codes' repetition after 32.
            for (delay = 0; host.valueOf(LiveBoard::TALKBACK, host.tick - delay) != sample;)
                ASSERT_LE(++delay, most) << "in turn " << i;
        }
        const u32 tooMany = fastPeriod ? ticks / fastPeriod : 0;
        // More than 1485 of the 1500 turns must be accounted for. The last delay is added because
        // those ticks are still waiting and not lost. The fast sender's 15 surplus ticks have no
        // turn of their own in which they could be heard.
        EXPECT_GT(heard + delay + tooMany, ticks * 99 / 100);
    }
}

TEST(PlaySources, AreLiveRightBehindARing)
{
    LiveBoard host;
    auto send = [](i16 sample) {
        u32 len = 640;
        EXPECT_EQ(Audio_drvAoSendFrame(0, Samples(320, sample).data(), &len), 0);
    };
    using enum LiveBoard::Source;
    // The flag tells whether the source runs before the ring and goes on beneath it, or starts
    // only when the ring has ended.
    for (auto [source, isInterrupted] : {std::pair{TALKBACK, false},
                                         {LOOPBACK, false},
                                         {LOOPBACK, false}, // each time anew
                                         {TALKBACK, true},
                                         {LOOPBACK, true},
                                         {STREAM, true}}) {
        host.set(source, isInterrupted);
        host.set(RING, true);
        // Neither clock nor tick is moved forward here, so the output gets a backlog of eight
        // frames.
        for (u32 i = 0; i < 8; i++) // a ring comes as fast as the output takes it
            send(host.next());
        host.set(RING, false);
        if (!isInterrupted)
            host.set(source, true);
        u32 heard = 0;
        for (u32 i = 0; i < 20; i++) {
            host.feed();
            board::advanceClock(40);
            if (const i16 sample = host.next()) {
                send(sample);
                heard++;
            }
        }
        EXPECT_LE(dsp::soundAhead(0, 0), 100U) << source << isInterrupted;
        // Half of the turns must sound, so the backlog cannot be worked off by silencing the
        // source.
        EXPECT_GE(heard, 10U) << source << isInterrupted;
        host.set(source, false);
    }
}

TEST(PlaySources, AreMixedByTheHostsPriorities)
{
    LiveBoard host;
    AUDIO_AMER_CHN &mixer = host.status.stAmer[0];
    // Of the priorities above 0, the highest goes out as main and the second as sub; a third is
    // not heard. Main at full volume is expected with 75 %, sub with 75 * 40 / 100 = 30 %.
    mixer.bEnable = 1;
    mixer.mainVolume = AUDIO_VOLUME_MAX;
    mixer.subVolume = 40;
    for (LiveBoard::Source source :
         {LiveBoard::LOOPBACK, LiveBoard::TALKBACK, LiveBoard::STREAM, LiveBoard::RING})
        host.set(source, true);
    auto mix = [&] {
        host.feed();
        return host.next(Audio_drvGetAmerPlayData);
    };
    EXPECT_EQ(mix(), 0) << "no priority, no sound";

    const i32 ring = host.valueOf(LiveBoard::RING, 0);
    mixer.priority[AUDIO_MIX_RING] = 3;
    EXPECT_EQ(mix(), ring * 75 / 100);
    mixer.priority[AUDIO_MIX_TALKBACK] = 5;
    mixer.priority[AUDIO_MIX_STREAM] = 2;
    for (u32 i = 0; i < 40; i++) {
        // Taken before the comparison, because mix() moves host.tick, which the expected value
        // reads.
        i16 sample = mix();
        ASSERT_EQ(sample,
                  host.valueOf(LiveBoard::TALKBACK, host.tick) * 75 / 100 + ring * 30 / 100);
    }
    // With the ring gone the stream moves up to sub, and at its current tick, although it was not
    // heard before.
    host.set(LiveBoard::RING, false);
    for (u32 i = 0; i < 4; i++) {
        i16 sample = mix();
        ASSERT_EQ(sample, host.valueOf(LiveBoard::TALKBACK, host.tick) * 75 / 100 +
                              host.valueOf(LiveBoard::STREAM, host.tick) * 30 / 100);
    }
    host.set(LiveBoard::TALKBACK, false);
    EXPECT_EQ(mix(), host.valueOf(LiveBoard::STREAM, host.tick) * 75 / 100);

    host.set(LiveBoard::RING, true);
    host.status.dnLine[0].ring.ttsActive = 1; // a speech that began while the ring was paused
    const i16 sample = mix();
    EXPECT_EQ(sample, ring * 75 / 100 + host.valueOf(LiveBoard::STREAM, host.tick) * 30 / 100);
}

TEST(PlaySources, HaveNoGapsWhateverTheCodec)
{
    LiveBoard host;
    Encoder encoder;
    for (auto [enType, code] : {std::array<u32, 2>{AUDIO_ENC_TYPE_G711U, 0x7110},
                                {AUDIO_ENC_TYPE_G722, 0x7221},
                                {AUDIO_ENC_TYPE_G726, 0x7262},
                                {AUDIO_ENC_TYPE_AAC, 0x2001}}) {
        SCOPED_TRACE(enType);
        // 40 ms: 320 samples at 8 kHz, 640 at 16 kHz. The 76800 samples are 240 or 120 such blocks
        // and 75 AAC frames of 1024, so the loop below never reads past the end.
        const u32 rate = enType == AUDIO_ENC_TYPE_G722 ? 16000 : 8000, frame = rate / 25;
        const Samples samples = test::tone(500, rate, 75 * 1024); // whole frames of all codecs
        host.status.procPrm[0].upRate = rate;
        std::vector<u8> stream;
        for (u32 i = 0; i < samples.size(); i += frame) {
            encoder.enType = enType;
            encoder.inAddr = reinterpret_cast<const u8 *>(&samples[i]);
            encoder.inLen = frame * 2;
            if (Audio_drvProcess(0, &encoder) == 0)
                stream.insert(stream.end(), encoder.outAddr, encoder.outAddr + encoder.outLen);
        }
        host.set(LiveBoard::STREAM, true);
        Samples played;
        auto play = [&] {
            void *data;
            u32 len, sampleRate;
            while (Audio_drvGetPlayData(0, &data, &len, &sampleRate) == 0)
                played.insert(played.end(), static_cast<i16 *>(data),
                              static_cast<i16 *>(data) + len / 2);
        };
        bool isInTime = true; // else a busy machine has made a pause, which ends a frame
        // Pieces of 201 bytes cut through the codecs' frames, so the rest of a frame must be kept
        // for the next piece.
        for (std::span<const u8> rest = stream; !rest.empty();) {
            const AUDIO_TB_DATA piece = {0, code, rest.data(), std::min<u32>(rest.size(), 201)};
            ASSERT_EQ(Audio_drvTBDataExchange(0, &piece), 0);
            rest = rest.subspan(piece.len);
            play();
            isInTime &= SysHal_drvGettime() - host.line.stAudTbDn.lastTime < 100;
        }
        // Leaves out the first 4096 samples, where the sound sets in. Gaps further on would break
        // the tone's phase and lower its strength at 500 Hz.
        EXPECT_GT(test::strength(std::span(played).subspan(4096, 48000), 500, rate), 7000);
        board::advanceClock(150); // nothing more comes: the end is heard, too
        play();
        EXPECT_TRUE(played.size() == samples.size() || !isInTime) << played.size();
        host.set(LiveBoard::STREAM, false);
    }
}

TEST(PlaySources, FillUpAStreamOnlyWhenTheSpeakerFallsSilent)
{
    LiveBoard host;
    host.set(LiveBoard::STREAM, true);
    const Samples frame(320, 400);
    for (u32 i = 0; i < 8; i++) {
        u32 len = 640;
        ASSERT_EQ(Audio_drvAoSendFrame(0, frame.data(), &len), 0);
    }
    const std::vector<u8> half(160, host.codeOf(LiveBoard::STREAM, 0));
    const AUDIO_TB_DATA piece = {0, 0x7111, half.data(), u32(half.size())};
    ASSERT_EQ(Audio_drvTBDataExchange(0, &piece), 0);
    board::advanceClock(110);
    // The output is asked after the frame: if more than 40 is still ahead now, there was no less
    // when next() decided.
    if (const i16 sample = host.next();
        dsp::soundAhead(0, 0) > 40) { // else the machine is too busy
        EXPECT_EQ(sample, 0);
        ASSERT_EQ(Audio_drvTBDataExchange(0, &piece), 0);
        EXPECT_EQ(host.next(), host.valueOf(LiveBoard::STREAM, 0)) << "whole";
    }
}

TEST(PlaySources, KeepTheRateOfAStreamsAac)
{
    constexpr u32 rate = 16000;
    LiveBoard host;
    host.set(LiveBoard::STREAM, true);
    host.status.procPrm[0].upRate = rate;
    Encoder encoder;
    encoder.enType = AUDIO_ENC_TYPE_AAC;
    Samples samples = test::tone(500, rate, 32 * 1024);
    samples.resize(48 * 1024); // silence makes short frames, which are heard as they come
    Samples played;
    for (u32 i = 0; i < samples.size(); i += 1024) {
        encoder.inAddr = reinterpret_cast<const u8 *>(&samples[i]);
        encoder.inLen = 2048;
        ASSERT_EQ(Audio_drvProcess(0, &encoder), 0);
        const AUDIO_TB_DATA frame = {0, 0x2001, encoder.outAddr, encoder.outLen};
        ASSERT_EQ(Audio_drvTBDataExchange(0, &frame), 0);
        void *data;
        u32 len, sampleRate;
        while (Audio_drvGetPlayData(0, &data, &len, &sampleRate) == 0) {
            ASSERT_EQ(sampleRate, rate);
            played.insert(played.end(), static_cast<i16 *>(data),
                          static_cast<i16 *>(data) + len / 2);
        }
    }
    EXPECT_GT(test::strength(std::span(played).subspan(4096, 16000), 500, rate), 7000);
    // Less than one AAC frame of 1024 samples may be missing at the end.
    EXPECT_GT(played.size() + 1024, samples.size());
}

TEST(PlaySources, PlayTheHostsTalkAtTheRateOfItsCodec)
{
    LiveBoard host;
    // Set before the source starts. G.722 at 64 kbit/s has as many bytes per millisecond as A-law,
    // so feed() again brings 40 ms: 640 samples at 16 kHz, thus 1280 bytes.
    host.line.sdkTbEnType = AUDIO_ENC_TYPE_G722;
    host.set(LiveBoard::TALKBACK, true);
    host.feed();
    void *data;
    u32 len, sampleRate;
    ASSERT_EQ(Audio_drvGetPlayData(0, &data, &len, &sampleRate), 0);
    EXPECT_EQ(sampleRate, 16000U);
    EXPECT_EQ(len, 1280U);
}
