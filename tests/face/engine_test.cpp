// The face engine layer with painted pictures: graphs, requests, results.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <thread>
#include <vector>

#include "board/capture/face_tile.h"
#include "board/device/control.h"
#include "board/neural/control.h"
#include "board/neural/face_model.h"
#include "board/neural/output.h"
#include "face/dfr_hal.h"
#include "face/engine/graphs.h"
#include "face/engine/request.h"
#include "face/engine/versions.h"
#include "face/library/face_pool.h"
#include "face/pictures/bm_buffer.h"
#include "face/pictures/modelling.h"
#include "platform/heap.h"
#include "platform/status.h"
#include "soc/code_graph.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

// Both sizes have the same shape, 16 to 9, and differ by a factor of 2.5. paint depends on that.
constexpr DFR_SIZE baseSize = {768, 432};
constexpr DFR_SIZE midSize = {1920, 1080};

struct Told {
    u32 kind;
    DFR_ENG_RESULT result;
};
// What the engine has reported, in order. Tests clear it between requests when they count results.
std::vector<Told> told;

// Copies the result, because the tests look at it after the callback has returned.
i32 keepResult(u32 kind, DfrEngBuffer *, const DFR_ENG_RESULT *result)
{
    told.push_back({kind, *result});
    return 0;
}

std::vector<u32> kinds()
{
    std::vector<u32> all;
    for (const Told &one : told)
        all.push_back(one.kind);
    return all;
}

void allocate(SAL_FRAME_BUF &frame, DFR_SIZE size)
{
    ASSERT_EQ(DfrHal_PhyAllocBuf(&frame, &size, DFR_ALLOC_MEDIA), 0);
    // Gives the brightness plane an even grey as the ground on which faces are painted.
    memset(frame.virAddr[0], 100, size.width * size.height);
}

/** Paints a tile that is given in pixels of the large picture. */
void paint(const SAL_FRAME_BUF &frame, board::FaceTile face)
{
    // One factor serves x, y and size, which is right because all frames here have the same shape.
    // At a width of 768, x = 300 becomes 300 * 768 / 1920 = 120.
    face.x = face.x * frame.width / midSize.width;
    face.y = face.y * frame.width / midSize.width;
    face.size = face.size * frame.width / midSize.width;
    board::paintFace(face, {frame.virAddr[0], frame.width, frame.height, frame.stride[0], 1});
}

// Results of DFR_PROC_FEATURE also arrive in keepResult, without a registration of their own.
void createEngine()
{
    ASSERT_EQ(DfrHal_CreateHandle(1920, 1080), 0);
    for (u32 procType : {DFR_PROC_LIVE, DFR_PROC_PICTURE})
        ASSERT_EQ(DfrHal_RegisterCallback(keepResult, procType), 0);
}

// By default a request is tried once; retries adds further tries. The size is only given for a
// picture that fills a part of its frame.
i32 process(u32 procType, DfrEngBuffer &buffer, u32 retries = 0, DFR_SIZE size = {})
{
    const DfrHalProcPrm prm = {size.width, size.height, procType, &buffer};
    return DfrHal_Process(&prm, retries);
}

/** A moment of two cameras that see faces. */
class LiveFaces : public testing::Test {
protected:
    void SetUp() override
    {
        createEngine();
        for (DFR_FRAME frame : {VIS_BASE, NIR_BASE})
            allocate(buf.stBufPrms[frame], baseSize);
        for (DFR_FRAME frame : {VIS_MID, NIR_MID})
            allocate(buf.stBufPrms[frame], midSize);
        buf.frameId = 77;
        buf.prop = defaultFaceSettings();
        buf.prop.camNum = 2;
        buf.prop.twortion = 1;
        buf.prop.fdNum = 5;
        buf.prop.cablicUse = 0;
        moment.needBm = 1;
    }

    // Paints the same faces into each frame, so that the small and the large picture of a camera
    // show the same scene.
    void see(std::initializer_list<u32> frames, const std::vector<board::FaceTile> &faces)
    {
        for (u32 frame : frames)
            for (const board::FaceTile &face : faces)
                paint(buf.stBufPrms[frame], face);
    }

    TestHost host{108};
    DfrBuffer &buf = g_dfrBuffers[0];
    DFR_MOMENT &moment = buf.moment;
};

// The eyes of a painted face are half its size apart. These three have 30, 150 and 100 pixels
// between the eyes, measured in the large picture.
const std::vector<board::FaceTile> people = {
    {.x = 300, .y = 100, .size = 60, .identity = 21}, // too small
    {.x = 700, .y = 300, .size = 300, .identity = 22, .isLive = false, .hasMask = true},
    {.x = 1300, .y = 500, .size = 200, .identity = 23},
};

} // namespace

// --- Graphs --------------------------------------------------------------------------------------

TEST(FaceEngine, GoesOnWhereItsCreationHasFailed)
{
    TestHost host(108);
    const u32 heap = SAL_memTotalLen();
    // One failure for each step of the creation. A number behind the name picks the calls whose
    // first word has that value, so that one model or graph fails and not simply the first.
    struct {
        const char *call;
        const char *text;
    } failures[] = {
        {"vendor_ai_drv_nue_init", "VENDOR_Init error"},
        {"QRN_Init_V2", "QRN_Init error"},
        {"QRN_LoadModel_V2 2", "QRN_LoadModel  error"},
        {"QRN_Create_V2 6", "QRN_Create graph"},
    };
    for (const auto &[call, text] : failures) {
        board::failNext(call, 1, 5);
        EXPECT_EQ(DfrHal_CreateHandle(1920, 1080), -1) << call;
        EXPECT_GE(test::logged(text), 1U);
        // A failed creation must give back the memory it took, even though finished steps are kept
        // for the next try.
        EXPECT_EQ(SAL_memTotalLen(), heap) << call;
    }
    createEngine();
    // One failed call and one that worked: later tries do not repeat a step that has succeeded.
    EXPECT_EQ(board::callCount("QRN_Init_V2"), 2U);
    EXPECT_EQ(board::callCount("vendor_ai_drv_nue_init"), 2U);
    std::vector<u32> loaded;
    for (const board::Call &call : board::calls("QRN_LoadModel_V2"))
        loaded.push_back(call.word());
    // The first two tries end before any loading. The third loads 1 and fails at 2; the fourth
    // loads 2, 4, 12 and 6 and then can't create the graph of 6; the last one loads only 6 again.
    EXPECT_EQ(loaded, (std::vector<u32>{1, 2, 2, 4, 12, 6, 6}));
    EXPECT_EQ(board::callCount("QRN_UnloadModel_V2"), 2U);

    const size_t calls = board::calls().size();
    // Another size changes nothing once the engine exists: no call reaches the board.
    EXPECT_EQ(DfrHal_CreateHandle(960, 960), 0);
    EXPECT_EQ(board::calls().size(), calls) << "once is enough";
    EXPECT_EQ(SAL_memTotalLen(), heap);

    EXPECT_EQ(DfrHal_DeinitEng(), 0);
    EXPECT_EQ(board::callCount("QRN_Destroy_V2"), 5U + 1U);
    EXPECT_EQ(dsp::engineGraph(DFR_PROC_LIVE), 0U);
    // Ending it a second time is harmless and reports success.
    EXPECT_EQ(DfrHal_DeinitEng(), 0);
    EXPECT_NE(DfrHal_InitEngAndPhyMem(), 0) << "its end is that of the process";
}

TEST(FaceEngine, LoadsWhatTheBoardCanUse)
{
    TestHost host(124); // only detects faces
    createEngine();
    auto loads = board::calls("QRN_LoadModel_V2");
    ASSERT_EQ(loads.size(), 1U);
    DFR_ENGINE_MODEL_CFG config;
    // The recorded argument starts with the model's number in four bytes, and the configuration
    // follows. That is why the copy begins at byte 4.
    ASSERT_EQ(loads[0].argument.size(), 4 + sizeof(config));
    memcpy(&config, &loads[0].argument[4], sizeof(config));
    EXPECT_EQ(config.workSize, 0x200000U);
    EXPECT_EQ(config.width, 1920U);
    EXPECT_EQ(config.featureOn, 0U);
    EXPECT_EQ(config.livenessMode, 0x1000U);
    EXPECT_STREQ(config.comparison, g_engineBinFile[DFR_MODEL_COMPARISON]);
    EXPECT_EQ(board::callCount("QRN_SetConfig_V2"), 0U);
    EXPECT_EQ(DfrHal_CreateIdrHandle(), 0);
    EXPECT_EQ(board::callCount("QRN_LoadModel_V2"), 1U) << "it reads no ID cards";
}

TEST(FaceEngine, TellsWhenFacesAreGoodEnough)
{
    TestHost host(108);
    createEngine();
    // Pictures from the host may have any brightness from 0 to 255. Live faces may not exceed 220,
    // and infrared ones must also reach 45.
    struct {
        u32 procType, node, key;
        float darkest, brightest;
    } cases[] = {
        {DFR_PROC_PICTURE, SOC_NODE_PICTURE_SCORE, KOJ_FACE_CFG_QS_WL, 0, 255},
        {DFR_PROC_PICTURE, SOC_NODE_PICTURE_SCORE, KOJ_FACE_CFG_QS_IR, 0, 255},
        {DFR_PROC_LIVE, SOC_NODE_SCORE, KOJ_FACE_CFG_QS_WL, 0, 220},
        {DFR_PROC_LIVE, SOC_NODE_SCORE, KOJ_FACE_CFG_QS_IR, 45, 220},
    };
    for (const auto &[procType, node, key, darkest, brightest] : cases) {
        KOJ_FACE_QS_PARAM param = {};
        const QRN_CONFIG_PARAM config = {node, key, &param, sizeof(param), {}};
        ASSERT_EQ(QRN_GetConfig_V2(dsp::engineGraph(procType), &config, sizeof(config)), 0);
        EXPECT_EQ(param.darkest, darkest) << node << " " << key;
        EXPECT_EQ(param.brightest, brightest);
        EXPECT_EQ(param.angles[2], 90);
    }
    // There is no process type 9, so no graph can be found for it.
    EXPECT_EQ(DfrHal_SetQsDefault(9, SOC_NODE_SCORE), -1);
}

// --- Live faces ----------------------------------------------------------------------------------

TEST_F(LiveFaces, EachPersonHasValuesOfTheirOwn)
{
    see({VIS_BASE, VIS_MID}, people);
    see({NIR_BASE, NIR_MID}, people);
    buf.prop.quality.eyedis = 60;
    const u32 heap = SAL_memTotalLen();
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    // A request may take memory while it runs but has to return it by the time its results are
    // out.
    EXPECT_EQ(SAL_memTotalLen(), heap);
    // A live request reports twice: first the detected faces, then the persons with their
    // landmarks.
    EXPECT_EQ(kinds(), (std::vector<u32>{DFR_ENG_FD, DFR_ENG_LMS}));
    EXPECT_EQ(g_stDspStatus.qrnoidx0, 77U);

    const CABLIC_FACE_LIST &list = moment.faces[DFR_VISIBLE];
    ASSERT_EQ(list.faceNum, 3U);
    EXPECT_EQ(list.faces[0].pair, 0U);
    EXPECT_EQ(list.faces[1].pair, DFR_UNPAIRED);
    EXPECT_NEAR(list.faces[0].eyeDist, 30, 4);
    // Three faces are detected, but the first has 30 pixels between the eyes where 60 are asked
    // for, so only two become persons.
    ASSERT_EQ(moment.bmNum, 2U);
    // Stays 0 although one face was dropped, because others passed.
    EXPECT_EQ(moment.qsFilted, 0U);
    for (u32 p = 0; p < 2; p++) {
        const DFR_BM_PERSON &person = moment.persons[p];
        // The first of the people was dropped, so person p is entry p + 1 here, and faceIdx still
        // counts in the full list of faces.
        const board::FaceTile &tile = people[p + 1];
        EXPECT_EQ(person.faceIdx, p + 1);
        EXPECT_EQ(person.face[DFR_VISIBLE].trackId, tile.identity);
        // Points are fractions of the picture. The first eye is a quarter of the size from the
        // left edge: 700 + 300 / 4 = 775 for the first person.
        EXPECT_NEAR(person.face[DFR_VISIBLE].points[0].x * 1920, tile.x + tile.size / 4, 8);
        EXPECT_NEAR(person.quality[DFR_VISIBLE].eye_distance, tile.size / 2, 6);
        EXPECT_EQ(person.attribute.words[SOC_ATTRIBUTE_MASK], u32(tile.hasMask));
        EXPECT_EQ(person.frame[DFR_VISIBLE], u32(VIS_MID));
        EXPECT_EQ(person.livenessScore, 0) << "no infrared face is theirs";
        EXPECT_EQ(person.face[DFR_INFRARED].pair, DFR_UNPAIRED);
        // The buffer is used again and again, so the side without a face must be empty and not
        // keep an older one.
        EXPECT_EQ(person.face[DFR_INFRARED].rect.w, 0);
    }

    // At night the infrared picture leads. The person painted as not alive keeps the score 0,
    // while the other one gets 1.
    buf.prop.isNight = 1;
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    ASSERT_EQ(moment.bmNum, 2U);
    EXPECT_EQ(moment.persons[0].primary, u32(DFR_INFRARED));
    EXPECT_EQ(moment.persons[0].frame[DFR_INFRARED], u32(NIR_MID));
    EXPECT_EQ(moment.persons[0].livenessScore, 0);
    EXPECT_EQ(moment.persons[1].livenessScore, 1);

    buf.prop.isNight = 0;
    // With a single camera there is no second picture to pair with, and liveness must not depend
    // on a pair.
    buf.prop.camNum = moment.fdSingle = 1;
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    ASSERT_EQ(moment.bmNum, 2U);
    EXPECT_EQ(moment.persons[0].livenessScore, 0);
    EXPECT_EQ(moment.persons[1].livenessScore, 1) << "with one camera nobody is paired";
    EXPECT_EQ(moment.faces[DFR_INFRARED].faceNum, 0U);
}

TEST_F(LiveFaces, FacesMustBeGoodEnough)
{
    see({VIS_BASE, VIS_MID}, {people[1]});
    buf.prop.fdNum = 1;
    // The filter captures nothing, so it can reach these values only because they are static.
    static SOC_FACE_QUALITIES quality;
    static NORM_RECT rect;
    // The filter sees each result before the engine layer does. It replaces the qualities as a
    // whole but changes just the rectangle in the landmarks.
    board::setResultFilter([](u32 id, void *result) -> void * {
        if (id == SOC_DATA_LANDMARKS)
            static_cast<SOC_FACE_LANDMARKS *>(result)->faces[0][0].rect = rect;
        return id == SOC_DATA_QUALITY ? &quality : result;
    });
    buf.prop.quality.eyedis = 60;
    buf.prop.quality.pitch = buf.prop.quality.yaw = 30;
    buf.prop.faceScore = 0.5F;
    // The limits themselves still pass: 60 for the eyes, 30 either way for the angles, 0.5 for the
    // score. The rectangle is 0.1 * 1920 = 192 pixels wide, and a height of 0.1778 makes it
    // square. Dividing the height by 0.79, 0.81 or 1.26 gives that ratio of width to height, and
    // only 0.81 passes. An eye distance that is not a number must fail too.
    struct {
        float eyes, pitch, yaw, score, height;
        bool isPerson;
    } cases[] = {
        {60, -30, 30, 0.5F, 0.1778F, true},    {59.9F, 0, 0, 1, 0.1778F, false},
        {100, -30.1F, 0, 1, 0.1778F, false},   {100, 0, 31, 1, 0.1778F, false},
        {100, 0, 0, 0.49F, 0.1778F, false},    {100, 0, 0, 1, 0.1778F / 0.79F, false},
        {100, 0, 0, 1, 0.1778F / 0.81F, true}, {100, 0, 0, 1, 0.1778F / 1.26F, false},
        {NAN, 0, 0, 1, 0.1778F, false},
    };
    for (const auto &c : cases) {
        quality.faces[0][0].eye_distance = c.eyes;
        quality.faces[0][0].pose_pitch = c.pitch;
        quality.faces[0][0].pose_yaw = c.yaw;
        quality.faces[0][0].face_score = c.score;
        rect = {0.4F, 0.3F, 0.1F, c.height};
        ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
        EXPECT_EQ(moment.bmNum, u32(c.isPerson)) << &c - cases;
        // With only one face in the picture, dropping it means that nobody is left, and the moment
        // counts as filtered.
        EXPECT_EQ(moment.qsFilted, u32(!c.isPerson));
    }
}

TEST_F(LiveFaces, DetectionSendsOnePicture)
{
    // Each camera sees a different face, so the track id tells which picture was sent.
    see({VIS_BASE}, {people[2]});
    see({NIR_BASE}, {people[1]});
    buf.prop.fdNum = 1;
    moment.needBm = 0;
    moment.fdSingle = 1;
    for (u32 isNight : {0, 1}) {
        buf.prop.isNight = isNight;
        ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
        // The night flag serves as the index of the camera: 0 is the visible list, 1 the infrared
        // one.
        const auto &list = moment.faces[isNight];
        ASSERT_EQ(list.faceNum, 1U);
        EXPECT_EQ(list.faces[0].trackId, isNight ? 22U : 23U);
        EXPECT_NEAR(list.faces[0].eyeDist, isNight ? 150 : 100, 6) << "of the large picture";
        // The list of the unused camera must be empty, also in the second round, after the first
        // has filled it.
        EXPECT_EQ(moment.faces[!isNight].faceNum, 0U);
        EXPECT_EQ(moment.bmNum, 0U);
        EXPECT_EQ(moment.qsFilted, 0U);
    }
}

TEST_F(LiveFaces, RefusedMomentsAreTheCallersAgain)
{
    // Three failures are prepared. The first request uses one, the second uses two because it may
    // try again, and the third goes through.
    board::failNext("QRN_InputData_V2 1", 3, 9);
    EXPECT_EQ(process(DFR_PROC_LIVE, buf), -1);
    EXPECT_EQ(g_stDspStatus.indterro, 9U);
    EXPECT_EQ(process(DFR_PROC_LIVE, buf, 1), -1);
    // Counts the failed tries in a row, over both requests; the next success sets it back to 0.
    EXPECT_EQ(g_stDspStatus.indatanm, 3U);
    // A refused request reports nothing, so the caller still owns the buffer and may send it
    // again.
    EXPECT_TRUE(told.empty());
    EXPECT_EQ(process(DFR_PROC_LIVE, buf), 0);
    EXPECT_EQ(g_stDspStatus.indatanm, 0U);
    EXPECT_EQ(told.size(), 2U);

    EXPECT_EQ(DfrHal_Process(nullptr, 0), -1);
    EXPECT_EQ(process(DFR_PROC_NUM, buf), -1);

    // So many failures that the endless tries below can't succeed by themselves.
    board::failNext("QRN_InputData_V2", 1'000'000, 9);
    std::atomic<bool> isDone = false;
    std::thread patient([&] {
        EXPECT_EQ(process(DFR_PROC_LIVE, buf, DFR_HAL_TRY_FOREVER), -1);
        isDone = true;
    });
    // The counter starts at 0 here, so a value above 2 proves that the thread is trying
    // repeatedly.
    EXPECT_TRUE(waitUntil([] { return g_stDspStatus.indatanm > 2; }));
    EXPECT_FALSE(isDone);
    // The end of the engine must break the endless tries; otherwise the join below would never
    // return.
    EXPECT_EQ(DfrHal_DeinitEng(), 0);
    patient.join();
}

// --- Features ------------------------------------------------------------------------------------

TEST_F(LiveFaces, EveryFeatureIsReported)
{
    see({VIS_BASE, VIS_MID}, people);
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    // No eye distance is demanded in this test, so the smallest face becomes a person too.
    ASSERT_EQ(moment.bmNum, 3U);
    told.clear();
    // Only the first of the three feature requests fails. It must still be reported, with its
    // state 9, and the other persons must get their features.
    board::failNext("QRN_InputData_V2 2", 1, 9);
    ASSERT_EQ(process(DFR_PROC_FEATURE, buf), 0);
    ASSERT_EQ(kinds(), (std::vector<u32>(3, DFR_ENG_FEAT)));
    EXPECT_EQ(told[0].result.status, 9);
    EXPECT_EQ(moment.persons[0].featureLen[DFR_VISIBLE], 0U);
    for (u32 p : {1, 2}) {
        const DFR_BM_PERSON &person = moment.persons[p];
        // The model of an identity is always the same, so the features can be compared byte by
        // byte.
        const board::FaceModel model = board::modelOf(people[p].identity);
        EXPECT_EQ(told[p].result.status, 0);
        ASSERT_EQ(person.featureLen[DFR_VISIBLE], sizeof(model));
        EXPECT_EQ(memcmp(person.feature[DFR_VISIBLE], &model, sizeof(model)), 0) << p;
    }

    // An answer without a model is a failure, whatever its state; so is none at all.
    static u32 missing, length;
    board::setResultFilter([](u32 id, void *result) -> void * {
        if (id == SOC_DATA_FEATURE)
            static_cast<SOC_FACE_FEATURE *>(result)->length = length;
        return id == missing ? nullptr : result;
    });
    moment.bmNum = 1;
    // The first two lengths are bad: nothing, and too much. The last two cases have a good length,
    // so only the missing result can be the reason for the failure.
    struct {
        u32 missing, length;
    } cases[] = {{0, 0}, {0, 1025}, {SOC_DATA_FEATURE, 272}, {QRN_DATA_PACKAGE, 272}};
    for (const auto &c : cases) {
        missing = c.missing;
        length = c.length;
        told.clear();
        // The request itself succeeds; the failure is told by the status of the result.
        EXPECT_EQ(process(DFR_PROC_FEATURE, buf), 0);
        ASSERT_EQ(told.size(), 1U) << &c - cases;
        EXPECT_NE(told[0].result.status, 0) << &c - cases;
    }
}

TEST_F(LiveFaces, StrictLivenessTakesAFeatureOfEachCamera)
{
    see({VIS_BASE, VIS_MID}, {people[2]});
    buf.prop.solidType = DFR_LD_LIBRARY;
    buf.prop.liveLevel = 1;
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    // Strict liveness needs the face in both pictures, so the lone visible one does not become a
    // person.
    EXPECT_EQ(moment.bmNum, 0U) << "only one camera sees the face";
    EXPECT_EQ(moment.qsFilted, 0U);

    see({NIR_BASE, NIR_MID}, {people[2]});
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    ASSERT_EQ(moment.bmNum, 1U);
    // Only the first feature is searched for, and its match comes with both.
    board::setResultFilter([](u32 id, void *result) -> void * {
        // Static because the filter returns its address, which must stay valid after the filter
        // has ended.
        static SOC_FACE_SEARCH_RESULT search;
        search.poolNum = 1;
        search.pools[0].similarity = 0.9F;
        search.pools[0].slot = 7;
        DfrHalProcSlot &slot = dsp::engineSlot(DFR_PROC_FEATURE);
        // Only the request for the visible camera counts as searched. The infrared result can then
        // have the match only if it was kept from the first.
        slot.request.isSearched = slot.camera == DFR_VISIBLE;
        return id == SOC_DATA_SEARCH ? &search : result;
    });
    told.clear();
    ASSERT_EQ(process(DFR_PROC_FEATURE, buf), 0);
    // One person with two cameras makes two feature requests and two results.
    ASSERT_EQ(told.size(), 2U);
    for (const Told &one : told) {
        EXPECT_EQ(one.result.similarity[0], 0.9F);
        EXPECT_EQ(one.result.id[0], 7U);
    }
    const DFR_BM_PERSON &person = moment.persons[0];
    EXPECT_EQ(person.featureLen[DFR_INFRARED], 272U);
    // Both pictures show the same painted face, so the two features must be equal.
    EXPECT_EQ(memcmp(person.feature[DFR_VISIBLE], person.feature[DFR_INFRARED], 272), 0);
}

TEST_F(LiveFaces, AreFoundAmongTheEnrolledOnes)
{
    // Sets the room of the pool and has to come before DfrHal_BaseCnt, which gives access to it.
    host.para.modleCnt = 100;
    FACE_POOL_ACCESS access = {};
    ASSERT_EQ(DfrHal_BaseCnt(&access), 0);
    see({VIS_BASE, VIS_MID}, {people[1], people[2]});
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);

    FACE_MODEL model = std::bit_cast<FACE_MODEL>(board::modelOf(people[2].identity));
    const FACE_POOL_MODEL_REQ request = {40, 1, access.pool, &model, sizeof(model)};
    // Changes the pool as the host does: lock, add or delete, unlock, flush. Then the same moment
    // is searched again to see the effect.
    const auto change = [&](i32 (*command)(const FACE_POOL_MODEL_REQ *)) {
        access.lock();
        EXPECT_EQ(command(&request), 0);
        access.unlock();
        // Slots count from 0 and take 256 bytes each here, so 41 of them reach to the end of slot
        // 40.
        EXPECT_EQ(access.flush(access.pool, FACE_POOL_FEATURES + 41 * 256), 0);
        told.clear();
        ASSERT_EQ(process(DFR_PROC_FEATURE, buf), 0);
        ASSERT_EQ(told.size(), 2U);
    };
    change(DfrHal_FaceAddModel);
    // The first person was never enrolled and must have no match, even while the second one has.
    EXPECT_EQ(told[0].result.similarity[0], 0);
    EXPECT_EQ(told[1].result.similarity[0], 1);
    EXPECT_EQ(told[1].result.id[0], 40U);
    change(DfrHal_FaceDelModel);
    EXPECT_EQ(told[1].result.similarity[0], 0);
}

TEST_F(LiveFaces, HelmetIsLookedForWithinTheConsumer)
{
    allocate(buf.stBufPrms[VIS_HELMET], {32, 32});
    see({VIS_BASE, VIS_MID}, {people[2]});
    ASSERT_EQ(process(DFR_PROC_LIVE, buf), 0);
    static i32 answer;
    static u32 isWorn;
    // Takes the place of the usual consumer and asks for the helmet while the feature's callback
    // is still running. The inner request has to finish there without waiting for the outer one.
    DfrHal_RegisterCallback(
        [](u32, DfrEngBuffer *buffer, const DFR_ENG_RESULT *) {
            const DfrHalProcPrm prm = {0, 0, DFR_PROC_HELMET, buffer};
            answer = DfrHal_HelmetProc(&prm, &isWorn);
            return 0;
        },
        DFR_PROC_FEATURE);
    static bool isForeign;
    board::setResultFilter([](u32 id, void *result) -> void * {
        static QRN_INPUT_PACKAGE foreign;
        if (id != QRN_DATA_PACKAGE || !isForeign)
            return result;
        foreign = *static_cast<QRN_INPUT_PACKAGE *>(result);
        // Adds 1 only for the helmet's package, so that its number no longer fits the request. The
        // change is made in a copy and leaves the engine's own package as it is.
        foreign.number += foreign.procType == DFR_PROC_HELMET;
        return &foreign;
    });
    // A code from the SoC is handed on as it is, here 5, while the answer to another request gives
    // -1.
    struct {
        bool hasHelmet, isForeign;
        i32 failure, answer;
    } cases[] = {
        {false, false, 0, 0}, {true, false, 0, 0}, {true, false, 5, 5}, {true, true, 0, -1}};
    const SAL_FRAME_BUF &frame = buf.stBufPrms[VIS_HELMET];
    for (const auto &c : cases) {
        // Where the crop around a face has the two bands of a helmet.
        memset(frame.virAddr[0] + 5 * 32, c.hasHelmet ? 216 : 100, 3 * 32);
        memset(frame.virAddr[0] + 9 * 32, c.hasHelmet ? 24 : 100, 3 * 32);
        isForeign = c.isForeign;
        // The count is 0 or 1: without a failure code no failure is prepared.
        board::failNext("QRN_SubFunction_V2", c.failure != 0, c.failure);
        // A value that is neither yes nor no shows that the flag is written each time; after a
        // failure it must be 0.
        isWorn = 9;
        ASSERT_EQ(process(DFR_PROC_FEATURE, buf), 0);
        EXPECT_EQ(answer, c.answer) << &c - cases;
        EXPECT_EQ(isWorn, u32(c.hasHelmet && c.answer == 0)) << &c - cases;
    }
    // In four cases, three packages come back. The failed call gives none, but the foreign one
    // must be released although it is refused.
    EXPECT_EQ(board::callCount("QRN_package_ReleasePackage_V2"), 3U);
}

// --- Pictures ------------------------------------------------------------------------------------

TEST(FacePictures, NobodyInherits)
{
    TestHost host(108);
    createEngine();
    constexpr DFR_SIZE size = {640, 480}; // within a larger frame
    SAL_FRAME_BUF frame = {};
    allocate(frame, {960, 960});
    // The picture is packed with rows of 640 bytes, although the frame behind it has room for rows
    // of 960.
    const board::Plane plane = {frame.virAddr[0], size.width, size.height, size.width, 1};
    static BmBufInfo buf;
    buf.frames[0] = &frame;
    const board::FaceTile first = {.x = 50, .y = 50, .size = 200, .identity = 5, .hasMask = true};
    const board::FaceTile second = {.x = 350, .y = 200, .size = 200, .identity = 6};
    board::paintFace(first, plane);
    board::paintFace(second, plane);

    const NORM_RECT firstRect = {50 / 640.0F, 50 / 480.0F, 200 / 640.0F, 200 / 480.0F};
    const NORM_RECT secondRect = {350 / 640.0F, 200 / 480.0F, 200 / 640.0F, 200 / 480.0F};
    const NORM_RECT nobody = {0.01F, 0.8F, 0.1F, 0.1F};
    // The order matters, as all cases share one buffer: a case without a face or a model follows
    // one that had it, and face 5 follows face 6. Anything left over would show.
    struct {
        u32 mode;
        const NORM_RECT *given;
        u32 kind;
        i32 status;
        u32 identity;
    } cases[] = {
        {SOC_MODE_PICTURE_MODEL, &secondRect, DFR_ENG_FEAT, 0, 6},
        {SOC_MODE_PICTURE_MODEL, &nobody, DFR_ENG_FEAT, SOC_FACE_NONE, 0},
        {SOC_MODE_PICTURE_FACES, nullptr, DFR_ENG_LMS, 0, 0},
        {SOC_MODE_PICTURE_MODEL, &firstRect, DFR_ENG_FEAT, 0, 5},
        {SOC_MODE_PICTURE_MODEL, nullptr, DFR_ENG_FEAT, 0, 5},
    };
    for (const auto &c : cases) {
        told.clear();
        buf.procMode = c.mode;
        buf.hasFace = c.given != nullptr;
        buf.face.rect = c.given ? *c.given : NORM_RECT{};
        ASSERT_EQ(process(DFR_PROC_PICTURE, buf, 0, size), 0);
        ASSERT_EQ(told.size(), 1U) << &c - cases;
        const DFR_ENG_RESULT &result = told[0].result;
        EXPECT_EQ(told[0].kind, c.kind);
        EXPECT_EQ(result.status, c.status) << &c - cases;
        const board::FaceModel model = board::modelOf(c.identity);
        ASSERT_EQ(result.featureLen, c.identity ? sizeof(model) : 0U) << &c - cases;
        EXPECT_EQ(memcmp(result.feature, &model, result.featureLen), 0) << &c - cases;
        // Only the face with identity 5 has a mask. The landmarks case expects it as well: its
        // identity is 0 because no model is made, not because nobody is there. After a failure the
        // word must be 0.
        EXPECT_EQ(buf.attribute.words[SOC_ATTRIBUTE_MASK], u32(c.identity != 6 && !c.status));
    }
    // The last case gave no rectangle, so this one was found by the engine; it is that of the
    // first face.
    EXPECT_NEAR(told[0].result.face.rect.x, firstRect.x, 0.01);
    EXPECT_EQ(told[0].result.faceScore, 0.99F);

    // Another node's results have other ids.
    QRN_INPUT_PACKAGE package = {};
    package.procType = DFR_PROC_PICTURE;
    // Builds an answer by hand and gives it straight to the callback. Both feature ids are filled,
    // with lengths 3 and 4, to show which of them the second node's answer is read from.
    board::Output output(package);
    output.add<SOC_FACE_FEATURE>(SOC_DATA_FEATURE).length = 3;
    output.add<SOC_FACE_FEATURE>(SOC_DATA_FEATURE_2).length = 4;
    output.add<SOC_FACE_LANDMARKS>(SOC_DATA_LANDMARKS_2).count[0] = 1;
    output.add<SOC_FACE_QUALITIES>(SOC_DATA_QUALITY_2).faces[0][0].face_score = 0.5F;
    output.add<SOC_FACE_ATTRIBUTES>(SOC_DATA_ATTRIBUTES_2).faces[0].words[0] = 7;
    EXPECT_EQ(DfrHal_engCallback(SOC_NODE_PICTURE_2, 0, &output, 0, 0, 0), 0);
    // One result is left from the last case above, and this is the second.
    ASSERT_EQ(told.size(), 2U);
    EXPECT_EQ(told[1].result.featureLen, 4U);
    EXPECT_EQ(told[1].result.faceScore, 0.5F);
    EXPECT_EQ(buf.attribute.words[0], 7U);

    u32 distance = 0;
    const SAL_VideoPoint eyes[5] = {{0.3F, 0.4F}, {0.7F, 0.4F}};
    EXPECT_EQ(Dfr_ImageEyeDist(eyes, 352, 432, &distance), 0);
    // The eyes are level, so only x counts: 0.4 * 352 = 140.8, rounded to 141.
    EXPECT_EQ(distance, 141U);
    EXPECT_EQ(Dfr_ImageEyeDist(nullptr, 352, 432, &distance), -1);

    buf.frames[0] = nullptr;
    EXPECT_EQ(process(DFR_PROC_PICTURE, buf), -1);
}

TEST(FacePictures, CodesAreKeptAsFarAsThereIsRoom)
{
    TestHost host(40);
    ASSERT_EQ(DfrHal_CreateIdrHandle(), 0);
    static QR_IDR_BUFFER &buf = *new QR_IDR_BUFFER();
    allocate(buf.frame, {1280, 1024});
    static SOC_CODE_REGIONS regions;
    static SOC_CODES codes;
    // Both counts are far more than the buffer can keep, so copying has to stop at its own limit.
    regions.count = codes.count = 1000;
    regions.regions[9].x = 640;
    // A text that is one byte too long is left out and gets the length 0. One of exactly the
    // largest length is kept up to its last byte.
    codes.codes[0].length = SOC_CODE_TEXT_MAX + 1;
    codes.codes[9].length = SOC_CODE_TEXT_MAX;
    codes.codes[9].angle = -7;
    memset(codes.codes[9].text, 'x', SOC_CODE_TEXT_MAX);
    board::setResultFilter([](u32 id, void *result) -> void * {
        return id == SOC_DATA_CODES ? &codes : id == SOC_DATA_CODE_REGIONS ? &regions : result;
    });
    ASSERT_EQ(process(DFR_PROC_CODE, buf, DFR_HAL_TRY_FOREVER), 0);
    QRN_INPUT_PACKAGE package = {};
    package.procType = DFR_PROC_CODE;
    board::Output output(package);
    // The callback is called directly with an empty package, so the codes and regions come from
    // the filter alone.
    EXPECT_EQ(DfrHal_engCallback(SOC_NODE_CODE, 0, &output, 0, 0, 0), 0);
    EXPECT_EQ(buf.result.isFound, 1U);
    EXPECT_EQ(buf.result.lengths[0], 0U);
    EXPECT_EQ(buf.result.lengths[9], SOC_CODE_TEXT_MAX);
    EXPECT_EQ(buf.result.texts[9][SOC_CODE_TEXT_MAX - 1], 'x');
    EXPECT_EQ(buf.result.angles[9], -7);
    EXPECT_EQ(buf.result.centres[9].x, 640);
}

// --- Services ------------------------------------------------------------------------------------

TEST(FaceEngine, GivesMemoryForPictures)
{
    TestHost host(108);
    SAL_FRAME_BUF frame = {};
    const DFR_SIZE size = {1920, 1080}, nothing = {0, 1080};
    // With DFR_ALLOC_NONE nothing is done and even a width of 0 is accepted; the other types
    // refuse such a size.
    EXPECT_EQ(DfrHal_PhyAllocBuf(&frame, &nothing, DFR_ALLOC_NONE), 0);
    EXPECT_EQ(frame.width, 0U);
    EXPECT_EQ(DfrHal_PhyAllocBuf(&frame, &nothing, DFR_ALLOC_MEDIA), -1);
    EXPECT_EQ(DfrHal_PhyAllocBuf(&frame, &size, DFR_ALLOC_REGION), -1);
    EXPECT_EQ(DfrHal_PhyAllocBuf(&frame, &size, DFR_ALLOC_LENT + 1), -1);

    // One byte is enough, because for lent memory only lengths and addresses are worked out and
    // nothing is written.
    u8 lent[1];
    frame.virAddr[0] = lent;
    EXPECT_EQ(DfrHal_PhyAllocBuf(&frame, &size, DFR_ALLOC_LENT), 0);
    // 1920 * 1080 bytes of brightness and half as many of colour: 2'073'600 + 1'036'800. The
    // colour plane starts right behind the first part.
    EXPECT_EQ(frame.bufLen, 3'110'400U);
    EXPECT_EQ(u32(frame.virAddr[1]), u32(lent) + 2'073'600);
    ASSERT_EQ(host.start(), 0); // with the SoC's pools
    for (u32 type : {DFR_ALLOC_BLOCK, DFR_ALLOC_MEDIA}) {
        frame = {};
        ASSERT_EQ(DfrHal_PhyAllocBuf(&frame, &size, type), 0);
        // Writes to the whole length, which shows that all of it is really there.
        memset(frame.virAddr[0], 1, frame.bufLen);
        EXPECT_EQ(frame.phyAddr[1], frame.phyAddr[0] + 2'073'600);
    }
}

TEST(FaceEngine, TellsVersionsAndSetsTheFrameworksLog)
{
    TestHost host(103);
    DfrFrVersion version = {};
    EXPECT_EQ(DfrHal_GetFrVersion(&version), 0);
    EXPECT_EQ(version.buildData, 20'240'101U);
    EXPECT_STREQ(version.platName, "J3Pro");
    EXPECT_STREQ(version.versionProperties, "board");
    EXPECT_EQ(DfrHal_GetFrVersion(nullptr), -1);

    // The log belongs to the framework, which exists only after createEngine.
    EXPECT_EQ(DfrHal_drvSetQrnLog(3, 1, 1, 8), -1) << "no framework yet";
    createEngine();
    EXPECT_EQ(DfrHal_drvSetQrnLog(3, 1, 1, 8), 0);
    // Each row has one value out of range and three good ones, so each check is tried by itself.
    for (auto [level, isOn, type, module] :
         {std::array{7, 1, 1, 8}, {3, 2, 1, 8}, {3, 1, 2, 8}, {3, 1, 1, 17}})
        EXPECT_EQ(DfrHal_drvSetQrnLog(level, isOn, type, module), -1);
    // Read back after the refused calls, which must have left the one good setting in place: level
    // 3 is INFO and module 8 is FRFEAT.
    QRN_LOG_CFG config = {};
    QRN_System_GetConfig_V2(dsp::engineFramework(), QRN_SYSTEM_LOG, &config, sizeof(config));
    EXPECT_STREQ(config.level, "INFO");
    EXPECT_STREQ(config.isOn, "on");
    EXPECT_STREQ(config.modules, "FRFEAT");
    EXPECT_STREQ(config.output, "file");
    EXPECT_STREQ(config.path, "/home/config/debug_log/InfoLog.txt");
    EXPECT_EQ(DfrHal_statusInfo(), 0);
}
