// How far away a face is, by its places in the pictures of both cameras.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/face.h"
#include "face/dfr_depth.h"
#include "soc/stereo_library.h"
#include "tests/support/test_host.h"

namespace {

// With a focal length of 1000 and cameras 0.05 apart, the distance is 1000 * 0.05 / shift: 1 for
// 50 pixels and 2 for 25.
constexpr DFR_CALIB_PARAM calibration()
{
    DFR_CALIB_PARAM calib = {};
    calib.left_cam_k[0] = 1000;
    calib.extrinsic_T[0] = 0.05;
    return calib;
}

/** Of a face that stands so many pixels farther left in the infrared picture. */
i32 measure(float shift, float &distance)
{
    // Must be the width that the test gives to Dfr_DepthResolution. Points are fractions of the
    // picture, and the shift in pixels is turned into one by this value.
    constexpr float width = 2000;
    const NORM_RECT rect = {0.4F, 0.4F, 0.2F, 0.3F};
    const SAL_VideoPoint visible[5] = {{0.45F, 0.5F}, {0.55F, 0.5F}};
    SAL_VideoPoint infrared[5] = {{0.45F, 0.5F}, {0.55F, 0.5F}};
    for (SAL_VideoPoint &point : infrared)
        point.x -= shift / width;
    return Dfr_DepthProc(&rect, infrared, &rect, visible, &distance);
}

// Gives zeros if the library was never configured or the argument has another size.
FACE_DEPTH_INST_PARAM lastTuning()
{
    FACE_DEPTH_CONFIG config = {};
    const auto calls = board::calls("ZORFACE_DEPTH_SetConfig");
    if (!calls.empty() && calls.back().argument.size() == sizeof(config))
        memcpy(&config, calls.back().argument.data(), sizeof(config));
    return config.inst;
}

class FaceDepth : public testing::Test {
protected:
    TestHost host{108};
};

} // namespace

TEST_F(FaceDepth, ComesFromTheShiftBetweenTheCameras)
{
    const DFR_CALIB_PARAM calib = calibration();
    float distance = 0;
    EXPECT_EQ(Dfr_DepthParam(&calib), -1) << "this board may have no library";
    ASSERT_EQ(Dfr_DepthCreate(), 0);
    Dfr_DepthResolution(2000, 1000);
    EXPECT_EQ(measure(50, distance), 0);
    EXPECT_EQ(distance, 1000) << "not calibrated";

    // A calibration that the library refuses must not count: the next measurement still gives the
    // 1000 of an uncalibrated pair.
    board::failNext("ZORFACE_DEPTH_SetConfig");
    EXPECT_EQ(Dfr_DepthParam(&calib), -1);
    EXPECT_EQ(measure(50, distance), 0);
    EXPECT_EQ(distance, 1000);

    ASSERT_EQ(Dfr_DepthParam(&calib), 0);
    EXPECT_EQ(measure(50, distance), 0);
    EXPECT_NEAR(distance, 1, 1e-3);
    EXPECT_EQ(measure(25, distance), 0);
    EXPECT_NEAR(distance, 2, 1e-3);

    board::failNext("ZORFACE_DEPTH_Process");
    // The failed call must leave the caller's variable alone, which still holds the 2 of the
    // measurement before.
    EXPECT_EQ(measure(50, distance), -1);
    EXPECT_NEAR(distance, 2, 1e-3) << "the last one stays";
    EXPECT_EQ(measure(50, distance), 0);
    EXPECT_NEAR(distance, 1, 1e-3);
    const NORM_RECT rect = {};
    const SAL_VideoPoint points[5] = {};
    EXPECT_EQ(Dfr_DepthProc(&rect, points, &rect, nullptr, &distance), -1);
}

TEST_F(FaceDepth, ACalibrationResetsTheTuning)
{
    const DFR_CALIB_PARAM calib = calibration();
    ASSERT_EQ(Dfr_DepthCreate(), 0);
    ASSERT_EQ(Dfr_DepthParam(&calib), 0);
    const FACE_DEPTH_INST_PARAM tuning = {1, 2, 3, 4, 5};
    EXPECT_EQ(Dfr_DepthInstParam(&tuning), 0);
    EXPECT_EQ(lastTuning().criticalWidth, 5);
    // Calibrating again sends a whole configuration, and its tuning is the default one, not the
    // five values set above.
    ASSERT_EQ(Dfr_DepthParam(&calib), 0);
    EXPECT_EQ(lastTuning().yaw, 0);
    EXPECT_EQ(lastTuning().widthChannel, 1);
    EXPECT_EQ(lastTuning().criticalWidth, 0.01);
}

TEST_F(FaceDepth, ReachesTheHostWithThePerson)
{
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    board::setFaces({{.x = 200, .y = 300, .size = 320, .identity = 71}});
    const auto start = [&](u32 runStatus) {
        DfrFdStartParam prm = {};
        prm.runStatus = runStatus;
        prm.depth = 1;
        ASSERT_EQ(host.send(HOST_CMD_DFR_FACE_DETECT, 0, prm), 0);
    };
    // Waits for the next recognised person and takes the distance from that result.
    const auto nextDistance = [&] {
        return host.waitFor(STREAM_ELEMENT_FR_RESULT).as<DFR_1VN_RESULT>().faceDistance;
    };
    start(DFR_RUN_ALL);
    // The host has not sent a calibration yet, so the person arrives with the fixed value 1000.
    EXPECT_EQ(nextDistance(), 1000);
    start(DFR_RUN_STOPPED);

    double calib[sizeof(DFR_CALIB_PARAM) / sizeof(double)]; // the factory's values, in its order
    // The factory keeps each value as a whole number, moved by 2000 and multiplied by a million:
    // 2000050000 stands for 0.05.
    for (size_t i = 0; i < std::size(calib); i++)
        calib[i] = board::factoryRecord().values[i] / 1e6 - 2000;
    DFR_CALIB_PARAM prm;
    // The copy below fills the structure in one go, which is right only while it has the size of
    // the plain row of doubles.
    static_assert(sizeof(prm) == sizeof(calib));
    memcpy(&prm, calib, sizeof(prm));
    ASSERT_EQ(host.send(HOST_CMD_CAPT_SET_CALIB_PARAM, 0, prm), 0);
    start(DFR_RUN_ALL);
    // Persons with the distance before may still be on their way.
    const auto becomes = [&](float distance) {
        // Looks at up to ten results, so that a few old ones can pass without failing the test.
        for (u32 i = 0; i < 10; i++)
            if (std::abs(nextDistance() - distance) < 0.05F)
                return true;
        return false;
    };
    EXPECT_TRUE(becomes(0.9F));
    board::setInfraredShift(22); // half of the usual one
    // The distance goes with the inverse of the shift, so half the shift doubles 0.9 to 1.8.
    EXPECT_TRUE(becomes(1.8F));
}
