// Reads MP4 films, one frame a call: from a file, or from windows of a stream, as the host writes a
// film into a decode ring. Works in the caller's memory, without threads or locks. Called by the
// demultiplexing dispatcher.
#pragma once

#include "dsp/types.h"

enum ISODEMUX_STATUS : u32 {
    ISODEMUX_OK = 0, // output, when there is a frame
    ISODEMUX_NEED_DATA = 2,
    ISODEMUX_FRAG_END = 3, // a part of the film is over, or another film begins: call again
    ISODEMUX_ERR_PARAM = 0x80000001,
    ISODEMUX_ERR_FILE = 0x80000002,
    ISODEMUX_ERR_UNSUPPORT = 0x80000003, // of a stream: a log line has said what
    ISODEMUX_ERR_BUF_OVER = 0x80000004,
    ISODEMUX_ERR_NALU = 0x80000005,
    ISODEMUX_END = 0x80000006,
    ISODEMUX_ERR_FORMAT = 0x80000007,
    ISODEMUX_ERR_LOCATE = 0x80000008,
};

/** Four letters as a word, but for ISO_UNDEF. */
enum ISO_CODEC : u32 {
    ISO_VIDEO_H264 = 0x48323634,
    ISO_VIDEO_H265 = 0x48323635,
    ISO_VIDEO_MPG4 = 0x4D503456,
    ISO_AUDIO_AAC = 0x41414300,
    ISO_AUDIO_MP3 = 0x4D503300,
    ISO_AUDIO_G711A = 0x37313141,
    ISO_AUDIO_G711U = 0x37313155,
    ISO_TEXT = 0x74657874,
    ISO_PRIVT = 0x70727674,
    ISO_UNDEF = 0x554E44E6,
};

enum ISODEMUX_INPUT : u32 { ISODEMUX_INPUT_FILE, ISODEMUX_INPUT_NET };

struct ISODEMUX_PARAM {
    u32 user[2];
    u32 mode; // ISODEMUX_INPUT
    const char *path;
    u64 moovSize; // result, of a file
    void *mem;
    u32 mem_size;
};

struct ISODEMUX_OUTPUT {
    u32 output_type; // ISO_CODEC
    i32 word1;
    u32 time_stamp; // milliseconds
    i32 word3;
    u8 *data; // with start codes or an ADTS header
    u32 dataLen;
    u32 hasStartCodes;
    u32 unitEnd;
    u32 frameEnd;
    u32 encrypt;
    u32 hasComposition; // the film has composition offsets
    u64 fileOffset;     // of the sample that a net-mode locate has found
    u32 audioCodec;
    u32 audioChannels;
    u32 audioBits;
    u32 audioSampleRate;
    u32 audioDuration; // milliseconds
    u32 videoCodec;
    float videoFrameRate;
    u16 videoWidth;
    u16 videoHeight;
    u32 videoDuration;
    u32 privateType;
    u32 privateLen;
    u32 privateDuration;
    u32 textType;
    u32 textDuration;
    u32 decodeTime; // of streams, by the clock that all tracks share; can lie before its 0
    u32 isHidden;   // of pictures: it lies before the film's beginning, and later ones need it
    u32 isFirst;    // of the film
};

enum ISODEMUX_LOCATE : u32 {
    ISODEMUX_LOCATE_NONE,
    ISODEMUX_LOCATE_BY_NUM,
    ISODEMUX_LOCATE_BY_TIME,
};

struct ISODEMUX_PROCESS_PARAM {
    u8 *data; // the window; of a file the frame's buffer
    u32 length;
    u32 remaining; // result: bytes of the window that are needed again, with more behind them
    u32 locateNum;
    u32 locateMode;          // ISODEMUX_LOCATE
    u32 locateTime;          // milliseconds
    ISODEMUX_OUTPUT *output; // result; valid until the next call
    u32 isMediaReached;
};
static_assert(sizeof(ISODEMUX_PROCESS_PARAM) == 32);

extern "C" {
u32 ISODemux_GetMemSize(ISODEMUX_PARAM *param);
u32 ISODemux_Create(ISODEMUX_PARAM *param, void **handle); // also again, in the same memory
u32 ISODemux_Process(ISODEMUX_PROCESS_PARAM *param, void *handle);
u32 ISODemux_Destroy(void *handle);
}
