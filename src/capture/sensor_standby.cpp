// Standby by a register of the sensor, or by a request to the SoC's image processor.
#include "capture/sensor_standby.h"

#include "capture/sensor_reg.h"
#include "capture/vi_isp_control.h"
#include "platform/log.h"

namespace {

/** A request that was made, and the SoC's answer. */
struct Request {
    const char *name;
    i32 status;
};

Request writeRegister(u32 chan, u32 address, u32 value)
{
    return {"ISPT_ITEM_SENSOR_REG", dsp::writeSensorReg(chan, address, value)};
}

/** The tuning library rests while the sensor sleeps. */
Request setSleep(u32 chan, bool isAsleep)
{
    if (isAsleep) {
        VI_ISP_Disable(chan);
        return {"ISPT_ITEM_SENSOR_SLEEP", vendor_isp_set_common(ISPT_ITEM_SENSOR_SLEEP, &chan)};
    }
    i32 status = vendor_isp_set_common(ISPT_ITEM_SENSOR_WAKEUP, &chan);
    if (status == 0)
        VI_ISP_Enable(chan);
    return {"ISPT_ITEM_SENSOR_WAKEUP", status};
}

/** Logs the outcome under the name that the sensor has in the log. */
i32 report(const char *sensor, u32 chan, u32 standby, Request request, dsp::LogCaller caller = {})
{
    const dsp::LogSource logSource = {"DSP", sensor};
    if (request.status != 0) {
        LOG_AS(caller, LOG_LEVEL_ERROR, "%s err with %d", request.name, request.status);
        return -1;
    }
    LOG_AS(caller, LOG_LEVEL_INFO, "sensor %d standby %d", chan, standby);
    return 0;
}

} // namespace

i32 VI_IMX307_SetStandby(u32 chan, u32 standby)
{
    constexpr u32 standbyRegister = 0x3000;
    Request request = writeRegister(chan, standbyRegister, standby == 1 ? 1 : 0);
    return report("vi_imx307", chan, standby, request);
}

i32 VI_OS02K10_SetStandby(u32 chan, u32 standby)
{
    constexpr u32 streamingRegister = 0x0100;
    Request request = writeRegister(chan, streamingRegister, standby == 1 ? 0 : 1);
    return report("vi_os02k10", chan, standby, request);
}

i32 VI_OS02D10_SetStandby(u32 chan, u32 standby)
{
    return report("vi_os02d10", chan, standby, setSleep(chan, standby == 1));
}

i32 VI_OS02H10_SetStandby(u32 chan, u32 standby)
{
    return report("vi_os02h10", chan, standby, setSleep(chan, standby == 1));
}
