// Cameras as a host drives them: frames, WDR, standby, light, ISP keys and refusals.
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/memory/picture.h"
#include "capture/capt_drv.h"
#include "capture/capt_shell.h"
#include "capture/vi_frame.h"
#include "capture/vi_isp.h"
#include "dsp/capture.h"
#include "system/softdog.h"
#include "tests/capture/capture_calls.h"
#include "tests/support/start_failures.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

/** Takes one frame of a camera and gives it back; the time that it shows, or 0 without a frame. */
u32 pullFrame(u32 chan)
{
    const u32 blocks = board::memoryUse().unitBlocks;
    // The record starts as zeros, so a call that succeeds without filling it in is recognised by
    // the missing signature.
    SOC_VIDEO_FRAME record = {};
    SAL_FRAME_BUF frame = {};
    frame.pVideoFrame = &record;
    if (Capt_drvGetBuffer(chan, &frame) != 0 || record.signature != SOC_FRAME_SIGNATURE)
        return 0;
    EXPECT_EQ(board::memoryUse().unitBlocks, blocks + 1); // the sensor's own one, not a copy
    auto picture = board::openPicture(record);
    EXPECT_TRUE(picture);

    // A turned sensor is drawn upright first, because the time can be read only from an upright
    // picture. The turn swaps width and height but leaves the size of the NV12 buffer as it is.
    board::PictureMap upright(record.width, record.height);
    if (board::hardware().sensors[chan].rotation == 1)
        upright.turn(SOC_TURN_90);
    std::vector<u8> nv12(record.width * record.height * 3 / 2);
    upright.draw(*picture, board::pictureOver(nv12.data(), upright.width(), upright.height()));
    u32 shown = board::shownTime(nv12.data(), upright.width(), upright.height(), upright.width());
    // The time painted into the picture must be the one in its record, in milliseconds. This
    // catches a record that is paired with the wrong picture.
    EXPECT_EQ(shown, record.timeUs / 1000);
    EXPECT_EQ(Capt_drvPutBuffer(chan, &frame), 0);
    EXPECT_TRUE(waitUntil([&] { return board::memoryUse().unitBlocks == blocks; })); // others' too
    return shown;
}

// Two frames with rising times show that the stream moves. One frame alone could be an old one,
// and 0 stands for none.
bool givesFrames(u32 chan)
{
    u32 first = pullFrame(chan);
    return first != 0 && pullFrame(chan) > first;
}

/** A driver name as the words of its record. */
std::string nameWords(const char *name)
{
    // The field is zeroed first, so the words behind the name are 0. The 20 characters of
    // "nvt_sen_imx307_slave" fill five of its eight words, and three follow as " 0". A name must
    // be shorter than 32 characters for its closing zero to fit.
    char field[32] = {};
    strcpy(field, name);
    std::string words;
    for (size_t offset = 0; offset < sizeof(field); offset += sizeof(u32)) {
        u32 value;
        // Copied bytewise, as the characters are no u32 objects. The printed form matches that of
        // captureCalls.
        memcpy(&value, field + offset, sizeof(value));
        char word[16];
        snprintf(word, sizeof(word), " %x", value);
        words += word;
    }
    return words;
}

const std::string imx307Slave = nameWords("nvt_sen_imx307_slave") + " 5 0 0 0 0 1 0 0 3";
const std::string noLanes = " ffffffff ffffffff";

/** What the tuning library holds for a key. */
u32 ispValue(u32 chan, u32 key)
{
    VI_ISP_CHN_INFO isp;
    // The buffer has room for the largest value of a key, and its first word is returned.
    u32 words[ISP_VALUE_MAX / sizeof(u32)] = {};
    EXPECT_EQ(VI_ISP_GetIspChanInfo(&isp, chan), 0);
    EXPECT_EQ(ISP_GetKeyParam(chan, isp.handle, key, words), 0);
    return words[0];
}

} // namespace

TEST(Capture, FramesFlowWhileAChannelIsStarted)
{
    TestHost host(125);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(pullFrame(0), 0U); // not started: nothing is touched
    for (u32 chan : {0, 1}) {
        ASSERT_EQ(host.send(HOST_CMD_CAPT_START, chan), 0);
        // Sets up the pulling of frames, which the tests here do once after the start and before
        // the first frame is taken.
        ASSERT_EQ(Capt_drvSetPullOut(chan, 2), 0);
        EXPECT_TRUE(givesFrames(chan)) << chan;
    }
    // Starting a running channel and stopping a stopped one both succeed. After the restart frames
    // come again without another Capt_drvSetPullOut.
    EXPECT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    EXPECT_EQ(pullFrame(0), 0U);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_TRUE(givesFrames(0));

    // The channel behind the two started above is refused.
    EXPECT_NE(host.send(HOST_CMD_CAPT_START, 2), 0);
}

TEST(Capture, AFrameReturnsAfterTheStop)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // Counted before the start, so the frame that is held over the stop must be back in the unit
    // once it is returned.
    const u32 blocks = board::memoryUse().unitBlocks;
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    ASSERT_EQ(Capt_drvSetPullOut(0, 1), 0);
    SOC_VIDEO_FRAME record = {};
    SAL_FRAME_BUF frame = {};
    frame.pVideoFrame = &record;
    ASSERT_EQ(Capt_drvGetBuffer(0, &frame), 0);
    // The channel stops while the test still holds a frame. Returning it afterwards must succeed,
    // free its block and not hinder the next start.
    ASSERT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    EXPECT_EQ(Capt_drvPutBuffer(0, &frame), 0);
    EXPECT_EQ(board::memoryUse().unitBlocks, blocks);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_TRUE(givesFrames(0));
}

TEST(Capture, CreationDescribesEachSensor)
{
    // The host lives for this statement only, but the recorded calls outlast it.
    ASSERT_EQ(TestHost(108).start(), 0);
    EXPECT_EQ(
        captureCalls(),
        (Lines{"init", "open 0 2000ffff",
               "set 3 2000ffff" + imx307Slave + " a0 301 1 0 0 1" + noLanes + noLanes + noLanes,
               "set b 2000ffff b00", "open 20000100 20000001", "get 1 2000ffff",
               "set c 60000001 ffffffff 190001 780 438 f10c0000 1", "set 7 60000001",
               "set 8 60000001 0 0 f10c0000", "bind 20000001 24000100", "open 0 2001ffff",
               "set 3 2001ffff" + imx307Slave + " a0 c02 10 14" + noLanes + " 0 1" + noLanes +
                   noLanes,
               "set b 2001ffff 300", "open 20010100 20010001", "get 1 2001ffff",
               "set c 60010001 ffffffff 190001 780 438 f10c0000 1", "set 7 60010001",
               "set 8 60010001 0 0 f10c0000", "bind 20010001 24020100"}));
}

TEST(Capture, WdrSwitchOpensThePathsAnew)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(Capt_drvSetPullOut(0, 1), 0);

    // Drops the calls of the creation, so the list below begins with the switch.
    board::clearCalls();
    ASSERT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 1U), 0);
    // The present settings are read before anything is changed. Then both paths are stopped and
    // closed, as channel 0 takes its partner along, and both are opened and started again.
    // Compared with the creation, the record of "set c" ends in 2 instead of 1, and "set 8" has
    // f20c0000 in place of f10c0000.
    EXPECT_EQ(captureCalls(),
              (Lines{"get 3 2000ffff", "get b 2000ffff", "get c 60000001", "get 8 60000001",
                     "stop 60000001", "stop 60010001", "close 60000001", "close 60010001",
                     "set 3 2000ffff" + imx307Slave + " a0 301 1 0 0 1" + noLanes + noLanes +
                         noLanes + " 0 0 0 0 0 0 0 9",
                     "set b 2000ffff 1b00", "open 20000100 20000001", "open 20010100 20010001",
                     "set c 60000001 ffffffff 190001 780 438 f10c0000 2",
                     "set 8 60000001 0 0 f20c0000 0 0 1", "start 60000001", "start 60010001"}));
    EXPECT_EQ(ispValue(0, ISP_WDR_MODE_I), 2U);
    EXPECT_TRUE(givesFrames(0));

    // A request for the present mode does nothing; the infrared camera has no partner; a path that
    // the host has stopped stays so.
    board::clearCalls();
    EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 1U), 0);
    EXPECT_EQ(captureCalls(), Lines());
    ASSERT_EQ(host.send(HOST_CMD_CAPT_STOP, 1), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 1, 1U), 0);
    // Channel 1 switches alone, hence one open, and no start because the host had stopped it.
    EXPECT_EQ(board::callCount("hd_videocap_open"), 1U);
    EXPECT_EQ(board::callCount("hd_videocap_start"), 0U);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 0U), 0);
    // The counts run on since clearCalls: one open from channel 1 and two from this switch make
    // three. Only channel 0 is started, as its partner is still stopped.
    EXPECT_EQ(board::callCount("hd_videocap_open"), 3U);
    EXPECT_EQ(board::callCount("hd_videocap_start"), 1U);
    EXPECT_TRUE(givesFrames(0));
}

TEST(Capture, ARefusedWdrSwitchLeavesTheCamerasAsTheyWere)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    for (u32 chan : {0, 1})
        ASSERT_EQ(Capt_drvSetPullOut(chan, 1), 0);
    // Each step of the switch fails in turn. Since a refused switch leaves the old mode in force,
    // the same request is a real change again in the next round and is not skipped as already
    // done.
    for (const char *step : {"stop", "close", "set", "open", "start"}) {
        board::failNext(std::string("hd_videocap_") + step, 1, -1, 1);
        EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 1U), -1) << step;
        // Both cameras are checked, because the switch of channel 0 also closes the path of
        // channel 1.
        EXPECT_TRUE(givesFrames(0) && givesFrames(1)) << step;
    }

    // When only the unit behind the camera refuses, the way back is not taken for done.
    board::failNext("hd_videoproc_set");
    EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 1U), -1);
    board::clearCalls();
    // After the failure a request for the old mode must not be skipped as already present. The two
    // opens show that both paths are really set up again.
    EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 0U), 0);
    EXPECT_EQ(board::callCount("hd_videocap_open"), 2U);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_WDR, 0, 1U), 0);
}

TEST(Capture, WdrSetsTheIspLevelsOfEachBoard)
{
    TestHost host(100);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    constexpr struct {
        u32 boardType;
        u32 gainLimit;
        u32 brightness;
    } cases[] = {{100, 60, 60}, {108, 60, 60}, {125, 60, 50}, {123, 100, 50}};
    for (auto [boardType, gainLimit, brightness] : cases) {
        // The type is changed under the running host, so the levels must follow the type at the
        // time of the call and not the one at the start.
        host.para.boardType = boardType;
        EXPECT_EQ(Capt_drvSetVideoWdr(0, 2), 0); // on for the levels, one exposure for the sensor
        EXPECT_EQ(ispValue(0, ISP_AE_GAIN_MAX_LEVEL_I), gainLimit) << boardType;
        EXPECT_EQ(ispValue(0, ISP_BRIGHTNESS_I), brightness) << boardType;
        // Switching off brings back 100 and 50 on all four boards, whatever the levels were
        // before. This also gives each round the same beginning.
        EXPECT_EQ(Capt_drvSetVideoWdr(0, 0), 0);
        EXPECT_EQ(ispValue(0, ISP_AE_GAIN_MAX_LEVEL_I), 100U) << boardType;
        EXPECT_EQ(ispValue(0, ISP_BRIGHTNESS_I), 50U) << boardType;
    }
    // Board 103 is one of those whose cameras have no SHDR in the table of the abilities test.
    host.para.boardType = 103;
    EXPECT_EQ(Capt_drvSetVideoWdr(0, 1), -1);
}

TEST(Capture, StandbyKeepsOneWatchdogTask)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    ASSERT_EQ(Capt_drvSetPullOut(0, 1), 0);
    ASSERT_TRUE(givesFrames(0));
    // Either command ends the standby, so both are tried with the same checks.
    for (u32 wake : {HOST_CMD_CAPT_START, HOST_CMD_SENSOR_START}) {
        EXPECT_EQ(host.send(HOST_CMD_SENSOR_STOP, 0), 0);
        EXPECT_EQ(pullFrame(0), 0U);
        EXPECT_EQ(host.send(wake, 0), 0);
        EXPECT_TRUE(givesFrames(0));
    }
    // A new task gets the id right behind that of the capture task. If a wake-up had registered
    // another task, that id would be taken.
    SOFTDOG_TASK next = {0, "next", [](SOFTDOG_STATUS *) -> u32 { return 0; }, [] { return 0; }};
    ASSERT_EQ(SoftDog_tskRegister(&next), 0);
    u32 captureTask = g_stCaptDrvCtrl.chn[0].softDogId;
    EXPECT_EQ(next.taskId, captureTask + 1);

    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    // The stop has already removed the task, so removing it once more fails.
    EXPECT_EQ(SoftDog_tskUnRegister(captureTask), -1);
}

TEST(Capture, AWakeUpDoesNotTakeThePlaceOfTheStart)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // The wake-up of a camera that was never started is answered with 0, but must not mark it as
    // started. Otherwise the real start would be skipped, and neither frames nor the ISP would
    // come.
    for (u32 chan : {0, 1})
        EXPECT_EQ(host.send(HOST_CMD_SENSOR_START, chan), 0);
    ASSERT_EQ(host.startCameras(), 0);
    for (u32 chan : {0, 1}) {
        ASSERT_EQ(Capt_drvSetPullOut(chan, 1), 0);
        EXPECT_TRUE(givesFrames(chan)) << chan;
    }
    EXPECT_EQ(board::callCount("ISP_Create"), 1U);
}

TEST(Capture, TheLastCameraCreatesTheIspAlsoWhileAnotherStartsAnew)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    // The start of the last camera runs in its own thread, since it creates the ISP and the other
    // camera has to be restarted in the middle of that.
    std::thread last([] { EXPECT_EQ(TestHost::send(HOST_CMD_CAPT_START, 1), 0); });
    // The call for the version shows that the creation is under way. Waiting for it makes the
    // overlap certain without a fixed delay.
    EXPECT_TRUE(waitUntil([] { return board::callCount("ISP_GetVersion") == 1; }));
    EXPECT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    last.join();
    // Read after the join, when both starts are over. Two calls would mean that the restart
    // created the ISP a second time, and none that it spoiled the creation.
    EXPECT_EQ(board::callCount("ISP_Create"), 1U);
}

TEST(Capture, StartsAfterEachStepHasFailed)
{
    // Static, so that both lambdas reach the same host without capturing it.
    static TestHost *host;
    test::failEachStep(
        {"hd_videocap_start", "ISP_PreInit", "ISP_GetMemSize", "ISP_GetLVDSAttr", "ISP_Create",
         "pthread_create"},
        [] {
            host = new TestHost(108);
            EXPECT_EQ(host->start(), 0);
        },
        [] { return host->startCameras(); });
}

TEST(Capture, ARestartKeepsTheExposureThatIsSetMeanwhile)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    std::thread restart([] { EXPECT_EQ(VI_FRAME_SensorRestart(0), 0); });
    // The restart sets the slowest shutter to 20000 for a while. Seeing this value means that the
    // WDR mode below is set in the middle of the restart.
    EXPECT_TRUE(waitUntil([] { return ispValue(0, ISP_AE_SHUT_SLOWEST_I) == 20000; }));
    EXPECT_EQ(VI_ISP_SetWDRMod(0, VI_WDR_SHDR), 0);
    restart.join();
    // 10000 belongs to the mode set meanwhile. A restart that put back the value it had found at
    // its beginning would overwrite it.
    EXPECT_EQ(ispValue(0, ISP_AE_SHUT_SLOWEST_I), 10000U);
}

class RefusedStandby : public testing::TestWithParam<u32> {}; // one board for each way to sleep

TEST_P(RefusedStandby, LeavesTheCameraAsItWas)
{
    TestHost host(GetParam());
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    constexpr u32 switches[] = {ISP_ENABLE_I, ISP_AE_EN_I, ISP_FACE_AE_EN_I};
    // All three switches are turned on first, so one that the standby turns off and fails to
    // restore is noticed.
    for (u32 key : switches)
        ASSERT_EQ(host.send(HOST_CMD_SET_ISP_PARAM, 0, CAPT_ISP_KEY_PRM{key, 1}), 0);

    board::failNext("vendor_isp_set_common");
    // The host gets 0 although the driver refuses, so the outcome has to be read from the camera's
    // state.
    EXPECT_EQ(host.send(HOST_CMD_SENSOR_STOP), 0);
    // One call shows that the standby came as far as the refused step. Without this check the test
    // would also pass if nothing had been tried.
    EXPECT_EQ(board::callCount("vendor_isp_set_common"), 1U);
    EXPECT_TRUE(g_stCaptDrvCtrl.chn[0].started);
    for (u32 key : switches)
        EXPECT_EQ(ispValue(0, key), 1U) << key;
}

// In the abilities test board 108 has slave sensors and board 121 has masters.
INSTANTIATE_TEST_SUITE_P(Boards, RefusedStandby, testing::Values(108, 121));

TEST(Capture, LightAndIspFollowTheHost)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_EQ(board::callCount("ISP_Create"), 0U); // comes with the last camera
    // Stopping and starting camera 0 again must not be taken for the start of a second camera, so
    // the ISP still waits for channel 1.
    ASSERT_EQ(host.send(HOST_CMD_CAPT_STOP, 0), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 0), 0);
    EXPECT_EQ(board::callCount("ISP_Create"), 0U);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START, 1), 0);
    EXPECT_EQ(board::callCount("ISP_Create"), 1U);

    EXPECT_EQ(host.send(HOST_CMD_SET_ISP_PARAM, 0, CAPT_ISP_KEY_PRM{ISP_CONTRAST_I, 63}), 0);
    EXPECT_EQ(ispValue(0, ISP_CONTRAST_I), 63U);
    CAPT_ISP_KEY_PRM day = {ISP_DAY_STATE_I, 0};
    EXPECT_EQ(host.send(HOST_CMD_GET_ISP_PARAM, 0, day), 0);
    // The answer comes back in the record that was sent. It held 0 before and now holds 1, so the
    // value was really written.
    EXPECT_EQ(day.value, 1);
    // The higher gain turns the day state from 1 to 0, as the next request shows.
    board::setSensorGain(0, 50);
    EXPECT_EQ(host.send(HOST_CMD_GET_ISP_PARAM, 0, day), 0);
    EXPECT_EQ(day.value, 0);

    constexpr const char *whiteLight = "/dev/DDM/pwmLight 0x40014700";
    EXPECT_EQ(host.send(HOST_CMD_CAPT_LIGHT_CTRL, 0, CAPT_LIGHT_PRM{0, 130}), 0);
    ASSERT_EQ(board::calls(whiteLight).size(), 1U);
    // The level of 130 is cut to 100 before it reaches the device.
    EXPECT_EQ(board::calls(whiteLight)[0].argument[0], 100);
    EXPECT_EQ(host.send(HOST_CMD_CAPT_LIGHT_CTRL, 1, CAPT_LIGHT_PRM{0, 80}), 0);
    // The limit of this light is lower: the requested 80 becomes 50.
    EXPECT_EQ(VI_FRAME_GetLightLevel(1), 50); // a strobe
    EXPECT_EQ(host.send(HOST_CMD_CAPT_LIGHT_CTRL, 3, CAPT_LIGHT_PRM{0, 1}), -1);
}

TEST(Capture, RefusesWhatTheBoardCannotDo)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    // Two command numbers that the host interface must refuse.
    EXPECT_EQ(host.send(0x80010007), -1);
    EXPECT_EQ(host.send(0x80070004), -1);
    // These commands need a record behind them. Sent without one they must be refused and not read
    // from nothing.
    for (u32 cmd : {HOST_CMD_CAPT_SET_MIRROR, HOST_CMD_CAPT_SET_WDR, HOST_CMD_CAPT_SET_CALIB_PARAM,
                    HOST_CMD_CAPT_LIGHT_CTRL, HOST_CMD_SET_ISP_PARAM, HOST_CMD_GET_ISP_PARAM})
        EXPECT_EQ(host.send(cmd), -1) << std::hex << cmd;
    EXPECT_EQ(host.send(HOST_CMD_SENSOR_START, 1), 0); // a refusal of the driver is only logged

    // The same command on the same channel that succeeded for board 108 is refused for board 123.
    host.para.boardType = 123;
    EXPECT_EQ(host.send(HOST_CMD_SENSOR_START, 1), -1);
}

TEST(Capture, RefusesAFourthCamera)
{
    // Set before the host is made, so that its start finds four sensors.
    board::hardware().sensorCount = 4;
    EXPECT_EQ(TestHost().start(), -1);
}

TEST(Capture, ShellCommandsReachTheCameras)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    // The name of a command may be in upper or lower case but must be complete: "set" is not taken
    // for "setisp". A missing value and an empty line are refused too.
    constexpr struct {
        const char *text;
        i32 result;
    } cases[] = {{"SETISP 0 144 41", 0}, {"setisp 0 144", -1},  {"set 0 144 42", -1}, {"", -1},
                 {"icr 0 2", 0},         {"sensctrl 0 stop", 0}};
    for (auto [text, result] : cases) {
        // The function takes a writable text, so each command is copied out of the constant table.
        std::string command = text;
        EXPECT_EQ(Capt_drvProcProcess(command.data()), result) << text;
    }
    // The value is 41 and not 42, so the refused "set" changed nothing.
    EXPECT_EQ(ispValue(0, 144), 41U);
    EXPECT_EQ(board::calls("/dev/DDM/icr 0x40044901").back().word(), 0U); // only 1 opens the filter
    EXPECT_FALSE(g_stCaptDrvCtrl.chn[0].started);

    // The count below must hold the register reads alone, without those of the commands before.
    board::clearCalls();
    std::string endless = "getreg 1 fff0 4000000000";
    EXPECT_EQ(Capt_drvProcProcess(endless.data()), 0);
    // From fff0 to ffff there are 16 addresses. The huge count must end there and neither wrap
    // round to address 0 nor run on.
    EXPECT_EQ(board::callCount("vendor_isp_get_common"), 16U) << "up to the last address";
}
