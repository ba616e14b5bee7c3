// Drains an encoder channel until it is deleted.
#include "encode/venc_thread.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "encode/venc_drv.h"
#include "encode/venc_mp4.h"
#include "pack/vca_venc.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/thread.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 pauseMs = 10;

/** Appends a frame to the channel's debug file. */
void saveFrame(const VENC_CHN &chn)
{
    struct Codec {
        u32 videoType;
        const char *nameFormat;
        u32 keyUnits;
    };
    constexpr Codec codecs[] = {
        {VIDEO_ENC_TYPE_H264, "%sVenc_stream_chn_%d_%d.h264", 3},
        {VIDEO_ENC_TYPE_H265, "%sVenc_stream_chn_%d_%d.h265", 4},
        {VIDEO_ENC_TYPE_MJPEG, "%sVenc_stream_chn_%d_%d.mjpg", 1},
    };
    const VENC_FRAME_INFO &frame = chn.frame;
    const Codec *codec = std::ranges::find(codecs, chn.prm.videoType, &Codec::videoType);
    if (codec == std::end(codecs)) {
        LOG_ERROR("videoType %d !!!", chn.prm.videoType);
        return;
    }
    if (frame.uiNaluNum != 1 && frame.uiNaluNum != codec->keyUnits) {
        LOG_ERROR("videoType %d,uiNaluNum %d !!!", chn.prm.videoType, frame.uiNaluNum);
        return;
    }
    char path[64];
    snprintf(path, sizeof(path), codec->nameFormat, dsp::dataFolder, chn.DevChan, chn.SubChan);
    for (const VENC_UNIT &unit : {frame.vps, frame.sps, frame.pps, frame.data, frame.jpeg})
        if (unit.len)
            SAL_WriteFile(path, unit.addr, unit.len);
}

i32 Venc_drvGetFrame(VENC_CHN &chn)
{
    i32 result = Venc_halGetFrame(chn.slot, &chn.frame);
    if (result != 0)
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
    if (Venc_drvGetFrame(chn) != 0) {
        LOG_ERROR("Venc_drvGetFrame err.");
        return -1;
    }
    if (chn.saveStream)
        saveFrame(chn);
    if (Venc_drvFramePack(&chn) != 0)
        LOG_ERROR("Venc_drvFramePack err !!!");
    if (chn.privType == VENC_PRIV_PACKETS && chn.privValue)
        Vca_vencMakeAlgPack(&chn);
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
