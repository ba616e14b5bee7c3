// Pictures for the face library: planes of blue, green, red and grey.
#include "board/device/control.h"
#include "picture/face_planes.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "platform/media_memory.h"

namespace {

/** A picture of the face library in media memory. */
struct Image : SOC_FACE_IMAGE {
    // EXPECT stands here because ASSERT returns from its function, which a constructor does not
    // allow.
    Image(u32 pictureWidth, u32 pictureHeight, u32 bytes) : SOC_FACE_IMAGE{}
    {
        format = SOC_FACE_IMAGE_NV12;
        width = pictureWidth;
        height = pictureHeight;
        u32 phyAddr;
        EXPECT_EQ(HAL_memAlloc("test", &phyAddr, reinterpret_cast<void **>(&virAddr), bytes, 0), 0);
    }
};

} // namespace

TEST(FacePlanes, HardwareAndSoftwareGiveTheSameBytes)
{
    constexpr u32 width = 64, height = 48, pixels = width * height;
    Image source(width, height, pixels * 3 / 2);
    // i * 37 alone would repeat every 256 bytes; the second term shifts the pattern, so a wrong
    // row or offset shows.
    for (u32 i = 0; i < pixels * 3 / 2; i++)
        source.virAddr[i] = i * 37 + i / 251;
    Image hardware(width, height, pixels * 4), software(width, height, pixels * 4);
    ASSERT_EQ(KOJ_YUV2BGRG_HW_Process(&source, &hardware), 0);
    ASSERT_EQ(ZOR_NIA_YUV2BGRG_HW98535_Process(&source, &software), 0);
    // All four planes are compared, so both ways must round and clamp alike. The check after it
    // needs no conversion: the grey plane is the source luma.
    EXPECT_EQ(memcmp(hardware.virAddr, software.virAddr, pixels * 4), 0);
    EXPECT_EQ(memcmp(hardware.virAddr + 3 * pixels, source.virAddr, pixels), 0);
}

TEST(FacePlanes, ColoursOfTwoByTwoPixels)
{
    struct {
        u8 y, u, v;
        u8 blue, green, red;
    } cases[] = {
        {16, 128, 128, 0, 0, 0},
        {235, 128, 128, 255, 255, 255},
        {255, 128, 128, 255, 255, 255},
        {82, 90, 240, 1, 0, 255}, // red
    };
    for (const auto &c : cases) {
        // The last of the four pixels carries the case, so its results are byte 3 of each plane:
        // 3, 7, 11 and 15. For red, blue comes to 77 - 76 = 1, which is why it is not 0.
        const u8 yuv[] = {16, 16, 16, c.y, c.u, c.v};
        u8 planes[16];
        ASSERT_EQ(TEST_NT_YUV2BGRG(yuv, planes, 2, 2), 0);
        EXPECT_EQ(planes[3], c.blue);
        EXPECT_EQ(planes[7], c.green);
        EXPECT_EQ(planes[11], c.red);
        EXPECT_EQ(planes[15], c.y);
    }
    u8 none[16];
    EXPECT_EQ(TEST_NT_YUV2BGRG(none, none, 641, 480), -1);
}

TEST(FacePlanes, FailuresLeaveThePreprocessorFree)
{
    Image source(16, 16, 384), planes(16, 16, 1024);
    // Each step fails once, and the same call must then succeed. A preprocessor left open or busy
    // by the failure would spoil the second call.
    for (const char *step : {"vendor_preproc_init", "vendor_preproc_run", "vendor_preproc_uninit",
                             "vendor_gfx_copy_no_flush"}) {
        board::failNext(step);
        EXPECT_EQ(KOJ_YUV2BGRG_HW_Process(&source, &planes), -1) << step;
        EXPECT_EQ(KOJ_YUV2BGRG_HW_Process(&source, &planes), 0) << step;
    }
    std::vector<u8> ordinary(1024);
    planes.virAddr = ordinary.data(); // the hardware cannot reach it
    EXPECT_EQ(KOJ_YUV2BGRG_HW_Process(&source, &planes), -1);
    EXPECT_EQ(KOJ_YUV2BGRG_HW_Process(nullptr, &planes), i32(0x88005A00));
    // A wrong format gets an error code of its own from the software way, unlike the plain -1
    // above.
    source.format = 1;
    EXPECT_EQ(ZOR_NIA_YUV2BGRG_HW98535_Process(&source, &planes), i32(0x8A120040));
}
