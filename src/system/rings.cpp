// Talk-back, decode, re-pack and broadcast rings. Each has one writer and one reader without a
// lock; what the other side writes is checked before it is used.
#include "system/rings.h"

#include "platform/log.h"
#include "system/init_para.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VENC", "system_prm");

namespace {

constexpr u32 talkBackBacklog = 32; // frames; behind that the reader skips to the newest
constexpr u32 decodeMinimum = 336;  // bytes worth a demultiplexing pass
constexpr u32 broadcastMaximum = 4096;

u32 lag(u32 writer, u32 reader)
{
    return (writer + TALKBACK_FRAME_CNT - reader) % TALKBACK_FRAME_CNT;
}

u32 nextFrame(u32 index)
{
    return (index + 1) % TALKBACK_FRAME_CNT;
}

bool hasMemory(const SHARE_RING_INFO &ring)
{
    return ring.pVirtAddr && ring.bufLen != 0;
}

/** The rings of one kind within the parameter block. */
using RingTable = SHARE_RING_INFO (DSP_INIT_PARA::*)[DSP_MAX_CHN];

/** Appends to the ring of a channel without looking at its reader. */
i32 append(RingTable table, const char *name, u32 chan, const void *data, u32 size)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para || chan >= DSP_MAX_CHN)
        return -1;
    SHARE_RING_INFO &ring = (para->*table)[chan];
    if (!hasMemory(ring)) {
        LOG_ERROR("%s[%d] pVirtAddr is NULL !!!", name, chan);
        return -1;
    }
    u32 at = ring.wIdx;
    if (!data || size >= ring.bufLen || at >= ring.bufLen)
        return -1;
    dsp::publish(ring.wIdx, dsp::copyIntoRing(ring.pVirtAddr, ring.bufLen, at, data, size));
    return 0;
}

/** The ring of a channel for its reader, who wants to be told a size. */
SHARE_RING_INFO *findRing(RingTable table, u32 chan, const u32 *size)
{
    if (!size) {
        LOG_ERROR("puiSize is NULL ");
        return nullptr;
    }
    if (chan >= DSP_MAX_CHN) {
        LOG_ERROR("uiChn %d is error ! max chn %d ", chan, DSP_MAX_CHN);
        return nullptr;
    }
    DSP_INIT_PARA *para = dsp::requireInitPara();
    return para ? &(para->*table)[chan] : nullptr;
}

/** Unread bytes; none when an index lies outside the ring. */
u32 unreadBytes(SHARE_RING_INFO &ring)
{
    u32 writer = dsp::observe(ring.wIdx);
    u32 reader = dsp::observe(ring.rIdx);
    if (!hasMemory(ring) || writer >= ring.bufLen || reader >= ring.bufLen)
        return 0;
    return writer >= reader ? writer - reader : ring.bufLen + writer - reader;
}

/** Hands out so many unread bytes in place, but none beyond the ring's end. -1 for no bytes. */
i32 takeSpan(SHARE_RING_INFO &ring, u32 length, u8 **addr, u32 *size)
{
    if (length == 0) {
        *size = 0;
        return -1;
    }
    u32 reader = ring.rIdx;
    *addr = ring.pVirtAddr + reader;
    *size = std::min(length, ring.bufLen - reader);
    dsp::publish(ring.rIdx, (reader + *size) % ring.bufLen);
    return 0;
}

} // namespace

i32 SystemPrm_readTalkBackPool(u32, void *buf, u32 *size)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    TALKBACK_POOL &pool = para->talkBackPool;
    u32 writer = dsp::observe(pool.HostWIdx);
    u32 reader = pool.DspRIdx;
    if (writer >= TALKBACK_FRAME_CNT || reader >= TALKBACK_FRAME_CNT)
        return -1;
    if (lag(writer, reader) > talkBackBacklog)
        pool.DspRIdx = reader = writer;
    if (lag(writer, reader) < 2)
        return -1;

    auto *frames = static_cast<u8(*)[TALKBACK_FRAME_SIZE]>(buf);
    for (u32 i = 0; i < 2; i++, reader = nextFrame(reader))
        memcpy(frames[i], pool.in[reader], TALKBACK_FRAME_SIZE);
    dsp::publish(pool.DspRIdx, reader);
    *size = 2 * TALKBACK_FRAME_SIZE;
    return 0;
}

u32 SystemPrm_countTalkBackPool()
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return 0;
    TALKBACK_POOL &pool = para->talkBackPool;
    const u32 writer = dsp::observe(pool.HostWIdx);
    return writer < TALKBACK_FRAME_CNT ? lag(writer, pool.DspRIdx) / 2 : 0;
}

i32 SystemPrm_writeTalkBackPool(u32, const void *buf, u32)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    TALKBACK_POOL &pool = para->talkBackPool;
    u32 writer = pool.DspWIdx;
    if (writer >= TALKBACK_FRAME_CNT)
        return -1;
    auto *frames = static_cast<const u8(*)[TALKBACK_FRAME_SIZE]>(buf);
    for (u32 i = 0; i < 2; i++, writer = nextFrame(writer))
        memcpy(pool.out[writer], frames[i], TALKBACK_FRAME_SIZE);
    dsp::publish(pool.DspWIdx, writer);
    return 0;
}

i32 SystemPrm_getDecShareBuf(SHARE_RING_INFO **rings)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    *rings = para->decShareBuf;
    return 0;
}

i32 SystemPrm_writeDecSharedPool(u32 chan, const void *data, u32 size)
{
    return append(&DSP_INIT_PARA::decShareBuf, "decShareBuf", chan, data, size);
}

i32 SystemPrm_readDecSharedPool(u32 chan, u8 **addr, u32 *size)
{
    SHARE_RING_INFO *ring = findRing(&DSP_INIT_PARA::decShareBuf, chan, size);
    if (!ring)
        return -1;
    u32 unread = unreadBytes(*ring);
    return takeSpan(*ring, unread < decodeMinimum ? 0 : unread, addr, size);
}

i32 SystemPrm_writeToIpcPool(u32 chan, u32, const NET_POOL_WRITE *request)
{
    if (!request || !request->data)
        return -1;
    return append(&DSP_INIT_PARA::ipcShareBuf, "ipcShareBuf", chan, request->data, request->length);
}

u32 dsp::roomInRing(SHARE_RING_INFO &ring)
{
    return ring.bufLen == 0 ? 0 : ring.bufLen - 1 - unreadBytes(ring);
}

i32 SystemPrm_getBroadcastShareBuf(SHARE_RING_INFO **rings)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    *rings = para->broadcastShareBuf;
    return 0;
}

i32 SystemPrm_writeBroadcastSharedPool(u32 chan, const void *data, u32 size)
{
    return append(&DSP_INIT_PARA::broadcastShareBuf, "broadcastShareBuf", chan, data, size);
}

i32 SystemPrm_readBroadcastSharedPool(u32 chan, u8 **addr, u32 *size)
{
    SHARE_RING_INFO *ring = findRing(&DSP_INIT_PARA::broadcastShareBuf, chan, size);
    if (!ring)
        return -1;
    u32 unread = unreadBytes(*ring);
    if (unread == 0)
        LOG_DEBUG("ShareBuf is Empty!  DatLen:%d w:%d r:%d", 0, ring->wIdx, ring->rIdx);
    return takeSpan(*ring, std::min(unread, broadcastMaximum), addr, size);
}
