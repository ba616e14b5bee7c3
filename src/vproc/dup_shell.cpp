// The debug-shell commands behind "dspinfo dup:".
#include "vproc/dup_shell.h"

#include "system/shell_table.h"
#include "vproc/dup_drv.h"

// Ties the text after "dspinfo dup:" to its handler through one constant table, which serves both
// for running a command and for printing its help, so a further command needs just another row.
LOG_SOURCE("DSP", "dup_drv");

namespace {

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Dup_drvStatusInfo>, nullptr,
     "dspinfo dup:info                                :    print dup info \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .noText = "Input cmd error!",
    .noWords = "Input cmd error!",
};

} // namespace

i32 Dup_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Dup_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Dup_tskGetFuncitonList()
{
    return " dup status";
}
