// The stages of the face pipeline, from the engine's results to the host.
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "face/dfr_hal.h"
#include "face/stages/engine_output.h"
#include "face/stages/face_list.h"
#include "face/stages/helmet.h"
#include "face/stages/image_encoder.h"
#include "face/stages/liveness.h"
#include "face/stages/parallel_work.h"
#include "face/stages/result_pictures.h"
#include "face/stages/snapshot.h"
#include "platform/heap.h"
#include "platform/status.h"
#include "soc/graphics.h"
#include "tests/support/log.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

constexpr DFR_SIZE baseSize = {768, 432};
constexpr DFR_SIZE midSize = {1920, 1080};

DFR_DRV &drv = *Dfr_drvGetDrvInfo();

i32 detect(u32 runStatus, u8 facePicture = 1)
{
    DfrFdStartParam param = {};
    param.runStatus = runStatus;
    param.facePicture = facePicture;
    return TestHost::send(HOST_CMD_DFR_FACE_DETECT, 0, param);
}

bool areAllFree()
{
    return SAL_queGetCount(drv.pstEmptyQue) == DFR_BUFFER_NUM;
}

std::vector<board::FoundFace> facesIn(std::span<const u8> jpeg)
{
    auto pictures = test::streamReader().decode({{true, 0, 0, {jpeg.begin(), jpeg.end()}}},
                                                VIDEO_ENC_TYPE_MJPEG);
    if (pictures.size() != 1)
        return {};
    auto &[width, height, pts, luma, blue] = pictures[0];
    return board::findFaces({luma.data(), width, height, width, 1});
}

/** Puts the picture of the face, which only lives during the event, behind the record. */
void keepFacePicture(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_FR_RESULT)
        return;
    const DFR_JPEG picture = event.as<DFR_1VN_RESULT>().facePicture;
    event.payload.insert(event.payload.end(), picture.data, picture.data + picture.length);
}

struct Person {
    DFR_1VN_RESULT record;
    std::vector<board::FoundFace> picture; // who is on the picture of the face
};

Person nextPerson()
{
    Person person = {};
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_FR_RESULT);
    if (event.payload.size() < sizeof(person.record))
        return person;
    memcpy(&person.record, event.payload.data(), sizeof(person.record));
    person.picture = facesIn(std::span(event.payload).subspan(sizeof(person.record)));
    return person;
}

/** The pipeline at rest: a test makes moments and the engine's results by hand. */
class FaceStages : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(detect(DFR_RUN_STOPPED), 0);
        begin();
    }

    void begin()
    {
        ASSERT_TRUE(waitUntil(areAllFree));
        buf = dsp::takeFree();
        buf->prop.twortion = 1;
        for (u32 frame = VIS_BASE; frame < VIS_HELMET; frame++) {
            const DFR_SIZE &size = frame == VIS_BASE || frame == NIR_BASE ? baseSize : midSize;
            SAL_FRAME_BUF &picture = buf->stBufPrms[frame];
            if (!picture.virAddr[0]) {
                ASSERT_EQ(DfrHal_PhyAllocBuf(&picture, &size, DFR_ALLOC_MEDIA), 0);
            }
            memset(picture.virAddr[0], 100, size.width * size.height);
        }
    }

    /** Somebody whom both cameras see, and whose feature has come. Pixels of large pictures. */
    DFR_BM_PERSON &add(const board::FaceTile &tile)
    {
        DFR_MOMENT &moment = buf->moment;
        const u32 p = moment.bmNum++;
        DFR_BM_PERSON &person = moment.persons[p];
        person.faceIdx = p;
        person.featureNum = 1;
        for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
            DfrFaceRec &face = person.face[camera];
            face.pair = p;
            face.rect = {tile.x / 1920.0F, tile.y / 1080.0F, tile.size / 1920.0F,
                         tile.size / 1080.0F};
            face.eyeDist = tile.size / 2;
            face.trackId = tile.identity;
            moment.faces[camera].faces[moment.faces[camera].faceNum++] = face;
            person.featureLen[camera] = sizeof(FACE_MODEL);
            memset(person.feature[camera], tile.identity, sizeof(FACE_MODEL));
        }
        for (u32 index = VIS_BASE; index < VIS_HELMET; index++) {
            const SAL_FRAME_BUF &frame = buf->stBufPrms[index];
            const auto scaled = [&](u32 pixels) { return pixels * frame.width / midSize.width; };
            board::FaceTile painted = tile;
            painted.x = scaled(tile.x);
            painted.y = scaled(tile.y);
            painted.size = scaled(tile.size);
            board::paintFace(painted,
                             {frame.virAddr[0], frame.width, frame.height, frame.stride[0], 1});
        }
        return person;
    }

    /** A result of the engine; features come with their matches in the library. */
    void tell(u32 kind, i32 status = 0, const std::array<float, 2> &similarity = {}, u32 id = 0)
    {
        DFR_ENG_RESULT result = {};
        result.status = status;
        std::ranges::copy(similarity, result.similarity);
        result.id[0] = id;
        result.id[1] = 10 + id;
        EXPECT_EQ(Dfr_drvCbMainOutput(kind, buf, &result), 0);
    }

    void startWork()
    {
        dsp::startWork(*buf, DFR_WORK_SNAPSHOT);
        dsp::startWork(*buf, DFR_WORK_LIVENESS);
    }

    TestHost host{108, keepFacePicture};
    DfrBuffer *buf = nullptr;
};

} // namespace

// --- Results -------------------------------------------------------------------------------------

TEST_F(FaceStages, EachPersonIsToldWithValuesOfTheirOwn)
{
    buf->frameId = 77;
    buf->prop.helmetCtrl = buf->prop.isOpenFaceLd = 1;
    buf->prop.match.featreCompareMode = 1;
    for (u32 p = 0; p < 3; p++) {
        DFR_BM_PERSON &person = add({.x = 200 + 600 * p,
                                     .y = 400,
                                     .size = 240,
                                     .identity = u16(21 + p),
                                     .hasHelmet = p == 2});
        person.quality[DFR_VISIBLE].eye_distance = 100 + p;
        person.livenessScore = p == 0 ? 0 : 1;
        person.attribute.words[SOC_ATTRIBUTE_MASK] = p;
        person.attribute.words[SOC_ATTRIBUTE_MASK_VALUE + 1] = 5;
        person.attribute.words[256] = 0x100 + p;
    }
    tell(DFR_ENG_FD);
    tell(DFR_ENG_LMS);
    startWork();
    for (u32 p = 0; p < 3; p++)
        tell(DFR_ENG_FEAT, p == 1 ? -1 : 0, {0.5F, p == 0 ? 0.5F : 0.25F}, p);
    dsp::release(*buf);

    const auto faces = host.waitFor(STREAM_ELEMENT_FD_RESULT).as<DFR_FD_RESULT>();
    ASSERT_EQ(faces.faceNum, 3U);
    EXPECT_EQ(faces.faces[2].valid, 1U);
    EXPECT_EQ(faces.faces[2].eyeDist, 120);
    EXPECT_FLOAT_EQ(faces.faces[2].face.rect.x, 1400 / 1920.0F);

    constexpr u32 codes[] = {DFR_1VN_NO_LIVENESS, DFR_1VN_NO_FEATURE, DFR_1VN_OK};
    constexpr u32 ids[] = {10, 0, 2}; // the second candidate wins a tie
    for (u32 p = 0; p < 3; p++) {
        SCOPED_TRACE(p);
        const auto [record, picture] = nextPerson();
        EXPECT_EQ(record.personIndex, p);
        EXPECT_EQ(record.personNum, 3);
        EXPECT_EQ(record.frameId, 77U);
        EXPECT_EQ(record.code, codes[p]);
        EXPECT_EQ(record.featureValid, u32(p != 1));
        EXPECT_EQ(record.feature[100], p == 1 ? 0 : 21 + p);
        EXPECT_EQ(record.topId, ids[p]);
        EXPECT_EQ(record.compareMode, u32(p != 1));
        EXPECT_EQ(record.eye_distance, 100 + p);
        EXPECT_EQ(record.helmet, u32(p == 2));
        EXPECT_EQ(record.mask, p);
        EXPECT_EQ(record.maskValue, p == 0 ? 0U : 5U);
        EXPECT_EQ(record.attributes[10], p);
        EXPECT_EQ(record.trackId, 21 + p);
        EXPECT_EQ(record.oldLiveness, u32(DFR_LIVENESS_UNKNOWN));
        EXPECT_EQ(record.liveness, u32(DFR_LIVE)) << "both cameras see them";
        EXPECT_GT(record.visiblePicture.length, 0U);
        EXPECT_GT(record.infraredPicture.length, 0U);
        ASSERT_EQ(picture.size(), 1U);
        EXPECT_EQ(picture[0].identity, 21 + p);
    }
}

TEST_F(FaceStages, ThePersonWaitsForBothFeatures)
{
    struct {
        i32 first, second;
        u32 code;
    } cases[] = {{0, 0, DFR_1VN_OK},
                 {-1, 0, DFR_1VN_NO_FEATURE},
                 {0, DFR_ENG_CACHE_ERROR, DFR_1VN_NO_FEATURE}};
    for (const auto &[first, second, code] : cases) {
        add({.x = 700, .y = 300, .size = 300, .identity = 22}).featureNum = 2;
        tell(DFR_ENG_FEAT, first);
        EXPECT_EQ(buf->moment.engPerson, 0U);
        tell(DFR_ENG_FEAT, second);
        EXPECT_EQ(buf->moment.engPerson, 1U);
        tell(DFR_ENG_FEAT); // of nobody
        dsp::release(*buf);
        const DFR_1VN_RESULT record = nextPerson().record;
        EXPECT_EQ(record.code, code);
        EXPECT_EQ(record.featureValid, u32(code == DFR_1VN_OK));
        begin();
        EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_FR_RESULT).empty()) << "one record for each";
    }
    host.waitFor(STREAM_ELEMENT_SYS_ERROR);
}

TEST_F(FaceStages, FacesThatNobodyCanRecognise)
{
    for (u32 isFiltered : {1, 0}) {
        add({.x = 700, .y = 300, .size = 300, .identity = 22});
        buf->moment.bmNum = 0;
        buf->moment.needBm = 1;
        buf->moment.qsFilted = isFiltered;
        tell(DFR_ENG_LMS);
        dsp::release(*buf);
        EXPECT_EQ(host.waitFor(STREAM_ELEMENT_FD_RESULT).as<DFR_FD_RESULT>().faceNum, 1U);
        if (isFiltered) {
            begin();
            EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_FR_RESULT).empty());
            continue;
        }
        const auto [record, picture] = nextPerson();
        EXPECT_EQ(record.code, u32(DFR_1VN_NO_FACE));
        EXPECT_EQ(record.featureValid, 0U);
        EXPECT_EQ(record.liveness, u32(DFR_LIVENESS_UNKNOWN));
        EXPECT_EQ(record.personNum, 0);
        EXPECT_EQ(picture.size(), 1U);
    }
    begin();
    tell(DFR_ENG_LMS); // nobody there
    dsp::release(*buf);
    ASSERT_TRUE(waitUntil(areAllFree));
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_FD_RESULT).empty());

    EXPECT_EQ(Dfr_drvCbMainOutput(DFR_ENG_LMS, buf, nullptr), -1);
    const DFR_ENG_RESULT result = {};
    EXPECT_EQ(Dfr_drvCbMainOutput(5, buf, &result), -1);
}

TEST_F(FaceStages, OnlyFacesInAPictureOfTheHostCarryItsId)
{
    for (u32 id : {1234, 0}) {
        add({.x = 700, .y = 300, .size = 300, .identity = 22});
        buf->prop.insertFrm = id != 0;
        buf->moment.pictureId = id;
        tell(DFR_ENG_LMS);
        dsp::release(*buf);
        EXPECT_EQ(host.waitFor(STREAM_ELEMENT_FD_RESULT).as<DFR_FD_RESULT>().pictureId, id);
        begin();
    }
}

// --- Submission ----------------------------------------------------------------------------------

TEST_F(FaceStages, AnEngineThatAlwaysRefusesNeedsARestart)
{
    drv.sendfailcnt = 130;
    for (u32 requests : {0, 1}) {
        drv.runStatus = DFR_RUN_ONCE;
        drv.pacing.bmCount = 5;
        buf->moment.needBm = 1;
        board::failNext("QRN_InputData_V2 1");
        ASSERT_EQ(dsp::passOn(drv.MainThQue, *buf), 0);
        dsp::release(*buf);
        begin();
        EXPECT_EQ(drv.sendfailcnt, 131 + requests);
        EXPECT_EQ(host.takeEvents(STREAM_ELEMENT_REBOOT_REQUEST).size(), requests);
        EXPECT_EQ(drv.pacing.bmCount, 4U) << "the next moment may recognise";
        EXPECT_EQ(drv.runStatus, u32(DFR_RUN_STOPPED));
    }
    ASSERT_EQ(dsp::passOn(drv.MainThQue, *buf), 0);
    dsp::release(*buf);
    begin();
    EXPECT_EQ(drv.sendfailcnt, 132U) << "stopped: nothing is submitted";
}

TEST_F(FaceStages, RefusedFeaturesCountAsFailures)
{
    drv.sendfailcnt = 0;
    for (u32 refused : {2, 1}) { // of two persons
        add({.x = 200, .y = 300, .size = 240, .identity = 21});
        add({.x = 900, .y = 300, .size = 240, .identity = 22});
        drv.pacing.bmInterval = 1;
        board::failNext("QRN_InputData_V2 2", refused);
        ASSERT_EQ(dsp::passOn(drv.BmThQue, *buf), 0);
        dsp::release(*buf);
        EXPECT_EQ(nextPerson().record.code, u32(DFR_1VN_NO_FEATURE));
        nextPerson();
        begin();
        EXPECT_EQ(drv.sendfailcnt, 1U) << "the engine works as long as it takes one of them";
    }
}

TEST_F(FaceStages, RecognitionTakesTurnsForEachPerson)
{
    struct {
        u32 persons, features;
        u32 lateness; // in turns
        u32 count;    // 10 before
    } cases[] = {{3, 1, 0, 12}, {1, 2, 0, 11}, {1, 1, 20, 16}};
    for (const auto &[persons, features, lateness, count] : cases) {
        for (u32 p = 0; p < persons; p++)
            add({.x = 100 + 500 * p, .y = 300, .size = 240, .identity = 22}).featureNum = features;
        buf->prop.hasNoFeature = 1;
        const u64 interval = drv.pacing.bmInterval = 10'000;
        drv.pacing.bmCount = 10;
        drv.pacing.base = SAL_getTimeOfJiffies() - lateness * interval - interval / 2;
        ASSERT_EQ(dsp::passOn(drv.BmThQue, *buf), 0);
        dsp::release(*buf);
        for (u32 p = 0; p < persons && features == 1; p++) {
            const DFR_1VN_RESULT record = nextPerson().record;
            EXPECT_EQ(record.personIndex, p);
            EXPECT_EQ(record.featureValid, 0U);
        }
        begin();
        EXPECT_EQ(drv.pacing.bmCount, count);
    }
}

// --- Liveness ------------------------------------------------------------------------------------

TEST_F(FaceStages, OnlyWhoIsProvedAliveIsLive)
{
    constexpr u32 unknown = DFR_LIVENESS_UNKNOWN;
    constexpr i32 truth = -1;                   // the library looks itself
    constexpr u32 both = 0, one = DFR_UNPAIRED; // cameras that see the person
    struct {
        i32 type;
        u32 level, mask;
        float score;
        i32 library;
        u32 expected;
        u32 pair = both, camNum = 2, isNight = 0, featureNum = 1, processed = 1;
        float sameness = 0;
    } cases[] = {
        {DFR_LD_NONE, 0, 0, 0, truth, 1},
        {DFR_LD_NONE, 0, 0, 0, truth, unknown, one},
        {DFR_LD_NONE, 0, 0, 0, truth, 1, one, 2, 1},
        {DFR_LD_ENGINE, 1, 1, 0.5F, truth, 1},
        {DFR_LD_ENGINE, 1, 0, 0.94F, truth, 0},
        {DFR_LD_ENGINE, 3, 1, 1, truth, 0},
        {DFR_LD_LIBRARY, 1, 0, 0, truth, 1},
        {DFR_LD_LIBRARY, 1, 0, 0, 0, 0},
        {DFR_LD_LIBRARY, 1, 0, 0, 2, unknown},
        {DFR_LD_LIBRARY, 2, 0, 0.99F, truth, unknown},
        {DFR_LD_LIBRARY, 2, 0, 1, truth, 1},
        {DFR_LD_LIBRARY, 1, 0, 0, truth, unknown, one},
        {DFR_LD_LIBRARY, 1, 0, 0, truth, 1, one, 1},
        {DFR_LD_LIBRARY, 1, 0, 0, truth, unknown, both, 2, 0, 2, 2, 0.49F},
        {DFR_LD_LIBRARY, 1, 0, 0, truth, 1, both, 2, 0, 2, 2, 0.5F},
        {DFR_LD_LIBRARY, 1, 1, 0, truth, unknown, both, 2, 0, 2, 1, 1},
    };
    DFR_BM_PERSON &person = add({.x = 700, .y = 300, .size = 300, .identity = 22});
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        buf->prop.isOpenFaceLd = 1;
        buf->prop.solidType = c.type;
        buf->prop.liveLevel = c.level;
        buf->prop.eScene = 3;
        buf->prop.isNight = c.isNight;
        buf->prop.camNum = c.camNum;
        person.attribute.words[SOC_ATTRIBUTE_MASK] = c.mask;
        person.livenessScore = c.score;
        person.featureNum = c.featureNum;
        person.processed = c.processed;
        person.sameness = c.sameness;
        for (DfrFaceRec &face : person.face)
            face.pair = c.pair;
        if (c.library != truth)
            board::failNext("FaceLD_EFZ", 1, c.library);
        ASSERT_EQ(Dfr_drvFaceFollowProc(buf), 0);
        EXPECT_EQ(buf->moment.results[0].liveness, c.expected);
        EXPECT_EQ(buf->moment.results[0].faceDistance, DFR_DISTANCE_UNKNOWN);
    }
    constexpr u32 modeOffset = 2 * 44;
    EXPECT_EQ(board::calls("FaceLD_EFZ").back().word(modeOffset), 3U);
}

// --- What others see -----------------------------------------------------------------------------

TEST_F(FaceStages, TheNewestFacesCanBeAskedFor)
{
    add({.x = 200, .y = 300, .size = 100, .identity = 21});
    add({.x = 700, .y = 300, .size = 300, .identity = 22});
    buf->prop.quality.eyedis = 60;
    struct {
        u32 isNight, visible, infrared;
        u32 faceNum, source;
    } cases[] = {{0, 2, 2, 2, 0}, {0, 0, 2, 2, 0}, {1, 2, 2, 2, 1}, {1, 2, 0, 0, 1}};
    DFR_FACE_PRM list;
    for (const auto &[isNight, visible, infrared, faceNum, source] : cases) {
        buf->prop.isNight = isNight;
        buf->moment.faces[DFR_VISIBLE].faceNum = visible;
        buf->moment.faces[DFR_INFRARED].faceNum = infrared;
        EXPECT_EQ(Dfr_drvUpdateFacePrm(buf), 0);
        EXPECT_EQ(Dfr_askGetFacePrm(&list), 0);
        EXPECT_EQ(list.faceNum, faceNum);
        EXPECT_EQ(list.source, source);
        EXPECT_EQ(list.rects[0].w, 0) << "too small";
        EXPECT_FLOAT_EQ(list.rects[1].w, faceNum ? 300 / 1920.0F : 0);
    }
    buf->prop.isNight = 0;
    Dfr_drvUpdateFacePrm(buf);
    drv.runStatus = DFR_RUN_ALL;
    for (u32 reader = 0; reader < 2; reader++) {
        Dfr_askGetFacePrm(&list);
        EXPECT_EQ(list.faceNum, 2U);
    }
    Dfr_drvUpdateFacePrm(buf);
    drv.runStatus = DFR_RUN_STOPPED;
    for (u32 faceNum : {2, 0}) {
        Dfr_askGetFacePrm(&list);
        EXPECT_EQ(list.faceNum, faceNum);
    }
    EXPECT_EQ(Dfr_askGetFacePrm(nullptr), -1);
}

TEST(FaceList, IsEmptyOnceNobodyIsFoundOnABoardThatOnlyDetects)
{
    TestHost host(124);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(detect(DFR_RUN_STOPPED), 0);
    DfrBuffer *buf = dsp::takeFree();
    ASSERT_NE(buf, nullptr);
    buf->prop.insertFrm = 1; // without pictures there is nothing to expose for
    CABLIC_FACE_LIST &faces = buf->moment.faces[DFR_VISIBLE];
    faces.faces[0].rect = {0.2F, 0.2F, 0.2F, 0.4F};
    const DFR_ENG_RESULT result = {};
    for (u32 faceNum : {1, 0}) {
        faces.faceNum = faceNum;
        EXPECT_EQ(Dfr_drvCbMainOutput(DFR_ENG_FD, buf, &result), 0);
        drv.runStatus = DFR_RUN_ALL;
        DFR_FACE_PRM list;
        Dfr_askGetFacePrm(&list);
        drv.runStatus = DFR_RUN_STOPPED;
        EXPECT_EQ(list.faceNum, faceNum);
    }
    dsp::release(*buf);
}

// --- Pictures ------------------------------------------------------------------------------------

TEST_F(FaceStages, AHelmetIsLookedForAboveTheFace)
{
    struct {
        NORM_RECT face;
        SOC_GFX_REGION region;
    } cases[] = {
        {{0.5F, 0.5F, 0.125F, 0.25F}, {374, 140, 112, 188}},
        {{0, 0.1F, 0.125F, 0.25F}, {0, 0, 104, 156}},
        {{0.9F, 0.8F, 0.125F, 0.25F}, {680, 268, 84, 162}},
        {{0.5F, 0.5F, 0.01F, 0.01F}, {382, 212, 16, 16}},
        {{0.999F, 0.999F, 0.01F, 0.01F}, {752, 416, 16, 16}},
        {{1.25F, 0.5F, 0.125F, 0.25F}, {752, 140, 16, 188}}, // where only the other camera looks
    };
    const auto &frames = buf->stBufPrms;
    for (const auto &[face, region] : cases) {
        SCOPED_TRACE(&region);
        ASSERT_EQ(Dfr_drvCopyHelmetFace(&frames[VIS_BASE], &frames[VIS_HELMET], &face), 0);
        SOC_GFX_SCALE scale;
        memcpy(&scale, board::calls("hd_gfx_scale").back().argument.data(), sizeof(scale));
        EXPECT_EQ(scale.src_region.x, region.x);
        EXPECT_EQ(scale.src_region.y, region.y);
        EXPECT_EQ(scale.src_region.w, region.w);
        EXPECT_EQ(scale.src_region.h, region.h);
        EXPECT_EQ(scale.dst_region.w, 32U);
    }
}

TEST_F(FaceStages, CropsStayInThePicture)
{
    struct {
        NORM_RECT face, crop;
    } cases[] = {
        {{0.4F, 0.4F, 0.2F, 0.1F}, {0.3F, 0.35F, 0.4F, 0.2F}},
        {{0.05F, 0.9F, 0.2F, 0.2F}, {0, 0.8F, 0.4F, 0.2F}},
    };
    NORM_RECT crop;
    for (const auto &[face, expected] : cases) {
        ASSERT_EQ(Dfr_drvCropPos(&face, &crop, 2), 0);
        EXPECT_FLOAT_EQ(crop.x, expected.x);
        EXPECT_FLOAT_EQ(crop.y, expected.y);
        EXPECT_FLOAT_EQ(crop.w, expected.w);
        EXPECT_NEAR(crop.h, expected.h, 1e-6);
    }
    constexpr NORM_RECT flat = {0.5F, 0.5F, 0.1F, 0};
    EXPECT_EQ(Dfr_drvCropPos(&flat, &crop, 2), -1);
}

TEST_F(FaceStages, PicturesOfEveryKindAreCoded)
{
    struct {
        u32 width, stride, height;
        bool hasPhyAddr;
        SAL_CROP crop;
        bool isCoded;
    } cases[] = {
        {768, 768, 432, true, {}, true},      {766, 768, 432, true, {}, true},
        {700, 768, 432, true, {}, true},      {766, 766, 432, true, {}, false},
        {765, 768, 432, true, {}, false},     {768, 768, 432, true, {202, 52, 250, 250}, true},
        {765, 768, 431, false, {}, true},     {766, 768, 432, false, {202, 52, 250, 250}, true},
        {2560, 2560, 1440, false, {}, false}, {0, 768, 432, true, {}, false},
    };
    std::vector<u8> jpeg(512 * 1024);
    std::vector<u8> memory(2560 * 1440 * 3 / 2, 128);
    for (const auto &[width, stride, height, hasPhyAddr, crop, isCoded] : cases) {
        SCOPED_TRACE(testing::Message() << width << " " << stride << " " << crop.width);
        SAL_FRAME_BUF frame = buf->stBufPrms[VIS_BASE];
        if (!hasPhyAddr) {
            frame.virAddr[0] = memory.data();
            frame.phyAddr[0] = 0;
        }
        frame.width = width;
        frame.height = height;
        frame.stride[0] = frame.stride[1] = stride;
        frame.crop = crop;
        memset(frame.virAddr[0], 100, 768 * 432);
        board::paintFace({.x = 240, .y = 100, .size = 160, .identity = 7},
                         {frame.virAddr[0], 768, 432, stride, 1});
        u32 length = jpeg.size();
        ASSERT_EQ(Dfr_drvImageEnc(&frame, jpeg.data(), &length), isCoded ? 0 : -1);
        ASSERT_EQ(length > 0, isCoded);
        if (!isCoded)
            continue;
        const auto faces = facesIn({jpeg.data(), length});
        ASSERT_EQ(faces.size(), 1U);
        EXPECT_EQ(faces[0].identity, 7);
        const u32 codedWidth = crop.width ? (hasPhyAddr ? 248 : 250) : width & ~1;
        EXPECT_NEAR(faces[0].rect.x * codedWidth, 240 - crop.left, 2);
    }
    u32 none = 0;
    EXPECT_EQ(Dfr_drvImageEnc(&buf->stBufPrms[VIS_BASE], jpeg.data(), &none), -1);
}

TEST_F(FaceStages, TheHostGetsThePicturesThatItWants)
{
    add({.x = 700, .y = 300, .size = 300, .identity = 22});
    const auto &frames = buf->stBufPrms;
    auto &pictures = buf->moment.results[0].pictures;
    buf->prop.pictures.pictures[0] = buf->prop.pictures.pictures[1] = 1;
    buf->prop.pictures.pictures[4] = 1;
    Dfr_drvSaveFrame(buf, 0);
    EXPECT_EQ(pictures[0].data, nullptr) << "switched off";

    buf->prop.pictures.enable = 1;
    for (u32 camNum : {1, 2}) {
        buf->prop.camNum = camNum;
        Dfr_drvSaveFrame(buf, 0);
        EXPECT_EQ(pictures[0].data, frames[VIS_LIVE].virAddr[0]);
        EXPECT_EQ(pictures[0].length, 1920U * 1080 * 3 / 2);
        EXPECT_EQ(pictures[1].data, drv.pictures.data);
        EXPECT_EQ(pictures[4].data, camNum == 1 ? nullptr : pictures[1].data + pictures[1].length);
        EXPECT_EQ(pictures[2].data, nullptr);
    }
    EXPECT_EQ(facesIn({pictures[4].data, pictures[4].length}).size(), 1U);
}

TEST_F(FaceStages, FiftyMomentsAreSavedAndThenOneForEachOrder)
{
    const std::filesystem::path folder = board::machinePath("/home/config/dspdata");
    std::filesystem::create_directories(folder);
    const auto saved = [&] {
        std::filesystem::directory_iterator files(folder), end;
        return std::count_if(files, end, [](const auto &file) {
            return file.path().filename().string().starts_with("VIS_mainfd_BASE_");
        });
    };
    SAL_FRAME_BUF &frame = buf->stBufPrms[VIS_BASE];
    frame.bufLen = 16;
    buf->hasBase[DFR_VISIBLE] = true;
    g_stDspStatus.saveSwitch = 2;
    for (buf->frameId = 0; buf->frameId < 60; buf->frameId++)
        Dfr_drvSaveYuv(buf);
    EXPECT_EQ(saved(), 50);
    EXPECT_EQ(g_stDspStatus.saveSwitch, 0U);
    g_stDspStatus.saveSwitch = 2;
    for (; buf->frameId < 65; buf->frameId++)
        Dfr_drvSaveYuv(buf);
    EXPECT_EQ(saved(), 51);
    buf->hasBase[DFR_VISIBLE] = false;
}

// --- All together --------------------------------------------------------------------------------

TEST(FacePipeline, AMomentAllocatesAndCopiesNothing)
{
    static std::atomic<u32> least = UINT32_MAX, most;
    TestHost host(108, [](HostEvent &event) {
        if (event.info.type != STREAM_ELEMENT_FR_RESULT)
            return;
        const u32 heap = SAL_memTotalLen();
        least = std::min(least.load(), heap);
        most = std::max(most.load(), heap);
    });
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    board::setFaces({{.x = 300, .y = 500, .size = 300, .identity = 22}});
    ASSERT_EQ(detect(DFR_RUN_ALL, 0), 0);
    const auto recordsCome = [&] {
        for (u32 i = 0; i < 5; i++)
            host.waitFor(STREAM_ELEMENT_FR_RESULT);
    };
    recordsCome();
    least = UINT32_MAX;
    most = 0;
    const auto copies = [] {
        u32 count = 0;
        for (const char *function : {"hd_gfx_copy", "vendor_gfx_copy_no_flush", "hd_gfx_scale",
                                     "vendor_gfx_scale_dma_flush"})
            count += board::callCount(function);
        return count;
    };
    const u32 before = copies();
    recordsCome();
    EXPECT_EQ(least, most);
    EXPECT_EQ(copies(), before);
}
