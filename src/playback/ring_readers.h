// The two readers of a decode ring: their threads, and the read index that the host sees.
#pragma once

#include "playback/vdec_tsk.h"

/** When the next frame of a stream is due, by the stream's own time. */
struct DEC_PACE {
    bool isRunning;
    u32 timeMs;   // of the last frame
    u64 dueMs;    // when that one was due, by the monotonic clock
    u32 lengthMs; // how long it lasts, as the one before it did
};

namespace dsp {

// From frame to frame of a stream; more is a jump of its clock, forward or, as at the start of the
// next film, back.
constexpr i32 longestIntervalMs = 1000;
constexpr i32 longestFilmIntervalMs = 10'000; // the next recording can have begun minutes later
constexpr i32 longestSlideMs = 600'000;       // of MP4, where it begins at 0

constexpr i32 soundLeadMs = 100; // of films, so that the speaker never runs dry

} // namespace dsp

extern "C" {
void *Vdec_tskDemuxThread(void *object);   // VDEC_DEMUX_OBJ
void *VtrPkt_tskDemuxThread(void *object); // VTRPKT_OBJ

/**
 * Takes a reader's new place and shows the host that of the slower one, so that it never overwrites
 * what is still needed. `who` is a DEM_READER. Answers what the host sees.
 */
u32 Vdec_tskGetReadIdx(u32 chan, u32 newIdx, u32 who);

/**
 * How long to wait with a frame. Of a live stream `margin` milliseconds of each interval are left
 * out; a film has none, and can have pictures that stand for up to `longestMs`. `other` is the pace
 * of its other medium: what is late holds up both, since sound never makes up for it.
 */
u32 Vdec_tskAVFpsCtrl(DEC_PACE *pace, u32 timeMs, u32 margin,
                      i32 longestMs = dsp::longestFilmIntervalMs, DEC_PACE *other = nullptr);
}

namespace dsp {

/** How long the last frame of a film still lasts. */
u32 timeLeft(const DEC_PACE &pace);

constexpr u32 readPauseMs = 10;       // without data
constexpr u32 emptyReadsLogged = 100; // in a row, before a line tells of them

/**
 * Whether the stream is played as well, and the decode reader will soon have to wait until the
 * re-pack reader lets the host write again.
 */
bool holdsUpPictures(u32 chan);

} // namespace dsp
