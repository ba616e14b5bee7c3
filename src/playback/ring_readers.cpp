/*
 * Decides how far the host may write into a decode ring, and how long a frame has to wait. Each
 * reader hands its new place to Vdec_tskGetReadIdx, which stores it under the channel's lock,
 * compares it with the other reader's and publishes the one that lags. holdsUpPictures measures
 * the distance between the two under the same lock. The pace functions use none of this: their
 * state is in the caller's DEC_PACE.
 */
#include "playback/ring_readers.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/log.h"
#include "playback/demux/demux.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

constexpr u64 longestDelayMs = 500; // that is made up for

struct Reader {
    // A reference into g_stVdecObjCommon, so arbitrate changes the shared index even through a
    // const Reader. Callers hold readIdxLock.
    u32 &readIdx;
    u32 bufLen;
    SHARE_RING_INFO *ring;
    bool isRunning;
};

Reader readerOf(u32 chan, u32 who)
{
    if (who == DEM_READER_DECODE) {
        VDEC_DEMUX_OBJ &object = g_stVdecObjCommon.demux[chan];
        return {object.readIdx, object.bufLen, object.ring, object.started != 0};
    }
    VTRPKT_OBJ &object = g_stVdecObjCommon.repack[chan];
    return {object.readIdx, object.bufLen, object.ring, object.active != 0};
}

/** Stores the place of `own`, and answers that of the slower reader in the ring. */
u32 arbitrate(const Reader &own, const Reader &other, u32 newIdx)
{
    const u32 length = own.bufLen;
    if (!other.isRunning || other.ring != own.ring) {
        own.readIdx = newIdx;
        return newIdx;
    }
    if (own.readIdx >= 2 * length || other.readIdx >= 2 * length) {
        LOG_WARN("Vdec_tskGetReadIdx syn readIdx failed!");
        return newIdx;
    }
    // Once both are on the second lap, both step back by one, which keeps their distance and the
    // indices below two laps.
    if (own.readIdx >= length && other.readIdx >= length) {
        own.readIdx -= length;
        other.readIdx -= length;
    }
    // A smaller index means that the reader has wrapped. With a length of 1000, going from 900 to
    // 100 is stored as 1100, and a reader still at 950 is the one shown.
    own.readIdx = newIdx < own.readIdx ? newIdx + length : newIdx;
    return other.readIdx <= own.readIdx ? other.readIdx % length : newIdx;
}

u64 monotonicMs()
{
    timespec now = {};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return u64(now.tv_sec) * 1000 + u64(now.tv_nsec) / 1000000;
}

} // namespace

u32 Vdec_tskGetReadIdx(u32 chan, u32 newIdx, u32 who)
{
    if (chan >= VDEC_MAX_CHN) {
        LOG_ERROR("vdec chn is err!!");
        return newIdx;
    }
    if (who > DEM_READER_REPACK)
        return 0;
    std::lock_guard guard(g_stVdecObjCommon.readIdxLock[chan]);
    const Reader own = readerOf(chan, who);
    const u32 shown = arbitrate(own, readerOf(chan, who ^ 1), newIdx);
    if (own.ring)
        dsp::publish(own.ring->rIdx, shown);
    return shown;
}

bool dsp::holdsUpPictures(u32 chan)
{
    std::lock_guard guard(g_stVdecObjCommon.readIdxLock[chan]);
    const Reader decode = readerOf(chan, DEM_READER_DECODE);
    const Reader repack = readerOf(chan, DEM_READER_REPACK);
    // The signed difference is negative when the re-pack reader is in front, and then it holds up
    // nothing.
    const i32 lead = static_cast<i32>(decode.readIdx - repack.readIdx);
    return decode.isRunning && decode.ring == repack.ring &&
           lead > static_cast<i32>(decode.bufLen / 2);
}

u32 dsp::timeLeft(const DEC_PACE &pace)
{
    const u64 now = monotonicMs();
    const u64 end = pace.dueMs + pace.lengthMs;
    return pace.isRunning && end > now ? static_cast<u32>(end - now) : 0;
}

u32 Vdec_tskAVFpsCtrl(DEC_PACE *pace, u32 timeMs, u32 margin, i32 longestMs, DEC_PACE *other)
{
    const u64 now = monotonicMs();
    const i32 interval =
        static_cast<i32>(timeMs - pace->timeMs); // negative where frames are sorted
    const i32 longest = margin == 0 ? longestMs : dsp::longestIntervalMs;
    // With an interval of 40 and a margin of 5 the frame is due 35 ms after the last. The margin
    // never takes more than the interval itself.
    u64 due = pace->dueMs + interval - std::min<i32>(margin, std::max(interval, 0));
    const bool isContinued =
        pace->isRunning && interval >= -dsp::longestIntervalMs && interval <= longest;
    const bool isLate = now > due + (other ? dsp::soundLeadMs : longestDelayMs);
    if (isContinued && isLate && other)
        other->dueMs += now - due;
    // After a jump or a long delay the pace begins anew at this frame, which is shown at once.
    if (!isContinued || isLate)
        due = now;
    const u32 length = isContinued && interval > 0 ? static_cast<u32>(interval) : pace->lengthMs;
    *pace = {true, timeMs, due, length};
    return due > now ? static_cast<u32>(due - now) : 0;
}
