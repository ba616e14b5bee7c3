#include "display/disp_nosignal_drv.h"

#include <cstring>

#include "display/disp_drv.h"
#include "display/disp_hal.h"
#include "display/disp_merge.h"
#include "display/disp_source.h"
#include "display/own_frame.h"
#include "picture/bmp.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP_VDEC", "disp_nosignal_drv");

namespace {

constexpr u32 bmpFormat = 2;
constexpr u32 decodedRoom = 1920 * 1080 * 3 / 2;

/** NV12 without gaps between its lines. */
struct Picture {
    const u8 *data;
    u32 width;
    u32 height;
};

void fill(const SAL_FRAME_BUF &frame, const u8 *line)
{
    const u32 lines = frame.height + frame.height / 2;
    for (u32 y = 0; y < lines; y++, line += frame.width)
        memcpy(frame.virAddr[0] + y * frame.stride[0], line, frame.width);
    HAL_memFlushCache(frame.virAddr[0], frame.bufLen);
}

i32 place(DISP_CHN &chn)
{
    for (bool isPlaced = false; !isPlaced;) {
        if (Disp_halSendFrame(chn.voDev, chn.uiChan, &chn.stNoSignalFrame, &isPlaced) != 0) {
            LOG_ERROR("Disp_halSendFrame warning !");
            return -1;
        }
    }
    return 0;
}

/** Shows the picture in place of the channel's source, which it gives back. */
i32 showStill(DISP_CHN &chn, u32 modId, const Picture &picture)
{
    std::lock_guard turn(chn.chnMutexHdl);
    SAL_FRAME_BUF &frame = chn.stNoSignalFrame;
    if (dsp::resizeFrame(frame, picture.width, picture.height, "Disp") != 0) {
        LOG_ERROR("Disp_halGetNoSignalPic warning !buf:%p,<picWidth:%d,picHeight:%d>", picture.data,
                  picture.width, picture.height);
        return -1;
    }
    chn.uiNoSignal = 1;
    fill(frame, picture.data);
    if (Disp_drvRelease(&chn) != 0) {
        LOG_ERROR("Disp_drvProcLast is error !");
        return -1;
    }
    chn.stInModule.modId = modId;
    {
        std::lock_guard guard(Disp_drvGetDev(chn.voDev)->szLayer.layerMutexHdl);
        if (Disp_halEnableChn(chn.voDev) != 0) {
            LOG_ERROR("Disp_halEnableChn warning !");
            return -1;
        }
    }
    if (place(chn) != 0)
        return -1;
    chn.isStillShown = 1;
    LOG_INFO("start no signal show!!!");
    if (Disp_drvPrintfAllBind(chn.voDev) != 0) {
        LOG_ERROR("Disp_drvPrintfAllBind error");
        return -1;
    }
    return 0;
}

i32 show(DISP_CHN &chn, u32 modId, const DISP_NOSIGNAL_PRM &prm)
{
    const bool isBmp = prm.format == bmpFormat;
    if (!prm.addr || (isBmp && prm.size == 0)) {
        LOG_ERROR("insert prm error,Format %d w %d,h %d,size %d !!!", prm.format, prm.width,
                  prm.height, prm.size);
        return -1;
    }
    if (!isBmp)
        return showStill(chn, modId, {prm.addr, prm.width, prm.height});

    auto *decoded = static_cast<u8 *>(SAL_memAlloc(decodedRoom, "DISPNoSignalInit"));
    if (!decoded)
        return -1;
    dsp::Cleanup freeDecoded([&] { SAL_allocMemFree(decoded); });
    Picture picture = {decoded, 0, 0};
    if (dsp::decodeBmp({prm.addr, prm.size}, {decoded, decodedRoom}, &picture.width,
                       &picture.height) != 0)
        return -1;
    LOG_INFO("DISP Receive insert BMP Pic, picWidth %d picHeight %d !!!", picture.width,
             picture.height);
    return showStill(chn, modId, picture);
}

/** Leaves a live source that the host has chosen since. */
i32 takeDown(DISP_CHN &chn)
{
    {
        std::lock_guard turn(chn.chnMutexHdl);
        chn.isStillShown = 0;
        if (!chn.stInModule.enable && chn.uiNoSignal && dsp::clearWindow(chn) != 0) {
            LOG_ERROR("Disp_halDisableChn warning !");
            return -1;
        }
    }
    dsp::repeatStills(Disp_drvGetDev(chn.voDev)->szLayer);
    LOG_INFO("stop no signal show!!!");
    return 0;
}

} // namespace

void dsp::repeatStills(DISP_LAYER &layer)
{
    for (DISP_CHN &chn : layer.chn) {
        std::lock_guard turn(chn.chnMutexHdl);
        if (chn.enable && chn.isStillShown)
            place(chn);
    }
}

i32 Disp_drvSetNoSignalDisp(u32 voDev, u32 modId, const DISP_NOSIGNAL_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pDispRegion error");
        return -1;
    }
    DISP_CHN *chn = Disp_drvGetDevChn(voDev, prm->voChn);
    if (!chn) {
        LOG_ERROR("pDispChn error,voDev:%d, voChn:%d", voDev, prm->voChn);
        return -1;
    }
    if (prm->enable > 1) {
        LOG_ERROR("pstPrm->enable is error!!!");
        return -1;
    }
    return prm->enable ? show(*chn, modId, *prm) : takeDown(*chn);
}
