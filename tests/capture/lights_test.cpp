// What reaches the board driver's nodes for lights, panel, infrared cut and sensor reset.
#include "board/device/control.h"
#include "capture/lights.h"

#include <gtest/gtest.h>

#include "capture/camera_abilities.h"
#include "tests/support/test_host.h"

namespace {

// Calls the HAL functions for lights, panel, infrared cut and reset, then looks up what the
// simulated board recorded. Each string here is a lookup key of node and request number, and both
// parts have to match a recorded call. The board type in the init parameters decides which node
// and request a light uses, so the tests change it between calls without a new start.
constexpr const char *white = "/dev/DDM/pwmLight 0x40014700";
constexpr const char *infrared = "/dev/DDM/pwmIR 0x40014E00";
constexpr const char *frequency = "/dev/DDM/pwmIR 0x40044E01";
constexpr const char *strobeOn = "/dev/DDM/vsync 0x5602";
constexpr const char *strobeOff = "/dev/DDM/vsync 0x5603";
constexpr const char *lowTime = "/dev/DDM/vsync 0x40045600";
constexpr const char *delayTime = "/dev/DDM/vsync 0x40045601";
constexpr const char *panelPower = "/dev/DDM/misc 0x40084D0C";
constexpr const char *backlight = "/dev/DDM/backlight 0x40014200";
constexpr const char *cutFilter = "/dev/DDM/icr 0x40044901";

/** The newest argument of a request; light levels have one byte, others four. */
u32 lastWord(const char *request)
{
    std::vector<board::Call> calls = board::calls(request);
    // No expected value equals ~0U, so a request that was never sent fails the comparison instead
    // of reading outside an empty list.
    if (calls.empty())
        return ~0U;
    const std::vector<u8> &argument = calls.back().argument;
    return argument.size() == 1 ? argument[0] : calls.back().word();
}

} // namespace

TEST(Lights, EachBoardDrivesItsInfraredLightInItsWay)
{
    // The temporary host ends with this statement. The parameters live outside it, so the
    // reference stays valid and the HAL functions see what is written through it.
    DSP_INIT_PARA &para = TestHost().para;
    EXPECT_EQ(HAL_flashlight(0, 40), 0);
    EXPECT_EQ(lastWord(white), 40U);

    para.boardType = 106; // frame-sync strobe
    u32 fps = 0;
    EXPECT_EQ(HAL_flashlight(1, 40), 0);
    EXPECT_EQ(HAL_flashlight(1, 0), 0);
    EXPECT_EQ(board::callCount(strobeOn), 1U);
    EXPECT_EQ(board::callCount(strobeOff), 1U);
    // A rate of 25 is accepted without a new low time, while 30 sends both times. The rate read
    // back below is 25 all the same.
    EXPECT_EQ(HAL_setIrLightFreq(25), 0);
    EXPECT_EQ(board::callCount(lowTime), 0U);
    EXPECT_EQ(HAL_setIrLightFreq(30), 0);
    EXPECT_EQ(lastWord(lowTime), 6330U);
    EXPECT_EQ(lastWord(delayTime), 16000U);
    EXPECT_EQ(HAL_getIrLightFreq(&fps), 0);
    EXPECT_EQ(fps, 25U);
    EXPECT_EQ(HAL_IsLightSupportFsin(), 1U);

    para.boardType = 103; // PWM
    // A value that no rate here uses: the getter succeeds on this board but leaves the variable as
    // it was.
    fps = 7;
    EXPECT_EQ(HAL_flashlight(1, 60), 0);
    EXPECT_EQ(lastWord(infrared), 60U);
    EXPECT_EQ(HAL_setIrLightFreq(30), 0);
    EXPECT_EQ(board::callCount(frequency), 0U);
    EXPECT_EQ(HAL_getIrLightFreq(&fps), 0);
    EXPECT_EQ(fps, 7U);
    EXPECT_EQ(HAL_IsLightSupportFsin(), 0U);

    para.boardType = 125; // PWM with frequency
    EXPECT_EQ(HAL_setIrLightFreq(30), 0);
    EXPECT_EQ(lastWord(frequency), 30U);
    EXPECT_EQ(HAL_getIrLightFreq(&fps), 0);
    EXPECT_EQ(fps, 30U);
    EXPECT_EQ(HAL_getIrLightFreq(nullptr), -1);
}

TEST(Lights, Board124HasOneLevelForEachFrameRate)
{
    DSP_INIT_PARA &para = TestHost(124).para;
    u32 sensor = VI_SENSOR_OS02H10;
    VI_COMMON_SetAbility(0, VI_SENSOR_ID, &sensor, sizeof(sensor), VI_DATA_INT);
    // The level follows the video standard, not the brightness asked for: 50 becomes 95 with
    // standard 1 and 78 with standard 0. Only a brightness of 0 goes through as it is, to switch
    // the light off.
    para.viChnPrm[0].videoStandard = 1;
    EXPECT_EQ(HAL_flashlight(0, 50), 0);
    EXPECT_EQ(lastWord(infrared), 95U);
    para.viChnPrm[0].videoStandard = 0;
    EXPECT_EQ(HAL_flashlight(0, 50), 0);
    EXPECT_EQ(lastWord(infrared), 78U);
    EXPECT_EQ(HAL_flashlight(0, 0), 0);
    EXPECT_EQ(lastWord(infrared), 0U);
}

TEST(Lights, PanelAndBacklight)
{
    board::setNodeThere("/dev/DDM/backlight", false);
    EXPECT_EQ(HAL_backLight(70), -1) << "the light is dark: no success";
    board::setNodeThere("/dev/DDM/backlight", true);
    EXPECT_EQ(HAL_backLight(70), 0);
    // The backlight node is open since the call before, so this one sends no panel power. That
    // makes two in all: one for the failed open, one for the successful one.
    EXPECT_EQ(HAL_backLight(71), 0);
    EXPECT_EQ(lastWord(backlight), 71U);
    EXPECT_EQ(board::callCount(panelPower), 2U) << "with each try to open the light, not later";
    EXPECT_EQ(lastWord(panelPower), 0x0100U);
}

TEST(Lights, InfraredCutResetAndMotionPin)
{
    EXPECT_EQ(HAL_SwitchIcr(1), 0);
    EXPECT_EQ(lastWord(cutFilter), 1U);
    // Fails a single request; the failure after it comes from the missing node.
    board::failNext(cutFilter);
    EXPECT_EQ(HAL_SwitchIcr(0), -1);
    board::setNodeThere("/dev/DDM/icr", false);
    EXPECT_EQ(HAL_SwitchIcr(0), -1);

    EXPECT_EQ(HAL_sensorReset(1), 0);
    std::vector<board::Call> resets = board::calls("/dev/DDM/reset 0x40085201");
    // One reset is one request with two words, at byte offsets 0 and 4.
    ASSERT_EQ(resets.size(), 1U);
    EXPECT_EQ(resets[0].word(0), 3U);
    EXPECT_EQ(resets[0].word(4), 2U);

    u32 pin = 0;
    board::setMotionPin(1);
    EXPECT_EQ(HAL_MdGetPinValue(&pin), 0);
    EXPECT_EQ(pin, 1U);
    EXPECT_EQ(HAL_MdGetPinValue(nullptr), -1);
}

TEST(Lights, ARefusedRequestIsAFailure)
{
    DSP_INIT_PARA &para = TestHost().para;
    const struct {
        u32 boardType;
        u32 chan;
        const char *request;
    } cases[] = {{108, 0, white}, {106, 1, strobeOn}, {103, 1, infrared}};
    for (const auto &c : cases) {
        para.boardType = c.boardType;
        board::failNext(c.request);
        EXPECT_EQ(HAL_flashlight(c.chan, 50), -1) << c.request;
        // The same level again has to reach the node: a refused call must not be remembered as
        // done.
        EXPECT_EQ(HAL_flashlight(c.chan, 50), 0) << c.request;
    }
}
