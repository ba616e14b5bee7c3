// Drains an encoder channel until it is deleted.
#include "encode/venc_thread.h"

#include <cstdio>

#include "encode/venc_drv.h"
#include "encode/venc_mp4.h"
#include "pack/video_codec.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/thread.h"

// Carries coded frames from the encoder hardware to the packers, one thread per channel. Each pass
// waits in Venc_drvSelect, takes a frame into chn.frame, hands it to the packers and gives it
// back. The frame lives in the channel itself, so every step between get and put reads the same
// one.
LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 pauseMs = 10;

/** Appends a frame to the channel's debug file. */
void saveFrame(const VENC_CHN &chn)
{
    const VENC_FRAME_INFO &frame = chn.frame;
    const dsp::VideoCodec *codec = dsp::findVideoCodec(chn.prm.videoType);
    if (!codec) {
        LOG_ERROR("videoType %d !!!", chn.prm.videoType);
        return;
    }
    // A frame has either a single unit or the codec's full key frame set; with any other count
    // nothing is written.
    if (frame.uiNaluNum != 1 && frame.uiNaluNum != codec->keyFrameUnits) {
        LOG_ERROR("videoType %d,uiNaluNum %d !!!", chn.prm.videoType, frame.uiNaluNum);
        return;
    }
    char path[64];
    snprintf(path, sizeof(path), "%sVenc_stream_chn_%d_%d.%s", dsp::dataFolder, chn.DevChan,
             chn.SubChan, codec->fileEnding);
    // Parameter sets go before the picture data that needs them. Units of length 0 are skipped, so
    // their addresses are not read.
    for (const VENC_UNIT &unit : {frame.vps, frame.sps, frame.pps, frame.data, frame.jpeg})
        if (unit.len)
            SAL_WriteFile(path, unit.addr, unit.len);
}

i32 Venc_drvGetFrame(VENC_CHN &chn)
{
    i32 result = Venc_halGetFrame(chn.slot, &chn.frame);
    if (result < 0)
        LOG_ERROR("GetFrame err,chan %d,VideoType %d !!!", chn.slot, chn.prm.videoType);
    return result;
}

i32 Venc_drvPutFrame(const VENC_CHN &chn)
{
    i32 result = Venc_halPutFrame(chn.slot);
    if (result != 0)
        LOG_ERROR("VencHal_putFrame Failed !!!");
    return result;
}

i32 Venc_drvFrameProcess(VENC_CHN &chn)
{
    // Without a frame there is nothing to give back, so both branches leave before the put.
    if (i32 result = Venc_drvGetFrame(chn)) {
        if (result == VENC_NO_FRAME_YET)
            return 0;
        LOG_ERROR("Venc_drvGetFrame err.");
        return -1;
    }
    if (chn.saveStream)
        saveFrame(chn);
    // A packing error is only logged, because the frame must still reach Venc_drvPutFrame.
    if (Venc_drvFramePack(&chn) != 0)
        LOG_ERROR("Venc_drvFramePack err !!!");
    if (chn.privType == VENC_PRIV_PACKETS && chn.privValue)
        dsp::packFaces(chn);
    if (Venc_drvPutFrame(chn) != 0) {
        LOG_ERROR("Venc_drvPutFrame fail");
        return -1;
    }
    return 0;
}

} // namespace

void *Venc_drvThrMain(void *arg)
{
    auto &chn = *static_cast<VENC_CHN *>(arg);
    LOG_WARN("Venc Dev %d Chan %d Start.", chn.DevChan, chn.SubChan);
    ENTER_THREAD("Venc_drvThrMain");
    // Failures inside a pass do not end the thread; only a nonzero result of the select does.
    while (Venc_drvSelect(&chn, pauseMs) == 0) {
        if (Venc_drvFrameProcess(chn) != 0)
            LOG_ERROR("Venc Dev %d Chan %d Frame Process err !!!", chn.DevChan, chn.SubChan);
        if (Venc_drvBackOut(&chn, 0) != 0)
            LOG_ERROR("Venc Dev %d Chan %d Frame Process err !!!", chn.DevChan, chn.SubChan);
    }
    dsp::closeVencChannel(chn);
    LOG_WARN("Venc Dev %d Chan %d exit.", chn.DevChan, chn.SubChan);
    return nullptr;
}
