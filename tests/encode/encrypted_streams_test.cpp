// Streams that a host gets twice, clear and enciphered: who has the key sees the same pictures.
#include <algorithm>
#include <future>

#include "board/capture/camera.h"
#include "dsp/audio.h"
#include "dsp/cipher.h"
#include "dsp/codec.h"
#include "pack/cipher/channel.h"
#include "pack/start_code.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/held_engine.h"
#include "tests/support/wait.h"

namespace {

CIPHER_CONFIG_INFO makeKey(u8 value)
{
    CIPHER_CONFIG_INFO config = {CIPHER_WORK_MODE_ECB, 16, {}};
    // bitWidth is used as a number of bytes: 16 bytes of the key get the same value.
    std::fill_n(config.key, config.bitWidth, value);
    return config;
}

/** The pictures of an enciphered pool; each unit has its header in clear before its cipher text. */
std::vector<test::DecodedPicture> decipher(const NET_POOL_INFO &pool,
                                           const CIPHER_CONFIG_INFO &config)
{
    constexpr size_t startCode = 4;
    constexpr size_t block = 16, largestRange = 4096;
    test::StreamReader &reader = test::streamReader();
    // A packet with a start code opens a unit, and those without one are joined to it, because the
    // enciphered range is counted over the whole unit and not over its packets. Fragments before
    // the first unit are dropped.
    std::vector<test::StreamPacket> units;
    for (test::StreamPacket &packet : reader.readRtp({pool.vAddr, pool.wIdx}, VIDEO_ENC_TYPE_H264))
        if (dsp::startCodeLength(packet.data) == startCode)
            units.push_back(std::move(packet));
        else if (!units.empty()) // a fragment
            units.back().data.insert(units.back().data.end(), packet.data.begin(),
                                     packet.data.end());
    for (test::StreamPacket &unit : units) {
        // This removes one byte, the clear header behind the start code. The cipher text then
        // follows the start code directly, and once deciphered it brings the unit's header itself.
        unit.data.erase(unit.data.begin() + startCode);
        const std::span<u8> text = std::span(unit.data).subspan(startCode);
        // Whole blocks are enciphered, up to the limit; what is left stays as it is. Of 100 bytes
        // that is 96, of 5000 bytes 4096.
        reader.decipher(config.key,
                        text.first(std::min(text.size() / block * block, largestRange)));
    }
    return reader.decode(units, VIDEO_ENC_TYPE_H264);
}

bool areSame(const test::DecodedPicture &a, const test::DecodedPicture &b)
{
    // Luma alone decides; planes of different length count as different.
    return a.luma == b.luma;
}

/** Lets the engine go on, and waits until it has worked off all that stream 0 has for it. */
void finishEncryption()
{
    // The release has to come first: with the engine held, the ring would not empty and the wait
    // would run out. Stream 0 must have its encryption started, since the result of
    // findEncryption() is used unchecked.
    test::releaseEngine();
    CIPHER_CHN_INFO &ring = *dsp::findEncryption(0);
    EXPECT_TRUE(waitUntil([&] {
        // The count and the flag are read under one lock, so that they belong to the same moment.
        std::lock_guard guard(ring.lock);
        return ring.fullCount == 0 && !ring.isTaken;
    }));
}

} // namespace

TEST(EncryptedStreams, AllStreamsOfACameraShowTheirPictures)
{
    EncoderHost host(131, 5);
    static CIPHER_START_PRM ciphers[DSP_STREAM_CNT]; // they stay in use
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        ENCODER_PARAM param = {};
        param.resolution = ENCODER_RES_640X480;
        ASSERT_EQ(host.configure(0, stream, param), 0);
        ciphers[stream].netPool.TotalLen = 8 * 1024 * 1024;
        // The streams of camera 0 have the same numbers as their cipher channels here. A key of
        // its own for each stream would show if one got the key of another.
        ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, stream, makeKey(u8(stream))), 0);
        // Encryption starts before the encoder, so that both pools hold the stream from its first
        // frame and can be compared picture by picture.
        ASSERT_EQ(host.send(HOST_CMD_AES_START, stream, ciphers[stream]), 0);
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, 0), 0);
    }
    // A loop of its own, so that all streams are running together before the first is stopped.
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
        EXPECT_TRUE(host.waitForFrames(0, stream, 4));
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        SCOPED_TRACE(stream);
        const NET_POOL_INFO &pool = ciphers[stream].netPool;
        EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, 0), 0);
        // The stop makes the clear count final, but the engine works behind it, so the enciphered
        // pool may need time to catch up.
        EXPECT_TRUE(waitUntil([&] { return pool.FrmCnt == host.frameCount(0, stream); }));
        const auto clear = host.pictures(0, stream);
        EXPECT_GE(clear.size(), 4U);
        EXPECT_TRUE(std::ranges::equal(decipher(pool, makeKey(u8(stream))), clear, areSame));
    }
}

TEST(EncryptedStreams, ARunningStreamTakesAnotherKey)
{
    EncoderHost host(131, 10);
    ENCODER_PARAM param = {};
    param.resolution = ENCODER_RES_640X480;
    param.gop = 1; // a start may bring a frame that the last stop has left, and then a gap
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    static CIPHER_START_PRM cipher;
    cipher.netPool.TotalLen = 8 * 1024 * 1024;
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    for (u8 key : {1, 2}) {
        // The plus makes the key an int, which the trace prints as a number and not as a
        // character.
        SCOPED_TRACE(+key);
        ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(key)), 0);
        ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, cipher), 0);
        // The clear stream has run since before the loop, so what counts is the frames that come
        // after the start of the encryption. Six are awaited but three pictures suffice below, as
        // the enciphered pool may lag behind.
        EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 6));
        EXPECT_EQ(host.send(HOST_CMD_AES_STOP, 0), 0);
        EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 1)); // the clear stream goes on

        const auto clear = host.pictures(0, MAIN_STREAM_CHN);
        const auto shown = decipher(cipher.netPool, makeKey(key));
        EXPECT_GE(shown.size(), 3U);
        // The enciphered pictures are a part of the clear ones, so they are looked up in order,
        // each from the last match on. Pictures 4, 5 and 7 out of ten pass, but 5 before 4 does
        // not. After a miss, next stays at the end and the rest fail too.
        auto next = clear.begin();
        for (const test::DecodedPicture &picture : shown) {
            next =
                std::find_if(next, clear.end(), [&](auto &each) { return areSame(each, picture); });
            EXPECT_NE(next, clear.end());
        }
        // The counter-check: a key that was not used gives no picture, so the pool does not simply
        // hold the clear stream.
        EXPECT_TRUE(decipher(cipher.netPool, makeKey(9)).empty());
    }
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
}

// The stream's thread waits for a slot in the middle of a frame.
TEST(EncryptedStreams, AnEngineThatHangsStopsNoStreamForGood)
{
    EncoderHost host(131, 10);
    ENCODER_PARAM param = {};
    param.resolution = ENCODER_RES_640X480;
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    static CIPHER_START_PRM cipher;
    cipher.netPool.TotalLen = 8 * 1024 * 1024;
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, cipher), 0);
    // Held before the encoder starts, so that no slot is given back and the first frames use them
    // all up.
    test::holdEngine();
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 3)); // as many as there are slots
    // The network pool no longer tells of progress once the stream is stuck, so the camera's own
    // frame number is used. Three further pictures give the stream time to run into the missing
    // slot.
    const u64 seen = board::frameNumber(0);
    EXPECT_TRUE(board::waitForFrame(0, seen + 3, 20'000)); // for which there is none
    // This stop may have to wait for the stuck stream, so it gets its own thread while this one
    // ends the encryption. Sent one after the other from here, the first could keep the second
    // from being sent.
    auto stop = std::async(std::launch::async, [&] { return host.send(HOST_CMD_STOP_ENCODE, 0); });
    EXPECT_EQ(host.send(HOST_CMD_AES_STOP, 0), 0);
    EXPECT_EQ(stop.get(), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0); // in clear
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 2));
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    // The engine is held until here, which shows that the restarted stream does without it. It is
    // let go so that later tests find it working.
    test::releaseEngine();
}

TEST(EncryptedStreams, CarryNoSoundBehindTheStopOfTheClearOne)
{
    EncoderHost host(131, 5);
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    static CIPHER_START_PRM cipher;
    cipher.netPool.TotalLen = 1024 * 1024;
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, cipher), 0);
    // Held before any sound flows, so that the first piece stays in the engine until the stop has
    // returned.
    test::holdEngine();
    ENCODER_PARAM param = {};
    param.streamType = ENCODER_STREAM_AUDIO;
    param.resolution = ENCODER_RES_640X480;
    // No start command is sent: with this setting alone, sound has to reach the engine for the
    // next wait to succeed.
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    // Without a piece in the engine at the time of the stop, the empty pool below would prove
    // nothing.
    ASSERT_TRUE(waitUntil([] { return test::callsInEngine > 0; }));
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    finishEncryption();
    // Checked after the engine has worked everything off, so a late piece would have moved wIdx
    // from 0.
    EXPECT_EQ(cipher.netPool.wIdx, 0U);
}

TEST(EncryptedStreams, CarryNoSoundBehindTheEndOfTheResidentsTalk)
{
    // The talk needs no cameras, so this is a plain TestHost, and the pools and the start that
    // EncoderHost would see to are done by hand.
    TestHost host(131);
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    host.para.audioAttr.chnCnt = 2;
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    static CIPHER_START_PRM cipher;
    cipher.netPool.TotalLen = 1024 * 1024;
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, 0, makeKey(1)), 0);
    ASSERT_EQ(host.send(HOST_CMD_AES_START, 0, cipher), 0);
    test::holdEngine();
    ASSERT_EQ(host.send(HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, AUDIO_ENABLE_PRM{1}), 0);
    ASSERT_TRUE(waitUntil([] { return test::callsInEngine > 0; }));
    // The talk ends while its first piece is still in the engine; that piece must not reach the
    // pool afterwards.
    EXPECT_EQ(host.send(HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, 0, AUDIO_ENABLE_PRM{0}), 0);
    finishEncryption();
    EXPECT_EQ(cipher.netPool.wIdx, 0U);
}
