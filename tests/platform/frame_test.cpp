// Frame descriptors and the SoC's record behind them.
#include "board/device/control.h"
#include "board/memory/control.h"
#include "platform/frame.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/media_memory.h"
#include "tests/support/test_frame.h"

namespace {

SAL_FRAME_BUF sized(u32 width, u32 height)
{
    SAL_FRAME_BUF buf = {};
    buf.width = width;
    buf.height = height;
    return buf;
}

} // namespace

TEST(Frame, SizesOutsideTheLimitsAllocateNothing)
{
    for (auto [width, height] : {std::pair{15U, 16U}, {2689U, 1940U}, {2688U, 1941U}, {0U, 0U}}) {
        SAL_FRAME_BUF buf = sized(width, height);
        EXPECT_EQ(HAL_getVideotFrameBuff(&buf), -1) << width << " x " << height;
        EXPECT_EQ(buf.pVideoFrame, nullptr);
    }
    EXPECT_EQ(board::memoryUse(), board::MemoryUse());
    for (auto [width, height] : {std::pair{16U, 16U}, {2688U, 1940U}}) {
        SAL_FRAME_BUF buf = sized(width, height);
        EXPECT_EQ(HAL_getVideotFrameBuff(&buf), 0) << width << " x " << height;
    }
}

TEST(Frame, DescribesItsMemoryTwice)
{
    struct {
        i32 (*allocate)(SAL_FRAME_BUF *);
        u32 width;
        u32 stride;
    } cases[] = {
        {HAL_getVideotFrameBuff, 1920, 1920},
        {HAL_getVideotFrameBuff, 1922, 1924},
        {HAL_getVdLnOff16FrameBuff, 1922, 1936},
    };
    for (const auto &[allocate, width, stride] : cases) {
        SAL_FRAME_BUF buf = sized(width, 1080);
        ASSERT_EQ(allocate(&buf), 0);
        const SOC_VIDEO_FRAME &record = *buf.pVideoFrame;
        EXPECT_STREQ(buf.name, "unKnow");
        EXPECT_EQ(record.signature, SOC_FRAME_SIGNATURE);
        for (u32 plane : {0, 1}) {
            EXPECT_EQ(buf.stride[plane], stride);
            EXPECT_EQ(record.lineOffset[plane], stride);
            EXPECT_EQ(buf.phyAddr[plane], buf.phyAddr[0] + plane * stride * 1080);
            EXPECT_EQ(record.phyAddr[plane], buf.phyAddr[plane]);
        }
        EXPECT_EQ(buf.virAddr[1], buf.virAddr[0] + stride * 1080);
        buf.virAddr[1][stride * 540 - 1] = 1; // the last chroma byte lies inside the mapping
        EXPECT_EQ(HAL_putVideotFrameBuff(&buf), 0);
        EXPECT_EQ(buf.pVideoFrame, nullptr);
        EXPECT_EQ(buf.bufLen, 0U);
        EXPECT_EQ(buf.width, width);
        EXPECT_EQ(HAL_putVideotFrameBuff(&buf), -1) << "only once";
    }
    EXPECT_EQ(board::calls("hd_common_mem_get_block")[0].word(4), 3133952U);
    EXPECT_EQ(board::memoryUse(), board::MemoryUse());
}

TEST(Frame, AReusedDescriptorStaysInItsMemory)
{
    SAL_FRAME_BUF buf = sized(640, 480);
    for (u32 poolId : {0U, HAL_DDR_FIRST, HAL_DDR_SECOND, HAL_DDR_SECOND}) {
        if (poolId == HAL_DDR_SECOND)
            buf.poolId = poolId;
        ASSERT_EQ(HAL_getVideotFrameBuff(&buf), 0);
        ASSERT_EQ(HAL_frameBuffToSalBuff(&buf, &buf), 0); // leaves the record's DDR id
        ASSERT_EQ(HAL_putVideotFrameBuff(&buf), 0);
    }
    std::vector<board::Call> calls = board::calls("hd_common_mem_get_block");
    ASSERT_EQ(calls.size(), 4U);
    EXPECT_EQ(calls[0].word(8), 0U);
    EXPECT_EQ(calls[1].word(8), 0U);
    EXPECT_EQ(calls[2].word(8), 1U);
    EXPECT_EQ(calls[3].word(8), 1U);
}

TEST(Frame, RecordsOfUnitsBecomeDescriptors)
{
    SOC_VIDEO_FRAME record = {};
    record.pixelFormat = SOC_FORMAT_GREY;
    record.width = 640;
    record.height = 480;
    record.planeHeight[0] = 480;
    record.lineOffset[0] = 642;
    record.timeUs = 123456789012;
    SAL_FRAME_BUF buf = {};
    buf.pVideoFrame = &record;
    ASSERT_EQ(HAL_frameBuffToSalBuff(&buf, &buf), 0);
    EXPECT_EQ(buf.dataFormat, SAL_FORMAT_GREY);
    EXPECT_EQ(buf.stride[0], 644U);
    EXPECT_EQ(buf.bufLen, 308160U);
    EXPECT_EQ(buf.pts, 123456789012U);

    record.pixelFormat = SOC_FORMAT_NV12_CAPTURE;
    buf.bufLen = 0;
    ASSERT_EQ(HAL_frameBuffToSalBuff(&buf, &buf), 0);
    EXPECT_EQ(buf.dataFormat, SAL_FORMAT_NV12);
    EXPECT_EQ(buf.bufLen, 462240U);

    record.callerWords[1] = 5;
    buf.phyAddr[1] = 0x1000;
    ASSERT_EQ(HAL_salBuffToFrameBuff(&buf, &buf), 0);
    EXPECT_EQ(record.planeWidth[1], 640U);
    EXPECT_EQ(record.planeHeight[1], 240U);
    EXPECT_EQ(record.lineOffset[0], 644U);
    EXPECT_EQ(record.phyAddr[1], 0x1000U);
    EXPECT_EQ(record.timeUs, 0U);
    EXPECT_EQ(record.callerWords[1], 0U);

    buf.pVideoFrame = nullptr;
    EXPECT_EQ(HAL_frameBuffToSalBuff(&buf, &buf), -1);
    EXPECT_EQ(HAL_salBuffToFrameBuff(&buf, &buf), -1);
}

TEST(Frame, UpdatesTheDescriptionOfItsMemory)
{
    SAL_FRAME_BUF buf = {};
    buf.phyAddr[0] = 0x1000;
    for (auto [align, stride] :
         {std::pair{0U, 1000U - 1}, {2U, 1000U}, {16U, 1008U}, {64U, 1008U}}) {
        HAL_salBuffUpdateStruct(&buf, 999, 100, align);
        EXPECT_EQ(buf.stride[0], stride) << align;
        EXPECT_EQ(buf.phyAddr[1], 0x1000 + stride * 100);
        EXPECT_EQ(buf.bufLen, stride * 150);
    }
    EXPECT_EQ(buf.dataFormat, SOC_FORMAT_NV12);
    EXPECT_EQ(HAL_calcYuvBufSize(1920, 1080), 3110912U);
}

TEST(Frame, SavedFramesFollowOneAnotherInTheFile)
{
    TestFrame frame(640, 480, {1, 2, 3});
    const char *path = "/home/config/dspdata/frame.yuv";
    EXPECT_EQ(HAL_saveOneFrame(&frame.buf, path), 0);
    EXPECT_EQ(HAL_saveOneFrame(&frame.buf, path), 0);
    EXPECT_EQ(std::filesystem::file_size(board::machinePath(path)), 2U * 640 * 480 * 3 / 2);
    EXPECT_EQ(HAL_saveOneFrame(&frame.buf, "/no/such/folder/frame.yuv"), -1);
    EXPECT_EQ(board::memoryUse().mappings, 1U) << "the frame's own";
}
