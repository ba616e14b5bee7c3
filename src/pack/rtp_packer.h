// Turns one unit of a frame (NAL unit, picture, audio frame, private block) into RTP packets that
// lie end to end in the caller's buffer, each behind a 4-byte length prefix. Works in the caller's
// memory, without threads or locks. Called by the packing dispatcher.
#pragma once

#include "dsp/types.h"
#include "pack/descriptor.h"

/** Stream types, numbered as in a program stream map. */
enum PackStreamType : u32 {
    PACK_STREAM_MPEG2 = 0x02,
    PACK_STREAM_MPEG1_AUDIO = 0x03,
    PACK_STREAM_MPEG2_AUDIO = 0x04,
    PACK_STREAM_AAC = 0x0F,
    PACK_STREAM_MPEG4 = 0x10,
    PACK_STREAM_H264 = 0x1B,
    PACK_STREAM_H265 = 0x24,
    PACK_STREAM_H264_PRIVATE = 0x80,
    PACK_STREAM_G711A = 0x90,
    PACK_STREAM_G711U = 0x91,
    PACK_STREAM_G722 = 0x92,
    PACK_STREAM_G726 = 0x96,
    PACK_STREAM_MJPEG = 0xB1,
    PACK_STREAM_PRIVATE = 0xBD,
};

/** Frame types of the packers' call records; 0 to 3 are video. */
enum PackFrameType : u32 {
    PACK_FRAME_OTHER = 1,
    PACK_FRAME_KEY = 3,
    PACK_FRAME_AUDIO = 4,
    PACK_FRAME_PRIVATE = 5,
};

/** What a stream description contains. */
enum PackStreamFlags : u32 { PACK_HAS_VIDEO = 1, PACK_HAS_AUDIO = 2, PACK_HAS_PRIVATE = 4 };

/** Results of the RTP packer and the program-stream muxer. */
enum PackStatus : u32 {
    PACK_OK = 1,
    PACK_NOTHING = 0,
    PACK_ERR_NULL = 0x80000000,
    PACK_ERR_SPACE = 0x80000001,
    PACK_ERR_STREAM = 0x80000003,
    PACK_ERR_UNSUPPORTED = 0x80000004, // of the muxer: private data of a broken length
};

constexpr u32 PACK_STREAM_MAX = 16;

struct RTPPACK_STREAM_INFO {
    u32 uiStreamFlags;
    u32 reserved1;
    u32 uiVideoStreamType;
    u32 uiAudioStreamType;
    u32 uiMaxPacket; // bytes, header included
    u32 uiVideoSsrc[PACK_STREAM_MAX];
    u32 uiAudioSsrc[PACK_STREAM_MAX];
    u32 uiInfoSsrc;
    u32 uiVideoPt;
    u32 uiAudioPt;
    u32 bInfo;    // information packets and header extensions are allowed
    u32 bPadding; // packets are padded to whole words
    u32 reserved2[4];
    u8 aucDeviceId[16];
    PACK_VIDEO_INFO stVideo;
    PACK_AUDIO_INFO stAudio;
    u32 reserved3[8];
    u32 bExtended;
    u32 uiVideoNum;
    u32 uiAudioNum;
    u8 ucAudioMode;
};

struct RTPPACK_PARAM {
    u32 mem_size;
    void *mem;
    RTPPACK_STREAM_INFO stStream;
};

struct RTPPACK_PROC_PARAM {
    u32 bInterleaved; // prefix of an RTSP connection instead of the pools' own
    u32 uiFrameType;
    u32 bFirstUnit;
    u32 bLastUnit;
    u32 uiTemporalRef;
    u32 bUnitStart;
    u32 bUnitEnd;
    u32 bKeyFrame;
    u32 uiTimeStamp;
    u32 uiFrameNum;
    const u8 *pData;
    u32 uiDataLen;
    u8 *pOut;
    u32 uiPacketNum; // result
    u32 uiOutLen;    // result
    u32 uiOutSize;
    u32 uiCompanyCode;
    u32 uiInfoValue;
    u32 uiAudioNibble;
    PACK_TIME stTime;
    u8 aucJpegHdr[8];
    u32 bJpegStrip;
    u8 ucNalHdr;
    u8 aucEncrypt[5];
    u8 ucExtra;
    u32 uiPacketIdx;
    u32 uiPacketCnt;
    u32 bDiscontinuity;
    u32 uiStreamIdx;
    u32 bOnePacket;
    u32 uiConsumed; // result
};

extern "C" {
u32 RTPPACK_GetMemSize(RTPPACK_PARAM *param);
u32 RTPPACK_Create(RTPPACK_PARAM *param, void **handle);
u32 RTPPACK_ResetStreamInfo(void *handle, const RTPPACK_STREAM_INFO *stream);
u32 RTPPACK_Process(void *handle, RTPPACK_PROC_PARAM *call);
u32 RTPPACK_SetSecureInfo();
}

namespace dsp {

constexpr u32 rtpPrefixSize = 4;
constexpr u32 rtpHeaderSize = 12;
constexpr u32 rtpEncryptExtensionSize = 12;

/** The prefix of a packet of `length` bytes, as the pools (or an RTSP connection) carry it. */
void writeRtpPrefix(u8 *out, u32 length, bool isInterleaved);

/** The header extension that announces an encrypted payload; the five bytes as in aucEncrypt. */
void writeRtpEncryptExtension(u8 *out, const u8 encrypt[5]);

} // namespace dsp
