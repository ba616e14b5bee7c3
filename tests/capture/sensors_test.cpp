// Standby of each sensor, and what only the OS02K10 can do.
#include <gtest/gtest.h>

#include "board/capture/camera.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "capture/sensors/sensor_driver.h"
#include "capture/sensors/sensor_reg.h"
#include "capture/sensors/sensor_standby.h"
#include "capture/vi_isif.h"
#include "capture/vi_os02k10.h"
#include "tests/capture/vi_support.h"

namespace {

// Drives the sensor functions against a simulated camera and checks them by the registers they
// leave and by whether frames go on. Time is the board's own clock, moved by hand, so no test
// waits for real frames. The Os02k10 tests share a fixture that sets up a board with two such
// sensors.
u32 registerOf(u32 chan, u32 address)
{
    u32 value = 0;
    EXPECT_EQ(dsp::readSensorReg(chan, address, &value), 0);
    return value;
}

bool givesFrames(u32 chan)
{
    u64 before = board::frameNumber(chan);
    // One second of simulated time; without it the frame number could not grow.
    board::advanceClock(1000);
    return board::frameNumber(chan) > before;
}

TEST(Sensors, StopTheirFramesInStandby)
{
    board::runCamera(0, true);
    for (auto setStandby : {VI_IMX307_SetStandby, VI_OS02K10_SetStandby, VI_OS02D10_SetStandby,
                            VI_OS02H10_SetStandby}) {
        EXPECT_TRUE(givesFrames(0));
        EXPECT_EQ(setStandby(0, 1), 0);
        EXPECT_FALSE(givesFrames(0));
        // The first wake-up fails at the sensor write and has to say so; the second one works.
        // That frames really return is checked at the start of the next round, and after the loop
        // for the last sensor.
        board::failNext("vendor_isp_set_common");
        EXPECT_EQ(setStandby(0, 0), -1);
        EXPECT_EQ(setStandby(0, 0), 0);
    }
    EXPECT_TRUE(givesFrames(0));
}

TEST(Sensors, RunOnWithoutWhatTheyLack)
{
    constexpr u32 unknown = 7;
    // The cast gives both list elements one type, which the deduced initializer list needs.
    for (u32 sensor : {u32(VI_SENSOR_OS05A20), unknown}) {
        VI_COMMON_SetAbility(0, VI_SENSOR_ID, &sensor, sizeof(sensor), VI_DATA_INT);
        SOC_CAPTURE_DRIVER driver;
        EXPECT_EQ(dsp::describeSensor(0, &driver), sensor != unknown);
        EXPECT_EQ(VI_ISIF_StopSensor(0), 0);
        EXPECT_EQ(VI_ISIF_StartSensor(0), 0);
        EXPECT_EQ(VI_ISIF_ReSetSensorReg(0), 0);
        // Success here means that nothing was done: neither sensor got a single write.
        EXPECT_EQ(board::callCount("vendor_isp_set_common"), 0U);
    }
}

class Os02k10 : public testing::Test {
protected:
    void SetUp() override
    {
        useBoard(105, 2); // two of them: visible and infrared
        ASSERT_EQ(VI_COMMON_Init(), 0);
    }
};

TEST_F(Os02k10, MirrorsAndTakesTheFrameSync)
{
    EXPECT_EQ(dsp::writeSensorReg(0, 0x3820, 0x03), 0);
    EXPECT_EQ(VI_OS02K10_SetMirror(0, 1), 0);
    EXPECT_EQ(registerOf(0, 0x3820), 0x03U);
    // From 0x03 to 0x0D bits 2 and 3 come on, bit 1 goes off and bit 0 stays.
    EXPECT_EQ(VI_OS02K10_SetMirror(0, VI_MIRROR_BOTH), 0);
    EXPECT_EQ(registerOf(0, 0x3820), 0x0DU);

    EXPECT_EQ(VI_OS02K10_FsinOpen(0), 0);
    EXPECT_EQ(registerOf(0, 0x383E), 0x81U);
    EXPECT_EQ(VI_OS02K10_FsinClose(0), 0);
    EXPECT_EQ(registerOf(0, 0x383E), 0x00U);
}

TEST_F(Os02k10, LooksForMotionAsSensitivelyAsTheLightAllows)
{
    auto sensitivityAt = [](u32 gain) {
        // The model takes the gain first; the update after it turns the model into the register
        // value.
        VI_OS02K10_MdUpdateModel(gain);
        VI_OS02K10_MdUpdateSen();
        return registerOf(0, 0x4383);
    };
    VI_OS02K10_MdReSetSen(0);
    EXPECT_EQ(VI_OS02K10_MdSetLevel(0, 9), 0); // taken as 6
    EXPECT_EQ(VI_OS02K10_MdSetLevel(VI_CHN_MAX, 1), -1);
    // The step lies between gains 28 and 29: more gain means a noisier picture, and the register
    // falls from 18 to 6.
    EXPECT_EQ(sensitivityAt(28), 18U);
    EXPECT_EQ(sensitivityAt(29), 6U);

    // The same value is not written again.
    u32 written = board::callCount("vendor_isp_set_common");
    EXPECT_EQ(sensitivityAt(40), 6U);
    EXPECT_EQ(board::callCount("vendor_isp_set_common"), written);
}

TEST_F(Os02k10, ReportsEachMotionOnce)
{
    board::runCamera(0, true);
    VI_OS02K10_MdUpdateSen();
    // Neither value is a real answer. Without motion the result is overwritten with 0, while the
    // channel keeps its 7.
    u32 result = 5;
    u32 chan = 7;
    EXPECT_EQ(VI_OS02K10_MdGetResult(&result, &chan), 0);
    EXPECT_EQ(result, 0U);
    EXPECT_EQ(chan, 7U);

    // The flag in 0x4387 announces a motion; 0x4397 holds the high byte and 0x4396 the low one,
    // together 0x1234.
    for (auto [address, value] : {std::pair{0x4387, 1}, {0x4396, 0x34}, {0x4397, 0x12}})
        dsp::writeSensorReg(0, address, value);
    EXPECT_EQ(VI_OS02K10_MdGetResult(&result, &chan), 0);
    EXPECT_EQ(result, 0x1234U);
    EXPECT_EQ(chan, 0U);
    // Reading the result consumed it, though nobody changed the registers in between.
    EXPECT_EQ(VI_OS02K10_MdGetResult(&result, &chan), 0);
    EXPECT_EQ(result, 0U);
    EXPECT_EQ(VI_OS02K10_MdGetResult(nullptr, &chan), -1);
}

} // namespace
