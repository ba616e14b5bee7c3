// A track of an MP4 film: what it holds, and where and when its samples are.
#pragma once

#include <span>
#include <vector>

#include "pack/mp4_muxer.h"
#include "pack/video_codec.h"

namespace dsp {

enum Mp4TrackKind : u32 { MP4_VIDEO, MP4_AUDIO, MP4_PRIVATE, MP4_TEXT, MP4_TRACK_KINDS };

/** How a codec is described to players. */
struct Mp4Codec {
    u32 number; // PackStreamType
    Mp4TrackKind kind;
    const char (&sampleEntry)[5];
    const char *compressorName = "";
    const VideoCodec *video = nullptr; // of those whose samples are NAL units
    bool isG711 = false;               // each byte lasts as long as a sample of sound
    u8 silence = 0;                    // such a byte

    // In the codec's MPEG-4 description.
    u8 objectType = 0;
    u8 streamType = 0;
};

/** The sample tables of a film with one index. */
struct Mp4Samples {
    /** Neighbours with the same duration or offset share an entry. */
    struct Run {
        u32 count;
        i32 value;
    };
    std::vector<u32> sizes;
    bool isUneven = false;     // they differ
    std::vector<Run> times;    // how long each lasts; the last one is not in there
    std::vector<u64> offsets;  // each sample is a chunk of its own; a pause repeats one
    std::vector<u32> keys;     // numbers of the key frames, from 1
    std::vector<Run> showings; // from decoding to showing; empty when they are the same
    u32 firstTime = 0;         // milliseconds
    u32 lastTime = 0;
    u32 duration = 0; // of all but the last

    u32 count() const { return static_cast<u32>(sizes.size()); }
    /** G.711 frames have one size. */
    u32 bytes() const { return sizes.empty() ? 0 : count() * sizes[0]; }
};

/** Samples of a track in the open fragment. */
struct Mp4Fragment {
    struct Sample {
        u32 time; // milliseconds
        u32 size;
        u32 duration; // the last one's is known when the fragment ends
    };
    std::vector<Sample> samples;
    u64 nextTime = 0; // where the last fragment ended
};

struct Mp4Track {
    u32 id = 0; // 0: the film has no such track
    const Mp4Codec *codec = nullptr;
    u32 timescale = 0; // units in a second
    u32 width = 0;
    u32 height = 0;
    u32 channels = 0;
    std::vector<u8> config = {}; // the decoder's own
    std::vector<u8> vps = {};    // without start code, as all units here
    std::vector<u8> sps = {};
    std::vector<u8> pps = {};
    bool hasNewSets = false; // they came alone and wait for their picture
    Mp4Samples samples = {};
    Mp4Fragment fragment = {};

    u32 units(u32 milliseconds) const
    {
        return static_cast<u32>(u64{milliseconds} * timescale / 1000);
    }
};

/** Sets the track up as the stream is described. MP4MUX_ERR_UNSUPPORTED for an unknown codec. */
u32 describeTrack(Mp4Track &track, Mp4TrackKind kind, const MP4MUX_STREAM_INFO &stream);

/** A parameter set goes into the index, too. MP4MUX_ERR_INTERNAL for one that has no room there. */
u32 keepParameterSet(Mp4Track &track, std::span<const u8> unit, bool &isParameterSet);

/**
 * How many silent frames belong in front of a frame of sound after a pause: G.711 bytes have no
 * times of their own, and few players know pauses within a track.
 */
u32 missingFrames(const Mp4Track &track, u32 timeStamp);

/** Enters a silent frame so many times. */
void fillPause(Mp4Samples &samples, u32 frames, u64 offset);

/** Enters a sample of the call's frame into the tables. */
void fill_iso_base_mp4_index(Mp4Track &track, const MP4MUX_PROC_PARAM &call, u32 size, u64 offset);

/** From a time to a later one, on a clock that wraps; 0 when it is not later. */
inline u32 elapsed(u32 from, u32 to)
{
    return static_cast<i32>(to - from) > 0 ? to - from : 0;
}

} // namespace dsp
