// Frames from a ring with the device's own program streams.
#include <cstring>
#include <utility>

#include "pack/packer.h"
#include "pack/start_code.h"
#include "platform/log.h"
#include "playback/demux/channel.h"

// Reads program streams from the ring through the MPEG-2 demultiplexer and turns its pieces into
// frames. PsUnpack is the entry: for each window it takes at most one piece, which takeOutput
// sorts into video, audio or private data. Pieces are used only once the stream's descriptors have
// been seen, because the marks for the start and end of units come with them. A video unit may
// span several pieces, so the channel keeps it open between calls.
LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 h264Private = 0xB0;

/** The type of an enciphered unit, which stays as it is until its frame is handed out. */
bool DemCheckEncryptNalu(DEM_CHN &chn, std::span<const u8> unit, const DSC_VIDEO_INFO &info)
{
    DEM_FRM_INFO &frame = chn.frame;
    // The 4 is for the start code put in front. The spare length is read only after
    // DemGetVideoDataBuf has succeeded.
    if (DemGetVideoDataBuf(chn) != 0 || unit.size() + 4 > frame.spareLen)
        return false;
    constexpr u8 startCode[] = {0, 0, 0, 1};
    // The unit is deciphered in this copy just to read its type; the bytes in the ring stay
    // enciphered, and PsDemVideoFrame gives those to addUnit.
    memcpy(frame.dataAddr, startCode, sizeof(startCode));
    memcpy(frame.dataAddr + sizeof(startCode), unit.data(), unit.size());
    frame.dataLen = static_cast<u32>(sizeof(startCode) + unit.size());
    if (DemDecryptData(chn, DEM_BUF_VIDEO) != 0) {
        LOG_ERROR("DemDecryptData error!");
        return false;
    }
    // The low five bits of the H.264 unit header are its type: 0x67 gives 7, a sequence parameter
    // set, and 0x65 gives 5, an IDR slice.
    const u32 type = frame.nalType = frame.dataAddr[sizeof(startCode)] & 31;
    const bool isKeyUnit = type == 5 || type == 7 || type == 8;
    // A type that contradicts the announced frame kind is only logged, and the unit is still
    // accepted.
    if ((info.frameKind == DSC_FRAME_KEY && type == 1) ||
        (info.frameKind == DSC_FRAME_OTHER && isKeyUnit))
        LOG_WARN("DemDecryptData nalu type err, %x!", type);
    return true;
}

/** Once for each stream; one that is read from its middle may bring them later. */
void tellForeign(DEM_CHN &chn)
{
    // PsDemVideoFrame shares this flag for its unknown picture types, so whichever fault comes
    // first silences the other.
    if (!std::exchange(chn.isFaultTold, 1))
        LOG_WARN("program stream can't be played without a map with the device's descriptors");
}

/** Whether a packet of pictures begins here. */
bool beginsVideo(std::span<const u8> data)
{
    return data.size() > 3 && startCodeLength(data) == 3 && mpeg2_is_video_stream(data[3]);
}

void PsDemVideoFrame(DEM_CHN &chn, const MPEG2DEMUX_OUTPUT &output, const DEM_PIECE &piece)
{
    beginPiece(chn, piece);
    switch (output.output_type) {
    case PACK_STREAM_MJPEG:
        addJpeg(chn, piece);
        return;
    case PACK_STREAM_H264:
    case PACK_STREAM_H265:
    case h264Private:
        break;
    default:
        if (!std::exchange(chn.isFaultTold, 1))
            LOG_WARN("program stream has pictures of type %#x, which can't be played",
                     output.output_type);
        return;
    }

    // A later piece of a unit has no start code; searching for one would lose its data.
    if (!piece.isUnitStart) {
        continueUnit(chn, piece.data);
        endPiece(chn);
        return;
    }
    u32 codeLength = 0;
    const i32 at = DemSearchStartCode(piece.data, &codeLength);
    if (at < 0) {
        LOG_INFO("DemSearchStartCode err ");
        return;
    }
    // The piece holds one unit, so everything behind the first start code belongs to it.
    const std::span<const u8> unit = piece.data.subspan(static_cast<u32>(at) + codeLength);
    // DemCheckEncryptNalu reads the one-byte H.264 header, which H.265 does not have.
    if (piece.isEncrypted && output.output_type == PACK_STREAM_H265) {
        LOG_WARN("ps decrypt not support h265!!");
        return;
    }
    // ext_info can't be null here, since takeOutput returns early without it.
    if (piece.isEncrypted && !DemCheckEncryptNalu(chn, unit, output.ext_info->track.video)) {
        LOG_INFO("DemCheckEncryptNalu err ");
        return;
    }
    addUnit(chn, unit);
    endPiece(chn);
}

void takeOutput(DEM_CHN &chn, const MPEG2DEMUX_OUTPUT &output)
{
    const MPEG2_EXT_INFO *info = output.ext_info;
    u32 code = 0;
    const bool isAudio = DemAudEncTypeCheck(output.output_type, code);
    const bool isVideo = !isAudio && DemVideoEncTypeCheck(output.output_type, code);
    if (!isAudio && !isVideo && !DemPrivateTypeCheck(output.output_type, code)) {
        LOG_ERROR("MPEG2Demux_Process output_type unknow,p_output->output_type=%#x",
                  output.output_type);
        return;
    }
    if (!info) {
        tellForeign(chn);
        return;
    }
    DEM_PIECE piece = {.data = {output.output_buf, output.output_len},
                       .type = output.output_type,
                       .timeStamp = output.pts,
                       .timeMs = output.pts / 45,
                       .isUnitStart = info->unitStart != 0,
                       .isUnitEnd = info->unitEnd != 0,
                       .isFrameEnd = (isVideo ? info->frameEnd : info->unitEnd) != 0,
                       .isEncrypted = info->encrypt != 0};
    if (isVideo)
        PsDemVideoFrame(chn, output, piece);
    else if (isAudio)
        takeAudio(chn, piece);
    else
        takePrivate(chn, piece);
}

} // namespace

i32 PsUnpack(DEM_CHN &chn)
{
    return readWindows(chn, DEM_WINDOW_MAX, [&chn](std::span<u8> window, u32 &left) -> i32 {
        MPEG2DEMUX_PROC_PARAM &call = chn.ps.call;
        call.input = window.data();
        call.length = static_cast<u32>(window.size());
        const u32 status = MPEG2Demux_Process(&call, chn.ps.handle);
        // Set before the piece is handled, so the ring moves on even when the piece is dropped.
        left = call.left;
        // No piece is normal after a pack header or map. If bytes were used and the window began
        // with a video packet, its stream is probably not in the table, as happens without a map.
        if (call.p_output && call.p_output->output_len != 0)
            takeOutput(chn, *call.p_output);
        else if (!call.p_output && left < window.size() && beginsVideo(window))
            tellForeign(chn); // nobody has told what is in it
        // A skipped packet is no failure, since reading has already gone on behind it.
        return status <= MPEG2DEMUX_SKIPPED ? 0 : Dem_GetErrCode(DEM_PS, status);
    });
}

} // namespace dsp
