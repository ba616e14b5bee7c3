#include "analytics/cd_tsk.h"

#include "analytics/cd_drv.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "cd_tsk");

i32 Cd_tskInit()
{
    return Cd_drvInit();
}

i32 Cd_CmdStart(u32 chan)
{
    LOG_INFO("CD chan %d start", chan);
    return 0;
}

i32 Cd_CmdStop(u32 chan)
{
    LOG_INFO("CD chan %d stop", chan);
    return 0;
}

i32 Cd_CmdSetPrm(u32 chan, const u32 *prm)
{
    Cd_drvSetPrm(chan, prm);
    return 0;
}

i32 Debug_cdSetLevel(u32 chan, u32 level)
{
    const u32 prm[] = {0, level};
    return Cd_CmdSetPrm(chan, prm);
}
