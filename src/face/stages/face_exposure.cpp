#include "face/stages/face_exposure.h"

#include "capture/vi_isp_status.h"
#include "face/dfr_buffer.h"
#include "picture/luma_region.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

bool isLogged()
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    std::lock_guard guard(drv.lock);
    return drv.pstCurInProp.drvLog[DFR_DRV_LOG_EXPOSURE];
}

} // namespace

i32 Dfr_drvFaceAe(u32 ispChan, const SAL_FRAME_BUF *frame, const NORM_RECT *rect)
{
    if (!frame || !rect || !frame->width || !frame->height || !frame->virAddr[0]) {
        LOG_ERROR("empty input");
        return -1;
    }
    const u32 width = frame->width, height = frame->height;
    const u32 w = width / 2 * rect->w;
    const u32 h = height / 2 * rect->h;
    const u32 x = u32(width * rect->x) + w / 2;
    const u32 y = u32(height * rect->y) + h / 2;
    const i32 luma = SAL_CalAreaAvgLumaInYuv(x, y, w, h, width, height, frame->virAddr[0]);
    if (luma > 0)
        VI_ISP_SendFaceYuvLuma(ispChan, luma);
    if (isLogged())
        LOG_WARN("ispChan %d srcW %d srcH %d x %d y %d w %d h %d luma %d", ispChan, width, height,
                 x, y, w, h, luma);
    return 0;
}
