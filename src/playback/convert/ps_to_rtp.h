// Packs the device's own program streams as RTP packets, each behind a prefix as in the host's
// pools. Works in the caller's memory, without threads or locks. Called by the demultiplexing
// dispatcher.
#pragma once

#include "dsp/types.h"

enum PsToRtpStatus : u32 {
    PSTORTP_OK = 1,
    PSTORTP_ERR_NULL = 0x80000000,
    PSTORTP_ERR_SPACE = 0x80000001,
    PSTORTP_LOST_SYNC = 0x80000002,
};

struct PSTORTP_PARAM {
    void *mem;
    u32 mem_size;
    u32 videoPayloadType;
    u32 audioPayloadType;
    u32 mtu; // largest packet, without its prefix
    u32 sendsDescriptors;
    u32 ssrc[3]; // video, audio, private
    u32 sequence[3];
    u8 *output;
    u32 outputSize;
    u32 hasUnitBuffer;
    u32 sendsAudio;
};
static_assert(sizeof(PSTORTP_PARAM) == 64);

struct PSTORTP_PROC_PARAM {
    const u8 *input; // stays as it is
    u32 length;
    u32 left; // result: bytes that are needed again, with more behind them
    u8 *output;
    u32 packetCount;
    u32 outputLen;
    u32 reserved;
};
static_assert(sizeof(PSTORTP_PROC_PARAM) == 28);

extern "C" {
u32 PSTORTP_GetMemSize(PSTORTP_PARAM *param);
u32 PSTORTP_Create(PSTORTP_PARAM *param, void **handle); // also again, in the same memory
u32 PSTORTP_SetOutBuf(u8 *buffer, u32 size, void *handle);
u32 PSTORTP_Process(PSTORTP_PROC_PARAM *param, void *handle);
}
