// A sensor that falls silent: restart, recovery, and the request for a reboot.
#include <gtest/gtest.h>

#include <atomic>

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "capture/camera_supervision.h"
#include "capture/capt_drv.h"
#include "system/softdog.h"
#include "tests/capture/started_board.h"

namespace {

std::atomic<u32> rebootRequests;
std::atomic<u32> alarms;

/** Stops the camera from within the event, as a host may. */
void receive(DSP_CB_INFO *info, void *, u32)
{
    if (info->type == STREAM_ELEMENT_REBOOT_REQUEST) {
        rebootRequests++;
        EXPECT_EQ(command(HOST_CMD_CAPT_STOP, 0), 0);
    }
    alarms += info->type == STREAM_ELEMENT_SOFTDOG_ALARM;
}

u32 restarts()
{
    return board::callCount("hd_videocap_close");
}

class SilentSensor : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(startBoard(108, receive), 0);
        ASSERT_EQ(command(HOST_CMD_CAPT_START, 0), 0);
        ASSERT_EQ(command(HOST_CMD_CAPT_START, 1), 0);
        board::clearCalls();
    }
};

} // namespace

TEST_F(SilentSensor, IsRestartedAfterFiveMisses)
{
    board::setSignal(0, board::Signal::LostUntilRestart);
    Capt_drvNoSingalCheck(0); // the first look still sees the frames since the start
    EXPECT_EQ(restarts(), 0U);
    Capt_drvNoSingalCheck(0);
    EXPECT_EQ(captureCalls(), (Lines{"stop 60000001", "close 60000001", "open 20000100 20000001",
                                     "start 60000001"}));
    EXPECT_TRUE(board::givesFrames(0));

    SoftDog_tskProc();
    EXPECT_EQ(alarms, 1U);
    Capt_drvNoSingalCheck(0);
    SoftDog_tskProc();
    EXPECT_EQ(alarms, 1U);
    EXPECT_EQ(restarts(), 1U);
    EXPECT_EQ(rebootRequests, 0U);
}

TEST_F(SilentSensor, IsReportedWhenItStaysSilentFor15Seconds)
{
    Capt_drvNoSingalCheck(0);
    board::setSignal(0, board::Signal::Lost);
    Capt_drvNoSingalCheck(0);
    board::advanceClock(10000);
    Capt_drvNoSingalCheck(0);
    EXPECT_EQ(restarts(), 1U);
    EXPECT_EQ(rebootRequests, 0U);
    board::advanceClock(5000);
    Capt_drvNoSingalCheck(0);
    EXPECT_EQ(rebootRequests, 1U);
    EXPECT_FALSE(g_stCaptDrvCtrl.chn[0].started);

    // The host stopped it in time: nobody waits for its pictures.
    EXPECT_EQ(Capt_drvCheckReboot(0), 0);
    EXPECT_EQ(rebootRequests, 1U);
}
