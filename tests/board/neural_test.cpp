// The simulated neural engine and the closed face libraries, with painted faces.
#include "board/neural/control.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "board/capture/face_tile.h"
#include "board/device/control.h"
#include "board/memory/clock.h"
#include "board/neural/face_model.h"
#include "picture/face_planes.h"
#include "soc/code_graph.h"
#include "soc/face_graphs.h"
#include "soc/face_library.h"
#include "soc/liveness_library.h"
#include "soc/memory.h"
#include "soc/neural.h"
#include "soc/neural_driver.h"
#include "soc/start.h"
#include "soc/stereo_library.h"
#include "system/neural_memory.h"
#include "tests/board/graph_client.h"
#include "tests/support/test_frame.h"
#include "tests/support/wait.h"

using namespace test;

namespace {

/** A picture of noise in which faces stand. */
struct Painted {
    Painted(u32 width, u32 height, const std::vector<board::FaceTile> &faces = {})
        : luma(size_t(width) * height), plane{luma.data(), width, height, width, 1}
    {
        u32 noise = 1;
        for (u8 &pixel : luma)
            pixel = (noise = noise * 1664525 + 1013904223) >> 24;
        for (const board::FaceTile &face : faces)
            paintFace(face, plane);
    }

    /** A picture as the scaler makes it of another one. */
    Painted(const board::Plane &source, u32 width, u32 height) : Painted(width, height)
    {
        auto nearest = [](u32 i, u32 size, u32 sourceSize) {
            return (2 * i + 1) * sourceSize / (2 * size);
        };
        for (u32 y = 0; y < height; y++)
            for (u32 x = 0; x < width; x++)
                plane.line(y)[x] =
                    source.line(nearest(y, height, source.height))[nearest(x, width, source.width)];
    }

    SOC_REQUEST_IMAGE image() const
    {
        SOC_REQUEST_IMAGE image = {};
        image.width = plane.width;
        image.height = plane.height;
        image.lumaStride = image.chromaStride = plane.stride;
        image.luma = plane.data;
        return image;
    }

    std::vector<u8> luma;
    board::Plane plane;
};

} // namespace

// --- Faces in pictures ---------------------------------------------------------------------------

TEST(FaceTiles, FoundWhereverTheyStandAfterScaling)
{
    for (u32 i = 0; i < 40; i++) {
        board::FaceTile tile = {.x = 7 + i * 23 % 900,
                                .y = 3 + i * 31 % 600,
                                .size = 90 + 8 * i,
                                .identity = u16(1 + i * 1093),
                                .isLive = i % 2 == 0,
                                .hasMask = i % 3 == 0};
        auto faces = board::findFaces(Painted(Painted(1920, 1080, {tile}).plane, 480, 272).plane);
        ASSERT_EQ(faces.size(), 1U) << tile.size;
        EXPECT_EQ(faces[0].identity, tile.identity);
        EXPECT_EQ(faces[0].isLive, tile.isLive);
        EXPECT_EQ(faces[0].hasMask, tile.hasMask);
        EXPECT_NEAR(faces[0].rect.x * 1920, tile.x, 8) << tile.size;
        EXPECT_NEAR(faces[0].rect.y * 1080, tile.y, 12) << tile.size;
        EXPECT_NEAR(faces[0].rect.w * 1920, tile.size, 12);
    }
    EXPECT_TRUE(board::findFaces(Painted(1920, 1080).plane).empty());
    EXPECT_TRUE(board::findFaces({}).empty());
}

// --- Framework -----------------------------------------------------------------------------------

TEST(GraphFramework, PackagesAreHeldUntilTheirLastCallback)
{
    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    ASSERT_EQ(graph.status, 0);
    EXPECT_EQ(graph.block.stSharedMemInfo[0].size, 4096U);

    SOC_FACE_REQUEST nothing = {};
    Package packages[] = {Package(&nothing), Package(&nothing), Package(&nothing),
                          Package(&nothing), Package(&nothing)};
    std::atomic<u32> second = 1;
    packages[1].busy[1] = &second;

    std::atomic<bool> isOpen = false;
    std::vector<std::pair<u32, u32>> seen; // node and package
    graph.listen({SOC_NODE_EARLY, SOC_NODE_DETECTION, SOC_NODE_QUALITY},
                 [&](u32 node, void *output) {
                     void *package = QRN_GetDataPtrFromPkg_V2(output, QRN_DATA_PACKAGE);
                     u32 i = static_cast<Package *>(package) - packages;
                     EXPECT_EQ(packages[i].isBusy, 1U);
                     EXPECT_EQ(QRN_Package_GetState_V2(output), 0);
                     seen.emplace_back(node, i);
                     EXPECT_TRUE(waitUntil([&] { return isOpen.load(); }));
                 });
    for (u32 i = 0; i < 4; i++)
        EXPECT_EQ(packages[i].submit(graph), 0);
    EXPECT_NE(packages[4].submit(graph), 0) << "the fifth";
    isOpen = true;
    EXPECT_TRUE(waitUntil([&] { return packages[3].isBusy == 0; }));
    // Both results come for every package, with or without faces.
    const std::vector<std::pair<u32, u32>> all = {{10, 0}, {45, 0}, {10, 1}, {45, 1},
                                                  {10, 2}, {45, 2}, {10, 3}, {45, 3}};
    EXPECT_EQ(seen, all);
    EXPECT_EQ(packages[4].isBusy, 1U) << "a refused package is left alone";
    EXPECT_EQ(second, 0U);

    board::failNext("QRN_InputData_V2 1", 1, -9);
    EXPECT_EQ(packages[4].submit(graph), -9);
    EXPECT_EQ(framework.end(), 0);
    EXPECT_NE(packages[4].submit(graph), 0);
    EXPECT_NE(graph.end(), 0);
    EXPECT_EQ(lentMemory, 0);
}

TEST(GraphFramework, CallsWithoutSense)
{
    Framework framework;
    EXPECT_NE(Graph(framework, QRN_MODEL_FACE, 99).status, 0);
    EXPECT_EQ(Graph(framework, QRN_MODEL_CODE, SOC_GRAPH_CODE).status, 0);
    allocationStatus = -7;
    EXPECT_EQ(Graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE).status, -7);
    allocationStatus = 0;

    QRN_MODEL_BLOCK none = {};
    EXPECT_NE(QRN_Destroy_V2(&none, sizeof(none)), 0);
    EXPECT_EQ(QRN_UnloadModel_V2(&none, sizeof(none)), 0) << "after a failed load";
    SOC_FACE_REQUEST nothing = {};
    Package package(&nothing);
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    EXPECT_NE(QRN_InputData_V2(graph.block.handle, &package, 100), 0);
    EXPECT_NE(QRN_InputData_V2(framework.handle, &package, sizeof(QRN_INPUT_PACKAGE)), 0);

    // Settings are copied; there are zeros before.
    u32 value = 5;
    QRN_CONFIG_PARAM param = {SOC_NODE_SEARCH, QRN_SYS_SHARE_NODE_CFG_EXEC, &value, 4, {}};
    EXPECT_EQ(QRN_GetConfig_V2(graph.block.handle, &param, sizeof(param)), 0);
    EXPECT_EQ(value, 0U);
    value = 6;
    EXPECT_EQ(QRN_SetConfig_V2(graph.block.handle, &param, sizeof(param)), 0);
    value = 7;
    EXPECT_EQ(QRN_GetConfig_V2(graph.block.handle, &param, sizeof(param)), 0);
    EXPECT_EQ(value, 6U);
    EXPECT_EQ(framework.end(), 0);
    EXPECT_NE(framework.end(), 0);
    EXPECT_EQ(lentMemory, 0);
}

TEST(GraphFramework, NoResultBeginsAfterTheEnd)
{
    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    u32 results = 0;
    graph.listen({SOC_NODE_DETECTION, SOC_NODE_QUALITY}, [&](u32, void *) {
        results++;
        EXPECT_EQ(graph.end(), 0) << "on its own thread it does not wait";
    });
    SOC_FACE_REQUEST nothing = {};
    Package first(&nothing), second(&nothing);
    EXPECT_EQ(first.submit(graph), 0);
    second.submit(graph); // accepted or too late
    EXPECT_TRUE(waitUntil([&] { return first.isBusy == 0 && lentMemory == 0; }));
    EXPECT_EQ(results, 1U);
}

TEST(GraphFramework, ProcessEndsWhileEverythingWorks)
{
    board::machinePath("/var"); // the root is the test's
    EXPECT_EXIT(
        {
            Framework framework;
            Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
            std::atomic<bool> isStuck = false;
            graph.listen({SOC_NODE_DETECTION}, [&](u32, void *) {
                isStuck = true;
                for (;;)
                    pause();
            });
            SOC_FACE_REQUEST nothing = {};
            Package package(&nothing);
            package.submit(graph);
            std::thread waiting([] { board::waitFor(-1, [] { return false; }); });
            waitUntil([&] { return isStuck.load(); });
            bool hasFailed = framework.end() != 0 || hd_videoproc_uninit() != 0 ||
                             hd_common_mem_uninit() != 0 || vendor_ai_drv_nue_uninit() != 0 ||
                             hd_common_uninit() != 0;
            exit(hasFailed);
        },
        testing::ExitedWithCode(0), "");
}

// --- Face graphs ---------------------------------------------------------------------------------

namespace {

struct LiveResult {
    SOC_FACE_DETECTION detection;
    SOC_FACE_TRACKING tracking;
    SOC_FACE_LANDMARKS landmarks;
    SOC_FACE_QUALITIES quality;
    SOC_FACE_ATTRIBUTES attributes;
    SOC_FACE_LIVENESS liveness;
};

/** Sends a request through the graph of live faces. */
LiveResult look(Graph &graph, SOC_FACE_REQUEST &request)
{
    auto result = std::make_unique<LiveResult>();
    graph.listen({SOC_NODE_DETECTION, SOC_NODE_QUALITY}, [&](u32 node, void *output) {
        if (node == SOC_NODE_DETECTION) {
            result->detection = copyOf<SOC_FACE_DETECTION>(output, SOC_DATA_DETECTION);
            result->tracking = copyOf<SOC_FACE_TRACKING>(output, SOC_DATA_TRACKING);
            EXPECT_FALSE(QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_LANDMARKS));
        } else {
            result->landmarks = copyOf<SOC_FACE_LANDMARKS>(output, SOC_DATA_LANDMARKS);
            result->quality = copyOf<SOC_FACE_QUALITIES>(output, SOC_DATA_QUALITY);
            result->attributes = copyOf<SOC_FACE_ATTRIBUTES>(output, SOC_DATA_ATTRIBUTES);
            result->liveness = copyOf<SOC_FACE_LIVENESS>(output, SOC_DATA_LIVENESS);
        }
    });
    Package(&request).run(graph);
    return *result;
}

const std::vector<board::FaceTile> threePeople = {
    {.x = 200, .y = 300, .size = 300, .identity = 11},
    {.x = 900, .y = 400, .size = 200, .identity = 12, .isLive = false, .hasMask = true},
    {.x = 1400, .y = 700, .size = 150, .identity = 13},
};

} // namespace

TEST(FaceGraphs, BothCamerasSeeThreePeople)
{
    Painted visible(1920, 1080, threePeople);
    auto moved = threePeople;
    for (auto &face : moved)
        face.x += 44;
    moved.erase(moved.begin()); // out of the infrared camera's sight
    Painted infrared(1920, 1080, moved);
    Painted small(visible.plane, 480, 272), smallInfrared(infrared.plane, 480, 272);

    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    SOC_FACE_REQUEST request = {};
    request.mode = SOC_MODE_LIVE;
    request.hasFourImages = 1;
    request.images[0] = small.image();
    request.images[1] = visible.image();
    request.images[2] = smallInfrared.image();
    static std::vector<FACE_PROJ_INPUT> pairings;
    graph.set<SOC_FACE_PAIRING>(SOC_NODE_PAIRING, KOJ_FACE_CFG_CB_CALIBRATION_FUNC,
                                [](FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *) {
                                    pairings.push_back(*in);
                                    return -1;
                                });

    LiveResult result = look(graph, request);
    ASSERT_EQ(pairings.size(), 1U);
    EXPECT_EQ(pairings[0].right.faceNum, 3U);
    EXPECT_EQ(pairings[0].left.faceNum, 2U);
    EXPECT_NEAR(pairings[0].left.faces[0].rect.x * 1920, 944, 8);
    ASSERT_EQ(result.detection.count[0], 3U);
    ASSERT_EQ(result.detection.count[1], 2U);
    for (u32 k = 0; k < 3; k++) {
        const board::FaceTile &tile = threePeople[k];
        EXPECT_EQ(result.tracking.faces[0][k].trackId, tile.identity);
        const SOC_FACE_RECORD &face = result.landmarks.faces[0][k];
        EXPECT_EQ(memcmp(&face.rect, &result.detection.pictures[0].faces[k].rect, 16), 0);
        EXPECT_NEAR(face.points[1].x * 1920, tile.x + 0.75 * tile.size, 8);
        EXPECT_NEAR(face.points[1].y * 1080, tile.y + 0.35 * tile.size, 8);
        EXPECT_NEAR(result.quality.faces[0][k].eye_distance, tile.size / 2, 6)
            << "in the large picture";
        EXPECT_EQ(result.attributes.faces[k].words[SOC_ATTRIBUTE_MASK], u32(tile.hasMask));
    }
    EXPECT_NEAR(result.quality.faces[1][0].eye_distance, 25, 2) << "in the only one";
    // Liveness is that of the infrared faces, mask that of the source.
    EXPECT_EQ(result.liveness.count, 2U);
    EXPECT_EQ(result.liveness.faces[0].score, 0);
    EXPECT_EQ(result.liveness.faces[1].score, 1);
    request.source = 0x1001;
    EXPECT_EQ(look(graph, request).attributes.count, 2U);

    request.faces = 0x1001; // the largest
    request.images[0].region = {0.4F, 0.2F, 0.6F, 0.8F};
    result = look(graph, request);
    ASSERT_EQ(result.detection.count[0], 1U);
    EXPECT_EQ(result.tracking.faces[0][0].trackId, 12U);

    request = {};
    request.images[0] = small.image();
    result = look(graph, request);
    EXPECT_EQ(result.detection.count[0], 3U);
    EXPECT_EQ(result.detection.count[1], 0U);
    EXPECT_EQ(result.liveness.count, 3U);
    EXPECT_EQ(pairings.size(), 3U) << "not for one camera";
    framework.end();
}

TEST(FaceGraphs, ColourConversionOfTheLibraryIsTriedOnce)
{
    TestFrame frame(480, 272, {100, 128, 128});
    SOC_FACE_REQUEST request = {};
    SOC_REQUEST_IMAGE &image = request.images[0];
    image.width = 480;
    image.height = 272;
    image.lumaStride = frame.buf.stride[0];
    image.luma = frame.buf.virAddr[0];
    board::paintFace({.x = 100, .y = 50, .size = 90, .identity = 3},
                     {frame.buf.virAddr[0], 480, 272, image.lumaStride, 1});

    Framework framework(MemPoolSystemMallocCallback, MemPoolSystemFreeCallback);
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    for (bool isBroken : {false, true}) {
        graph.set(SOC_NODE_COLOUR, KOJ_FACE_CFG_CB_YUV2RGB_FUNC, &KOJ_YUV2BGRG_HW_Process);
        board::failNext("vendor_preproc_run", isBroken);
        EXPECT_EQ(look(graph, request).detection.count[0], isBroken ? 0U : 1U);
        EXPECT_EQ(look(graph, request).detection.count[0], 1U);
    }
    EXPECT_EQ(board::callCount("vendor_preproc_run"), 2U);
    framework.end();
}

TEST(FaceGraphs, FeaturesAreFoundInThePool)
{
    Painted picture(1920, 1080, threePeople);
    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_FEATURE);
    SOC_FACE_FEATURE feature;
    SOC_FACE_SEARCH_RESULT search;
    i32 state = 0;
    graph.listen({SOC_NODE_FEATURE}, [&](u32, void *output) {
        feature = copyOf<SOC_FACE_FEATURE>(output, SOC_DATA_FEATURE);
        search = copyOf<SOC_FACE_SEARCH_RESULT>(output, SOC_DATA_SEARCH);
        state = QRN_Package_GetState_V2(output);
    });
    SOC_FACE_REQUEST request = {};
    request.mode = SOC_MODE_FEATURE;
    request.images[0] = picture.image();
    request.isSearched = 1;
    request.hasFace = 1;
    request.face.rect = {950 / 1920.0F, 380 / 1080.0F, 200 / 1920.0F, 200 / 1080.0F};
    Package package(&request);
    package.run(graph);
    EXPECT_EQ(state, 0);
    EXPECT_EQ(feature.length, 272U);
    EXPECT_STREQ(reinterpret_cast<char *>(feature.model), "FACEMODEL");
    EXPECT_EQ(search.poolNum, 0U) << "there is no pool yet";

    constexpr u32 slots = 20, start = 80, size = 256;
    std::vector<u8> pool(start + slots * size);
    auto enrol = [&](u32 slot) { memcpy(&pool[start + slot * size], feature.model + 16, size); };
    enrol(7);
    pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
    graph.set(SOC_NODE_SEARCH, KOJ_FACE_CFG_FEAT_REPO,
              FACE_FEAT_REPO{0, 1, 0, size, slots, pool.data(), &lock, 0.9F});
    package.run(graph);
    EXPECT_EQ(search.poolNum, 1U);
    EXPECT_EQ(search.pools[0].similarity, 1);
    EXPECT_EQ(search.pools[0].slot, 7U);

    request.face.rect.x = 1400 / 1920.0F; // somebody else
    request.face.rect.y = 700 / 1080.0F;
    package.run(graph);
    EXPECT_EQ(search.pools[0].similarity, 0);
    enrol(19); // the host goes on changing the pool
    package.run(graph);
    EXPECT_EQ(search.pools[0].slot, 19U);
    pool[start + 19 * size + 200] ^= 0x80;
    package.run(graph);
    EXPECT_NEAR(search.pools[0].similarity, 1 - 128 / 21760.0, 1e-6);

    request.face.rect = {0.1F, 0.8F, 0.05F, 0.05F}; // nobody
    package.run(graph);
    EXPECT_EQ(feature.length, 0U);
    EXPECT_EQ(state, SOC_FACE_NONE);
    framework.end();
}

TEST(FaceGraphs, PicturesGiveModelOrFaces)
{
    Painted picture(640, 480, {{.x = 200, .y = 100, .size = 300, .identity = 5, .hasMask = true}});
    Painted empty(640, 480);
    Framework framework;
    Graph graph(framework, QRN_MODEL_FACE, SOC_GRAPH_PICTURE);
    struct {
        u32 mode;
        bool hasFace;
        const Painted &picture;
        u32 count;
        u32 length; // of the feature; none comes with the detection
    } cases[] = {
        {SOC_MODE_PICTURE_MODEL, false, picture, 1, 272},
        {SOC_MODE_PICTURE_MODEL_AT, true, picture, 0, 0}, // the face is elsewhere
        {SOC_MODE_PICTURE_MODEL, false, empty, 0, 0},
        {SOC_MODE_PICTURE_FACES, false, picture, 1, 0},
        {SOC_MODE_PICTURE_FACES, false, empty, 0, 0},
    };
    for (const auto &c : cases) {
        SOC_FACE_REQUEST request = {};
        request.mode = c.mode;
        request.hasFace = c.hasFace;
        request.images[0] = c.picture.image();
        u32 calls = 0;
        graph.listen({SOC_NODE_PICTURE}, [&](u32, void *output) {
            calls++;
            EXPECT_EQ(QRN_Package_GetState_V2(output), c.count ? 0 : SOC_FACE_NONE);
            EXPECT_EQ(copyOf<SOC_FACE_LANDMARKS>(output, SOC_DATA_LANDMARKS).count[0], c.count);
            EXPECT_EQ(copyOf<SOC_FACE_QUALITIES>(output, SOC_DATA_QUALITY).count[0], c.count);
            EXPECT_EQ(copyOf<SOC_FACE_ATTRIBUTES>(output, SOC_DATA_ATTRIBUTES).count, c.count);
            bool isFaces = c.mode == SOC_MODE_PICTURE_FACES;
            EXPECT_EQ(!QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_DETECTION), !isFaces);
            EXPECT_EQ(!QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_FEATURE), isFaces);
            if (!isFaces) {
                EXPECT_EQ(copyOf<SOC_FACE_FEATURE>(output, SOC_DATA_FEATURE).length, c.length);
            }
        });
        Package(&request).run(graph);
        EXPECT_EQ(calls, 1U);
    }

    // What a broken engine could say.
    static SOC_FACE_FEATURE tooLong;
    tooLong.length = 50'000;
    board::setResultFilter([](u32 id, void *result) {
        return id == SOC_DATA_FEATURE ? &tooLong : id == SOC_DATA_QUALITY ? nullptr : result;
    });
    graph.listen({SOC_NODE_PICTURE}, [&](u32, void *output) {
        EXPECT_EQ(copyOf<SOC_FACE_FEATURE>(output, SOC_DATA_FEATURE).length, 50'000U);
        EXPECT_FALSE(QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_QUALITY));
        EXPECT_TRUE(QRN_GetDataPtrFromPkg_V2(output, SOC_DATA_LANDMARKS));
    });
    SOC_FACE_REQUEST request = {};
    Package(&request).run(graph);
    framework.end();
}

TEST(FaceGraphs, HelmetIsSeenWithinAnotherCallback)
{
    Framework framework;
    Graph live(framework, QRN_MODEL_FACE, SOC_GRAPH_LIVE);
    Graph helmet(framework, QRN_MODEL_FACE, SOC_GRAPH_HELMET);
    for (bool hasHelmet : {false, true}) {
        Painted picture(1920, 1080,
                        {{.x = 800, .y = 500, .size = 240, .identity = 5, .hasHelmet = hasHelmet}});
        // The place around the face that the library cuts out.
        Painted small({picture.plane.line(332) + 776, 288, 420, 1920, 1}, 32, 32);
        SOC_FACE_REQUEST request = {};
        request.mode = SOC_MODE_HELMET;
        request.images[0] = small.image();
        Package package(&request);
        SOC_FACE_HELMET seen = {};
        live.listen({SOC_NODE_DETECTION}, [&](u32, void *) {
            void *output = nullptr, *second = nullptr;
            ASSERT_EQ(QRN_SubFunction_V2(helmet.block.handle, &package, sizeof(QRN_INPUT_PACKAGE),
                                         &output, &second),
                      0);
            EXPECT_EQ(package.isBusy, 0U);
            seen = copyOf<SOC_FACE_HELMET>(output, SOC_DATA_HELMET);
            EXPECT_EQ(QRN_package_ReleasePackage_V2(output), 0);
        });
        SOC_FACE_REQUEST nothing = {};
        Package(&nothing).run(live);
        EXPECT_EQ(seen.helmet > seen.noHelmet, hasHelmet) << seen.helmet;
    }
    framework.end();
}

// --- Libraries -----------------------------------------------------------------------------------

TEST(FaceLibraries, ModelsTellWhoIsWho)
{
    board::FaceModel first = board::modelOf(11), second = board::modelOf(12), blank = {};
    u32 result = 9;
    EXPECT_EQ(KOJ_FACE_CheckFeature(&first, sizeof(first), &result), 0);
    EXPECT_EQ(result, 0U);
    EXPECT_NE(KOJ_FACE_CheckFeature(&first, sizeof(first) - 1, &result), 0);
    EXPECT_NE(KOJ_FACE_CheckFeature(&blank, sizeof(blank), &result), 0);
    EXPECT_NE(result, 0U);

    float similarity = -1;
    SOC_FACE_PAIR pair = {&first, &first, sizeof(first), {}};
    EXPECT_EQ(KOJ_FACE_FeatCmp1v1(&pair, sizeof(pair), &similarity), 0);
    EXPECT_EQ(similarity, 1);
    pair.second = &second;
    EXPECT_EQ(KOJ_FACE_FeatCmp1v1(&pair, sizeof(pair), &similarity), 0);
    EXPECT_LT(similarity, 0.25F);

    Framework framework;
    void *memory = nullptr, *handle = nullptr;
    ASSERT_EQ(MemPoolObjInit_V2(framework.handle, 7, 7602176, &memory), 0);
    std::vector<u8> scratch(102400), pool(80 + 3 * 256);
    SOC_FACE_SEARCH_CREATE create = {350000, 272, 16, 3, 1, 1, "", scratch.data(), 102400};
    ASSERT_EQ(KOJ_FACE_DFR_Compare_Extern_Create(framework.handle, memory, &create, &handle), 0);
    memcpy(&pool[80 + 2 * 256], second.feature, 256);
    SOC_FACE_SEARCH search = {&second, 3, pool.data(), 256};
    SOC_FACE_MATCH match;
    EXPECT_EQ(KOJ_FACE_DFR_Compare_Extern_1vN(handle, &search, &match), 0);
    EXPECT_EQ(match.similarity, 1);
    EXPECT_EQ(match.slot, 2U);
    search.model = &first;
    EXPECT_EQ(KOJ_FACE_DFR_Compare_Extern_1vN(handle, &search, &match), 0);
    EXPECT_EQ(match.similarity, 0);
}

TEST(FaceLibraries, LivenessIsJudgedInEveryCamera)
{
    Painted live(960, 540, {{.x = 300, .y = 100, .size = 200, .identity = 3}});
    Painted photo(960, 540, {{.x = 300, .y = 100, .size = 200, .identity = 3, .isLive = false}});
    auto faceOf = [](const Painted &picture) {
        return FLD_FACE{picture.plane.data, 960, 540, {310, 90, 190, 210}, {}};
    };
    FLD_FACE elsewhere = faceOf(live);
    elsewhere.rect[0] = 700;
    struct {
        FLD_FACE faces[2];
        i32 verdict;
    } cases[] = {
        {{faceOf(live), faceOf(live)}, 1}, {{faceOf(live), faceOf(photo)}, 0},
        {{faceOf(live), elsewhere}, 2},    {{faceOf(live), {}}, 1}, // one camera
        {{faceOf(photo), {}}, 0},          {{}, 2},
    };
    FLD_ISP isp[2] = {};
    for (const auto &c : cases)
        EXPECT_EQ(FaceLD_EFZ(isp, c.faces, 7), c.verdict) << &c - cases;
    EXPECT_EQ(FaceLD_EFZ(isp, nullptr, 0), 1);
    board::setNightLiveness(0);
    EXPECT_EQ(FaceLD_EFZ(nullptr, nullptr, 0), 0);

    i32 number = 1;
    EXPECT_EQ(FLD_SetKeyParam(0, FLD_KEY_MODEL_DIR, "/home/zor/dsp/fld"), 0);
    EXPECT_EQ(FLD_SetKeyParam(0, FLD_KEY_TWO_DDR, &number), 0);
    EXPECT_NE(FLD_SetKeyParam(0, 9, &number), 0);
}

namespace {

/** The pictures of both cameras, as far apart as the simulated ones see a face at 0.9 m. */
struct Pair {
    FACE_PROJ_IMAGE left = {1920, 1080, 1, {}};
    FACE_PROJ_IMAGE right = {1920, 1080, 1, {}};

    Pair()
    {
        right.faces[0] = {{0.4F, 0.3F, 0.2F, 0.3F}, {{0.45F, 0.4F}, {0.55F, 0.4F}}};
        left.faces[0] = right.faces[0];
        left.faces[0].rect.x += shift;
        for (SAL_VideoPoint &point : left.faces[0].points)
            point.x += shift;
    }

    static constexpr float shift = 44 / 1920.0F;
};

/** A stereo library in memory of the size that it asks for. */
void *createStereo(i32 (*getMemSize)(SOC_STEREO_MEMORY *),
                   i32 (*create)(SOC_STEREO_MEMORY *, void **))
{
    alignas(16) static u8 block[1024];
    SOC_STEREO_MEMORY memory;
    void *handle = nullptr;
    EXPECT_EQ(getMemSize(&memory), SOC_STEREO_OK);
    EXPECT_EQ(memory.size, sizeof(block));
    memory.base = block;
    EXPECT_EQ(create(&memory, &handle), SOC_STEREO_OK);
    return handle;
}

DFR_CALIB_PARAM calibration()
{
    DFR_CALIB_PARAM calib = {};
    calib.left_cam_k[0] = calib.left_cam_k[4] = 1450;
    calib.extrinsic_T[0] = -0.02731;
    return calib;
}

} // namespace

TEST(StereoLibraries, DistanceOfAFace)
{
    void *handle = createStereo(ZORFACE_DEPTH_GetMemSize, ZORFACE_DEPTH_Create);
    FACE_DEPTH_CONFIG config = {calibration(), {0, 0, 0, 1, 0.01}};
    EXPECT_EQ(ZORFACE_DEPTH_SetConfig(handle, 2, &config, sizeof(config)), SOC_STEREO_OK);
    FACE_DEPTH_STATE state;
    EXPECT_EQ(ZORFACE_DEPTH_GetConfig(handle, 2, &state, sizeof(state)), SOC_STEREO_OK);
    EXPECT_EQ(memcmp(&state.config, &config, sizeof(config)), 0);

    Pair pair;
    FACE_DEPTH_INPUT in = {pair.left, pair.right};
    FACE_DEPTH_OUTPUT out;
    EXPECT_EQ(ZORFACE_DEPTH_Process(handle, &in, sizeof(in), &out, sizeof(out)), SOC_STEREO_OK);
    EXPECT_NEAR(out.distance, 0.9, 0.01);
    in.left = in.right;
    EXPECT_NE(ZORFACE_DEPTH_Process(handle, &in, sizeof(in), &out, sizeof(out)), SOC_STEREO_OK);
}

TEST(StereoLibraries, FacesMoveBetweenThePictures)
{
    void *handle = createStereo(ZORFACE_RECT_PROJ_GetMemSize, ZORFACE_RECT_PROJ_Create);
    FACE_PROJ_CONFIG config = {calibration(), 0, 0, 0.5};
    EXPECT_EQ(ZORFACE_RECT_PROJ_SetConfig(handle, 2, &config, sizeof(config)), SOC_STEREO_OK);

    const Pair pair;
    FACE_PROJ_OUTPUT out;
    auto process = [&](const Pair &faces, float distance) {
        FACE_PROJ_INPUT in = {faces.left, faces.right, {distance}, 0};
        EXPECT_EQ(ZORFACE_RECT_PROJ_Process(handle, &in, sizeof(in), &out, sizeof(out)),
                  SOC_STEREO_OK);
        return out.pairs;
    };
    Pair onlyVisible = pair, onlyInfrared = pair, stranger = pair, nobody = pair;
    onlyVisible.left.faces[0] = onlyInfrared.right.faces[0] = {};
    EXPECT_EQ(process(onlyVisible, 0.9F), 1);
    EXPECT_NEAR(out.x, pair.left.faces[0].rect.x, 1e-4);
    EXPECT_NEAR(out.points[1].x, pair.left.faces[0].points[1].x, 1e-4);
    EXPECT_EQ(process(onlyInfrared, 0.9F), 1);
    EXPECT_NEAR(out.x, pair.right.faces[0].rect.x, 1e-4);
    EXPECT_EQ(out.y, pair.right.faces[0].rect.y);

    EXPECT_EQ(process(pair, 4), 1) << "the library assumes a distance";
    stranger.right.faces[0].rect.x += 0.1F;
    EXPECT_EQ(process(stranger, 4), 0);
    nobody.left.faces[0] = nobody.right.faces[0] = {};
    EXPECT_EQ(process(nobody, 4), 0);
}
