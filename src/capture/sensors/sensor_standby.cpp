// Standby by a register of the sensor, or by a request to the SoC's image processor.
#include "capture/sensors/sensor_standby.h"

#include "capture/sensors/sensor_reg.h"
#include "capture/vi_isp_control.h"
#include "platform/log.h"

namespace {

/** The SoC's answer to a request, and how the log calls a refusal. */
struct Answer {
    i32 status;
    const char *refusal; // with the status
};

Answer writeRegister(u32 chan, u32 address, u32 value)
{
    return {dsp::writeSensorReg(chan, address, value), "ISPT_ITEM_SENSOR_REG err with %d"};
}

/** The tuning library rests while the sensor sleeps. */
Answer setSleep(u32 chan, bool isAsleep)
{
    if (isAsleep) {
        VI_ISP_Disable(chan);
        i32 status = vendor_isp_set_common(ISPT_ITEM_SENSOR_SLEEP, &chan);
        if (status != 0)
            VI_ISP_Enable(chan);
        return {status, "ISPT_ITEM_SENSOR_SLEEP err with %d"};
    }
    i32 status = vendor_isp_set_common(ISPT_ITEM_SENSOR_WAKEUP, &chan);
    if (status == 0)
        VI_ISP_Enable(chan);
    return {status, "ISPT_ITEM_SENSOR_WAKEUP err with %d"};
}

/** Logs the outcome under the name that the sensor has in the log. */
i32 report(const char *sensor, u32 chan, u32 standby, Answer answer)
{
    const dsp::LogSource logSource = {"DSP", sensor};
    if (answer.status != 0) {
        LOG_ERROR(answer.refusal, answer.status);
        return -1;
    }
    LOG_INFO("sensor %d standby %d", chan, standby);
    return 0;
}

} // namespace

i32 VI_IMX307_SetStandby(u32 chan, u32 standby)
{
    constexpr u32 standbyRegister = 0x3000;
    Answer answer = writeRegister(chan, standbyRegister, standby == 1 ? 1 : 0);
    return report("vi_imx307", chan, standby, answer);
}

i32 VI_OS02K10_SetStandby(u32 chan, u32 standby)
{
    constexpr u32 streamingRegister = 0x0100;
    Answer answer = writeRegister(chan, streamingRegister, standby == 1 ? 0 : 1);
    return report("vi_os02k10", chan, standby, answer);
}

i32 VI_OS02D10_SetStandby(u32 chan, u32 standby)
{
    return report("vi_os02d10", chan, standby, setSleep(chan, standby == 1));
}

i32 VI_OS02H10_SetStandby(u32 chan, u32 standby)
{
    return report("vi_os02h10", chan, standby, setSleep(chan, standby == 1));
}
