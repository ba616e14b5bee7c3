// Talk-back, decode, re-pack and broadcast rings, with host and library side by side.
#include "system/rings.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "tests/support/test_host.h"

// Plays the host on one side of each ring by setting indexes and memory in the parameter block,
// and calls the library's read and write functions on the other. Talk-back moves pairs of frames
// of a fixed size. The byte rings hand out a span that points into the ring itself, so one read
// ends at the ring's end at the latest. Indexes and ring numbers out of range must end in -1.
TEST(TalkBack, ReadsTwoFramesAndSkipsABacklog)
{
    TALKBACK_POOL &pool = TestHost().para.talkBackPool;
    for (u32 i = 0; i < TALKBACK_FRAME_CNT; i++)
        memset(pool.in[i], i, TALKBACK_FRAME_SIZE);
    const struct {
        u32 writer;
        u32 reader;
        i32 result;
        u32 nextReader;
    } cases[] = {
        {2, 0, 0, 2},   {1, 0, -1, 0},     {40, 0, -1, 40}, {32, 0, 0, 2},       {1, 127, 0, 1},
        {5, 126, 0, 0}, {0, 127, -1, 127}, {128, 0, -1, 0}, {2, 1000, -1, 1000},
    };
    // Two waiting frames are needed: writer 1 with reader 0 fails, writer 1 with reader 127 gives
    // frames 127 and 0. With 32 waiting the read still works; with 40 it fails and moves the
    // reader up to the writer, which drops the backlog. Indexes past 127 are refused and stay as
    // they were.
    for (const auto &c : cases) {
        pool.HostWIdx = c.writer;
        pool.DspRIdx = c.reader;
        u8 frames[2][TALKBACK_FRAME_SIZE] = {};
        u32 size = 0;
        EXPECT_EQ(SystemPrm_readTalkBackPool(0, frames, &size), c.result) << c.writer;
        EXPECT_EQ(pool.DspRIdx, c.nextReader) << c.writer;
        EXPECT_EQ(size, c.result == 0 ? 320U : 0U) << c.writer;
        if (c.result == 0) {
            EXPECT_EQ(frames[0][159], c.reader);
            EXPECT_EQ(frames[1][0], (c.reader + 1) % 128);
        }
    }
}

TEST(TalkBack, WritesTwoFramesAcrossTheEnd)
{
    TALKBACK_POOL &pool = TestHost().para.talkBackPool;
    // The last slot: the first frame goes there, the second to slot 0, and the index ends at 1.
    pool.DspWIdx = 127;
    u8 frames[2][TALKBACK_FRAME_SIZE];
    memset(frames[0], 1, sizeof(frames[0]));
    memset(frames[1], 2, sizeof(frames[1]));
    EXPECT_EQ(SystemPrm_writeTalkBackPool(0, frames, sizeof(frames)), 0);
    EXPECT_EQ(pool.out[127][0], 1);
    EXPECT_EQ(pool.out[0][159], 2);
    EXPECT_EQ(pool.DspWIdx, 1U);
    pool.DspWIdx = 128;
    EXPECT_EQ(SystemPrm_writeTalkBackPool(0, frames, sizeof(frames)), -1);
}

TEST(DecodeRing, HandsOutWhatIsWorthAPass)
{
    TestHost host;
    SHARE_RING_INFO *rings;
    ASSERT_EQ(SystemPrm_getDecShareBuf(&rings), 0);
    SHARE_RING_INFO &ring = rings[3];
    std::vector<u8> memory(1000);
    std::vector<u8> data(1000);
    std::iota(data.begin(), data.end(), 0);
    EXPECT_EQ(SystemPrm_writeDecSharedPool(3, data.data(), 10), -1) << "no ring";
    ring.pVirtAddr = memory.data();
    ring.bufLen = memory.size();
    u8 *span = nullptr;
    // Not 0, so that the check after the failed read shows that the library cleared it.
    u32 size = 1;

    // A read needs at least 336 bytes, so 335 stay in the ring until one more arrives.
    EXPECT_EQ(SystemPrm_writeDecSharedPool(3, data.data(), 335), 0);
    EXPECT_EQ(SystemPrm_readDecSharedPool(3, &span, &size), -1);
    EXPECT_EQ(size, 0U);
    EXPECT_EQ(SystemPrm_writeDecSharedPool(3, data.data(), 1), 0);
    EXPECT_EQ(SystemPrm_readDecSharedPool(3, &span, &size), 0);
    EXPECT_EQ(size, 336U);
    EXPECT_EQ(span, memory.data());

    // The writer goes from 336 across the end to 335. The next read gets 1000 - 336 = 664 bytes,
    // and the 335 at the start are one too few for another.
    EXPECT_EQ(SystemPrm_writeDecSharedPool(3, data.data(), 999), 0);
    EXPECT_EQ(SystemPrm_readDecSharedPool(3, &span, &size), 0);
    EXPECT_EQ(size, 664U) << "up to the end";
    EXPECT_EQ(memcmp(span, data.data(), size), 0);
    EXPECT_EQ(SystemPrm_readDecSharedPool(3, &span, &size), -1) << "335 are left";
    EXPECT_EQ(memcmp(memory.data(), data.data() + 664, 335), 0);

    // 999 bytes passed above; a full 1000 would bring the writer back to where it started.
    EXPECT_EQ(SystemPrm_writeDecSharedPool(3, data.data(), 1000), -1);
    EXPECT_EQ(SystemPrm_writeDecSharedPool(4, data.data(), 10), -1);
    EXPECT_EQ(SystemPrm_readDecSharedPool(4, &span, &size), -1);
    EXPECT_EQ(SystemPrm_readDecSharedPool(3, &span, nullptr), -1);
}

TEST(BroadcastRing, HandsOutAtMostFourKilobytes)
{
    TestHost host;
    SHARE_RING_INFO *rings;
    ASSERT_EQ(SystemPrm_getBroadcastShareBuf(&rings), 0);
    std::vector<u8> memory(16000);
    rings[0].pVirtAddr = memory.data();
    rings[0].bufLen = memory.size();
    ASSERT_EQ(SystemPrm_writeBroadcastSharedPool(0, std::vector<u8>(10000).data(), 10000), 0);
    u8 *span;
    u32 size;
    // 10000 bytes make two portions of 4096 and a rest of 1808.
    for (u32 expected : {4096U, 4096U, 1808U}) {
        EXPECT_EQ(SystemPrm_readBroadcastSharedPool(0, &span, &size), 0);
        EXPECT_EQ(size, expected);
    }
    EXPECT_EQ(SystemPrm_readBroadcastSharedPool(0, &span, &size), -1);
    EXPECT_EQ(size, 0U);
}

TEST(Rings, RefuseIndexesFromOutside)
{
    DSP_INIT_PARA &para = TestHost().para;
    std::vector<u8> memory(1000);
    std::vector<u8> data(400, 7);
    NET_POOL_WRITE request = {data.data(), 400, 1};
    u8 *span;
    u32 size;
    for (SHARE_RING_INFO *ring :
         {&para.decShareBuf[0], &para.ipcShareBuf[0], &para.broadcastShareBuf[0]}) {
        *ring = {};
        ring->pVirtAddr = memory.data();
        ring->bufLen = 1000;
        // The first index past the end.
        ring->wIdx = 1000;
    }
    EXPECT_EQ(SystemPrm_writeDecSharedPool(0, data.data(), 400), -1);
    EXPECT_EQ(SystemPrm_writeToIpcPool(0, 0, &request), -1);
    EXPECT_EQ(SystemPrm_writeBroadcastSharedPool(0, data.data(), 400), -1);
    EXPECT_EQ(SystemPrm_readDecSharedPool(0, &span, &size), -1);
    EXPECT_EQ(SystemPrm_readBroadcastSharedPool(0, &span, &size), -1);
    // The data are sevens and the memory zeros, so a single stray byte would show.
    EXPECT_EQ(memory, std::vector<u8>(1000));

    // 300 bytes go to 700 and up, the other 100 to the start. Bytes 99 and 700 are then 7, and
    // their neighbours 100 and 699 still 0, which adds up to 14.
    para.ipcShareBuf[0].wIdx = 700;
    EXPECT_EQ(SystemPrm_writeToIpcPool(0, 0, &request), 0);
    EXPECT_EQ(para.ipcShareBuf[0].wIdx, 100U);
    EXPECT_EQ(memory[99] + memory[100] + memory[699] + memory[700], 14);
}
