#include "display/disp_eif_drv.h"

#include "capture/capt_geometry.h"
#include "display/disp_dev.h"
#include "display/disp_picture.h"
#include "display/output/disp_merge.h"
#include "display/own_frame.h"
#include "platform/clock.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "vproc/eif_drv.h"

LOG_SOURCE("DSP_DISP", "disp_eif_drv");

namespace {

/** Of devices and their channels: fusion gives a picture once to each consumer. */
constexpr u32 consumers[DISP_DRV_MAX_DEV_NUM][DISP_CHN_NUM_MAX] = {{1, 3}, {2, 5}};

/** The frame to fill next, in the size of the channel's window; NULL without memory. */
SAL_FRAME_BUF *nextCopy(DISP_CHN &chn)
{
    SAL_FRAME_BUF &copy = chn.eif.frames[chn.eif.ringIdx];
    const auto [x, y, width, height] = chn.stVoRegion;
    return dsp::resizeFrame(copy, width, height, "DispEif") == 0 ? &copy : nullptr;
}

/** Scales the channel's part of a fused picture, which is upright. */
i32 copyPart(const DISP_CHN &chn, const VIDEO_MATRIX_INFO &source, SAL_FRAME_BUF fused,
             SAL_FRAME_BUF target)
{
    fused.noFlush = 1; // only the units have touched it
    fused.crop =
        dsp::turnWindow(chn.crop.rect, dsp::deliveredSize(source), dsp::turnsToUpright(source));
    if (!chn.crop.enable || fused.crop.width == 0 || fused.crop.height == 0) {
        i32 result = HAL_bufQuickScale(&fused, &target);
        if (result != 0)
            LOG_ERROR("HAL_bufQuickScale err ret = %d", result);
        return result;
    }
    target.crop = {0, 0, target.width, target.height};
    i32 result = HAL_bufQuickCropScale(&fused, &target);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickCropScale failed ret =%d ", result);
    return result;
}

} // namespace

i32 Disp_drvStartEifJob()
{
    return 0;
}

i32 Disp_drvEndEifJob()
{
    return 0;
}

i32 Disp_drvSetJobPrm(u32)
{
    return 0;
}

i32 Disp_drvEifIsStarted(const DISP_CHN *chn)
{
    return chn && dsp::isFusing() ? 0 : -1;
}

i32 Disp_drvGetEifData(DISP_CHN *chn, SAL_FRAME_BUF *frame)
{
    if (!chn || !frame) {
        LOG_ERROR("%s", chn ? "pstVisSalVBuff is NULL!!!" : "pDispChn is NULL!!!");
        return -1;
    }
    if (!dsp::isFusing()) {
        LOG_WARN("Disp Eif Not Start !!!");
        return -1;
    }
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    SAL_FRAME_BUF *copy = nextCopy(*chn);
    if (!copy)
        return -1;

    const u32 consumer = consumers[chn->voDev][chn->uiChan];
    LATEST_FRAME_REF fused = {};
    if (Eif_drvGetFrame(consumer, &fused) != 0 || !fused.frame) {
        if (!dsp::hasFastFusion())
            SAL_msleep(20);
        return -1;
    }
    i32 copied = copyPart(*chn, source, *fused.frame, *copy);
    if (Eif_drvPutFrame(consumer, &fused) != 0 || copied != 0)
        return -1;
    chn->eif.ringIdx = (chn->eif.ringIdx + 1) % DISP_EIF_FRAME_MAX;
    *frame = *copy;
    return 0;
}

i32 Disp_drvSendEifData(const SAL_FRAME_BUF *frame)
{
    if (!dsp::isFusing())
        return -1;
    DISP_CHN *chn = Disp_drvGetDevChn(0, 0);
    if (!chn) {
        LOG_ERROR("Disp Dev is NULL !!!");
        return -1;
    }
    std::lock_guard turn(chn->chnMutexHdl);
    if (!chn->enable)
        return -1;
    SAL_FRAME_BUF *copy = nextCopy(*chn);
    if (!copy)
        return -1;
    if (Disp_halFrameScale(frame, copy) != 0) {
        LOG_ERROR("Disp_halFrameScale warning !");
        return -1;
    }
    if (Disp_halSendFrame(chn->voDev, chn->uiChan, copy) != 0) {
        LOG_ERROR("voDev %dDisp_drvSendFrame warning !", chn->voDev);
        return -1;
    }
    return 0;
}
