// Start of the SoC's media interface: its memory pools and its units on each board.
#include "board/device/control.h"
#include "entry/soc_start.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "platform/clock.h"
#include "soc/memory.h"
#include "system/resource.h"
#include "tests/support/test_host.h"

namespace {

/** The pools that the media interface was told, with the empty ones up to the last. */
std::vector<SOC_POOL> startAndReadPools(u32 boardType, u8 memoryChips = 1)
{
    board::chooseBoard(boardType);
    board::hardware().memoryChips = memoryChips;
    TestHost host;
    EXPECT_EQ(Sys_tskCreate(boardType), 0);
    std::vector<SOC_POOL> pools(SOC_POOL_COUNT);
    std::vector<u8> plan = board::calls("hd_common_mem_init").back().argument;
    EXPECT_EQ(plan.size(), SOC_POOL_COUNT * sizeof(SOC_POOL));
    memcpy(pools.data(), plan.data(), plan.size());
    while (!pools.empty() && pools.back().blockCount == 0)
        pools.pop_back();
    return pools;
}

struct Pool {
    u32 ddr;
    u32 blockSize;
    u32 blockCount;
    u32 type = 1;
};

void expectPools(u32 boardType, u8 memoryChips, const std::vector<Pool> &expected)
{
    std::vector<SOC_POOL> pools = startAndReadPools(boardType, memoryChips);
    ASSERT_EQ(pools.size(), expected.size()) << "board " << boardType;
    for (size_t i = 0; i < pools.size(); i++) {
        EXPECT_EQ(pools[i].ddr, expected[i].ddr) << "board " << boardType << ", pool " << i;
        EXPECT_EQ(pools[i].type, expected[i].type) << "board " << boardType << ", pool " << i;
        EXPECT_EQ(pools[i].blockSize, expected[i].blockSize) << boardType << ", pool " << i;
        EXPECT_EQ(pools[i].blockCount, expected[i].blockCount) << boardType << ", pool " << i;
    }
}

constexpr u32 captured = 2463136;
constexpr u32 fullHd = 3133952;
constexpr u32 hd = 1382912;
constexpr u32 face = 498176;  // 768 x 432
constexpr u32 panel = 934400; // 1024 x 600
constexpr u32 small = 152576; // 352 x 288
constexpr Pool empty = {0, 0, 0, 0};

} // namespace

TEST(SocStart, PlansPoolsForEachBoard)
{
    std::vector<SOC_POOL> pools = startAndReadPools(40);
    u32 total = 0;
    for (const SOC_POOL &pool : pools)
        total += pool.blockSize * pool.blockCount;
    EXPECT_EQ(pools.size(), 8U);
    EXPECT_EQ(total, 90986112U);

    expectPools(40, 2,
                {{0, captured, 2},
                 {0, captured, 2},
                 {1, fullHd, 18},
                 {0, hd, 10},
                 {1, face, 5},
                 {0, face, 5},
                 {1, 4178432, 6},
                 {1, 4194304, 2, 100},
                 {1, panel, 6},
                 {0, small, 2},
                 {1, small, 2}});
    expectPools(108, 1,
                {{0, captured, 2},
                 {0, captured, 2},
                 {0, fullHd, 18},
                 {0, hd, 26},
                 {0, face, 5},
                 {0, face, 5},
                 {0, 6000512, 4},
                 {0, panel, 6},
                 {0, small, 2}});
    expectPools(130, 1,
                {{0, captured, 2},
                 {0, captured, 2},
                 {0, fullHd, 18},
                 {0, hd, 26},
                 {1, 4896512, 2},
                 {0, face, 5},
                 {0, face, 5},
                 {0, panel, 6},
                 {0, small, 2}});
    expectPools(103, 1,
                {{0, captured, 2},
                 {0, captured, 2},
                 {0, fullHd, 18},
                 {0, hd, 4},
                 {0, face, 5},
                 {0, face, 5},
                 {0, panel, 6},
                 {0, small, 2}});
    expectPools(124, 1,
                {{0, captured, 2},
                 {0, fullHd, 5},
                 {0, 196352, 10},
                 {0, hd, 2},
                 {0, face, 2},
                 {0, face, 2}});
    expectPools(127, 1, {empty, {0, panel, 6}, {0, small, 2}});
    expectPools(132, 2, {});
}

TEST(SocStart, LeavesUnitsTheIdsThatTheyHave)
{
    TestHost host;
    RESOURCE_PRM early = {}, first = {}, second = {};
    EXPECT_EQ(resourceGet(RESOURCE_ENCODER_PATH, &early), 0) << "a host's early command";
    EXPECT_EQ(Sys_tskCreate(108), 0);
    EXPECT_EQ(resourceGet(RESOURCE_ENCODER_PATH, &first), 0);
    Sys_tskCreate(108);
    EXPECT_EQ(resourceGet(RESOURCE_ENCODER_PATH, &second), 0);
    EXPECT_EQ((std::set{early.val1, first.val1, second.val1}).size(), 3U);
}

TEST(SocStart, StopsAtTheFirstFailure)
{
    TestHost host;
    EXPECT_EQ(SysHal_drvGettime(), 0U);
    board::failNext("hd_common_init");
    EXPECT_EQ(Sys_tskCreate(108), -1);
    EXPECT_EQ(SysHal_drvGettime(), 0U);
    EXPECT_EQ(board::callCount("hd_common_mem_init"), 0U);

    board::failNext("hd_videoenc_init");
    EXPECT_EQ(Sys_tskCreate(108), -1);
    EXPECT_NE(SysHal_drvGettime(), 0U);
    EXPECT_EQ(board::callCount("hd_videoout_init"), 0U);

    board::failNext("hd_common_mem_init");
    EXPECT_EQ(Sys_tskCreate(108), -1);
    EXPECT_EQ(Sys_tskCreate(108), 0);
}
