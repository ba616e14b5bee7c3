// Writes packed frames and packets into the host's rings: one copy each, under the lock of the
// stream, since encoder, audio and analysis write the same pool.
#include "system/stream_pools.h"

#include <atomic>

#include "platform/log.h"
#include "system/callback.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VENC", "system_prm");

pthread_mutex_t g_ReadRecPool_mutexer = PTHREAD_MUTEX_INITIALIZER;
pthread_cond_t g_ReadRecPool_conder = PTHREAD_COND_INITIALIZER;

namespace {

SAL_MUTEX *poolLocks[DSP_MAX_CHN][DSP_STREAM_CNT]; // each for both pools of a stream

std::atomic<USB_ENC_POOL_PARA *> usbPools;

constexpr u32 recHeadroom = 4096; // stays free in a record pool

/** The parameter block, if it has this encoder channel. */
DSP_INIT_PARA *findBlock(u32 chan)
{
    DSP_INIT_PARA *para = dsp::requireInitPara();
    return para && chan < std::min(para->encChnCnt, DSP_MAX_CHN) ? para : nullptr;
}

STREAM_CHN streamOf(u32 stream)
{
    return stream == SUB_STREAM_CHN || stream == THIRD_STREAM_CHN ? STREAM_CHN(stream)
                                                                  : MAIN_STREAM_CHN;
}

/** The pools to write to; without any that is logged. */
std::optional<dsp::StreamPools> findPools(u32 chan, STREAM_CHN stream)
{
    auto pools = dsp::findStreamPools(chan, stream);
    if (!pools)
        LOG_ERROR("chan %u: the USB camera has no pools yet", chan);
    return pools;
}

/** Never waits for the reader, which finds out from totalWLen that it was overrun. */
i32 appendPacket(NET_POOL_INFO &pool, const NET_POOL_WRITE &packet)
{
    if (packet.isKeyFrame == 1)
        pool.FrmCnt++;
    if (pool.TotalLen <= packet.length)
        return -1;
    u32 at = pool.wIdx < pool.TotalLen ? pool.wIdx : 0; // the host may have shortened the ring
    dsp::publish(pool.wIdx,
                 dsp::copyIntoRing(pool.vAddr, pool.TotalLen, at, packet.data, packet.length));

    // The count jumps over its highest values, so that a reader may add a ring length to it.
    const u32 reserve = std::max<u32>(0x1000000, 2 * pool.TotalLen);
    u32 written = pool.totalWLen + packet.length;
    if (written > pool.TotalLen - reserve)
        written += reserve;
    pool.totalWLen = written;
    return 0;
}

void enterKeyFrame(REC_IF_LIST &index, const REC_IF_INFO &keyFrame)
{
    u32 at = index.wIdx < REC_IF_CNT ? index.wIdx : 0;
    index.ifInfo[at] = keyFrame;
    dsp::publish(index.wIdx, (at + 1) % REC_IF_CNT);
}

void reportKeyFrame(u32 chan, STREAM_CHN stream, const REC_IF_INFO &keyFrame)
{
    DSP_CB_INFO info = {};
    info.channel = chan;
    info.type = STREAM_ELEMENT_REC_IFRAME_INFO;
    info.stream = stream;
    dsp::postEvent(info, keyFrame); // commands for a stream wait for its writers
}

} // namespace

std::optional<dsp::StreamPools> dsp::findStreamPools(u32 chan, u32 stream)
{
    DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    SAL_MUTEX *lock = poolLocks[chan][stream];
    bool isUsbCamera = dsp::hasUsbCamera() && chan == VENC_USB_DEV && stream == MAIN_STREAM_CHN;
    if (!isUsbCamera)
        return StreamPools{&para.netPool[stream][chan], &para.recPool[stream][chan], lock};
    if (USB_ENC_POOL_PARA *usb = Venc_GetUsbInitPara())
        return StreamPools{&usb->netPool, &usb->recPool, lock};
    return std::nullopt;
}

void dsp::setUsbPools(USB_ENC_POOL_PARA *pools)
{
    usbPools = pools;
}

bool dsp::createPoolLocks()
{
    for (auto &streamLocks : poolLocks)
        for (SAL_MUTEX *&lock : streamLocks)
            if (!lock && SAL_mutexCreate(SAL_MUTEX_NORMAL, &lock) != 0)
                return false;
    return true;
}

USB_ENC_POOL_PARA *Venc_GetUsbInitPara()
{
    return usbPools;
}

i32 SystemPrm_writeToNetPool(u32 chan, u32 stream, const NET_POOL_WRITE *request)
{
    if (!request || !request->data)
        return -1;
    if (!findBlock(chan))
        return -1;
    auto pools = findPools(chan, streamOf(stream));
    if (!pools)
        return -1;

    dsp::MutexGuard guard(pools->lock);
    if (!pools->net->vAddr || pools->net->TotalLen == 0) {
        LOG_ERROR("NetPool chan %u subchan %u vAddr no alloc sharebuf!", chan, stream);
        return -1;
    }
    return appendPacket(*pools->net, *request);
}

i32 SystemPrm_writeToCryptNetPool(u32 chan, u32 stream, NET_POOL_INFO *pool,
                                  const NET_POOL_WRITE *request)
{
    if (!request || !request->data || chan >= DSP_MAX_CHN)
        return -1;
    if (!pool) {
        LOG_ERROR("chan(%u) subChn(%d) pNetPool  NULL ", chan, stream);
        return -1;
    }
    if (!pool->vAddr || pool->TotalLen == 0) {
        LOG_ERROR("CryptNetPool chan %u subchan %u vAddr no alloc sharebuf!", chan, stream);
        return -1;
    }
    return appendPacket(*pool, *request);
}

i32 SystemPrm_writeRecPool(u32 chan, u32 stream, const REC_POOL_WRITE *request)
{
    if (!request)
        return 0;
    if (!request->data)
        return -1;
    DSP_INIT_PARA *para = findBlock(chan);
    if (!para)
        return -1;
    STREAM_CHN row = streamOf(stream);
    u32 packing = row == MAIN_STREAM_CHN ? para->mainPackFlag : para->subPackFlag;
    if (!(packing & STREAM_PACK_RECORD))
        return 0;
    auto pools = findPools(chan, row);
    if (!pools)
        return -1;
    REC_POOL_INFO &pool = *pools->rec;
    if (pool.StreamType == REC_STREAM_VIDEO_ONLY && !request->isVideo)
        return 0;

    dsp::MutexGuard guard(pools->lock);
    if (!pool.vAddr || pool.TotalLen == 0) {
        LOG_ERROR("chan %u subchan %u vAddr %p no alloc sharebuf!", chan, stream,
                  static_cast<void *>(pool.vAddr));
        return -1;
    }
    if (pool.wOffset >= pool.TotalLen)
        pool.wOffset = 0;
    bool isWholeFrame = request->frameLength & 1;
    if (request->isVideo && isWholeFrame)
        pool.FrmCnt++;

    // In 32 bits on purpose: hosts may leave -1 in rOffset for the ring's last byte.
    u32 reader = (dsp::observe(pool.rOffset) + pool.TotalLen) % pool.TotalLen;
    u32 spare = (reader + pool.TotalLen - 1 - pool.wOffset) % pool.TotalLen;
    if (spare < u64(request->length) + recHeadroom) {
        static std::atomic<bool> isReported;
        if (dsp::reportsEachFullRing())
            LOG_DEBUG("Get stream too slow, Buf Space is "
                      "FULL,pstStreamInfo->uiSize:0x%x spareLen:0x%x!!",
                      request->length, spare);
        else if (!isReported.exchange(true))
            LOG_WARN("Get stream too slow, Buf Space is FULL!!!");
        return 0;
    }

    pool.word5628 = 0;
    u32 next =
        dsp::copyIntoRing(pool.vAddr, pool.TotalLen, pool.wOffset, request->data, request->length);
    bool isKeyFrame = request->frameType == REC_FRAME_KEY && isWholeFrame;
    REC_IF_INFO keyFrame = {pool.wOffset, request->time, request->dateTime,
                            request->frameLength >> 1};
    if (isKeyFrame)
        enterKeyFrame(pool.ifInfo, keyFrame);
    if (request->isVideo && isWholeFrame) {
        pool.LastFrmTime = request->time;
        pool.LastFrmDateTime = request->dateTime;
    }
    dsp::publish(pool.wOffset, next);
    if (isKeyFrame)
        reportKeyFrame(chan, row, keyFrame);
    return 0;
}

i32 SystemPrm_readRecSharedPool()
{
    static u32 lastIndex;

    DSP_INIT_PARA *para = dsp::requireInitPara();
    if (!para)
        return -1;
    pthread_mutex_lock(&g_ReadRecPool_mutexer);
    pthread_cond_wait(&g_ReadRecPool_conder, &g_ReadRecPool_mutexer);
    pthread_mutex_unlock(&g_ReadRecPool_mutexer);

    REC_POOL_INFO &pool = para->recPool[MAIN_STREAM_CHN][0];
    const REC_IF_INFO *entries = pool.ifInfo.ifInfo;
    u32 newIndex = dsp::observe(pool.ifInfo.wIdx);
    LOG_INFO("current wIdx:%d pRecPool->ifInfo.wIdx:%d", lastIndex, newIndex);
    if (newIndex == lastIndex || newIndex >= REC_IF_CNT || pool.TotalLen == 0)
        return 0;
    LOG_INFO("wIdx:%d pRecPool->ifInfo.ifInfo[%d].uiAddr:0x%x", lastIndex, lastIndex,
             entries[lastIndex].uiAddr);
    if (lastIndex != 0) {
        u32 start = entries[lastIndex].uiAddr;
        dsp::publish(pool.rOffset, (start == 0 ? pool.TotalLen : start) - 1);
        pool.ifInfo.rIdx = lastIndex;
    }
    LOG_INFO("wIdx:%d pRecPool->ifInfo.ifInfo[wIdx-1].uiAddr:0x%x "
             "pRecPool->ifInfo.ifInfo[wIdx].uiAddr:0x%x wOffset:0x%x,rOffset:0x%x",
             newIndex, entries[(newIndex + REC_IF_CNT - 1) % REC_IF_CNT].uiAddr,
             entries[newIndex].uiAddr, pool.wOffset, pool.rOffset);
    lastIndex = newIndex;
    return 0;
}
