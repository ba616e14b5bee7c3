// The boxes that make samples a film: its type, and the index with all that players need to know.
#pragma once

#include <span>

#include "pack/mp4/box_writer.h"
#include "pack/mp4/track.h"

namespace dsp {

struct Mp4Movie {
    std::span<const Mp4Track> tracks;
    bool isFragmented; // the samples are described in front of each fragment
    bool isComplete;   // the last sample is the recording's: it lasts as long as the one before
    u64 dataStart;     // what the samples' offsets count from
};

void build_ftyp_box(BoxWriter &out);
void build_moov_box(BoxWriter &out, const Mp4Movie &movie);

/** The head of a box with so much data. */
void build_mdat_box(BoxWriter &out, u64 dataLength);
u32 mdatHeadLength(u64 dataLength);

} // namespace dsp
