// The debug-shell commands behind "dspinfo dup:".
#include "vproc/dup_shell.h"

#include <strings.h>

#include <array>

#include "platform/log.h"
#include "platform/text.h"
#include "vproc/dup_drv.h"

LOG_SOURCE("DSP", "dup_drv");

i32 Dup_drvProcProcess(char *text)
{
    std::array<char *, 9> words;
    if (dsp::splitWords(text, " ", words) <= 0) {
        LOG_ERROR("Input cmd error!");
        return -1;
    }
    if (strcasecmp(words[0], "info") == 0)
        return Dup_drvStatusInfo();
    return 0;
}

void Dup_drvHelpInfo()
{
    LOG_TABLE("dspinfo dup:info                                :    print dup info \n");
}

const char *Dup_tskGetFuncitonList()
{
    return " dup status";
}
