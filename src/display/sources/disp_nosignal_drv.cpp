#include "display/sources/disp_nosignal_drv.h"

#include <utility>

#include "display/disp_drv.h"
#include "display/disp_source.h"
#include "display/output/disp_hal.h"
#include "display/output/readable.h"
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

/** A running channel shows its picture at once, another one from its start on. */
i32 place(DISP_CHN &chn, const SAL_FRAME_BUF &frame)
{
    if (!chn.enable)
        return 0;
    {
        std::lock_guard guard(Disp_drvGetDev(chn.voDev)->szLayer.layerMutexHdl);
        if (Disp_halEnableChn(chn.voDev) != 0) {
            LOG_ERROR("Disp_halEnableChn warning !");
            return -1;
        }
    }
    return dsp::sendReadable(chn, frame, true);
}

/** The frame for a picture of this size; without memory for it the last one stays. */
i32 prepareFrame(SAL_FRAME_BUF &frame, const Picture &picture)
{
    if (frame.pVideoFrame && frame.width == picture.width && frame.height == picture.height)
        return 0;
    SAL_FRAME_BUF next = {};
    if (dsp::resizeFrame(next, picture.width, picture.height, "Disp") != 0)
        return -1;
    if (frame.pVideoFrame)
        HAL_putVideotFrameBuff(&frame);
    frame = next;
    return 0;
}

/** Shows the picture in place of the channel's source, which it gives back. */
i32 showStill(DISP_CHN &chn, u32 modId, const Picture &picture)
{
    std::lock_guard turn(chn.chnMutexHdl);
    if (prepareFrame(chn.stNoSignalFrame, picture) != 0) {
        LOG_ERROR("Disp_halGetNoSignalPic warning !buf:%p,<picWidth:%d,picHeight:%d>", picture.data,
                  picture.width, picture.height);
        return -1;
    }
    chn.uiNoSignal = 1;
    const SAL_FRAME_BUF &frame = chn.stNoSignalFrame;
    dsp::fillFrame(frame, picture.data, picture.width, picture.height);
    HAL_memFlushCache(frame.virAddr[0], frame.bufLen);
    if (Disp_drvRelease(&chn) != 0) {
        LOG_ERROR("Disp_drvProcLast is error !");
        return -1;
    }
    chn.stInModule.modId = modId;
    chn.isStillShown = 1;
    if (place(chn, frame) != 0)
        return -1;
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
        const bool isShown = std::exchange(chn.isStillShown, 0) && chn.enable;
        if (isShown && dsp::clearWindow(chn) != 0) {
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
        const DISP_IN_MODULE &source = chn.stInModule;
        if (!chn.isStillShown && source.modId != SYSTEM_MOD_ID_VDEC) // a camera's lock can last
            continue;
        std::lock_guard turn(chn.chnMutexHdl);
        const SAL_FRAME_BUF &still = chn.isStillShown ? chn.stNoSignalFrame : source.decodedFrame;
        if (still.pVideoFrame)
            place(chn, still);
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
