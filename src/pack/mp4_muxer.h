// The MP4 muxer. It neither reads nor writes files: each call gives back the bytes of its frame,
// and at the end, or in between, comes the index that makes them a film. The packing dispatcher
// drives it for recordings, in mode 1. One thread at a time uses an instance.
//
//     MP4MUX_PARAM param = {.mode = MP4MUX_MODE_PREINDEX, .stream = ...};
//     MP4MUX_GetMemSize(&param);
//     param.mem = ...; // mem_size bytes, which outlive the instance
//     MP4MUX_Create(&param, &handle);
//     MP4MUX_Process(handle, &call); // for each frame
//     MP4MUX_BuildIndex(handle, &index);
//     MP4MUX_Detroy(handle); // its tables are not in the caller's memory
#pragma once

#include <span>

#include "pack/packer.h"

/** How the pieces make a file. */
enum Mp4MuxMode : u32 {
    MP4MUX_MODE_NORMAL,   // each call gives whole boxes; the index is appended
    MP4MUX_MODE_PREINDEX, // calls give bare samples; the index is placed in front
    MP4MUX_MODE_FMP4,     // fragments of one video frame, behind the index
    MP4MUX_MODE_DASH,     // segments from key frame to key frame, behind the index
};

enum Mp4MuxStatus : u32 {
    MP4MUX_OK = 0,
    MP4MUX_ERR_ARGUMENT = 0x80000001,
    MP4MUX_ERR_UNSUPPORTED = 0x80000002,
    MP4MUX_ERR_SPACE = 0x80000003,
    MP4MUX_ERR_STREAM = 0x80000005,
    MP4MUX_ERR_RESERVE_FULL = 0x80000006,
    MP4MUX_ERR_RESERVE = 0x80000007,
    MP4MUX_ERR_INTERNAL = 0x80000100,
};

// Codecs, tracks and frame types are numbered as in packer.h, and there is one kind more.
constexpr u32 MP4MUX_HAS_TEXT = 8;
constexpr u32 MP4MUX_FRAME_TEXT = 6;

struct MP4MUX_STREAM_INFO {
    u32 trackFlags; // PackStreamFlags; fragments have no private data and no text
    u32 videoCodec; // PackStreamType
    u32 audioCodec;
    u32 privateCodec; // any but 0, like the next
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
    u32 mode; // Mp4MuxMode
    u32 mem_size;
    void *mem;
    MP4MUX_STREAM_INFO stream;
    u32 index_reserve; // mode 1: the file begins with so many bytes for the index; 0: with none
    u32 udta_word;     // user data of such an index
};

/** Where the head of a fragment or segment is written. It belongs in front of its samples. */
struct MP4MUX_SEGMENT_PARAM {
    u8 *buf;
    u32 size;
    u32 len;   // result, 0 again after the callback
    u32 flush; // 1: the call ends the open segment and does not take its frame
    void *user;
    /** Called with each complete head; another answer than 0 becomes that of the call. */
    u32 (*on_segment)(MP4MUX_SEGMENT_PARAM *segment, void *user);
};

enum Mp4MuxCut : u32 {
    MP4MUX_CUT_KEY_FRAMES, // a segment ends where the next key frame comes
    MP4MUX_CUT_ALL_FRAMES,
    MP4MUX_CUT_REQUESTS, // only MP4MUX_BuildSegmentIndex ends one
};

struct MP4MUX_FMP4_PARA {
    u32 segment_index; // 1: each segment begins with its type and index
    u32 cut_mode;      // Mp4MuxCut
};

struct MP4MUX_PROC_PARAM {
    u32 frame_type; // PackFrameType
    u32 key_frame;
    u32 time_stamp; // milliseconds
    u32 cts_offset; // from decoding to showing, milliseconds
    u32 cts_negative;
    u32 duration;
    u32 frame_no;
    const u8 *data; // a whole frame, video with start codes
    u32 data_len;
    u8 *out_buf;
    u32 out_len; // result
    u32 out_size;
    u32 reserved;
    MP4MUX_SEGMENT_PARAM *segment; // fragmented modes only
    u32 mdat_start;                // results of mode 0: where its first sample box begins
    u32 mdat_len;                  // and how much has been written since
};

struct MP4MUX_INDEX_PARAM {
    u8 *buf;
    u32 size;
    u32 len;          // result; with MP4MUX_ERR_SPACE the size that it takes
    u32 final;        // these three only with a reserve. 1: the recording ends
    u32 pad_len;      // result
    u32 mdat_hdr_len; // result
};

extern "C" {
u32 MP4MUX_GetMemSize(MP4MUX_PARAM *param);
u32 MP4MUX_Create(MP4MUX_PARAM *param, void **handle);
u32 MP4MUX_Process(void *handle, MP4MUX_PROC_PARAM *call); // kept for its name
/** In modes 0 and 1 without a reserve, the next frame begins a new file. */
u32 MP4MUX_BuildIndex(void *handle, MP4MUX_INDEX_PARAM *index);
u32 MP4MUX_Detroy(void *handle);

// Fragmented modes.
u32 MP4MUX_SetFMP4Para(void *handle, MP4MUX_FMP4_PARA *para); // kept for its name
/** Kept for its name. */
u32 MP4MUX_BuildSegmentIndex(void *handle, MP4MUX_SEGMENT_PARAM *segment); // ends the open one
}

namespace dsp {

/**
 * MP4MUX_Process for a frame whose parts are known. Those of H.264 and H.265 are NAL units, each
 * with its start code, in which no other is looked for.
 */
u32 processMp4Units(void *handle, MP4MUX_PROC_PARAM &call,
                    std::span<const std::span<const u8>> units);

/** Takes a new description. MP4MUX_ERR_UNSUPPORTED when it changes a track that has samples. */
u32 changeMp4Stream(void *handle, const MP4MUX_STREAM_INFO &stream);

/** Whether films can have sound of this PackStreamType. */
bool isMp4Sound(u32 codec);

} // namespace dsp
