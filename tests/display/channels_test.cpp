// Channels of a display as the host places, sets and stops them, with pictures as a source sends
// them: what somebody in front of the display sees.
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "board/device/control.h"
#include "board/display/control.h"
#include "display/disp_dev.h"
#include "display/disp_dump.h"
#include "display/disp_shell.h"
#include "display/disp_tsk.h"
#include "display/output/disp_hal.h"
#include "display/output/disp_merge.h"
#include "platform/file.h"
#include "platform/status.h"
#include "tests/support/log.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

constexpr Colour bright = {200, 128, 128}, middle = {100, 128, 128};

DISP_START_PRM::Entry window(u32 chan, u32 x, u32 y, u32 w, u32 h, u32 layer = 0)
{
    return {chan, x, y, w, h, {}, layer, {}};
}

/** A picture of one colour fills the channel's window. */
void show(u32 chan, Colour colour, u32 dev = 0)
{
    TestFrame frame(64, 64, colour);
    ASSERT_EQ(Disp_halSendFrame(dev, chan, &frame.buf, true), 0);
}

u32 lumaAt(u32 x, u32 y, u32 dev = 0)
{
    board::PanelPicture picture = board::panel(dev);
    return x < picture.width && y < picture.height ? picture.pixels[y * picture.width + x] : ~0U;
}

const DISP_START_PRM::Entry oddWindow = window(0, 41, 21, 203, 101); // becomes 40, 20, 200, 100

void expectOddWindow(u32 dev)
{
    for (auto [x, y, luma] : {std::tuple(42, 22, 200U),
                              {238, 118, 200U},
                              {38, 22, 0U},
                              {42, 18, 0U},
                              {242, 118, 0U},
                              {238, 122, 0U}})
        EXPECT_EQ(lumaAt(x, y, dev), luma) << x << ", " << y;
}

class DisplayChannels : public testing::Test {
protected:
    explicit DisplayChannels(u32 boardType = 108, u32 eVoDev = DISP_OUT_LCD) : host(boardType)
    {
        for (DISP_DEV_PRM &dev : host.para.dispDevPrm) {
            dev.chnCnt = 2;
            dev.eVoDev = eVoDev;
        }
        EXPECT_EQ(host.start(), 0);
    }

    template <typename... Entries>
    i32 start(const Entries &...entries)
    {
        return host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{sizeof...(entries), {entries...}});
    }

    i32 stop(u32 chan) { return host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {chan}}); }

    static DISP_CHN &channel(u32 chan) { return *Disp_drvGetDevChn(0, chan); }

    TestHost host;
};

struct Panel {
    u32 boardType;
    u32 eVoDev;
};

/** For the name of the test. */
void PrintTo(const Panel &panel, std::ostream *out)
{
    *out << "board " << panel.boardType << " type " << panel.eVoDev;
}

class Panels : public DisplayChannels, public testing::WithParamInterface<Panel> {
protected:
    Panels() : DisplayChannels(GetParam().boardType, GetParam().eVoDev) {}
};

} // namespace

TEST_P(Panels, ShowAWindowWhereTheHostPutsIt)
{
    ASSERT_EQ(start(oddWindow), 0);
    show(0, bright);
    expectOddWindow(0);
    for (u32 mirror : {3, 0, 1, 2}) {
        ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{1, mirror}), 0);
        EXPECT_EQ(lumaAt(42, 22), 0U) << "the last picture would lie elsewhere";
        show(0, bright);
        expectOddWindow(0);
    }
}

INSTANTIATE_TEST_SUITE_P(Boards, Panels,
                         testing::Values(Panel{108, DISP_OUT_LCD}, Panel{100, DISP_OUT_LCD},
                                         Panel{40, DISP_OUT_LCD}, Panel{103, DISP_OUT_LCD},
                                         Panel{108, DISP_OUT_HDMI}, Panel{100, DISP_OUT_HDMI}));

TEST(SecondDisplay, HasAPictureAndATurnOfItsOwn)
{
    board::chooseBoard(108);
    board::hardware().displays[1] = {6, 3, 0, {}};
    TestHost host;
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_START, 1, DISP_START_PRM{1, {oddWindow}}), 0);
    show(0, bright, 1);
    expectOddWindow(1);
    EXPECT_EQ(board::displayState(0).shownCount, 0U);
}

TEST_F(DisplayChannels, ShowsTheChannelsThatRun)
{
    const DISP_START_PRM::Entry large = window(0, 0, 0, 400, 200, 1),
                                small = window(1, 0, 0, 80, 40);
    ASSERT_EQ(start(large, small), 0);
    show(0, middle);
    show(1, bright);
    EXPECT_EQ(lumaAt(10, 10), 200U);
    EXPECT_EQ(lumaAt(200, 100), 100U);

    board::clearCalls();
    ASSERT_EQ(start(large, small), 0);
    EXPECT_EQ(board::callCount("hd_videoout_set 6"), 0U) << "nothing changes";

    ASSERT_EQ(start(small), 0);
    EXPECT_FALSE(channel(0).enable);
    EXPECT_EQ(lumaAt(200, 100), 0U);
    ASSERT_EQ(stop(0), 0);
    EXPECT_TRUE(board::displayState(0).isRunning) << "that one did not run";
    show(1, bright);
    ASSERT_EQ(start(window(1, 200, 100, 80, 40)), 0);
    show(1, bright);
    EXPECT_EQ(lumaAt(10, 10), 0U) << "has moved";
    EXPECT_EQ(lumaAt(210, 110), 200U);

    ASSERT_EQ(stop(1), 0);
    EXPECT_EQ(channel(1).chnW, 0U);
    EXPECT_FALSE(board::displayState(0).isRunning);
}

// Nobody sends it again.
TEST_F(DisplayChannels, LeaveAStillPictureOverThem)
{
    const DISP_START_PRM::Entry large = window(0, 0, 0, 400, 200, 1),
                                small = window(1, 40, 20, 80, 40);
    ASSERT_EQ(start(small), 0);
    show(1, bright);
    ASSERT_EQ(start(large, small), 0);
    show(0, middle);
    EXPECT_EQ(lumaAt(50, 30), 200U);
    EXPECT_EQ(lumaAt(200, 100), 100U);
    ASSERT_EQ(stop(0), 0);
    EXPECT_EQ(lumaAt(50, 30), 200U);
    EXPECT_EQ(lumaAt(200, 100), 0U);
}

TEST_F(DisplayChannels, LeaveAStillPictureBelowThemWhole)
{
    constexpr u32 side = 64;
    const std::vector<u8> grey(side * side * 3 / 2, 128);
    DISP_NOSIGNAL_PRM still = {1, 0, 0, side, side, grey.data(), u32(grey.size())};
    ASSERT_EQ(start(window(0, 0, 0, 400, 200, 1), window(1, 40, 20, 80, 40)), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, still), 0);
    show(1, bright);
    EXPECT_EQ(lumaAt(50, 30), 200U);
    ASSERT_EQ(stop(1), 0);
    EXPECT_EQ(lumaAt(50, 30), 128U);

    still.enable = 0;
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, still), 0);
    ASSERT_EQ(start(window(0, 0, 0, 400, 200, 1), window(1, 40, 20, 80, 40)), 0);
    ASSERT_EQ(stop(1), 0);
    EXPECT_NE(lumaAt(200, 100), 128U) << "it has been taken down";
}

// A placard belongs to its channel until the host takes it down or chooses a source.
TEST_F(DisplayChannels, KeepAPlacardWhereverTheyGo)
{
    constexpr u32 side = 64;
    const std::vector<u8> grey(side * side * 3 / 2, 128);
    DISP_NOSIGNAL_PRM still = {1, 1, 0, side, side, grey.data(), u32(grey.size())};
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, still), 0) << "shows nothing yet";
    EXPECT_FALSE(board::displayState(0).isRunning);
    ASSERT_EQ(start(window(1, 40, 20, 80, 40)), 0);
    EXPECT_EQ(lumaAt(50, 30), 128U);
    ASSERT_EQ(start(window(0, 0, 0, 400, 200, 1), window(1, 200, 100, 80, 40)), 0);
    EXPECT_EQ(lumaAt(50, 30), 0U) << "has moved";
    EXPECT_EQ(lumaAt(210, 110), 128U);
    ASSERT_EQ(stop(1), 0);
    EXPECT_EQ(lumaAt(210, 110), 0U);
    ASSERT_EQ(start(window(1, 40, 20, 80, 40)), 0);
    EXPECT_EQ(lumaAt(50, 30), 128U);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VIDEO_OUT, 0, 1U), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_VIDEO_OUT, 0, 0U), 0);
    EXPECT_EQ(lumaAt(50, 30), 128U) << "after a sleep";

    still.enable = 0;
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_NOSIGNAL, 0, still), 0);
    EXPECT_EQ(lumaAt(50, 30), 0U);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{1, 0}), 0);
    ASSERT_EQ(start(window(1, 40, 22, 80, 40)), 0);
    EXPECT_EQ(lumaAt(50, 30), 0U);
}

TEST_F(DisplayChannels, RefusesWindowsThatDoNotFit)
{
    const auto [w, h] = std::pair(host.para.dispDevPrm[0].width, host.para.dispDevPrm[0].height);
    EXPECT_EQ(start(window(0, 4, 0, w, h)), -1);
    EXPECT_EQ(start(window(0, 0, 2, w, h)), -1);
    EXPECT_EQ(start(window(0, 0xFFFFFFFC, 0, 8, 8)), -1);
    EXPECT_EQ(start(window(2, 0, 0, 8, 8)), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{3, {}}), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_START, 0, DISP_START_PRM{}), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_STOP, 0, DISP_STOP_PRM{1, {7}}), -1);
    for (u32 cmd = HOST_CMD_DISP_START; cmd <= HOST_CMD_DISP_SET_USB_DISP; cmd++) {
        const bool hasRecord = cmd != HOST_CMD_DISP_FB_UMAP && cmd != HOST_CMD_DISP_FB_SNAP;
        EXPECT_TRUE(!hasRecord || host.send(cmd) == -1) << std::hex << cmd;
    }
    EXPECT_EQ(start(window(0, 0, 0, w, h)), 0);
}

// The host may change the size between two starts.
TEST_F(DisplayChannels, TakesAnotherSizeWhileAllChannelsRun)
{
    DISP_DEV_PRM &dev = host.para.dispDevPrm[0];
    std::swap(dev.width, dev.height);
    EXPECT_EQ(start(window(0, 0, 0, 64, 64)), -1) << "nothing runs";
    std::swap(dev.width, dev.height);
    ASSERT_EQ(start(window(0, 0, 0, 64, 64), window(1, 64, 0, 64, 64)), 0);
    ASSERT_EQ(stop(1), 0);
    std::swap(dev.width, dev.height);
    EXPECT_EQ(start(window(0, 0, 0, 64, 64)), -1);
    EXPECT_TRUE(channel(0).enable) << "a refused change stops nothing";
    std::swap(dev.width, dev.height);
    ASSERT_EQ(start(window(0, 0, 0, 64, 64), window(1, 64, 0, 64, 64)), 0);
    std::swap(dev.width, dev.height);
    ASSERT_EQ(start(window(1, 0, dev.height - 64, 64, 64)), 0);
    EXPECT_FALSE(channel(0).enable);
    show(1, bright);
    EXPECT_EQ(lumaAt(10, dev.height - 10), 200U);
}

TEST_F(DisplayChannels, BeginWithABlackDeviceAfterADeinit)
{
    const DISP_START_PRM::Entry large = window(0, 0, 0, 400, 200, 1),
                                small = window(1, 40, 20, 80, 40);
    ASSERT_EQ(start(large, small), 0);
    show(0, middle);
    show(1, bright);
    ASSERT_EQ(Disp_tskDeInit(0), 0);
    EXPECT_EQ(Disp_tskDeInit(0), 0) << "has no more to do";
    EXPECT_FALSE(board::displayState(0).isRunning);
    EXPECT_FALSE(channel(0).enable);

    ASSERT_EQ(start(small), 0);
    show(1, bright);
    EXPECT_EQ(lumaAt(50, 30), 200U);
    EXPECT_EQ(lumaAt(200, 100), 0U);
    EXPECT_EQ(Disp_tskDeInit(0), -1) << "channel 0 stands";
    EXPECT_TRUE(channel(1).enable);
    EXPECT_EQ(Disp_tskDeInit(2), -1);
}

TEST_F(DisplayChannels, CanBeClearedPastTheirSources)
{
    ASSERT_EQ(start(window(0, 0, 0, 64, 64)), 0);
    show(0, bright);
    const SAL_CROP region = {10, 20, 30, 40};
    EXPECT_EQ(Disp_halSetVoutRegion(0, 3, 0, &region), -1);
    EXPECT_EQ(Disp_halSetVoutRegion(0, 2, 2, &region), -1);
    EXPECT_EQ(Disp_halSetVoutRegion(0, 0, 0, nullptr), 0) << "there is no picture yet";
    ASSERT_EQ(Disp_halSetVoutRegion(0, 2, 1, &region), 0);
    DISP_HAL_DEV_PRM dev = {};
    ASSERT_EQ(Disp_halGetVoDevPrm(0, &dev), 0);
    EXPECT_EQ(dev.stRegion[1].width, dev.rotate % 2 ? 40U : 30U);
    const SAL_FRAME_BUF &black = dev.stMergeFrame;
    black.virAddr[0][0] = 200;
    ASSERT_EQ(Disp_halSetVoutRegion(0, 0, 0, nullptr), 0);
    ASSERT_EQ(Disp_halPushInFrame(Disp_halGetVoutPath(0), black.pVideoFrame), 0);
    EXPECT_EQ(lumaAt(10, 10), 0U);
}

TEST_F(DisplayChannels, KeepsWhatTheHostSets)
{
    ASSERT_EQ(start(window(0, 0, 0, 64, 64)), 0);
    auto send = [&](u32 cmd, auto record) { return host.send(cmd, 0, record); };
    constexpr u32 rotate = HOST_CMD_DISP_SET_ROTATE, mirror = HOST_CMD_DISP_SET_MIRROR;

    EXPECT_EQ(send(rotate, DISP_ROTATE_PRM{1, 4}), -1);
    board::clearCalls();
    EXPECT_EQ(send(rotate, DISP_ROTATE_PRM{0, 2}), 0) << "was turned when the display started";
    EXPECT_EQ(board::callCount("hd_videoout_set 6"), 0U);
    EXPECT_EQ(send(rotate, DISP_ROTATE_PRM{1, 2}), 0);
    EXPECT_EQ(board::displayState(0).input.direction, SOC_MIRROR_X | SOC_TURN_180);
    EXPECT_EQ(send(rotate, DISP_ROTATE_PRM{1, 1}), 0);
    EXPECT_EQ(board::displayState(0).input.direction, SOC_MIRROR_X | SOC_TURN_180);

    board::failNext("hd_videoout_set 6");
    EXPECT_EQ(send(mirror, DISP_MIRROR_PRM{0, 2}), -1);
    EXPECT_TRUE(board::displayState(0).isRunning) << "goes on all the same";
    EXPECT_EQ(send(mirror, DISP_MIRROR_PRM{0, 2}), 0);
    EXPECT_EQ(board::displayState(0).input.direction >> 28, 2U);
    EXPECT_EQ(send(mirror, DISP_MIRROR_PRM{0, 4}), -1);

    EXPECT_EQ(send(HOST_CMD_DISP_SET_PTZ, 1U), -1) << "without a source";
    EXPECT_EQ(send(HOST_CMD_DISP_SET_PTZ, 0U), 0);
    EXPECT_EQ(send(HOST_CMD_DISP_SET_CSC, 1U), 0);
    EXPECT_EQ(send(HOST_CMD_DISP_SET_FBE, DISP_FBE_PRM{1, 7, 3}), 0);
    EXPECT_EQ(channel(0).fbeWhite, 7U);
    EXPECT_EQ(channel(0).fbePrmNew, 1U);

    EXPECT_EQ(send(HOST_CMD_DISP_SET_VIDEO_OUT, 1U), 0);
    EXPECT_TRUE(board::displayState(0).isAsleep);
    EXPECT_EQ(send(HOST_CMD_DISP_SET_VIDEO_OUT, 0U), 0);
    EXPECT_FALSE(board::displayState(0).isAsleep);
}

TEST_F(DisplayChannels, TurnsACropLikeTheCameraButNotTheHostsRecord)
{
    DISP_CROP_PRM crop = {1, 1, 0, 10, 20, 640, 360};
    for (u32 i = 0; i < 2; i++) {
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_REGION, 0, crop), 0);
        EXPECT_EQ(channel(0).crop.rect.left, 20U);
        EXPECT_EQ(channel(0).crop.rect.width, 360U);
        EXPECT_EQ(crop.w, 640U);
    }
    crop.uiCnt = 3;
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_REGION, 0, crop), -1);
}

namespace {

class UsbCamera : public DisplayChannels {
protected:
    UsbCamera() : DisplayChannels(40) {}
};

} // namespace

TEST_F(DisplayChannels, ShowTheSourceThatTheHostChooses)
{
    ASSERT_EQ(host.startCameras(), 0);
    const DISP_IN_MODULE &source = channel(0).stInModule;
    auto choose = [&](u32 camera, u32 withFaces = 0, u32 count = 1) {
        return host.send(HOST_CMD_DISP_SET_VI_DISP, 0,
                         DISP_SRC_PRM{count, {camera}, {0}, {withFaces}});
    };
    auto showsPictures = [&] {
        const u32 before = board::displayState(0).shownCount;
        return waitUntil([&] { return board::displayState(0).shownCount > before + 2; });
    };

    // A source that is chosen first shows from the start on.
    ASSERT_EQ(choose(0), 0);
    EXPECT_EQ(source.started, 0U);
    const auto whole = window(0, 0, 0, 600, 1024);
    ASSERT_EQ(start(whole), 0);
    EXPECT_TRUE(showsPictures());

    const DUP_CHAN_HANDLE *first = channel(0).camera.handle;
    ASSERT_EQ(choose(0, 1), 0);
    EXPECT_EQ(channel(0).camera.handle, first) << "the same camera";
    EXPECT_EQ(source.alg, 1U);
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_PTZ, 0, 0U), 0);
    ASSERT_EQ(choose(1), 0);
    EXPECT_EQ(source.addr, 1U);
    EXPECT_TRUE(showsPictures());
    EXPECT_EQ(g_stDspStatus.dupcnt, 1U) << "the first one's channel is given back";

    EXPECT_EQ(choose(0, 0, 3), -1);
    EXPECT_EQ(source.addr, 0U) << "the first entry holds";
    EXPECT_EQ(choose(9), -1);
    EXPECT_EQ(source.enable, 0U);

    board::failNext("hd_videoproc_set 13", 100);
    EXPECT_EQ(choose(0), -1) << "can't be made ready";
    board::failNext("hd_videoproc_set 13", 0);
    EXPECT_EQ(source.enable, 0U);
    ASSERT_EQ(choose(0), 0);
    EXPECT_TRUE(showsPictures());

    ASSERT_EQ(stop(0), 0);
    EXPECT_EQ(source.enable, 1U);
    board::failNext("hd_videoproc_set 13", 100);
    EXPECT_EQ(start(whole), -1);
    board::failNext("hd_videoproc_set 13", 0);
    ASSERT_EQ(start(whole), 0) << "has kept its source";
    EXPECT_TRUE(showsPictures());
}

TEST_F(UsbCamera, IsShownMirroredOnDisplay0)
{
    EXPECT_EQ(host.send(HOST_CMD_DISP_SET_USB_DISP, 0, 0U), -1);
    ASSERT_EQ(host.send(HOST_CMD_DISP_SET_USB_DISP, 1, 1U), 0);
    EXPECT_EQ(channel(0).stInModule.addr, 2U);
    EXPECT_EQ(channel(0).stInModule.alg, 1U);
    EXPECT_EQ(board::displayState(0).input.direction & SOC_MIRROR_XY, u32(SOC_MIRROR_XY));
    EXPECT_EQ(channel(0).crop.rect.width, 1600U);
}

// The host's thread starts, stops and mirrors while pictures come.
TEST_F(DisplayChannels, BearsCommandsAmongPictures)
{
    std::atomic<bool> isOver = false;
    std::atomic<u32> failures = 0;
    std::thread source([&] {
        TestFrame frame(64, 64, bright);
        while (!isOver) {
            DISP_CHN &chn = channel(0);
            std::lock_guard guard(chn.chnMutexHdl);
            if (chn.enable && Disp_halSendFrame(0, 0, &frame.buf) != 0)
                failures++;
        }
    });
    for (u32 i = 0; i < 100; i++) {
        EXPECT_EQ(start(window(0, 0, 0, 64 + i, 64), window(1, 0, 64, 64, 64)), 0);
        EXPECT_EQ(host.send(HOST_CMD_DISP_SET_MIRROR, 0, DISP_MIRROR_PRM{0, i % 4}), 0);
        EXPECT_EQ(stop(i % 2), 0);
    }
    isOver = true;
    source.join();
    EXPECT_EQ(failures, 0U);
}

TEST_F(DisplayChannels, ShellDumpsAndListsWhatIsShown)
{
    auto type = [](std::string text) { return Disp_drvProcProcess(text.data()); };
    ASSERT_EQ(start(window(0, 0, 0, 64, 64)), 0);
    TestFrame frame(64, 32, bright);
    const std::string path =
        board::machinePath(std::string(dsp::dataFolder) + "Disp_yuv_devNo0_64x32.nv12");
    auto dump = [&](u32 dev) {
        EXPECT_EQ(Disp_drvSaveFrame(&frame.buf, dev), 0);
        FILE *file = fopen(path.c_str(), "rb");
        if (!file)
            return 0L;
        fseek(file, 0, SEEK_END);
        long size = ftell(file);
        fclose(file);
        return size;
    };
    constexpr long picture = 64 * 32 * 3 / 2;
    EXPECT_EQ(dump(0), 0);
    EXPECT_EQ(type("yuv 0 1"), 0);
    EXPECT_EQ(dump(1), 0) << "another display";
    EXPECT_EQ(dump(0), picture);
    EXPECT_EQ(dump(0), picture) << "only one";
    EXPECT_EQ(type("YUV 0 1 1"), 0);
    EXPECT_EQ(dump(0), 2 * picture);
    EXPECT_EQ(dump(0), 3 * picture);
    std::filesystem::remove(path);
    std::filesystem::create_directory(path); // takes no pictures
    EXPECT_EQ(Disp_drvSaveFrame(&frame.buf, 0), -1);
    EXPECT_EQ(Disp_drvSaveFrame(&frame.buf, 0), 0) << "the next one is shown";
    EXPECT_EQ(type("yuv 0"), -1);

    EXPECT_EQ(type("log 1 1"), 0);
    EXPECT_EQ(g_stDispCommon.logFlag, 1U);
    EXPECT_EQ(type("nonsense"), 0);
    EXPECT_EQ(type("insertyuv /none 4000 4000"), -1);

    FILE *file = tmpfile();
    Disp_drvStatusInfoToFile(file);
    std::string text(ftell(file), ' ');
    rewind(file);
    ASSERT_EQ(fread(text.data(), 1, text.size(), file), text.size());
    fclose(file);
    EXPECT_NE(text.find("|       0|     0|       1|       0|       0|      64|      64|"),
              std::string::npos)
        << text;
}
