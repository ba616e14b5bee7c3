// Standby of the OS02H10 sensor.
#include "capture/vi_os02h10.h"

#include "capture/sensor_sleep.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "vi_os02h10");

i32 VI_OS02H10_SetStandby(u32 chan, u32 standby)
{
    bool asleep = standby == 1;
    i32 status = dsp::setSensorSleep(chan, asleep);
    if (status != 0) {
        LOG_ERROR("%s err with %d", asleep ? "ISPT_ITEM_SENSOR_SLEEP" : "ISPT_ITEM_SENSOR_WAKEUP",
                  status);
        return -1;
    }
    LOG_INFO("sensor %d standby %d", chan, standby);
    return 0;
}
