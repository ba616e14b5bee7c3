// The library reads the ring as it plays: the host only keeps it filled.
#include "playback.h"

#include <cstdio>

#include "boards.h"
#include "display.h"
#include "dsp/decode.h"

namespace {

constexpr u32 ringLength = 2 * 1024 * 1024;

bool isPlaying;

} // namespace

void askForPlayback(DSP_INIT_PARA &para)
{
    if (para.decChnCnt > 0)
        para.decShareBuf[0].bufLen = ringLength;
}

void startPlayback(const DSP_INIT_PARA &para)
{
    if (!showsStreams(para) || !showPlayback(para)) {
        fprintf(stderr, "no stream is played back\n");
        return;
    }
    u32 noSound = DEC_STREAM_NO_SOUND; // the microphone would hear itself
    SendCmdToDsp(HOST_CMD_DEC_STREAM_TYPE, 0, 0, &noSound);
    VDEC_DEC_PRM live = {VDEC_DEC_MODE_REAL_TIME, STREAM_PACK_RTP};
    isPlaying = SendCmdToDsp(HOST_CMD_DEC_START, 0, 0, &live) == 0;
    if (!isPlaying)
        fprintf(stderr, "no stream is played back\n");
}

void stopPlayback()
{
    if (isPlaying)
        SendCmdToDsp(HOST_CMD_DEC_STOP, 0, 0, nullptr);
    isPlaying = false;
}

void playBack(std::span<const u8> packets)
{
    if (isPlaying && !packets.empty())
        SystemPrm_writeDecSharedPool(0, packets.data(), u32(packets.size()));
}
