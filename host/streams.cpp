// Reads the stream pools. Each has one writer and one reader, who move only their own index.
#include "streams.h"

#include <atomic>
#include <cstdio>

namespace {

constexpr u32 ringLength = 4 * 1024 * 1024;

/** The index of the writer: what lies before it has been written completely. */
u32 writtenUpTo(u32 &index)
{
    return std::atomic_ref(index).load(std::memory_order_acquire);
}

} // namespace

Streams::Streams(DSP_INIT_PARA &para) : para_(para)
{
    para.mainPackFlag = STREAM_PACK_RTP | STREAM_PACK_PS;
    para.subPackFlag = STREAM_PACK_RTP;
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        for (u32 chan = 0; chan < para.encChnCnt; chan++) {
            para.netPool[stream][chan].TotalLen = ringLength;
            para.recPool[stream][chan].TotalLen = ringLength;
        }
    }
}

void Streams::drain()
{
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        for (u32 chan = 0; chan < para_.encChnCnt; chan++) {
            drainLive(para_.netPool[stream][chan], readers_[stream][chan]);
            drainRecording(para_.recPool[stream][chan], readers_[stream][chan]);
        }
    }
}

void Streams::drainLive(NET_POOL_INFO &pool, Reader &reader)
{
    if (!pool.vAddr)
        return;
    u32 end = writtenUpTo(pool.wIdx);
    // Here a terminal would send vAddr[readIdx] up to vAddr[end], around the end of the ring.
    reader.liveBytes += (end + pool.TotalLen - reader.readIdx) % pool.TotalLen;
    reader.readIdx = end;
}

void Streams::drainRecording(REC_POOL_INFO &pool, Reader &reader)
{
    if (!pool.vAddr)
        return;
    u32 end = writtenUpTo(pool.wOffset);
    reader.recordBytes += (end + pool.TotalLen - pool.rOffset) % pool.TotalLen;
    // This gives the room back: the library drops frames when the ring is full.
    std::atomic_ref(pool.rOffset).store(end, std::memory_order_release);
}

void Streams::printRings() const
{
    for (u32 chan = 0; chan < para_.encChnCnt; chan++)
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
            fprintf(stderr, "camera %u, stream %u: live ring %s, recording ring %s\n", chan, stream,
                    para_.netPool[stream][chan].vAddr ? "yes" : "no",
                    para_.recPool[stream][chan].vAddr ? "yes" : "no");
}

void Streams::printTotals() const
{
    for (u32 chan = 0; chan < para_.encChnCnt; chan++) {
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
            const Reader &reader = readers_[stream][chan];
            fprintf(stderr, "camera %u, stream %u: %llu bytes live, %llu bytes to record\n", chan,
                    stream, reader.liveBytes, reader.recordBytes);
        }
    }
}
