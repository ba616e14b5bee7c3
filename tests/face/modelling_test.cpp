// Faces learnt from pictures, by the host's commands.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "board/capture/control.h"
#include "board/capture/face_tile.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/neural/control.h"
#include "board/neural/face_model.h"
#include "dsp/encode.h"
#include "face/dfr_shell.h"
#include "face/pictures/modelling.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "tests/support/log.h"
#include "tests/support/picture_files.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using test::Bytes;

enum FileKind { Jpeg, Bmp, Png };

struct Scene {
    u32 width = 480;
    u32 height = 640;
    std::vector<board::FaceTile> faces;
};

Bytes paint(const Scene &scene)
{
    const auto &[width, height, faces] = scene;
    Bytes pixels(width * height, 100);
    for (const board::FaceTile &face : faces)
        board::paintFace(face, {pixels.data(), width, height, width, 1});
    return pixels;
}

/** After so many quarter turns to the right; cells of faces are whole JPEG tiles. */
Bytes makeJpeg(const Scene &scene, u32 turns = 0)
{
    constexpr u32 tile = 16;
    const Bytes pixels = paint(scene);
    const u32 lastX = scene.width / tile - 1, lastY = scene.height / tile - 1;
    const auto sample = [&](u32 column, u32 row) {
        const u32 x[] = {column, row, lastX - column, lastX - row};
        const u32 y[] = {row, lastY - column, lastY - row, column};
        return Bytes{pixels[y[turns] * tile * scene.width + x[turns] * tile], 128, 128};
    };
    const bool isSideways = turns % 2;
    return test::makeJpeg({isSideways ? scene.height : scene.width,
                           isSideways ? scene.width : scene.height,
                           {0x22, 0x11, 0x11}},
                          sample);
}

Bytes makeFile(FileKind kind, const Scene &scene)
{
    if (kind == Jpeg)
        return makeJpeg(scene);
    const Bytes pixels = paint(scene);
    const auto colour = [&](u32 x, u32 y) {
        const u8 grey = pixels[y * scene.width + x];
        return test::Colour{grey, grey, grey};
    };
    return kind == Bmp ? test::makeBmp(scene.width, scene.height, 24, colour)
                       : test::makePng(scene.width, scene.height, colour);
}

Scene portrait(u16 identity)
{
    return {480, 640, {{.x = 160, .y = 160, .size = 160, .identity = identity}}};
}

BmRequest requestOf(u32 id, const Bytes &file)
{
    BmRequest request = {};
    request.pictureId = id;
    request.type = BM_REQUEST_PICTURE;
    request.length = file.size();
    request.picture = file.data();
    return request;
}

i32 send(u32 id, const Bytes &file)
{
    return TestHost::send(HOST_CMD_DFR_BUILD_MODEL, 0, requestOf(id, file));
}

/** Puts the returned picture, which only lives during the event, behind the record. */
void keepPicture(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_BM_RESULT)
        return;
    const DFR_JPEG picture = event.as<BM_RESULT>().picture;
    event.payload.insert(event.payload.end(), picture.data, picture.data + picture.length);
}

struct Learnt {
    BM_RESULT record;
    Bytes picture;

    bool is(u16 identity) const
    {
        const board::FaceModel model = board::modelOf(identity);
        return record.code == BM_OK && record.modelValid == 1 && record.modelLen == sizeof(model) &&
               memcmp(record.model, &model, sizeof(model)) == 0;
    }
};

Learnt next()
{
    Learnt learnt = {};
    const HostEvent event = TestHost::waitFor(STREAM_ELEMENT_BM_RESULT);
    if (event.payload.size() < sizeof(learnt.record))
        return learnt;
    memcpy(&learnt.record, event.payload.data(), sizeof(learnt.record));
    learnt.picture.assign(event.payload.begin() + sizeof(learnt.record), event.payload.end());
    return learnt;
}

Learnt learn(const Bytes &file)
{
    EXPECT_EQ(send(1, file), 0);
    return next();
}

void shell(std::string command)
{
    Dfr_imageProcProcess(command.data());
}

class FaceModelling : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(host.start(), 0); }

    TestHost host{108, keepPicture};
};

} // namespace

TEST_F(FaceModelling, EachKindOfFileGivesTheSameModel)
{
    for (FileKind kind : {Jpeg, Bmp, Png}) {
        const Learnt learnt = learn(makeFile(kind, portrait(77)));
        EXPECT_TRUE(learnt.is(77)) << kind << " code " << learnt.record.code;
        EXPECT_EQ(learnt.record.word1260, 4U);
    }
}

TEST_F(FaceModelling, RefusesWhatIsNoPicture)
{
    const Bytes jpeg = makeFile(Jpeg, portrait(1));
    const Bytes gif = {'G', 'I', 'F'};
    const auto with = [&](const std::function<void(BmRequest &)> &change) {
        BmRequest request = requestOf(1, jpeg);
        change(request);
        return TestHost::send(HOST_CMD_DFR_BUILD_MODEL, 0, request);
    };
    u8 model[DFR_FEATURE_MAX];
    u32 isDone = 0;
    EXPECT_EQ(Dfr_ImageCallBackProc(1, model, &isDone), 0);
    EXPECT_EQ(with([&](auto &request) { request.picture = gif.data(); }), BM_NO_PICTURE);
    EXPECT_EQ(isDone, 1U) << "nobody waits for a refused picture";

    EXPECT_EQ(with([](auto &request) { request.length = 2; }), -1);
    EXPECT_EQ(with([](auto &request) { request.length = 2 * 1024 * 1024 + 1; }), -1);
    EXPECT_EQ(with([](auto &request) { request.type = BM_REQUEST_FACE + 1; }), -1);
    EXPECT_EQ(with([](auto &request) { request.picture = nullptr; }), -1);
    EXPECT_EQ(SendCmdToDsp(HOST_CMD_DFR_BUILD_MODEL, 0, 0, nullptr), -1);
    EXPECT_TRUE(learn(jpeg).is(1));
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_BM_RESULT).empty());
}

// --- Several at once -----------------------------------------------------------------------------

TEST_F(FaceModelling, KeepsItsPaceAndMixesNobodyUp)
{
    const std::vector<Bytes> files = {makeFile(Jpeg, portrait(11)), makeFile(Png, portrait(12)),
                                      makeFile(Bmp, portrait(13)), makeFile(Jpeg, portrait(14))};
    std::vector<std::thread> hosts;
    const u64 start = SAL_getTimeOfJiffies();
    for (u32 i = 0; i < files.size(); i++)
        hosts.emplace_back([&, i] { EXPECT_EQ(send(11 + i, files[i]), 0); });
    u32 seen = 0;
    for (u32 i = 0; i < files.size(); i++) {
        const Learnt learnt = next();
        const u32 id = learnt.record.pictureId;
        EXPECT_TRUE(learnt.is(id)) << id;
        seen |= 1 << (id - 11);
    }
    EXPECT_EQ(seen, 15U);
    EXPECT_GE(SAL_getTimeOfJiffies() - start, 3 * 200U) << "recognition's interval";
    for (std::thread &one : hosts)
        one.join();
}

namespace {

std::atomic<bool> isFull;
std::atomic<i32> answerWithin;

/** A host that sends the next picture as soon as it hears of the last one. */
void answerWithPicture(HostEvent &event)
{
    static const Bytes file = makeFile(Jpeg, portrait(3));
    if (event.info.type == STREAM_ELEMENT_BM_RESULT && event.as<BM_RESULT>().pictureId == 1) {
        waitUntil([] { return isFull.load(); });
        answerWithin = send(3, file);
    }
}

} // namespace

TEST(FaceModellingHost, MayNotWaitForItself)
{
    TestHost host(108, answerWithPicture);
    ASSERT_EQ(host.start(), 0);
    answerWithin = 1;
    EXPECT_EQ(send(1, makeFile(Jpeg, portrait(1))), 0);
    EXPECT_EQ(send(2, makeFile(Jpeg, portrait(2))), 0);
    isFull = true;
    EXPECT_EQ(next().record.pictureId, 1U);
    EXPECT_EQ(answerWithin, -1) << "no buffer was free";
    EXPECT_EQ(next().record.pictureId, 2U);
}

// --- Nobody inherits -----------------------------------------------------------------------------

namespace {

/** Where a tile is, as the engine says it. */
DFR_FACE_POS placeOf(const Scene &scene, const board::FaceTile &tile)
{
    const auto x = [&](float part) { return (tile.x + part * tile.size) / scene.width; };
    const auto y = [&](float part) { return (tile.y + part * tile.size) / scene.height; };
    return {{x(0), y(0), x(1) - x(0), y(1) - y(0)},
            {{x(0.25F), y(0.35F)}, {x(0.75F), y(0.35F)}},
            {{x(0.33F), y(0.8F)}, {x(0.67F), y(0.8F)}},
            {x(0.5F), y(0.55F)}};
}

Learnt learnAt(const Bytes &file, const DFR_FACE_POS &place)
{
    BmRequest request = requestOf(1, file);
    request.type = BM_REQUEST_FACE;
    request.face = place;
    EXPECT_EQ(TestHost::send(HOST_CMD_DFR_BUILD_MODEL, 0, request), 0);
    return next();
}

const Scene couple = {960,
                      640,
                      {{.x = 80, .y = 160, .size = 320, .identity = 31, .hasMask = true},
                       {.x = 640, .y = 160, .size = 160, .identity = 32, .hasMask = true}}};

} // namespace

TEST_F(FaceModelling, NobodyInherits)
{
    const auto expectNothing = [](const Learnt &learnt, u32 code) {
        EXPECT_EQ(learnt.record.code, code);
        EXPECT_EQ(learnt.record.modelValid + learnt.record.modelLen + learnt.record.model[20], 0U);
        EXPECT_EQ(learnt.record.eyeDistance, 0);
        EXPECT_TRUE(learnt.picture.empty());
    };
    const Bytes jpeg = makeFile(Jpeg, couple);
    const Learnt larger = learn(jpeg);
    EXPECT_TRUE(larger.is(31));
    EXPECT_EQ(larger.record.mask, 1U);
    expectNothing(learn(makeFile(Png, {480, 640, {}})), BM_NO_FACE);
    expectNothing(learn({jpeg.begin(), jpeg.begin() + 100}), BM_UNREADABLE);
    expectNothing(learnAt(jpeg, placeOf(couple, {.x = 800, .y = 400, .size = 80, .identity = 1})),
                  BM_NO_FACE);
    // An engine that forgets to answer.
    board::setResultFilter([](u32, void *) { return nullptr; });
    EXPECT_NE(learn(jpeg).record.code, u32(BM_OK));
    board::setResultFilter({});
    const Learnt other = learn(makeFile(Jpeg, portrait(33)));
    EXPECT_TRUE(other.is(33));
    EXPECT_EQ(other.record.mask, 0U);
}

TEST_F(FaceModelling, EachDamagedFileHasOneResult)
{
    const Bytes files[] = {makeFile(Jpeg, portrait(5)), makeFile(Bmp, portrait(5)),
                           makeFile(Png, portrait(5))};
    EXPECT_TRUE(learn(files[0]).is(5));
    const u32 heap = SAL_memTotalLen();
    std::minstd_rand random(5);
    for (u32 i = 0; i < 150; i++) {
        Bytes file = files[i % 3];
        if (i % 2)
            file.resize(3 + random() % file.size() / 2);
        for (u32 change = 0; change < 4; change++)
            file[2 + random() % std::min<size_t>(file.size() - 2, 600)] = random();
        board::advanceClock(1000); // the next turn
        ASSERT_EQ(send(i, file), 0);
        ASSERT_EQ(next().record.pictureId, i);
    }
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_BM_RESULT).empty());
    EXPECT_EQ(SAL_memTotalLen(), heap);
    EXPECT_TRUE(learn(files[0]).is(5));
}

// --- Known faces ---------------------------------------------------------------------------------

TEST_F(FaceModelling, LearnsTheFaceThatTheHostPointsAt)
{
    const DFR_FACE_POS place = placeOf(couple, couple.faces[1]);
    for (FileKind kind : {Jpeg, Png}) {
        const Bytes file = makeFile(kind, couple);
        const Learnt learnt = learnAt(file, place);
        EXPECT_TRUE(learnt.is(32));
        EXPECT_EQ(memcmp(&learnt.record.face, &place, sizeof(place)), 0) << "all of it";
        EXPECT_EQ(learnt.record.eyeDistance, 80);
        EXPECT_EQ(learnt.record.mask, 1U);
        const bool hasModel = kind == Jpeg;
        EXPECT_EQ(learnt.picture.size(), file.size() + (hasModel ? 792 : 0));
    }
    Bytes full = makeFile(Jpeg, couple);
    full.resize(2 * 1024 * 1024 - 791);
    const Learnt learnt = learnAt(full, place);
    EXPECT_TRUE(learnt.is(32));
    EXPECT_EQ(learnt.picture, full) << "no room for the model";

    const Bytes file = makeFile(Jpeg, couple);
    DFR_FACE_POS outside = place, unknown = place;
    outside.rect.x = 0.99F;
    unknown.mouth[0].y = NAN;
    EXPECT_TRUE(learnAt(file, outside).is(31)) << "the face is searched";
    EXPECT_TRUE(learnAt(file, unknown).is(31));
}

TEST_F(FaceModelling, TakesTheModelOutOfItsOwnPictures)
{
    constexpr u32 deviceType = 200; // its place in a JPEG that starts with the face's data
    const char submission[] = "QRN_InputData_V2";
    const Bytes own = learnAt(makeFile(Jpeg, couple), placeOf(couple, couple.faces[1])).picture;
    ASSERT_GT(own.size(), deviceType);
    const u32 calls = board::callCount(submission);
    const Learnt known = learn(own);
    EXPECT_TRUE(known.is(32));
    EXPECT_EQ(known.picture, own);
    EXPECT_EQ(known.record.eyeDistance, 80);
    EXPECT_EQ(board::callCount(submission), calls);

    Bytes foreign = own;
    foreign[deviceType]++;
    EXPECT_TRUE(learn(foreign).is(32)) << "where the other device has found it";
    EXPECT_EQ(board::callCount(submission), calls + 1) << "without a search";
}

TEST(FaceModellingHost, IsRecognisedByTheCamerasOnceEnrolled)
{
    constexpr u32 slot = 7;
    TestHost host(108, keepPicture);
    host.para.modleCnt = 1000;
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    board::setFaces({{.x = 200, .y = 300, .size = 320, .identity = 71}});

    const Learnt learnt = learn(makeFile(Png, portrait(71)));
    FACE_POOL_ACCESS access = {};
    ASSERT_EQ(host.send(HOST_CMD_DFR_BASE_CNT, 0, access), 0);
    FACE_MODEL model;
    memcpy(&model, learnt.record.model, sizeof(model));
    access.lock();
    EXPECT_EQ(host.send(HOST_CMD_DFR_ADD_FACE_POOL, 0,
                        FACE_POOL_MODEL_REQ{slot, 1, access.pool, &model, sizeof(model)}),
              0);
    access.flush(access.pool, FACE_POOL_FEATURES + (slot + 1) * sizeof(model.feature));
    access.unlock();

    DfrFdStartParam start = {};
    start.runStatus = DFR_RUN_ALL;
    ASSERT_EQ(host.send(HOST_CMD_DFR_FACE_DETECT, 0, start), 0);
    const auto person = host.waitFor(STREAM_ELEMENT_FR_RESULT).as<DFR_1VN_RESULT>();
    EXPECT_EQ(person.topId, slot);
    EXPECT_EQ(person.topSimilarity, 1);
    EXPECT_TRUE(learn(makeFile(Jpeg, portrait(72))).is(72)) << "beside the live faces";
}

TEST(FaceModellingHost, LearnsWhateverStreamsAndSnapshotsThereAre)
{
    TestHost host(108, keepPicture);
    host.addPools();
    ASSERT_EQ(host.start(), 0);
    u32 refused = 0;
    for (u32 camera : {0, 1}) {
        for (u32 start : {HOST_CMD_START_ENCODE, HOST_CMD_START_SUB_ENCODE,
                          HOST_CMD_START_THIRD_ENCODE, HOST_CMD_JPEG_START})
            refused += host.send(start, camera) != 0;
    }
    EXPECT_EQ(refused, 1U);
    EXPECT_EQ(test::logged("all encoder paths are in use"), 1U);
    EXPECT_TRUE(learn(makeFile(Jpeg, portrait(73))).is(73));
}

// --- Set-up and end ------------------------------------------------------------------------------

TEST_F(FaceModelling, GoesOnWhereItsSetUpHasFailed)
{
    const Bytes file = makeFile(Jpeg, portrait(8));
    board::failNext("hd_common_mem_alloc", 3);
    EXPECT_EQ(send(1, file), -1);
    // The driver, the results' callback, memory for pictures that the encoder can't take in place.
    for (const char *call :
         {"vendor_ai_drv_nue_init", "QRN_SetCallback_V2", "hd_common_mem_get_block"}) {
        board::failNext(call);
        EXPECT_EQ(learn(file).record.code, BM_NO_MODEL) << call;
    }
    EXPECT_TRUE(learn(file).is(8));
    board::failNext("hd_videoenc_release_out_buf");
    EXPECT_EQ(learn(file).record.code, BM_UNREADABLE);
    EXPECT_TRUE(learn(file).is(8));
    EXPECT_EQ(Dfr_drvImageBmDeInit(), 0);
    EXPECT_EQ(Dfr_drvImageBmDeInit(), 0);
    EXPECT_TRUE(learn(file).is(8)) << "when the process goes on after all";
}

TEST_F(FaceModelling, ObeysTheDebugShell)
{
    shell("info"); // before any picture, too
    SAL_logLevel(LOG_LEVEL_INFO);
    testing::internal::CaptureStdout();
    for (const char *command :
         {"log 1 -1 5", "log 1 10 5", "log 1 9 5", "log 0 2 7", "log 1", "savex 1", "SAVE 1",
          "save 0", "rottry 1", "rotsync 1", "rottry 0", "rotsync 1"})
        shell(command);
    const std::string output = testing::internal::GetCapturedStdout();
    for (const char *text :
         {"idx(-1) wrong", "idx(10) wrong", "idx(9) value 5", "idx(2) value 7",
          "param error Cmd[1]", "bm save 1", "bm save 0", "rotateSync close,status = 0 (rottry 1)",
          "rotateSync open,status = 1"})
        EXPECT_NE(output.find(text), std::string::npos) << text;

    shell("save 1");
    EXPECT_TRUE(learn(makeFile(Jpeg, portrait(9))).is(9));
    std::set<std::string> dumps; // the steps in their names
    for (const auto &file :
         std::filesystem::directory_iterator(board::machinePath(dsp::dataFolder)))
        dumps.insert(file.path().filename().string().substr(4, 6));
    for (const char *step : {"BmImag", "ds_1_0", "det_1_", "before", "callba", "model_"})
        EXPECT_TRUE(dumps.contains(step)) << step;
    testing::internal::CaptureStdout();
    shell("info");
    EXPECT_NE(testing::internal::GetCapturedStdout().find("|    480|     640|        0|        0|"
                                                          "         1|"),
              std::string::npos);
}

// --- Prepared pictures ---------------------------------------------------------------------------

namespace {

Learnt learnIn(u32 mode, const Bytes &file)
{
    BmRequest request = requestOf(1, file);
    request.mode = mode;
    EXPECT_EQ(TestHost::send(HOST_CMD_DFR_BUILD_MODEL, 0, request), 0);
    return next();
}

/** Says in a JPEG how it is to be turned before it is shown. */
Bytes withOrientation(Bytes file, u8 orientation, bool isBigEndian)
{
    const Bytes head = {0xFF, 0xE1, 0, 34, 'E', 'x', 'i', 'f', 0, 0};
    const Bytes big = {'M', 'M', 0, 42, 0, 0, 0,           8, 0, 1, 0x01, 0x12, 0,
                       3,   0,   0, 0,  1, 0, orientation, 0, 0, 0, 0,    0,    0};
    const Bytes little = {'I', 'I', 42, 0, 8, 0,           0, 0, 1, 0, 0x12, 0x01, 3,
                          0,   1,   0,  0, 0, orientation, 0, 0, 0, 0, 0,    0,    0};
    const Bytes &body = isBigEndian ? big : little;
    file.insert(file.begin() + 2, body.begin(), body.end());
    file.insert(file.begin() + 2, head.begin(), head.end());
    return file;
}

} // namespace

TEST_F(FaceModelling, ReturnsAPictureOfTheFaceThatNeedsNoEngine)
{
    const Learnt learnt =
        learn(makeFile(Jpeg, {960, 960, {{.x = 320, .y = 320, .size = 320, .identity = 41}}}));
    ASSERT_TRUE(learnt.is(41));
    const auto pictures =
        test::streamReader().decode({{true, 0, 0, learnt.picture}}, VIDEO_ENC_TYPE_MJPEG);
    ASSERT_EQ(pictures.size(), 1U);
    EXPECT_EQ(pictures[0].width, 352U);
    EXPECT_EQ(pictures[0].height, 432U);

    const u32 calls = board::callCount("QRN_InputData_V2");
    const Learnt again = learn(learnt.picture);
    EXPECT_TRUE(again.is(41));
    EXPECT_EQ(again.picture, learnt.picture);
    EXPECT_EQ(board::callCount("QRN_InputData_V2"), calls);
}

TEST_F(FaceModelling, CutsNoFaceToFitTheCrop)
{
    const Scene wide = {960, 560, {{.x = 20, .y = 10, .size = 540, .identity = 42}}};
    const Scene square = {960, 960, {{.x = 80, .y = 80, .size = 800, .identity = 43}}};
    EXPECT_TRUE(learn(makeFile(Png, wide)).is(42));
    EXPECT_TRUE(learn(makeFile(Jpeg, square)).is(43));
}

TEST_F(FaceModelling, CompressesAndConverts)
{
    constexpr u32 size = 2080;
    const Learnt compressed =
        learnIn(1, makeFile(Jpeg, {352, 432, {{.x = 32, .y = 64, .size = 288, .identity = 51}}}));
    ASSERT_TRUE(compressed.is(51));
    EXPECT_EQ(compressed.record.picture.length, size);
    EXPECT_EQ(compressed.record.compressed.length, size);
    ASSERT_EQ(compressed.picture.size(), size);
    EXPECT_TRUE(learn(compressed.picture).is(51));
    for (u32 mode : {2, 3}) {
        const Learnt converted = learnIn(mode, compressed.picture);
        EXPECT_EQ(converted.record.code, u32(BM_OK));
        EXPECT_EQ(converted.record.modelValid, 0U);
        EXPECT_TRUE(learn(converted.picture).is(51)) << "mode " << mode;
    }
}

TEST_F(FaceModelling, SearchesAsTheShellSays)
{
    const Bytes turned = makeJpeg(portrait(61), 1);
    const Bytes marked = withOrientation(makeJpeg(portrait(62), 3), 6, true);
    const Bytes markedToo = withOrientation(makeJpeg(portrait(64), 1), 8, false);
    const Bytes tiny =
        makeFile(Png, {480, 440, {{.x = 200, .y = 200, .size = 14, .identity = 63}}});
    EXPECT_EQ(learn(turned).record.code, BM_NO_FACE);
    EXPECT_EQ(learn(marked).record.code, BM_NO_FACE);
    EXPECT_EQ(learn(tiny).record.code, BM_NO_FACE);
    shell("rotsync 1");
    EXPECT_TRUE(learn(marked).is(62));
    EXPECT_TRUE(learn(markedToo).is(64));
    shell("rottry 1");
    EXPECT_TRUE(learn(turned).is(61));
    shell("rottry 0");
    shell("try 1");
    EXPECT_TRUE(learn(tiny).is(63));
}
