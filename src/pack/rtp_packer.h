// Turns one unit of a frame (NAL unit, picture, audio frame, private block) into RTP packets that
// lie end to end in the caller's buffer, each behind a 4-byte length prefix. Works in the caller's
// memory, without threads or locks. Called by the packing dispatcher.
#pragma once

#include "dsp/types.h"
#include "pack/byte_writer.h"
#include "pack/descriptor.h"
#include "pack/packer.h"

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
u32 RTPPACK_SetSecureInfo(); // kept for its name
}

namespace dsp {

constexpr u32 rtpPrefixSize = 4;
constexpr u32 rtpHeaderSize = 12;
constexpr u32 rtpEncryptExtensionSize = 12;
constexpr u8 rtpMarkerBit = 0x80;

/** The prefix of a packet of `length` bytes, as the pools (or an RTSP connection) carry it. */
inline void writeRtpPrefix(u8 *out, u32 length, bool isInterleaved)
{
    const u16 total = static_cast<u16>(length + rtpPrefixSize);
    ByteWriter writer(out);
    writer.half(isInterleaved ? '$' << 8 : 0x0300);
    writer.half(isInterleaved ? total : __builtin_bswap16(total));
}

struct RtpHeader {
    u32 payloadType; // with the marker bit
    u32 sequence;
    u32 timeStamp;
    u32 ssrc;
    bool hasExtension;
};

void writeRtpHeader(u8 *out, const RtpHeader &header);

/** The header extension that announces an encrypted payload; the five bytes as in aucEncrypt. */
void writeRtpEncryptExtension(u8 *out, const u8 encrypt[5]);

} // namespace dsp
