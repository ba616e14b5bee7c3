// Takes RTP packets apart: one packet a call, one piece of a unit or frame at most. Works in the
// caller's memory, without threads or locks. Called by the demultiplexing dispatcher.
#pragma once

#include "pack/payload_types.h"
#include "playback/demux/stream_info.h"

enum RtpDemuxStatus : u32 {
    RTPDEMUX_OK = 0,
    RTPDEMUX_BAD_PACKET = 1, // or packets are missing before this one, which is good
    RTPDEMUX_ERR_NULL = 0x80000000,
    RTPDEMUX_ERR_PARAM = 0x80000001,
    RTPDEMUX_ERR_CODEC = 0x8000000A, // of the video; not known yet
};

constexpr u32 RTPDEMUX_TRACK_MAX = 20;
constexpr u32 RTPDEMUX_PREFIX = 4; // bytes before each packet
constexpr u32 RTPDEMUX_PACKET_MAX = 0x10000;

struct RTPDEMUX_OUTPUT;

struct RTPDEMUX_PARAM {
    void (*callback)(RTPDEMUX_OUTPUT *output, void *user); // NULL: p_output
    void *user;
    void *mem;
    u32 mem_size;
    struct {
        u32 codec; // RTP_CODEC
        u32 payloadType;
    } tracks[RTPDEMUX_TRACK_MAX];
    u32 trackCount;
};
static_assert(sizeof(RTPDEMUX_PARAM) == 180);

/**
 * The packet before the one that has told the codec, with a parameter set that may not have been
 * handed out. Valid as long as the piece. Who has taken it sets lastLen and isPending to 0.
 */
struct RTP_HELD_UNIT {
    u8 *last;
    u8 *current;
    u32 lastLen;
    u32 currentLen;
    u32 isPending;
};
static_assert(sizeof(RTP_HELD_UNIT) == 20);

enum RTP_PACKING : u32 {
    RTP_PACKING_FU_A = 1,
    RTP_PACKING_FU_B = 2,
    RTP_PACKING_STAP = 3, // units behind 16-bit lengths
    RTP_PACKING_MTAP16 = 4,
    RTP_PACKING_MTAP24 = 5,
};

struct RTPDEMUX_OUTPUT {
    RTP_HELD_UNIT *heldUnit;
    u8 *output_buf;
    u32 output_len;
    u32 packet_type; // RTP_PACKING, 0 for whole units
    u32 output_type; // RTP_CODEC
    u32 time_stamp;
    u32 nal_start;
    u32 nal_end;
    u32 frame_end;
    u32 encrypt; // 0: clear
    u32 ssrc;
    u32 hasGap;                  // packets are missing before this one
    DSC_STREAM_INFO *streamInfo; // NULL before descriptors
    DSC_TRACK_INFO *trackInfo;   // of enciphered units always, else NULL before descriptors
    MFI_INFO *mfi;
};
static_assert(sizeof(RTPDEMUX_OUTPUT) == 60);

struct RTPDEMUX_PROC_PARAM {
    u8 *input; // a prefix and one packet. Headers of fragmented units are rebuilt in place
    u32 length;
    u32 left; // result: bytes that were not read
    u32 reserved;
    RTPDEMUX_OUTPUT *p_output; // result; valid until the next call
    u32 stream_type;           // the video's RTP_CODEC, or 0
};
static_assert(sizeof(RTPDEMUX_PROC_PARAM) == 24);

extern "C" {
u32 RTPDemux_GetMemSize(RTPDEMUX_PARAM *param);
u32 RTPDemux_Create(RTPDEMUX_PARAM *param, void **handle); // also again, in the same memory
u32 RTPDemux_Process(RTPDEMUX_PROC_PARAM *param, void *handle);
}
