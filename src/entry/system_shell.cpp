// Tables of the library's state, on the console for the "sys:" commands and in the status dump.
#include "entry/system_shell.h"

#include "picture/jdec_drv.h"
#include "platform/heap.h"
#include "platform/heap_list.h"
#include "platform/log.h"
#include "platform/media_list.h"
#include "platform/status.h"
#include "system/capabilities.h"
#include "system/history.h"
#include "system/init_para.h"
#include "system/shell_table.h"
#include "system/status_output.h"
#include "system/version.h"

LOG_SOURCE("DSP", "sys_drv");

namespace {

/** The pools' tables are slightly narrower in a file. */
struct Output : dsp::StatusOutput {
    const char *recPoolRow;
    const char *netPoolRow;
};

constexpr Output console = {
    {nullptr, 90},
    "|%5d|%10d|%9d|%9d|%9d|%12d|%13d|%8d|\n",
    "|%5d|%10d|%11d|%6d|%9d|%12d|%8d|\n",
};

Output dumpFile(FILE *file)
{
    return {
        {file, 60},
        "|%5d|%10d|%8d|%8d|%9d|%12d|%13d|%8d|\n",
        "|%5d|%11d|%11d|%6d|%9d|%12d|%8d|\n",
    };
}

void printVersion(const Output &out)
{
    out.print("\n[DSP_SYS] DSP version: %d.%d.%d Svn %d , BUILD TIME : %s %s \n",
              dsp::MAJOR_VERSION, dsp::MINOR_VERSION, dsp::PATCH_VERSION, dsp::BUILD_NUMBER,
              dsp::BUILD_DATE, dsp::BUILD_TIME);
}

void printRecPools(const Output &out, const REC_POOL_INFO *pools)
{
    out.print(
        "| Chn | TotalLen | rOffset | wOffset | MuxType | StreamType | LastFrmTime | FrmCnt |\n");
    for (u32 i = 0; i < DSP_MAX_CHN; i++) {
        const REC_POOL_INFO &pool = pools[i];
        out.print(out.recPoolRow, i, pool.TotalLen, pool.rOffset, pool.wOffset, pool.MuxType,
                  pool.StreamType, pool.LastFrmTime, pool.FrmCnt);
    }
}

void printNetPools(const Output &out, const NET_POOL_INFO *pools)
{
    out.print("| Chn | TotalLen | totalWLen | wIdx | MuxType | StreamType | FrmCnt |\n");
    for (u32 i = 0; i < DSP_MAX_CHN; i++) {
        const NET_POOL_INFO &pool = pools[i];
        out.print(out.netPoolRow, i, pool.TotalLen, pool.totalWLen, pool.wIdx, pool.MuxType,
                  pool.StreamType, pool.FrmCnt);
    }
}

/** The host's settings and the pools that it shares with the library. */
void printParameterBlock(const Output &out, const DSP_INIT_PARA &para)
{
    out.printHeading("========== device info ");
    out.print("| viType | aiType | boardType |   sn   | memUsed |\n");
    out.print("|%8d|%8d|%11d|%8d|%8dK|\n", para.viType, para.aiType, para.boardType, para.sn,
              SAL_memTotalLen() / 1024);

    out.printHeading("========== Module Init info ");
    out.print("| encChnCnt | decChnCnt | ipcChnCnt | disChnCnt |\n");
    out.print("|%11d|%11d|%11d|%11d|\n", para.encChnCnt, para.decChnCnt, para.ipcChnCnt,
              para.disChnCnt);

    out.printHeading("========== app send info ");
    out.printHeading("------------ NoSignalInfo ");
    out.print("| Num | ImgAddr | ImgSize | ImgW | ImgH |\n");
    const NO_SIGNAL_INFO &pictures = para.NoSignalInfo;
    for (u32 i = 0; i < std::size(pictures.address); i++)
        out.print("|%5d|%9p|%9d|%6d|%6d|\n", i, pictures.address[i], pictures.size[i],
                  pictures.width[i], pictures.height[i]);

    out.printHeading("========== Shared buffer info ");
    out.printHeading("------------ RecPoolMain Info ");
    printRecPools(out, para.recPool[MAIN_STREAM_CHN]);
    out.printHeading("------------ RecPoolSub Info ");
    printRecPools(out, para.recPool[SUB_STREAM_CHN]);
    out.printHeading("------------ NetPoolMain Info ");
    printNetPools(out, para.netPool[MAIN_STREAM_CHN]);
    out.printHeading("------------ NetPoolSub Info ");
    printNetPools(out, para.netPool[SUB_STREAM_CHN]);
}

void printCapabilities()
{
    const struct {
        const char *name;
        bool isShown;
    } flags[] = {
        {"BoardTypeParse_IsSupport", dsp::isBoardKnown()},
        {"BoardTypeParse_AudioInIsSupport", dsp::hasAudioInput()},
        {"BoardTypeParse_SensorPower", dsp::switchesSensorPower()},
        {"BoardTypeParse_SensorReset", dsp::resetsSensors()},
        {"BoardTypeParse_ViMirror", !dsp::mirrorsCapture()},
        {"BoardTypeParse_TwoRes", !dsp::seeksFacesInTwoSizes()},
        {"BoardTypeParse_SrcResBm", dsp::recognisesInFullSize()},
    };
    for (const auto &flag : flags)
        if (flag.isShown)
            console.print("\n[%s]\n", flag.name);
}

/** A copy of a history in the order of its events; the console is too slow for its lock. */
template <typename Entry>
class HistoryCopy {
public:
    explicit HistoryCopy(const APP_HISTORY<Entry> &history)
    {
        dsp::MutexGuard guard(history.lock);
        if (history.wrapped)
            for (u32 i = history.wIdx; i < HISTORY_LENGTH; i++)
                entries_[count_++] = history.entries[i];
        for (u32 i = 0; i < history.wIdx; i++)
            entries_[count_++] = history.entries[i];
    }
    const Entry *begin() const { return entries_; }
    const Entry *end() const { return entries_ + count_; }

private:
    Entry entries_[HISTORY_LENGTH];
    u32 count_ = 0;
};

#define TIME_FORMAT "%4d/%02d%02d/%02d%02d%02d"
#define TIME_ARGUMENTS(time)                                                                       \
    (time).year, (time).month, (time).day, (time).hour, (time).minute, (time).second

i32 checkMemory(const dsp::ShellWords &words)
{
    if (words.count() > 3) {
        LOG_ERROR("Input Cmd error!");
        return -1;
    }
    u32 pattern = words.number(1);
    if (words.number(2) == 1) {
        SAL_memListCheckToFile(pattern);
        HAL_memListCheckToFile();
        HAL_memGetListCheckToFile();
    } else {
        SAL_memListCheck(pattern);
        HAL_memListCheck();
        HAL_memGetListCheck();
    }
    return 0;
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Sys_drvStatusInfo>, nullptr,
     "dspinfo sys:info                                :    print system info \n"},
    {"cmd", 1, dsp::withWords<Sys_drvHostCmdInfo>, nullptr,
     "dspinfo sys:cmd                                 :    Asscepted HostCmd info \n"},
    {"cbfunc", 1, dsp::withWords<Sys_drvCbFuncInfo>, nullptr,
     "dspinfo sys:cbfunc                              :    APP cbfunc info \n"},
    {"memcheck", 3, checkMemory, PLEASE_INPUT("sys:memcheck checkPattern"),
     "dspinfo sys:memcheck (checkPattern) (enable)    :    DSP memory check ,"
     "pattern(0~2) (0/1) \n"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

} // namespace

i32 Sys_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Sys_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Sys_tskGetFuncitonList()
{
    return " sys cmd cbfunc memcheck";
}

i32 Sys_drvStatusInfo()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("stDSPInitStatus is null ");
        return -1;
    }
    const DSP_STATUS &status = g_stDspStatus;
    printVersion(console);
    console.print("\n[HdalMemPool memNum:%d,memSize:%dM]\n", status.memPoolNum, status.memPoolSize);
    printParameterBlock(console, *para);
    console.print("\n[fbeVersion:0x%x]\n", status.fbeVersion);
    console.print("\n[modleCnt:%d]\n", para->modleCnt);
    Jdec_drvPrintVersion(1);
    printCapabilities();
    console.print("\n[gfxTimeScale:%d,gfxTimeTransform:%d,gfxTimeCopy:%d,gfxTimeRotate:%d]\n",
                  status.gfxTimeScale, status.gfxTimeTransform, status.gfxTimeCopy,
                  status.gfxTimeRotate);
    return 0;
}

i32 Sys_drvHostCmdInfo()
{
    const APP_HOST_CMD_INFO *history = SystemPrm_getAppHostCmd();
    if (!history) {
        LOG_ERROR("HostCmd NULL!");
        return -1;
    }
    console.print("\n| num | HostCmdNum | chn | Ret | cnt |    BeginTime   |     EndTime    |\n");
    u32 number = 0;
    for (const HOST_CMD_ENTRY &entry : HistoryCopy(*history))
        console.print("|%5d|%#12x|%5u|%5d|%5d|" TIME_FORMAT "|" TIME_FORMAT "|\n", number++,
                      entry.cmd, entry.channel, entry.result, entry.repeatCount + 1,
                      TIME_ARGUMENTS(entry.beginTime), TIME_ARGUMENTS(entry.endTime));
    return 0;
}

i32 Sys_drvCbFuncInfo()
{
    const APP_CB_FUNC_INFO *history = SystemPrm_getAppCbFunc();
    if (!history) {
        LOG_ERROR("pCbFunc NULL!");
        return -1;
    }
    console.print("\n| num | chan | CbFuncType | datalen | Ret | Cnt |  ExecutionTime |\n");
    u32 number = 0;
    for (const CB_FUNC_ENTRY &entry : HistoryCopy(*history))
        console.print("|%5d|%6u|%#12x|%9u|%5d|%5d|" TIME_FORMAT "|\n", number++, entry.channel,
                      entry.type, entry.size, entry.status, entry.repeatCount + 1,
                      TIME_ARGUMENTS(entry.time));
    return 0;
}

void Sys_drvStatusInfoToFile(FILE *file)
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("stDSPInitStatus is null ");
        return;
    }
    Output out = dumpFile(file);
    printVersion(out);
    printParameterBlock(out, *para);
}
