// Video input as the capture driver sees it: capture path and ISP of each camera together.
#include "capture/vi_frame.h"

#include <algorithm>
#include <mutex>
#include <span>

#include "capture/camera_abilities.h"
#include "capture/lights.h"
#include "capture/links.h"
#include "capture/vi_isif_wdr.h"
#include "capture/vi_isp.h"
#include "capture/vi_isp_control.h"
#include "platform/log.h"
#include "platform/status.h"

LOG_SOURCE("DSP", "vi_frame");

namespace {

struct VI_FRAME_CHN_INFO {
    VI_CHN_ATTR attr;
    u64 lastVdCount; // at the last look for a signal
    u32 lightLevel;
    u32 hasStarted; // once at least
};

struct VI_FRAME_CTRL {
    u32 isIspCreated;
    VI_FRAME_CHN_INFO chn[VI_CHN_MAX];
};

VI_FRAME_CTRL g_stViFrameCtrl;
std::mutex creationLock; // of the ISP: the host may start its cameras from several threads

bool hasPrivateIsp(u32 chan)
{
    return dsp::viAbility(chan, VI_ISP_TYPE) == VI_ISP_PRIVATE;
}

/** Whether the channel is beyond the limit; a refusal is logged. */
bool isRefused(u32 chan, u32 limit)
{
    if (chan < limit)
        return false;
    LOG_ERROR("Capt Hal Chn is Not Support !!!");
    return true;
}

/** Whether the board lacks the channel; a refusal is logged. */
bool isUnsupported(u32 chan)
{
    return isRefused(chan, VI_COMMON_GetChanMaxNum());
}

/** 0 or -1 for a step's result; a failure is logged with the channel. */
i32 report(u32 chan, i32 result, const char *failure)
{
    if (result == 0)
        return 0;
    LOG_ERROR(failure, chan);
    return -1;
}

std::span<VI_FRAME_CHN_INFO> boardChannels()
{
    return {g_stViFrameCtrl.chn, std::min(VI_COMMON_GetChanMaxNum(), VI_CHN_MAX)};
}

} // namespace

i32 VI_FRAME_Init()
{
    g_stViFrameCtrl = {};
    if (VI_COMMON_Init() != 0) {
        LOG_ERROR("VI_COMMON_Init err !");
        return -1;
    }
    if (VI_ISIF_Init() != 0) {
        LOG_ERROR("VI_ISIF_Init err !");
        return -1;
    }
    if (VI_ISP_Init() != 0) {
        LOG_ERROR("VI_ISP_Init err !");
        return -1;
    }
    return 0;
}

i32 VI_FRAME_Create(u32 chan, const VI_CHN_ATTR *attr)
{
    if (isRefused(chan, VI_CHN_MAX))
        return -1;
    VI_CHN_ATTR &own = g_stViFrameCtrl.chn[chan].attr;
    own = *attr;
    own.chan = chan;
    return report(chan, VI_ISIF_Create(chan, &own), "chan %d VI_ISIF_Create Failed !!!");
}

i32 VI_FRAME_Delete(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    return report(chan, VI_ISIF_Delete(chan), "chan %d VI_ISIF_Delete failed");
}

i32 VI_FRAME_Start(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    i32 result = VI_ISIF_Start(chan);
    if (result == 0)
        result = VI_ISIF_ReSetSensorReg(chan);
    if (report(chan, result, "chan %d VI_ISIF_Start failed") != 0)
        return -1;
    LOG_INFO("VI Start Chn %d !!!", chan);

    std::lock_guard guard(creationLock);
    g_stViFrameCtrl.chn[chan].hasStarted = 1;
    bool haveAllStarted = std::ranges::all_of(boardChannels(), &VI_FRAME_CHN_INFO::hasStarted);
    if (haveAllStarted && !g_stViFrameCtrl.isIspCreated) {
        LOG_INFO("VI Start Create Isp !!!");
        if (VI_FRAME_IspCreate() != 0) {
            LOG_ERROR("VI_FRAME_IspCreate Failed !!!");
            return -1;
        }
    }
    return 0;
}

i32 VI_FRAME_Stop(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    if (report(chan, VI_ISIF_Stop(chan), "chan %d VI_ISIF_Stop failed") != 0)
        return -1;
    LOG_INFO("VI Stop Chn %d !!!", chan);
    return 0;
}

i32 VI_FRAME_StartSensor(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    if (report(chan, VI_ISIF_StartSensor(chan), "chan %d VI_ISIF_StartSensor failed") != 0)
        return -1;
    if (hasPrivateIsp(chan))
        VI_ISP_SetAe(chan, 1);
    g_stViFrameCtrl.chn[chan].lastVdCount = 0;
    LOG_WARN("start sensor %d", chan);
    return 0;
}

i32 VI_FRAME_StopSensor(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    if (hasPrivateIsp(chan))
        VI_ISP_SetAe(chan, 0);
    if (report(chan, VI_ISIF_StopSensor(chan), "chan %d VI_ISIF_StopSensor failed") != 0) {
        if (hasPrivateIsp(chan)) // the camera runs on
            VI_ISP_SetAe(chan, 1);
        return -1;
    }
    LOG_WARN("stop sensor %d", chan);
    return 0;
}

i32 VI_FRAME_SensorRestart(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    return report(chan, VI_ISIF_SensorRestart(chan), "chan %d VI_ISIF_SensorRestart failed");
}

i32 VI_FRAME_IsSensorNoSignal(u32 chan)
{
    if (isUnsupported(chan))
        return -1;
    u64 vdCount = 0;
    if (VI_ISIF_GetVedioCount(chan, &vdCount) != 0) {
        LOG_ERROR("VI_ISIF_GetVdCount failed ");
        return -1;
    }
    g_stDspStatus.vdcount[chan] = vdCount;
    u64 &last = g_stViFrameCtrl.chn[chan].lastVdCount;
    bool isStanding = vdCount == last;
    if (isStanding)
        LOG_DEBUG("chan = %d, vdCount = %llu, vdCountLast = %llu check cnt add", chan, vdCount,
                  last);
    last = vdCount;
    return isStanding;
}

i32 VI_FRAME_IspCreate()
{
    if (g_stViFrameCtrl.isIspCreated) {
        LOG_WARN("Isp is created");
        return 0;
    }
    VI_ISP_LIST privateList = {};
    VI_ISP_LIST platformList = {};
    for (const VI_FRAME_CHN_INFO &info : boardChannels()) {
        if (!info.hasStarted)
            continue;
        u32 kind = dsp::viAbility(info.attr.chan, VI_ISP_TYPE);
        if (kind != VI_ISP_PRIVATE && kind != VI_ISP_PLATFORM) {
            LOG_ERROR("isp type err");
            continue;
        }
        VI_ISP_LIST &list = kind == VI_ISP_PRIVATE ? privateList : platformList;
        list.chn[list.count++] = info.attr;
    }
    LOG_INFO("isp private chan num is %d, isp plat chan num is %d", privateList.count,
             platformList.count);
    if (VI_ISP_PrivateCreate(&privateList) != 0) {
        LOG_ERROR("VI_ISP_PrivateCreate Failed !!!");
        return -1;
    }
    if (VI_ISP_PlatformCreate(&platformList) != 0) {
        LOG_ERROR("VI_ISP_PlatformCreate Failed !!!");
        return -1;
    }
    g_stViFrameCtrl.isIspCreated = 1;
    return 0;
}

i32 VI_FRAME_GetPort(u32 chan, u32 *port)
{
    if (isUnsupported(chan))
        return -1;
    if (!port) {
        LOG_ERROR("!!!");
        return -1;
    }
    i32 result = VI_ISIF_GetPort(chan, port);
    LOG_INFO("port 0x%x", *port);
    return result;
}

i32 VI_FRAME_GetFrame(u32 chan, SAL_FRAME_BUF *frame)
{
    if (isUnsupported(chan))
        return -1;
    if (!frame) {
        LOG_ERROR("pstSalFrameBuffer null !!!");
        return -1;
    }
    return report(chan, VI_ISIF_GetFrame(chan, frame->pVideoFrame),
                  "chan %d VI_ISIF_GetFrame failed");
}

i32 VI_FRAME_PutFrame(u32 chan, SAL_FRAME_BUF *frame)
{
    if (isUnsupported(chan))
        return -1;
    if (!frame) {
        LOG_ERROR("pstSalFrameBuffer null !!!");
        return -1;
    }
    return report(chan, VI_ISIF_PutFrame(chan, frame->pVideoFrame),
                  "chan %d VI_ISIF_PutFrame failed");
}

i32 VI_FRAME_SetPullOut(u32 chan, u32 depth)
{
    if (isUnsupported(chan))
        return -1;
    return report(chan, VI_ISIF_SetDepth(chan, depth), "chan %d VI_ISIF_SetDepth failed");
}

i32 VI_FRAME_SetWDRMod(u32 chan, u32 mode)
{
    if (isUnsupported(chan))
        return -1;
    u32 wdrMode = mode == 1 ? VI_WDR_SHDR : VI_WDR_LINEAR;
    if (VI_ISIF_SetWDRMod(chan, wdrMode) != 0) {
        LOG_ERROR("VI_ISIF_SetWDRMod err !");
        return -1;
    }
    if (dsp::tellWdrMode(chan, wdrMode) != 0) {
        LOG_ERROR("DupHal_drvSetSHDR wrong !");
        return -1;
    }
    if (hasPrivateIsp(chan) && VI_ISP_SetWDRMod(chan, wdrMode) != 0) {
        LOG_ERROR("VI_ISP_SetWDRMod err !");
        return -1;
    }
    return 0;
}

i32 VI_FRAME_GetIspPrm(u32 chan, u32 key, u32 *value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d chanNum %d !!!", chan, VI_CHN_MAX);
        return -1;
    }
    u32 kind = dsp::viAbility(chan, VI_ISP_TYPE);
    i32 result = 0;
    if (kind == VI_ISP_PRIVATE)
        result = VI_ISP_PrivateGetPrm(chan, key, value);
    else if (kind == VI_ISP_PLATFORM)
        result = VI_ISP_PlatformGetPrm(chan, key, value);
    return report(chan, result, "chan %d VI_FRAME_GetIspPrm err");
}

i32 VI_FRAME_SetIspPrm(u32 chan, u32 key, u32 value)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan %d chanNum %d !!!", chan, VI_CHN_MAX);
        return -1;
    }
    u32 kind = dsp::viAbility(chan, VI_ISP_TYPE);
    i32 result = 0;
    if (kind == VI_ISP_PRIVATE)
        result = VI_ISP_PrivateSetPrm(chan, key, value);
    else if (kind == VI_ISP_PLATFORM)
        result = VI_ISP_PlatformSetPrm(chan, key, value);
    return report(chan, result, "chan %d VI_FRAME_SetIspPrm err");
}

i32 VI_FRAME_SetLightLevel(u32 chan, u32 level)
{
    if (isRefused(chan, VI_CHN_MAX))
        return -1;
    u32 mapped = 0;
    if (VI_ISIF_LightLevelMap(chan, level, &mapped) != 0) {
        LOG_ERROR("VI_ISIF_LightLevelMap chan %d err", chan);
        return -1;
    }
    if (HAL_flashlight(chan, mapped) != 0) {
        LOG_ERROR("HAL_flashlight set chan %d value %d err", chan, mapped);
        return -1;
    }
    g_stViFrameCtrl.chn[chan].lightLevel = mapped;
    return 0;
}

i32 VI_FRAME_GetLightLevel(u32 chan)
{
    return isRefused(chan, VI_CHN_MAX) ? -1 : i32(g_stViFrameCtrl.chn[chan].lightLevel);
}
