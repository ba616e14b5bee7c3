#include "audio/status_tables.h"

#include "audio/audio_status.h"
#include "platform/log.h"
#include "speech/audio_kws.h"
#include "speech/audio_tts.h"
#include "system/init_para.h"
#include "system/status_output.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

using dsp::StatusOutput;

constexpr StatusOutput console = {nullptr, 120};
constexpr int fileWidth = 60;

void printDevice(const StatusOutput &out)
{
    const AUDIO_DEV_ATTR &attr = g_stAudioDrvStatus.stAudAttr;
    out.printHeading("------------ Audio Dev Attr ");
    out.print("| DevIdx | ChnNum | WorkMode | CodeType | SampleRate | BitWidth | SoundMode | "
              "FrameRate | FrameLen |\n");
    out.print("|%8d|%8d|%10d|%10d|%12d|%10d|%11d|%11d|%10d|\n\n", attr.devIdx, attr.chnNum,
              attr.workMode, attr.codeType, attr.sampleRate, attr.bitWidth, attr.soundMode,
              attr.frameRate, attr.frameLen);
}

void printPlay(const StatusOutput &out, u32 chan)
{
    AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;
    AUDIO_DNLINE_CHN &line = status.dnLine[chan];
    std::unique_lock guard(line.ring.lock);
    const u32 loopCnt = line.ring.loopCnt, enType = line.ring.enType;
    const u32 dataLen = line.ring.dataLen, frmNum = line.ring.frmNum;
    const AUDIO_RANK rank = line.ring.rank;
    guard.unlock();

    char row[256];
    snprintf(row, sizeof(row), "|%6d|%8d|%9d|%10d|%10d|%7d|%8d|%8d|%10d|%10d|%10d|%9d|%8d|", chan,
             line.ring.ringPlaying.load(), loopCnt, rank.playType, rank.priority,
             status.stAudAttr.devIdx, line.aoChan.load(), enType,
             status.upLine[chan].aiVolume.load(), status.aoVolumeRing.load(),
             status.aoVolumeTalk.load(), dataLen, frmNum);
    const bool isConsole = !out.file;
    out.printHeading("------------ DnLine play info ");
    out.print(
        "| chan | enable | loopCnt | PlayType | priority | AoDev | AoChan | enType | AiVolume "
        "| AoVolume_RING | AoVolume_TALK | dataLen | frmNum |%s\n",
        isConsole ? " SampleRate |" : "");
    if (isConsole)
        out.print("%s%12d|\n\n", row, status.procPrm[chan].dnRate.load());
    else
        out.print("%s\n\n", row);
}

void printCapture(const StatusOutput &out, u32 chan)
{
    const AUDIO_UPLINE_CHN &line = g_stAudioDrvStatus.upLine[chan];
    const u32 upRate = g_stAudioDrvStatus.procPrm[chan].upRate;
    out.printHeading("------------ UpLine audio capture info ");
    out.print("| chan | enable | bypassAec | getAudFrmTime | aecProcTime | captAudThrTime | "
              "DupAudThrTime | SampleRate | frmLen |\n");
    out.print("|%6d|%8d|%11d|%13dms|%11dms|%14dms|%13dms|%12d|%8d|\n\n", chan, line.isListenedTo(),
              line.bypassAec.load(), line.getAudFrmTime.load(), line.aecProcTime.load(),
              line.captAudThrTime.load(), line.dupAudThrTime.load(), upRate,
              dsp::audioFrameBytes(upRate));
}

constexpr const char *talkColumns = "| chan | enable | enType | PsPack | Mp4Pack | RtpPack | "
                                    "InputAddr | InputLen | OutputAddr | OutputLen |%s\n";

/** A listener with its coder. */
void printTalk(const StatusOutput &out, u32 chan, const AUDIO_TALKBACK &talk,
               const AUDIO_CODEC_HNDL &coder)
{
    char row[256];
    snprintf(row, sizeof(row), "|%6d|%8d|%8d|%8d|%9d|%9d|%11p|%10d|%12p|%11d|", chan,
             talk.enable.load(), talk.enType.load(), talk.psPack.load(), talk.mp4Pack.load(),
             talk.rtpPack.load(), static_cast<const void *>(coder.inAddr), coder.inLen,
             static_cast<const void *>(coder.outAddr), coder.outSize);
    if (out.file)
        out.print("%s\n\n", row);
    else
        out.print("%s%12d|\n\n", row, g_stAudioDrvStatus.procPrm[chan].upRate.load());
}

void printStreamTalk(const StatusOutput &out, u32 chan)
{
    const AUDIO_UPLINE_CHN &line = g_stAudioDrvStatus.upLine[chan];
    out.printHeading("------------ UpLine audio talkback info ");
    if (!out.file) {
        out.print(talkColumns, " SampleRate |");
        printTalk(out, chan, line.stAudTb, line.stAudTbEnc);
        return;
    }
    const AUDIO_CODEC_HNDL &coder = line.stAudTbEnc;
    out.print("| chan | enable | enType | InputAddr | InputLen | OutputAddr | OutputLen |\n");
    out.print("|%6d|%8d|%8d|%11p|%10d|%12p|%11d|\n\n", chan, line.stAudTb.enable.load(),
              line.stAudTb.enType.load(), static_cast<const void *>(coder.inAddr), coder.inLen,
              static_cast<const void *>(coder.outAddr), coder.outSize);
}

void printHostTalk(const StatusOutput &out, u32 chan)
{
    const AUDIO_UPLINE_CHN &line = g_stAudioDrvStatus.upLine[chan];
    out.printHeading("------------ UpLine sdk talkback info ");
    out.print(talkColumns, "");
    printTalk(out, chan, line.stSdkTb, line.stSdkTbEnc);

    const TALKBACK_POOL &pool = SystemPrm_getDspInitPara()->talkBackPool;
    out.printHeading("------------ TalkBack Idx info ");
    out.print("| HostWIdx | HostRIdx | DspWIdx | DspRIdx |\n");
    out.print("|%10d|%10d|%9d|%9d|\n\n", pool.HostWIdx, pool.HostRIdx, pool.DspWIdx, pool.DspRIdx);
}

bool printSpeech()
{
    AUDIO_TTS_INFO *info;
    if (Audio_ttsGetPrcoParam(&info) != 0) {
        LOG_ERROR("Audio_ttsGetPrcoParam error! ");
        return false;
    }
    console.printHeading("------------ TTS convert info ");
    console.print("| sessioNum | curVoice | usageType | convtOver | playOver | stPlayType | "
                  "priority | audLen | readLen | SampleRate |\n");
    console.print("|%11d|%10x|%11d|%11d|%10d|%12x|%10d|%8d|%9d|%12d|\n\n", info->sessioNum,
                  info->curVoice, info->usageType, info->convtOver, info->playOver,
                  info->stPlayType, info->priority, info->audLen, info->readLen, info->SampleRate);
    return true;
}

bool printKeywords()
{
    AUDIO_KWS_INFO *info;
    if (Audio_SpeechGetPrcoParam(&info) != 0) {
        LOG_ERROR("Audio_ttsGetPrcoParam error! ");
        return false;
    }
    console.printHeading("------------ speech recog info ");
    console.print("| holdTime | wuwThres | kwsThres | getDataTime | delTalTime | dealTime | "
                  "emptQueNum | fullQueNum | useVad | VadThr |\n");
    console.print("|%10llu|%10d|%10d|%13llu|%12llu|%10llu|%12llu|%12llu|%8d|%8d|\n\n",
                  info->holdTime, info->wuwThres, info->kwsThres, info->getDataTime,
                  info->delTalTime, info->dealTime, info->emptQueNum, info->fullQueNum,
                  info->useVad, info->VadThr);
    return true;
}

void printMixer(u32 chan)
{
    const AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[chan];
    auto priority = [&](AUDIO_MIX_SOURCE source) { return mixer.priority[source].load(); };
    console.printHeading("------------ DnLine Amer info ");
    console.print("| amerInited | bEnable | mainVolume | subVolume | sampleRate | playback | sdkTb "
                  "| audTb | bc | RTbc | loopback |\n");
    console.print("|%12d|%9x|%12d|%11d|%12d|%10d|%7x|%7d|%4d|%6d|%10d|\n\n",
                  mixer.amerInited.load(), mixer.bEnable.load(), mixer.mainVolume.load(),
                  mixer.subVolume.load(), g_stAudioDrvStatus.stAudAttr.sampleRate,
                  priority(AUDIO_MIX_RING), priority(AUDIO_MIX_TALKBACK),
                  priority(AUDIO_MIX_STREAM), priority(AUDIO_MIX_BROADCAST),
                  priority(AUDIO_MIX_REALTIME_BROADCAST), priority(AUDIO_MIX_LOOPBACK));
}

} // namespace

void Audio_drvStatusInfo()
{
    const u32 chnNum = g_stAudioDrvStatus.stAudAttr.chnNum;
    console.printHeading("========== dsp audio info ");
    printDevice(console);
    for (u32 chan = 0; chan < chnNum; chan++) {
        printPlay(console, chan);
        printCapture(console, chan);
        printStreamTalk(console, chan);
        printHostTalk(console, chan);
    }
    if (printSpeech() && printKeywords() && chnNum > 0)
        printMixer(chnNum - 1);
}

void Audio_drvStatusInfoToFile(FILE *file)
{
    const StatusOutput out = {file, fileWidth};
    out.printHeading("========== dsp audio info ");
    printDevice(out);
    for (u32 chan = 0; chan < g_stAudioDrvStatus.stAudAttr.chnNum; chan++) {
        printPlay(out, chan);
        printStreamTalk(out, chan);
        printHostTalk(out, chan);
    }
}
