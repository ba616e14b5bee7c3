// Network and record pools, read by a host that knows nothing but the offsets of the block.
#include "board/device/control.h"
#include "system/stream_pools.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// Lets two threads write through the library while the test reads the ring as a host would, by
// byte offsets into the parameter block. Each packet names its writer, sequence and length and is
// filled with bytes derived from them, so a lost, mixed or shifted packet shows. exchange() does
// this for network and record pools alike. The other tests set the pool fields directly and check
// limits, counters, key frames and a host that is slow in its event handler.
constexpr u32 packetCount = 3000; // of each writer

struct Head {
    u32 writer;
    u32 sequence;
    u32 length;
};

// The sum is cut to 8 bits and changes with writer, packet and position: byte 12 of writer 1's
// packet 2 is 101 + 14 + 12 = 127.
u8 filler(const Head &head, u32 i)
{
    return head.writer * 101 + head.sequence * 7 + i;
}

std::vector<u8> makePacket(u32 writer, u32 sequence)
{
    // The remainder is taken before the addition, so lengths run from 12, the bare head, to 711.
    // Packet 20 has 12 + 740 % 700 = 52 bytes.
    Head head = {writer, sequence, u32(sizeof(Head)) + sequence * 37 % 700};
    std::vector<u8> packet(head.length);
    memcpy(packet.data(), &head, sizeof(head));
    for (u32 i = sizeof(head); i < head.length; i++)
        packet[i] = filler(head, i);
    return packet;
}

struct HostRing {
    std::vector<u8> bytes;

    u8 at(u32 index) const { return bytes[index % bytes.size()]; }

    Head headAt(u32 index) const
    {
        Head head;
        // Copied byte by byte, because a head may run across the ring's end.
        for (u32 i = 0; i < sizeof(head); i++)
            reinterpret_cast<u8 *>(&head)[i] = at(index + i);
        return head;
    }

    /** The packet that begins there, or one of length 0 when its bytes are wrong. */
    Head packetAt(u32 index) const
    {
        Head head = headAt(index);
        // The bound of 1000 stops the loop at once when the head is garbage; real packets stay
        // below it.
        for (u32 i = sizeof(head); i < head.length; i++)
            if (head.length > 1000 || at(index + i) != filler(head, i))
                return {};
        return head;
    }
};

// With named fields, a change of the block's layout would go unnoticed here.
u32 &wordOf(DSP_INIT_PARA &para, u32 offset)
{
    return *reinterpret_cast<u32 *>(reinterpret_cast<u8 *>(&para) + offset);
}

/** Two threads write, this one reads; nobody is overrun, so that every packet has to arrive. */
void exchange(const HostRing &ring, u32 usable, u32 &writeIndex, u32 *readIndex,
              const std::function<i32(const std::vector<u8> &, u32 sequence)> &write)
{
    std::atomic<u32> consumed[2] = {};
    std::atomic<bool> isOver = false;
    auto produce = [&](u32 writer) {
        u32 written = 0;
        for (u32 i = 0; i < packetCount && !isOver; i++) {
            std::vector<u8> packet = makePacket(writer, i);
            written += packet.size();
            // written already includes the packet to come. Each writer keeps to half of the usable
            // bytes: of 16381 that is 8190, together 16380, so the ring never fills up and equal
            // indexes mean empty. isOver ends the wait after a failure, when nobody reads any
            // more.
            while (written - consumed[writer] > usable / 2 && !isOver)
                std::this_thread::yield();
            EXPECT_EQ(write(packet, i), 0);
        }
    };
    std::thread writers[] = {std::thread(produce, 0), std::thread(produce, 1)};

    u32 expected[2] = {};
    u32 at = 0;
    while (expected[0] + expected[1] < 2 * packetCount && !isOver) {
        // The library moves this index in the writer threads meanwhile, hence the atomic access.
        // What lies before it has to be whole packets.
        if (at == std::atomic_ref(writeIndex).load()) {
            std::this_thread::yield();
            continue;
        }
        Head head = ring.packetAt(at);
        // Order holds for each writer, not between the two. The writer is checked first because it
        // indexes expected.
        if (head.length == 0 || head.writer > 1 || head.sequence != expected[head.writer]) {
            ADD_FAILURE() << "no whole packet at " << at;
            isOver = true;
            break;
        }
        expected[head.writer]++;
        at = (at + head.length) % ring.bytes.size();
        if (readIndex) {
            // onKeyFrame reads the frame from the ring, so its space is released only after the
            // event.
            if (head.sequence % 10 == 0)
                TestHost::waitFor(STREAM_ELEMENT_REC_IFRAME_INFO);
            std::atomic_ref(*readIndex).store(at);
        }
        // Has to follow the store of the read index: a writer let go earlier could find too little
        // room, and its packet would be dropped.
        consumed[head.writer] += head.length;
    }
    for (std::thread &writer : writers)
        writer.join();
}

REC_POOL_WRITE videoFrame(const void *data, u32 length, bool isKey = false)
{
    REC_POOL_WRITE frame = {};
    frame.data = data;
    frame.length = length;
    frame.isVideo = 1;
    frame.frameType = isKey ? REC_FRAME_KEY : 0;
    frame.frameLength = length << 1 | 1;
    return frame;
}

HostRing hostRing;

/** The frame of a key-frame event lies in the ring already. Commands are served meanwhile. */
void onKeyFrame(HostEvent &event)
{
    ASSERT_EQ(event.info.type, STREAM_ELEMENT_REC_IFRAME_INFO);
    EXPECT_EQ(event.info.channel, 1U);
    EXPECT_EQ(event.info.stream, SUB_STREAM_CHN);
    auto entry = event.as<REC_IF_INFO>();
    Head head = hostRing.packetAt(entry.uiAddr);
    EXPECT_EQ(head.length, entry.length);
    EXPECT_EQ(head.sequence, entry.time);
    EXPECT_EQ(TestHost::send(0x800B0001), 255);
}

} // namespace

TEST(NetPool, GivesEveryByteOfTwoWriters)
{
    DSP_INIT_PARA &para = TestHost().para;
    // A stream takes 320 bytes, four channels of 80 each.
    constexpr u32 pool = 381780 + 320 * 2 + 80 * 1; // third stream of channel 1
    hostRing.bytes.resize(16381);
    wordOf(para, pool) = reinterpret_cast<u32>(hostRing.bytes.data());
    wordOf(para, pool + 20) = hostRing.bytes.size();
    // No read index is passed, so the pacing in exchange alone prevents an overrun.
    exchange(hostRing, hostRing.bytes.size(), wordOf(para, pool + 8), nullptr,
             [](const std::vector<u8> &packet, u32 sequence) {
                 NET_POOL_WRITE request = {packet.data(), u32(packet.size()), sequence % 10 == 0};
                 return SystemPrm_writeToNetPool(1, 2, &request);
             });
    EXPECT_EQ(wordOf(para, pool + 24), 2 * packetCount / 10) << "key frames";
}

TEST(NetPool, RefusesWhatDoesNotFit)
{
    DSP_INIT_PARA &para = TestHost().para;
    NET_POOL_INFO &pool = para.netPool[0][0];
    std::vector<u8> ring(100);
    std::vector<u8> data(100, 7);
    NET_POOL_WRITE request = {data.data(), 100, 1};
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, &request), -1) << "no ring";
    pool.vAddr = ring.data();
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, &request), -1) << "no length";
    pool.TotalLen = 100;
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, &request), -1) << "as long as the ring";
    // The two attempts without a complete ring end before the count, so this is the third.
    EXPECT_EQ(pool.FrmCnt, 1U) << "counted all the same";
    EXPECT_EQ(ring, std::vector<u8>(100));

    request = {data.data(), 50, 0};
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, &request), 0);
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, &request), 0);
    EXPECT_EQ(pool.wIdx, 0U);
    EXPECT_EQ(ring, data);

    // Channel 4 is below this count, so a check against the count alone would let it through.
    para.encChnCnt = 9; // a host's mistake: the tables have four entries
    EXPECT_EQ(SystemPrm_writeToNetPool(4, 0, &request), -1);
    EXPECT_EQ(SystemPrm_writeToNetPool(0, 0, nullptr), -1);
}

TEST(NetPool, RunningCountJumpsBeforeItsEnd)
{
    DSP_INIT_PARA &para = TestHost().para;
    std::vector<u8> ring(4096);
    struct {
        u32 length, last, next; // the last count before it jumps, and the next one
    } cases[] = {{4096, 0xFF001000, 0x100A},
                 {8 << 20, 0xFF800000, 0x80000A},
                 {16 << 20, 0xFF000000, 0x100000A}};
    // The count starts again at one ring length, not at 0: after 0xFF001000, ten bytes more give
    // 0x1000 + 10 = 0x100A. Each last value is a multiple of its ring's length, so the count still
    // agrees with the position in the ring after the jump.
    for (const auto &[length, last, next] : cases) {
        NET_POOL_INFO pool = {};
        pool.vAddr = ring.data(); // of which only the start is written
        pool.TotalLen = length;
        const NET_POOL_WRITE request = {&para, 10, 0};
        const auto countNext = [&] {
            EXPECT_EQ(SystemPrm_writeToCryptNetPool(0, 0, &pool, &request), 0);
            return pool.totalWLen;
        };
        EXPECT_EQ(countNext(), 10U);
        pool.totalWLen = last - 10;
        EXPECT_EQ(countNext(), last);
        EXPECT_EQ(countNext(), next);
    }
}

class RecPool : public testing::TestWithParam<u32> {};
INSTANTIATE_TEST_SUITE_P(Board, RecPool, testing::Values(108, 123));

TEST_P(RecPool, GivesEveryByteAndKeyFrameOfTwoWriters)
{
    TestHost host(GetParam(), onKeyFrame);
    DSP_INIT_PARA &para = host.para;
    para.encChnCnt = 2;
    para.subPackFlag = STREAM_PACK_PS;
    // A stream takes 22736 bytes, four channels of 5684. Three such steps end at 381780, where the
    // network pools begin.
    constexpr u32 pool = 313572 + 22736 * 1 + 5684 * 1; // sub stream of channel 1
    hostRing.bytes.resize(20011);
    wordOf(para, pool) = reinterpret_cast<u32>(hostRing.bytes.data());
    wordOf(para, pool + 16) = hostRing.bytes.size();
    // 4097 bytes are left out because the pool keeps them free and would drop a packet that
    // reaches into them.
    exchange(hostRing, hostRing.bytes.size() - 4097, wordOf(para, pool + 8),
             &wordOf(para, pool + 12), [](const std::vector<u8> &packet, u32 sequence) {
                 REC_POOL_WRITE frame =
                     videoFrame(packet.data(), packet.size(), sequence % 10 == 0);
                 frame.time = sequence;
                 return SystemPrm_writeRecPool(1, 1, &frame);
             });
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_REC_IFRAME_INFO).empty()) << "one for each";
    // 600 key frames go three times round an index of 200, back to entry 0.
    EXPECT_EQ(wordOf(para, pool + 5624), 2 * packetCount / 10 % 200) << "next entry of the index";
    EXPECT_EQ(wordOf(para, pool + 5652), 2 * packetCount) << "counted frames";
}

TEST(RecordPool, DropsWhatWouldLeaveTooLittleRoom)
{
    DSP_INIT_PARA &para = TestHost().para;
    std::vector<u8> ring(10000);
    REC_POOL_INFO &pool = para.recPool[0][0];
    pool.vAddr = ring.data();
    pool.TotalLen = ring.size();
    std::vector<u8> data(4000, 7);
    REC_POOL_WRITE frame = videoFrame(data.data(), 1000);
    // Eight writes answer 0 but five are stored: a sixth would leave 4000 bytes, fewer than the
    // 4097 that must stay free.
    for (u32 i = 0; i < 8; i++)
        EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &frame), 0);
    EXPECT_EQ(pool.wOffset, 5000U);
    frame.length = 903; // up to 4,096 free bytes and the one that always stays free
    EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &frame), 0);
    EXPECT_EQ(pool.wOffset, 5903U);
    frame.length = 1;
    SystemPrm_writeRecPool(0, 0, &frame);
    // Added to 5903 in 32 bits this comes to 1807, which would seem to fit.
    frame.length = 0xFFFFF000;
    SystemPrm_writeRecPool(0, 0, &frame);
    EXPECT_EQ(pool.wOffset, 5903U);

    // Hosts that read by the key-frame index leave this for the ring's last byte.
    pool.rOffset = 0xFFFFFFFF;
    pool.wOffset = 0;
    frame.length = 1000;
    SystemPrm_writeRecPool(0, 0, &frame);
    EXPECT_EQ(pool.wOffset, 1000U);
    // Writer and reader both stand on the last byte now, and 9999 + 4000 wraps to 3999.
    pool.wOffset = 9999;
    frame.length = 4000;
    SystemPrm_writeRecPool(0, 0, &frame);
    EXPECT_EQ(pool.wOffset, 3999U) << "the ring was empty";
}

TEST(RecordPool, StoresOnlyWhatTheStreamIsPackedFor)
{
    DSP_INIT_PARA &para = TestHost().para;
    std::vector<u8> ring(10000);
    REC_POOL_INFO &pool = para.recPool[0][0];
    REC_POOL_WRITE video = videoFrame(ring.data(), 100);
    REC_POOL_WRITE audio = video;
    audio.isVideo = 0;
    EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &video), -1) << "no ring";
    pool.vAddr = ring.data();
    pool.TotalLen = ring.size();

    // With RTP packing nothing is stored, yet the result is 0.
    para.mainPackFlag = STREAM_PACK_RTP;
    EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &video), 0);
    EXPECT_EQ(pool.wOffset, 0U);
    para.mainPackFlag = STREAM_PACK_MP4;
    pool.StreamType = 0x1001;
    EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &audio), 0);
    EXPECT_EQ(pool.wOffset, 0U);
    EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &video), 0);
    EXPECT_EQ(pool.wOffset, 100U);
}

TEST(RecordPool, KeyFrameReaderReleasesUpToThePreviousKeyFrame)
{
    DSP_INIT_PARA &para = TestHost().para;
    std::vector<u8> ring(20000);
    REC_POOL_INFO &pool = para.recPool[0][0];
    pool.vAddr = ring.data();
    pool.TotalLen = ring.size();
    auto writeKeyFrame = [&] {
        REC_POOL_WRITE frame = videoFrame(ring.data(), 500, true);
        EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &frame), 0);
    };
    // Runs one pass of the reader in a thread of its own. A signal sent before the reader waits is
    // lost, so it is repeated until the pass is over.
    auto step = [] {
        std::atomic<bool> isDone = false;
        std::thread reader([&] {
            EXPECT_EQ(SystemPrm_readRecSharedPool(), 0);
            isDone = true;
        });
        while (!isDone) {
            pthread_cond_signal(&g_ReadRecPool_conder);
            std::this_thread::yield();
        }
        reader.join();
    };
    writeKeyFrame();
    step();
    EXPECT_EQ(pool.rOffset, 0U);
    writeKeyFrame();
    writeKeyFrame();
    step();
    // The key frames start at 0, 500 and 1000. The one before the newest begins at 500, and the
    // reader is put on the byte before it.
    EXPECT_EQ(pool.rOffset, 499U);
    // A frame that begins at 0 has its preceding byte at the far end, so the release must wrap to
    // 20000 - 1.
    pool.ifInfo.ifInfo[3].uiAddr = 0;
    pool.ifInfo.wIdx = 4;
    step();
    EXPECT_EQ(pool.rOffset, 19999U) << "the byte before the ring's first";
}

TEST(RecordPool, NoWriterWaitsForAHostThatLingersInAnEvent)
{
    constexpr u32 frames = 100;
    static std::atomic<bool> isLingering = true;
    static std::atomic<u32> events;
    DSP_INIT_PARA &para = TestHost([](HostEvent &) {
                              events++;
                              isLingering.wait(true);
                          }).para;
    std::vector<u8> ring(20000);
    para.recPool[0][0].vAddr = ring.data();
    para.recPool[0][0].TotalLen = ring.size();
    REC_POOL_WRITE frame = videoFrame(ring.data(), 100, true);
    // 100 frames of 100 bytes take half of the ring, so none is dropped for lack of room.
    for (u32 i = 0; i < frames; i++)
        EXPECT_EQ(SystemPrm_writeRecPool(0, 0, &frame), 0);
    EXPECT_EQ(para.recPool[0][0].ifInfo.wIdx, frames);
    EXPECT_LE(events, 1U) << "one after the other";
    // The value has to change before the wake-up, since a waiter that still sees true goes on
    // waiting.
    isLingering = false;
    isLingering.notify_all();
    // At least 64 of the 100 events must have been kept for the host while it lingered.
    EXPECT_TRUE(waitUntil([] { return events >= 64; }));
}
