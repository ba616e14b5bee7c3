// Frames of video from their pieces, whichever library gives them, and the codes of codecs.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "pack/cipher_drv.h"
#include "pack/packer.h"
#include "picture/jpeg_segments.h"
#include "platform/log.h"
#include "playback/convert/video_headers.h"
#include "playback/demux/channel.h"

LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

// Goes before each unit in addUnit, and dataLen then counts it as well.
constexpr u8 startCode[] = {0, 0, 0, 1};
constexpr u32 largestSps = 1024;

struct Code {
    u32 type;
    u32 code;
};

// Several types share one code; the first row that matches counts.
constexpr Code videoCodes[] = {
    {PACK_STREAM_H264, PACK_STREAM_H264}, {0xB0, PACK_STREAM_H264},
    {RTP_VIDEO_H264, PACK_STREAM_H264},   {PACK_STREAM_H265, PACK_STREAM_H265},
    {RTP_VIDEO_H265, PACK_STREAM_H265},   {PACK_STREAM_MJPEG, PACK_STREAM_MJPEG},
    {RTP_VIDEO_JPEG, PACK_STREAM_MJPEG},  {PACK_STREAM_MPEG4, PACK_STREAM_MPEG4},
    {RTP_VIDEO_MPG4, PACK_STREAM_MPEG4},  {PACK_STREAM_MPEG2, PACK_STREAM_MPEG2},
    {RTP_VIDEO_MPG2, PACK_STREAM_MPEG2},  {RTP_VIDEO_SVAC, PACK_STREAM_H264_PRIVATE},
};

constexpr Code audioCodes[] = {
    {PACK_STREAM_G711U, 0x7110},
    {RTP_AUDIO_G711U, 0x7110},
    {ISO_AUDIO_G711U, 0x7110},
    {PACK_STREAM_G711A, 0x7111},
    {RTP_AUDIO_G711A, 0x7111},
    {ISO_AUDIO_G711A, 0x7111},
    {PACK_STREAM_G722, 0x7221},
    {RTP_AUDIO_G722, 0x7221},
    {0x93, 0x7231},
    {PACK_STREAM_G726, 0x7262},
    {RTP_AUDIO_G726, 0x7262},
    {PACK_STREAM_AAC, 0x2001},
    {RTP_AUDIO_AAC, 0x2001},
    {PACK_STREAM_MPEG1_AUDIO, 0x2000},
    {PACK_STREAM_MPEG2_AUDIO, 0x2000},
    {RTP_AUDIO_MPEG, 0x2000},
    {RTP_AUDIO_DVI4, 0x1001},
    {0x99, 0x1002},
    {RTP_AUDIO_PCM, 0x7000},
};

// An unknown type sets the code to 0, which beginPiece and takeAudio store without looking at the
// answer.
bool find(std::span<const Code> codes, u32 type, u32 &code)
{
    const auto row = std::ranges::find(codes, type, &Code::type);
    const bool isKnown = row != codes.end();
    code = isKnown ? row->code : 0;
    return isKnown;
}

/** A unit that is no part of the frame. */
i32 leaveOut(DEM_CHN &chn, const char *kind)
{
    // The 0 returned below is no error, but with this flag at 0 addUnit neither keeps the unit nor
    // opens it, so continueUnit drops its later pieces too.
    chn.frame.copyFlag = 0;
    LOG_INFO("loaddata is %s", kind);
    return 0;
}

// DEM_NAL_SLICE tells beginPiece that a picture is under way and endPiece that there is one to
// hand out.
i32 takeSlice(DEM_FRM_INFO &frame, bool isKey)
{
    frame.copyFlag = 1;
    frame.frameType = isKey ? DEM_FRAME_KEY : DEM_FRAME_OTHER;
    frame.nalFlags |= DEM_NAL_SLICE;
    frame.streamMode |= DEM_STREAM_VIDEO;
    return 0;
}

// Notes a parameter set. The length stored for it includes the start code, as dataLen does.
i32 takeSet(DEM_FRM_INFO &frame, u32 flag, u32 &length)
{
    frame.nalFlags |= flag;
    length = frame.dataLen;
    frame.copyFlag = 1;
    frame.frameType = DEM_FRAME_KEY;
    return 0;
}

/** A frame begins with this unit, whatever came before it. */
void restartFrame(DEM_CHN &chn)
{
    chn.outDataLen = 0;
    chn.hdrReady = 1;
    chn.frame.nalFlags = 0;
}

// Stores the picture size, or refuses an SPS with a zero side. A refusal clears the flags, so the
// PPS that follows is refused too; isSpsRefused keeps that and further refusals in a row out of
// the log.
i32 takeSize(DEM_CHN &chn, u32 width, u32 height)
{
    DEM_FRM_INFO &frame = chn.frame;
    const bool isRefused = width == 0 || height == 0;
    const bool wasRefused = std::exchange(chn.isSpsRefused, isRefused);
    if (!isRefused) {
        frame.width = width;
        frame.height = height;
        return 0;
    }
    const u8 *data = frame.dataAddr;
    if (!wasRefused) // a film has the same one before each key picture
        LOG_ERROR("sps err w %d h %d data:%x %x %x %x %x", width, height, data[0], data[1], data[2],
                  data[3], data[4]);
    frame.nalFlags = 0;
    return -1;
}

i32 takeH264Sps(DEM_CHN &chn)
{
    DEM_FRM_INFO &frame = chn.frame;
    // An enciphered SPS is the test of the key, which is doubtful until the checks below have
    // passed. Meanwhile takeAudio drops enciphered sound.
    chn.keyState = frame.encrypted ? DEM_KEY_DOUBTFUL : DEM_KEY_UNKNOWN;
    // Zeroed, so that takeSize refuses the SPS when the reader fills in no size.
    SEEK_VIDEO_INFO info = {};
    if (seekVideoInfoAvc(frame.dataAddr, frame.dataLen, &info) != 1 && !chn.isSpsRefused)
        LOG_ERROR("seekVideoInfoAvc error, width=%d, height=%d, spslen=%d!", frame.width,
                  frame.height, frame.spsLen);
    if (takeSize(chn, info.width, info.height) != 0)
        return -1;
    // Keeps the bit that must be 0 and the five bits of the type, and ignores the two between:
    // 0x67 gives 7 and passes, 0xE7 gives 0x87 and fails.
    constexpr u8 typeAndZero = 0x9F;
    if (frame.encrypted && (frame.dataAddr[frame.startCodeLen] & typeAndZero) == 7)
        chn.keyState = DEM_KEY_RIGHT;
    // Only an accepted SPS discards what was collected. The flags are cleared here, so this has to
    // come before takeSet sets DEM_NAL_SPS.
    restartFrame(chn);
    return takeSet(frame, DEM_NAL_SPS, frame.spsLen);
}

i32 takeH265Sps(DEM_CHN &chn)
{
    DEM_FRM_INFO &frame = chn.frame;
    std::array<u8, largestSps> sps = {}; // the reader changes it
    // The unit without its start code, cut to the size of the local copy.
    const u32 length = std::min(frame.dataLen - frame.startCodeLen, largestSps);
    memcpy(sps.data(), frame.dataAddr + frame.startCodeLen, length);
    u32 width = 0;
    u32 height = 0;
    if (OPENHEVC_GetPicSizeFromSPS(sps.data(), static_cast<i32>(length), &width, &height) != 0) {
        LOG_ERROR("HEVCDEC_InterpretSPS fail!");
        return -1;
    }
    if (takeSize(chn, width, height) != 0)
        return -1;
    // No restartFrame here: the VPS has already begun the frame, and a restart would throw it
    // away.
    return takeSet(frame, DEM_NAL_SPS, frame.spsLen);
}

// DemH264Frame and DemH265Frame decipher parameter sets only, before reading their contents; a
// slice goes into the frame as it came.
i32 decipherSet(DEM_CHN &chn)
{
    if (DemDecryptData(chn, DEM_BUF_VIDEO) == 0)
        return 0;
    LOG_ERROR("DemDecryptData error!");
    return -1;
}

} // namespace

bool DemVideoEncTypeCheck(u32 type, u32 &code)
{
    return find(videoCodes, type, code);
}

bool DemAudEncTypeCheck(u32 type, u32 &code)
{
    return find(audioCodes, type, code);
}

// Four types fold into the common private code, and those in the ranges stay as they are: 0x103
// remains 0x103. For other types `code` keeps its old value, unlike in find.
bool DemPrivateTypeCheck(u32 type, u32 &code)
{
    constexpr struct {
        u32 first;
        u32 last;
    } kinds[] = {{1, 9},         {11, 17},       {0x101, 0x105},  {0x200, 0x200},
                 {0x801, 0x801}, {0x804, 0x804}, {0x1005, 0x1007}};
    if (type == PACK_STREAM_PRIVATE || type == 0xBF || type == ISO_PRIVT || type == RTP_PRIVATE) {
        code = PACK_STREAM_PRIVATE;
        return true;
    }
    for (const auto &[first, last] : kinds) {
        if (type >= first && type <= last) {
            code = type;
            return true;
        }
    }
    return false;
}

// Codes not named here, the 0 of an unknown type included, get 8000.
u32 Demux_audioSampleRateByCodec(u32 code)
{
    return code == 0x1011 || code == 0x2001 || code == 0x7221 ? 16000 : 8000;
}

// Points dataAddr at the free end of the output buffer, so that addUnit can build a unit where it
// is to stay.
i32 DemGetVideoDataBuf(DEM_CHN &chn)
{
    if (chn.outDataLen >= chn.frmOutBufLen) {
        LOG_ERROR("outDataLen over!chan:%d outDataLen: %d", chn.chnNum, chn.outDataLen);
        return -1;
    }
    chn.frame.dataAddr = chn.frmOutBuf + chn.outDataLen;
    chn.frame.spareLen = chn.frmOutBufLen - chn.outDataLen;
    return 0;
}

// Appends to the frame, all or nothing.
i32 DemCopyVideoData(DEM_CHN &chn, const u8 *data, u32 length)
{
    if (length > chn.frmOutBufLen) {
        LOG_ERROR("frameLen error!chan:%d frameLen: %d", chn.chnNum, length);
        return -1;
    }
    const u32 spare = chn.frmOutBufLen - chn.outDataLen;
    if (length > spare) {
        LOG_ERROR("CopyDemuxDataToBuf,DecBuf overflow!chan:%d frameLen=%d spareLen:%d", chn.chnNum,
                  length, spare);
        return -1;
    }
    // A unit from addUnit is mostly in place already, and only its length is added. After
    // restartFrame the end is back at the start of the buffer and the unit moves down; the ranges
    // may overlap, hence memmove.
    if (u8 *end = chn.frmOutBuf + chn.outDataLen; data != end)
        memmove(end, data, length);
    chn.outDataLen += length;
    return 0;
}

// Works on the current unit or the collected audio and replaces its length by the clear one. Data
// that is not enciphered passes with 0; on failure the length stays as it was.
i32 DemDecryptData(DEM_CHN &chn, u32 kind)
{
    const bool isAudio = kind == DEM_BUF_AUDIO;
    DEM_FRM_INFO &frame = chn.frame;
    if (!(isAudio ? chn.audioEncrypted : frame.encrypted))
        return 0;
    u32 &length = isAudio ? chn.audDataLen : frame.dataLen;
    CIPHER_STREAM_SLOT slot = {};
    slot.kind = kind;
    slot.data = isAudio ? chn.audOutBuf : frame.dataAddr;
    slot.dataLen = length;
    u32 clearLength = 0;
    if (Cipher_drvDecryptData(chn.chnNum, &slot, &clearLength) != 0) {
        LOG_ERROR("Cipher_drvDecryptData  error!");
        return -1;
    }
    length = clearLength;
    return 0;
}

// Decides about the unit at dataAddr: 0 with copyFlag 1 keeps it, 0 with copyFlag 0 leaves it out,
// -1 refuses it. A PPS needs an SPS before it in the same frame.
i32 DemH264Frame(DEM_CHN &chn)
{
    DEM_FRM_INFO &frame = chn.frame;
    frame.vpsLen = 0;
    if (frame.encrypted && chn.keyState == DEM_KEY_UNKNOWN)
        chn.keyState = DEM_KEY_DOUBTFUL;
    // The header of an enciphered unit cannot be read yet, so nalType tells the type. Otherwise it
    // is in the low five bits: 0x65 & 31 is 5, a key slice.
    const u32 type = frame.encrypted ? frame.nalType : frame.dataAddr[frame.startCodeLen] & 31;
    switch (type) {
    case 1 ... 5: // some encoders have no key slice but the first, and bring sets again instead
        return takeSlice(frame, type == 5 || (frame.nalFlags & DEM_NAL_SPS));
    case 6:
        return leaveOut(chn, "sei unit!");
    case 7:
        return decipherSet(chn) == 0 ? takeH264Sps(chn) : -1;
    case 8:
        if (!(frame.nalFlags & DEM_NAL_SPS)) {
            if (!chn.isSpsRefused)
                LOG_WARN("sps demux err!!");
            return -1;
        }
        if (frame.nalFlags & DEM_NAL_PPS) {
            frame.copyFlag = 0;
            LOG_WARN("pps is already exist");
            return 0;
        }
        return decipherSet(chn) == 0 ? takeSet(frame, DEM_NAL_PPS, frame.ppsLen) : -1;
    case 9:
        return leaveOut(chn, "aud unit!");
    case 10:
        return leaveOut(chn, "end seq rbsp");
    case 11:
        return leaveOut(chn, "end stream rbsp");
    case 12:
        return leaveOut(chn, "fill data rbsp");
    default:
        return leaveOut(chn, "invalid data");
    }
}

// Answers as DemH264Frame does, but here the VPS begins the frame, and SPS and PPS must follow in
// that order.
i32 DemH265Frame(DEM_CHN &chn)
{
    constexpr u32 sets = DEM_NAL_VPS | DEM_NAL_SPS | DEM_NAL_PPS;
    DEM_FRM_INFO &frame = chn.frame;
    const u8 *data = frame.dataAddr;
    // Six bits above the lowest one: 0x40 gives 32, a VPS, and 0x42 gives 33, an SPS.
    switch (const u32 type = data[frame.startCodeLen] >> 1 & 63) {
    case 0 ... 9:
    case 16 ... 21:
        // Key or not depends on the sets seen in this frame, not on the slice's own type.
        return takeSlice(frame, frame.nalFlags & sets);
    case 32:
        if (decipherSet(chn) != 0)
            return -1;
        restartFrame(chn);
        return takeSet(frame, DEM_NAL_VPS, frame.vpsLen);
    case 33:
    case 34: {
        const bool isSps = type == 33;
        const u32 needed = isSps ? u32{DEM_NAL_VPS} : DEM_NAL_VPS | DEM_NAL_SPS;
        if ((frame.nalFlags & needed) != needed) {
            LOG_WARN("%s demux err!!", isSps ? "vps" : "vps|sps");
            return -1;
        }
        if (frame.nalFlags & (isSps ? DEM_NAL_SPS : DEM_NAL_PPS)) {
            frame.copyFlag = 0;
            LOG_WARN("%s is already exist", isSps ? "sps" : "pps");
            return 0;
        }
        if (decipherSet(chn) != 0)
            return -1;
        return isSps ? takeH265Sps(chn) : takeSet(frame, DEM_NAL_PPS, frame.ppsLen);
    }
    case 39:
    case 40:
        return leaveOut(chn, "sei unit!");
    }
    frame.copyFlag = 0;
    LOG_ERROR("H265 nal header err!data: %x %x %x %x %x %x", data[0], data[1], data[2], data[3],
              data[4], data[5]);
    return -1;
}

// Forgets the collected data and sets; the picture size and hdrReady remain.
void dropFrame(DEM_CHN &chn)
{
    chn.outDataLen = 0;
    chn.frame.nalFlags = 0;
    chn.frame.isUnitOpen = 0;
    chn.frame.vpsLen = chn.frame.spsLen = chn.frame.ppsLen = 0;
}

void beginPiece(DEM_CHN &chn, const DEM_PIECE &piece)
{
    DEM_FRM_INFO &frame = chn.frame;
    // A slice still noted when the time changes belongs to a frame whose end never came. Sets
    // without a slice are kept, so they may have another time than their picture.
    if (frame.timestap != piece.timeStamp && (frame.nalFlags & DEM_NAL_SLICE))
        dropFrame(chn);
    frame.timestap = piece.timeStamp;
    frame.timeMs = piece.timeMs;
    frame.isHidden = piece.isHidden;
    frame.unitStart = piece.isUnitStart;
    frame.unitEnd = piece.isUnitEnd;
    frame.frameEnd = piece.isFrameEnd;
    frame.encrypted = piece.isEncrypted;
    DemVideoEncTypeCheck(piece.type, frame.encType);
}

void addUnit(DEM_CHN &chn, std::span<const u8> unit)
{
    DEM_FRM_INFO &frame = chn.frame;
    // Stays closed until the unit has been accepted, so that continueUnit ignores the later pieces
    // of a refused one.
    frame.isUnitOpen = 0;
    if (unit.size() < 2 || DemGetVideoDataBuf(chn) != 0)
        return;
    if (unit.size() + sizeof(startCode) > frame.spareLen) {
        LOG_ERROR(" rtp loaddata length %d is out of frmOutBufLen ", u32(unit.size()));
        return;
    }
    memcpy(frame.dataAddr, startCode, sizeof(startCode));
    memcpy(frame.dataAddr + sizeof(startCode), unit.data(), unit.size());
    frame.startCodeLen = sizeof(startCode);
    frame.dataLen = static_cast<u32>(sizeof(startCode) + unit.size());

    frame.copyFlag = 0;
    // Any encType but H.265 goes the H.264 way. Both may change dataLen by deciphering, so the
    // copy below must read it afterwards.
    const i32 status = frame.encType == PACK_STREAM_H265 ? DemH265Frame(chn) : DemH264Frame(chn);
    if (status == 0 && frame.copyFlag && DemCopyVideoData(chn, frame.dataAddr, frame.dataLen) == 0)
        frame.isUnitOpen = !frame.unitEnd;
}

void continueUnit(DEM_CHN &chn, std::span<const u8> data)
{
    DEM_FRM_INFO &frame = chn.frame;
    if (!frame.isUnitOpen)
        return;
    // After an overflow the rest of the unit is dropped, while what was copied before stays.
    if (DemCopyVideoData(chn, data.data(), static_cast<u32>(data.size())) != 0 || frame.unitEnd)
        frame.isUnitOpen = 0;
}

// Hands the frame out once it has a slice and the piece ends it; sets alone wait for their
// picture. With needsSets a key frame lacking SPS or PPS is dropped, as is any frame while
// videoEnable is 0.
void endPiece(DEM_CHN &chn, bool needsSets)
{
    DEM_FRM_INFO &frame = chn.frame;
    if (!(frame.nalFlags & DEM_NAL_SLICE) || !frame.frameEnd)
        return;
    const bool hasSets = (frame.nalFlags & DEM_NAL_SPS) && (frame.nalFlags & DEM_NAL_PPS);
    // Cleared so that beginPiece does not take a delivered frame for an unfinished one and drop
    // it. hasSets has to be worked out before this.
    frame.nalFlags = 0;
    frame.isUnitOpen = 0;
    if ((needsSets && frame.frameType == DEM_FRAME_KEY && !hasSets) || !chn.videoEnable) {
        dropFrame(chn);
        return;
    }
    chn.bufType = DEM_BUF_VIDEO;
    chn.isfrmOut = 1;
}

void addJpeg(DEM_CHN &chn, const DEM_PIECE &piece)
{
    DEM_FRM_INFO &frame = chn.frame;
    const bool isStart = isJpeg(piece.data);
    if (isStart)
        dropFrame(chn);
    else if (chn.outDataLen == 0)
        return; // its start was lost
    frame.frameType = DEM_FRAME_MJPEG;
    frame.streamMode |= DEM_STREAM_VIDEO;
    // Lets beginPiece drop an unfinished picture when the time changes, and endPiece hand out a
    // finished one.
    frame.nalFlags = DEM_NAL_SLICE;
    if (DemCopyVideoData(chn, piece.data.data(), static_cast<u32>(piece.data.size())) != 0) {
        dropFrame(chn);
        return;
    }
    if (!piece.isFrameEnd)
        return;
    u16 size[2] = {};
    // When the size cannot be read, the former one stays and the picture still goes on to
    // endPiece.
    if (JPEGDEC_Get_Image_Size(chn.frmOutBuf, chn.outDataLen, size) == 0) {
        frame.width = size[0];
        frame.height = size[1];
    }
    chn.hdrReady = 1;
    endPiece(chn);
}

// Collects an audio frame, putting `header` before the data of the piece. Type, time and
// encryption are those of the first piece.
void takeAudio(DEM_CHN &chn, const DEM_PIECE &piece, std::span<const u8> header)
{
    if (piece.isEncrypted && chn.keyState == DEM_KEY_DOUBTFUL)
        return; // with a wrong key it is loud noise
    if (piece.isUnitStart)
        chn.audDataLen = 0;
    // Discards what was collected so far as well, not just this piece.
    if (header.size() + piece.data.size() > chn.audOutBufLen - chn.audDataLen) {
        LOG_ERROR("PsDemAudioFrame out data len is over bufLen!");
        chn.audDataLen = 0;
        return;
    }
    if (chn.audDataLen == 0) {
        DemAudEncTypeCheck(piece.type, chn.audioType);
        chn.audioTimeMs = piece.timeMs;
        chn.audioTimeGuessed = piece.isTimeGuessed;
        chn.audioEncrypted = piece.isEncrypted;
    }
    chn.frame.streamMode |= DEM_STREAM_AUDIO;
    u8 *end = std::ranges::copy(header, chn.audOutBuf + chn.audDataLen).out;
    std::ranges::copy(piece.data, end);
    chn.audDataLen += static_cast<u32>(header.size() + piece.data.size());
    if (piece.isFrameEnd && chn.audioEnable) {
        chn.bufType = DEM_BUF_AUDIO;
        chn.isfrmOut = 1;
    }
}

void takePrivate(DEM_CHN &chn, const DEM_PIECE &piece)
{
    DemPrivateTypeCheck(piece.type, chn.privateType);
    // A piece that does not fit is left out, yet the end of the record is still signalled.
    if (piece.data.size() <= chn.prvtOutBufLen - chn.prvtDataLen) {
        memcpy(chn.prvtOutBuf + chn.prvtDataLen, piece.data.data(), piece.data.size());
        chn.prvtDataLen += static_cast<u32>(piece.data.size());
    }
    if (piece.isFrameEnd) {
        chn.bufType = DEM_BUF_PRIVATE;
        chn.isfrmOut = 1;
    }
}

} // namespace dsp
