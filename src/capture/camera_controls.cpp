// Light, infrared-cut filter and ISP of a camera.
#include "capture/camera_controls.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

#include "capture/camera_abilities.h"
#include "capture/capt_drv.h"
#include "capture/vi_frame.h"
#include "capture/vi_isp_control.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "soc/isp.h"
#include "system/board_driver.h"

LOG_SOURCE("DSP", "capt_drv");

namespace {

constexpr u32 statusColour = 9;

/** Sets the infrared-cut filter, if it shall change, and logs where it stands then. */
i32 useFilter(std::optional<u32> newState)
{
    int fd = open("/dev/DDM/icr", O_RDWR);
    if (fd < 0) {
        LOG_ERROR("open failed: %d", errno);
        return -1;
    }
    dsp::Cleanup closeNode([fd] { close(fd); });

    if (newState) {
        LOG_INFO("set icrState:%s", *newState ? "DDM_ICRSTATE_OPEN" : "DDM_ICRSTATE_CLOSE");
        if (ioctl(fd, DDM_IOC_ICR_SETSTATE, &*newState) < 0)
            LOG_ERROR("DDM_IOC_ICR_SETSTATE failed: %d", errno);
        else
            LOG_INFO("set ok");
    }
    u32 state = 0;
    if (ioctl(fd, DDM_IOC_ICR_GETSTATE, &state) < 0)
        LOG_ERROR("DDM_IOC_ICR_GETSTATE failed: %d", errno);
    else
        LOG_WARN("get icr state:%d :: <0 : CLOSE 1 : OPEN>", state);
    return 0;
}

} // namespace

i32 Capt_drvLightCtrl(u32 chan, u32, u32 level)
{
    // One more than the cameras: the lamp that belongs to none of them.
    u32 count = VI_COMMON_GetChanMaxNum();
    if (chan > count) {
        LOG_ERROR("chan %d is not enough, max chan %d !!!", chan, count);
        return -1;
    }
    if (VI_FRAME_SetLightLevel(chan, level) != 0) {
        LOG_ERROR("chan %d VI_FRAME_SetLightLevel %d err", chan, level);
        return -1;
    }
    return 0;
}

i32 Capt_drvPrintfLowPowerStatus()
{
    for (u32 chan = 0; chan < CAPT_DRV_CHN_MAX; chan++)
        SAL_logPrint(LOG_LEVEL_INFO, statusColour, "light chan %d level %d\n", chan,
                     VI_FRAME_GetLightLevel(chan));
    return 0;
}

i32 Capt_drvIcrCtrl(u32, i32 state)
{
    return useFilter(state == 1);
}

i32 Capt_drvGetIcrStatus()
{
    return useFilter({});
}

i32 Capt_drvIspSetPrm(u32 chan, i32 key, i32 value)
{
    u32 count = VI_COMMON_GetChanMaxNum();
    if (chan >= count) {
        LOG_ERROR("chan %d is not exist. viCnt %d !!!", chan, count);
        return -1;
    }
    if (key != ISP_HG_STATUS_I) // fusion writes it all the time
        LOG_INFO("isp chan %d set key %d val %d", chan, key, value);
    return VI_FRAME_SetIspPrm(chan, key, value);
}

i32 Capt_drvIspGetPrm(u32 chan, u32 key, u32 *value)
{
    return dsp::isCaptureCreated(chan) ? VI_FRAME_GetIspPrm(chan, key, value) : -1;
}

i32 Catp_drvSetQrModel(u32 chan, u32 on)
{
    if (!dsp::isCaptureCreated(chan))
        return -1;
    if (VI_ISP_SetPrmForQr(chan, on != 0) != 0) {
        LOG_ERROR("Isp_drvIspSetPrmForQr err!!!");
        return -1;
    }
    return 0;
}

i32 Capt_drvGetIrsensorFlag()
{
    constexpr u32 infrared = 1;
    if (!dsp::isCaptureCreated(infrared))
        return -1;
    return g_stCaptDrvCtrl.chn[infrared].started;
}
