// What the private descriptors of a stream tell, as the RTP and the MPEG-2 demultiplexer hand it
// on. The bytes are those of pack/descriptor.h.
#pragma once

#include <span>

#include "dsp/types.h"

enum DSC_TAG : u32 {
    DSC_TAG_BASIC = 0x40,
    DSC_TAG_DEVICE = 0x41,
    DSC_TAG_VIDEO = 0x42,
    DSC_TAG_AUDIO = 0x43,
    DSC_TAG_CLIP = 0x44,
    DSC_TAG_STREAM = 0x45,
    DSC_TAG_ENCRYPT = 0x80,
};

enum DSC_PRESENT : u32 { DSC_SEEN = 1 }; // of DSC_STREAM_INFO::present

enum DSC_VIDEO_FLAGS : u32 { DSC_HAS_CLIP = 4 }; // of DSC_VIDEO_INFO::flags

/** Of the whole stream. */
struct DSC_STREAM_INFO {
    u32 version;
    u32 company;
    u32 encryptType; // 0: clear
    u32 videoFlags;
    u32 system;
    i32 timeZone; // minutes
    i32 marker;
    u32 present; // DSC_PRESENT
    u32 year;
    u32 month;
    u32 day;
    u32 hour;
    u32 minute;
    u32 second;
    u32 millisecond;
};
static_assert(sizeof(DSC_STREAM_INFO) == 60);

/** What can be told of an enciphered frame. */
enum DSC_FRAME_KIND : u32 { DSC_FRAME_UNKNOWN, DSC_FRAME_KEY, DSC_FRAME_OTHER };

struct DSC_VIDEO_INFO {
    i32 word0; // -1 once there has been a descriptor
    u32 width;
    u32 height;
    u32 isInterlaced;
    u32 delay;
    u32 word5;
    float frameRate;
    u32 flags;
    u32 frameKind; // DSC_FRAME_KIND
    u32 clipX;
    u32 clipY;
    u32 clipWidth;
    u32 clipHeight;
    u32 nalType; // of an enciphered unit
};
static_assert(sizeof(DSC_VIDEO_INFO) == 56);

struct DSC_AUDIO_INFO {
    u32 channels;
    u32 bitsPerSample;
    u32 sampleRate;
    u32 bitRate;
    u16 modes[2];
};

/** Of one track: what its kind makes of the same words. */
union DSC_TRACK_INFO {
    DSC_VIDEO_INFO video;
    DSC_AUDIO_INFO audio;
    u32 privateType; // of the latest record
};
static_assert(sizeof(DSC_TRACK_INFO) == 56);

/** Trailer in the padding of the device's packets; all 0 without one. */
struct MFI_INFO {
    u32 present;
    u32 fieldA;
    u32 flagB;
    u32 flagC;
    u32 fieldD;
    u32 index;
    u32 count;
};
static_assert(sizeof(MFI_INFO) == 28);

extern "C" {
// Each walks an area of descriptors and answers how far it came. `video` and `audio` may be NULL.
u32 rtp_parse_descriptor_area(const u8 *area, u32 length, DSC_STREAM_INFO *stream,
                              DSC_VIDEO_INFO *video, DSC_AUDIO_INFO *audio);
u32 mpeg2_parse_descriptor_area(const u8 *area, u32 length, DSC_STREAM_INFO *stream,
                                DSC_VIDEO_INFO *video, DSC_AUDIO_INFO *audio);
}

namespace dsp {

/** Three bytes: 0xFF, flags, number and count of the packets. */
MFI_INFO readMfiTrailer(std::span<const u8> trailer);

} // namespace dsp
