// The private descriptors with which packed streams tell a receiver their maker, device, picture,
// sound and encryption. Written by the RTP packer and the program-stream muxer.
#pragma once

#include "dsp/types.h"

struct PACK_VIDEO_INFO {
    u32 reserved[2];
    u32 uiVideoId;
    u32 uiYear;
    u32 uiMonth;
    u32 uiDay;
    u32 uiWidth;
    u32 uiHeight;
    u32 uiAttrA;
    u32 uiAttrB;
    u32 uiAttrC;
    u32 uiAttrD;
    u32 uiAttrE;
    u32 uiAttrF;
    u32 uiFrameTicks; // 90 kHz
    u32 uiAttrG;
    u32 uiAttrH;
    u32 uiAttrI;
    u32 uiAttrJ;
    u32 bClip;
    u32 uiClipX;
    u32 uiClipY;
    u32 uiClipWidth;
    u32 uiClipHeight;
    u32 uiAttrK;
};
static_assert(sizeof(PACK_VIDEO_INFO) == 100);

struct PACK_AUDIO_INFO {
    u32 reserved;
    u32 uiAudioId;
    u32 uiAudioAttr;
    u32 uiSampleRate;
    u32 uiAudioValue;
};
static_assert(sizeof(PACK_AUDIO_INFO) == 20);

struct PACK_TIME {
    u32 year;
    u32 month;
    u32 day;
    u32 hour;
    u32 minute;
    u32 second;
    u32 millisecond;
};
static_assert(sizeof(PACK_TIME) == 28);

namespace dsp {

constexpr u32 packCompanyCode = 0x514A; // "QJ"

constexpr u32 basicDescriptorSize = 16;
constexpr u32 deviceDescriptorSize = 20;
constexpr u32 videoDescriptorSize = 16;
constexpr u32 audioDescriptorSize = 12;
constexpr u32 clipDescriptorSize = 12;
constexpr u32 streamDescriptorSize = 12;
constexpr u32 timingDescriptorSize = 12;
constexpr u32 encryptDescriptorSize = 8;

/** Versions of the stream format that the basic descriptor announces. */
constexpr u32 formatVersion = 256;
constexpr u32 formatVersionAttrK = 257; // a receiver must look at uiAttrK
constexpr u32 formatVersionExtended = 258;
constexpr u32 formatVersionMarked = 259; // replaces them for some values of uiAttrK

u32 streamFormatVersion(const PACK_VIDEO_INFO &video, bool isExtended);

// Each writes its descriptor at `out` and answers its size.
u32 fill_basic_descriptor(u8 *out, const PACK_TIME &time, u32 encryptType, u32 companyCode,
                          u32 value8, u32 version);
u32 fill_device_descriptor(u8 *out, const u8 deviceId[16]);
u32 fill_video_descriptor(u8 *out, const PACK_VIDEO_INFO &video);
u32 fill_audio_descriptor(u8 *out, const PACK_AUDIO_INFO &audio, u32 mode);
u32 fill_video_clip_descriptor(u8 *out, const PACK_VIDEO_INFO &video);
u32 fill_stream_descriptor(u8 *out, u32 videoStreamType, u32 audioStreamType, u32 frameNumber);
u32 fill_timing_hrd_descriptor(u8 *out, u32 frameRate, u32 width, u32 height);
u32 fill_encrypt_descriptor(u8 *out, u8 a, u8 b, u8 c, u8 d);

} // namespace dsp
