// The microphone's sound in the host's streams.
#include <gtest/gtest.h>

#include "audio/codec/g711.h"
#include "encode/venc_pack.h"
#include "tests/audio/talk_host.h"
#include "tests/support/log.h"
#include "tests/support/stream_reader.h"

namespace {

// This pitch goes into the microphone and is looked for again in the decoded sound.
constexpr u32 hertz = 440;

/** With all pools, and streams that carry sound of this codec. */
struct StreamHost : TalkHost {
    // The order matters: the pools get their memory before startTalk, and the codec is set while
    // the sound is still disabled, so record() begins with it.
    explicit StreamHost(AUDIO_ENC_TYPE codec)
    {
        para.encChnCnt = 2;
        para.mainPackFlag |= STREAM_PACK_MP4;
        addPools();
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
            for (u32 dev = 0; dev < 2; dev++) {
                // Pools are indexed stream first, while live() and recorded() take the camera
                // first. A later emplace_back may move the inner vectors but not their bytes, so
                // the addresses kept here stay valid.
                NET_POOL_INFO &net = para.netPool[stream][dev];
                REC_POOL_INFO &rec = para.recPool[stream][dev];
                net.vAddr = memory.emplace_back(net.TotalLen).data();
                rec.vAddr = memory.emplace_back(rec.TotalLen).data();
            }
        startTalk();
        microphone.stAudTb.enType = codec;
        board::appendSound(board::SoundInput::Microphone,
                           test::tone(hertz, AUDIO_DEVICE_RATE, 10 * AUDIO_DEVICE_RATE));
    }

    /** Lets them run until they have what the test needs. */
    template <typename Condition>
    void record(Condition isEnough)
    {
        microphone.stAudTb.enable = 1;
        EXPECT_TRUE(waitUntil(isEnough));
        microphone.stAudTb.enable = 0;
        // Waiting for the stop keeps the input from adding sound while the test reads the pools.
        EXPECT_TRUE(waitUntil([&] { return microphone.aiStopped == 1; }));
    }

    /** How many samples the live packets of stream 0 are apart. */
    std::vector<i32> timeSteps() const
    {
        // The first step is the first time stamp itself, as it is counted from 0.
        std::vector<i32> steps;
        u32 last = 0;
        // Bytes 2 and 3 hold the length, low byte first, and it includes the four bytes before the
        // RTP header: 0x34 and 0x01 lead to the next packet 308 bytes on.
        for (auto packets = live(0, 0); !packets.empty();
             packets = packets.subspan(packets[2] | packets[3] << 8)) {
            // Four bytes of prefix and four of RTP header come before the time stamp, which has
            // its high byte first.
            const u8 *stamp = packets.data() + 8;
            const u32 time = stamp[0] << 24 | stamp[1] << 16 | stamp[2] << 8 | stamp[3];
            // The unsigned difference survives a wrap of the clock, and the cast makes a step back
            // negative.
            steps.push_back(static_cast<i32>(time - std::exchange(last, time)));
        }
        return steps;
    }

    std::vector<std::vector<u8>> &memory = *new std::vector<std::vector<u8>>; // threads outlive it
};

} // namespace

TEST(StreamSound, GoesWhereItIsAskedFor)
{
    StreamHost host(AUDIO_ENC_TYPE_G711A);
    auto &streams = host.microphone.streamTbl;
    streams[1][1].enable = streams[1][1].rtp = 1;
    streams[0][0].enable = streams[0][0].ps = 1;
    streams[0][2].enable = streams[0][2].ps = 1; // never recorded
    streams[1][0].ps = streams[0][1].rtp = 1;    // not enabled
    // The packers are switched on for the microphone as a whole, in addition to the flags of the
    // single streams.
    host.microphone.stAudTb.rtpPack = host.microphone.stAudTb.psPack = 1;
    host.record([&] { return host.live(1, 1).size() > 10000; });

    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
        for (u32 dev = 0; dev < 2; dev++) {
            SCOPED_TRACE(testing::Message() << "camera " << dev << " stream " << stream);
            // Exactly one live pool and one recorded pool may hold anything. A flag without
            // enable, or enable on the third stream, must leave the others empty.
            EXPECT_EQ(host.live(dev, stream).empty(), dev != 1 || stream != 1);
            EXPECT_EQ(host.recorded(dev, stream).empty(), dev != 0 || stream != 0);
        }
    test::StreamReader &reader = test::streamReader();
    const std::vector<u8> sound = joinPackets(reader.readRtpSound(host.live(1, 1)), false);
    // Both packers get the same coded frames, so the bytes must agree once the containers are
    // removed.
    EXPECT_EQ(sound, joinPackets(reader.readProgramStream(host.recorded(0, 0)), false));
    // G.711 has one byte for each sample, so the byte count is also the sample count.
    std::vector<i16> samples(sound.size());
    G711DEC_Decode(AUDIO_ENC_TYPE_G711A, sound.size(), samples.data(), sound.data());
    EXPECT_GT(test::strength(samples, hertz, AUDIO_TALK_RATE), 5000);
}

TEST(StreamSound, HasEvenTimesWhateverTheCoderCollects)
{
    StreamHost host(AUDIO_ENC_TYPE_AAC);
    AUDIO_STREAM_PACK &stream = host.microphone.streamTbl[0][0];
    stream.enable = stream.rtp = host.microphone.stAudTb.rtpPack = 1;
    // A busy machine may lose frames in between.
    host.record([&] {
        const std::vector<i32> steps = host.timeSteps();
        // Five steps of 1024 in a row are enough, 1024 being the samples of an AAC frame. The
        // pieces that the microphone delivers must not show in the times.
        return !std::ranges::search_n(steps, 5, 1024).empty();
    });
}

TEST(StreamSound, OfAacHasTheTimeAtWhichADecoderGivesItBack)
{
    StreamHost host(AUDIO_ENC_TYPE_G711A);
    AUDIO_STREAM_PACK &stream = host.microphone.streamTbl[0][0];
    stream.enable = stream.rtp = host.microphone.stAudTb.rtpPack = 1;
    size_t changedAt = 0;
    host.record([&] {
        const std::vector<i32> steps = host.timeSteps();
        // The codec changes whenever at least six packets have come since the last change, so the
        // stream passes from G.711 to AAC repeatedly.
        if (steps.size() > changedAt + 5) {
            changedAt = steps.size();
            const bool isAac = host.microphone.stAudTb.enType == AUDIO_ENC_TYPE_AAC;
            host.microphone.stAudTb.enType = isAac ? AUDIO_ENC_TYPE_G711A : AUDIO_ENC_TYPE_AAC;
        }
        // A G.711 packet of 320 samples would put the next one at +320. The first AAC packet is
        // stamped two frames earlier, which gives 320 - 2048 = -1728.
        return std::ranges::find(steps, 320 - 2 * 1024) != steps.end();
    });
}

TEST(StreamSound, IsRecordedWithoutPicturesToo)
{
    StreamHost host(AUDIO_ENC_TYPE_G711A);
    AUDIO_STREAM_PACK &stream = host.microphone.streamTbl[0][0];
    stream.enable = stream.rtp = stream.mp4 = 1;
    host.microphone.stAudTb.rtpPack = host.microphone.stAudTb.mp4Pack = 1;
    host.microphone.dumpPacked.enable = 1;
    host.record([&] { return host.live(0, 0).size() > 10000; });
    host.microphone.dumpPacked.enable = 0; // the index comes without a further frame
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[0][0];
    // The file can be read once its index is written, which shows in no parts being left and the
    // index buffer being gone. The lock keeps both values from changing between the two looks.
    EXPECT_TRUE(waitUntil([&] {
        dsp::MutexGuard guard(packer.lock);
        return packer.parts == 0 && !packer.index.pBuf;
    }));

    test::StreamReader &reader = test::streamReader();
    const test::Film film = reader.readFilm(readDump("venc_stream_0_0.mp4"));
    EXPECT_EQ(std::ranges::count(film.tracks, AUDIO_TALK_RATE, &test::Film::Track::sampleRate), 1);
    std::vector<u8> recorded = joinPackets(film.packets, false);
    std::vector<u8> live = joinPackets(reader.readRtpSound(host.live(0, 0)), false);
    for (std::vector<u8> *sound : {&recorded, &live})
        std::erase(*sound, 0xD5); // silence, which also stands for frames that a busy machine loses
    // Two empty recordings would be equal too, so enough sound must be left after the silence is
    // removed.
    EXPECT_GT(live.size(), 5000U);
    EXPECT_EQ(recorded, live);
}

TEST(StreamSound, StaysOutOfAFilmThatDoesNotKnowItsCodec)
{
    StreamHost host(AUDIO_ENC_TYPE_G726);
    AUDIO_STREAM_PACK &stream = host.microphone.streamTbl[0][0];
    stream.enable = stream.rtp = stream.mp4 = 1;
    host.microphone.stAudTb.rtpPack = host.microphone.stAudTb.mp4Pack = 1;
    host.microphone.dumpPacked.enable = 1;
    // G.726 needs fewer bits for a sample than G.711, so a smaller amount will do. The live stream
    // must go on although the film takes none of it.
    host.record([&] { return host.live(0, 0).size() > 1000; });
    EXPECT_EQ(test::logged("MP4"), 0U) << "no error for each frame";
    EXPECT_EQ(gstMuxMp4DrvCtrl[0][0].parts, 0U);
}
