// Frames go through the encryption as encoder and audio hand them over, and come out of the host's
// pool.
#include <atomic>
#include <fstream>
#include <future>

#include "board/device/control.h"
#include "pack/cipher_drv.h"
#include "pack/cipher_tsk.h"
#include "tests/support/held_engine.h"
#include "tests/support/log.h"
#include "tests/support/packer.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// unitsInPool() reads from the start of the pool up to wIdx and knows no wrap, so whatever a test
// sends after a start has to fit. The largest load, 3000 units of at most 1000 bytes, stays near 3
// MB.
constexpr u32 poolLength = 4 * 1024 * 1024;

CIPHER_CONFIG_INFO makeKey(u8 first, u32 length = 16)
{
    CIPHER_CONFIG_INFO config = {CIPHER_WORK_MODE_ECB, length, {}};
    // The key bytes count up from `first`, so makeKey(7) and makeKey(8) differ in each byte.
    for (u32 i = 0; i < length; i++)
        config.key[i] = u8(first + i);
    return config;
}

/** The cipher text of a unit of which so many bytes from a position on are enciphered. */
Bytes encipher(const CIPHER_CONFIG_INFO &config, Bytes unit, size_t start, size_t length)
{
    u8 *data = unit.data() + start;
    EXPECT_EQ(crypto_engine_enc_aes_ecb(config.key, 16, data, length, nullptr, data, length), 0);
    return unit;
}

// A test configures and starts the channel with run(), fills slots with put() and reads the result
// back from the pool with receive(). The host is a member and thus exists before the constructor
// body starts the library.
class CipherTest : public testing::Test {
protected:
    CipherTest()
    {
        EXPECT_EQ(Cipher_tskInit(), 0);
        start.netPool.TotalLen = poolLength;
    }

    void run(const CIPHER_CONFIG_INFO &config)
    {
        // The key has to come first, as a start without one is refused.
        ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, chan, config), 0);
        ASSERT_EQ(host.send(HOST_CMD_AES_START, chan, start), 0);
    }

    /** As producers do. False when the channel takes no frame. */
    bool put(u32 kind, const Bytes &data, const Bytes &sps = {}, const Bytes &pps = {})
    {
        CIPHER_STREAM_SLOT *slot = nullptr;
        // This call blocks while all four slots of the channel are in use, and fails once the
        // channel is stopped.
        if (Cipher_drvGetEmptyStreamData(chan, &slot) != 0)
            return false;
        slot->kind = kind;
        slot->audioType = audioType;
        slot->timeStamp = time += 40;
        slot->dataLen = data.size();
        slot->spsLen = sps.size();
        slot->ppsLen = pps.size();
        std::ranges::copy(data, slot->data);
        std::ranges::copy(sps, slot->sps);
        std::ranges::copy(pps, slot->pps);
        // From here on the slot belongs to the channel again, so everything has to be filled in
        // before.
        return Cipher_drvPutFullStreamData(chan, slot) == 0;
    }

    /** What the next `count` packed units or audio frames hold, without start codes. */
    std::vector<Bytes> receive(u32 count)
    {
        // The pool is read from its beginning each time, so `count` includes units that an earlier
        // call has already returned since the last start. After receive(1) and one more frame, the
        // test has to ask for 2.
        std::vector<Bytes> units;
        EXPECT_TRUE(waitUntil([&] {
            units = unitsInPool();
            return units.size() >= count;
        }));
        // The wait ends with enough units; this check also catches surplus ones.
        EXPECT_EQ(units.size(), count);
        return units;
    }

    /** As playback does, with the key of a channel. */
    static i32 decipher(u32 channel, u32 kind, Bytes &data)
    {
        CIPHER_STREAM_SLOT frame = {};
        frame.kind = kind;
        // The frame points at the caller's bytes, so they are deciphered in place.
        frame.data = data.data();
        frame.dataLen = data.size();
        u32 length = 0;
        const i32 result = Cipher_drvDecryptData(channel, &frame, &length);
        EXPECT_EQ(length, result == 0 ? data.size() : 0);
        return result;
    }

    std::vector<Bytes> unitsInPool() const
    {
        constexpr u32 headerSize = 24; // with the extension that tells of the encryption
        const u8 *pool = start.netPool.vAddr;
        std::vector<Bytes> units;
        for (const Bytes &packet : splitRtp({pool, pool + start.netPool.wIdx})) {
            // The mask removes the marker bit and leaves the RTP payload type.
            const u32 type = packet[1] & 0x7F;
            // Type 28 in the low five bits marks a fragment (FU-A) of a unit too long for one
            // packet.
            const bool isFragment = type == 96 && (packet[headerSize] & 0x1F) == 28;
            if (type == 112)
                continue;
            // Bit 0x80 of the second byte is set in the first fragment only. Later fragments open
            // no new unit and are appended to the last one.
            if (!isFragment || packet[headerSize + 1] & 0x80)
                units.emplace_back();
            // Video packets repeat the unit's header in clear, in one byte or, for fragments, in
            // two. The unit behind it still has its own, possibly enciphered header, so nothing is
            // lost by skipping these bytes. Sound has no such header.
            const u32 clear = type != 96 ? 0 : isFragment ? 2 : 1; // the header beside the unit
            units.back().insert(units.back().end(), packet.begin() + headerSize + clear,
                                packet.end());
        }
        return units;
    }

    TestHost host{108};
    u32 chan = 1;
    static inline CIPHER_START_PRM start; // stays in use
    u64 time = 0;
    u32 audioType = AUDIO_ENC_TYPE_G711U;
};

Bytes behind(size_t position, const Bytes &unit)
{
    return {unit.begin() + position, unit.end()};
}

TEST_F(CipherTest, EnciphersWholeBlocksFromTheHeaderOn)
{
    const CIPHER_CONFIG_INFO config = makeKey(1, 32); // of which the engine takes 16 bytes
    run(config);
    // From the header on, the length is rounded down to 16 bytes and limited to 4096: 15 gives 0,
    // 31 gives 16, 100 gives 96, and 4111 and 5000 both give 4096.
    const struct {
        u8 header;
        u32 length; // from the header on
        u32 enciphered;
    } cases[] = {{0x41, 15, 0},      {0x41, 16, 16},     {0x65, 31, 16}, {0x65, 4100, 4096},
                 {0x61, 4111, 4096}, {0x01, 5000, 4096}, {0x21, 100, 96}};
    std::vector<Bytes> expected;
    for (const auto &c : cases)
        for (u32 startCode : {3, 4}) {
            // makeUnit() puts a start code of four bytes in front. Dropping its first zero leaves
            // the short form of three.
            const Bytes unit = behind(4 - startCode, makeUnit({c.header}, 4 + c.length));
            ASSERT_TRUE(put(CIPHER_KIND_VIDEO, unit));
            expected.push_back(behind(startCode, encipher(config, unit, startCode, c.enciphered)));
        }
    // Information in front of a slice stays clear; the slice is found behind it.
    const Bytes information = {0, 0, 0, 1, 6, 0, 0, 0, 0, 1};
    const Bytes slice = makeUnit({0x41}, 100);
    // The information holds a start code itself, in its bytes 6 to 9, so the search must not stop
    // there. Enciphering begins at byte 10 + 4 = 14, the header of the slice, and the whole frame
    // still arrives as one unit.
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, join({information, slice})));
    expected.push_back(
        behind(4, encipher(config, join({information, slice}), information.size() + 4, 96)));

    const Bytes sps = makeUnit({0x67}, 4 + 40);
    const Bytes pps = makeUnit({0x68}, 4 + 8);
    const Bytes key = makeUnit({0x65}, 4 + 100'000);
    // One slot yields three units, in the order SPS, PPS, picture. Each is cut to blocks by
    // itself: 40 bytes give 32, 8 stay clear, and 100,000 stop at 4096.
    ASSERT_TRUE(put(1, key, sps, pps));
    expected.push_back(behind(4, encipher(config, sps, 4, 32)));
    expected.push_back(behind(4, pps));
    expected.push_back(behind(4, encipher(config, key, 4, 4096)));

    for (u32 length : {1, 160, 167, 4096, 10'001}) {
        const Bytes sound = makeUnit({}, std::max(length, 4U));
        ASSERT_TRUE(put(CIPHER_KIND_AUDIO, sound));
        // Sound is enciphered from its first byte over its full length, with neither the limit of
        // 4096 nor the rounding that video has.
        expected.push_back(encipher(config, sound, 0, sound.size()));
    }
    // Comparing inside EXPECT_TRUE keeps a mismatch from printing whole pictures.
    EXPECT_TRUE(receive(expected.size()) == expected);
}

TEST_F(CipherTest, EveryUnitComesBack)
{
    constexpr u32 count = 3000; // a dozen of them begin with 0x01 when they are enciphered
    run(makeKey(7));
    // The fixed seed gives the same units in each run, so a failing index can be reproduced.
    std::minstd_rand random(3);
    std::vector<Bytes> sent;
    for (u32 i = 0; i < count; i++) {
        constexpr u8 headers[] = {0x41, 0x65, 0x67, 0x68, 0x01, 0x21};
        // From the header on a unit has 1 to 1000 bytes, so some are shorter than a block and
        // travel in clear.
        sent.push_back(makeUnit({headers[random() % std::size(headers)]}, 5 + random() % 1000));
        ASSERT_TRUE(put(CIPHER_KIND_VIDEO, sent.back()));
    }
    std::vector<Bytes> received = receive(count);
    for (u32 i = 0; i < count; i++)
        for (size_t startCode : {3, 4}) {
            // The unit is joined anew for each start code, because deciphering changes it in
            // place.
            Bytes unit = join({startCode == 3 ? Bytes{0, 0, 1} : Bytes{0, 0, 0, 1}, received[i]});
            ASSERT_EQ(decipher(chan, CIPHER_KIND_VIDEO, unit), 0);
            ASSERT_TRUE(behind(startCode, unit) == behind(4, sent[i])) << i;
        }
}

TEST_F(CipherTest, SoundOfAnyLengthComesBack)
{
    run(makeKey(7));
    // 9999 is 624 blocks and 15 bytes, so the remainder has to survive the round trip as well.
    Bytes sound = makeUnit({}, 9999);
    ASSERT_TRUE(put(CIPHER_KIND_AUDIO, sound));
    Bytes received = receive(1)[0];
    EXPECT_FALSE(received == sound);
    EXPECT_EQ(decipher(chan, CIPHER_KIND_AUDIO, received), 0);
    EXPECT_TRUE(received == sound);
    EXPECT_EQ(decipher(chan + 1, CIPHER_KIND_AUDIO, received), -1); // has no key
    EXPECT_TRUE(received == sound);
}

TEST_F(CipherTest, SoundKeepsItsCodec)
{
    run(makeKey(7));
    audioType = AUDIO_ENC_TYPE_AAC;
    ASSERT_TRUE(put(CIPHER_KIND_AUDIO, makeUnit({}, 160)));
    receive(1);
    // Byte 5 of the pool is byte 1 of the first packet, which has four bytes in front: the marker
    // bit and payload type 104.
    EXPECT_EQ(start.netPool.vAddr[5], 0x80 | 104);
}

// Two producers share a channel, as an encoder and the sound of its stream.
TEST_F(CipherTest, FramesWaitForAFreeSlotAndArriveInOrder)
{
    constexpr u32 each = 50;
    run(makeKey(7));
    test::holdEngine();
    // One frame is stuck in the engine and three wait behind it. The one in the engine still
    // occupies its slot, so the next producer finds none free.
    for (u32 i = 0; i < 4; i++)
        ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 100)));
    std::atomic<u32> done = 0;
    auto produce = [&](u8 name) {
        return std::async(std::launch::async, [&, name] {
            for (u8 i = 0; i < each; i++) {
                CIPHER_STREAM_SLOT *slot = nullptr;
                EXPECT_EQ(Cipher_drvGetEmptyStreamData(chan, &slot), 0);
                slot->kind = CIPHER_KIND_AUDIO;
                slot->data[0] = name;
                slot->data[1] = i;
                slot->dataLen = 2; // too short to be enciphered
                // A slot that does not come from the channel is refused, and the producer's own
                // one can still be handed over afterwards.
                CIPHER_STREAM_SLOT other;
                EXPECT_EQ(Cipher_drvPutFullStreamData(chan, &other), -1);
                EXPECT_EQ(Cipher_drvPutFullStreamData(chan, slot), 0);
                done++;
            }
        });
    };
    auto first = produce(1), second = produce(2);
    EXPECT_TRUE(waitUntil([] { return test::callsInEngine == 1; }));
    EXPECT_EQ(first.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    EXPECT_EQ(done, 0U);

    test::releaseEngine();
    first.get();
    second.get();
    // Indexed by the producer's name, 1 or 2; entry 0 is unused. The two may interleave freely,
    // but the numbers of each must rise without a gap.
    u8 next[3] = {};
    const std::vector<Bytes> received = receive(4 + 2 * each);
    for (u32 i = 4; i < received.size(); i++)
        EXPECT_EQ(received[i][1], next[received[i][0]]++);
}

TEST_F(CipherTest, AStopFreesWaitingProducersAndKeepsTheirFrames)
{
    run(makeKey(7));
    test::holdEngine();
    const Bytes unit = makeUnit({0x41}, 100);
    for (u32 i = 0; i < 4; i++)
        ASSERT_TRUE(put(CIPHER_KIND_VIDEO, unit));
    auto produce = [&] { return put(CIPHER_KIND_VIDEO, unit); };
    auto first = std::async(std::launch::async, produce);
    auto second = std::async(std::launch::async, produce);
    EXPECT_EQ(second.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    // The stop has to wake both producers while the engine is still held, otherwise the get()
    // calls below would never return.
    EXPECT_EQ(host.send(HOST_CMD_AES_STOP, chan), 0);
    EXPECT_FALSE(first.get());
    EXPECT_FALSE(second.get());
    EXPECT_FALSE(produce());
    EXPECT_EQ(Cipher_drvGetState(chan), 0);

    test::releaseEngine();
    receive(1); // the one that was under way
    EXPECT_EQ(host.send(HOST_CMD_AES_START, chan, start), 0);
    EXPECT_TRUE(produce());
    // The start begins the pool afresh: the three frames kept over the stop and the new one make
    // four.
    receive(4);
}

TEST_F(CipherTest, AFrameThatCannotBeEncipheredIsDropped)
{
    run(makeKey(7));
    // Only the next call of the engine fails, so the unit of 200 bytes is lost and the one of 300
    // arrives, less its start code.
    board::failNext("crypto_engine_enc_aes_ecb");
    for (u32 length : {200, 300})
        ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, length)));
    EXPECT_EQ(receive(1)[0].size(), 296U);
    EXPECT_EQ(test::logged("Cipher_drvEncryptBitsData error!!"), 1U);
    // An empty frame has a slot, too.
    for (u32 i = 0; i < 8; i++)
        ASSERT_TRUE(put(CIPHER_KIND_VIDEO, {}));
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 400)));
    EXPECT_EQ(receive(2)[1].size(), 396U);
}

TEST_F(CipherTest, TheDebugShellSavesWhatItDoes)
{
    run(makeKey(7));
    for (std::string command : {"rtp 1 0 1", "STREAM 1 0 1"})
        EXPECT_EQ(Cipher_drvProcProcess(command.data()), 0);
    // Refused are a channel out of range, a missing argument and an unknown name.
    for (std::string command : {"rtp 4 0 1", "rtp 1 0", "pictures 1 0 1"})
        EXPECT_EQ(Cipher_drvProcProcess(command.data()), -1);
    const Bytes unit = makeUnit({0x41}, 4 + 32);
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, unit));
    const Bytes received = receive(1)[0];
    auto saved = [](const std::string &name) {
        std::ifstream file(board::machinePath("/home/config/dspdata/venc_aes_" + name + "_1.rtp"));
        return Bytes(std::istreambuf_iterator<char>(file), {});
    };
    // The first two files hold the unit without start code, before and after enciphering; the
    // third is as long as all that went into the pool.
    EXPECT_EQ(saved("before_stream"), behind(4, unit));
    EXPECT_EQ(saved("after_stream"), received);
    EXPECT_EQ(saved("stream").size(), start.netPool.wIdx);
}

TEST_F(CipherTest, TellsTheHostWhatItDoesNotEncrypt)
{
    const CIPHER_CONFIG_INFO key = makeKey(7);
    // Passes the pointer on as it is, so that a command can also come without a record.
    auto answer = [&](u32 cmd, u32 channel, void *prm) {
        return SendCmdToDsp(cmd, channel, 0, prm);
    };
    EXPECT_EQ(host.send(HOST_CMD_AES_START, chan, start), -1); // without a key
    // The refused start has nevertheless given the record its pool.
    EXPECT_NE(start.netPool.vAddr, nullptr);
    EXPECT_EQ(host.send(HOST_CMD_AES_CONFIG, chan, makeKey(7, 20)), -1);
    EXPECT_EQ(host.send(HOST_CMD_AES_CONFIG, chan, CIPHER_CONFIG_INFO{2, 16, {}}), -1);
    // Neither the length of 20 nor mode 2 was accepted, so the channel still has no key.
    EXPECT_EQ(host.send(HOST_CMD_AES_START, chan, start), -1);
    EXPECT_EQ(Cipher_drvGetState(chan), 0);

    EXPECT_EQ(host.send(HOST_CMD_AES_CONFIG, 4, key), -1);
    EXPECT_EQ(answer(HOST_CMD_AES_CONFIG, chan, nullptr), -1);
    EXPECT_EQ(host.send(HOST_CMD_AES_CONFIG_2, chan, key), 0);
    EXPECT_EQ(answer(HOST_CMD_AES_START_2, chan, nullptr), -1);
    EXPECT_EQ(host.send(HOST_CMD_AES_START_2, 4, start), -1);
    // A record whose pool has length 0 cannot be started, even though the key is now set.
    CIPHER_START_PRM none = {};
    EXPECT_EQ(host.send(HOST_CMD_AES_START_2, chan, none), -1);
    EXPECT_EQ(Cipher_drvGetState(chan), 0);
    EXPECT_EQ(host.send(HOST_CMD_AES_START_2, chan, start), 0);
    EXPECT_EQ(host.send(HOST_CMD_AES_START_2, chan, start), 0); // runs already
    EXPECT_EQ(Cipher_drvGetState(chan), 1);
    EXPECT_EQ(host.send(HOST_CMD_AES_STOP_2, chan), 0);
    EXPECT_EQ(host.send(HOST_CMD_AES_STOP_2, 4), -1);
    EXPECT_EQ(host.send(0x800E0000, chan), 0);
    EXPECT_EQ(host.send(0x800E0007, chan), -1);
}

TEST_F(CipherTest, ChannelsOutliveASecondStartOfTheLibraryAndEndWithIt)
{
    run(makeKey(7));
    // A second start leaves the channel running with its key, so the frame below needs no new
    // run().
    EXPECT_EQ(Cipher_tskInit(), 0);
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 100)));
    receive(1);

    test::holdEngine();
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 100)));
    // The frame has to be in the engine before the library ends; only then does the test show that
    // the end waits for it.
    EXPECT_TRUE(waitUntil([] { return test::callsInEngine == 1; }));
    auto end = std::async(std::launch::async, [] { return Cipher_tskDeInit(); });
    EXPECT_EQ(end.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    test::releaseEngine();
    EXPECT_EQ(end.get(), 0);
    receive(2);
    EXPECT_EQ(Cipher_drvIsAvaliable(chan), 0U);
    EXPECT_FALSE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 100)));

    // After an end the channel has to be configured and started again before it takes frames.
    EXPECT_EQ(Cipher_tskInit(), 0);
    run(makeKey(8));
    ASSERT_TRUE(put(CIPHER_KIND_VIDEO, makeUnit({0x41}, 100)));
    receive(1);
}

TEST_F(CipherTest, RecordsWithoutAddressShareOnePool)
{
    static CIPHER_START_PRM records[4];
    // The first record sets the size of the shared pool. Equal or smaller ones get the same
    // address, while 2,000,000 does not fit and gets another.
    const u32 lengths[] = {1'000'000, 1'000'000, 500'000, 2'000'000};
    ASSERT_EQ(host.send(HOST_CMD_AES_CONFIG, chan, makeKey(7)), 0);
    for (u32 i = 0; i < std::size(records); i++) {
        records[i].netPool.TotalLen = lengths[i];
        ASSERT_EQ(host.send(HOST_CMD_AES_START, chan, records[i]), 0);
        EXPECT_EQ(records[i].netPool.vAddr == records[0].netPool.vAddr, i < 3) << i;
    }
    for (CIPHER_DEC_START_PRM prm : {CIPHER_DEC_START_PRM{}, CIPHER_DEC_START_PRM{}}) {
        // Being static, the pointer survives the first pass, so the second record is checked
        // against the ring that the first one got.
        static const u8 *ring;
        EXPECT_EQ(Cipher_drvConfigdecBuf(chan + 1, &prm), 0);
        EXPECT_TRUE(!ring || ring == prm.decRing.pVirtAddr);
        ring = prm.decRing.pVirtAddr;
    }
}

// Board 107 enciphers a stream that the host writes into a ring.
TEST_F(CipherTest, RingsOfTheHostKeepTheirLength)
{
    Bytes memory(3000, 1);
    CIPHER_DEC_START_PRM prm = {};
    prm.decRing.pVirtAddr = memory.data();
    prm.decRing.bufLen = 2000;
    EXPECT_EQ(Cipher_drvConfigdecBuf(chan, &prm), 0);
    // The channel refers to the ring inside the caller's record and not to a copy.
    EXPECT_EQ(Cipher_GetDecStruct(chan), &prm.decRing);
    EXPECT_EQ(prm.decRing.bufLen, 2000U);
    // The ring is cleared up to its given length, byte 1999, and the memory behind it stays
    // untouched.
    EXPECT_EQ(memory[1999], 0);
    EXPECT_EQ(memory[2000], 1);
    // The record named no length for the pool, so it gets 2 MiB and an address.
    EXPECT_EQ(prm.netPool.TotalLen, 0x200000U);
    EXPECT_NE(prm.netPool.vAddr, nullptr);
    EXPECT_EQ(Cipher_GetDecStruct(4), nullptr);
}

} // namespace
