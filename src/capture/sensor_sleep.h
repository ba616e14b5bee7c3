// Sleep of the sensors that the SoC's image processor puts into standby itself.
#pragma once

#include "board/isp.h"
#include "capture/vi_isp_control.h"

namespace dsp {

/** Answers the SoC's status. The tuning library rests while the sensor sleeps. */
inline i32 setSensorSleep(u32 chan, bool asleep)
{
    if (asleep) {
        VI_ISP_Disable(chan);
        return vendor_isp_set_common(ISPT_ITEM_SENSOR_SLEEP, &chan);
    }
    i32 status = vendor_isp_set_common(ISPT_ITEM_SENSOR_WAKEUP, &chan);
    if (status == 0)
        VI_ISP_Enable(chan);
    return status;
}

} // namespace dsp
