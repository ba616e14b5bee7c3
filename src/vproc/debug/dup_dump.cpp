#include "vproc/debug/dup_dump.h"

#include <cstdio>

#include "capture/camera_abilities.h"
#include "capture/capt_geometry.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "vproc/dup_chan.h"

LOG_SOURCE("DSP", "dup_drv");

namespace {

constexpr u32 pictureNum = 10;

i32 savePicture(DUP_CHAN_HANDLE *channel, const char *path)
{
    SAL_FRAME_BUF frame = {};
    if (dsp::askForOne(DUP_askChanGetFrame, channel, &frame) != 0) {
        LOG_ERROR("DUP_askChanGetFrame Failed !!!");
        return -1;
    }
    i32 saved = HAL_saveOneFrame(&frame, path);
    if (saved == 0)
        LOG_WARN("save YUV >>>>>>>>>>>>>>>>> %s !!\r", path);
    if (i32 result = DUP_askChanPutFrame(channel, &frame)) {
        LOG_ERROR("DUP_askChanPutFrame err ret:%d!!\r", result);
        return -1;
    }
    return saved;
}

} // namespace

i32 DUP_drvGetYUVfromDup(u32 idx)
{
    const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_CAPT, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    DUP_CHAN_HANDLE *channel = nullptr;
    if (DUP_askCreateChan(idx, &channel, &ask) != 0) {
        LOG_ERROR("Dup Ask Chn Failed !!!");
        return -1;
    }
    dsp::Cleanup release([&] { dsp::dropChannel(channel); });
    LOG_WARN("Dup Ask Chn SUCCESS !!!");

    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source, dsp::viAbility(idx, VI_MODE_TYPE)))
        return -1;
    const DUP_OUT_ATTR size = {.width = source.captWidth, .height = source.captHeight};
    const DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &size};
    if (DUP_askChanSetParam(channel, &set) != 0) {
        LOG_ERROR("DUP_askChanSetParam Failed !!!");
        return -1;
    }
    LOG_WARN("DUP_askChanSetParam SUCCESS !!!");

    char path[64];
    snprintf(path, sizeof(path), "/mnt/sd/dumpFromDup_chan_%u.yuv", idx);
    remove(path); // of an earlier call
    for (u32 i = 0; i < pictureNum; i++)
        if (savePicture(channel, path) != 0)
            return -1;
    return 0;
}
