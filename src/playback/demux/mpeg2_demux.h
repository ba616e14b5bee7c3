// Cuts program streams and transport streams into pieces of their elementary streams, one packet a
// call. Works in the caller's memory, without threads or locks. Called by the demultiplexing
// dispatcher.
#pragma once

#include "playback/demux/stream_info.h"

enum Mpeg2DemuxStatus : u32 {
    MPEG2DEMUX_OK = 0,
    MPEG2DEMUX_SKIPPED = 1, // a damaged packet; the piece behind it is good
    MPEG2DEMUX_ERR_NULL = 0x80000000,
    MPEG2DEMUX_ERR_PARAM = 0x80000001,
};

enum MPEG2_FORMAT : u32 { MPEG2_FORMAT_PS = 0x5053, MPEG2_FORMAT_TS = 0x5453 };

struct MPEG2DEMUX_OUTPUT;

struct MPEG2DEMUX_PARAM {
    void (*callback)(MPEG2DEMUX_OUTPUT *output, void *user); // NULL: p_output
    void *user;
    u32 format;    // MPEG2_FORMAT
    u32 videoType; // PackStreamType of a stream without map, or 0
    u32 audioType;
    u32 capacity; // streams, 1 to 64
    void *mem;
    u32 mem_size;
};
static_assert(sizeof(MPEG2DEMUX_PARAM) == 32);

/** What the device's own streams tell of each piece. */
struct MPEG2_EXT_INFO {
    u32 unitStart;
    u32 unitEnd;
    u32 frameEnd;
    u32 encrypt; // 0: clear
    DSC_STREAM_INFO stream;
    DSC_TRACK_INFO track; // of video: word0 is the frame's number
};
static_assert(sizeof(MPEG2_EXT_INFO) == 132);

struct MPEG2DEMUX_OUTPUT {
    u32 index;
    u32 output_type; // PackStreamType
    u32 streamId;    // or PID
    u32 reserved;
    u32 pts; // 45 kHz; a stream keeps its last one
    u32 dts;
    u8 *output_buf; // within the input
    u32 output_len;
    MPEG2_EXT_INFO *ext_info; // NULL before descriptors
};
static_assert(sizeof(MPEG2DEMUX_OUTPUT) == 36);

struct MPEG2DEMUX_PROC_PARAM {
    u8 *input;
    u32 length;
    u32 left; // result: bytes that are needed again, with more behind them
    i32 lastOffset;
    MPEG2DEMUX_OUTPUT *p_output; // result; valid until the next call
    u32 status;                  // result, for tests and logs
};
static_assert(sizeof(MPEG2DEMUX_PROC_PARAM) == 24);

extern "C" {
u32 MPEG2Demux_GetMemSize(MPEG2DEMUX_PARAM *param);
u32 MPEG2Demux_Create(MPEG2DEMUX_PARAM *param, void **handle); // also again, in the same memory
u32 MPEG2Demux_Process(MPEG2DEMUX_PROC_PARAM *param, void *handle);

u32 mpeg2_is_video_stream(u32 streamId);
u32 mpeg2_is_valid_packet_id(u32 streamId);
/** Kept for its name. */
i32 mpeg2_get_es_index(u32 streamId, void *handle); // -1: none, -2: no handle
/** Kept for its name. */
i32 mpeg2_search_program_id(u32 streamId, void *handle); // also among free entries
}
