// The debug-shell commands behind "dspinfo SpeehRec:".
#include "platform/log.h"
#include "speech/audio_lasr.h"
#include "speech/engine/engine_dump.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "audio_lasr");

namespace {

using dsp::engineDump;
using dsp::withWords;

void Audio_SpeehRecStatusInfo()
{
    const dsp::RecognitionState state = Audio_LasrGetModeInfo();
    LOG_TABLE("\n");
    LOG_TABLE("===================================dsp SpeechRec info "
              "=================================================\n");
    LOG_TABLE("----------------------------------SpeechRec Graph Attr "
              "-------------------------------------------------\n");
    LOG_TABLE("| DevIdx | enable | WorkMode | Crustate | userFlag | KWSEnable | LASREnable |\n");
    LOG_TABLE("|%8d|%8d|%10d|%10d|%10d|%11d|%12d|\n\n", 0, state.isRunning, state.kind,
              state.isWoken, state.isEngineBusy, Audio_kwsCheckSupport(), Audio_lasrCheckSupport());
    LOG_TABLE("\n");
}

void keep(AUDIO_DUMP &dump, u32 enable)
{
    dump.count = 0;
    dump.enable = enable;
}

void keepWords(u32 type, u32 enable)
{
    engineDump.isWhole = type;
    keep(engineDump.words, enable);
    LOG_INFO("Set SVRE save KWS Data Type :%d Enable :%d !", type, enable);
}

void keepSentences(u32 type, u32 enable)
{
    engineDump.isWhole = type;
    keep(engineDump.sentences, enable);
    LOG_INFO("Set SVRE save LASR Data Type :%d Enable :%d !", type, enable);
}

void keepResults(u32, u32 enable)
{
    keep(engineDump.results, enable);
    LOG_INFO("Set save SVRE KWS or LASR callback log Enable :%d !", enable);
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, withWords<Audio_SpeehRecStatusInfo>, nullptr,
     "dspinfo SpeehRec:info                           :    print speech recognition info\n"},
    {"saveKwsData", 3, withWords<keepWords>, PLEASE_INPUT("dspinfo Speeh:saveKwsData 0 1 or 1 1"),
     "dspinfo SpeehRec:saveKwsData type enable        :    save speech, type 0 after wake words, 1 "
     "all\n"},
    {"saveLasrData", 3, withWords<keepSentences>,
     PLEASE_INPUT("dspinfo SpeehRec:saveLasrData 0 1 or 1 1"),
     "dspinfo SpeehRec:saveLasrData type enable       :    the same for sentences\n"},
    {"saveLog", 3, withWords<keepResults>, PLEASE_INPUT("dspinfo SpeehRec:saveLog 0 1"),
     "dspinfo SpeehRec:saveLog DevChan enable         :    save what was heard\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .noText = "FunctionStr error!"};

} // namespace

i32 Audio_SpeehRecProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Audio_SpeehRecHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Audio_SpeehRecGetFuncitonList()
{
    return "  SpeehRec info saveKwsData saveLasrData saveLog";
}
