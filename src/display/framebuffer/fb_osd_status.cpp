// Asks all modules and the system for their state, and turns it into lines of the debug overlay.
#include "display/framebuffer/fb_osd_status.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <span>
#include <string>

#include "analytics/cd_drv.h"
#include "analytics/md_drv.h"
#include "audio/audio_status.h"
#include "capture/capt_drv.h"
#include "display/framebuffer/fb_osd_lines.h"
#include "encode/venc_tsk.h"
#include "face/dfr_buffer.h"
#include "platform/log.h"
#include "platform/text.h"
#include "playback/vdec_drv.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 passMs = 500;

/** A name or a value of a line, cut to its field. */
struct Text {
    char text[FBOSD_TEXT_LEN];

    Text(const char *format, ...) __attribute__((format(printf, 2, 3)))
    {
        va_list values;
        va_start(values, format);
        vsnprintf(text, sizeof(text), format, values);
        va_end(values);
    }
};

/** A line whose name changes is known by its number within the region; others have none. */
void put(FBOSD_REGION region, const Text &name, const Text &value, u32 line = 0)
{
    FBOSD_DATA_ENTRY entry = {};
    entry.line = line;
    entry.region = region;
    entry.nameType = entry.dataType = FBOSD_STRING;
    entry.dataNum = 1;
    dsp::copyText(entry.name, name.text);
    dsp::copyText(entry.data[0].text, value.text);
    FbOsd_PutIn(&entry);
}

// --- The system, as its tools and reports tell it ------------------------------------------------

enum class Answer { Line, Nothing, Failed };

/** The first line of what a shell command prints, without its line feed. */
template <size_t Size>
Answer ask(const char *command, char (&line)[Size])
{
    FILE *pipe = popen(command, "r");
    if (!pipe) {
        LOG_ERROR("FbOsdGetPlatVoFps popen failed!!!");
        return Answer::Failed;
    }
    const bool hasLine = fgets(line, Size, pipe);
    pclose(pipe);
    if (!hasLine)
        return Answer::Nothing;
    line[strcspn(line, "\n")] = '\0';
    return Answer::Line;
}

using Line = char[FBOSD_TEXT_LEN];

void dropPercentSign(Line &line)
{
    if (line[0])
        line[strlen(line) - 1] = '\0';
}

void shortenSize(Line &line)
{
    if (const char *point = strchr(line, '.'); point && point >= line + 2)
        line[point - line - 2] = '\0';
}

void cutAtComma(Line &line)
{
    line[strcspn(line, ",")] = '\0';
}

/** A line from one command, or from two: use and efficiency of a memory chip. */
struct SystemLine {
    const char *name;
    const char *failure;
    const char *command;
    void (*shape)(Line &line) = nullptr;
    const char *second = nullptr;
};

constexpr SystemLine systemLines[] = {
    {"sys_cpu(%)", "cmdStr for sys_cpu is fail", "top -n 1 | grep '^CPU' | awk '{print $2}'",
     dropPercentSign},
    {"demo_cpu(%)", "cmdStr for demo_cpu is fail", "top -n 1 | grep zor_demo | awk '{print $7}'"},
    {"demo_vsz", "cmdStr for demo_vsz is fail", "top -n 1 | grep zor_demo | awk '{print $5}'",
     shortenSize},
    {"ddr1 free", "cmdStr for ddr1 free is fail",
     "cat /proc/hdal/comm/info | grep DDR1 | grep Free | awk '{print $13}'", cutAtComma},
    {"ddr2 free", "cmdStr for ddr2 free is fail",
     "cat /proc/hdal/comm/info | grep DDR2 | grep Free | awk '{print $13}'", cutAtComma},
    {"ddr1 bd", "cmdStr for dram1_info is fail",
     "cat /proc/nvt_drv_sys/dram1_info | grep utilization | awk '{print $2}'", nullptr,
     "cat /proc/nvt_drv_sys/dram1_info | grep efficiency | awk '{print $2}'"},
    {"ddr2 bd", "cmdStr for dram2_info is fail",
     "cat /proc/nvt_drv_sys/dram2_info | grep utilization | awk '{print $2}'", nullptr,
     "cat /proc/nvt_drv_sys/dram2_info | grep efficiency | awk '{print $2}'"},
};

// --- The modules ---------------------------------------------------------------------------------

/** The hardware does not change: it is read once. NULL when that fails. */
const CPLD_HW_INFO *hardware()
{
    static CPLD_HW_INFO record;
    static bool isRead = false;
    isRead = isRead || Cpld_getType(&record) == 0;
    return isRead ? &record : nullptr;
}

const char *codecName(u32 type)
{
    return type == VIDEO_ENC_TYPE_H264    ? "h264"
           : type == VIDEO_ENC_TYPE_H265  ? "h265"
           : type == VIDEO_ENC_TYPE_MJPEG ? "mjpg"
                                          : "unknow";
}

const char *decoderName(u32 kind)
{
    switch (kind) {
    case VDEC_KIND_PLAT_H264:
        return "plat_h264";
    case VDEC_KIND_PLAT_H265:
        return "plat_h265";
    case VDEC_KIND_PLAT_MJPEG:
        return "plat_mpjg";
    case VDEC_KIND_SOFT_H264:
        return "soft_h264";
    case VDEC_KIND_SOFT_H265:
        return "soft_h265";
    case VDEC_KIND_SOFT_MJPEG:
        return "soft_mpjg";
    }
    return "plat";
}

/** How liveness is judged: by whom and, if it is known, for which scene. */
Text livenessText(i32 type, u32 scene)
{
    constexpr const char *scenes[] = {"indoor_low",  "indoor_middle",  "indoor_high",
                                      "outdoor_low", "outdoor_middle", "outdoor_high"};
    if (type != DFR_LD_LIBRARY && type != DFR_LD_ENGINE)
        return {"unknow"};
    const char *name = type == DFR_LD_LIBRARY ? "zyld" : "qoxld";
    return scene < std::size(scenes) ? Text{"%s,%s", name, scenes[scene]} : Text{"%s", name};
}

} // namespace

void *FbOsdGetInfoThread(void *arg)
{
    auto &ctrl = *static_cast<FBOSD_CHN_INFO *>(arg);
    ENTER_THREAD("FbOsdGetInfoThread");
    while (ctrl.infoThread.turn(passMs)) {
        FbOsdGetSysInfo();
        FbOsdGetViInfo();
        FbOsdGetVoInfo();
        FbOsdGetDfrCommonInfo();
        FbOsdGetMicroAIInfo();
        FbOsdGetVencInfo();
        FbOsdGetVdecInfo();
        FbOsdGetAudioInfo();
    }
    return nullptr;
}

void FbOsdGetSysInfo()
{
    for (const SystemLine &each : systemLines) {
        Line line, second;
        Answer answer = ask(each.command, line);
        if (answer == Answer::Line && each.second)
            answer = ask(each.second, second);
        if (answer == Answer::Failed)
            return;
        if (answer == Answer::Nothing) {
            LOG_ERROR("%s", each.failure);
            continue;
        }
        if (each.shape)
            each.shape(line);
        put(FBOSD_SYS, {"%s", each.name},
            each.second ? Text{"util(%s),effic(%s)", line, second} : Text{"%s", line});
    }
}

void FbOsdGetVencInfo()
{
    constexpr const char *cameras[] = {"wl-chn%d", "ir-chn%d"};
    constexpr u32 shownStreams = 2;
    for (u32 dev = 0; dev < gstVencTskCtrl.devCnt; dev++)
        for (u32 sub = 0; sub < shownStreams; sub++) {
            const VENC_TSK_STREAM &stream = gstVencTskCtrl.streams[dev][sub];
            const VENC_CHN_PRM &prm = stream.prm;
            put(FBOSD_VENC, {dev < std::size(cameras) ? cameras[dev] : "", sub},
                {"s(%d),wh(%d*%d)", stream.isStarted, prm.width, prm.height});
            put(FBOSD_VENC, {"%d%d.%s", dev, sub, codecName(prm.videoType)},
                {"gop(%d):qua(%d)", prm.gop, prm.quality}, 1 + dev * shownStreams + sub);
        }
}

void FbOsdGetViInfo()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("!!!pDspInit is null ");
        return;
    }
    const auto standard = [&](u32 chan) { return para->viChnPrm[chan].videoStandard ? 'N' : 'P'; };
    put(FBOSD_VI, {"chn-N/P"},
        para->uiViChn == 1 ? Text{"0-%c", standard(0)}
                           : Text{"0-%c,1-%c", standard(0), standard(1)});

    const CPLD_HW_INFO *record = hardware();
    if (!record)
        return;
    const u32 sensorCount = std::min<u32>(record->sensorCount, std::size(record->sensors));
    for (u32 i = 0; i < sensorCount; i++) {
        const auto &[bytes, rotation, lensType, rest] = record->sensors[i];
        put(FBOSD_VI, {"sensor%d", i}, {"t(%d),c(%d),r(%d)", bytes[0], bytes[1], rotation});
    }
    const auto &chn = Capt_drvGetDrvCtrl()->chn;
    put(FBOSD_VI, {"chn-fps"},
        sensorCount == 1 ? Text{"0-%d", chn[0].fps} : Text{"0-%d,1-%d", chn[0].fps, chn[1].fps});
}

void FbOsdGetVdecInfo()
{
    const auto &[count, decoders] = g_stVdecDrvStatus;
    for (u32 chan = 0; chan < std::min<u32>(count, std::size(decoders)); chan++)
        put(FBOSD_VDEC, {"chn%d", chan},
            {"c(%d),%s", decoders[chan].built, decoderName(decoders[chan].decKind)});
}

void FbOsdGetVoInfo()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("!!!pDspInit is null ");
        return;
    }
    const DISP_DEV_PRM &display = para->dispDevPrm[0];
    put(FBOSD_VO, {"lcd(wh)"}, {"(%dx%d)", display.width, display.height});
    if (const CPLD_HW_INFO *record = hardware())
        put(FBOSD_VO, {"lcd_rotate"}, {"%u", record->displays[0].rotation});

    char line[128];
    const Answer answer =
        ask("cat /proc/hdal/vout/info | grep PROC -A1 | grep PROC -v | awk '{print $6}'", line);
    if (answer == Answer::Line)
        put(FBOSD_VO, {"vo_fps"}, {"%s", line});
    else if (answer == Answer::Nothing)
        LOG_ERROR("cmdStr for vo_fps is fail");
}

void FbOsdGetAudioInfo()
{
    const AUDIO_DRV_STATUS &status = *Audio_drvGetDrvStatus();
    const AUDIO_UPLINE_CHN &talk = status.upLine[0];
    put(FBOSD_AUDIO, {"rate"},
        {"sample(%d),frm(%d)", status.stAudAttr.sampleRate, status.stAudAttr.frameRate});
    put(FBOSD_AUDIO, {"en<1>"},
        {"AudTb(%d),SdkTb(%d)", talk.stAudTb.enable.load(), talk.stSdkTb.enable.load()});
    put(FBOSD_AUDIO, {"en<2>"},
        {"loopBk(%d),Kws(%d)", talk.loopEnable.load(), talk.kwsEnable.load()});
}

void FbOsdGetMicroAIInfo()
{
    const MD_DRV_CTRL &motion = *Mtd_drvGetDrvCtrl();
    const bool isMtd = motion.algType == MD_ALG_MTD;
    const auto level = [&](u32 chan) -> i32 {
        const MD_DEV_INFO &dev = motion.dev[chan];
        if (!isMtd)
            return motion.sensor[chan].level;
        return dev.enable && dev.alg ? dev.alg->level : -1;
    };
    const auto result = [&](u32 chan) {
        return isMtd ? motion.dev[chan].result : motion.sensor[chan].result;
    };
    put(FBOSD_MICRO_AI, {"MdInfo"},
        {"alg(%s),%s", isMtd ? "MTD" : "SEN", motion.dayOrNight ? "day" : "night"});
    put(FBOSD_MICRO_AI, {"chnLevel"}, {"0(%d),1(%d)", level(0), level(1)});
    put(FBOSD_MICRO_AI, {"chnResult"}, {"0(%d),1(%d)", result(0), result(1)});

    const CD_DRV_CTRL &sceneChange = *Cd_drvGetDrvCtrl();
    put(FBOSD_MICRO_AI, {"CdInfo"}, {"start(%d)", sceneChange.start});
    put(FBOSD_MICRO_AI, {"chnStatus"},
        {"0(%d),1(%d)", sceneChange.dev[0].enable.load(), sceneChange.dev[1].enable.load()});
}

void FbOsdGetDfrCommonInfo()
{
    constexpr const char *depthModes[] = {"close", "1vn", "only_fd"};
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    drv.lock.lock();
    const DFR_IN_PROP prop = drv.pstCurInProp;
    const DFR_PACING pacing = drv.pacing;
    drv.lock.unlock();

    put(FBOSD_DFR_COMMON, {"runs(%d)", drv.runStatus.load()},
        {"failCnt(%d)", drv.sendfailcnt.load()}, 1);
    put(FBOSD_DFR_COMMON, {"FRC(ms)"},
        {"fd(%d),bm(%d)", u32(pacing.fdInterval), u32(pacing.bmInterval)});
    put(FBOSD_DFR_COMMON, {prop.isNight ? "isNight" : "isDay"}, {"twortion(%d)", prop.twortion}, 2);
    put(FBOSD_DFR_COMMON, {"cablic"}, {"own(%d),isUse(%d)", prop.cablicOwn, prop.cablicUse});
    put(FBOSD_DFR_COMMON, {"depthMod"},
        {"%s", prop.depthMod < std::size(depthModes) ? depthModes[prop.depthMod] : ""});
    put(FBOSD_DFR_COMMON, {"qsFilted(%d)", drv.qsFilted.load()}, {"qsThresh(%.3f)", prop.faceScore},
        3);
    put(FBOSD_DFR_COMMON, {"needBm(%d)", drv.needBm.load()}, {"bmNum(%d)", drv.bmNum.load()}, 4);
    put(FBOSD_DFR_COMMON, {"ld_prm"}, livenessText(prop.solidType, prop.eScene));
}
