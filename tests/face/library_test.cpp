// The face pool as hosts use it, and comparisons of models.
#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <thread>
#include <vector>

#include "board/device/control.h"
#include "board/neural/face_model.h"
#include "face/dfr_hal.h"
#include "face/library/face_compare.h"
#include "face/library/face_pool.h"
#include "platform/heap.h"
#include "soc/face_graphs.h"
#include "soc/neural.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"

namespace {

constexpr u32 capacity = 1000;
// The pool has 500 slots more than the host asks for with modleCnt.
constexpr u32 slots = capacity + 500;

// The board's and the library's model types must have the same size, or bit_cast doesn't compile.
// The same identity gives the same model each time, which the comparisons rely on.
FACE_MODEL modelOf(u16 identity)
{
    return std::bit_cast<FACE_MODEL>(board::modelOf(identity));
}

// Asks the engine which pool it has been given. The answer is written through the pointer in
// config; repo starts out zeroed, so repoNum stays 0 if nothing is filled in.
FACE_FEAT_REPO registeredPool()
{
    FACE_FEAT_REPO repo = {};
    const QRN_CONFIG_PARAM config = {
        SOC_NODE_SEARCH, KOJ_FACE_CFG_FEAT_REPO, &repo, sizeof(repo), {}};
    QRN_GetConfig_V2(dsp::engineGraph(DFR_PROC_FEATURE), &config, sizeof(config));
    return repo;
}

class FacePool : public testing::Test {
protected:
    // The pool's size is taken from modleCnt, so that has to be set before DfrHal_BaseCnt. If the
    // call fails, the assertion ends the test here and header is never used as a null pointer.
    void SetUp() override
    {
        host.para.modleCnt = capacity;
        ASSERT_EQ(DfrHal_BaseCnt(&access), 0);
        header = reinterpret_cast<FACE_POOL_HEADER *>(access.pool);
    }

    // The request points into the caller's vector, which must outlive it and not be resized
    // meanwhile. It isn't const because a query writes its answer there.
    FACE_POOL_MODEL_REQ request(u32 start, std::vector<FACE_MODEL> &models)
    {
        const u32 count = models.size();
        return {start, count, access.pool, models.data(), count * u32(sizeof(FACE_MODEL))};
    }

    // Takes the vector by value, so that a test can pass a braced list and the models still live
    // until the call returns.
    i32 add(u32 start, std::vector<FACE_MODEL> models)
    {
        const FACE_POOL_MODEL_REQ req = request(start, models);
        return DfrHal_FaceAddModel(&req);
    }

    FACE_MODEL query(u32 slot)
    {
        std::vector<FACE_MODEL> models(1);
        const FACE_POOL_MODEL_REQ req = request(slot, models);
        EXPECT_EQ(DfrHal_FaceQueModel(&req), 0) << slot;
        return models[0];
    }

    FACE_POOL_1VN_REQ search(u16 identity, i32 status = 0)
    {
        const FACE_MODEL model = modelOf(identity);
        // Slot and similarity start at 99, a value that no test expects, so a search that reports
        // success without filling them in is noticed.
        FACE_POOL_1VN_REQ req = {access.pool, &model, 0, 99, 99};
        EXPECT_EQ(DfrHal_Compare1VN(&req), status);
        return req;
    }

    TestHost host{108};
    FACE_POOL_ACCESS access = {};
    FACE_POOL_HEADER *header = nullptr;
};

} // namespace

// --- The pool ------------------------------------------------------------------------------------

TEST_F(FacePool, IsSharedWithTheHost)
{
    EXPECT_EQ(header->capacity, capacity);
    EXPECT_EQ(header->slots, slots);
    // 1500 slots of 256 bytes each. Only the features are counted here, not the 16 bytes by which
    // a model of 272 is longer.
    EXPECT_EQ(header->dataSize, 384'000U);
    EXPECT_EQ(header->magic, FACE_POOL_MAGIC);
    EXPECT_EQ(header->virAddr, access.pool);
    EXPECT_EQ(header->dataPhyAddr, header->phyAddr + 64);

    // A second request must hand out the same pool without allocating again, since models may
    // already be in it.
    const u32 allocations = board::callCount("hd_common_mem_alloc");
    FACE_POOL_ACCESS again = {};
    EXPECT_EQ(DfrHal_BaseCnt(&again), 0);
    EXPECT_EQ(memcmp(&again, &access, sizeof(access)), 0);
    EXPECT_EQ(board::callCount("hd_common_mem_alloc"), allocations);
    again.poolIdx = 2;
    EXPECT_EQ(DfrHal_BaseCnt(&again), -1);
    EXPECT_EQ(DfrHal_BaseCnt(nullptr), -1);
}

TEST_F(FacePool, KeepsModelsInTheirSlots)
{
    FACE_MODEL wrong = modelOf(1);
    wrong.header[0]++;
    EXPECT_EQ(add(0, {wrong}), -1);
    EXPECT_EQ(test::logged("model check failed!"), 1U);
    // The refused model must not have reached slot 0, not even its header.
    EXPECT_EQ(access.pool[FACE_POOL_MODEL_HEADER], 0);

    // Fills slots 1497 and 1498. The last one, 1499, can be queried but not added to, as the first
    // case below shows.
    ASSERT_EQ(add(slots - 3, {modelOf(1), modelOf(2)}), 0);
    const FACE_MODEL model = modelOf(2);
    const FACE_MODEL kept = query(slots - 2);
    EXPECT_EQ(memcmp(&kept, &model, sizeof(model)), 0);
    EXPECT_EQ(query(slots - 1).feature[0], 0) << "a query reaches the last slot";

    // The request carries models that differ from the stored ones: deletion goes by slot, not by
    // content.
    std::vector<FACE_MODEL> models(2, modelOf(3));
    FACE_POOL_MODEL_REQ req = request(slots - 3, models);
    EXPECT_EQ(DfrHal_FaceDelModel(&req), 0);
    EXPECT_EQ(query(slots - 3).feature[0], 0);

    // Ranges that a careless check would let through. In u32 arithmetic 0xFFFFFFFF + 2 is 1, and
    // 0x0F0F0F10 * 272 wraps to 256, which is well below the length given. The last case has
    // nothing to add but still starts outside the pool.
    const struct {
        u32 start, count, length;
    } cases[] = {
        {slots - 1, 1, 272},         // the last slot
        {0xFFFFFFFF, 2, 544},        // their sum is small
        {0, 2, 543},                 // a model is missing
        {0, 0x0F0F0F10, 272 * 1024}, // their product is small
        {slots, 0, 0},
    };
    for (const auto &[start, count, length] : cases) {
        req = {start, count, access.pool, models.data(), length};
        EXPECT_EQ(DfrHal_FaceAddModel(&req), -1) << start;
    }
    for (auto *command : {DfrHal_FaceAddModel, DfrHal_FaceDelModel, DfrHal_FaceQueModel}) {
        EXPECT_EQ(command(nullptr), -1);
        // Only the very address that was handed out is accepted; one further inside the same pool
        // is not.
        for (u8 *address : {static_cast<u8 *>(nullptr), access.pool + 64}) {
            req = request(0, models);
            req.pool = address;
            EXPECT_EQ(command(&req), -1);
        }
        req = {slots, 1, access.pool, models.data(), 272};
        EXPECT_EQ(command(&req), -1);
    }
}

TEST_F(FacePool, IsGivenToTheEngineWithTheFirstModel)
{
    EXPECT_FALSE(dsp::isPoolEnabled());
    // Too short for the 64-byte header, then not at the pool's start, then one byte more than the
    // pool has. None of these may enable the pool.
    EXPECT_EQ(access.flush(access.pool, 63), -1);
    EXPECT_EQ(access.flush(access.pool + 1, 64), -1);
    EXPECT_EQ(access.flush(access.pool, FACE_POOL_FEATURES + 384'001), -1);
    EXPECT_FALSE(dsp::isPoolEnabled());

    // Flushing the header alone is enough to enable the pool, but an empty one isn't registered
    // with the engine yet.
    EXPECT_EQ(access.flush(access.pool, 64), 0);
    EXPECT_TRUE(dsp::isPoolEnabled());
    EXPECT_EQ(registeredPool().repoNum, 0U) << "it is still empty";

    // A refused pool is offered again, here by the engine's set-up.
    board::failNext("QRN_SetConfig_V2", 3, 5);
    // The flush succeeds although the engine refuses the pool, so the caller doesn't learn of it
    // here. DfrHal_CreateHandle then registers it without another flush.
    EXPECT_EQ(access.flush(access.pool, 336), 0);
    EXPECT_EQ(registeredPool().repoNum, 0U);
    ASSERT_EQ(DfrHal_CreateHandle(1920, 1080), 0);
    const FACE_FEAT_REPO repo = registeredPool();
    EXPECT_EQ(repo.repoNum, 1U);
    EXPECT_EQ(repo.pool, access.pool);
    EXPECT_EQ(repo.slots, slots);
    EXPECT_EQ(repo.threshold, 1);

    ASSERT_EQ(access.lock(), 0);
    // The mutex that the engine was given must be the one that access.lock() takes, or host and
    // engine wouldn't exclude each other.
    EXPECT_NE(pthread_mutex_trylock(repo.lock), 0);
    EXPECT_EQ(access.unlock(), 0);

    // Counted after the registration, so that the full flush that follows must not add another
    // one.
    const u32 settings = board::callCount("QRN_SetConfig_V2");
    EXPECT_EQ(access.flush(access.pool, FACE_POOL_FEATURES + 384'000), 0) << "the last slot, too";
    EXPECT_EQ(dsp::flushedPoolLength(0), FACE_POOL_FEATURES + 384'000);
    EXPECT_EQ(board::callCount("QRN_SetConfig_V2"), settings) << "once is enough";
}

TEST(FacePoolSize, IsLimited)
{
    TestHost host(108);
    FACE_POOL_ACCESS access = {};
    // With the 500 spare slots, 0x00FFFFFF gives 16,777,715 slots, whose 256-byte features just
    // exceed 32 bits; without them they would still fit. 0xFFFFFFFF + 500 even wraps to 499, which
    // would look like a small pool.
    for (u32 count : {0x00FFFFFFU, 0xFFFFFFFFU}) { // their bytes don't fit a word
        host.para.modleCnt = count;
        EXPECT_EQ(DfrHal_BaseCnt(&access), -1);
    }
    EXPECT_EQ(access.pool, nullptr);
    host.para.modleCnt = 0;
    EXPECT_EQ(DfrHal_BaseCnt(&access), 0);
}

TEST(FacePoolSize, IsNothingWhereFacesAreOnlyDetected)
{
    TestHost host(124);
    FACE_POOL_ACCESS access = {};
    // Success with a null pool: a host has to look at the pointer as well, not just at the status.
    EXPECT_EQ(DfrHal_BaseCnt(&access), 0);
    EXPECT_EQ(access.pool, nullptr);
    const FACE_MODEL model = modelOf(1);
    float similarity = 0;
    EXPECT_EQ(DfrHal_Compare(&model, &model, sizeof(model), &similarity), -1);
    FACE_POOL_1VN_REQ req = {nullptr, &model, 0, 0, 0};
    EXPECT_EQ(DfrHal_Compare1VN(&req), -1);
    EXPECT_EQ(board::callCount("QRN_Init_V2"), 0U);
}

// --- Comparisons ---------------------------------------------------------------------------------

TEST_F(FacePool, IsSearchedForOneModel)
{
    // The models take slots 700 and 701, so the second one must be found at 701.
    ASSERT_EQ(add(700, {modelOf(21), modelOf(22)}), 0);
    FACE_POOL_1VN_REQ found = search(22);
    EXPECT_EQ(found.slot, 701U);
    EXPECT_EQ(found.similarity, 1);
    EXPECT_EQ(search(23).similarity, 0) << "a stranger";

    board::failNext("KOJ_FACE_DFR_Compare_Extern_1vN", 1, 7);
    // The engine's own status is passed on, whereas bad requests give -1.
    search(22, 7);
    // The plus turns each lambda into a plain function pointer. Without it the three would have
    // different types and couldn't share one list.
    for (auto change : {+[](FACE_POOL_1VN_REQ &req) { req.pool = nullptr; },
                        +[](FACE_POOL_1VN_REQ &req) { req.pool += 64; },
                        +[](FACE_POOL_1VN_REQ &req) { req.model = nullptr; }}) {
        FACE_POOL_1VN_REQ req = found;
        change(req);
        EXPECT_EQ(DfrHal_Compare1VN(&req), -1);
    }
}

TEST_F(FacePool, CannotBeSearchedWithoutAHandle)
{
    board::failNext("KOJ_FACE_DFR_Compare_Extern_Create", 1, 5);
    search(21, -1);
    // The failure is remembered: the second search is refused without another attempt to create
    // the handle.
    search(21, -1);
    EXPECT_EQ(board::callCount("KOJ_FACE_DFR_Compare_Extern_Create"), 1U);
    const FACE_MODEL model = modelOf(21);
    float similarity = 0;
    // Comparing two models directly still works after that failure.
    EXPECT_EQ(DfrHal_Compare(&model, &model, sizeof(model), &similarity), 0);
    EXPECT_EQ(similarity, 1);
}

TEST(FaceCompare, TellsHowAlikeModelsAre)
{
    TestHost host(108);
    const FACE_MODEL models[] = {modelOf(1), modelOf(1), modelOf(2)};
    float similarity = 0;
    board::failNext("MemPoolObjInit_V2", 1, 5);
    // A failed set-up isn't final here, unlike the handle for searches: the comparisons below try
    // again and succeed.
    EXPECT_EQ(DfrHal_Compare(&models[0], &models[1], 272, &similarity), -1);

    // Host and engine may be the first at the same time.
    const u32 heap = SAL_memTotalLen();
    float side = 0;
    // The thread writes side through a reference, so it may only be read after join().
    std::thread engine([&] { DfrHal_Compare(&models[0], &models[1], 272, &side); });
    EXPECT_EQ(DfrHal_Compare(&models[0], &models[1], 300, &similarity), 0) << "272 count";
    engine.join();
    EXPECT_EQ(similarity, 1);
    EXPECT_EQ(side, 1);
    // Both threads may find the set-up missing, but only one of them may carry it out.
    EXPECT_EQ(board::callCount("KOJ_FACE_DFR_Compare_Extern_Create"), 1U);
    // The total was taken after the failed attempt, so the successful one must not have added to
    // it.
    EXPECT_EQ(SAL_memTotalLen(), heap);

    EXPECT_EQ(DfrHal_Compare(&models[0], &models[2], 272, &similarity), 0);
    EXPECT_LT(similarity, 0.25F);
    EXPECT_NE(DfrHal_Compare(&models[0], &models[2], 271, &similarity), 0);
    EXPECT_EQ(DfrHal_Compare(&models[0], &models[2], 0, &similarity), -1);
    EXPECT_EQ(DfrHal_Compare(&models[0], nullptr, 272, &similarity), -1);
}

TEST(FaceCompare, ChecksModels)
{
    TestHost host(108);
    FACE_MODEL model = modelOf(1);
    // Starts at 9 because 0 and 1 are both real answers: 0 for a good model, 1 for a bad one.
    u32 result = 9;
    EXPECT_EQ(DfrHal_CheckModel(&model, sizeof(model), &result), 0);
    EXPECT_EQ(result, 0U);
    // A model that is too short is a finding, not a failed call: the status stays 0 and the result
    // says 1. Only a missing model gives -1.
    EXPECT_EQ(DfrHal_CheckModel(&model, 100, &result), 0);
    EXPECT_EQ(result, 1U);
    EXPECT_EQ(DfrHal_CheckModel(nullptr, sizeof(model), &result), -1);
}
