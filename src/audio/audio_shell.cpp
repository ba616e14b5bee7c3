#include "audio/audio_shell.h"

#include <cstring>

#include "audio/audio_status.h"
#include "audio/audio_tips.h"
#include "audio/check/audio_check.h"
#include "audio/check/speech_test.h"
#include "audio/status_tables.h"
#include "speech/audio_kws.h"
#include "speech/audio_tts.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

using dsp::ShellWords;
using dsp::withWords;

// --- Dumps ---------------------------------------------------------------------------------------

/** A switch that each channel has, or only the first. */
struct DumpKind {
    AUDIO_DUMP &(*find)(u32 chan);
    const char *onText;
    const char *offText; // also tells the number of saved frames
    u32 channels = AUDIO_CHN_MAX;
};

template <AUDIO_DUMP AUDIO_UPLINE_CHN::*dump>
AUDIO_DUMP &upLine(u32 chan)
{
    return g_stAudioDrvStatus.upLine[chan].*dump;
}

template <AUDIO_DUMP AUDIO_DNLINE_CHN::*dump>
AUDIO_DUMP &downLine(u32 chan)
{
    return g_stAudioDrvStatus.dnLine[chan].*dump;
}

/** The texts of a dump that is called alike in both. */
#define DUMP_TEXTS(text) text, text ", save frame num: %d"

constexpr DumpKind downStream = {downLine<&AUDIO_DNLINE_CHN::dumpStream>,
                                 DUMP_TEXTS("dump Dnline data to be decode Enable:%d")};
constexpr DumpKind downPcm = {downLine<&AUDIO_DNLINE_CHN::dumpPcm>,
                              DUMP_TEXTS("dump Dnline data decoded Enable:%d")};
constexpr DumpKind broadcast = {downLine<&AUDIO_DNLINE_CHN::dumpBroadcast>,
                                DUMP_TEXTS("dump Dnline broadcast data  Enable:%d")};
constexpr DumpKind realtimeBroadcast = {
    downLine<&AUDIO_DNLINE_CHN::dumpRtBroadcast>,
    DUMP_TEXTS("dump Dnline Realtime broadcast data  Enable:%d")};
constexpr DumpKind upPacked = {upLine<&AUDIO_UPLINE_CHN::dumpPacked>,
                               DUMP_TEXTS("dump Upline data Packed In Enable :%d")};
constexpr DumpKind upStream = {upLine<&AUDIO_UPLINE_CHN::dumpStream>,
                               "dump Upline data Encoded In Enable :%d",
                               "dump Upline data Audio In Enable :%d, save frame num: %d"};
constexpr DumpKind upPcm = {upLine<&AUDIO_UPLINE_CHN::dumpPcm>,
                            DUMP_TEXTS("dump Upline data Audio In Enable:%d")};
constexpr DumpKind talkEcho = {upLine<&AUDIO_UPLINE_CHN::dumpTbAec>,
                               DUMP_TEXTS("dump Upline talk back data AEC In and Out Enable:%d"),
                               1};
constexpr DumpKind speechEcho = {upLine<&AUDIO_UPLINE_CHN::dumpAsrAec>,
                                 DUMP_TEXTS("dump Upline ASR data AEC In and Out Enable:%d"), 1};

template <const DumpKind &kind>
i32 setDump(const ShellWords &words)
{
    const u32 chan = words.number(1), enable = words.number(2);
    if (chan >= kind.channels) {
        if (kind.channels == 1)
            LOG_ERROR("Chan error! Only chan 0 use AEC! chan: %d", chan);
        else
            LOG_ERROR("Chan error! chan: %d", chan);
        return -1;
    }
    AUDIO_DUMP &dump = kind.find(chan);
    if (enable) {
        dump.count = 0;
        dump.enable = enable;
        LOG_WARN(kind.onText, enable);
    } else {
        dump.enable = 0;
        LOG_WARN(kind.offText, 0, dump.count.load());
    }
    return 0;
}

i32 setMixerDump(u32 chan, u32 enable)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("Chan error! chan: %d", chan);
        return -1;
    }
    AUDIO_DUMP &dump = g_stAudioDrvStatus.stAmer[chan].dump;
    const bool isFirst = dump.count.exchange(0) == 0;
    dump.enable = enable;
    if (isFirst)
        LOG_WARN("dump amer dataEnable:%d, save frame num: %d", enable, 0);
    else
        LOG_WARN("dump amer dataEnable:%d", enable);
    return 0;
}

i32 keepOutputOpen(u32 chan, u32 enable)
{
    if (chan >= AUDIO_CHN_MAX) {
        LOG_ERROR("Chan error! chan: %d", chan);
        return -1;
    }
    g_stAudioDrvStatus.dnLine[chan].aoCtrlOff = enable;
    LOG_WARN("Close Ao Ctrl:%d Enable:%d", chan, enable);
    return 0;
}

// --- Speech --------------------------------------------------------------------------------------

i32 dumpSpeech(u32 enable)
{
    AUDIO_TTS_INFO *info;
    if (Audio_ttsGetPrcoParam(&info) != 0) {
        LOG_ERROR("Audio_ttsGetPrcoParam error! ");
        return -1;
    }
    const u32 savedNum = info->savedNum;
    if (Audio_ttsSetPrcoParam(enable, 0) != 0) {
        LOG_ERROR("Audio_ttsSetPrcoParam error! ");
        return -1;
    }
    if (enable)
        LOG_WARN("dump TTS data Enable:%d", enable);
    else
        LOG_WARN("dump TTS data Enable:%d, save num: %d", 0, savedNum);
    return 0;
}

i32 testSpeech(const ShellWords &words)
{
    const u32 enable = words.number(1), loopTime = words.number(2);
    const char *text = words.count() == 4 ? words.text(3) : nullptr;
    if (words.count() > 2)
        LOG_WARN("TTS conver test loopTime: %d", loopTime);
    if (text)
        LOG_WARN("TTS conver test txt: %s", text);
    if (Audio_drvTtsConverTest(enable, loopTime, text) != 0) {
        LOG_ERROR("Audio_ttsSetPrcoParam error! ");
        return -1;
    }
    LOG_WARN("TTS conver test Enable: %d", enable);
    return 0;
}

i32 dumpKeywords(u32 enable, u32 saveType)
{
    AUDIO_KWS_INFO *info;
    if (Audio_SpeechGetPrcoParam(&info) != 0) {
        LOG_ERROR("Audio_ttsGetPrcoParam error! ");
        return -1;
    }
    const u32 savedLen = info->savedLen;
    if (Audio_SpeechSetPrcoParam(enable, saveType, 0) != 0) {
        LOG_ERROR("Audio_ttsGetPrcoCtrl error! ");
        return -1;
    }
    if (enable)
        LOG_WARN("dump KWS data Enable:%d", enable);
    else
        LOG_WARN("dump KWS data Enable:%d, save len: %d", 0, savedLen);
    return 0;
}

bool isFlag(const char *word)
{
    return strcmp(word, "0") == 0 || strcmp(word, "1") == 0;
}

bool isSoundFile(const char *word)
{
    return strstr(word, ".wav") || strstr(word, ".pcm");
}

/** Lets the spotter hear a file; it may come with a flag that repeats it, or alone. */
i32 testKeywords(const ShellWords &words)
{
    const u32 enable = words.number(2);
    u32 isLoop = 0;
    const char *file = nullptr;
    if (enable && words.count() == 4) {
        if (isFlag(words.text(3))) {
            isLoop = words.number(3);
        } else if (isSoundFile(words.text(3))) {
            file = words.text(3);
        } else {
            LOG_ERROR("Cmd error! Please input \"KWSrectest: 0 enable <bloop> \"");
            LOG_ERROR("                     or \"KWSrectest: 0 enable <fileName> \"");
            return -1;
        }
    } else if (enable && words.count() == 5) {
        if (!isFlag(words.text(3)) || !isSoundFile(words.text(4))) {
            LOG_ERROR("Cmd error! Please input \"KWSrectest: 0 enable <bloop> <fileName>\" ");
            return -1;
        }
        isLoop = words.number(3);
        file = words.text(4);
    }
    return Audio_SpeechDebugProc(0, enable, &isLoop, file);
}

i32 setVoiceActivity(const ShellWords &words)
{
    const u32 enable = words.number(2), vadThr = words.number(3);
    const bool hasThreshold = enable && words.count() == 4;
    return Audio_SpeechDebugProc(1, enable, hasThreshold ? &vadThr : nullptr, nullptr);
}

i32 debugKeywords(const ShellWords &words)
{
    if (words.count() < 3) {
        for (const char *line :
             {"Cmd error! Please input \"KWSdebug: type enable <param1> <param2>\" ",
              "type 0: kws recog test, use:  ", "   \"KWSdebug: 0 enable \"",
              "   \"KWSdebug: 0 enable <bloop>\"", "   \"KWSdebug: 0 enable <fileName>\"",
              "   \"KWSdebug: 0 enable <bloop> <fileName>\"",
              "type 1: set if vad enable and set vad thres, use:  ", "   \"KWSdebug: 1 enable\"",
              "   \"KWSdebug: 1 enable <vadThr>\""})
            LOG_ERROR("%s", line);
        return -1;
    }
    const u32 type = words.number(1);
    i32 result = type == 0 ? testKeywords(words) : type == 1 ? setVoiceActivity(words) : 0;
    if (result != 0)
        LOG_ERROR("Audio_SpeechDebugProc error! ");
    return result;
}

// --- Prompts and self-test -----------------------------------------------------------------------

i32 setTips(const ShellWords &words)
{
    if (words.count() < 2) {
        for (const char *line : {"Cmd error! Please input \"AudTips: mode enable\" ", "mode 0: MD ",
                                 "mode 1: DFR ", "mode 2: 1VN ", "mode 3: ALL "})
            LOG_ERROR("%s", line);
        return -1;
    }
    const u32 enable = words.number(2);
    if (Audio_drvProcSetTips(words.number(1), enable) != 0) {
        LOG_ERROR("Audio_drvProcSetTips error! ");
        return -1;
    }
    LOG_WARN("open audio tips Enable:%d", enable);
    return 0;
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, withWords<Audio_drvStatusInfo>, nullptr,
     "dspinfo aud:info                            :    print audio info \n"},
    {"DNAoctl", 3, withWords<keepOutputOpen>, PLEASE_INPUT("DNAoctl:chan enable"),
     "dspinfo aud:DNAoctl chnid enable            :    Close AO    Ctrl eg:dspinfo aud:DNAoctl 0 "
     "0\n"},
    {"DNstream", 3, setDump<downStream>, PLEASE_INPUT("DNstream:chan enable"),
     "dspinfo aud:DNstream chnid enable           :    dump Dnline data to be decode eg:dspinfo "
     "aud:DNstream 0 1\n"},
    {"DNpcm", 3, setDump<downPcm>, PLEASE_INPUT("DNpcm:chan enable"),
     "dspinfo aud:DNpcm chnid enable              :    dump Dnline data decoded eg:dspinfo "
     "aud:DNpcm 0 1\n"},
    {"UPpacked", 3, setDump<upPacked>, PLEASE_INPUT("UPrtp:chan enable"),
     "dspinfo aud:UPpacked chnid enable           :    dump Upline data Packed eg:dspinfo "
     "aud:UPpacked 0 1\n"},
    {"UPstream", 3, setDump<upStream>, PLEASE_INPUT("UPstream:chan enable"),
     "dspinfo aud:UPstream chnid enable           :    dump Upline data Encoded eg:dspinfo "
     "aud:UPstream 0 1\n"},
    {"UPpcm", 3, setDump<upPcm>, PLEASE_INPUT("UPpcm:chan enable"),
     "dspinfo aud:UPpcm chnid enable              :    dump Upline data Audio In eg:dspinfo "
     "aud:UPpcm 0 1\n"},
    {"TBaec", 3, setDump<talkEcho>, PLEASE_INPUT("TBaec:chan enable"),
     "dspinfo aud:TBaec (chnid) (enable)          :    dump Upline talk back aec  data eg:dspinfo "
     "aud:TBaec 0 1\n"},
    {"ASRaec", 3, setDump<speechEcho>, PLEASE_INPUT("ASRaec:chan enable"),
     "dspinfo aud:ASRaec (chnid) (enable)         :    dump Upline asr aec data eg:dspinfo "
     "aud:ASRaec 0 1\n"},
    {"TTSconvt", 2, withWords<dumpSpeech>, PLEASE_INPUT("TTSconvt:enable"),
     "dspinfo aud:TTSconvt enable                 :    dump TTS convt data eg:dspinfo "
     "aud:TTSconvt 1\n"},
    {"TTSTest", 2, testSpeech, PLEASE_INPUT("TTSconvt:enable"),
     "dspinfo aud:TTSTest enable loopTime (text)  :    TTS convt test eg:dspinfo aud:TTSTest 1 1 "
     "\xD0\xBB\xD0\xBB\n"},
    {"KWSsendrec", 2, withWords<dumpKeywords>, PLEASE_INPUT("TTScb:enable"),
     "dspinfo aud:KWSsendrec enable               :    dump KWS send to recog data eg:dspinfo "
     "aud:KWSsendrec 1\n"},
    {"KWSdebug", 1, debugKeywords, nullptr,
     "dspinfo aud:KWSdebug type enable (p1) (p2)  :    Speech  Recog Test eg:dspinfo "
     "aud:KWSrectest 0 1 (bloop) (fileName)\n"},
    {"AudTips", 1, setTips, nullptr,
     "dspinfo aud:AudTips type enable             :    open audio tips  eg:dspinfo aud:AudTips 0 "
     "1\n"},
    {"RTbc", 3, setDump<realtimeBroadcast>, PLEASE_INPUT("RTbc:chan enable"),
     "dspinfo aud:RTbc chnid enable               :    dump Realtime broadcast data\n"},
    {"DNbroadcast", 3, setDump<broadcast>, PLEASE_INPUT("DNbroadcast:chan enable"),
     "dspinfo aud:DNbroadcast chnid enable        :    dump Dnline broadcast data eg:dspinfo "
     "aud:DNbroadcast 0/1 0/1\n"},
    {"Amer", 3, withWords<setMixerDump>, PLEASE_INPUT("Amer:chan enable"),
     "dspinfo aud:Amer chnid enable               :    dump Amer data eg:dspinfo aud:Amer 0 1\n"},
    {"autoCheck", 1, withWords<Audio_drvStartAutoCheck>, nullptr,
     "dspinfo aud:autoCheck                       :    Auto check SPK and MIC status eg:dspinfo "
     "aud:autoCheck\n",
     "Start Auto Check Failed !!!"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

} // namespace

i32 Audio_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Audio_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}
