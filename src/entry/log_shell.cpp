// The debug shell's "log4j:" command: which lines the log service gets.
#include "entry/log_shell.h"

#include "platform/log4j.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "log4j");

namespace {

constexpr const char *refused = "Input cmd error!";

constexpr dsp::ShellRow commands[] = {
    {"level", 2, dsp::withWords<Log4j_setRecordLevel>, refused,
     "dspinfo log4j:level 0/1/2/3/4                   :    Set log4j record level \n", refused},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .unknown = "Input cmd nou suport !",
    .unknownLevel = LOG_LEVEL_WARN,
    .noText = refused,
    .noWords = nullptr,
};

} // namespace

i32 Log4j_procProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Log4j_helpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Log4j_getFuncitonList()
{
    return " log4j level";
}
