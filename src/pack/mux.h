// The packing dispatcher, through which encoder, audio, encryption and analysis packets turn frames
// into RTP, program-stream or MP4 bytes.
#pragma once

#include <cstddef>

#include "dsp/codec.h"
#include "dsp/types.h"

enum MUX_CMD : u32 {
    MUX_GetChan,    // MUX_TYPE word -> MUX_PRM
    MUX_Create,     // MUX_PRM
    MUX_StreamSize, // MuxStreamKind word -> size word
    MUX_Process,    // MUX_IN_DATA_BUFF
    MUX_OutInfo,    // MUX_OUT_INFO
    MUX_Destory,    // MUX_PRM
};

enum MUX_TYPE : u32 { MUX_RTP, MUX_PS, MUX_MP4 };

enum MuxStreamKind : u32 { MUX_KIND_VIDEO, MUX_KIND_AUDIO };

enum MuxError : i32 {
    MUX_ERR_NULL_PTR = 0x4D555801,
    MUX_ERR_TYPE = 0x4D555803,
    MUX_ERR_CHAN = 0x4D555804,
    MUX_ERR_BUF_LEN = 0x4D555805,
    MUX_ERR_NO_MEM = 0x4D555806,
    MUX_ERR_STREAM = 0x4D555807,
    MUX_ERR_MP4_DATA = 0x4D555808,
    MUX_ERR_NEED_DATA = 0x4D555809,
};

struct MUX_PRM {
    u32 chan;
    u8 *pBuf; // 0: MUX_Create allocates it
    u32 bufLen;
    u32 mtu;        // RTP: largest packet, 0 means 1400
    u32 bInsertAud; // PS: access unit delimiters before H.264 frames
};
static_assert(sizeof(MUX_PRM) == 20);

struct MUX_OUT_INFO {
    u32 chan;
    u8 *pBuf;
    u32 bufSize;
    u32 outLen; // result
};
static_assert(sizeof(MUX_OUT_INFO) == 16);

/** Frame types of MUX_IN_DATA_BUFF. */
enum MuxFrameType : u32 {
    MUX_FRAME_OTHER = 1,
    MUX_FRAME_KEY = 3,
    MUX_FRAME_AUDIO = 4,
    MUX_FRAME_PRIVATE = 5,
};

constexpr u32 MUX_NALU_MAX = 5;

/** One frame to pack; callers zero it before they fill it. */
struct MUX_IN_DATA_BUFF {
    u32 uiChan;
    u32 reserved1;
    const u8 *pNaluAddr[MUX_NALU_MAX];
    u32 uiNaluLen[MUX_NALU_MAX];
    const u8 *pVpsAddr;
    u32 uiVpsLen;
    const u8 *pSpsAddr;
    u32 uiSpsLen;
    const u8 *pPpsAddr;
    u32 uiPpsLen;
    u32 bVideo;
    u32 uiWidth;
    u32 uiHeight;
    u32 uiFps;
    u32 uiVideoType; // VIDEO_ENC_TYPE
    u32 uiAudioType; // AUDIO_ENC_TYPE; of a key frame: that of the sound beside it, or 0
    u32 uiSampleRate;
    u32 uiFrameType; // MuxFrameType
    u32 bKeyFrame;   // a key frame with its parameter sets
    u32 uiNaluNum;   // units, parameter sets included
    u64 u64Pts;      // milliseconds
    u32 bEncrypt;
    u32 bInterleaved;
    u32 bPrintInfo;
    u32 reserved2;
    u8 *pOutBuf;
    u32 uiOutBufSize;
    u32 uiOutLen; // results from here on
    u32 uiVideoCnt;
    u32 uiAudioCnt;
    u32 uiTimeStamp;
};
static_assert(sizeof(MUX_IN_DATA_BUFF) == 160);
static_assert(offsetof(MUX_IN_DATA_BUFF, u64Pts) == 112);

extern "C" {
i32 MuxControl(u32 cmd, void *inBuf, void *outBuf); // what stands below, for others
i32 MUX_GetSysTime(DATE_TIME *time);
i32 MUX_GetErrCode(u32 type, u32 status);
}

namespace dsp {

/** Room for the packets of any frame. */
constexpr u32 packedPictureSize = 0x180000;
constexpr u32 packedSoundSize = 1536;

/** A packer channel with memory of its own and the usual settings. */
i32 openPacker(u32 type, u32 *chan);
void closePacker(u32 chan);

/** Packs a frame on the channel `uiChan`. 0 or a MuxError. */
i32 packFrame(MUX_IN_DATA_BUFF &in);

/** Ends the channel's film with its index, and begins the next one. 0 or a MuxError. */
i32 endFilm(MUX_OUT_INFO &info);

/** Whether MP4 packers take sound of this AUDIO_ENC_TYPE. */
bool isFilmSound(u32 codec);

} // namespace dsp
