// Memory of the neural engine and the start of its driver.
#include "board/device/control.h"
#include "board/memory/control.h"
#include "system/neural_memory.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/log.h"
#include "soc/memory.h"
#include "system/vendor.h"
#include "tests/support/test_host.h"

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

namespace {

// Checks the memory areas of the neural engine, the allocation callbacks, the memory dump and the
// driver start against a test board that records calls and can be told to fail the next one. An
// area is requested with NT_MEM_InitMem and given back by its type with NT_MEM_UninitMem. The
// board's allocation count shows at the end of two tests that nothing was left behind.
constexpr u32 MB = 1024 * 1024;

} // namespace

TEST(NeuralMemory, FaceAreaKeepsBackWhatTheBoardNeeds)
{
    struct {
        u32 board;
        bool isSecondDdr;
        u32 reserve;
    } cases[] = {{108, false, 90 * MB}, {108, true, 107 * MB}, {40, false, 130 * MB}};
    for (const auto &c : cases) {
        TestHost host(c.board);
        // Five bytes short of 140 MB, so the size has to be rounded up: less a reserve of 90 MB,
        // the first case must get exactly 50 MB.
        NT_MEM_REQUEST request = {140 * MB - 5, NT_MEM_AREA_FACE};
        NT_MEM_RESULT area;
        ASSERT_EQ(NT_MEM_InitMem(&request, c.isSecondDdr ? &request : nullptr, &area), 0);
        EXPECT_EQ(area.size, 140 * MB - c.reserve);
        // The reserve lies directly before the area in the same block, so an address that far back
        // still translates and the physical distance equals the virtual one.
        EXPECT_EQ(NT_MEM_GetPhyAddr(area.address) - NT_MEM_GetPhyAddr(area.address - c.reserve),
                  c.reserve);
        // A second request moves the allocation to the other DDR, which shows in the word at index
        // 4 of the call.
        EXPECT_EQ(board::calls("hd_common_mem_alloc").back().word(4), u32(c.isSecondDdr));
        EXPECT_TRUE(area.mutex);
        EXPECT_EQ(NT_MEM_UninitMem(NT_MEM_AREA_FACE), 0);
        EXPECT_NE(NT_MEM_UninitMem(NT_MEM_AREA_FACE), 0);
    }
}

TEST(NeuralMemory, AreaRequestsOutOfTheOrdinary)
{
    NT_MEM_RESULT area;
    NT_MEM_REQUEST request = {8 * MB, NT_MEM_AREA_GENERAL};
    EXPECT_EQ(NT_MEM_InitMem(nullptr, nullptr, &area), -21);
    EXPECT_EQ(NT_MEM_InitMem(&request, nullptr, nullptr), -21);
    EXPECT_EQ(NT_MEM_InitMem(&request, nullptr, &area), 0);
    // 5 MB are held back, so 8 MB leave 3 MB, and the 5 MB asked for below leave nothing.
    EXPECT_EQ(area.size, 3 * MB);
    EXPECT_EQ(NT_MEM_UninitMem(NT_MEM_AREA_GENERAL), 0);

    for (u32 size : {5 * MB, 0xFFFFFFF8}) { // nothing left, and a size that wraps
        request.size = size;
        EXPECT_EQ(NT_MEM_InitMem(&request, nullptr, &area), -1);
    }
    // Type 2 succeeds and hands out a mutex, but no memory.
    request.type = 2;
    EXPECT_EQ(NT_MEM_InitMem(&request, nullptr, &area), 0);
    EXPECT_TRUE(area.mutex);
    EXPECT_FALSE(area.address);
    EXPECT_EQ(board::memoryUse().allocations, 0U);
}

TEST(NeuralMemory, CallbacksServeTheFramework)
{
    SOC_MEMORY_TABLE table = {7, 0, 100'000};
    SOC_MEMORY_BUFFER buffer = {7, {}, nullptr, 0};
    CaptureStdout();
    ASSERT_EQ(MemPoolSystemMallocCallback(nullptr, &table, &buffer), 0);
    EXPECT_NE(GetCapturedStdout().find("total-mem 100000\n"), std::string::npos);
    EXPECT_EQ(NT_MEM_GetPhyAddr(buffer.virAddr), buffer.phyAddr);
    EXPECT_EQ(MemPoolSystemFreeCallback(nullptr, &table, &buffer), 0);
    // This isn't the code that a null address gets further down, so the buffer keeps its address
    // after the first free.
    EXPECT_EQ(MemPoolSystemFreeCallback(nullptr, &table, &buffer), -1);

    table.space = 3;
    EXPECT_EQ(MemPoolSystemMallocCallback(nullptr, &table, &buffer), i32(0x88001004));
    // Cut to 32 bits the size would be 0x1000, and the caller would get 4096 bytes instead of a
    // refusal.
    table = {0, 0, 0x100001000}; // only its low word would fit
    EXPECT_EQ(MemPoolSystemMallocCallback(nullptr, &table, &buffer), -1);
    buffer.virAddr = nullptr;
    EXPECT_EQ(MemPoolSystemFreeCallback(nullptr, &table, &buffer), i32(0x88001000));
    EXPECT_EQ(board::memoryUse().allocations, 0U);
}

TEST(NeuralMemory, DumpsWholeLines)
{
    alignas(4) const u8 bytes[48] = "Hexadecimal\x01";
    SAL_logLevel(LOG_LEVEL_INFO);
    CaptureStdout();
    // The dump starts at the word boundary below the address, hence the H in the first line. 34
    // bytes fill three lines of 16, which the array of 48 covers. Words are printed in
    // little-endian order: 48 65 78 61 becomes 61786548.
    debug_dumpmem(bytes + 1, 34);
    std::string text = GetCapturedStdout();
    EXPECT_NE(text.find(" : 61786548 69636564 016C616D 00000000  Hexadecimal.....\r\n"),
              std::string::npos)
        << text;
    EXPECT_EQ(std::ranges::count(text, '\n'), 1 + 3 + 2);
}

TEST(NeuralMemory, DriverStartPrintsTheVersions)
{
    CaptureStdout();
    EXPECT_EQ(VENDOR_Init(5), 0);
    EXPECT_EQ(GetCapturedStdout(), "ai_sdk_version: 1.0\nai_kdrv_version: 1.0\n"
                                   "ai_kflow_version: 1.0\n"
                                   "QJANN_NT lib version          : 01.09.41 05-01-05\n");
    EXPECT_EQ(board::calls("vendor_ai_drv_nue_init")[0].word(), 5U);
    board::failNext("vendor_ai_drv_nue_init", 1, -7);
    EXPECT_EQ(VENDOR_Init(0), -7);

    // A failing step of the shutdown is printed but doesn't change the result.
    board::failNext("hd_common_mem_uninit", 1, -3);
    CaptureStdout();
    EXPECT_EQ(VENDOR_Uninit(), 0);
    EXPECT_EQ(GetCapturedStdout(), "uninit mem fail=-3\n");
    EXPECT_EQ(board::callCount("hd_common_uninit"), 1U) << "the later steps still run";
}
