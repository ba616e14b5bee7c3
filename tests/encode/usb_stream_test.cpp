// The USB camera's stream, which comes in rings of the host's own.
#include <thread>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/capture.h"
#include "encode/venc_drv.h"
#include "encode/venc_shell.h"
#include "system/shared_ring.h"
#include "system/stream_pools.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"

namespace {

constexpr u32 ringSize = 0x400000;

i32 type(std::string text)
{
    return Venc_drvProcProcess(text.data());
}

} // namespace

class UsbStream : public testing::Test {
protected:
    UsbStream()
    {
        EXPECT_EQ(host.send(HOST_CMD_USB_CAPT_START), 0);
        pools.netEnable = pools.recEnable = 1;
        pools.resolution = ENCODER_RES_1600X1200;
        pools.netPool.vAddr = netRing.data();
        pools.netPool.TotalLen = netLength;
        pools.recPool.vAddr = recRing.data();
        pools.recPool.TotalLen = 2 * ringSize;
    }

    ~UsbStream() override { host.send(HOST_CMD_STOP_ENCODE, 2); } // before its rings go

    i32 start(USB_ENC_POOL_PARA &record) { return host.send(HOST_CMD_START_USB_ENCODE, 0, record); }
    i32 stop() { return host.send(HOST_CMD_STOP_USB_ENCODE, 0, pools); }

    bool goesOn()
    {
        u32 count = pools.netPool.FrmCnt + 2;
        return waitUntil([&] { return pools.netPool.FrmCnt >= count; });
    }

    static constexpr u32 netLength = 0x200000;

    EncoderHost host{40, 25};
    std::vector<u8> netRing = std::vector<u8>(netLength + 1, 0xEE);
    std::vector<u8> recRing = std::vector<u8>(ringSize + 1, 0xEE);
    USB_ENC_POOL_PARA pools = {};
};

TEST_F(UsbStream, PlaysFromTheHostsRings)
{
    ASSERT_EQ(start(pools), 0);
    EXPECT_EQ(pools.netPool.TotalLen, netLength);
    EXPECT_EQ(pools.recPool.TotalLen, ringSize);
    EXPECT_EQ(netRing.back(), 0xEE);
    EXPECT_EQ(recRing.back(), 0xEE);
    ASSERT_TRUE(goesOn());
    ASSERT_TRUE(goesOn());
    pools.netEnable = pools.recEnable = 0;
    ASSERT_EQ(stop(), 0);

    test::StreamReader &reader = test::streamReader();
    auto shown =
        reader.decode(reader.readRtp({netRing.data(), pools.netPool.wIdx}, VIDEO_ENC_TYPE_H264),
                      VIDEO_ENC_TYPE_H264);
    EXPECT_EQ(shown.size(), pools.netPool.FrmCnt);
    EXPECT_EQ(shown.back().width, 1600U);
    EXPECT_EQ(shown.back().height, 1200U);
    EXPECT_NEAR(lumaAt(shown.back(), 60), 180, 4);
    EXPECT_NEAR(lumaAt(shown.back(), 940), 16, 4);
    EXPECT_EQ(reader
                  .decode(reader.readProgramStream({recRing.data(), pools.recPool.wOffset}),
                          VIDEO_ENC_TYPE_H264)
                  .size(),
              shown.size());

    pools.netEnable = 1;
    ASSERT_EQ(start(pools), 0) << "from the rings' start";
    EXPECT_TRUE(goesOn());
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 2), 0);
    EXPECT_LT(pools.netPool.wIdx, netLength);
}

TEST_F(UsbStream, BeginsWithoutPicturesOfBefore)
{
    auto showsNothing = [&] {
        EXPECT_EQ(start(pools), 0);
        const u32 asked = board::callCount("hd_videoenc_pull_out_buf");
        EXPECT_TRUE(
            waitUntil([&] { return board::callCount("hd_videoenc_pull_out_buf") > asked + 2; }));
        EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 2), 0);
        return pools.netPool.wIdx == 0;
    };
    ASSERT_EQ(start(pools), 0);
    ASSERT_TRUE(goesOn());
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 2), 0);
    EXPECT_EQ(host.send(HOST_CMD_USB_CAPT_STOP), 0);
    EXPECT_TRUE(showsNothing());

    EXPECT_EQ(host.send(HOST_CMD_USB_CAPT_START), 0);
    ASSERT_EQ(start(pools), 0);
    ASSERT_TRUE(goesOn());
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 2), 0);
    board::plugUsbCamera(-1);
    ASSERT_TRUE(waitUntil([] { return test::logged("VIDIOC_DQBUF!err") > 1; }));
    EXPECT_TRUE(showsNothing());
}

TEST_F(UsbStream, KeepsItsRingsWhileItRuns)
{
    ASSERT_EQ(start(pools), 0);
    ASSERT_TRUE(goesOn());
    EXPECT_EQ(host.send(HOST_CMD_START_USB_ENCODE), -1) << "without record";
    USB_ENC_POOL_PARA other = pools;
    EXPECT_EQ(start(other), -1);
    u32 written = pools.netPool.wIdx;
    EXPECT_EQ(start(pools), 0);
    EXPECT_GE(pools.netPool.wIdx, written);
    EXPECT_NE(netRing[0], 0);
    EXPECT_EQ(stop(), -1) << "the host still reads";
    EXPECT_TRUE(goesOn());
}

TEST_F(UsbStream, ObeysAStopThatComesWhileItStarts)
{
    for (u32 i = 0; i < 20; i++) {
        pools.recPool.TotalLen = 2 * ringSize;
        std::thread starting([&] { EXPECT_EQ(start(pools), 0); });
        EXPECT_TRUE(waitUntil([&] { return dsp::observe(pools.recPool.TotalLen) == ringSize; }));
        EXPECT_EQ(host.send(HOST_CMD_STOP_USB_ENCODE, 0, USB_ENC_POOL_PARA{}), 0);
        starting.join();
        ASSERT_FALSE(dsp::findVencChannel(VENC_USB_DEV, MAIN_STREAM_CHN)->IsTaskRun());
    }
}

TEST_F(UsbStream, BringsRingsToARecordWithoutAny)
{
    EXPECT_EQ(type("usb stop"), -1);
    EXPECT_EQ(type("usb"), -1);
    EXPECT_EQ(type("usb play"), -1);
    for (u32 i = 0; i < 2; i++) {
        EXPECT_EQ(type("usb start"), 0);
        EXPECT_EQ(type("usb stop"), 0);
    }
    pools.netPool.vAddr = nullptr;
    EXPECT_EQ(start(pools), -1) << "there is one of our own only";
    pools.netEnable = pools.recEnable = 0;
    pools.netPool.vAddr = netRing.data();
    EXPECT_EQ(start(pools), -1) << "for nobody";
}

TEST(UsbStreamElsewhere, IsRefused)
{
    EncoderHost host(108, 25);
    USB_ENC_POOL_PARA pools = {};
    pools.netEnable = 1;
    EXPECT_EQ(host.send(HOST_CMD_START_USB_ENCODE, 0, pools), -1);
    EXPECT_EQ(host.send(HOST_CMD_STOP_USB_ENCODE, 0, pools), -1);
}
