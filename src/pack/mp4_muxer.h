// The MP4 muxer, which the packing dispatcher drives for recordings.
#pragma once

#include "dsp/types.h"

constexpr u32 MP4MUX_MODE_PREINDEX = 1; // the index comes last and is placed in front

enum Mp4MuxStatus : u32 {
    MP4MUX_OK = 0,
    MP4MUX_ERR_ARGUMENT = 0x80000001,
    MP4MUX_ERR_UNSUPPORTED = 0x80000002,
    MP4MUX_ERR_SPACE = 0x80000003,
    MP4MUX_ERR_STREAM = 0x80000005,
    MP4MUX_ERR_RESERVE_FULL = 0x80000006,
    MP4MUX_ERR_RESERVE = 0x80000007,
};

struct MP4MUX_STREAM_INFO {
    u32 trackFlags;
    u32 videoCodec;
    u32 audioCodec;
    u32 privateCodec;
    u32 textCodec;
    u32 reserved1[22];
    u32 width;
    u32 height;
    u32 reserved2[3];
    u32 extraAudioChannels; // beyond the first
    u32 sampleRate;
    u32 reserved3[2];
};
static_assert(sizeof(MP4MUX_STREAM_INFO) == 36 * 4);

struct MP4MUX_PARAM {
    u32 mode;
    u32 mem_size;
    void *mem;
    MP4MUX_STREAM_INFO stream;
    u32 index_reserve;
    u32 udta_word;
};

struct MP4MUX_SEGMENT_PARAM;

struct MP4MUX_PROC_PARAM {
    u32 frame_type;
    u32 key_frame;
    u32 time_stamp; // milliseconds
    u32 cts_offset;
    u32 cts_negative;
    u32 duration;
    u32 frame_no;
    const u8 *data;
    u32 data_len;
    u8 *out_buf;
    u32 out_len; // result
    u32 out_size;
    u32 reserved;
    MP4MUX_SEGMENT_PARAM *segment; // fragmented modes only
    u32 mdat_start;
    u32 mdat_len;
};

struct MP4MUX_INDEX_PARAM {
    u8 *buf;
    u32 size;
    u32 len; // result
    u32 final;
    u32 pad_len;
    u32 mdat_hdr_len;
};

extern "C" {
u32 MP4MUX_GetMemSize(MP4MUX_PARAM *param);
u32 MP4MUX_Create(MP4MUX_PARAM *param, void **handle);
u32 MP4MUX_Process(void *handle, MP4MUX_PROC_PARAM *call);
u32 MP4MUX_BuildIndex(void *handle, MP4MUX_INDEX_PARAM *index);
u32 MP4MUX_Detroy(void *handle);
}
