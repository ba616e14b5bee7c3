// The USB camera from the host's commands to the pictures behind the decoder.
#include <gtest/gtest.h>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/blocks.h"
#include "capture/capt_shell.h"
#include "capture/usb/usb_cam_capt.h"
#include "capture/usb/vi_usb_camera.h"
#include "dsp/capture.h"
#include "platform/heap.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"
#include "vproc/debug/usb_cam_dump.h"
#include "vproc/dup_chan.h"

namespace {

/** A device of the only board type with a USB camera, and a consumer of the camera's pictures. */
class UsbCapture : public testing::Test {
protected:
    // The host has to run before a channel can be asked for. The output size set here is the one
    // that picturesFlow and the size of the dumped file count on.
    void SetUp() override
    {
        ASSERT_EQ(host_.start(), 0);
        DUP_ASK_PRM ask = {SYSTEM_MOD_ID_CAPT, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
        ASSERT_EQ(DUP_askCreateChan(2, &channel_, &ask), 0);
        DUP_OUT_ATTR size = {.width = 1600, .height = 1200};
        DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &size};
        ASSERT_EQ(DUP_askChanSetParam(channel_, &set), 0);
    }

    static i32 start() { return TestHost::send(HOST_CMD_USB_CAPT_START); }
    static i32 stop() { return TestHost::send(HOST_CMD_USB_CAPT_STOP); }

    /** Whether a picture newer than the last one comes, with the first and the last colour bar. */
    bool picturesFlow()
    {
        return waitUntil([&] {
            SAL_FRAME_BUF frame = {};
            if (DUP_askChanGetFrame(channel_, &frame) != 0)
                return false;
            // Row 600 of 1200, read from the first plane. Its byte offset is the stride times the
            // row, as a row in memory may be longer than 1600 pixels.
            const u8 *middle = board::memoryAt(frame.phyAddr[0] + frame.stride[0] * 600, 1600);
            // The pictures went through JPEG, so the two bars may miss 180 and 16 by up to 3.
            bool isRight = frame.frameCount > last_ && std::abs(middle[100] - 180) < 4 &&
                           std::abs(middle[1500] - 16) < 4;
            // Kept across calls and also set by a wrong picture, so a later call cannot succeed
            // with a picture seen before.
            last_ = frame.frameCount;
            // The frame goes back before isRight is looked at. The other way round, each wrong
            // picture would stay with the test and the queue would run dry.
            return DUP_askChanPutFrame(channel_, &frame) == 0 && isRight;
        });
    }

private:
    TestHost host_{40};
    DUP_CHAN_HANDLE *channel_ = nullptr;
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
    // The picture is saved by the running capture some time after the request, hence the wait. The
    // dump below is complete when its call returns.
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::exists(saved); }));

    EXPECT_EQ(usbCam_drvGetYUVfromDup(), 0);
    // A full plane of brightness and half as much for colour: 1600 * 1200 * 3 / 2 = 2880000 bytes.
    EXPECT_EQ(std::filesystem::file_size(board::machinePath("/mnt/sd/usb_dumpFromDup.yuv")),
              1600U * 1200 * 3 / 2);

    // The camera moves to another node while capture runs; pictures have to return without a new
    // start.
    board::plugUsbCamera(1);
    EXPECT_TRUE(picturesFlow());

    EXPECT_EQ(stop(), 0);
    EXPECT_EQ(stop(), 0);
    // Descriptor 0 belongs to the host. A repeated stop that closed a zeroed descriptor field
    // would take it away.
    EXPECT_NE(fcntl(0, F_GETFD), -1) << "the host's own descriptor";
}

TEST_F(UsbCapture, PicturesComeWithTheCamera)
{
    board::plugUsbCamera(-1);
    // Success means that the search has begun, not that a camera was found.
    EXPECT_EQ(start(), 0);
    EXPECT_EQ(start(), 0) << "while it searches";
    board::plugUsbCamera(2);
    EXPECT_TRUE(picturesFlow());
}

TEST_F(UsbCapture, StopEndsASearchAndASilentWait)
{
    board::plugUsbCamera(-1);
    EXPECT_EQ(start(), 0);
    EXPECT_EQ(stop(), 0);

    board::plugUsbCamera(0);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(picturesFlow());
    board::hangUsbCamera();
    // Each dequeue ends as a push into the decoder or as a logged error. When the sums agree, no
    // frame is on its way and the stop meets a thread with nothing in hand.
    EXPECT_TRUE(waitUntil([] { // until the last frame has gone through, or came to nothing
        return board::callCount("hd_videodec_push_in_buf") + test::logged("VIDIOC_DQBUF!err") ==
               board::callCount(board::nodeRequest("/dev/video0", VIDIOC_DQBUF));
    }));
    EXPECT_EQ(stop(), 0);
    // Taken after the first stop: another one must not free the same memory again.
    u32 memory = SAL_memTotalLen();
    EXPECT_EQ(usbCapt_drvFrameStop(), 0);
    EXPECT_EQ(SAL_memTotalLen(), memory);
}

TEST_F(UsbCapture, RevivesACameraThatHangsButStillOpens)
{
    board::plugUsbCamera(0);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(picturesFlow());
    board::plugUsbCamera(-1); // errors follow at once, until the search begins
    // The order matters: the camera may hang only once the search has begun, so that the search
    // itself finds it hung on the new node.
    EXPECT_TRUE(waitUntil([] { return test::logged("VI_usbCam_stop_capturing err!") > 0; }));
    board::hangUsbCamera();
    board::plugUsbCamera(1);
    // The request is tied to node 1, so earlier dequeues on node 0 do not count.
    std::string frame = board::nodeRequest("/dev/video1", VIDIOC_DQBUF);
    EXPECT_TRUE(waitUntil([&] { return board::callCount(frame) > 0; }));
    EXPECT_EQ(stop(), 0);
}

TEST_F(UsbCapture, ObeysTheShell)
{
    // The shell function takes writable text, so each command gets a string of its own instead of
    // a literal.
    auto shell = [](std::string text) { return Capt_drvProcProcess(text.data()); };
    EXPECT_EQ(shell("usbcam start"), 0);
    EXPECT_TRUE(picturesFlow());
    EXPECT_EQ(shell("usbcam stop"), 0);
}

TEST_F(UsbCapture, StopEndsAlsoTheStartThatFollowsAtOnce)
{
    board::plugUsbCamera(-1);
    constexpr u32 attempts = 50;
    std::atomic<u32> ended = 0;
    std::thread starting([&] {
        // Counts a start once it has returned. Its result is ignored, because a stop from the
        // other thread may fall before, into or after it.
        for (; ended < attempts; ended++)
            start();
    });
    std::thread stopping([&] {
        while (ended < attempts)
            stop();
    });
    // Waiting with a limit before the joins lets a deadlock show as a failure; a join alone would
    // never return.
    ASSERT_TRUE(waitUntil([&] { return ended == attempts; }));
    starting.join();
    stopping.join();
}

TEST(UsbCameraDevice, TakesOnlyCamerasThatItKnows)
{
    // Node 5 opens but is a plain file, node 6 does not exist; both have to be refused.
    std::ofstream(board::machinePath("/dev/video5")) << "no device";
    EXPECT_EQ(usbCamCapt_drvDevStart("/dev/video5"), -1);
    EXPECT_EQ(usbCamCapt_drvDevStart("/dev/video6"), -1);

    // Each case changes one setting and leaves the rest at its default, which is accepted as the
    // last case shows. The shortened card name shows that a matching beginning is not enough, and
    // either capability bit alone is refused. One buffer is too few, two suffice.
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
        // Leaving succeeds after a refused start too, and gives the next case a closed device.
        EXPECT_EQ(usbCamCapt_drvDevExit(), 0);
    }
}

TEST(UsbCameraDevice, RefusesWhatTheDriverCannotMeanAndRevivesAHungCamera)
{
    std::vector<u8> pixels(4 * 1024 * 1024);
    SAL_FRAME_BUF frame = {}, *pFrame = &frame;
    frame.virAddr[0] = pixels.data();
    auto read = [&] {
        // Goes in as the room in the buffer and comes out as the length of the picture, so it has
        // to be set again before each read.
        frame.bufLen = pixels.size();
        return VI_usbCam_read_frame(&pFrame);
    };
    ASSERT_EQ(usbCamCapt_drvDevStart("/dev/video0"), 0);
    ASSERT_EQ(read(), 0);
    // A JPEG picture begins with FF D8 and ends with FF D9, so the last byte also proves the
    // returned length.
    EXPECT_TRUE(pixels[0] == 0xFF && pixels[1] == 0xD8 && pixels[frame.bufLen - 1] == 0xD9);
    board::answerNextUsbFrame(4, 100);
    EXPECT_EQ(read(), -1);
    // One byte more than the buffer holds; copying it would write past the end. The read after it
    // shows that a refused frame does not stop the stream.
    board::answerNextUsbFrame(1, pixels.size() + 1);
    EXPECT_EQ(read(), -1);
    EXPECT_EQ(read(), 0);

    board::hangUsbCamera();
    EXPECT_EQ(VI_usbCam_PowerReset(), 0);
    // After the reset the device is closed and started anew before frames are read again.
    EXPECT_EQ(usbCamCapt_drvDevExit(), 0);
    ASSERT_EQ(usbCamCapt_drvDevStart("/dev/video0"), 0);
    EXPECT_EQ(read(), 0);
    usbCamCapt_drvDevExit();
}

TEST(UsbCameraDevice, WorksForAHostWithManyOpenFiles)
{
    // An fd_set holds descriptors below FD_SETSIZE, which is 1024, so the limit has to allow
    // higher ones. Raising it can be denied, and then the test is skipped.
    rlimit limit = {2048, 2048};
    if (setrlimit(RLIMIT_NOFILE, &limit) != 0)
        GTEST_SKIP() << "no descriptor above 1023 here";
    // New descriptors take the lowest free number. After 1024 copies none below 1024 is left, so
    // the camera's descriptor cannot fit into an fd_set, and the check below has to work without
    // one of the usual size.
    for (u32 i = 0; i < FD_SETSIZE; i++)
        ASSERT_GE(dup(STDOUT_FILENO), 0);
    ASSERT_EQ(usbCamCapt_drvDevStart("/dev/video0"), 0);
    EXPECT_EQ(VI_usbCam_check_files(), 0);
    EXPECT_EQ(usbCamCapt_drvDevExit(), 0);
}
