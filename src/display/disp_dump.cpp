#include "display/disp_dump.h"

#include <atomic>

#include "display/disp_dev.h"
#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

std::atomic<bool> saveEnable;
std::atomic<u32> SaveDevNo;
std::atomic<bool> saveContinue;

i32 save(const SAL_FRAME_BUF *frame, const char *name, u32 voDev)
{
    if (!frame) {
        LOG_ERROR("pstSal_buff is NULL!!!");
        return -1;
    }
    char path[100];
    snprintf(path, sizeof(path), "%s%s_yuv_devNo%d_%dx%d.nv12", dsp::dataFolder, name, voDev,
             frame->width, frame->height);
    if (HAL_saveOneFrame(frame, path) != 0) {
        LOG_ERROR("HAL_saveOneFrame error ");
        return -1;
    }
    return 0;
}

} // namespace

void dsp::dumpDisplay(u32 voDev, bool enable, bool goesOn)
{
    if (voDev < DISP_DRV_MAX_DEV_NUM) {
        SaveDevNo = voDev;
        saveContinue = goesOn;
    } else {
        LOG_ERROR("g_stDispCommon.SaveDevNo is error");
    }
    saveEnable = enable;
}

i32 Disp_drvSaveFrame(const SAL_FRAME_BUF *frame, u32 voDev)
{
    const bool isAsked = saveEnable && voDev == SaveDevNo;
    if (frame && !isAsked)
        return 0;
    const i32 saved = save(frame, "Disp", voDev);
    if (saved != 0 || !saveContinue) // a full disk costs the display one picture, not all
        saveEnable = false;
    return saved;
}

i32 Disp_drvSaveEifFrame(const SAL_FRAME_BUF *frame, u32 voDev)
{
    return save(frame, "DispEif", voDev);
}
