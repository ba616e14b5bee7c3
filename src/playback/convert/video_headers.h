// Picture sizes and kinds from the headers of coded video. Called by the demultiplexing dispatcher
// and the converters.
#pragma once

#include "dsp/types.h"

struct SEEK_VIDEO_INFO {
    u16 width; // whole macroblocks; what is cropped comes apart
    u16 height;
    u16 cropRight;
    u16 cropBottom;
    u8 isCropped;
    u8 isInterlaced;
    u8 refFrames;
    u8 lowDelay;
    float frameRate; // 0: not told
};
static_assert(sizeof(SEEK_VIDEO_INFO) == 16);

extern "C" {
/** An H.264 SPS behind a start code of four bytes. 1 when it was read. */
u32 seekVideoInfoAvc(const u8 *data, u32 length, SEEK_VIDEO_INFO *info);

/** An H.265 SPS without start code, which loses its emulation-prevention bytes. 0 or -1. */
i32 OPENHEVC_GetPicSizeFromSPS(u8 *data, i32 length, u32 *width, u32 *height);

/** Width and height of a JPEG. 0 or -1. */
i32 JPEGDEC_Get_Image_Size(const u8 *data, u32 length, u16 size[2]);
}
