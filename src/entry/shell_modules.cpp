// A row for each module of the debug shell.
#include "entry/shell_modules.h"

#include <string_view>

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
#include "entry/log_shell.h"
#include "entry/system_shell.h"
#include "face/dfr_shell.h"
#include "pack/cipher_tsk.h"
#include "playback/vdec_tsk.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "vproc/dup_shell.h"
#include "vproc/eif_tsk.h"
#include "vproc/frameout_shell.h"
#include "vproc/zorflow_tsk.h"

namespace {

using dsp::ShellModule;

constexpr ShellModule modules[] = {
    {"SYS", Sys_drvProcProcess, Sys_drvHelpInfo, Sys_tskGetFuncitonList, Sys_drvStatusInfoToFile},
    {"ENC", Venc_drvProcProcess, Venc_drvHelpInfo, Venc_tskGetFuncitonList,
     Venc_drvStatusInfoToFile},
    {"CAP", Capt_drvProcProcess, Capt_drvHelpInfo, Capt_tskGetFuncitonList,
     Capt_drvStatusInfoToFile},
    {"DEC", Vdec_drvProcProcess, Vdec_drvHelpInfo, Vdec_tskGetFuncitonList},
    {"DIS", Disp_drvProcProcess, Disp_drvHelpInfo, Disp_tskGetFuncitonList,
     Disp_drvStatusInfoToFile},
    {"FB", Fb_hal_drvProcProcess, Fb_hal_drvHelpInfo, Fb_hal_drvGetFuncitonList},
    {"AUD", Audio_drvProcProcess, Audio_drvHelpInfo, Audio_tskGetFuncitonList,
     Audio_drvStatusInfoToFile},
    {"DFR", Dfr_drvProcProcess, Dfr_drvHelpInfo, Dfr_tskGetFuncitonList, Dfr_drvBuffStatusTofile},
    {"BM", Dfr_imageProcProcess, Dfr_imageHelpInfo, Dfr_tskGetBmFuncitonList},
    {"JENC", Jpeg_drvProcProcess, Jpeg_drvHelpInfo, Jenc_tskGetFuncitonList},
    {"DUP", Dup_drvProcProcess, Dup_drvHelpInfo, Dup_tskGetFuncitonList},
    {"LOG4J", Log4j_procProcess, Log4j_helpInfo, Log4j_getFuncitonList},
    {"EIF", Eif_drvProcProcess, Eif_drvHelpInfo, Eif_tskGetFuncitonList},
    {"FrameOut", FrameOut_drvProcProcess, FrameOut_drvHelpInfo, FrameOut_tskGetFuncitonList},
    {"DVPR", Audio_DvprProcProcess, Audio_DvprHelpInfo, Audio_DvprGetFuncitonList},
    {"SPEEHREC", Audio_SpeehRecProcProcess, Audio_SpeehRecHelpInfo, Audio_SpeehRecGetFuncitonList},
    {"CIPHER", Cipher_drvProcProcess, Cipher_drvHelpInfo, Cipher_tskGetFuncitonList},
    {"QR", Qr_drvProcProcess, Qr_drvHelpInfo, Qr_tskGetFuncitonList},
    {"Zorflow", Zorflow_drvProcProcess, Zorflow_drvHelpInfo, Zorflow_tskGetFuncitonList},
    {"MD", Md_drvProcProcess, Md_drvHelpInfo, Md_tskGetFuncitonList},
};

consteval const ShellModule *row(std::string_view keyword)
{
    for (const ShellModule &module : modules)
        if (module.keyword == keyword)
            return &module;
    throw "no such module"; // ends the build
}

constexpr const ShellModule *helpOrder[] = {
    row("SYS"),      row("ENC"),    row("CAP"),  row("DEC"),      row("DIS"),
    row("FB"),       row("AUD"),    row("DVPR"), row("SPEEHREC"), row("JENC"),
    row("DFR"),      row("BM"),     row("DUP"),  row("LOG4J"),    row("EIF"),
    row("FrameOut"), row("CIPHER"), row("QR"),   row("Zorflow"),  row("MD"),
};

// Four views of the face pipeline show whether it moves.
constexpr const ShellModule *statusOrder[] = {
    row("SYS"), row("CAP"), row("ENC"), row("AUD"), row("DIS"),
    row("DFR"), row("DFR"), row("DFR"), row("DFR"),
};

} // namespace

const std::span<const ShellModule> dsp::SHELL_MODULES = modules;
const std::span<const ShellModule *const> dsp::HELP_ORDER = helpOrder;
const std::span<const ShellModule *const> dsp::STATUS_ORDER = statusOrder;
