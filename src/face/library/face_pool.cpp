#include "face/library/face_pool.h"

#include <pthread.h>

#include <atomic>
#include <cstring>
#include <mutex>

#include "face/engine/graphs.h"
#include "face/library/face_compare.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/face_graphs.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

constexpr u32 featureSize = sizeof(FACE_MODEL::feature);
constexpr u32 headerSize = sizeof(FACE_POOL_HEADER);
constexpr u32 padNum = 500; // slots beyond what the host has asked for
constexpr u32 pageSize = 4096;
constexpr u32 engineMemory = 0; // the only memory id
constexpr float similarityThreshold = 1;

constexpr u32 smallCapacity = 51'000;
constexpr u32 largeCapacity = 351'000;

struct FacePool {
    std::mutex lock; // of creation and registration
    std::atomic<u8 *> address;
    u32 slots;           // written before the address, as the header in the pool is the host's
    bool hasModelHeader; // a valid one, under poolLock
    bool isRegistered;   // the engine has it
    std::atomic<bool> isFlushed;
    // Hosts know two pools, but there is only the first.
    std::atomic<u32> flushedLength[2];
};

constinit FacePool pool = {};
pthread_mutex_t poolLock = PTHREAD_MUTEX_INITIALIZER;

u8 *featureAt(u32 slot)
{
    return pool.address + FACE_POOL_FEATURES + slot * featureSize;
}

// --- Creation ------------------------------------------------------------------------------------

i32 createPool(u32 poolIdx)
{
    const DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    if (DfrHal_InitEngAndPhyMem() != 0) {
        LOG_WARN("DfrHal_InitEngAndPhyMem error");
        return -1;
    }
    std::lock_guard guard(pool.lock);
    if (pool.address) {
        LOG_ERROR("face pool set too late !!!");
        return -1;
    }
    const u32 capacity = para->modleCnt;
    pool.flushedLength[poolIdx] = headerSize;
    LOG_INFO("face pool cnt %d", capacity);

    const u64 slots = u64(capacity) + padNum;
    const u64 size = (slots * featureSize + headerSize + pageSize + 15) / pageSize * pageSize;
    u32 phyAddr = 0;
    void *virAddr = nullptr;
    if (size > UINT32_MAX ||
        HAL_memAlloc("dfr", &phyAddr, &virAddr, u32(size), dsp::largeDdr()) != 0) {
        LOG_ERROR("HAL_memAlloc failed bufsize %llu!!!", size);
        return -1;
    }
    const u32 dataSize = u32(slots) * featureSize;
    LOG_INFO("poolmemsize %d,memid = %d", dataSize + headerSize, engineMemory);

    auto *address = static_cast<u8 *>(virAddr);
    memset(address, 0, size);
    auto &header = *reinterpret_cast<FACE_POOL_HEADER *>(address);
    header.capacity = capacity;
    header.padNum = padNum;
    header.slots = u32(slots);
    header.slotSize = header.elementSize = featureSize;
    header.dataSize = dataSize;
    header.headerSize = headerSize;
    header.magic = FACE_POOL_MAGIC;
    header.virAddr = address;
    header.phyAddr = phyAddr;
    header.dataVirAddr = address + headerSize;
    header.dataPhyAddr = phyAddr + headerSize;
    if (HAL_memFlushCache(address, u32(size)) != 0)
        LOG_WARN("HAL_memFlushCache error %p,size =%u", virAddr, u32(size));

    pool.slots = u32(slots);
    pool.address = address;
    LOG_INFO("virtAddr %p - %p physAddr %p", virAddr, address + size,
             reinterpret_cast<void *>(phyAddr));
    return 0;
}

// --- The engine ----------------------------------------------------------------------------------

/** The engine searches the pool in place from now on. A refused one is offered again. */
void registerPool()
{
    std::lock_guard guard(pool.lock);
    if (pool.isRegistered || dsp::engineGraph(DFR_PROC_FEATURE) == 0)
        return;
    LOG_INFO("Flush N face pool to cache, eleAllCnt %u elePadCnt %d", pool.slots, padNum);
    const auto setExec = [](u32 isOn) {
        return dsp::setNode(DFR_PROC_FEATURE, SOC_NODE_SEARCH, QRN_SYS_SHARE_NODE_CFG_EXEC, isOn);
    };
    if (i32 status = setExec(1))
        LOG_ERROR("QRN_SYS_SHARE_NODE_CFG_EXEC set fail sts = %x", status);

    FACE_FEAT_REPO repo = {};
    repo.repoNum = 1;
    repo.featureSize = featureSize;
    repo.slots = pool.slots;
    repo.pool = pool.address;
    repo.lock = &poolLock;
    repo.threshold = similarityThreshold;
    LOG_INFO("stFeatRepo.feat_repo_num:%d", repo.slots);
    i32 status = dsp::setNode(DFR_PROC_FEATURE, SOC_NODE_SEARCH, KOJ_FACE_CFG_FEAT_REPO, repo);
    if (status != 0)
        LOG_WARN("Set feat repo %x, feat_buf %p", status, repo.pool);
    else
        LOG_INFO("Set feat repo %x, feat_buf %p", status, repo.pool);
    pool.isRegistered = status == 0;
    if (i32 ended = setExec(0))
        LOG_WARN("QRN_SetConfig QRN_SYS_SHARE_NODE_CFG_EXEC sts = %x", ended);
}

// --- Models --------------------------------------------------------------------------------------

bool isForPool(const FACE_POOL_MODEL_REQ &request)
{
    if (DfrHal_FacePoolGet(request.pool) == 0)
        return true;
    LOG_ERROR("modelPrm check err!");
    return false;
}

bool fitsBuffer(const FACE_POOL_MODEL_REQ &request)
{
    const u32 room = request.models ? request.modelsLen : 0;
    const u64 length = u64(request.count) * sizeof(FACE_MODEL);
    if (length <= room)
        return true;
    LOG_ERROR("add model len %llu > modelbuflen %u ", length, room);
    return false;
}

bool fitsPool(const FACE_POOL_MODEL_REQ &request, u32 slots)
{
    if (u64(request.start) + request.count <= slots)
        return true;
    LOG_ERROR("facepool %u %u %u", request.start, request.count, pool.slots);
    return false;
}

/** The header that all models of the pool share comes from the first valid one. */
bool takeModelHeader(const FACE_MODEL &first)
{
    if (pool.hasModelHeader)
        return true;
    u32 result = 0;
    if (DfrHal_CheckModel(&first, sizeof(first), &result) != 0 || result != 0) {
        LOG_ERROR("model check failed!");
        return false;
    }
    memmove(pool.address + FACE_POOL_MODEL_HEADER, first.header, sizeof(first.header));
    pool.hasModelHeader = true;
    return true;
}

/** The host may have written header and first slot itself. */
const FACE_MODEL &firstModel()
{
    return *reinterpret_cast<const FACE_MODEL *>(pool.address + FACE_POOL_MODEL_HEADER);
}

} // namespace

i32 DfrHal_BaseCnt(FACE_POOL_ACCESS *access)
{
    if (!access) {
        LOG_ERROR("face pool  %p !!!", access);
        return -1;
    }
    if (dsp::onlyDetectsFaces()) {
        LOG_WARN("faceDetectOnly not support 1vn base!");
        return 0;
    }
    if (access->poolIdx >= std::size(pool.flushedLength)) {
        LOG_ERROR("there is no face pool %u", access->poolIdx);
        return -1;
    }
    if (void *address = pool.address)
        LOG_INFO("virtAddr %p ", address);
    else if (createPool(access->poolIdx) != 0)
        return -1;
    access->pool = pool.address;
    access->lock = DfrHal_FacePoolLock;
    access->unlock = DfrHal_FacePoolUnlock;
    access->flush = DfrHal_FaceFlushCache;
    return 0;
}

i32 DfrHal_FacePoolLock()
{
    return pthread_mutex_lock(&poolLock);
}

i32 DfrHal_FacePoolUnlock()
{
    return pthread_mutex_unlock(&poolLock);
}

i32 DfrHal_FaceFlushCache(void *address, u32 length)
{
    if (length < headerSize) {
        LOG_ERROR("len(%u) >= %d!", length, headerSize);
        return -1;
    }
    if (!address || address != pool.address) {
        LOG_ERROR("modle pool virtaddr is not alloc !");
        return -1;
    }
    const u32 size = FACE_POOL_FEATURES + pool.slots * featureSize;
    if (length > size) {
        LOG_ERROR("flush cache len over %u %u", length, size);
        return -1;
    }
    if (HAL_memFlushCache(address, length) != 0)
        return -1;
    pool.flushedLength[0] = length;
    pool.isFlushed = true;
    if (length > headerSize)
        registerPool();
    return 0;
}

i32 DfrHal_FacePoolGet(const void *address)
{
    if (!address) {
        LOG_ERROR("pstFrDelModel->addr %p err!", address);
        return -1;
    }
    if (const u8 *ours = pool.address; address != ours) {
        LOG_ERROR("modle pool virtaddr is diff %p %p !", address, ours);
        return -1;
    }
    return 0;
}

i32 DfrHal_FaceAddModel(const FACE_POOL_MODEL_REQ *request)
{
    if (!request) {
        LOG_ERROR("pstFrDelModelPrm is NULL!");
        return -1;
    }
    // The last slot is left to the host's own writes.
    if (!isForPool(*request) || !fitsBuffer(*request) || !fitsPool(*request, pool.slots - 1))
        return -1;
    if (request->count > 0 && !takeModelHeader(request->models[0]))
        return -1;
    for (u32 i = 0; i < request->count; i++)
        memcpy(featureAt(request->start + i), request->models[i].feature, featureSize);
    return 0;
}

i32 DfrHal_FaceDelModel(const FACE_POOL_MODEL_REQ *request)
{
    if (!request) {
        LOG_ERROR("pstFrDelModel %p", request);
        return -1;
    }
    if (!isForPool(*request) || !takeModelHeader(firstModel()) ||
        !fitsPool(*request, pool.slots - 1))
        return -1;
    LOG_INFO("eleSize %d cnt %d", featureSize, request->count);
    memset(featureAt(request->start), 0, request->count * featureSize);
    return 0;
}

i32 DfrHal_FaceQueModel(const FACE_POOL_MODEL_REQ *request)
{
    if (!request) {
        LOG_ERROR("pstFrDelModelPrm is NULL!");
        return -1;
    }
    if (!isForPool(*request) || !takeModelHeader(firstModel()) || !fitsBuffer(*request) ||
        !fitsPool(*request, pool.slots))
        return -1;
    for (u32 i = 0; i < request->count; i++) {
        FACE_MODEL &model = request->models[i];
        memcpy(model.header, firstModel().header, sizeof(model.header));
        memcpy(model.feature, featureAt(request->start + i), featureSize);
    }
    return 0;
}

u32 DfrHal_ModelCapacity()
{
    return dsp::engineUsesSecondChip() ? largeCapacity : smallCapacity;
}

namespace dsp {

u32 poolSlots()
{
    return pool.slots;
}

bool isPoolEnabled()
{
    return pool.isFlushed;
}

u32 flushedPoolLength(u32 index)
{
    return pool.flushedLength[index];
}

i32 registerFlushedPool()
{
    return isPoolEnabled() ? DfrHal_FaceFlushCache(pool.address, flushedPoolLength(0)) : 0;
}

} // namespace dsp
