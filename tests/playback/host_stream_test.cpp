// What the host does with a decode channel: start, write, re-pack, stop.
#include <gtest/gtest.h>

#include "board/audio/control.h"
#include "dsp/decode.h"
#include "playback/ring_readers.h"
#include "system/shared_ring.h"
#include "tests/playback/decode_rests.h"
#include "tests/support/clip.h"
#include "tests/support/packer.h"
#include "tests/support/picture_files.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

constexpr u32 ringLength = 20000;
constexpr VDEC_DEC_PRM live = {VDEC_DEC_MODE_REAL_TIME, STREAM_PACK_RTP};

/** A board that plays sound alone, with a ring for decode channel 0. */
class HostStream : public testing::Test {
protected:
    HostStream()
    {
        host.para.decChnCnt = 2;
        host.para.ipcChnCnt = 1;
        static u8 memory[ringLength]; // a smaller one than the library's own
        ring.pVirtAddr = memory;
        ring.bufLen = ringLength;
        host.para.ipcShareBuf[0].bufLen = 200000;
        EXPECT_EQ(host.start(), 0);
    }

    /** A packet as the ring holds it; `type` has the marker. */
    static Bytes makePacket(u8 type, u32 number, u32 time, const Bytes &payload)
    {
        const size_t length = 16 + payload.size();
        return join({{3, 0, u8(length), u8(length >> 8), 0x80, type, u8(number >> 8), u8(number),
                      u8(time >> 24), u8(time >> 16), u8(time >> 8), u8(time), 0, 0, 0, 1},
                     payload});
    }
    /** One packet of sound, 20 ms of it. */
    static Bytes makeSound(u32 number)
    {
        return makePacket(0x80, number, number * 160, Bytes(160, u8(number)));
    }
    void write(u32 number)
    {
        const Bytes unit = makeSound(number);
        EXPECT_EQ(SystemPrm_writeDecSharedPool(0, unit.data(), u32(unit.size())), 0);
    }

    /** Writes a stream of several laps, as far as the readers leave room. */
    void play(const Bytes &stream)
    {
        for (size_t at = 0; at < stream.size();) {
            u32 room = 0;
            ASSERT_TRUE(waitUntil([&] {
                room = (dsp::observe(ring.rIdx) + ringLength - ring.wIdx - 1) % ringLength;
                return room != 0;
            }));
            const u32 length = static_cast<u32>(std::min<size_t>(room, stream.size() - at));
            ASSERT_EQ(SystemPrm_writeDecSharedPool(0, stream.data() + at, length), 0);
            at += length;
        }
    }
    /** What has come back so far; nothing has wrapped yet. */
    std::span<const u8> repacked()
    {
        SHARE_RING_INFO &back = host.para.ipcShareBuf[0];
        return {back.pVirtAddr, dsp::observe(back.wIdx)};
    }

    TestHost host{124};
    SHARE_RING_INFO &ring = host.para.decShareBuf[0];
    VDEC_DEMUX_OBJ &channel = g_stVdecObjCommon.demux[0];
};

TEST_F(HostStream, IsRefusedWhereItCannotBePlayed)
{
    EXPECT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{3, STREAM_PACK_RTP}), -1);
    EXPECT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_MP4}), -1);
    EXPECT_EQ(host.send(HOST_CMD_DEC_START, 1, live), -1) << "no ring";
    EXPECT_EQ(host.send(HOST_CMD_DEC_START, 2, live), -1);
    EXPECT_EQ(host.send(HOST_CMD_DEC_STREAM_TYPE, 4, u32{1}), -1);
    EXPECT_EQ(host.send(HOST_CMD_DEC_STREAM_TYPE, 0), -1);
    EXPECT_EQ(channel.started, 0U);
    EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
}

TEST_F(HostStream, StopsAndStartsInMidStream)
{
    for (u32 round = 0; round < 20; round++) {
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0);
        const u32 before = channel.audFrmCnt;
        for (u32 i = 0; i < 20; i++)
            write(i);
        ASSERT_TRUE(waitUntil([&] { return channel.audFrmCnt > before + round % 4; }));
        if (round % 2) {
            ASSERT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
            EXPECT_EQ(ring.rIdx, 0U);
            EXPECT_EQ(ring.wIdx, 0U);
        }
    }
}

TEST_F(HostStream, LastsAsLongAsItsSound)
{
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{2, STREAM_PACK_RTP}), 0);
    u32 type = DEC_STREAM_SOUND_ONLY;
    ASSERT_EQ(host.send(HOST_CMD_DEC_STREAM_TYPE, 0, type), 0);
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < 52; i++)
        write(i);
    ASSERT_TRUE(waitUntil([&] { return channel.audFrmCnt >= 51; }));
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(900));
}

/** Time stamps of sound count what its codec wants, and of AAC nobody may tell what that is. */
TEST_F(HostStream, PicturesDoNotWaitForSound)
{
    constexpr u32 pictures = 50;
    constexpr u32 lengthMs = 40;
    const Bytes sps = makeUnit({0x67}, 40);
    const Bytes pps = makeUnit({0x68}, 12);
    for (const auto &[type, clock] : {std::pair{14U, 90U}, {104U, 44U}}) {
        SCOPED_TRACE(type);
        Packer packer(MUX_RTP);
        Bytes stream;
        for (u32 i = 0; i < pictures; i++) {
            const Bytes slice = makeUnit({i ? u8{0x41} : u8{0x65}, 0x9A}, 100);
            stream = join({stream,
                           packer.pack(i ? packer.frame(slice, lengthMs * i)
                                         : packer.keyFrame({}, sps, pps, slice, 0)),
                           makePacket(u8(0x80 | type), i, i * lengthMs * clock, {0, 16, 0, 8, 1})});
        }
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0);
        const u32 before = channel.vidFrmCnt;
        const u32 rests = test::decodeRests();
        play(join({stream, endOfStream()}));
        ASSERT_TRUE(waitUntil([&] { return channel.vidFrmCnt + 1 >= before + pictures; }));
        EXPECT_LT(test::decodeRests() - rests, 2 * pictures * lengthMs);
        ASSERT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    }
}

/** Its frames have no headers of their own, and nothing tells their rate. */
TEST_F(HostStream, AacOfAStandardSenderIsHeard)
{
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0);
    u32 number = 0;
    for (const Bytes &frame : test::makeClip(VIDEO_ENC_TYPE_H264).sounds) {
        number++;
        const size_t size = frame.size() << 3;
        const Bytes payload = join({{0, 16, u8(size >> 8), u8(size)}, frame});
        const Bytes unit = makePacket(0x80 | 104, number, number * 1024, payload);
        ASSERT_EQ(SystemPrm_writeDecSharedPool(0, unit.data(), u32(unit.size())), 0);
    }
    EXPECT_TRUE(waitUntil([] {
        const std::vector<i16> heard = board::playedSound(0).samples;
        return std::ranges::any_of(heard, [](i16 sample) { return sample > 4000; });
    }));
}

TEST_F(HostStream, RepackingBeginsWhereTheStreamStands)
{
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0);
    for (u32 i = 0; i < 10; i++)
        write(i);
    ASSERT_TRUE(waitUntil([&] { return ring.rIdx >= 176; }));
    TRANS_PACK_PRM prm = {};
    prm.enable = 1;
    prm.dstType = STREAM_PACK_RTP;
    EXPECT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), -1);
    EXPECT_EQ(host.send(HOST_CMD_DEC_TRANS_TO_ENC, 0, prm), -1);
    prm.dstType = STREAM_PACK_PS;
    EXPECT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0);
    EXPECT_EQ(g_stVdecObjCommon.repack[0].active, 1U);
    EXPECT_GE(g_stVdecObjCommon.repack[0].readIdx, 176U);
    prm.enable = 0;
    EXPECT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0);
    EXPECT_EQ(g_stVdecObjCommon.repack[0].active, 0U);
    const u32 before = channel.audFrmCnt;
    for (u32 i = 10; i < 20; i++)
        write(i);
    EXPECT_TRUE(waitUntil([&] { return channel.audFrmCnt > before + 5; }));
}

TEST_F(HostStream, ComesBackInTheOtherContainer)
{
    const Bytes sps = makeUnit({0x67}, 40);
    const Bytes pps = makeUnit({0x68}, 12);
    Bytes expected = join({sps, pps});
    Bytes expectedSound;
    Packer rtpPacker(MUX_RTP);
    Packer psPacker(MUX_PS);
    Bytes rtp;
    Bytes program;
    for (u32 i = 0; i < 8; i++) {
        const Bytes slice = makeUnit({i ? u8{0x41} : u8{0x65}, 0x9A}, 7000 + i);
        for (auto [packer, stream] : {std::pair{&rtpPacker, &rtp}, {&psPacker, &program}})
            *stream = join({*stream, packer->pack(i ? packer->frame(slice, 40 * i)
                                                    : packer->keyFrame({}, sps, pps, slice, 0))});
        rtp = join({rtp, makeSound(i)});
        expected = join({expected, slice});
        expectedSound = join({expectedSound, Bytes(160, u8(i))});
    }

    TRANS_PACK_PRM prm = {};
    prm.enable = 1;
    prm.dstType = STREAM_PACK_PS;
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0); // which reads the same ring
    ASSERT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0);
    const auto middle = rtp.begin() + long(rtp.size() / 2);
    play(Bytes(rtp.begin(), middle));
    ASSERT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0) << "goes on as it was";
    play(join({Bytes(middle, rtp.end()), endOfStream()}));
    Bytes found;
    Bytes foundSound;
    EXPECT_TRUE(waitUntil([&] {
        const auto packets = test::streamReader().readProgramStream(repacked());
        found = test::joinPackets(packets);
        foundSound = test::joinPackets(packets, false);
        return foundSound.size() >= expectedSound.size();
    }));
    EXPECT_TRUE(found == expected) << found.size();
    EXPECT_EQ(foundSound, expectedSound);

    ASSERT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
    const size_t start = repacked().size();
    prm.srcType = 1;
    prm.dstType = STREAM_PACK_RTP;
    ASSERT_EQ(host.send(HOST_CMD_DEC_TRANS_TO_ENC, 0, prm), 0);
    play(join({program, endOfStream()}));
    EXPECT_TRUE(waitUntil([&] {
        found = test::joinPackets(
            test::streamReader().readRtp(repacked().subspan(start), VIDEO_ENC_TYPE_H264));
        return found.size() >= expected.size();
    }));
    EXPECT_TRUE(found == expected) << found.size();
}

TEST_F(HostStream, RepackingWaitsForASlowHostButPicturesDoNot)
{
    const Bytes sps = makeUnit({0x67}, 40);
    const Bytes pps = makeUnit({0x68}, 12);
    Bytes expected = join({sps, pps});
    Packer rtpPacker(MUX_RTP);
    Packer psPacker(MUX_PS);
    Bytes rtp;
    Bytes program;
    constexpr u32 pictures = 20;
    for (u32 i = 0; i < pictures; i++) {
        const Bytes slice = makeUnit({i ? u8{0x41} : u8{0x65}, 0x9A}, 7000 + i);
        for (auto [packer, stream] : {std::pair{&rtpPacker, &rtp}, {&psPacker, &program}})
            *stream = join({*stream, packer->pack(i ? packer->frame(slice, 20 * i)
                                                    : packer->keyFrame({}, sps, pps, slice, 0))});
        expected = join({expected, slice});
    }
    static u8 memory[9000];
    SHARE_RING_INFO &back = host.para.ipcShareBuf[0];
    back.pVirtAddr = memory;
    back.bufLen = sizeof(memory);

    TRANS_PACK_PRM prm = {};
    prm.enable = prm.srcType = 1;
    prm.dstType = STREAM_PACK_RTP;
    ASSERT_EQ(host.send(HOST_CMD_DEC_TRANS_TO_ENC, 0, prm), 0);
    std::thread writer([&] { play(join({program, endOfStream()})); });
    Bytes packets;
    Bytes found;
    EXPECT_TRUE(waitUntil([&] {
        for (u32 i = 0; i < 2000 && back.rIdx != dsp::observe(back.wIdx); i++) {
            packets.push_back(memory[back.rIdx]);
            dsp::publish(back.rIdx, (back.rIdx + 1) % back.bufLen);
        }
        if (packets.size() > expected.size())
            found = test::joinPackets(test::streamReader().readRtp(packets, VIDEO_ENC_TYPE_H264));
        return found == expected;
    })) << found.size();
    writer.join();

    // The same ring is being played now, and the host reads nothing.
    prm.srcType = 0;
    prm.dstType = STREAM_PACK_PS;
    ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, live), 0);
    ASSERT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0);
    const u32 before = channel.vidFrmCnt;
    play(join({rtp, endOfStream()}));
    EXPECT_TRUE(waitUntil([&] { return channel.vidFrmCnt + 1 >= before + pictures; }));
    prm.enable = 0;
    EXPECT_EQ(host.send(HOST_CMD_DEC_TRANS_PACK, 0, prm), 0);
}

TEST(HostPictures, AJpegComesBackAsTheHostWantsIt)
{
    TestHost host(124);
    ASSERT_EQ(host.start(), 0);
    constexpr u32 side = 64;
    Bytes jpeg = test::makeJpeg({side, side, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return std::vector<u8>{200, 128, 128};
    });
    DEC_ATTRI_PRM size = {0, 0, 0, jpeg.data(), u32(jpeg.size())};
    EXPECT_EQ(host.send(HOST_CMD_DEC_ATTRI, 0, size), 0);
    EXPECT_EQ(size.picType, 1U);
    EXPECT_EQ(size.width, side);

    for (const auto &[outType, length] : {std::pair{0U, side * side * 3 / 2},
                                          {1U, 54 + side * side * 3},
                                          {8U, 54 + side * side * 4},
                                          {9U, 54 + side * side}}) {
        Bytes nv12(side * side * 3 / 2);
        Bytes bmp(outType ? length + 4 : 0, 0xEE);
        DEC_JPEG_PRM prm = {};
        prm.outType = outType;
        prm.data = jpeg.data();
        prm.dataLen = u32(jpeg.size());
        prm.nv12 = nv12.data();
        prm.bmp = bmp.data();
        EXPECT_EQ(host.send(HOST_CMD_DEC_JPEG, 0, prm), 0) << outType;
        EXPECT_EQ(prm.width, side);
        EXPECT_EQ(prm.height, side);
        EXPECT_EQ(prm.outLen, length);
        EXPECT_NEAR(nv12[100], 200, 1);
        EXPECT_TRUE(bmp.empty() || (bmp[0] == 'B' && bmp[length] == 0xEE));
    }
    Bytes other = {'B', 'M', 0, 0};
    DEC_JPEG_PRM prm = {};
    prm.data = other.data();
    prm.dataLen = 4;
    prm.width = 7;
    EXPECT_EQ(host.send(HOST_CMD_DEC_JPEG, 0, prm), 0);
    EXPECT_EQ(prm.width, 7U);
}

TEST(DecodeRing, TheHostSeesTheSlowerReader)
{
    SHARE_RING_INFO ring = {};
    VDEC_DEMUX_OBJ &decode = g_stVdecObjCommon.demux[3];
    VTRPKT_OBJ &repack = g_stVdecObjCommon.repack[3];
    decode.ring = repack.ring = &ring;
    decode.bufLen = repack.bufLen = 1000;
    EXPECT_EQ(Vdec_tskGetReadIdx(3, 900, 0), 900U) << "alone";
    repack.readIdx = 950;
    decode.started = repack.active = 1;
    EXPECT_EQ(Vdec_tskGetReadIdx(3, 100, 0), 950U);
    EXPECT_EQ(Vdec_tskGetReadIdx(3, 200, 1), 100U);
    EXPECT_EQ(Vdec_tskGetReadIdx(3, 150, 0), 150U);
    EXPECT_EQ(decode.readIdx, 150U);
    EXPECT_EQ(repack.readIdx, 200U);
    EXPECT_EQ(ring.rIdx, 150U);
    EXPECT_EQ(Vdec_tskGetReadIdx(4, 7, 0), 7U);
}

TEST(DecodePace, FollowsTheStreamsOwnTime)
{
    DEC_PACE pace = {};
    EXPECT_EQ(Vdec_tskAVFpsCtrl(&pace, 5000, 0), 0U);
    const u64 start = pace.dueMs;
    for (u32 i = 1; i <= 15; i++)
        Vdec_tskAVFpsCtrl(&pace, 5000 + i * 1000 / 15, 0);
    EXPECT_EQ(pace.dueMs, start + 1000);
    Vdec_tskAVFpsCtrl(&pace, 6040, 3);
    EXPECT_EQ(pace.dueMs, start + 1037) << "a live stream may catch up";
    EXPECT_EQ(Vdec_tskAVFpsCtrl(&pace, 7050, 3), 0U) << "its clock has jumped";
    EXPECT_EQ(Vdec_tskAVFpsCtrl(&pace, 90000, 0), 0U) << "another stream";

    const u64 shown = pace.dueMs;
    EXPECT_GT(Vdec_tskAVFpsCtrl(&pace, 99000, 0), 8000U) << "a picture that stands for seconds";
    EXPECT_EQ(pace.dueMs, shown + 9000);
    pace.dueMs -= 9000 + 1900; // the sound between two pictures has taken its time
    Vdec_tskAVFpsCtrl(&pace, 101000, 0);
    EXPECT_EQ(pace.dueMs, shown + 100);
}

TEST(DecodePace, IsOneForTheSoundAndPicturesOfAFilm)
{
    DEC_PACE pictures = {};
    const auto play = [](DEC_PACE &pace, DEC_PACE &other, u32 timeMs) {
        Vdec_tskAVFpsCtrl(&pace, timeMs, 0, dsp::longestSlideMs, &other);
    };
    DEC_PACE sound = {};
    play(pictures, sound, 0);
    sound = pictures;
    EXPECT_EQ(dsp::timeLeft(pictures), 0U);
    play(pictures, sound, 5000);
    EXPECT_GT(dsp::timeLeft(pictures), 8000U) << "it stands as long as the one before";

    const u64 start = sound.dueMs;
    pictures.dueMs -= 5300; // the host has written nothing for a while
    sound.dueMs -= 5300;
    play(pictures, sound, 5040);
    EXPECT_GE(pictures.dueMs, start) << "nothing is made up for";
    play(sound, pictures, 5040);
    EXPECT_EQ(sound.dueMs, pictures.dueMs);
}

} // namespace
