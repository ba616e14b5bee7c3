// One byte of a sensor's registers, through the SoC's image processor.
#pragma once

#include "soc/isp.h"

namespace dsp {

/** Answers the SoC's status; `value` is written only when that is 0. */
inline i32 readSensorReg(u32 chan, u32 address, u32 *value)
{
    SOC_SENSOR_REG reg = {chan, address, 0};
    i32 status = vendor_isp_get_common(ISPT_ITEM_SENSOR_REG, &reg);
    if (status == 0)
        *value = reg.value;
    return status;
}

inline i32 writeSensorReg(u32 chan, u32 address, u32 value)
{
    SOC_SENSOR_REG reg = {chan, address, value};
    return vendor_isp_set_common(ISPT_ITEM_SENSOR_REG, &reg);
}

} // namespace dsp
