// Fragmented films: their samples leave as they come, and when a segment ends, its head is written
// and handed over. It belongs in front of the segment's video samples and, behind them, its sound.
#pragma once

#include <span>

#include "pack/mp4/box_writer.h"
#include "pack/mp4/track.h"

namespace dsp {

/** The open segment of a film. Its samples are with their tracks. */
struct Mp4Segment {
    bool hasIndex = false; // it begins with its type and index
    u32 cutMode = MP4MUX_CUT_ALL_FRAMES;
    bool hasBegun = false; // the first frame that could end a segment has come
    u32 number = 0;
    u32 firstShown = 0; // when its first picture is shown, milliseconds
};

/** Tells players that fragments follow. */
void build_dash_mvex_box(BoxWriter &out, std::span<const Mp4Track> tracks);

/** For each video frame before it is added: ends the segment before it where that is due. */
u32 beginSegmentFrame(Mp4Segment &segment, std::span<Mp4Track> tracks,
                      const MP4MUX_PROC_PARAM &call);

/** Adds a sample of the call's frame. */
void fill_dash_trun_box(Mp4Track &track, const MP4MUX_PROC_PARAM &call, u32 size);

/** Ends the open segment, if it has samples. `next` is the frame behind it, if that is known. */
u32 build_dash_index(Mp4Segment &segment, std::span<Mp4Track> tracks, MP4MUX_SEGMENT_PARAM &param,
                     const MP4MUX_PROC_PARAM *next);

} // namespace dsp
