// What each board's cameras are and may do.
#include "board/device/control.h"
#include "capture/camera_abilities.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "tests/capture/vi_support.h"

namespace {

struct Camera {
    u32 sensor;
    u32 isMaster;
    u32 hasShdr;
    u32 hasFrameSync;
    u32 hasFusion;

    // Lets a whole camera be compared in one check, and the output operator below names its fields
    // when that check fails.
    bool operator==(const Camera &) const = default;
};

std::ostream &operator<<(std::ostream &out, const Camera &camera)
{
    return out << "sensor " << camera.sensor << " master " << camera.isMaster << " SHDR "
               << camera.hasShdr << " frame sync " << camera.hasFrameSync << " fusion "
               << camera.hasFusion;
}

Camera cameraOf(u32 chan)
{
    return {dsp::viAbility(chan, VI_SENSOR_ID), dsp::viAbility(chan, VI_IS_MASTER),
            dsp::viAbility(chan, VI_IS_SUPPORT_SHDR), dsp::viAbility(chan, VI_IS_SUPPORT_FSIN),
            dsp::viAbility(chan, VI_IS_SUPPORT_EIF)};
}

// If the ability is refused the text stays "not set", so a failed comparison shows a readable
// value.
std::string pathOf(u32 chan, VI_ABILITY id)
{
    char path[VI_PATH_SIZE] = "not set";
    u32 length;
    VI_COMMON_GetAbility(chan, id, path, &length);
    return path;
}

void reportSensor(const std::string &text)
{
    // The file is replaced as a whole and closed at the end of the statement, so the text is
    // complete before the next call reads it.
    std::ofstream(board::machinePath("/proc/sensor/info")) << text;
}

TEST(CameraAbilities, FollowTheBoardType)
{
    // Channel 0 is the visible camera and channel 1 the infrared one. The numbers follow the
    // fields of Camera: {109, 1, 1, 0, 1} is sensor 109 as master, with SHDR and fusion but no
    // frame sync.
    const struct {
        std::vector<u32> boards;
        Camera visible;
        Camera infrared;
    } rows[] = {
        {{0, 105, 107, 123, 127, 132}, {105, 1, 1, 0, 0}, {105, 1, 0, 0, 0}},
        {{101, 102, 103, 104}, {103, 1, 0, 0, 0}, {103, 1, 0, 0, 0}},
        {{106, 118}, {51, 0, 1, 0, 0}, {51, 0, 0, 1, 0}},
        {{40, 108, 119, 130}, {51, 0, 1, 0, 1}, {51, 0, 0, 1, 0}},
        {{100, 125}, {109, 1, 1, 0, 1}, {109, 1, 0, 1, 0}},
        {{120, 129, 131}, {109, 1, 1, 0, 1}, {109, 1, 0, 0, 0}},
        {{121, 122, 126, 128}, {109, 1, 1, 0, 0}, {109, 1, 0, 0, 0}},
        {{124}, {109, 1, 1, 1, 0}, {105, 1, 0, 0, 0}},
    };
    for (const auto &row : rows) {
        for (u32 boardType : row.boards) {
            useBoard(boardType, 2);
            // Runs again for each board in the same process, so abilities of the board before must
            // not show through.
            ASSERT_EQ(VI_COMMON_Init(), 0) << boardType;
            EXPECT_EQ(cameraOf(0), row.visible) << "board " << boardType;
            EXPECT_EQ(cameraOf(1), row.infrared) << "board " << boardType;
        }
    }
}

TEST(CameraAbilities, FollowTheFittedSensorOnTheBoardWithTwoKinds)
{
    useBoard(108, 2);
    reportSensor("os02h10");
    ASSERT_EQ(VI_COMMON_Init(), 0);
    // The table above has sensor 51 as a slave for board 108. The reported sensor turns this into
    // 109 as master, while frame sync stays.
    EXPECT_EQ(cameraOf(1), (Camera{109, 1, 0, 1, 0}));
    EXPECT_EQ(pathOf(0, VI_ISP_SHDR_READ_DIR), "/home/config/7v_isp_config/isp_os02h10_wdr_0.cfg");
    EXPECT_EQ(pathOf(0, VI_ISP_HG_LOCAL_DIR), "/home/config/isp/imx307_nt/isp_imx307_0_HG.cfg");

    reportSensor("os02h10\n"); // not as the driver writes it
    // The text is compared in full, so one line break more is enough for the sensor to be unknown,
    // and the answer is 0.
    EXPECT_EQ(VI_COMMON_GetSensorType(), 0);
}

TEST(CameraAbilities, LeaveTheUsbCameraOutAndRefuseAFourthCamera)
{
    useBoard(40, 3);
    ASSERT_EQ(VI_COMMON_Init(), 0);
    // With three cameras the USB one is not counted, yet channel 2 still answers with its mode.
    EXPECT_EQ(VI_COMMON_GetChanMaxNum(), 2U);
    EXPECT_EQ(dsp::viAbility(2, VI_MODE_TYPE), VI_MODE_USB_CAMERA);

    useBoard(125, 4);
    EXPECT_EQ(VI_COMMON_Init(), -1);
}

TEST(CameraAbilities, StartTheIspScriptWithTheFittedSensors)
{
    useBoard(124, 1);
    ASSERT_EQ(VI_COMMON_Init(), 0);
    // The first two arguments are the board type and the sensor of the visible camera, which for
    // board 124 is 109 in the table above.
    EXPECT_EQ(board::shellCommands(),
              std::vector<std::string>{"/home/zor/dsp/isp/isp_start.sh 124 109 0 0"});
}

TEST(CameraAbilities, KeepTheirValueWhenANewOneIsRefused)
{
    useBoard(124, 1);
    ASSERT_EQ(VI_COMMON_Init(), 0);
    std::string path = pathOf(0, VI_ISP_LINEAR_LOCAL_DIR);
    // Both attempts fail, and the reads below must find the earlier values. A refusal has to be
    // decided before anything is written.
    EXPECT_EQ(VI_COMMON_SetAbility(0, VI_SENSOR_ID, "x", 2, VI_DATA_STRING), -1);
    EXPECT_EQ(VI_COMMON_SetAbility(0, VI_ISP_LINEAR_LOCAL_DIR, "x", 2, VI_DATA_STRING), -1);
    EXPECT_EQ(dsp::viAbility(0, VI_SENSOR_ID), 109U);
    EXPECT_EQ(pathOf(0, VI_ISP_LINEAR_LOCAL_DIR), path);

    u32 value;
    u32 length;
    EXPECT_EQ(VI_COMMON_GetAbility(0, VI_AF_TYPE, &value, &length), -1); // never set
    // VI_CHN_MAX and VI_ABILITY_MAX are the first values past their ranges, so these two calls
    // test the upper limits exactly.
    EXPECT_EQ(VI_COMMON_GetAbility(VI_CHN_MAX, VI_SENSOR_ID, &value, &length), -1);
    EXPECT_EQ(VI_COMMON_GetAbility(0, VI_ABILITY_MAX, &value, &length), -1);
    EXPECT_EQ(VI_COMMON_PrintAbility(), 0);
}

} // namespace
