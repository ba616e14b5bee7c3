// What the encryption gives the host comes back through a decode ring, for those who have the key.
#include <algorithm>

#include "board/audio/control.h"
#include "board/memory/picture.h"
#include "dsp/cipher.h"
#include "dsp/decode.h"
#include "pack/cipher_drv.h"
#include "playback/demux/demux.h"
#include "playback/vdec_drv.h"
#include "playback/vdec_tsk.h"
#include "tests/support/clip.h"
#include "tests/support/held_engine.h"
#include "tests/support/packer.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// bitWidth is used as a count of bytes here, so makeKey(1) is sixteen times 0x01, and two
// different values give keys that differ in each byte.
CIPHER_CONFIG_INFO makeKey(u8 value)
{
    CIPHER_CONFIG_INFO config = {CIPHER_WORK_MODE_ECB, 16, {}};
    std::fill_n(config.key, config.bitWidth, value);
    return config;
}

/** A coded picture as encoders hand it over. */
struct CodedPicture {
    Bytes sps, pps, slices;
};

// Sorts the units of a picture by the type in the low five bits behind their start code: 7 (0x67)
// goes to sps, 8 to pps, 1 and 5 to slices, and the rest is left out. Units of one kind are joined
// in their order. An empty sps is what the callers take for a picture that is no key frame.
CodedPicture split(const Bytes &picture)
{
    constexpr u8 code[] = {0, 0, 1};
    CodedPicture parts;
    for (auto at = std::ranges::search(picture, code).begin(); at != picture.end();) {
        // The search begins behind the start code at hand; from `at` itself it would find the same
        // one again and the loop would not end.
        const auto end = std::search(at + 3, picture.end(), std::begin(code), std::end(code));
        const u32 type = at[3] & 31;
        Bytes &part = type == 7 ? parts.sps : type == 8 ? parts.pps : parts.slices;
        if (type == 1 || type == 5 || type == 7 || type == 8) {
            // The code found has three bytes; with this zero each unit kept begins with the
            // four-byte form 0, 0, 0, 1.
            part.push_back(0);
            part.insert(part.end(), at, end);
        }
        at = end;
    }
    return parts;
}

// One byte stays free, as equal indices mean an empty ring. With 100 bytes and wIdx 99, next is 0;
// if rIdx is 0 too, the ring is full and the writer waits.
void write(SHARE_RING_INFO &ring, const Bytes &stream)
{
    for (u8 byte : stream) {
        const u32 next = (ring.wIdx + 1) % ring.bufLen;
        ASSERT_TRUE(next != ring.rIdx || waitUntil([&] { return next != ring.rIdx; }));
        ring.pVirtAddr[ring.wIdx] = byte;
        ring.wIdx = next;
    }
}

/** A low hum in mu-law, as long as a picture of the clip. */
void sendSound(u64 time)
{
    CIPHER_STREAM_SLOT *slot = nullptr;
    EXPECT_EQ(Cipher_drvGetEmptyStreamData(0, &slot), 0);
    slot->kind = CIPHER_KIND_AUDIO;
    slot->timeStamp = time;
    slot->dataLen = 528;
    // The two codes differ only in the sign bit and stand for about 1884 above and below zero, a
    // swing of 3768. The limits of 1000 and 4000 in the test below rest on it. A change every 16
    // samples makes 250 Hz at 8000 samples a second.
    for (u32 i = 0; i < slot->dataLen; i++)
        slot->data[i] = i / 16 % 2 ? 0xC0 : 0x40;
    EXPECT_EQ(Cipher_drvPutFullStreamData(0, slot), 0);
}

/** The stream in the pool; its last picture may still be on its way there. */
Bytes encrypt(const test::Clip &clip, const NET_POOL_INFO &pool)
{
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        const CodedPicture picture = split(clip.pictures[i]);
        CIPHER_STREAM_SLOT *slot = nullptr;
        EXPECT_EQ(Cipher_drvGetEmptyStreamData(0, &slot), 0);
        slot->kind = picture.sps.empty() ? 2 : 1;
        slot->timeStamp = 1000 + i * 1000 / test::clipPictureRate;
        slot->spsLen = picture.sps.size();
        slot->ppsLen = picture.pps.size();
        slot->dataLen = picture.slices.size();
        std::ranges::copy(picture.sps, slot->sps);
        std::ranges::copy(picture.pps, slot->pps);
        std::ranges::copy(picture.slices, slot->data);
        // Kept for the sound, because the slot is no longer ours once it is put back.
        const u64 time = slot->timeStamp;
        EXPECT_EQ(Cipher_drvPutFullStreamData(0, slot), 0);
        sendSound(time);
    }
    EXPECT_TRUE(waitUntil([&] { return pool.FrmCnt >= clip.pictures.size(); }));
    // Taken from the start of the pool up to wIdx, which is right only while the writer has not
    // wrapped: the pool has to be longer than the enciphered clip.
    return join({{pool.vAddr, pool.vAddr + pool.wIdx}, endOfStream()});
}

TEST(EncryptedPlayback, IsSeenAndHeardByWhoHasTheKey)
{
    TestHost host(108);
    host.para.decChnCnt = 1;
    SHARE_RING_INFO &ring = host.para.decShareBuf[0];
    ring.bufLen = 2'000'000;
    ASSERT_EQ(host.start(), 0);
    static CIPHER_START_PRM cipher; // stays in use
    cipher.netPool.TotalLen = 2'000'000;
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, cipher), 0);
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    const Bytes stream = encrypt(clip, cipher.netPool);

    VDEC_CHAN_HANDLE *display = nullptr;
    const DUP_ASK_PRM ask = {.createFlags = DUP_OPS_FLAG_QUE};
    ASSERT_EQ(Vdec_drvAskCreateChn(0, &display, &ask), 0);
    const DUP_OUT_RES size = {160, 96};
    const DUP_CMD_PRM set = {VDEC_CMD_SET_OUT_SIZE, &size};
    ASSERT_EQ(display->SetBlitPrm(display, &set), 0);

    // The wrong key goes first, since a picture left over from the right one could be taken for
    // its own.
    for (u8 key : {2, 1}) {
        SCOPED_TRACE(+key);
        ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(key)), 0);
        ASSERT_EQ(host.send(HOST_CMD_DEC_START, 0, VDEC_DEC_PRM{1, STREAM_PACK_RTP}), 0);
        write(ring, stream);
        SAL_FRAME_BUF frame = {};
        if (key == 2) {
            // That no picture comes means something only when the stream has been read; fewer than
            // 1000 bytes left count as that.
            EXPECT_TRUE(waitUntil([&] { return ring.rIdx + 1000 > ring.wIdx; }));
            EXPECT_NE(display->GetBlit(display, &frame), 0);
        }
        // A display that is late misses a live picture.
        for (u32 next = 0; key == 1 && next < test::clipPictures / 2;) {
            ASSERT_TRUE(waitUntil([&] { return display->GetBlit(display, &frame) == 0; })) << next;
            const u32 luma = board::openPicture(*frame.pVideoFrame)->planes[0].line(48)[80];
            // Passes over pictures that the display missed, which needs a luma that rises from
            // picture to picture. If 40, 50 and 60 are to come and 60 is shown, next moves on by
            // two.
            while (next < test::clipPictures && test::clipLuma(next) + 2 < luma)
                next++;
            EXPECT_NEAR(luma, test::clipLuma(next), 2);
            next++;
            display->PutBlit(display, &frame);
        }
        EXPECT_EQ(host.send(HOST_CMD_DEC_STOP, 0), 0);
        const std::vector<i16> heard = board::playedSound(0).samples;
        // minmax needs at least one element, so a single zero stands for no samples and gives a
        // swing of 0.
        const auto [lowest, highest] =
            std::ranges::minmax(heard.empty() ? std::vector<i16>{0} : heard);
        EXPECT_LT(highest - lowest, 4000) << "noise";
        EXPECT_EQ(highest - lowest > 1000, key == 1);
    }
}

// Board 107 has no encoder: it enciphers the stream that the host writes.
TEST(EncryptedPlayback, AHostsStreamComesOutEnciphered)
{
    TestHost host(107);
    ASSERT_EQ(host.start(), 0);
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    std::vector<CodedPicture> pictures;
    for (const Bytes &picture : clip.pictures) {
        pictures.push_back(split(picture));
        Bytes &slices = pictures.back().slices; // long enough for several packets
        // The first picture grows by 500 bytes of 1, the second by 1000 bytes of 2. With fewer
        // than 256 pictures the filling is not zero and so forms no start code.
        slices.resize(slices.size() + 500 * pictures.size(), u8(pictures.size()));
    }
    Packer packer(MUX_RTP);
    Bytes stream;
    for (u32 i = 0; i < pictures.size(); i++) {
        const auto &[sps, pps, slices] = pictures[i];
        const u64 time = 1000 + i * 1000 / test::clipPictureRate;
        stream =
            join({stream, packer.pack(sps.empty() ? packer.frame(slices, time)
                                                  : packer.keyFrame({}, sps, pps, slices, time))});
        // 176 is the length of the whole packet: 4 bytes in front, 12 of RTP header and 160 of
        // sound. 0x80 | 8 is the marker bit with payload type 8; then come the sequence number i,
        // the time stamp i * 256 and the source 1.
        const Bytes sound = {3, 0, 176, 0, 0x80, 0x80 | 8, 0, u8(i), 0, 0, u8(i), 0, 0, 0, 0, 1};
        stream = join({stream, sound, Bytes(160, u8(i))}); // A-law
    }
    stream = join({stream, endOfStream()});

    static CIPHER_DEC_START_PRM prm; // stays in use
    prm.decRing.bufLen = 100'000;
    for (u8 round : {1, 2}) {
        SCOPED_TRACE(+round);
        ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(round)), 0);
        ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, prm), 0);
        // Taken after the start, so that frames counted in the round before do not end the wait
        // early.
        const u32 before = prm.netPool.FrmCnt;
        write(prm.decRing, stream);
        EXPECT_TRUE(waitUntil([&] { return prm.netPool.FrmCnt >= before + pictures.size(); }));
        EXPECT_EQ(host.send(HOST_CMD_AES_STOP, 0), 0);

        // Read from the beginning of the pool, so the second round relies on a start that writes
        // there anew; packets of the first round in front would push count past the pictures.
        Bytes packets =
            join({{prm.netPool.vAddr, prm.netPool.vAddr + prm.netPool.wIdx}, endOfStream()});
        DEM_CHN_PRM wanted = {DEM_READER_REPACK, 0, DEM_RTP, DEM_OUT_AUDIO | DEM_OUT_VIDEO};
        DEM_BUF_PRM reader = {0, packets.data(), u32(packets.size())};
        ASSERT_EQ(DemuxControl(DEM_GetChan, &wanted, &reader.handle), 0);
        ASSERT_EQ(DemuxControl(DEM_SetOrgBuf, &reader, nullptr), 0);
        ASSERT_EQ(DemuxControl(DEM_Create, &reader, nullptr), 0);
        u32 count = 0;
        u32 sounds = 0;
        // A call may yield nothing while more is to come, so the loop ends only after three such
        // calls in a row.
        for (u32 idle = 0; idle < 3;) {
            DEM_PROC_PRM in = {reader.handle, DEM_RTP, u32(packets.size()) - 1, 0};
            DEM_PROC_OUT out = {};
            DemuxControl(DEM_Process, &in, &out);
            idle = out.newFrm ? 0 : idle + 1;
            DEM_BUF frame = {};
            if (!out.newFrm || DemuxControl(DEM_OutData, &reader, &frame) != 0)
                continue;
            if (frame.bufType == DEM_BUF_AUDIO) {
                EXPECT_EQ(frame.encType, 0x7111U);
                EXPECT_EQ(Bytes(frame.addr, frame.addr + frame.dataLen), Bytes(160, u8(sounds++)));
                continue;
            }
            ASSERT_LT(count, pictures.size());
            const auto &[sps, pps, slices] = pictures[count];
            // The flag tells that the picture came enciphered, yet the bytes are compared with the
            // plain ones that went in. EXPECT_TRUE keeps a failure from printing them.
            EXPECT_TRUE(frame.encrypted);
            EXPECT_TRUE(Bytes(frame.addr, frame.addr + frame.dataLen) == join({sps, pps, slices}))
                << count;
            count++;
        }
        EXPECT_GE(count, pictures.size() - 1); // the last one may still be on its way
        EXPECT_GE(sounds, pictures.size() - 2);
        DemuxControl(DEM_Destory, &reader, nullptr);
    }
}

TEST(EncryptedPlayback, AHostsSoundKeepsItsCodec)
{
    TestHost host(107);
    ASSERT_EQ(host.start(), 0);
    static CIPHER_DEC_START_PRM prm; // stays in use
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, prm), 0);
    const Bytes sps = makeUnit({0x67}, 40), pps = makeUnit({0x68}, 12),
                slice = makeUnit({0x65}, 99);
    const Bytes sound(320, 0x55);
    Packer pictures(MUX_RTP), sounds(MUX_RTP);
    Bytes stream;
    // Ten rounds, from 1000 to 1360. The 320 bytes of A-law last 40 ms at 8000 a second, just one
    // step.
    for (u64 time = 1000; time < 1400; time += 40) {
        MUX_IN_DATA_BUFF in = sounds.frame(sound, time);
        in.bVideo = 0;
        in.uiFrameType = MUX_FRAME_AUDIO;
        in.uiAudioType = AUDIO_ENC_TYPE_G711A;
        stream = join(
            {stream, pictures.pack(pictures.keyFrame({}, sps, pps, slice, time)), sounds.pack(in)});
    }
    write(prm.decRing, join({stream, endOfStream()}));
    std::vector<u32> numbers;
    EXPECT_TRUE(waitUntil([&] {
        numbers.clear();
        // The mask takes off the marker bit, and bytes 2 and 3 are the sequence number, high byte
        // first.
        for (const Bytes &packet :
             splitRtp({prm.netPool.vAddr, prm.netPool.vAddr + prm.netPool.wIdx}))
            if ((packet[1] & 0x7F) == 8)
                numbers.push_back(packet[2] << 8 | packet[3]);
        return numbers.size() >= 8;
    }));
    // From 0 without a gap: the packets of pictures in between must not use up numbers of the
    // sound.
    for (u32 i = 0; i < numbers.size(); i++)
        EXPECT_EQ(numbers[i], i);
}

// The demultiplexer waits for a slot, and the stop for the demultiplexer.
TEST(EncryptedPlayback, AnEngineThatHangsKeepsNoHostWaiting)
{
    TestHost host(107);
    ASSERT_EQ(host.start(), 0);
    static CIPHER_DEC_START_PRM prm; // stays in use
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, prm), 0);
    Packer packer(MUX_RTP);
    Bytes stream;
    const test::Clip clip = test::makeClip(VIDEO_ENC_TYPE_H264);
    for (u32 i = 0; i < clip.pictures.size(); i++) {
        const auto [sps, pps, slices] = split(clip.pictures[i]);
        stream = join(
            {stream, packer.pack(sps.empty() ? packer.frame(slices, 1000 + i)
                                             : packer.keyFrame({}, sps, pps, slices, 1000 + i))});
    }
    // Up to the release there are only EXPECTs in this body, so a failed check does not leave the
    // engine held.
    test::holdEngine();
    write(prm.decRing, join({stream, endOfStream()}));
    const std::atomic<u32> &taken = g_stVdecObjCommon.demux[0].vidFrmCnt;
    // A fifth picture counted while four fill the slots means that the demultiplexer is waiting
    // when the stop comes.
    EXPECT_TRUE(waitUntil([&] { return taken > 4; })); // there are four slots
    EXPECT_EQ(host.send(HOST_CMD_AES_STOP, 0), 0);
    test::releaseEngine();
}

} // namespace
