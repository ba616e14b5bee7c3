// A channel of the packing dispatcher and the three ways in which it packs a frame.
#pragma once

#include <array>

#include "pack/mp4_muxer.h"
#include "pack/mux.h"
#include "pack/ps_muxer.h"
#include "pack/rtp_packer.h"

struct MUX_CHAN {
    bool isUsed;
    bool isCreated;
    u32 type;       // MUX_TYPE
    u32 videoCodec; // of the last video frame
    u8 *memory;     // the packer's
    u32 allMem;
    u32 usedMem;
    void *handle;
    RTPPACK_PARAM rtp;
    PSMUX_PARAM ps;
    MP4MUX_PARAM mp4;
    bool insertsDelimiter;
    bool isMp4Started; // a key frame has been taken

    u32 videoCount;
    u32 audioCount;
    u64 lastVideoPts; // milliseconds
    u64 lastAudioPts;
    u32 mp4Delay;      // milliseconds, of a film's frames
    u32 rtpVideoClock; // 90 kHz
    u32 rtpAudioClock; // samples
    u32 videoClock;    // of MP4
    u32 audioClock;
};

extern "C" {
// Each packs one frame; the result is packFrame's.
i32 MUX_Rtp_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in);
i32 MUX_Ps_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in);
i32 MUX_Mp4_Pack(MUX_CHAN &chan, MUX_IN_DATA_BUFF &in);
}

namespace dsp {

constexpr u32 ticksPerSecond = 90000;
constexpr u32 defaultFrameTicks = 3600;
constexpr u32 defaultSampleRate = 8000;

struct MuxUnit {
    const u8 *data;
    u32 length;
    u8 nalHeader; // for encrypted units, whose data hides it
};

/** The units of a frame in their order: delimiter, parameter sets, data. */
struct MuxUnits {
    std::array<MuxUnit, 4 + MUX_NALU_MAX> items;
    u32 count = 0;

    void add(const u8 *data, u32 length, u8 nalHeader = 0);
    void addFrame(const MUX_IN_DATA_BUFF &in);
    const MuxUnit *begin() const { return items.data(); }
    const MuxUnit *end() const { return items.data() + count; }
};

/** The PackStreamType of an AUDIO_ENC_TYPE; µ-law for those that are not packed. */
u32 audioStreamType(u32 codec);

/** The program-stream number of a video codec; an unknown one is logged and keeps `current`. */
u32 videoStreamType(u32 type, u32 current);

/** The frame as the packers' call records name it. */
PackFrameType packFrameType(const MUX_IN_DATA_BUFF &in);

PACK_TIME packTime();

/** The rate that a stream description keeps for frames of `rate` hertz. */
inline u32 packedSampleRate(u32 rate, u32 current)
{
    return rate > defaultSampleRate ? rate : current;
}

/** The counter that frames of this kind have. */
inline u32 &frameCount(MUX_CHAN &chan, PackFrameType type)
{
    return type == PACK_FRAME_AUDIO ? chan.audioCount : chan.videoCount;
}

/** Tells the caller what has become of its frame. */
void reportFrame(const MUX_CHAN &chan, MUX_IN_DATA_BUFF &in, const u8 *end, u32 timeStamp);

} // namespace dsp
