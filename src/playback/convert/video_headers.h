// Picture sizes and kinds from the headers of coded video. Called by the demultiplexing dispatcher
// and the converters.
#pragma once

#include "dsp/types.h"
#include "pack/byte_reader.h"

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

/** What the converters want to know of a stream. */
struct SEEK_VIDEO_INFO_EX {
    u32 width;
    u32 height;
    u32 lowDelay;
    u32 isInterlaced;
    u32 reserved;
    float frameRate; // stays as it is when the header doesn't tell it
};
static_assert(sizeof(SEEK_VIDEO_INFO_EX) == 24);

struct OPENHEVC_DETAIL {
    u32 reserved;
    u32 hasEntropySync; // from the PPS
    u32 refPictures;
    u32 isHighDepth;
    u32 log2BlockSize;
    u32 cropLeft;
    u32 cropRight;
    u32 cropTop;
    u32 cropBottom;
};

struct OPENHEVC_INFO {
    u32 width;
    u32 height;
    OPENHEVC_DETAIL *detail;
};

/** Kinds of frames, as far as the first bytes of a unit tell them. */
enum FRAME_HEAD : u32 {
    FRAME_HEAD_NONE, // no start code
    FRAME_HEAD_B,    // nothing refers to it
    FRAME_HEAD_P,
    FRAME_HEAD_I,
    FRAME_HEAD_OTHER,
    FRAME_HEAD_SEQUENCE,
    FRAME_HEAD_DELIMITER,
};

extern "C" {
/** An H.264 SPS behind a start code of four bytes. 1 when it was read. */
u32 seekVideoInfoAvc(const u8 *data, u32 length, SEEK_VIDEO_INFO *info);

/** An H.265 SPS without start code, which loses its emulation-prevention bytes. 0 or -1. */
i32 OPENHEVC_GetPicSizeFromSPS(u8 *data, i32 length, u32 *width, u32 *height);

/** Width and height of a JPEG. 0 or -1. */
i32 JPEGDEC_Get_Image_Size(const u8 *data, u32 length, u16 size[2]);

/** Removes emulation-prevention bytes in place; answers how many. The last byte fills the end. */
u32 zor_H264_ebsp_to_rbsp(u8 *data, u32 length);

// An H.264 SPS behind its header byte, without emulation-prevention bytes. 1 when it was read.
/** Kept for its name. */
void zor_H264_init_bitstream_x(dsp::ByteReader *reader, const u8 *data, u32 length);
u32 zor_H264_InterpretSPS_x(dsp::ByteReader *reader, SEEK_VIDEO_INFO_EX *info);
/** The same behind a start code of four bytes. Kept for its name. */
u32 zor_seek_video_info_avc(const u8 *data, u32 length, SEEK_VIDEO_INFO_EX *info);

/** An MPEG-4 video object layer behind its start code. 1 for a picture size of 32 to 2048. */
u32 zor_seek_video_info_m4v(const u8 *data, u32 length, SEEK_VIDEO_INFO_EX *info);
/** The same anywhere before the start code. */
u32 seekVideoInfoM4v(const u8 *data, u32 length, SEEK_VIDEO_INFO *info); // kept for its name

u32 checkFrameHeadAvc(const u8 *data, u32 length);
u32 zor_check_frame_head_avc(const u8 *data, u32 length); // kept for its name
u32 checkFrameHeadM4v(const u8 *data, u32 length);
u32 zor_check_frame_head_m4v(const u8 *data, u32 length); // kept for its name

/** From a slice header behind the NAL header: 0 B, 1 P, 3 I. */
u32 get_h264_slice_type_avc(const u8 *data, u32 length);

// H.265 units without start code; all but the first lose their emulation-prevention bytes.
i32 OPENHEVC_GetNaluType(const u8 *data, i32 length); // kept for its name
/** 0 B, 1 P, 2 I; -2 for a unit that doesn't begin a picture. */
i32 OPENHEVC_GetFrameTypeFromSlice(u8 *data, i32 length);
i32 OPENHEVC_GetPicSizeFromPPS(u8 *data, i32 length, OPENHEVC_INFO *info); // kept for its name
/** An SPS behind its header. 0 or -1. */
i32 OPENHEVC_interpret_sps(dsp::ByteReader *reader, OPENHEVC_INFO *info); // kept for its name
}
