// A stream from the ring in another container.
#include "platform/log.h"
#include "playback/demux/channel.h"

// Moves data from a channel's ring through a container converter: RTP packets become PS, PS data
// becomes RTP. The RTP path finds, filters and converts one packet after another until one yields
// output or an error. The PS path lends ring windows to a callback, which tells how much it left
// unread. Both end in handOut(), which sets the length, buffer type and output flag in the
// channel.
LOG_SOURCE("DSP", "demux");

namespace dsp {
namespace {

constexpr u32 smallestPacket = 12;
constexpr u32 largestPacket = 30720;
constexpr u32 programWindow = 128 << 10; // holds the largest PES packet
static_assert(programWindow < DEM_JOIN_SIZE);

void handOut(DEM_CHN &chn, u32 length)
{
    // No output is no error: isfrmOut stays as it was, and RtpToPsTransPack() goes on to the next
    // packet.
    if (length == 0)
        return;
    if (length > chn.frmOutBufLen) {
        LOG_ERROR("PsToRtpPackFrame failed, data len err!, outlen =%d, frmOutBufLen=%d", length,
                  chn.frmOutBufLen);
        return;
    }
    chn.outDataLen = length;
    chn.bufType = DEM_BUF_REPACKED;
    chn.isfrmOut = 1;
}

/** The packet at the read index; a copy when it crosses the ring's end. */
std::span<const u8> packetAt(DEM_CHN &chn, u32 length)
{
    // With 10 bytes up to the ring's end, a packet of 20 is joined and one of 10 is read in place.
    // largestPacket is below DEM_JOIN_SIZE, so the copy is whole.
    const bool crossesEnd = length > chn.orgBufLen - chn.readIdx;
    return ringWindow(chn, length, crossesEnd);
}

} // namespace

i32 RtpToPsTransPack(DEM_CHN &chn)
{
    for (u32 pieces = 0; pieces < DEM_PIECE_MAX; pieces++) {
        const i32 found = DemSearchPackStart(chn);
        if (found < 0)
            return DEM_ERR_NEED_DATA;
        const u32 length = static_cast<u32>(found);
        if (length < smallestPacket || length > largestPacket) {
            LOG_WARN("RtpToPsTransPack packet len = %d, too %s and lost this frame!!", length,
                     length < smallestPacket ? "small" : "larget");
            consume(chn, length);
            continue;
        }
        if (isRepeated(chn, length)) {
            consume(chn, length);
            continue;
        }
        RTPTOPS_PROC_PARAM &call = chn.rtpToPs.call;
        call = {.input = packetAt(chn, length).data(),
                .length = length,
                .output = chn.frmOutBuf,
                .outputSize = chn.frmOutBufLen,
                .outputLen = 0,
                .time = {}};
        const u32 status = RTPTOPS_Process(chn.rtpToPs.handle, &call);
        // The input may lie in the ring itself, so it is consumed after the conversion, yet before
        // the status check, so that a refused packet isn't offered again.
        consume(chn, length);
        if (status != RTPTOPS_OK)
            return Dem_GetErrCode(DEM_RTP_TO_PS, status);
        handOut(chn, call.outputLen);
        if (chn.isfrmOut)
            return 0;
    }
    return DEM_ERR_NEED_DATA;
}

i32 PsToRtpTransPack(DEM_CHN &chn)
{
    return readWindows(chn, programWindow, [&chn](std::span<u8> window, u32 &left) -> i32 {
        PSTORTP_PROC_PARAM &call = chn.psToRtp.call;
        call = {.input = window.data(),
                .length = static_cast<u32>(window.size()),
                .left = static_cast<u32>(window.size()),
                .output = nullptr,
                .packetCount = 0,
                .outputLen = 0,
                .reserved = 0};
        const u32 status = PSTORTP_Process(&call, chn.psToRtp.handle);
        // Set before the status check, so that a failed call reports its unread bytes too.
        left = call.left;
        if (status != PSTORTP_OK)
            return Dem_GetErrCode(DEM_PS_TO_RTP, status);
        if (call.output && call.packetCount != 0)
            handOut(chn, call.outputLen);
        return 0;
    });
}

} // namespace dsp
