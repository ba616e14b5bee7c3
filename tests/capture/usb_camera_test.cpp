// The USB camera from the host's commands to the pictures behind the decoder.
#include <gtest/gtest.h>

#include <fcntl.h>
#include <linux/videodev2.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "board/binding.h"
#include "board/blocks.h"
#include "board/control.h"
#include "board/decoded.h"
#include "capture/usb_cam_capt.h"
#include "capture/vi_usb_camera.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "platform/heap.h"
#include "tests/support/library.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"

namespace {

constexpr u32 processingInput = 0x24020100; // of the third camera

/** A device of the only board type with a USB camera. */
class UsbCapture : public testing::Test {
protected:
    void SetUp() override
    {
        board::chooseBoard(40);
        loadLibrary().uiViChn = 3;
        ASSERT_EQ(SendCmdToDsp(HOST_CMD_DSP_INIT, 0, 0, nullptr), 0);
    }

    static i32 start() { return SendCmdToDsp(HOST_CMD_USB_CAPT_START, 0, 0, nullptr); }
    static i32 stop() { return SendCmdToDsp(HOST_CMD_USB_CAPT_STOP, 0, 0, nullptr); }

    /** Whether a whole picture newer than the last one comes out of the decoder. */
    bool picturesFlow()
    {
        u32 decoder = board::sourceOf(processingInput)->device;
        return waitUntil([&] {
            auto frame = board::nextDecoded(decoder, last_);
            if (!frame)
                return false;
            last_ = frame->frameCount;
            board::dropBlock(frame->block);
            return frame->width == 1600 && frame->height == 1200;
        });
    }

private:
    u64 last_ = 0;
};

} // namespace

TEST_F(UsbCapture, FollowsTheCameraFromNodeToNode)
{
    board::plugUsbCamera(3);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(picturesFlow());
    EXPECT_EQ(start(), 0) << "while it runs";
    usbCamCapt_drvSaveJpeg();
    std::string saved = board::machinePath("/mnt/sd/test/usb_saved_1600_1200_1.jpeg");
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::exists(saved); }));

    board::plugUsbCamera(1);
    EXPECT_TRUE(picturesFlow());

    EXPECT_EQ(stop(), 0);
    EXPECT_EQ(stop(), 0);
    EXPECT_NE(fcntl(0, F_GETFD), -1) << "the host's own descriptor";
}

TEST_F(UsbCapture, StopEndsASearchAndASilentWait)
{
    board::plugUsbCamera(-1);
    i32 result = 0;
    std::thread command([&] { result = start(); });
    EXPECT_TRUE(waitUntil([] { return test::logged("Node '/dev/video0' do not exist") > 0; }));
    EXPECT_EQ(start(), 0) << "while it searches";
    EXPECT_EQ(stop(), 0);
    command.join();
    EXPECT_EQ(result, -1);

    board::plugUsbCamera(0);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(picturesFlow());
    board::hangUsbCamera();
    EXPECT_TRUE(waitUntil([] { // until the last frame has gone through
        return board::callCount("hd_videodec_push_in_buf") ==
               board::callCount(board::nodeRequest("/dev/video0", VIDIOC_DQBUF));
    }));
    EXPECT_EQ(stop(), 0);
    u32 memory = SAL_memTotalLen();
    EXPECT_EQ(usbCapt_drvFrameStop(), 0);
    EXPECT_EQ(SAL_memTotalLen(), memory);
}

TEST(UsbCameraDevice, TakesOnlyCamerasThatItKnows)
{
    std::ofstream(board::machinePath("/dev/video5")) << "no device";
    EXPECT_EQ(usbCamCapt_drvDevStart("/dev/video5"), -1);
    EXPECT_EQ(usbCamCapt_drvDevStart("/dev/video6"), -1);

    const struct {
        board::UsbCameraSettings settings;
        i32 result;
    } cases[] = {
        {{.card = "C922 Pro Stream Webca"}, 0},
        {{.card = "5M AF camera"}, 0},
        {{.card = "C922 Pro Stream Web"}, -1},
        {{.capabilities = 0x04000000}, -1},
        {{.capabilities = 1}, -1},
        {{.mostBuffers = 1}, -1},
        {{.takesUserMemory = false}, -1},
        {{.mostBuffers = 2}, 0}, // buffers are made anew
        {{}, 0},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.settings.card);
        board::setUsbCamera(one.settings);
        EXPECT_EQ(usbCamCapt_drvDevStart("/dev/video0"), one.result);
        EXPECT_EQ(usbCamCapt_drvDevExit(), 0);
    }
}

TEST(UsbCameraDevice, RefusesWhatTheDriverCannotMeanAndRevivesAHungCamera)
{
    std::vector<u8> pixels(4 * 1024 * 1024);
    SAL_FRAME_BUF frame = {}, *pFrame = &frame;
    frame.virAddr[0] = pixels.data();
    auto read = [&] {
        frame.bufLen = pixels.size();
        return VI_usbCam_read_frame(&pFrame);
    };
    ASSERT_EQ(usbCamCapt_drvDevStart("/dev/video0"), 0);
    ASSERT_EQ(read(), 0);
    EXPECT_TRUE(pixels[0] == 0xFF && pixels[1] == 0xD8 && pixels[frame.bufLen - 1] == 0xD9);
    board::answerNextUsbFrame(4, 100);
    EXPECT_EQ(read(), -1);
    board::answerNextUsbFrame(1, pixels.size() + 1);
    EXPECT_EQ(read(), -1);
    EXPECT_EQ(read(), 0);

    board::hangUsbCamera();
    EXPECT_EQ(VI_usbCam_PowerReset(), 0);
    EXPECT_EQ(usbCamCapt_drvDevExit(), 0);
    ASSERT_EQ(usbCamCapt_drvDevStart("/dev/video0"), 0);
    EXPECT_EQ(read(), 0);
    usbCamCapt_drvDevExit();
}
