// Frames from a ring into which the host writes MP4 films.
#include <algorithm>
#include <cctype>

#include "platform/log.h"
#include "playback/demux/channel.h"

// Feeds windows of the channel's ring to the ISO demultiplexer and hands on each sample it returns
// by kind: video, audio or private data. Mp4Unpack is the entry; its lambda runs once for each
// window and tells readWindows through `left` and its result what was used and whether to read on.
// When a film ends, the demultiplexer instance is replaced before the next film's bytes are read,
// so films can follow each other in one ring.
LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

/** The next film in the ring has a header of its own. */
i32 Mp4DemReCreate(DEM_CHN &chn)
{
    // A failed destroy is only logged, since the film behind can still be read if a new instance
    // is created. Only a failed create is returned.
    if (const u32 status = ISODemux_Destroy(chn.mp4.handle))
        LOG_ERROR("ISODemux_Destroy failed, ret=%x", status);
    if (const u32 status = ISODemux_Create(&chn.mp4.param, &chn.mp4.handle)) {
        LOG_ERROR("re re-ISODemux_Create failed. ret=%x", status);
        return Dem_GetErrCode(DEM_MP4, status);
    }
    LOG_INFO("mp4  re-ISODemux_Create success!");
    return 0;
}

/** A sample is a whole frame. */
void Mp4DemVideoFrame(DEM_CHN &chn, const DEM_PIECE &piece)
{
    dropFrame(chn);
    beginPiece(chn, piece);
    u32 codeLength = 0;
    i32 at = DemSearchStartCode(piece.data, &codeLength);
    if (at < 0) {
        LOG_ERROR(" H264 nal header err! data: %u bytes", u32(piece.data.size()));
        return;
    }
    // Bytes before the first start code are skipped. With 4-byte codes at 0 and 10 of a 20-byte
    // sample, the first search in `rest` gives 6, a unit of 6 bytes is added, and the last 6 bytes
    // follow as the second unit.
    std::span<const u8> rest = piece.data.subspan(static_cast<u32>(at) + codeLength);
    while (at >= 0) {
        at = DemSearchStartCode(rest, &codeLength);
        addUnit(chn, at < 0 ? rest : rest.first(static_cast<u32>(at)));
        if (at >= 0)
            rest = rest.subspan(static_cast<u32>(at) + codeLength);
    }
    if (chn.isSpsRefused)
        chn.hdrReady = 0; // the film before had other ones
    endPiece(chn, false); // films may have them once, at their start
    if (!chn.isfrmOut)
        LOG_WARN("Mp4DemVideoFrame a frame lost ");
}

void takeOutput(DEM_CHN &chn, const ISODEMUX_OUTPUT &output)
{
    // Counted before the encryption check, so a film whose first sample is dropped still counts.
    chn.film += output.isFirst;
    if (output.encrypt) {
        LOG_WARN("Mp4 decrypt not support!!");
        return;
    }
    // The span points at the demultiplexer's output without a copy. Samples come complete, so all
    // start and end marks are set.
    const DEM_PIECE piece = {.data = {output.data, output.dataLen},
                             .type = output.output_type,
                             .timeStamp = output.time_stamp,
                             .timeMs = output.decodeTime,
                             .isUnitStart = true,
                             .isUnitEnd = true,
                             .isFrameEnd = true,
                             .isEncrypted = false,
                             .isHidden = output.isHidden != 0};
    u32 code = 0;
    if (DemAudEncTypeCheck(piece.type, code))
        takeAudio(chn, piece);
    else if (DemVideoEncTypeCheck(piece.type, code))
        Mp4DemVideoFrame(chn, piece);
    else if (DemPrivateTypeCheck(piece.type, code))
        takePrivate(chn, piece);
    else if (piece.type != ISO_TEXT) // names of chapters
        LOG_ERROR("ISODemux_Process output_type unknow,p_output->output_type=%d", piece.type);
}

/** The name of a film's first box, which can be any, has letters; other containers don't. */
void checkBeginning(DEM_CHN &chn)
{
    constexpr u32 boxHeader = 8;
    // With fewer than 8 bytes isBegun stays 0, and the next call tries again.
    if (chn.isBegun || chn.unreadLen < boxHeader)
        return;
    chn.isBegun = 1;
    // A box begins with 4 bytes of size, then 4 of name: 00 00 00 18 "ftyp" passes. A failure only
    // warns, and reading goes on.
    const std::span<const u8> name = ringWindow(chn, boxHeader, true).subspan(4);
    if (!std::ranges::all_of(name, [](u8 letter) { return isalpha(letter); }))
        LOG_WARN("the stream is no mp4 film, it can't be played");
}

} // namespace

i32 Mp4Unpack(DEM_CHN &chn)
{
    checkBeginning(chn);
    return readWindows(chn, DEM_WINDOW_MAX, [&chn](std::span<u8> window, u32 &left) -> i32 {
        ISODEMUX_PROCESS_PARAM &call = chn.mp4.call;
        // Cleared so that no output of the call before can be taken for a new one.
        call = {};
        call.data = window.data();
        call.length = static_cast<u32>(window.size());
        const u32 status = ISODemux_Process(&call, chn.mp4.handle);
        // Set before the status is looked at, so that every way out reports what remains.
        left = call.remaining;
        if (status == ISODEMUX_FRAG_END || status == ISODEMUX_ERR_UNSUPPORT)
            return readLater;
        if (status == ISODEMUX_END) {
            LOG_INFO("mp4 file demux finish!");
            const i32 failure = Mp4DemReCreate(chn);
            return failure != 0 ? failure : i32{readLater};
        }
        if (status != ISODEMUX_OK)
            return Dem_GetErrCode(DEM_MP4, status);
        if (call.output && call.output->dataLen != 0)
            takeOutput(chn, *call.output);
        return readOn; // a fragment has been taken as a whole
    });
}

} // namespace dsp
