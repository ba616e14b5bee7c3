// Allocates the rings of the parameter block for DSP-init. They stay until the process ends.
#include "entry/shared_memory.h"

#include <algorithm>

#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "sys_hostcmd");

namespace {

constexpr u32 minimumLength = 2 * 1024 * 1024;

// Behind a ring's end its reader puts the ring's first bytes, to see a whole frame in one piece.
constexpr u32 readerRoom = 64 * 1024;

struct PoolName {
    const char *tag;
    const char *name;
};
constexpr PoolName netPoolNames[DSP_STREAM_CNT] = {
    {"NetMainShareBuf", "NetPoolMain"},
    {"NetSubShareBuf", "NetPoolSub"},
    {"NetThirdShareBuf", "NetPoolThr"},
};
constexpr PoolName recPoolNames[DSP_STREAM_CNT] = {
    {"RecMainShareBuf", "RecPoolMain"},
    {"RecSubShareBuf", "RecPoolSub"},
    {"RecThirdShareBuf", "RecPoolThr"},
};

/** Memory for a ring without any; raises its length to the minimum. False when memory is full. */
bool allocateRing(u8 *&address, u32 &length, const char *tag, u32 room = 0)
{
    u32 ringLength = std::max(length, minimumLength);
    if (ringLength > UINT32_MAX - room)
        return false;
    address = static_cast<u8 *>(SAL_memAlloc(ringLength + room, tag));
    if (address)
        length = ringLength;
    return address;
}

/** A ring without length is not wanted, one with an address is the host's own. */
template <typename Pool>
bool openPool(Pool &pool, const PoolName &names, u32 chan)
{
    if (!pool.vAddr && pool.TotalLen != 0 && !allocateRing(pool.vAddr, pool.TotalLen, names.tag))
        return false;
    LOG_WARN("APP: %s[%d] totalLen=%d, vAddr=%p", names.name, chan, pool.TotalLen,
             static_cast<void *>(pool.vAddr));
    return true;
}

bool openRing(SHARE_RING_INFO &ring, const char *tag, u32 room)
{
    if (ring.pVirtAddr || ring.bufLen == 0)
        return true;
    ring.wIdx = ring.rIdx = 0;
    return allocateRing(ring.pVirtAddr, ring.bufLen, tag, room);
}

bool openStreamPools(DSP_INIT_PARA &para, u32 chan)
{
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        if (!openPool(para.netPool[stream][chan], netPoolNames[stream], chan))
            return false;
    }
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        u32 packing = stream == MAIN_STREAM_CHN ? para.mainPackFlag : para.subPackFlag;
        if (packing & STREAM_PACK_RECORD &&
            !openPool(para.recPool[stream][chan], recPoolNames[stream], chan))
            return false;
    }
    return true;
}

} // namespace

i32 System_commonDspShareBuffInit()
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    LOG_INFO("Dev Board Type %d ", para->boardType);
    if (!dsp::isBoardKnown()) {
        LOG_ERROR("BoardType  Is  Not Support !!!!!!!");
        return -1;
    }

    for (u32 i = 0; i < std::min(para->encChnCnt, DSP_MAX_CHN); i++) {
        if (!openStreamPools(*para, i)) {
            LOG_ERROR("No Enough Mem For Rec Pool %d !!!", i);
            return -1;
        }
    }
    const struct {
        SHARE_RING_INFO *rings;
        u32 count;
        PoolName names;
    } streamRings[] = {
        {para->decShareBuf, para->decChnCnt, {"DecShareBuf", "decShareBuf"}},
        {para->ipcShareBuf, para->ipcChnCnt, {"IpcShareBuf", "ipcShareBuf"}},
    };
    for (const auto &[rings, count, names] : streamRings) {
        for (u32 i = 0; i < std::min(count, DSP_MAX_CHN); i++) {
            if (!openRing(rings[i], names.tag, readerRoom)) {
                LOG_ERROR("No Enough Mem For Rec Pool %d !!!", i);
                return -1;
            }
            LOG_WARN("APP: %s[%d] totalLen=%d, vAddr=%p", names.name, i, rings[i].bufLen,
                     static_cast<void *>(rings[i].pVirtAddr));
        }
    }
    for (u32 i = 0; i < std::min(para->broadcastChnCnt, DSP_MAX_CHN); i++) {
        SHARE_RING_INFO &ring = para->broadcastShareBuf[i];
        LOG_WARN("APP: broadcastShareBuf[%d] totalLen=%d, vAddr=%p", i, ring.bufLen,
                 static_cast<void *>(ring.pVirtAddr));
        if (!openRing(ring, "ShareBuf", 0)) {
            LOG_ERROR("No Enough Mem For Broadcast Pool %d !!!", i);
            return -1;
        }
        LOG_INFO("broadcastShareBuf[%d].bufLen   = %d", i, ring.bufLen);
    }
    LOG_INFO("++ modleCnt %d ++", para->modleCnt);
    return 0;
}
