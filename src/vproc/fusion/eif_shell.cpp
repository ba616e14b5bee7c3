// The debug-shell commands behind "dspinfo eif:".
#include "dsp/fusion.h"
#include "system/shell_table.h"
#include "vproc/eif_tsk.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP_EIF", "eif_drv");

namespace {

constexpr u32 debugJob = 0xBB000000; // for encoder and display

void enable(u32 value)
{
    if (!gEifMod.isCreated) {
        LOG_ERROR("Eif Not Init, Need Start Eif used Web Or Vexa !!!");
        return;
    }
    EIF_SET_PARAM prm = {value, debugJob};
    Eif_drvSetPrm(0, &prm);
    LOG_INFO("Eif Enable %d !", value);
}

void measureTime(u32 value)
{
    gEifMod.timeStat = value;
}

void saveData(u32 value)
{
    gEifMod.saveData = value;
    LOG_INFO("Eif save data Enable %d !", value);
}

constexpr char usage[] = PLEASE_INPUT(" eg:dspinfo help");

constexpr dsp::ShellRow commands[] = {
    {"enable", 2, dsp::withWords<enable>, usage,
     "dspinfo eif:enable                              :    satrt or stop eif \n"},
    {"time", 2, dsp::withWords<measureTime>, usage,
     "dspinfo eif:time                                :    stat eif & scale time \n"},
    {"saveData", 2, dsp::withWords<saveData>, usage,
     "dspinfo eif:saveData                            :    save eif in&out yuv data \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .noText = "FunctionStr error!",
};

} // namespace

i32 Eif_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Eif_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Eif_tskGetFuncitonList()
{
    return " eif enable time savedata ";
}
