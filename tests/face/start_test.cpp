// Start, settings, moments and end of the face pipeline.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "face/dfr_settings.h"
#include "face/dfr_start.h"
#include "face/pictures/model_pacing.h"
#include "face/stages/frames.h"
#include "face/stages/inserted_pictures.h"
#include "face/stages/pacing.h"
#include "system/init_para.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

DFR_DRV &drv = *Dfr_drvGetDrvInfo();

DFR_IN_PROP settings()
{
    DFR_IN_PROP prop;
    EXPECT_EQ(Dfr_drvCurInPropCopy(&prop), 0);
    return prop;
}

DfrFdStartParam startParam(u32 runStatus)
{
    DfrFdStartParam param = {};
    param.runStatus = runStatus;
    return param;
}

i32 detect(const DfrFdStartParam &param)
{
    return TestHost::send(HOST_CMD_DFR_FACE_DETECT, 0, param);
}

u32 momentCount()
{
    std::lock_guard guard(drv.lock);
    return drv.pacing.fdCount;
}

u32 timeIn(const SAL_FRAME_BUF &frame)
{
    return board::shownTime(frame.virAddr[0], frame.width, frame.height, frame.stride[0]);
}

/** Creates all while the pipeline rests: moments begin when the test borrows their pictures. */
DfrBuffer &createStopped(TestHost &host)
{
    EXPECT_EQ(host.startCameras(), 0);
    EXPECT_EQ(detect(startParam(DFR_RUN_STOPPED)), 0);
    EXPECT_EQ(Dfr_drvSetDupParam(), 0);
    return *dsp::takeFree();
}

} // namespace

// --- Commands ------------------------------------------------------------------------------------

TEST(FaceCommands, OnlyKnownOnesAreServed)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    for (u32 cmd : {HOST_CMD_DFR_RESERVED_01, HOST_CMD_DFR_RESERVED_22, HOST_CMD_DFR_RESERVED_24})
        EXPECT_EQ(host.send(cmd), 0) << std::hex << cmd;
    const u32 errors = test::logged("");
    for (u32 cmd : {0x80080000, 0x80080004, 0x8008001E, 0x80080021, 0x80080025, 0x80080F00})
        EXPECT_EQ(host.send(cmd), -1) << std::hex << cmd;
    EXPECT_EQ(test::logged(""), errors) << "they fail in silence";
    for (u32 cmd :
         {HOST_CMD_DFR_FACE_DETECT, HOST_CMD_DFR_SET_FACE_LD_PARAM, HOST_CMD_DFR_GET_VERSION,
          HOST_CMD_DFR_COMPARE, HOST_CMD_DFR_SET_FD_ROI, HOST_CMD_DFR_SET_HELMET_CTRL,
          HOST_CMD_DFR_SET_1VN_SIM_THRESHOLD, HOST_CMD_DFR_CHECK_MODEL,
          HOST_CMD_DFR_SET_CB_PIC_CTRL, HOST_CMD_DFR_SET_IMAGE_DET, HOST_CMD_DFR_SET_FACE_SCORE,
          HOST_CMD_DFR_GET_FACE_SCORE})
        EXPECT_EQ(host.send(cmd), -1) << "without record: " << std::hex << cmd;
}

TEST(FaceCommands, LivenessKeepsItsTypeUntilItIsClosed)
{
    TestHost host(108);
    struct {
        u32 ctrl, scene;
        i32 type;
        u32 derive;
        i32 result, isOpen, solidType, eScene, level;
    } cases[] = {
        {DFR_LD_OPEN, 5, 1, 0, 0, 1, 1, 5, 2},   {DFR_LD_OPEN, 7, 1, 0, 0, 1, 1, 0, 0},
        {DFR_LD_OPEN, 4, 0, 0, -1, 1, 1, 0, 0},  {3, 4, 0, 0, -1, 1, 1, 0, 0},
        {DFR_LD_CLOSE, 4, 0, 0, 0, 0, -1, 0, 0}, {DFR_LD_OPEN, 4, -1, 0, -1, 0, -1, 0, 0},
        {DFR_LD_OPEN, 4, 2, 0, -1, 0, -1, 0, 0}, {DFR_LD_OPEN, 3, 9, 1, 0, 1, 0, 3, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        DfrLdParam param = {};
        param.eCtrlType = c.ctrl;
        param.eScene = c.scene;
        param.solidType = c.type;
        param.deriveType = c.derive;
        EXPECT_EQ(host.send(HOST_CMD_DFR_SET_FACE_LD_PARAM, 0, param), c.result);
        EXPECT_EQ(param.solidType, c.derive ? c.solidType : c.type) << "the host sees the choice";
        const DFR_IN_PROP prop = settings();
        EXPECT_EQ(i32(prop.isOpenFaceLd), c.isOpen);
        EXPECT_EQ(prop.solidType, c.solidType);
        EXPECT_EQ(i32(prop.eScene), c.eScene);
        EXPECT_EQ(i32(prop.liveLevel), c.level);
    }
}

TEST(FaceCommands, SettingsAreKeptInTheirRange)
{
    TestHost host(108);
    struct {
        DfrRoiRect roi;
        i32 result;
        float x;
    } regions[] = {
        {{1, {0.25F, 0, 0.5F, 1}}, 0, 0.25F},      {{1, {0.5F, 0.5F, 0.6F, 0.2F}}, -1, 0.25F},
        {{1, {0.5F, 0.5F, 0, 0.2F}}, -1, 0.25F},   {{2, {0, 0, 1, 1}}, -1, 0.25F},
        {{1, {NAN, 0.5F, 0.1F, 0.2F}}, -1, 0.25F}, {{0, {0.5F, 0, 0.5F, 1}}, 0, 0},
    };
    for (const auto &[roi, result, x] : regions) {
        EXPECT_EQ(host.send(HOST_CMD_DFR_SET_FD_ROI, 0, roi), result);
        EXPECT_EQ(settings().roi.rect.x, x);
    }
    for (auto [score, kept] : {std::pair{1.0F, 1.0F}, {1.5F, 0.0F}, {0.5F, 0.5F}, {-1.0F, 0.0F}}) {
        float now = 9;
        EXPECT_EQ(host.send(HOST_CMD_DFR_SET_FACE_SCORE, 0, score), 0);
        EXPECT_EQ(host.send(HOST_CMD_DFR_GET_FACE_SCORE, 0, now), 0);
        EXPECT_EQ(now, kept);
    }
    Dfr1vNSimThreshold match = {1, 0, 0, 0.01F, 0.5F, 1.5F};
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_1VN_SIM_THRESHOLD, 0, match), 0);
    match.featreCompareAttr = 2;
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_1VN_SIM_THRESHOLD, 0, match), -1);
    const Dfr1vNSimThreshold kept = settings().match;
    EXPECT_EQ(kept.normalToNormal, 0.02F);
    EXPECT_EQ(kept.normalToMask, 0.02F);
    EXPECT_EQ(kept.maskToNormal, 0.5F);
    EXPECT_EQ(kept.maskToMask, 1.5F);

    EXPECT_EQ(host.send(HOST_CMD_FLD_SET_PARAM, 0, FldKeyParam{9, 1}), -1);
    EXPECT_EQ(board::callCount("FLD_SetKeyParam"), 0U);
    const char text[] = "/home/app";
    EXPECT_EQ(host.send(HOST_CMD_FLD_SET_PARAM, 0, FldKeyParam{3, reinterpret_cast<u32>(text)}), 0);
    EXPECT_EQ(host.send(HOST_CMD_FLD_SET_PARAM, 0, FldKeyParam{8, 77}), 0);
    EXPECT_EQ(board::calls("FLD_SetKeyParam").at(1).word(4), 77U);
}

// --- Start ---------------------------------------------------------------------------------------

TEST(FaceStart, TakesOverWhatTheHostWants)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    float score = 0.25F;
    DfrLdParam liveness = {};
    liveness.eCtrlType = DFR_LD_OPEN;
    liveness.solidType = DFR_LD_ENGINE;
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_FACE_SCORE, 0, score), 0);
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_FACE_LD_PARAM, 0, liveness), 0);

    DfrFdStartParam start = startParam(DFR_RUN_NO_FEATURE);
    start.fdNum = 3;
    start.DataType = 1;
    start.quality.pitch = 0.001F;
    start.quality.yaw = 45;
    start.quality.roll = 120;
    start.depth = 1;
    start.infraredSnapshotOff = 7;
    ASSERT_EQ(detect(start), 0);
    EXPECT_EQ(drv.runStatus, u32(DFR_RUN_NO_FEATURE));
    DFR_IN_PROP prop = settings();
    EXPECT_EQ(prop.faceScore, score) << "set before the first start";
    EXPECT_EQ(prop.isOpenFaceLd, 1U);
    EXPECT_EQ(prop.solidType, DFR_LD_ENGINE);
    EXPECT_EQ(prop.camNum, 2U);
    EXPECT_EQ(prop.fdNum, prop.cablicOwn ? 3U : 1U);
    EXPECT_EQ(prop.isNight, 1U);
    EXPECT_EQ(prop.quality.pitch, 90);
    EXPECT_EQ(prop.quality.yaw, 45);
    EXPECT_EQ(prop.quality.roll, 90);
    EXPECT_EQ(prop.depthMod, u32(DFR_DEPTH_ONLY_FD));
    EXPECT_EQ(prop.isSnapshotOff[DFR_INFRARED], 1U);
    EXPECT_EQ(prop.hasNoFeature, 1U);
    EXPECT_TRUE(waitUntil([] { return momentCount() >= DFR_BUFFER_NUM; }));

    start.runStatus = DFR_RUN_ALL;
    start.DataType = 5;
    ASSERT_EQ(detect(start), 0);
    prop = settings();
    EXPECT_EQ(prop.isNight, 1U) << "as before";
    EXPECT_EQ(prop.depthMod, u32(DFR_DEPTH_1VN));
    EXPECT_EQ(prop.hasNoFeature, 0U);
    DfrImageDetParam insert = {1};
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_IMAGE_DET, 0, insert), -1) << "only while stopped";
    ASSERT_EQ(detect(startParam(DFR_RUN_STOPPED)), 0);
    EXPECT_TRUE(waitUntil([] { return drv.statusThread.isParked(); }));
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_IMAGE_DET, 0, insert), 0);
    EXPECT_EQ(global_thread_num, 5U) << "created once";
}

TEST(FaceStart, GoesOnWhereItHasFailed)
{
    TestHost host(103);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    for (const char *call : {"QRN_Init_V2", "QRN_Create_V2 2", "vendor_videoproc_set"}) {
        board::failNext(call);
        EXPECT_EQ(detect(startParam(DFR_RUN_ALL)), -1) << call;
        EXPECT_EQ(drv.runStatus, u32(DFR_RUN_STOPPED));
    }
    const DUP_CHAN_HANDLE *channel = drv.liveChn[DFR_VISIBLE];
    EXPECT_EQ(detect(startParam(DFR_RUN_ALL)), 0);
    EXPECT_EQ(drv.liveChn[DFR_VISIBLE], channel) << "nothing is asked for twice";
    EXPECT_TRUE(waitUntil([] { return momentCount() >= DFR_BUFFER_NUM; }));
    EXPECT_EQ(drv.pacing.fdInterval, 111U);
}

TEST(FaceStart, StrictLivenessOfOnePersonLeavesRoomForMoreLater)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    DFR_CALIB_PARAM calibration = {};
    calibration.left_cam_k[0] = 1000;
    calibration.extrinsic_T[0] = 0.05;
    ASSERT_EQ(host.send(HOST_CMD_CAPT_SET_CALIB_PARAM, 0, calibration), 0);
    DfrLdParam liveness = {};
    liveness.eCtrlType = DFR_LD_OPEN;
    liveness.eScene = 2;
    liveness.solidType = DFR_LD_LIBRARY;
    ASSERT_EQ(host.send(HOST_CMD_DFR_SET_FACE_LD_PARAM, 0, liveness), 0);
    for (u32 people : {1, 3, 1}) {
        DfrFdStartParam start = startParam(DFR_RUN_ALL);
        start.fdNum = people;
        ASSERT_EQ(detect(start), 0);
        EXPECT_EQ(settings().fdNum, people);
        EXPECT_EQ(settings().cabEnable, u32(people > 1)) << "one person needs no pair";
    }
}

// --- Moments -------------------------------------------------------------------------------------

TEST(FaceMoments, PicturesBelongTogether)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    DfrBuffer &buf = createStopped(host);
    u32 recognized = 0;
    for (u32 i = 0; i < 8; i++) {
        if (i == 4) { // one channel runs ahead
            SAL_FRAME_BUF lost = {};
            ASSERT_EQ(DUP_askChanGetFrame(drv.baseChn[DFR_INFRARED], &lost), 0);
            EXPECT_EQ(DUP_askChanPutFrame(drv.baseChn[DFR_INFRARED], &lost), 0);
            drv.pacing.bmCount = 0;
        }
        Dfr_drvFramePut(buf);
        if (Dfr_drvFrameCopy(buf) != 0) {
            EXPECT_FALSE(buf.hasBase[0] || buf.hasBase[1] || buf.hasLive[0] || buf.hasLive[1]);
            continue;
        }
        EXPECT_TRUE(buf.hasBase[DFR_VISIBLE] && buf.hasBase[DFR_INFRARED]);
        EXPECT_EQ(buf.hasLive[DFR_VISIBLE], buf.moment.needBm);
        if (!buf.moment.needBm)
            continue;
        recognized++;
        const auto &frames = buf.stBufPrms;
        EXPECT_EQ(timeIn(frames[VIS_BASE]), timeIn(frames[VIS_MID]));
        EXPECT_EQ(timeIn(frames[NIR_BASE]), timeIn(frames[NIR_MID]));
        EXPECT_EQ(strlen(buf.moment.camera[DFR_INFRARED].time), 15U);
    }
    EXPECT_GT(recognized, 0U);
}

TEST(FaceMoments, OnlyPicturesThatAreThereTakeATurn)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    DfrBuffer &buf = createStopped(host);
    DUP_CHAN_HANDLE *channel = std::exchange(drv.liveChn[DFR_VISIBLE], nullptr);
    EXPECT_EQ(Dfr_drvFrameCopy(buf), -1);
    EXPECT_EQ(drv.pacing.bmCount, 0U);
    drv.liveChn[DFR_VISIBLE] = channel;
    ASSERT_TRUE(waitUntil([&] { return Dfr_drvFrameCopy(buf) == 0; }));
    EXPECT_EQ(buf.moment.needBm, 1U);
    EXPECT_EQ(drv.pacing.bmCount, 1U);
}

TEST(FaceMoments, PicturesOfTheHostTakeTheCamerasPlace)
{
    TestHost host(103); // recognises in smaller pictures
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_DFR_SET_IMAGE_DET, 0, DfrImageDetParam{1}), 0);
    std::vector<u8> picture(384 * 216 * 3 / 2, 77);
    DfrFdStartParam start = startParam(DFR_RUN_ONCE);
    start.pictureId = 1234;
    start.insertType = DFR_INSERT_BOTH;
    start.visibleWidth = start.infraredWidth = 384;
    start.visibleHeight = start.infraredHeight = 216;
    start.visiblePicture = picture.data();
    EXPECT_EQ(detect(start), -1) << "one is missing";
    start.infraredPicture = picture.data();
    DfrBuffer &buf = createStopped(host);
    struct {
        u16 visibleWidth, infraredWidth, infraredHeight;
        u8 luma;
    } const cases[] = {
        {384, 384, 216, 77},
        {400, 384, 216, 0},     // has another shape
        {384, 50464, 28386, 0}, // is so large that its length overflows
    };
    for (const auto &[visibleWidth, infraredWidth, infraredHeight, luma] : cases) {
        start.visibleWidth = visibleWidth;
        start.infraredWidth = infraredWidth;
        start.infraredHeight = infraredHeight;
        ASSERT_EQ(Dfr_drvInsertFrame(&start), 0);
        Dfr_drvFramePut(buf);
        ASSERT_TRUE(waitUntil([&] { return Dfr_drvFrameCopy(buf) == 0; }));
        EXPECT_EQ(buf.moment.needBm, 1U);
        EXPECT_EQ(buf.moment.pictureId, 1234U);
        for (DFR_FRAME frame : {VIS_BASE, VIS_MID, NIR_BASE, NIR_MID, NIR_LIVE}) {
            const SAL_FRAME_BUF &shown = buf.stBufPrms[frame];
            EXPECT_EQ(shown.virAddr[0][shown.stride[0] * shown.height / 2], luma) << frame;
        }
    }
}

struct BoardCase {
    u32 boardType;
    u32 sensors;
    DFR_SIZE base;
    DFR_SIZE mid; // 0: only detects faces
};

void PrintTo(const BoardCase &board, std::ostream *out)
{
    *out << "board " << board.boardType << " with " << board.sensors;
}

class FaceBoards : public testing::TestWithParam<BoardCase> {};

TEST_P(FaceBoards, HavePicturesOfTheirSize)
{
    const auto &[boardType, sensors, base, mid] = GetParam();
    board::chooseBoard(boardType);
    board::hardware().sensorCount = sensors;
    TestHost host;
    ASSERT_EQ(host.start(), 0);
    DfrBuffer &buf = createStopped(host);
    ASSERT_TRUE(waitUntil([&] { return Dfr_drvFrameCopy(buf) == 0; }));
    EXPECT_EQ(buf.moment.needBm, u32(mid.width > 0));
    EXPECT_EQ(buf.hasBase[DFR_INFRARED], sensors == 2);
    for (u32 camera = 0; camera < sensors; camera++) {
        const SAL_FRAME_BUF &frame = buf.stBufPrms[camera ? NIR_BASE : VIS_BASE];
        EXPECT_EQ(frame.width, base.width);
        EXPECT_EQ(frame.height, base.height);
        EXPECT_EQ(buf.lentBase[camera].width, base.width);
        if (mid.width) {
            const SAL_FRAME_BUF &large = buf.stBufPrms[camera ? NIR_MID : VIS_MID];
            EXPECT_EQ(large.width, mid.width);
            EXPECT_EQ(timeIn(large), timeIn(frame));
        }
    }
    Dfr_drvFramePut(buf);

    DfrFdStartParam night = startParam(DFR_RUN_ALL);
    night.DataType = 1;
    ASSERT_EQ(detect(night), 0);
    EXPECT_EQ(settings().isNight, u32(sensors == 2)) << "one camera is the visible one";
    EXPECT_EQ(board::callCount("hd_videoenc_open") > 0, mid.width > 0) << "for snapshots";
}

INSTANTIATE_TEST_SUITE_P(Face, FaceBoards,
                         testing::Values(BoardCase{40, 2, {768, 432}, {1920, 1080}},
                                         BoardCase{108, 1, {432, 768}, {1080, 1920}},
                                         BoardCase{103, 2, {480, 272}, {768, 432}},
                                         BoardCase{124, 1, {480, 272}, {}}));

TEST(FaceStart, SucceedsOnABoardThatHasNothingForIt)
{
    TestHost host(107);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(detect(startParam(DFR_RUN_ALL)), 0);
    EXPECT_EQ(global_thread_num, 0U);
    EXPECT_EQ(board::callCount("QRN_Init_V2"), 0U);
}

TEST(FaceMoments, LeavePicturesToModellingWhenTheyAreLate)
{
    drv.pacing.bmInterval = 60'000;
    struct {
        u32 runStatus, bmCount, lateness;
        u64 interval;
    } cases[] = {
        {DFR_RUN_ALL, 0, 0, 7},
        {DFR_RUN_STOPPED, 0, 0, 60'000},
        {DFR_RUN_ALL, 0, 240'000, 60'000},
        {DFR_RUN_ALL, 1, 240'000, 7},
    };
    for (const auto &[runStatus, bmCount, lateness, expected] : cases) {
        drv.runStatus = runStatus;
        drv.pacing.base = SAL_getTimeOfJiffies() - lateness;
        drv.pacing.bmCount = 0;
        for (u32 i = 0; i < bmCount; i++)
            Dfr_drvBmCntIncrease();
        u64 interval = 7;
        EXPECT_EQ(Dfr_drvBmIntervalCalc(&interval), 0);
        EXPECT_EQ(interval, expected);
    }
    EXPECT_EQ(Dfr_drvBmIntervalCalc(nullptr), -1);
}

TEST(FaceMoments, AreNotMadeUpForAfterANight)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(detect(startParam(DFR_RUN_ALL)), 0);
    ASSERT_TRUE(waitUntil([] { return momentCount() > 0; }));
    board::advanceClock(8 * 3600 * 1000);
    EXPECT_TRUE(waitUntil([] {
        constexpr u32 latest = 5;
        const u64 next = drv.pacing.base + (momentCount() + latest) * drv.pacing.fdInterval;
        return SAL_getTimeOfJiffies() <= next;
    }));
}

TEST(FaceMoments, AreNotTakenByPicturesThatCameSlowly)
{
    struct {
        u32 pause, count;
    } cases[] = {{3600 * 1000, 1}, {2000, 20}}; // the latter is one burst
    for (const auto &[pause, count] : cases) {
        const auto learn = [] {
            dsp::joinBurst(SAL_getTimeOfJiffies());
            dsp::awaitModelTurn();
        };
        drv.runStatus = DFR_RUN_ALL; // another pace
        drv.pacing.base = SAL_getTimeOfJiffies();
        drv.pacing.bmInterval = 60'000;
        learn();
        drv.runStatus = DFR_RUN_STOPPED;
        const u64 interval = drv.pacing.bmInterval = 50;
        for (u32 i = 0; i < count; i++) {
            board::advanceClock(pause);
            learn();
        }
        const u64 start = SAL_getTimeOfJiffies();
        for (u32 i = 0; i < 10; i++)
            learn();
        EXPECT_GE(SAL_getTimeOfJiffies() - start, 9 * interval) << pause;
    }
}

// --- End -----------------------------------------------------------------------------------------

TEST(FaceShutDown, EndsTheProcessInTheMiddleOfDetection)
{
    board::machinePath("/var"); // the root is the test's
    board::setFaces({{.x = 300, .y = 500, .size = 320, .identity = 1}});
    for (bool isSignal : {false, true}) {
        EXPECT_EXIT(
            {
                TestHost host(108);
                if (host.start() != 0 || host.startCameras() != 0 ||
                    detect(startParam(DFR_RUN_ALL)) != 0 ||
                    !waitUntil([&] { return !host.takeEvents(STREAM_ELEMENT_FR_RESULT).empty(); }))
                    _exit(1);
                if (isSignal)
                    raise(SIGINT);
                else
                    host.send(HOST_CMD_DSP_DEINIT);
                for (;;)
                    pause();
            },
            testing::ExitedWithCode(0), "");
    }
}

TEST(FaceShutDown, FollowsAStartWithoutMemory)
{
    board::machinePath("/var");
    EXPECT_EXIT(
        {
            TestHost host(108);
            if (host.start() != 0)
                _exit(1);
            board::failNext("hd_common_mem_alloc", 1000);
            detect(startParam(DFR_RUN_ALL));
            _exit(2);
        },
        testing::ExitedWithCode(EXIT_FAILURE), "")
        << "a host's watchdog looks";
}
