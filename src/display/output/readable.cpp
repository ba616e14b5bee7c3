/*
 * Sends a channel's picture to its device, turned over beforehand when the output mirrors, so that
 * the two cancel out. sendReadable asks isMirrored, lets turnOver fill the channel's own
 * mirroredFrame if needed, and passes the one or the other to Disp_halSendFrame.
 */
#include "display/output/readable.h"

#include "display/output/disp_hal.h"
#include "display/output/disp_merge.h"
#include "display/own_frame.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

i32 turnOver(const SAL_FRAME_BUF &frame, SAL_FRAME_BUF &mirrored)
{
    if (dsp::resizeFrame(mirrored, frame.width, frame.height, "disp_mirror", dsp::largeDdr()) != 0)
        return -1;
    mirrored.rotate = 1; // left and right
    if (HAL_bufQuickMirror(&frame, &mirrored) != 0) {
        LOG_ERROR("Disp_halFrameRotateOp mirror error !!!");
        return -1;
    }
    return 0;
}

} // namespace

bool dsp::isMirrored(u32 voDev)
{
    // The lock ends with this function. Disp_halSendFrame takes the same one later, so
    // sendReadable must not hold it across that call.
    std::lock_guard guard(g_stDispCommon.dev[voDev].szLayer.layerMutexHdl);
    const u32 mirror = g_stDispHalDev[voDev].mirror;
    return mirror == 1 || mirror == 2;
}

i32 dsp::sendReadable(DISP_CHN &chn, const SAL_FRAME_BUF &frame, bool isStill)
{
    const bool isTurnedOver = isMirrored(chn.voDev);
    if (isTurnedOver && turnOver(frame, chn.mirroredFrame) != 0)
        return -1;
    if (Disp_halSendFrame(chn.voDev, chn.uiChan, isTurnedOver ? &chn.mirroredFrame : &frame,
                          isStill) == 0)
        return 0;
    LOG_ERROR("voDev %d voChn %d Disp_halSendFrame warning !", chn.voDev, chn.uiChan);
    return -1;
}
