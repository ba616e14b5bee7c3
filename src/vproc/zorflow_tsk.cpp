// Start, commands and debug shell ("dspinfo Zorflow:") of frame lending.
#include "vproc/zorflow_tsk.h"

#include "system/shell_table.h"
#include "vproc/zorflow_drv.h"

// Lends pictures to clients through a thin C layer: each call goes straight to the driver, and a
// failure comes out as -1 with a line in the log. Shell text takes another way, through a table of
// commands whose handlers write switches into the driver's shared state. Those switches are
// atomics, so a command takes no device lock.
LOG_SOURCE("DSP", "zorflow_tsk");

i32 ZorFlow_tskInit()
{
    // Only client 0 is registered here; a client with another number needs its own
    // Zorflow_drvInit.
    if (Zorflow_drvInit(0) == 0)
        return 0;
    LOG_ERROR("Zorflow init failed!");
    return -1;
}

i32 ZorFlow_tskDeInit()
{
    if (Zorflow_drvDeInit(0) == 0)
        return 0;
    LOG_ERROR("Zorflow init failed!");
    return -1;
}

i32 FUN_HOST_CMD_ZORFLOW_GET_YUV(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *frame)
{
    if (ZorFlow_drvGetFrame(cliId, chan, frame) == 0)
        return 0;
    LOG_ERROR("[chan %d] Zolflow Get Frame Failed!", chan);
    return -1;
}

i32 FUN_HOST_CMD_ZORFLOW_PUT_YUV(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *frame)
{
    if (ZorFlow_drvReleaseFrame(cliId, chan, frame) == 0)
        return 0;
    LOG_ERROR("[chan %d] Zolflow Get Frame Failed!", chan);
    return -1;
}

namespace {

void saveData(u32 chan, u32 enable)
{
    // devCount stays 0 until the first client is there, so before that every chan is refused, 0
    // included.
    if (chan >= gstZorflowDrvInfo.devCount) {
        LOG_ERROR("Zorflow channel need create first!");
        return;
    }
    gstZorflowDrvInfo.devs[chan].save = enable;
    LOG_INFO("Zorflow channel %d save data Enable %d !", chan, enable);
}

void setLog(u32 type, u32 enable)
{
    // ZORFLOW_LOGS counts the kinds: types 0 to 2 pass and index log, 3 is already refused.
    if (type >= ZORFLOW_LOGS) {
        LOG_ERROR("Cmd error! type %d >= 3 ", type);
        return;
    }
    gstZorflowDrvInfo.log[type] = enable;
    LOG_INFO("Zorflow print log Enable %d !", enable);
}

constexpr dsp::ShellRow commands[] = {
    {"saveData", 3, dsp::withWords<saveData>, PLEASE_INPUT(" eg:dspinfo help"),
     "dspinfo Zorflow:saveData chan enable           :    save Zorflow in WlIR yuv data \n"},
    {"log", 3, dsp::withWords<setLog>, PLEASE_INPUT(" eg:dspinfo help"),
     "dspinfo Zorflow:log type enable                 :    print Zorflow debug log \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .noText = "FunctionStr error!",
};

} // namespace

i32 Zorflow_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Zorflow_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Zorflow_tskGetFuncitonList()
{
    return "  Zorflow saveData log ";
}
