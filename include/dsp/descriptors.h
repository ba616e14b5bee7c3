// The private descriptors of a stream, for hosts that read a stream map or an information packet
// themselves.
#pragma once

#include "dsp/types.h"

/** What has no descriptor in the area keeps its value; so do the reserved words. */
struct DSC_INFO {
    u32 valid; // 0: a basic descriptor of another maker or format, which ends the reading
    u32 reserved1;
    u32 encryptType;
    u32 reserved3;
    u8 deviceId[16];
    u32 streamKind; // PackStreamType of the video, 0 for none
    u32 frameNumber;
    u32 videoId;
    u32 videoYear;
    u32 videoMonth;
    u32 videoDay;
    u32 width;
    u32 height;
    u32 videoAttrA;
    u32 videoAttrB;
    u32 reserved18;
    u32 videoAttrD;
    u32 videoAttrE;
    u32 videoAttrF;
    u32 frameTicks; // 90 kHz
    u32 videoAttrG;
    u32 videoAttrH;
    u32 reserved25[2];
    u32 hasClip;
    u32 clipX;
    u32 clipY;
    u32 clipWidth;
    u32 clipHeight;
    u32 audioStreamType;
    u32 audioId;
    u32 audioAttr; // 1: two channels
    u32 sampleRate;
    u32 bitRate;
    u32 reserved37;
    u32 year;
    u32 month;
    u32 day;
    u32 hour;
    u32 minute;
    u32 second;
    u32 millisecond;
};
static_assert(sizeof(DSC_INFO) == 180);

extern "C" {
/** Answers how far it came in the area. readsStream 0: leaves out streamKind and frameNumber. */
u32 ZORDSC_parse_descriptor_area(const u8 *area, u32 length, u32 readsStream, DSC_INFO *info);
}
