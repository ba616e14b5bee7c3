#include "face/library/face_compare.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "face/dfr_hal.h"
#include "face/library/face_pool.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/face_library.h"
#include "soc/neural.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

constexpr u32 maxFeatures = 350'000;
constexpr u32 memorySpace = 7;
constexpr u32 memorySize = maxFeatures / 10'000 * (1024 * 1024) / 5 + 256 * 1024;
constexpr u32 scratchSize = 100 * 1024;
constexpr u32 probeSize = 1024;
constexpr u32 probeAlign = 128;

struct Comparison {
    std::mutex lock; // of the creation
    bool isCreated;
    void *handle;
    std::mutex searchLock; // of the probe
    u8 *probe;             // the model that is sought, where the engine can read it
};

constinit Comparison comparison = {};

i32 createSearch()
{
    if (i32 status = DfrHal_InitEngAndPhyMem()) {
        LOG_WARN("Init Eng error sts = %d", status);
        return -1;
    }
    // First, since the library's memory pool can't be given back.
    void *scratch = SAL_memAlloc(scratchSize, "dfrExtCmp");
    if (!scratch)
        return -1;
    dsp::Cleanup freeScratch([&] { SAL_allocMemFree(scratch); });
    const u32 framework = dsp::engineFramework();
    void *memory = nullptr;
    if (i32 status = MemPoolObjInit_V2(framework, memorySpace, memorySize, &memory)) {
        LOG_ERROR("MemPoolObjInit error %x", status);
        return -1;
    }
    const SOC_FACE_SEARCH_CREATE create = {
        .maxFeatures = maxFeatures,
        .modelSize = sizeof(FACE_MODEL),
        .headerSize = sizeof(FACE_MODEL::header),
        .word12 = 3,
        .word16 = 1,
        .word20 = 1,
        .modelPath = g_engineBinFile[DFR_MODEL_COMPARISON],
        .scratch = scratch,
        .scratchSize = scratchSize,
    };
    // Without it single models can still be compared.
    if (i32 status =
            KOJ_FACE_DFR_Compare_Extern_Create(framework, memory, &create, &comparison.handle))
        LOG_ERROR("ret %x", status);
    return 0;
}

i32 allocateProbe()
{
    u32 phyAddr = 0;
    void *virAddr = nullptr;
    if (HAL_memAlloc("dfr", &phyAddr, &virAddr, probeSize, dsp::largeDdr()) != 0) {
        LOG_ERROR("memAlloc vir is error!!!watsize:%d!", probeSize);
        return -1;
    }
    comparison.probe = reinterpret_cast<u8 *>(dsp::alignUp(u32(virAddr), probeAlign));
    return 0;
}

} // namespace

i32 DfrHal_ExternCompareInit()
{
    std::lock_guard guard(comparison.lock);
    if (!comparison.isCreated && createSearch() != 0)
        return -1;
    comparison.isCreated = true;
    return comparison.probe ? 0 : allocateProbe();
}

i32 DfrHal_CheckModel(const void *model, u32 length, u32 *result)
{
    if (!model || length == 0 || !result) {
        LOG_ERROR("DfrHal_CheckModel input error");
        return -1;
    }
    u32 details = 0;
    *result = KOJ_FACE_CheckFeature(model, length, &details) == 0 ? 0 : 1;
    return 0;
}

i32 DfrHal_Compare(const void *first, const void *second, u32 length, float *similarity)
{
    if (dsp::onlyDetectsFaces()) {
        LOG_WARN("only face detect not support model compare!");
        return -1;
    }
    if (!first || !second || length == 0 || !similarity) {
        LOG_ERROR("feat1(%p),feat2(%p),featlen(%u),sim(%p)", first, second, length, similarity);
        return -1;
    }
    if (DfrHal_ExternCompareInit() != 0) {
        LOG_ERROR("DfrHal_ExternCompareInit err!");
        return -1;
    }
    const SOC_FACE_PAIR pair = {first, second, std::min<u32>(length, sizeof(FACE_MODEL)), {}};
    return KOJ_FACE_FeatCmp1v1(&pair, sizeof(pair), similarity);
}

i32 DfrHal_Compare1VN(FACE_POOL_1VN_REQ *request)
{
    if (dsp::onlyDetectsFaces()) {
        LOG_WARN("only face detect not support 1vn compare!");
        return -1;
    }
    if (!request || !request->model) {
        LOG_ERROR("%p err!", request);
        return -1;
    }
    if (DfrHal_FacePoolGet(request->pool) != 0) {
        LOG_ERROR("modelPrm check err!");
        return -1;
    }
    if (DfrHal_ExternCompareInit() != 0 || !comparison.handle) {
        LOG_ERROR("DfrHal_Extern1vNInit err!");
        return -1;
    }
    std::lock_guard guard(comparison.searchLock);
    memcpy(comparison.probe, request->model, sizeof(FACE_MODEL));
    const SOC_FACE_SEARCH search = {comparison.probe, dsp::poolSlots(), request->pool,
                                    sizeof(FACE_MODEL::feature)};
    SOC_FACE_MATCH match = {};
    const i32 status = KOJ_FACE_DFR_Compare_Extern_1vN(comparison.handle, &search, &match);
    request->similarity = match.similarity;
    request->slot = match.slot;
    LOG_INFO("idx:%d sim:%f ret %x", match.slot, match.similarity, status);
    return status;
}
