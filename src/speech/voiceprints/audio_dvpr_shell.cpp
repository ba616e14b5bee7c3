// The debug-shell commands behind "dspinfo dvpr:".
#include "speech/audio_dvpr.h"
#include "speech/svr_hal.h"
#include "speech/voiceprints/voice_dumps.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace {

using dsp::voiceDumps;
using dsp::withWords;

// Prints one snapshot as two tables, the first for the graph at the microphone and the second for
// that of imports. Both show the same workMode, which is three higher while an import runs.
void Audio_DvprStatusInfo()
{
    const dsp::VoiceStatus status = Audio_DvprGetModeInfo();
    LOG_TABLE("======================== dsp dvpr info ========================\n");
    LOG_TABLE("------------------------ dvpr Graph Attr ----------------------\n");
    LOG_TABLE("| DevIdx | enable | WorkMode | userFlag |\n");
    LOG_TABLE("|%8d|%8d|%10d|%10d|\n", 0, status.isEnabled, status.workMode, status.isListening);
    LOG_TABLE("-------- dvpr Graph 2 Attr only for import data regist --------\n");
    LOG_TABLE("| DevIdx | WorkMode | userFlag |\n");
    LOG_TABLE("|%8d|%10d|%10d|\n", 1, status.workMode, status.isImporting);
}

// Ties a flag in voiceDumps to the line that reports its change. The flag must have static
// storage, or the constants below could not be constexpr.
struct Switch {
    std::atomic<u32> &enable;
    // Needs exactly one %d, which set() fills with the new value.
    const char *text; // log line
};

constexpr Switch registered = {voiceDumps.registered.enable, "Set save Regist Model enable :%d !"};
constexpr Switch recognised = {voiceDumps.recognised.enable,
                               "Set save Recognize Model enable :%d !"};
constexpr Switch compared = {voiceDumps.compared.enable, "Set save1v1Model enable :%d !"};
constexpr Switch imported = {voiceDumps.imported.enable, "Set save Import DataModel enable :%d !"};
constexpr Switch pieces = {voiceDumps.pieces.enable, "Set save send ENG data enable :%d !"};
constexpr Switch recordings = {voiceDumps.recordings.enable,
                               "Set save send ENG total data enable :%d !"};
constexpr Switch results = {voiceDumps.logsResults, "Set open ENG cb log enable :%d !"};

// Makes a separate function for each Switch, so a row of the table needs no further data to know
// its flag. The first number, the channel, is ignored: "saveData 0 1" and "saveData 5 1" do the
// same.
template <const Switch &which>
void set(u32, u32 enable)
{
    // saveVoice() and takeVoiceResult() test for non-zero, so 2 switches on just as 1 does.
    which.enable = enable;
    LOG_INFO(which.text, enable);
}

// The numbers come in the order of the help text: "qrn 3 1 0 0" means level 3, on, console,
// content 0.
void setEngineLog(u32 level, u32 isOn, u32 type, u32 content)
{
    Svr_halSetQrnLog(level, isOn, type, content);
    LOG_INFO("Set SvrQrnLoglevel %d_%d_%d_%d", level, isOn, type, content);
}

// Ignores the channel. As it uses the host's own command, it starts the engine if that has not
// happened yet.
i32 logKeyWord(u32)
{
    return Audio_DvprGetKeyWord();
}

// A row for a Switch. The keyword must be a string literal, because it is joined with the texts
// around it; gap holds the blanks that align the help.
#define SWITCH(keyword, name, gap, purpose)                                                        \
    {                                                                                              \
        keyword, 3, withWords<set<name>>, PLEASE_INPUT("dspinfo dvpr:" keyword " 0 1"),            \
            "dspinfo dvpr:" keyword " (chnid) (enable)" gap ":    " purpose                        \
            " eg:dspinfo dvpr:" keyword " 0 1\n"                                                   \
    }

// The number in a row counts the keyword as well: info alone is 1, qrn with its four values is 5.
constexpr dsp::ShellRow commands[] = {
    {"info", 1, withWords<Audio_DvprStatusInfo>, nullptr,
     "dspinfo dvpr:info                            :    print audio DVPR info "
     "eg:dspinfo dvpr:info\n"},
    SWITCH("saveRegModel", registered, "   ", "save model after Regist success"),
    SWITCH("saveRecModel", recognised, "   ", "save model after Recognize success"),
    SWITCH("save1v1Model", compared, "   ", "save model before 1v1 Compare"),
    SWITCH("saveImpModel", imported, "   ", "save model before Import Data to Regist"),
    SWITCH("saveData", pieces, "       ", "save data after send Data to ENG"),
    SWITCH("saveTotalData", recordings, "  ", "save total data after stop Regist or Recognize"),
    SWITCH("openLog", results, "        ", "open ENG cb log"),
    {"qrn", 5, withWords<setEngineLog>, "param error Cmd[1] %p %p %p %p",
     "dspinfo dvpr:qrn (level) (switch) (type) (content) :    print qrn log level(0-6) switch(0/1) "
     "type(0-console 1-file) content(bit 0xxxxxxx) eg:dspinfo dvpr:qrn 3 1 0 0\n"},
    {"getpwd", 2, withWords<logKeyWord>, PLEASE_INPUT("dspinfo dvpr:getpwd 0"),
     "dspinfo dvpr:getpwd (chnid)                  :    get ENG pwd config now "
     "eg:dspinfo dvpr:getpwd 0\n"},
};

// Running a command and printing the help use the same rows, so a new row appears in both.
constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .noText = "FunctionStr error!"};

} // namespace

i32 Audio_DvprProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Audio_DvprHelpInfo()
{
    dsp::printShellHelp(shell);
}

// A separate text, to be changed by hand whenever a keyword in commands changes.
const char *Audio_DvprGetFuncitonList()
{
    return "  Dvpr info saveRegModel saveRecModel save1v1Model saveImpModel saveData saveTotalData "
           "openLog qrn getpwd";
}
