// A demultiplexing channel, and what the dispatcher's source files ask of each other. Each function
// is called with the channel's lock held, from within one DemuxControl.
#pragma once

#include <array>
#include <mutex>
#include <span>

#include "playback/convert/ps_to_rtp.h"
#include "playback/convert/rtp_to_ps.h"
#include "playback/demux/demux.h"
#include "playback/demux/iso_demux.h"
#include "playback/demux/mpeg2_demux.h"
#include "playback/demux/rtp_demux.h"

constexpr u32 MAX_RTPDEM_NUM = 32;
constexpr u32 DEM_WINDOW_MAX = 1 << 20;       // what a library gets at once
constexpr u32 DEM_JOIN_SIZE = 3 * (64 << 10); // holds a packet of the largest size and what follows
constexpr u32 DEM_PIECE_MAX = 1000; // in a row without a frame: a stop waits for the call's end

/** What the frame in progress has. */
enum DEM_NAL_FLAGS : u32 { DEM_NAL_SPS = 1, DEM_NAL_PPS = 2, DEM_NAL_SLICE = 4, DEM_NAL_VPS = 16 };

/** What the pictures' parameter sets tell of the key with which an enciphered stream is read. */
enum DEM_KEY_STATE : u32 {
    DEM_KEY_UNKNOWN, // there have been no pictures
    DEM_KEY_DOUBTFUL,
    DEM_KEY_RIGHT,
};

enum DEM_STREAM_MODE : u32 { DEM_STREAM_VIDEO = 1, DEM_STREAM_AUDIO = 2 };

/** The frame in progress, and its current unit. */
struct DEM_FRM_INFO {
    u32 frameType;  // DEM_FRAME_TYPE
    u32 streamMode; // DEM_STREAM_MODE bits
    u32 codecHint;  // the video's RTP_CODEC
    u8 *dataAddr;   // of the unit, which lies in the free tail of the frame buffer
    u32 dataLen;
    u32 spareLen; // from dataAddr on
    u32 width;
    u32 height;
    u32 frmEnd; // the frame is complete
    u32 timestap;
    u32 timeMs;
    u32 isHidden;
    u32 encrypted;
    u32 nalFlags; // DEM_NAL_FLAGS bits
    u32 vpsLen;   // with start codes
    u32 spsLen;
    u32 ppsLen;
    u32 unitStart; // of the current piece
    u32 unitEnd;
    u32 frameEnd;
    u32 nalType;
    u32 startCodeLen;
    u32 copyFlag; // the unit belongs to the frame
    u32 encType;
    u32 isUnitOpen; // the frame takes further pieces of its last unit
};

/** A library that the channel can use. */
template <typename Param, typename Call>
struct DEM_PATH {
    u32 enable; // its DEM_ABILITY bit, or 0
    void *handle;
    Param param;
    Call call;
};

/** How an RTP packet begins: with its header and some of what it carries. */
struct DEM_PACKET_START {
    struct Header {
        u32 number; // behind version and type
        u32 time;
        u32 source;

        bool operator==(const Header &) const = default;
    };
    u32 length; // of the whole packet
    Header header;
    std::array<u32, 4> payload; // as far as there is so much

    bool operator==(const DEM_PACKET_START &) const = default;
};

struct DEM_CHN {
    std::mutex lock;
    u32 inUse;
    u32 chnNum;
    u32 chnType;
    u32 demType; // of the last DEM_Process
    u32 demuxAbility;
    u32 bufType; // of the frame that waits

    u8 *orgBufAddr;
    u32 orgBufLen;
    u32 writeIdx;
    u32 readIdx;
    u32 unreadLen;

    u8 *frmOutBuf;
    u32 frmOutBufLen;
    u32 outDataLen;
    u8 *audOutBuf;
    u32 audOutBufLen;
    u32 audDataLen;
    u8 *prvtOutBuf;
    u32 prvtOutBufLen;
    u32 prvtDataLen;
    u8 *joinBuf; // for units that cross the ring's end

    u8 *buffer; // one block for all of them and the libraries
    u32 usedMem;
    u32 allMem;

    DEM_PATH<RTPDEMUX_PARAM, RTPDEMUX_PROC_PARAM> rtp;
    DEM_PATH<MPEG2DEMUX_PARAM, MPEG2DEMUX_PROC_PARAM> ps;
    DEM_PATH<ISODEMUX_PARAM, ISODEMUX_PROCESS_PARAM> mp4;
    DEM_PATH<PSTORTP_PARAM, PSTORTP_PROC_PARAM> psToRtp;
    DEM_PATH<RTPTOPS_PARAM, RTPTOPS_PROC_PARAM> rtpToPs;

    DEM_FRM_INFO frame;
    u32 audioType; // sound can come between two pieces of a picture
    u32 audioTimeMs;
    u32 audioEncrypted;
    u32 audioTimeGuessed;
    u32 privateType;
    u32 audioEnable;
    u32 videoEnable;
    u32 keyState; // DEM_KEY_STATE
    u32 isfrmOut; // a frame waits for DEM_OutData
    u32 hdrReady;
    u32 isFaultTold;  // why nothing, or not all, of the stream can be played
    u32 unknownCount; // RTP: pictures whose codec nobody has told
    u32 isSpsRefused; // the last sequence parameter set can't be read, and this was told
    u32 isBegun;      // RTP, MP4: the first bytes have been looked at
    u32 film;         // MP4: counts those that have begun
    std::array<DEM_PACKET_START, 32> lastPackets;
    size_t packetCount; // since the stream's beginning
};

/** A piece of the stream, from whichever library. */
struct DEM_PIECE {
    std::span<const u8> data;
    u32 type; // the library's code
    u32 timeStamp;
    u32 timeMs;
    bool isUnitStart;
    bool isUnitEnd;
    bool isFrameEnd;
    bool isEncrypted;
    bool isTimeGuessed = false;
    bool isHidden = false;
};

namespace dsp {

// --- ring_units.cpp ------------------------------------------------------------------------------

/** The length of the next packet, with the read index on its first byte; -1 when there is none. */
i32 DemSearchPackStart(DEM_CHN &chn);
/**
 * Whether the packet at the read index has come before, as on a network with two paths. To be asked
 * once for each packet.
 */
bool isRepeated(DEM_CHN &chn, u32 length);
/** Where the next start code begins; -1 without one. */
i32 DemSearchStartCode(std::span<const u8> data, u32 *codeLength);
void consume(DEM_CHN &chn, u32 length);
/**
 * Unread bytes in one piece, up to the ring's end. `isJoined` adds those behind it, in a copy, when
 * few are left before it.
 */
std::span<u8> ringWindow(DEM_CHN &chn, u32 limit, bool isJoined = false);
/** Whether ringWindow has more to give when it joins. */
bool canJoin(const DEM_CHN &chn, size_t windowLength);

/** What `process` can answer besides a status, when it has more to do with what it has left. */
enum ReadStep : i32 {
    readOn = 1,
    readLater = 2, // much has been done: a stop may be waiting
};

/**
 * Hands a library windows of the ring until a frame is out. `process` takes one, says what it has
 * left of it and answers the dispatcher's status for it.
 */
template <typename Process>
i32 readWindows(DEM_CHN &chn, u32 limit, Process process)
{
    bool isJoined = false;
    for (u32 pieces = 0; pieces < DEM_PIECE_MAX; pieces++) {
        const std::span<u8> window = ringWindow(chn, limit, isJoined);
        u32 left = static_cast<u32>(window.size());
        const i32 status = process(window, left);
        if (left > window.size())
            return -1;
        const u32 consumed = static_cast<u32>(window.size()) - left;
        consume(chn, consumed);
        if (chn.isfrmOut || status == readLater)
            return 0;
        if (status != 0 && status != readOn && status != DEM_ERR_NEED_DATA)
            return status;
        if (consumed != 0 || status == readOn) {
            isJoined = false;
            continue;
        }
        if (!isJoined && canJoin(chn, window.size())) {
            isJoined = true;
            continue;
        }
        const bool hasRoom = chn.unreadLen + 1 < chn.orgBufLen; // for the rest of a unit
        if (window.size() == chn.unreadLen && window.size() < limit && hasRoom)
            return DEM_ERR_NEED_DATA;
        consume(chn, static_cast<u32>(window.size())); // nothing can be made of them
        return DEM_ERR_DATA;
    }
    return DEM_ERR_NEED_DATA;
}

// --- video_frame.cpp -----------------------------------------------------------------------------

i32 DemGetVideoDataBuf(DEM_CHN &chn);
i32 DemCopyVideoData(DEM_CHN &chn, const u8 *data, u32 length);
i32 DemH264Frame(DEM_CHN &chn);
i32 DemH265Frame(DEM_CHN &chn);
i32 DemDecryptData(DEM_CHN &chn, u32 kind); // DEM_BUF_TYPE

// Each answers whether it knows the library's code, and what it is for the decoder or for audio.
bool DemVideoEncTypeCheck(u32 type, u32 &code);
bool DemAudEncTypeCheck(u32 type, u32 &code);
bool DemPrivateTypeCheck(u32 type, u32 &code);
u32 Demux_audioSampleRateByCodec(u32 code); // kept for its name

/** Gives up the frame in progress. */
void dropFrame(DEM_CHN &chn);
/** Begins the handling of a piece of video; a new time stamp ends a frame that has no end. */
void beginPiece(DEM_CHN &chn, const DEM_PIECE &piece);
/** Adds a unit without start code, or its first piece, to the frame, when it belongs there. */
void addUnit(DEM_CHN &chn, std::span<const u8> unit);
/** Adds a further piece of the last unit. */
void continueUnit(DEM_CHN &chn, std::span<const u8> data);
/** Hands the frame out when its last piece is there; a key frame needs its parameter sets. */
void endPiece(DEM_CHN &chn, bool needsSets = true);
/** Adds a piece of a JPEG picture, and hands it out with its last one. */
void addJpeg(DEM_CHN &chn, const DEM_PIECE &piece);

/** Adds a piece, behind `header`, to the sound that waits. */
void takeAudio(DEM_CHN &chn, const DEM_PIECE &piece, std::span<const u8> header = {});
void takePrivate(DEM_CHN &chn, const DEM_PIECE &piece);

// --- The paths: 0, with or without a frame, or a DemError ----------------------------------------

i32 RtpUnpack(DEM_CHN &chn);
i32 PsUnpack(DEM_CHN &chn);
i32 Mp4Unpack(DEM_CHN &chn);
i32 PsToRtpTransPack(DEM_CHN &chn);
i32 RtpToPsTransPack(DEM_CHN &chn);

/** What a library's status means here; logs it. */
i32 Dem_GetErrCode(u32 demType, u32 status);
/** Moves a channel that has just been reset to this place in its ring. */
void Dem_setReadIdx(u32 handle, u32 readIdx);

} // namespace dsp
