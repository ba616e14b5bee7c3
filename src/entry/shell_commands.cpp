// The modules that the debug shell reaches, and the way to them.
#include "entry/shell_commands.h"

#include <strings.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "analytics/md_tsk.h"
#include "analytics/qr_drv.h"
#include "audio/audio_shell.h"
#include "audio/audio_tsk.h"
#include "capture/capt_shell.h"
#include "capture/capt_tsk.h"
#include "display/disp_shell.h"
#include "display/disp_tsk.h"
#include "display/fb_drv.h"
#include "encode/jpeg_tsk.h"
#include "encode/venc_shell.h"
#include "encode/venc_tsk.h"
#include "entry/system_shell.h"
#include "face/dfr_shell.h"
#include "pack/cipher_tsk.h"
#include "platform/log.h"
#include "platform/log4j.h"
#include "platform/text.h"
#include "playback/vdec_tsk.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "vproc/dup_shell.h"
#include "vproc/eif_tsk.h"
#include "vproc/frameout_shell.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP", "proc_drv");

namespace {

struct ShellModule {
    const char *keyword;
    i32 (*process)(char *command);
    const char *(*listKeywords)(); // for the greeting; may answer NULL
};

constexpr ShellModule modules[] = {
    {"SYS", Sys_drvProcProcess, Sys_tskGetFuncitonList},
    {"ENC", Venc_drvProcProcess, Venc_tskGetFuncitonList},
    {"CAP", Capt_drvProcProcess, Capt_tskGetFuncitonList},
    {"DEC", Vdec_drvProcProcess, Vdec_tskGetFuncitonList},
    {"DIS", Disp_drvProcProcess, Disp_tskGetFuncitonList},
    {"FB", Fb_hal_drvProcProcess, Fb_hal_drvGetFuncitonList},
    {"AUD", Audio_drvProcProcess, Audio_tskGetFuncitonList},
    {"DFR", Dfr_drvProcProcess, Dfr_tskGetFuncitonList},
    {"BM", Dfr_imageProcProcess, Dfr_tskGetBmFuncitonList},
    {"JENC", Jpeg_drvProcProcess, Jenc_tskGetFuncitonList},
    {"DUP", Dup_drvProcProcess, Dup_tskGetFuncitonList},
    {"LOG4J", Log4j_procProcess, Log4j_getFuncitonList},
    {"EIF", Eif_drvProcProcess, Eif_tskGetFuncitonList},
    {"FrameOut", FrameOut_drvProcProcess, FrameOut_tskGetFuncitonList},
    {"DVPR", Audio_DvprProcProcess, Audio_DvprGetFuncitonList},
    {"SPEEHREC", Audio_SpeehRecProcProcess, Audio_SpeehRecGetFuncitonList},
    {"CIPHER", Cipher_drvProcProcess, Cipher_tskGetFuncitonList},
    {"QR", Qr_drvProcProcess, Qr_tskGetFuncitonList},
    {"Zorflow", Zorflow_drvProcProcess, Zorflow_tskGetFuncitonList},
    {"MD", Md_drvProcProcess, Md_tskGetFuncitonList},
};

constexpr void (*helpPrinters[])() = {
    Sys_drvHelpInfo,        Venc_drvHelpInfo,   Capt_drvHelpInfo,    Vdec_drvHelpInfo,
    Disp_drvHelpInfo,       Fb_hal_drvHelpInfo, Audio_drvHelpInfo,   Audio_DvprHelpInfo,
    Audio_SpeehRecHelpInfo, Jpeg_drvHelpInfo,   Dfr_drvHelpInfo,     Dfr_imageHelpInfo,
    Dup_drvHelpInfo,        Log4j_helpInfo,     Eif_drvHelpInfo,     FrameOut_drvHelpInfo,
    Cipher_drvHelpInfo,     Qr_drvHelpInfo,     Zorflow_drvHelpInfo, Md_drvHelpInfo,
};

} // namespace

void dsp::listShellKeywords(std::span<char> text)
{
    text[0] = '\0';
    for (const ShellModule &module : modules)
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
    for (const ShellModule &module : modules) {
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
    for (auto printHelp : helpPrinters)
        printHelp();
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
