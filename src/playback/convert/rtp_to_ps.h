// Packs an RTP stream as a program stream, packet by packet. Works in the caller's memory, without
// threads or locks. Called by the demultiplexing dispatcher.
#pragma once

#include "pack/descriptor.h"

enum RtpToPsStatus : u32 {
    RTPTOPS_BAD_AAC = 0,
    RTPTOPS_OK = 1, // also when the packet was dropped
    RTPTOPS_ERR_NULL = 0x80000000,
    RTPTOPS_ERR_SIZE = 0x80000002,
};

struct RTPTOPS_STREAM_INFO {
    u32 hasBasic;
    u32 reserved1;
    u32 encryptMode;
    u32 reserved3;
    u8 deviceId[16];
    PACK_VIDEO_INFO video; // its first two words: stream type and frame number
    PACK_AUDIO_INFO audio; // its first word: stream type
    u32 reserved38;
    PACK_TIME time;
    u32 reserved46;
};
static_assert(sizeof(RTPTOPS_STREAM_INFO) == 188);

struct RTPTOPS_PARAM {
    void *mem;
    u32 mem_size;
    u32 copiesDescriptors; // of the stream; 0: writes its own
    u32 maxPes;
    u32 reserved;
    u32 streamFlags; // PackStreamFlags
    u32 videoPayloadType;
    u32 audioPayloadType;
    u32 videoStreamType; // PackStreamType
    u32 audioStreamType;
    RTPTOPS_STREAM_INFO stream;
};
static_assert(sizeof(RTPTOPS_PARAM) == 228);

struct RTPTOPS_PROC_PARAM {
    const u8 *input; // one packet without prefix, which stays as it is
    u32 length;
    u8 *output;
    u32 outputSize;
    u32 outputLen; // result
    PACK_TIME time;
};
static_assert(sizeof(RTPTOPS_PROC_PARAM) == 48);

extern "C" {
u32 RTPTOPS_GetMemSize(RTPTOPS_PARAM *param);
u32 RTPTOPS_Create(RTPTOPS_PARAM *param, void **handle); // also again, in the same memory
u32 RTPTOPS_Process(void *handle, RTPTOPS_PROC_PARAM *param);

// For streams without descriptors of their own, whose sets travel apart.
u32 RTPTOPS_SetStreamInfo(void *handle, RTPTOPS_STREAM_INFO stream); // kept for its name
/** Kept for its name. */
u32 RTPTOPS_SetAVCParamSets(void *handle, const u8 *sps, u32 spsLen, const u8 *pps, u32 ppsLen);
u32 RTPTOPS_SetVOLSets(void *handle, const u8 *vol, u32 length); // kept for its name
}
