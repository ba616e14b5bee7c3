// Media memory of the simulated board: pools, counted blocks, mappings, named allocations.
#include "board/device/control.h"
#include "board/memory/control.h"
#include "soc/memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "board/memory/blocks.h"

TEST(BoardMemory, PoolRunsDryAndServesAgain)
{
    SOC_POOL plan[SOC_POOL_COUNT] = {};
    plan[1] = {0, 1, 10000, 2, {}}; // an empty entry ends nothing
    plan[2] = {0, 1, 5000, 1, {}};
    plan[3] = {1, 1, 20000, 1, {}};
    plan[4] = {1, 100, 8000, 1, {}};
    ASSERT_EQ(hd_common_mem_init(plan), 0);
    EXPECT_EQ(board::calls("hd_common_mem_init")[0].argument.size(), 3072U);

    u32 small = hd_common_mem_get_block(1, 4000, 0);
    EXPECT_EQ(board::blockSize(small), 5000U);
    u32 first = hd_common_mem_get_block(1, 4000, 0);
    EXPECT_EQ(board::blockSize(first), 10000U) << "the next larger pool helps out";
    u32 second = hd_common_mem_get_block(1, 10000, 0);
    EXPECT_EQ(hd_common_mem_get_block(1, 4000, 0), SOC_NO_BLOCK) << "the other memory does not";
    EXPECT_EQ(hd_common_mem_release_block(second), 0);
    EXPECT_NE(hd_common_mem_get_block(1, 4000, 0), SOC_NO_BLOCK);

    EXPECT_EQ(board::blockSize(hd_common_mem_get_block(1, 15000, 0)), 20000U)
        << "the other memory serves what this one has no pool for";
    EXPECT_EQ(board::blockSize(hd_common_mem_get_block(1, 5530112, 0)), 5530112U)
        << "what no pool can hold comes from the rest";
    EXPECT_EQ(board::blockSize(hd_common_mem_get_block(100, 100, 0)), 8000U);
    EXPECT_EQ(hd_common_mem_get_block(26, 4096, 0), SOC_NO_BLOCK);
}

TEST(BoardMemory, OldHandlesNeverTouchANewBlock)
{
    u32 block = hd_common_mem_get_block(1, 4096, 0);
    EXPECT_GT(i32(block), 0);
    EXPECT_TRUE(board::holdBlock(block));
    EXPECT_EQ(hd_common_mem_release_block(block), 0);
    EXPECT_NE(hd_common_mem_blk2pa(block), 0U) << "a unit still holds it";
    EXPECT_TRUE(board::dropBlock(block));

    u32 next = hd_common_mem_get_block(1, 4096, 0);
    EXPECT_NE(next, block);
    EXPECT_NE(hd_common_mem_release_block(block), 0);
    EXPECT_FALSE(board::holdBlock(block));
    EXPECT_EQ(hd_common_mem_blk2pa(block), 0U);
    EXPECT_NE(hd_common_mem_blk2pa(next), 0U);
    EXPECT_FALSE(board::holdBlock(0));
    EXPECT_EQ(board::memoryUse().blocks, 1U);
}

TEST(BoardMemory, MappingsShowTheSameBytesWithinOneBlock)
{
    u32 block = hd_common_mem_get_block(1, 8192, 0);
    u32 phyAddr = hd_common_mem_blk2pa(block);
    auto *whole = static_cast<char *>(hd_common_mem_mmap(0, phyAddr, 8192));
    auto *inside = static_cast<char *>(hd_common_mem_mmap(1, phyAddr + 5000, 100));
    ASSERT_TRUE(whole && inside);
    strcpy(whole + 5000, "seen");
    EXPECT_STREQ(inside, "seen");
    EXPECT_EQ(hd_common_mem_mmap(0, phyAddr, 8193), nullptr);
    EXPECT_EQ(hd_common_mem_mmap(0, phyAddr - 1, 10), nullptr);
    EXPECT_EQ(hd_common_mem_mmap(2, phyAddr, 10), nullptr);

    EXPECT_EQ(hd_common_mem_mmap(0, phyAddr, 10), whole);
    EXPECT_EQ(board::memoryUse().mappings, 3U);
    EXPECT_EQ(hd_common_mem_munmap(whole, 1), 0);
    EXPECT_EQ(hd_common_mem_munmap(whole, 1), 0);
    EXPECT_NE(hd_common_mem_munmap(whole, 1), 0);

    u32 query[3] = {u32(inside), 0, 0};
    EXPECT_EQ(hd_common_mem_get(2, query), 0);
    EXPECT_EQ(query[1], phyAddr + 5000);
    query[0] = u32(&query);
    EXPECT_NE(hd_common_mem_get(2, query), 0);
}

TEST(BoardMemory, NamedAllocationsAreZeroedAndFreedOnce)
{
    u32 block = hd_common_mem_get_block(1, 100000, 0);
    memset(hd_common_mem_mmap(0, hd_common_mem_blk2pa(block), 100000), 7, 100000);
    hd_common_mem_release_block(block);

    u32 phyAddr = 0;
    void *address = nullptr;
    ASSERT_EQ(hd_common_mem_alloc("test", &phyAddr, &address, 100000, 1), 0);
    EXPECT_EQ(std::vector<u8>(100000),
              std::vector<u8>(static_cast<u8 *>(address), static_cast<u8 *>(address) + 100000));
    EXPECT_EQ(board::phyAddrOf(address), phyAddr);
    EXPECT_NE(hd_common_mem_free(phyAddr, static_cast<u8 *>(address) + 4096), 0);
    EXPECT_EQ(hd_common_mem_free(phyAddr, address), 0);
    EXPECT_NE(hd_common_mem_free(phyAddr, address), 0);
    EXPECT_NE(hd_common_mem_free(0, nullptr), 0);
    EXPECT_NE(hd_common_mem_alloc("test", &phyAddr, &address, 0x20000001, 0), 0);
}
