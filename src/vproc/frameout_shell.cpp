// The debug-shell commands behind "dspinfo FrameOut:".
#include "vproc/frameout_shell.h"

#include "system/shell_table.h"
#include "vproc/frameout_drv.h"

// Turns debug commands into flags and intervals in the shared channel records, which the frame
// threads read as they go round; nothing here waits for them. One table holds the name, handler
// and help of each command and serves both for running and for listing them.
LOG_SOURCE("DSP_FRAME_OUT", "frameout_drv");

namespace {

constexpr u32 longestFpsTime = 3600; // seconds

void saveData(u32 enable)
{
    // Each thread clears its flag after one picture, so a command saves one picture a channel; 0
    // withdraws a request not yet met.
    for (FRAME_OUT_CHAN_INFO &chan : gstFrameOutDrvInfo.stDrvChanInfo)
        chan.save = enable;
    LOG_INFO("FrameOut save data Enable %d !", enable);
}

void setFpsTime(u32 seconds)
{
    // 0 would mean ten minutes to the frame rate, so it is refused here.
    if (seconds >= 1 && seconds <= longestFpsTime)
        FrameOut_drvSetFpsTime(seconds);
    else
        LOG_ERROR("Timeout value = %d err! Please input vlaue 1~3600", seconds);
}

void setDebug(u32 chn, u32 enable)
{
    if (chn >= FRAME_OUT_MAX_CHN) {
        LOG_ERROR("Input Data Chn %d is Large Than %d !!!", chn, FRAME_OUT_MAX_CHN);
        return;
    }
    // The readers compare with 1, so another value switches the log off.
    gstFrameOutDrvInfo.stDrvChanInfo[chn].uiDebug = enable;
    LOG_INFO("FrameOut chn %d uiDebug Enable %d !", chn, enable);
}

// The number in a row is one more than its handler's parameters.
constexpr dsp::ShellRow commands[] = {
    {"saveData", 2, dsp::withWords<saveData>, PLEASE_INPUT(" eg:dspinfo FrameOut:saveData"),
     "dspinfo FrameOut:saveData                 :    save FrameOut in WlIR yuv data \n"},
    {"setFoFpsTime", 2, dsp::withWords<setFpsTime>,
     PLEASE_INPUT("dspinfo FrameOut:setFoFpsTime (n seconds max:3600 min:1) "),
     "dspinfo FrameOut:setFoFpsTime             :    set FrameOut FPSTime eg:setFoFpsTime 20 "
     "(max:3600 min:1)\n"},
    {"debug", 3, dsp::withWords<setDebug>, "Cmd error !!! Please input \" eg:dspinfo help\" ",
     "dspinfo FrameOut:debug (chn)  (enable)     :    open thread debug info , eg:dspinfo "
     "FrameOut:debug 0 1 \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .noText = "FunctionStr error!",
};

} // namespace

i32 FrameOut_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void FrameOut_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *FrameOut_tskGetFuncitonList()
{
    return "  FrameOut saveData setFoFpsTime debug";
}
