// Writes an MPEG-2 program stream: pack headers, stream maps with the private descriptors on key
// frames, and PES packets of whole words. One call packs one unit of a frame. Works in the
// caller's memory, without threads or locks. Called by the packing dispatcher.
#pragma once

#include "dsp/types.h"
#include "pack/descriptor.h"
#include "pack/packer.h"

/** The private descriptors that a stream map carries. */
enum PsDescriptorFlags : u32 {
    PS_DESC_BASIC = 1,
    PS_DESC_DEVICE = 2,
    PS_DESC_VIDEO = 4,
    PS_DESC_AUDIO = 8,
    PS_DESC_CLIP = 0x10,
    PS_DESC_TIMING = 0x20,
    PS_DESC_ENCRYPT = 0x40,
};

struct PSMUX_STREAM_INFO {
    u32 uiStreamFlags;
    u32 uiMuxRate; // bytes a second
    u32 uiMaxPes;  // written back when it is too large
    u32 uiVideoStreamType;
    u32 uiAudioStreamType;
    u32 uiPrivStreamType;
    u32 uiDescFlags;
    u32 bPackPerFrame; // audio and private data get pack headers too
    u32 bPrivBytes;    // frame number in pack headers, flags in PES stuffing
    u32 reserved1[2];
    u32 uiEncryptType;
    u32 reserved2;
    u8 aucDeviceId[16];
    PACK_VIDEO_INFO stVideo;
    PACK_AUDIO_INFO stAudio;
    u32 reserved3[8];
    u32 bExtended;
    u32 uiVideoNum;
    u32 uiAudioNum;
    u8 ucAudioMode;
};

struct PSMUX_PARAM {
    u32 mem_size;
    void *mem;
    PSMUX_STREAM_INFO stStream;
};

struct PSMUX_PROC_PARAM {
    u32 uiFrameType;
    u32 bFirstUnit;
    u32 bLastUnit;
    u32 bKeyFrame;
    u32 bUnitStart;
    u32 bUnitEnd;
    u32 uiScr; // 45 kHz
    u32 uiPts; // 45 kHz
    u32 uiFrameNum;
    const u8 *pData;
    u32 uiDataLen;
    u8 *pOut;
    u32 uiOutLen; // result
    u32 uiOutSize;
    u8 aucEncrypt[4];
    u32 uiCompanyCode;
    u32 uiInfoValue;
    PACK_TIME stTime;
    u32 uiExtValue;
    u8 ucExtNibble;
    u32 bExtFlag;
    u32 uiStreamIdx;
    u32 bOnePes;
    u32 uiConsumed; // result
};

extern "C" {
u32 PSMUX_GetMemSize(PSMUX_PARAM *param);
u32 PSMUX_Create(PSMUX_PARAM *param, void **handle);
u32 PSMUX_ResetStreamInfo(void *handle, PSMUX_STREAM_INFO *stream); // kept for its name
u32 PSMUX_Process(void *handle, PSMUX_PROC_PARAM *call);
u32 PSMUX_is_vaild_stream_id(u32 id, void *handle); // kept for its name
u32 PSMUX_mpeg2_crc(const u8 *data, u32 length);
}
