// The IMX307 sensor has no sleep command: its standby register does the work.
#include "capture/vi_imx307.h"

#include "capture/sensor_reg.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "vi_imx307");

namespace {
constexpr u32 standbyRegister = 0x3000;
}

i32 VI_IMX307_SetStandby(u32 chan, u32 standby)
{
    i32 status = dsp::writeSensorReg(chan, standbyRegister, standby == 1 ? 1 : 0);
    if (status != 0) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG err with %d", status);
        return -1;
    }
    LOG_INFO("sensor %d standby %d", chan, standby);
    return 0;
}
