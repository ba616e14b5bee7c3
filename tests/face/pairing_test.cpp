// Which faces of the two cameras belong together, and where the other camera sees a face.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <ostream>
#include <sstream>

#include "board/device/control.h"
#include "face/depth/calibration_check.h"
#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "platform/status.h"
#include "tests/support/test_host.h"

namespace {

constexpr DfrFaceRec someFace = {
    0, {0.5F, 0.4F, 0.2F, 0.3F}, {{0.55F, 0.5F}, {0.65F, 0.5F}, {0.6F, 0.55F}, {}, {}}, 0, 7};
constexpr float shift = 0.025F; // of a face at 1 metre, in pictures 2000 pixels wide

DFR_CALIB_PARAM calibration()
{
    DFR_CALIB_PARAM calib = {};
    calib.left_cam_k[0] = 1000;
    calib.extrinsic_T[0] = 0.05;
    return calib;
}

class FacePairing : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(Dfr_CablicCreate(), 0);
        Dfr_CablicResolution(2000, 1000);
        const float metre = 1;
        Dfr_CablicDistance(&metre);
    }

    static void calibrate()
    {
        const DFR_CALIB_PARAM calib = calibration();
        ASSERT_EQ(Dfr_CablicParam(&calib), 0);
    }

    /** The place in the other picture, from left to right. */
    static float carried(NORM_RECT rect, i32 direction)
    {
        NORM_RECT other = {};
        EXPECT_EQ(Dfr_CablicRectReserve(&rect, &other, direction), 0);
        EXPECT_EQ(other.w, rect.w);
        return other.x;
    }

    static u32 isCalibrated()
    {
        u32 enable = 9;
        EXPECT_EQ(Dfr_CablicJudge(&enable), 0);
        return enable;
    }

    TestHost host{108};
};

std::string fileText(const std::string &path)
{
    std::ifstream file(board::machinePath(path));
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
}

} // namespace

TEST_F(FacePairing, WithoutACalibrationAnyTwoFacesPair)
{
    EXPECT_EQ(isCalibrated(), 0U);
    i32 pairs = 0;
    EXPECT_EQ(Dfr_CablicMatch(&someFace, &someFace, &pairs), 0);
    EXPECT_EQ(pairs, 1);
    FACE_PROJ_INPUT in = {};
    in.left.faceNum = 1;
    FACE_PROJ_OUTPUT out = {};
    out.pairs = 5;
    EXPECT_EQ(Dfr_CablicEngProcess(&in, &out), 0);
    EXPECT_EQ(out.pairs, 0) << "one camera sees nobody";

    EXPECT_FLOAT_EQ(carried(someFace.rect, 1), 0.45F);
    EXPECT_FLOAT_EQ(carried(someFace.rect, 0), 0.55F);
    EXPECT_FLOAT_EQ(carried({0.9F, 0.4F, 0.2F, 0.3F}, 0), 0.8F) << "it stays in the picture";
    DfrFaceRec other = {};
    EXPECT_EQ(Dfr_CablicReserve(&someFace, &other, 1), -1);
}

TEST_F(FacePairing, FacesAreCarriedOverAtTheAssumedDistance)
{
    calibrate();
    EXPECT_EQ(isCalibrated(), 1U);
    EXPECT_NEAR(carried(someFace.rect, 1), 0.5F + shift, 1e-6);
    EXPECT_NEAR(carried(someFace.rect, 0), 0.5F - shift, 1e-6);
    EXPECT_EQ(carried({0.001F, 0.4F, 0.2F, 0.3F}, 0), 0);
    const float farther = 2;
    EXPECT_EQ(Dfr_CablicDistance(&farther), 0);
    EXPECT_NEAR(carried(someFace.rect, 1), 0.5F + shift / 2, 1e-6);

    DfrFaceRec other = {};
    other.trackId = 9;
    EXPECT_EQ(Dfr_CablicReserve(&someFace, &other, 2), 0);
    EXPECT_NEAR(other.rect.x, 0.5F - shift / 2, 1e-6);
    EXPECT_EQ(other.rect.h, someFace.rect.h);
    EXPECT_NEAR(other.points[1].x, 0.65F - shift / 2, 1e-6);
    EXPECT_EQ(other.trackId, 9U);

    NORM_RECT rect = {};
    EXPECT_EQ(Dfr_CablicRectReserve(&someFace.rect, &rect, 2), -1);
    EXPECT_EQ(Dfr_CablicRectReserve(nullptr, &rect, 1), -1);
    for (i32 direction : {0, 3})
        EXPECT_EQ(Dfr_CablicReserve(&someFace, &other, direction), -1);
    EXPECT_EQ(Dfr_CablicReserve(nullptr, &other, 1), -1);
}

TEST_F(FacePairing, OnlyFacesInTheSamePlacePair)
{
    calibrate();
    i32 pairs = 0;
    EXPECT_EQ(Dfr_CablicMatch(&someFace, &someFace, &pairs), 0);
    EXPECT_EQ(pairs, 1);
    DfrFaceRec far = someFace;
    far.rect.x = 0.1F;
    EXPECT_EQ(Dfr_CablicMatch(&someFace, &far, &pairs), 0);
    EXPECT_EQ(pairs, 0);
    EXPECT_EQ(g_stDspStatus.matchcnt, 1U);
    EXPECT_EQ(g_stDspStatus.machnull, 1U);

    FACE_PROJ_INPUT in = {};
    FACE_PROJ_OUTPUT out = {};
    EXPECT_EQ(Dfr_CablicEngProcess(&in, &out), i32(0x8A120710));
    board::failNext("ZORFACE_RECT_PROJ_Process", 2, 0);
    EXPECT_EQ(Dfr_CablicEngProcess(&in, &out), i32(0x8A120710));
    EXPECT_EQ(g_stDspStatus.machfail, 1U);
    EXPECT_EQ(Dfr_CablicMatch(&someFace, &someFace, &pairs), 0);
    EXPECT_EQ(pairs, 0) << "a failure is no pair";

    Dfr_CablicEngControl(0);
    EXPECT_EQ(Dfr_CablicEngProcess(&in, &out), 0);
    EXPECT_EQ(out.pairs, 1);
    Dfr_CablicEngControl(1);
    EXPECT_NE(Dfr_CablicEngProcess(&in, &out), 0);
}

TEST_F(FacePairing, ARefusedCalibrationChangesNothing)
{
    const DFR_CALIB_PARAM calib = calibration();
    board::failNext("ZORFACE_RECT_PROJ_SetConfig", 1, 0);
    EXPECT_EQ(Dfr_CablicParam(&calib), -1);
    EXPECT_EQ(Dfr_CablicParam(nullptr), -1);
    EXPECT_EQ(isCalibrated(), 0U);
    DfrFrVersion version = {};
    EXPECT_EQ(Dfr_CablicGetVersion(&version), 0);
    EXPECT_EQ(version.matchBuildDate, 20240101U);
}

TEST(FacePairingStart, NeedsALibraryToBeCalibrated)
{
    TestHost host(122);
    const DFR_CALIB_PARAM calib = calibration();
    EXPECT_EQ(Dfr_CablicParam(&calib), -1);
    EXPECT_EQ(board::callCount("ZORFACE_RECT_PROJ_SetConfig"), 0U);
    for (const char *call : {"ZORFACE_RECT_PROJ_GetMemSize", "ZORFACE_RECT_PROJ_Create"}) {
        board::failNext(call, 1, 0);
        EXPECT_EQ(Dfr_CablicCreate(), -1);
    }
    EXPECT_EQ(Dfr_CablicParam(&calib), -1);
}

struct LensCase {
    u32 board;
    u32 afType;
    float distance;
};

std::ostream &operator<<(std::ostream &out, const LensCase &lens)
{
    return out << "board" << lens.board << "lens" << lens.afType;
}

class FaceDistance : public testing::TestWithParam<LensCase> {};

TEST_P(FaceDistance, ComesFromLensAndBoard)
{
    const auto &[board, afType, distance] = GetParam();
    TestHost host(board);
    EXPECT_EQ(Dfr_CablicInit(7), -1);
    EXPECT_EQ(dsp::assumedDistance(), 1.5F);
    EXPECT_EQ(Dfr_CablicInit(afType), 0);
    EXPECT_EQ(dsp::assumedDistance(), distance);
    EXPECT_EQ(g_stDspStatus.predepth, u32(distance * 10));
    EXPECT_EQ(Dfr_CablicInit(7), 0) << "only the first one counts";
    for (float wrong : {0.0F, -1.0F, 10.5F, NAN})
        EXPECT_EQ(Dfr_CablicDistance(&wrong), -1);
    EXPECT_EQ(dsp::assumedDistance(), distance);
    const float farthest = 10;
    EXPECT_EQ(Dfr_CablicDistance(&farthest), 0);
}

INSTANTIATE_TEST_SUITE_P(Lenses, FaceDistance,
                         testing::Values(LensCase{103, 1, 2}, LensCase{107, 3, 4},
                                         LensCase{107, 4, 1.5F}));

TEST_F(FacePairing, ACalibrationCanBeJudgedByItsFiles)
{
    calibrate();
    std::filesystem::remove_all(board::machinePath("/home/config/testmatch"));
    EXPECT_EQ(Dfr_CablicParamSave(), 0);
    const std::string info = "/home/config/testmatch/info/info.txt";
    const std::string text = fileText(info);
    EXPECT_TRUE(text.starts_with("left_cam_k:\t1000.000000\t0.000000\t")) << text;
    EXPECT_TRUE(text.ends_with("extrinsic_t:\t0.050000\t0.000000\t0.000000\t\n"
                               "useDepthPre = \t0, score_threshold=\t0.500000\n"))
        << text;
    std::filesystem::remove(board::machinePath(info));
    EXPECT_EQ(Dfr_CablicParamSave(), 0);
    EXPECT_EQ(fileText(info), "") << "once is enough";

    DfrBuffer &buf = g_dfrBuffers[0];
    const DFR_SIZE size = {64, 32};
    for (DFR_FRAME frame : {VIS_BASE, NIR_BASE})
        ASSERT_EQ(DfrHal_PhyAllocBuf(&buf.stBufPrms[frame], &size, DFR_ALLOC_MEDIA), 0);
    buf.moment.faces[DFR_INFRARED].faces[0] = someFace;
    ASSERT_EQ(Dfr_SaveDetectInfo(&buf), 0);
    EXPECT_TRUE(fileText("/home/config/testmatch/info/left/nir_000000.txt")
                    .starts_with("1\t1.000000\t64\t32\t0.500000\t0.400000\t"));
    EXPECT_EQ(fileText("/home/config/testmatch/pic/right/vis_000000.yuv").size(), 64U * 32 * 3 / 2);
    EXPECT_EQ(Dfr_SaveDetectInfo(nullptr), -1);
}
