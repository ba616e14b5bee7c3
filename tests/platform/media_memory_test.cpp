// Media memory through the whole road: pools, mappings, named allocations and the leak lists.
#include "board/device/control.h"
#include "board/memory/control.h"
#include "platform/media_memory.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstring>
#include <fstream>
#include <mutex>
#include <sstream>
#include <thread>
#include <vector>

#include "platform/log.h"
#include "platform/media_list.h"
#include "soc/graphics.h"
#include "soc/memory.h"
#include "system/callback.h"
#include "tests/support/wait.h"

namespace {

HAL_BLK_MEM_PRM request(u32 blkSize, u32 mapSize)
{
    return {HAL_POOL_COMMON, HAL_DDR_FIRST, blkSize, mapSize, 4, {}};
}

std::string textOf(const std::string &devicePath)
{
    std::ostringstream text;
    text << std::ifstream(board::machinePath(devicePath)).rdbuf();
    return text.str();
}

} // namespace

TEST(MediaMemory, AllSidesSeeTheSameBytes)
{
    HAL_BLK_MEM_PRM prm = request(8192, 8192);
    HAL_BLK_MEM_INFO block = {};
    ASSERT_EQ(HAL_blkMemAlloc("test", &prm, &block), 0);
    EXPECT_EQ(block.modId, 4U);
    memcpy(block.virAddr, "seen by the engine", 18);

    // The engine works by physical address; the copy lies in the middle of the block.
    SOC_GFX_IMAGE source = {{32, 1}, SOC_FORMAT_GREY, {block.phyAddr}, {32}};
    SOC_GFX_IMAGE destination = {{32, 1}, SOC_FORMAT_GREY, {block.phyAddr + 5000}, {32}};
    SOC_GFX_COPY copy = {source, destination, {0, 0, 32, 1}, 0, 0, 0, 255};
    ASSERT_EQ(hd_gfx_copy(&copy), 0);
    void *window = HAL_memMmap(0, block.phyAddr + 5000, 32);
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(memcmp(window, "seen by the engine", 18), 0);
    EXPECT_EQ(HAL_memUmap(window, 32), 0);

    EXPECT_EQ(HAL_blkMemFree(&block), 0);
    EXPECT_EQ(board::memoryUse(), board::MemoryUse());
}

TEST(MediaMemory, PoolRunsDryAndServesAgain)
{
    SOC_POOL plan[SOC_POOL_COUNT] = {};
    plan[0] = {0, 1, 10000, 2, {}};
    ASSERT_EQ(hd_common_mem_init(plan), 0);
    HAL_BLK_MEM_PRM prm = request(10000, 0);
    std::array<HAL_BLK_MEM_INFO, 3> blocks = {};
    EXPECT_EQ(HAL_blkMemAlloc("first", &prm, &blocks[0]), 0);
    EXPECT_EQ(HAL_blkMemAlloc("second", &prm, &blocks[1]), 0);
    EXPECT_EQ(HAL_blkMemAlloc("third", &prm, &blocks[2]), -1);
    EXPECT_EQ(blocks[2].blk, 0U);
    EXPECT_EQ(blocks[0].virAddr, nullptr);
    EXPECT_EQ(HAL_blkMemFree(&blocks[0]), 0);
    EXPECT_EQ(HAL_blkMemAlloc("third", &prm, &blocks[2]), 0);
}

TEST(MediaMemory, RequestsNameTheSocsPoolsAndBadOnesStayHere)
{
    EXPECT_EQ(HAL_memAllocFd("test", HAL_DDR_FIRST, HAL_POOL_COMMON, 4095), -1);
    EXPECT_EQ(HAL_memAllocFd("test", HAL_DDR_FIRST, 102, 4096), -1);
    EXPECT_EQ(HAL_memAllocFd("test", 202, HAL_POOL_COMMON, 4096), -1);
    EXPECT_EQ(board::callCount("hd_common_mem_get_block"), 0U);

    EXPECT_EQ(HAL_memAllocFd("test", HAL_DDR_FIRST, HAL_POOL_SECOND, 4096), -1) << "not planned";
    EXPECT_GT(HAL_memAllocFd("test", HAL_DDR_SECOND, HAL_POOL_COMMON, 4096), 0);
    std::vector<board::Call> calls = board::calls("hd_common_mem_get_block");
    ASSERT_EQ(calls.size(), 2U);
    EXPECT_EQ(calls[0].word(0), 26U);
    EXPECT_EQ(calls[1].word(0), 1U);
    EXPECT_EQ(calls[1].word(4), 4096U);
    EXPECT_EQ(calls[1].word(8), 1U);
}

TEST(MediaMemory, FailuresGiveTheBlockBack)
{
    HAL_BLK_MEM_PRM prm = request(8192, 8192);
    HAL_BLK_MEM_INFO block = {};
    for (const char *call :
         {"hd_common_mem_get_block", "hd_common_mem_blk2pa", "hd_common_mem_mmap"}) {
        board::failNext(call);
        EXPECT_EQ(HAL_blkMemAlloc("test", &prm, &block), -1) << call;
        EXPECT_EQ(board::memoryUse(), board::MemoryUse()) << call;
        EXPECT_EQ(HAL_getMemBlkListHead(), nullptr) << call;
    }
    ASSERT_EQ(HAL_blkMemAlloc("test", &prm, &block), 0);
    board::failNext("hd_common_mem_munmap");
    EXPECT_EQ(HAL_blkMemFree(&block), -1);
    EXPECT_EQ(HAL_blkMemFree(&block), 0) << "a mapped block is kept";
}

TEST(MediaMemory, TheConsoleShowsWhoTakesABlockOnlyWhenAsked)
{
    auto hasTrace = [](u32 logLevel, i32 expectedResult) {
        glogLevel = logLevel;
        HAL_BLK_MEM_PRM prm = request(8192, 8192);
        HAL_BLK_MEM_INFO block = {};
        testing::internal::CaptureStdout();
        EXPECT_EQ(HAL_blkMemAlloc("test", &prm, &block), expectedResult);
        return testing::internal::GetCapturedStdout().find("StackTrace") != std::string::npos;
    };
    EXPECT_TRUE(hasTrace(LOG_LEVEL_INFO, 0));
    EXPECT_FALSE(hasTrace(LOG_LEVEL_WARN, 0));
    for (const char *call :
         {"hd_common_mem_get_block", "hd_common_mem_blk2pa", "hd_common_mem_mmap"}) {
        board::failNext(call);
        EXPECT_TRUE(hasTrace(LOG_LEVEL_WARN, -1)) << call;
    }
}

TEST(MediaMemory, NamedAllocationsAreTriedThreeTimes)
{
    u32 phyAddr = 0;
    void *virAddr = nullptr;
    board::failNext("hd_common_mem_alloc", 2);
    ASSERT_EQ(HAL_memAlloc("test", &phyAddr, &virAddr, 100, 1), 0);
    EXPECT_EQ(board::callCount("hd_common_mem_alloc"), 3U);
    EXPECT_EQ(HAL_getMemListHead(), nullptr) << "not recorded without the marker file";
    EXPECT_EQ(HAL_memFree(phyAddr, virAddr), 0);
    EXPECT_EQ(HAL_memFree(phyAddr, virAddr), -1);

    board::failNext("hd_common_mem_alloc", 4);
    EXPECT_EQ(HAL_memAlloc("test", &phyAddr, &virAddr, 100, 1), -1);
    EXPECT_EQ(board::callCount("hd_common_mem_alloc"), 6U);
}

TEST(MediaMemory, TheHostLearnsOfCacheFailures)
{
    static std::atomic<u32> event;
    static std::mutex lock; // which a command of the host needs, too
    g_pDataCallBackFunc = [](DSP_CB_INFO *info, void *, u32) {
        std::lock_guard guard(lock);
        event = info->type;
    };
    u8 bytes[64];
    EXPECT_EQ(HAL_memFlushCache(bytes, sizeof(bytes)), 0);
    EXPECT_EQ(HAL_memFlushCache(bytes, 0), -1);
    EXPECT_EQ(event, 0U);
    board::failNext("hd_common_mem_flush_cache");
    {
        std::lock_guard guard(lock);
        EXPECT_EQ(HAL_memFlushCache(bytes, sizeof(bytes)), -1);
    }
    EXPECT_TRUE(waitUntil([] { return event == STREAM_ELEMENT_SYS_ERROR; }));
}

TEST(MediaList, KeepsOrderAndLinksWhenNodesGo)
{
    for (u32 key : {10, 20, 30})
        ASSERT_EQ(HAL_memGetListAdd(key, 1, "a name of 20 letters"), 0);
    EXPECT_STREQ(HAL_getMemBlkListHead()->name, "a name of 20 le");
    ASSERT_EQ(HAL_memGetListDel(10), 0);
    HAL_MEM_NODE *head = HAL_getMemBlkListHead();
    EXPECT_EQ(head->key, 20U);
    EXPECT_EQ(head->prev, nullptr);
    ASSERT_EQ(HAL_memGetListDel(30), 0);
    EXPECT_EQ(head->next, nullptr);
    EXPECT_EQ(HAL_memGetListDel(30), -1);
    EXPECT_EQ(HAL_memGetListNodeSearch(head, 0), nullptr);
    ASSERT_EQ(HAL_memGetListDel(20), 0);
    EXPECT_EQ(HAL_getMemBlkListHead(), nullptr);
}

TEST(MediaList, ThreadsLeaveNothingBehind)
{
    std::vector<std::thread> threads;
    for (u32 thread = 1; thread <= 4; thread++) {
        threads.emplace_back([thread] {
            for (u32 i = 0; i < 500; i++) {
                EXPECT_EQ(HAL_memGetListAdd(thread << 16 | i, 1, "busy"), 0);
                if (i % 4 != 0) {
                    EXPECT_EQ(HAL_memGetListDel(thread << 16 | i), 0);
                }
            }
            for (u32 i = 0; i < 500; i += 4)
                EXPECT_EQ(HAL_memGetListDel(thread << 16 | i), 0);
        });
    }
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(HAL_getMemBlkListHead(), nullptr);
}

TEST(MediaList, TheMarkerFileSwitchesTheReportsOnForOneRun)
{
    const std::string marker = board::machinePath("/home/config/dspdata/dspMemCheckFile");
    std::ofstream(marker).close();
    u32 phyAddr[3];
    void *virAddr[3];
    constexpr u32 sizes[] = {1000, 1000, 1100};
    for (u32 i = 0; i < 3; i++)
        ASSERT_EQ(HAL_memAlloc("JpegScaleOut", &phyAddr[i], &virAddr[i], sizes[i], 0), 0);
    EXPECT_FALSE(std::ifstream(marker).is_open());

    HAL_memListCheckToFile();
    EXPECT_EQ(textOf("/home/config/dspdata/halMemList.txt"),
              "[JpegScaleOut] Used Memory : 1000 !!!\n"
              "[JpegScaleOut] Used Memory : 1000 !!!\n"
              "[JpegScaleOut] Used Memory : 1100 !!!\n"
              "The list cnt is 3 total mem is 3 k \n");
    ASSERT_EQ(HAL_memFree(phyAddr[1], virAddr[1]), 0);
    testing::internal::CaptureStdout();
    HAL_memListCheck();
    std::string console = testing::internal::GetCapturedStdout();
    EXPECT_NE(console.find("[DSP] WARN|hal_memList|"), std::string::npos);
    EXPECT_NE(console.find("The list cnt is 2 total mem is 2 k "), std::string::npos);
}
