// The tagged heap and the checks of its lists.
#include "board/device/control.h"
#include "platform/heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "platform/heap_list.h"
#include "tests/support/log.h"

namespace {

bool isZero(const void *block, u32 size)
{
    auto *bytes = static_cast<const u8 *>(block);
    return std::all_of(bytes, bytes + size, [](u8 byte) { return byte == 0; });
}

TEST(Heap, CountsEachBlockToTheByte)
{
    struct Case {
        u32 size;
        u32 align; // 0: SAL_memAlloc
        u32 total;
    };
    const Case cases[] = {{1, 0, 32}, {4, 0, 32}, {5, 0, 36}, {100, 64, 256}, {100, 4, 140}};
    for (const Case &one : cases) {
        const u32 before = SAL_memTotalLen();
        void *block =
            one.align ? SAL_memAlign(one.size, one.align, "test") : SAL_memAlloc(one.size, "test");
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max(one.align, 8U), 0U);
        EXPECT_TRUE(isZero(block, one.size));
        memset(block, 0xFF, one.size);
        EXPECT_EQ(SAL_memTotalLen() - before, one.total);
        EXPECT_EQ(SAL_allocMemFree(block), 0);
        EXPECT_EQ(SAL_memTotalLen(), before);
    }
}

TEST(Heap, RefusesWhatItCannotServe)
{
    EXPECT_EQ(SAL_memAlloc(0, "test"), nullptr);
    EXPECT_EQ(test::logged("SAL_memUAllocAlign"), 1U);
    EXPECT_EQ(SAL_memAlign(100, 6, "test"), nullptr);
    EXPECT_EQ(SAL_memAlign(100, 0, "test"), nullptr);
    EXPECT_EQ(test::logged("invalid align:"), 2U);
    // Sizes that wrap around 4 GiB with the guards, or as a product.
    EXPECT_EQ(SAL_memAlloc(0xFFFFFFF0, "test"), nullptr);
    EXPECT_EQ(SAL_memAlign(0xFFFFFFF0, 64, "test"), nullptr);
    EXPECT_EQ(SAL_memArray2D(0x10000, 0x10000), nullptr);
    EXPECT_EQ(SAL_memArray2D(0xFFFFFFFF, 0xFFFFFFFF), nullptr);
    EXPECT_EQ(test::logged("alloc failed, size:"), 4U);
    EXPECT_EQ(SAL_memTotalLen(), 0U);
}

TEST(Heap, KeepsABlockWithoutItsGuard)
{
    auto *block = static_cast<u32 *>(SAL_memAlloc(8, "test"));
    const u32 magic = block[-3];
    block[-3] = 0xABC;
    EXPECT_EQ(SAL_allocMemFree(block), -1);
    EXPECT_EQ(test::logged("invalid magic:0xabc"), 1U);
    EXPECT_EQ(SAL_memTotalLen(), 36U);
    block[-3] = magic;
    EXPECT_EQ(SAL_allocMemFree(block), 0);
}

TEST(Heap, ArrayHasRowsInOneBlock)
{
    u32 **array = SAL_memArray2D(3, 4);
    ASSERT_NE(array, nullptr);
    auto *words = reinterpret_cast<u32 *>(array);
    EXPECT_EQ(array[0], words + 3);
    EXPECT_EQ(array[2], words + 11);
    EXPECT_TRUE(isZero(array[0], 48));
    SAL_allocMemFree(array);
}

/** A run with memory checking: the marker must be there before the first allocation. */
class HeapLists : public testing::Test {
protected:
    HeapLists() { std::ofstream(marker_) << "1"; }

    static std::string check(u32 pattern)
    {
        SAL_memListCheckToFile(pattern);
        std::ifstream file(board::machinePath("/home/config/dspdata/memList.txt"));
        std::stringstream text;
        text << file.rdbuf();
        return text.str();
    }

    const std::string marker_ = board::machinePath("/home/config/dspdata/dspMemCheckFile");
};

TEST_F(HeapLists, CheckWhileEightThreadsAllocate)
{
    std::vector<std::thread> threads;
    std::vector<void *> kept(8);
    for (u32 i = 0; i < kept.size(); i++)
        threads.emplace_back([i, &kept] {
            for (u32 round = 0; round < 200; round++) {
                void *block = SAL_memAlloc(1 + round, "short");
                SAL_allocMemFree(block);
            }
            kept[i] = SAL_memAlloc(1000 + i * 4, "kept");
        });
    for (u32 i = 0; i < 20; i++)
        EXPECT_EQ(check(i % 3).find("out of bounds"), std::string::npos);
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_FALSE(std::ifstream(marker_).good());

    const u32 total = 8 * 1028 + 4 * 28;
    EXPECT_EQ(SAL_memTotalLen(), total);
    std::string text = check(2);
    EXPECT_NE(text.find("[    kept] Total Used Memory : " + std::to_string(total)),
              std::string::npos)
        << text;
    EXPECT_NE(text.find("The list cnt is 8 ,alloc mem is 384;dsp total mem is 0 MB"),
              std::string::npos);
    for (void *block : kept)
        SAL_allocMemFree(block);
    EXPECT_EQ(SAL_memList(), nullptr);
}

TEST_F(HeapLists, SortsAndNamesAnOverwrittenGuard)
{
    auto *small = static_cast<u8 *>(SAL_memAlloc(4, "mp4VidPack"));
    void *large = SAL_memAlloc(100, "Sal");
    void *middle = SAL_memAlign(8, 16, "Sal");
    std::string text = check(2);
    const u32 begin = text.find("[   Begin] Total Used Memory : 0 !!!\n");
    const u32 sal = text.find("[     Sal] Total Used Memory : 192 !!!\n");
    const u32 last = text.find("[mp4VidPack] Total Used Memory : 32 !!!\n");
    EXPECT_LT(begin, sal) << text;
    EXPECT_LT(sal, last) << text;

    // By size, and in this order from then on.
    check(1);
    text = check(0);
    EXPECT_LT(text.find("Used Memory : 128"), text.find("Used Memory : 64")) << text;
    EXPECT_LT(text.find("Used Memory : 64"), text.find("Used Memory : 32")) << text;

    small[8] ^= 0xFF; // the end record follows the four bytes and their filling
    text = check(0);
    EXPECT_NE(text.find("mp4VidPack Memory End is out of bounds"), std::string::npos) << text;
    EXPECT_EQ(text.find("Used Memory : 32"), std::string::npos);
    EXPECT_NE(text.find("The list cnt is 3 "), std::string::npos);
    for (void *block : {static_cast<void *>(small), large, middle})
        EXPECT_EQ(SAL_allocMemFree(block), 0);
    EXPECT_EQ(check(3), "");
    EXPECT_EQ(test::logged("SAL memCheck Not Support checkPattern (0~2)"), 1U);
}

} // namespace
