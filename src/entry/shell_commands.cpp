// From a line of the debug shell to its module, and the words that the shell answers itself.
#include "entry/shell_commands.h"

#include <strings.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "entry/shell_modules.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "proc_drv");

void dsp::listShellKeywords(std::span<char> text)
{
    text[0] = '\0';
    for (const ShellModule &module : SHELL_MODULES)
        if (const char *keywords = module.listKeywords())
            strncat(text.data(), keywords, text.size() - 1 - strlen(text.data()));
}

i32 Sys_tskDspProc(char *arguments)
{
    if (!arguments) {
        LOG_ERROR("recvBuf NULL");
        return -1;
    }
    if (Proc_drvProcess(arguments) != 0) {
        LOG_ERROR("Proc_drvProcess !!!");
        return -1;
    }
    return 0;
}

i32 Proc_drvProcess(const char *arguments)
{
    if (!arguments) {
        LOG_ERROR("recvBuf NULL");
        return -1;
    }
    char text[256];
    if (strlen(arguments) >= sizeof(text) - 1) {
        LOG_ERROR("Input Cmd too long ");
        return -1;
    }
    strcpy(text, arguments);
    std::array<char *, 5> pieces; // keyword, command, one without use, one too many, end
    i32 count = dsp::splitWords(text, ":", pieces);
    if (count < 1 || count > 3) {
        LOG_ERROR("Input Cmd error!");
        return -1;
    }
    const char *keyword = pieces[0];
    char *command = pieces[1];
    if (strcasecmp(keyword, "HELP") == 0) {
        Proc_drvHelpInfo();
        return 0;
    }
    if (strcasecmp(keyword, "LEVEL") == 0) {
        if (command && SAL_logLevel(atoi(command)) == 0)
            return 0;
        LOG_ERROR("Set Log Level ERR!");
        return -1;
    }
    if (strcasecmp(keyword, "TTY") == 0) {
        SAL_logRedirect(command);
        return 0;
    }
    for (const dsp::ShellModule &module : dsp::SHELL_MODULES) {
        if (strcasecmp(keyword, module.keyword) != 0)
            continue;
        if (!command) {
            LOG_ERROR("Input Cmd error!");
            return -1;
        }
        module.process(command);
        break;
    }
    return 0;
}

i32 Proc_drvHelpInfo()
{
    constexpr const char *lines[] = {
        "dspinfo help                                    :    dspinfo help \n",
        "dspinfo level:0/1/2/3/4                         :    set debug info level\n",
        "dspinfo tty                                     :    set log Redirect\n",
    };
    for (const char *line : lines)
        SAL_logPrint(0, LOG_TABLE_COLOUR, "%s", line);
    for (const dsp::ShellModule *module : dsp::HELP_ORDER)
        module->printHelp();
    return 0;
}

i32 Sys_tskDspDefaultLevel()
{
    if (SAL_logLevel(LOG_LEVEL_WARN) != 0)
        LOG_WARN("SAL_logLevel !!!");
    if (Proc_drvDspDefaultLevel() != 0)
        LOG_WARN("Proc_drvDspDefaultLevel !!!");
    return 0;
}

i32 Proc_drvDspDefaultLevel()
{
    const char *text = getenv("dspLevel");
    if (!text) {
        LOG_WARN("Uboot dspLevel Is NULL !");
        return -1;
    }
    u32 level = atoi(text);
    LOG_INFO("dspLevel is %d !", level);
    if (level > LOG_LEVEL_DEBUG) {
        LOG_WARN("Uboot dspLevel Is Error !");
        return -1;
    }
    if (SAL_logLevel(level) != 0) {
        LOG_ERROR("Set Log Level ERR!");
        return -1;
    }
    return 0;
}
