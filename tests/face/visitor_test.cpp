// Visitors before the cameras, as a host sees them: it has nothing but commands, events and the
// face library.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "dsp/capture.h"
#include "dsp/face.h"
#include "dsp/system.h"
#include "face/dfr_buffer.h"
#include "platform/heap.h"
#include "tests/support/log.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

struct Visit {
    DFR_1VN_RESULT record;
    std::vector<u8> facePicture;
};

std::atomic<u32> eventPause; // milliseconds that the host takes for an event

/** Puts the picture of the face, which only lives during the event, behind the record. */
void keepFacePicture(HostEvent &event)
{
    SAL_msleep(eventPause);
    if (event.info.type != STREAM_ELEMENT_FR_RESULT)
        return;
    const DFR_JPEG picture = event.as<DFR_1VN_RESULT>().facePicture;
    event.payload.insert(event.payload.end(), picture.data, picture.data + picture.length);
}

/** A terminal's host application. */
class Terminal {
public:
    explicit Terminal(u32 boardType, u32 cameras = 2) : host_(load(boardType, cameras))
    {
        host_.para.modleCnt = 1000;
        EXPECT_EQ(host_.start(), 0);
        EXPECT_EQ(host_.startCameras(), 0);
    }

    void set(u32 cmd, auto &&record) { EXPECT_EQ(host_.send(cmd, 0, record), 0); }

    void detect(const DfrFdStartParam &start) { set(HOST_CMD_DFR_FACE_DETECT, start); }

    /** The next person of whom the condition is true. */
    template <typename Condition>
    Visit await(Condition condition)
    {
        Visit visit = {};
        constexpr u32 most = 100;
        for (u32 i = 0; i < most; i++) {
            const HostEvent event = host_.waitFor(STREAM_ELEMENT_FR_RESULT);
            if (event.payload.size() < sizeof(visit.record))
                return {};
            memcpy(&visit.record, event.payload.data(), sizeof(visit.record));
            if (!condition(visit.record))
                continue;
            visit.facePicture.assign(event.payload.begin() + sizeof(visit.record),
                                     event.payload.end());
            return visit;
        }
        ADD_FAILURE() << "nobody like that";
        return {};
    }

    /** Not his first record: he may have come between the pictures of both cameras. */
    DFR_1VN_RESULT awaitTrack(u32 identity)
    {
        const auto isHim = [identity](auto &record) { return record.trackId == identity; };
        await(isHim);
        return await(isHim).record;
    }

    TestHost *operator->() { return &host_; }

private:
    static TestHost load(u32 boardType, u32 cameras)
    {
        board::chooseBoard(boardType);
        board::hardware().sensorCount = cameras;
        return TestHost(keepFacePicture);
    }

    TestHost host_;
};

DfrFdStartParam startParam()
{
    DfrFdStartParam start = {};
    start.runStatus = DFR_RUN_ALL;
    return start;
}

DfrLdParam livenessParam(i32 type, u32 scene)
{
    DfrLdParam param = {};
    param.eCtrlType = type == DFR_LD_NONE ? DFR_LD_CLOSE : DFR_LD_OPEN;
    param.eScene = scene;
    param.solidType = type;
    return param;
}

/** The face library as the host changes it. */
class Library {
public:
    explicit Library(Terminal &terminal) : terminal_(terminal)
    {
        terminal_.set(HOST_CMD_DFR_BASE_CNT, access_);
    }

    void add(u32 slot, FACE_MODEL model)
    {
        change(HOST_CMD_DFR_ADD_FACE_POOL, {slot, 1, access_.pool, &model, sizeof(model)});
    }
    void remove(u32 slot) { change(HOST_CMD_DFR_DEL_FACE_POOL, {slot, 1, access_.pool, {}, 0}); }

private:
    void change(u32 cmd, const FACE_POOL_MODEL_REQ &request)
    {
        access_.lock();
        terminal_.set(cmd, request);
        EXPECT_EQ(access_.flush(access_.pool, FACE_POOL_FEATURES + 1500 * 256), 0);
        access_.unlock();
    }

    Terminal &terminal_;
    FACE_POOL_ACCESS access_ = {};
};

FACE_MODEL modelOf(const DFR_1VN_RESULT &record)
{
    FACE_MODEL model = {};
    EXPECT_EQ(record.featureLen, sizeof(model));
    memcpy(&model, record.feature, sizeof(model));
    return model;
}

std::vector<board::FoundFace> facesIn(const std::vector<u8> &jpeg)
{
    auto pictures = test::streamReader().decode({{true, 0, 0, jpeg}}, VIDEO_ENC_TYPE_MJPEG);
    if (pictures.size() != 1)
        return {};
    auto &[width, height, pts, luma, blue] = pictures[0];
    return board::findFaces({luma.data(), width, height, width, 1});
}

/** How the simulated cameras stand to each other: faces are paired, and several seen at once. */
void calibrate(Terminal &terminal)
{
    constexpr DFR_CALIB_PARAM calibration = {
        .left_cam_k = {1450, 0, 960, 0, 1450, 540, 0, 0, 1},
        .left_cam_d = {},
        .right_cam_k = {1450, 0, 960, 0, 1450, 540, 0, 0, 1},
        .right_cam_d = {},
        .extrinsic_R = {1, 0, 0, 0, 1, 0, 0, 0, 1},
        .extrinsic_T = {-0.02731, 0, 0},
    };
    terminal.set(HOST_CMD_CAPT_SET_CALIB_PARAM, calibration);
}

class Visitors : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(Visitors, AreFollowedEnrolledAndForgotten)
{
    Terminal terminal(GetParam());
    Library library(terminal);
    constexpr board::FaceTile face = {.x = 200, .y = 300, .size = 320, .identity = 4711};
    board::setFaces({face});
    terminal.detect(startParam());
    const NORM_RECT first =
        terminal->waitFor(STREAM_ELEMENT_FD_RESULT).as<DFR_FD_RESULT>().faces[0].face.rect;
    const float width = face.size / first.w, height = face.size / first.h; // of the whole picture
    EXPECT_NEAR(first.x * width, face.x, 8);
    EXPECT_NEAR(first.y * height, face.y, 8);
    const DFR_1VN_RESULT stranger =
        terminal.await([](auto &record) { return record.featureValid; }).record;
    EXPECT_EQ(stranger.code, u32(DFR_1VN_OK));
    EXPECT_EQ(stranger.topSimilarity, 0);

    board::FaceTile moved = face;
    moved.x += 300;
    board::setFaces({moved});
    const auto hasMoved = [&](auto &record) {
        return std::abs(record.face.rect.x * width - moved.x) < 8;
    };
    EXPECT_EQ(terminal.await(hasMoved).record.trackId, stranger.trackId);

    constexpr u32 lastSlot = 1498; // that commands fill
    library.add(lastSlot, modelOf(stranger));
    const auto isKnown = [](auto &record) { return record.topSimilarity > 0; };
    const DFR_1VN_RESULT known = terminal.await(isKnown).record;
    EXPECT_EQ(known.topSimilarity, 1);
    EXPECT_EQ(known.topId, lastSlot);
    EXPECT_EQ(known.liveness, u32(DFR_LIVE));
    library.remove(lastSlot);
    terminal.await([&](auto &record) { return !isKnown(record); });

    // Hosts open once for each track, also to somebody who comes again.
    board::setFaces({});
    board::advanceClock(20'000);
    board::setFaces({face});
    terminal.await([&](auto &record) { return record.trackId != stranger.trackId; });
}

INSTANTIATE_TEST_SUITE_P(Face, Visitors, testing::Values(108, 103, 40));

TEST(Visitor, IsNotToldOfOnceHeHasLeft)
{
    Terminal terminal(108);
    Dfr_drvGetDrvInfo()->pacing.fdInterval = 60'000; // one moment for each start
    const auto meet = [&](u16 identity, u32 runStatus) {
        board::setFaces({{.x = 200, .y = 300, .size = 320, .identity = identity}});
        board::advanceClock(1000);
        DfrFdStartParam start = startParam();
        start.runStatus = runStatus;
        terminal.detect(start);
        return terminal.await([](auto &) { return true; }).record.trackId;
    };
    EXPECT_EQ(meet(71, DFR_RUN_ONCE), 71U);
    EXPECT_EQ(meet(72, DFR_RUN_ALL), 72U);
}

TEST(VisitorPictures, AreLeftOutWhenTheyCannotBeCoded)
{
    board::failNext("hd_videoenc_open", 1000);
    Terminal terminal(108);
    board::setFaces({{.x = 200, .y = 300, .size = 320, .identity = 4711}});
    terminal.detect(startParam());
    EXPECT_EQ(test::logged("persons come without pictures"), 2U) << "at each start";
    const u32 lines = test::logged("");
    for (u32 i = 0; i < 8; i++)
        EXPECT_EQ(terminal.await([](auto &) { return true; }).record.visiblePicture.length, 0U);
    EXPECT_LE(test::logged(""), lines + 2);
}

TEST(Visitor, IsToldFromAPhoto)
{
    constexpr u32 live = DFR_LIVE, photo = DFR_NOT_LIVE;
    struct {
        i32 type;
        u32 scene;
        bool isLive;
        u32 day, night;
    } cases[] = {
        {DFR_LD_NONE, 0, false, live, live},      {DFR_LD_LIBRARY, 0, true, live, live},
        {DFR_LD_LIBRARY, 0, false, photo, photo}, {DFR_LD_LIBRARY, 4, true, live, live},
        {DFR_LD_LIBRARY, 5, true, live, live},    {DFR_LD_LIBRARY, 5, false, photo, photo},
        {DFR_LD_ENGINE, 0, true, live, live},     {DFR_LD_ENGINE, 2, false, photo, photo},
    };
    Terminal terminal(108);
    u16 identity = 1;
    for (u32 isNight : {0, 1}) {
        for (const auto &c : cases) {
            SCOPED_TRACE(testing::Message() << "night " << isNight << " case " << &c - cases);
            terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(DFR_LD_NONE, 0));
            terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(c.type, c.scene));
            board::setFaces(
                {{.x = 300, .y = 500, .size = 320, .identity = ++identity, .isLive = c.isLive}});
            DfrFdStartParam start = startParam();
            start.DataType = isNight;
            terminal.detect(start);
            const DFR_1VN_RESULT record = terminal.awaitTrack(identity);
            const bool isProved = c.type == DFR_LD_NONE || c.isLive;
            EXPECT_EQ(record.code, u32(isProved ? DFR_1VN_OK : DFR_1VN_NO_LIVENESS));
            EXPECT_EQ(record.liveness, isNight ? c.night : c.day);
        }
    }
}

TEST(Visitor, IsAStrangerToLivenessWhenOnlyOneOfTwoCamerasSeesHim)
{
    Terminal terminal(40);
    board::setFaces({{.x = 1590, .y = 300, .size = 320, .identity = 31}});
    terminal.detect(startParam());
    EXPECT_EQ(terminal.awaitTrack(31).liveness, u32(DFR_LIVENESS_UNKNOWN));
    // Strict liveness wants both to recognise him.
    terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(DFR_LD_LIBRARY, 1));
    const auto isNobody = [](auto &record) { return record.code == DFR_1VN_NO_FACE; };
    EXPECT_EQ(terminal.await(isNobody).record.featureValid, 0U);
}

TEST(Visitor, IsRecognisedByADeviceWithOneCamera)
{
    Terminal terminal(108, 1);
    struct {
        i32 type;
        bool isLive;
        u32 liveness;
    } cases[] = {{DFR_LD_LIBRARY, true, DFR_LIVE},
                 {DFR_LD_LIBRARY, false, DFR_NOT_LIVE},
                 {DFR_LD_ENGINE, true, DFR_LIVE},
                 {DFR_LD_ENGINE, false, DFR_NOT_LIVE}};
    u16 identity = 40;
    for (const auto &[type, isLive, liveness] : cases) {
        SCOPED_TRACE(&liveness);
        terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(DFR_LD_NONE, 0));
        terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(type, 0));
        board::setFaces(
            {{.x = 300, .y = 500, .size = 320, .identity = ++identity, .isLive = isLive}});
        DfrFdStartParam start = startParam();
        start.DataType = 1; // there is no infrared camera
        terminal.detect(start);
        EXPECT_EQ(terminal.awaitTrack(identity).liveness, liveness);
    }
}

TEST(Visitor, ComesWithOthers)
{
    Terminal terminal(40);
    calibrate(terminal);
    terminal.set(HOST_CMD_DFR_SET_FACE_LD_PARAM, livenessParam(DFR_LD_ENGINE, 0));
    terminal.set(HOST_CMD_DFR_SET_HELMET_CTRL, DfrHelmetCtrl{1});
    // From top to bottom; the second one is too small.
    board::setFaces({{.x = 60, .y = 400, .size = 300, .identity = 51, .hasMask = true},
                     {.x = 640, .y = 480, .size = 110, .identity = 52},
                     {.x = 900, .y = 420, .size = 300, .identity = 53, .isLive = false},
                     {.x = 1500, .y = 440, .size = 300, .identity = 54, .hasHelmet = true}});
    DfrFdStartParam start = startParam();
    start.fdNum = 5;
    start.facePicture = 1;
    start.quality.eyedis = 60;
    terminal.detect(start);
    EXPECT_EQ(terminal->waitFor(STREAM_ELEMENT_FD_RESULT).as<DFR_FD_RESULT>().faceNum, 4U);
    constexpr u16 recognised[] = {51, 53, 54};
    u32 frameId = 0;
    for (u32 p = 0; p < 3; p++) {
        SCOPED_TRACE(p);
        const Visit visit = terminal.await(
            [p](auto &record) { return record.personNum == 3 && record.personIndex == p; });
        const DFR_1VN_RESULT &record = visit.record;
        if (p == 0)
            frameId = record.frameId;
        EXPECT_EQ(record.frameId, frameId);
        EXPECT_EQ(record.trackId, recognised[p]);
        EXPECT_EQ(record.mask, u32(p == 0));
        EXPECT_EQ(record.helmet, u32(p == 2));
        EXPECT_EQ(record.liveness, u32(p != 1));
        const auto picture = facesIn(visit.facePicture);
        ASSERT_EQ(picture.size(), 1U);
        EXPECT_EQ(picture[0].identity, recognised[p]);
    }
}

TEST(Visitor, IsMissedByAnEngineThatNeedsARestart)
{
    Terminal terminal(124, 1); // its moments are quickly made
    board::setFaces({{.x = 300, .y = 500, .size = 320, .identity = 61}});
    Dfr_drvGetDrvInfo()->pacing.fdInterval = 1; // as fast as the cameras are
    const auto areRefused = [](u32 count) {
        return waitUntil([count] { return board::callCount("QRN_InputData_V2 1") >= count; });
    };
    board::failNext("QRN_InputData_V2 1", 130);
    terminal.detect(startParam());
    for (u32 count : {40, 80, 130}) // a busy machine takes its time
        ASSERT_TRUE(areRefused(count));
    terminal->waitFor(STREAM_ELEMENT_FD_RESULT);
    EXPECT_TRUE(terminal->takeEvents(STREAM_ELEMENT_REBOOT_REQUEST).empty());
    board::failNext("QRN_InputData_V2 1");
    terminal->waitFor(STREAM_ELEMENT_REBOOT_REQUEST);
}

TEST(Visitor, MayComeAndGoHoweverSlowTheHostIs)
{
    Terminal terminal(103);
    calibrate(terminal);
    eventPause = 20;
    DfrFdStartParam start = startParam();
    start.fdNum = 5;
    start.facePicture = 1;
    DfrFdStartParam stop = start;
    stop.runStatus = DFR_RUN_STOPPED;
    const auto areAllFree = [] {
        return SAL_queGetCount(Dfr_drvGetDrvInfo()->pstEmptyQue) == DFR_BUFFER_NUM;
    };
    u32 heap = 0;
    board::MemoryUse media = {};
    for (u32 round = 0; round < 3; round++) {
        terminal.detect(start);
        for (u32 faceNum : {5, 0, 1, 3}) {
            std::vector<board::FaceTile> faces;
            for (u32 i = 0; i < faceNum; i++)
                faces.push_back({.x = 50 + 350 * i, .y = 500, .size = 240, .identity = u16(i + 1)});
            board::setFaces(faces);
            board::failNext("QRN_InputData_V2", 3);
            terminal->takeEvents(STREAM_ELEMENT_FR_RESULT);
            if (faceNum)
                for (u32 moment = 0; moment < 3; moment++)
                    terminal.await([&](auto &record) { return record.personNum == faceNum; });
        }
        terminal.detect(stop);
        ASSERT_TRUE(waitUntil(areAllFree));
        if (round == 0) {
            heap = SAL_memTotalLen();
            media = board::memoryUse();
        }
        EXPECT_EQ(SAL_memTotalLen(), heap);
        EXPECT_EQ(board::memoryUse().blocks, media.blocks);
        EXPECT_EQ(board::memoryUse().allocations, media.allocations);
        // Free buffers keep the last pictures that they were lent.
        EXPECT_LE(board::memoryUse().mappings, media.mappings + 4 * DFR_BUFFER_NUM);
    }
    EXPECT_EQ(test::logged("queue elemet already exist"), 0U);
}
