// A sensor that falls silent: restart, recovery, and the request for a reboot.
#include <gtest/gtest.h>

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "capture/camera_supervision.h"
#include "capture/capt_drv.h"
#include "dsp/capture.h"
#include "system/softdog.h"
#include "tests/capture/capture_calls.h"
#include "tests/support/test_host.h"

namespace {

/** Stops the camera from within the event, as a host may. */
void receive(HostEvent &event)
{
    if (event.info.type == STREAM_ELEMENT_REBOOT_REQUEST) {
        EXPECT_EQ(TestHost::send(HOST_CMD_CAPT_STOP, 0), 0);
    }
}

u32 restarts()
{
    return board::callCount("hd_videocap_close");
}

class SilentSensor : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(host.startCameras(), 0);
        board::clearCalls();
    }

    /** Since the call before. */
    u32 rebootRequests() { return host.takeEvents(STREAM_ELEMENT_REBOOT_REQUEST).size(); }
    u32 alarms() { return host.takeEvents(STREAM_ELEMENT_SOFTDOG_ALARM).size(); }

    TestHost host{108, receive};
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
    EXPECT_EQ(alarms(), 1U);
    Capt_drvNoSingalCheck(0);
    SoftDog_tskProc();
    EXPECT_EQ(alarms(), 0U);
    EXPECT_EQ(restarts(), 1U);
    EXPECT_EQ(rebootRequests(), 0U);
}

TEST_F(SilentSensor, IsReportedWhenItStaysSilentFor15Seconds)
{
    Capt_drvNoSingalCheck(0);
    board::setSignal(0, board::Signal::Lost);
    Capt_drvNoSingalCheck(0);
    board::advanceClock(10000);
    Capt_drvNoSingalCheck(0);
    EXPECT_EQ(restarts(), 1U);
    EXPECT_EQ(rebootRequests(), 0U);
    board::advanceClock(5000);
    Capt_drvNoSingalCheck(0);
    EXPECT_EQ(rebootRequests(), 1U);
    EXPECT_FALSE(g_stCaptDrvCtrl.chn[0].started);

    // The host stopped it in time: nobody waits for its pictures.
    EXPECT_EQ(Capt_drvCheckReboot(0), 0);
    EXPECT_EQ(rebootRequests(), 0U);
}
