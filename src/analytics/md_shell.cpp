// The debug-shell commands behind "dspinfo md:".
#include <cstdio>

#include "analytics/md_drv.h"
#include "analytics/md_sensor.h"
#include "analytics/md_tsk.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "md_drv");

namespace {

using dsp::withWords;

bool isChannel(u32 chan)
{
    if (chan < MD_CHN_MAX)
        return true;
    LOG_ERROR("chan %d >= %d", chan, MD_CHN_MAX);
    return false;
}

/** A row of the status table; -1 and a moment of zeros stand for what there is not. */
struct StatusRow {
    u32 isCreated;
    DATE_TIME created;
    u32 isEnabled;
    DATE_TIME enabled;
    i32 level;
    i32 width;
    i32 height;
    i32 fps;
    u32 result;
    u32 curStatus;
    const char *markFormat;
    u32 mark;
};

StatusRow libraryRow(const MD_DEV_INFO &dev)
{
    const bool isCreated = dev.created;
    return {isCreated,
            dev.createTime,
            dev.enable,
            dev.enableTime,
            isCreated ? i32(dev.alg->level) : -1,
            i32(dev.frame.width),
            i32(dev.frame.height),
            isCreated ? i32(20 / dev.interval) : -1,
            dev.result,
            dev.curStatus,
            "%6x",
            dev.mark};
}

StatusRow sensorRow(u32 isEnabled, const MD_SENSOR_INFO &info)
{
    return {0,     {},       isEnabled, info.enableTime, isEnabled == 1 ? i32(info.level) : -1,
            -1,    -1,       -1,        info.result,     info.curStatus,
            "%#x", info.mark};
}

void print(u32 chan, const StatusRow &row, u32 runCnt)
{
    const DATE_TIME &c = row.created, &e = row.enabled;
    char mark[16];
    snprintf(mark, sizeof(mark), row.markFormat, row.mark);
    LOG_TABLE("|%5d|%d(%4d/%2d/%2d-%2d:%2d:%2d)|%d(%4d/%2d/%2d-%2d:%2d:%2d)|%7d|%6d|%6d|%6d|%6d|"
              "%7d|%8d|%5d|%8d|%8d|%11d|%s|\n",
              chan, row.isCreated, c.year, c.month, c.day, c.hour, c.minute, c.second,
              row.isEnabled, e.year, e.month, e.day, e.hour, e.minute, e.second, row.level, -1, -1,
              -1, -1, row.width, row.height, row.fps, runCnt, row.result, row.curStatus, mark);
}

void Md_drvStatusInfo()
{
    const MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    LOG_TABLE(
        "============================ dsp MD info "
        "====================================================================================="
        "======================\n");
    LOG_TABLE("ALgType (0 : none ,1 : SENSOR, 2 : SMD, 3 : MTD):  %d \n", ctrl.algType);
    LOG_TABLE("| chn |        create        |        enable        | level | imgX | imgY | imgW | "
              "imgH | width | height | fps | runCnt | result | curStatus | mark |\n");
    for (u32 chan = 0; chan < MD_CHN_MAX; chan++) {
        if (ctrl.algType == MD_ALG_MTD)
            print(chan, libraryRow(ctrl.dev[chan]), ctrl.dev[chan].runCnt);
        else if (ctrl.algType == MD_ALG_SENSOR)
            print(chan, sensorRow(ctrl.sensorEnable, ctrl.sensor[chan]), ctrl.dev[chan].runCnt);
    }
    LOG_TABLE("\n");
}

i32 Md_drvSaveYUV(u32 chan, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    (Md_drvIsUsedMtd() ? ctrl.sensor[chan].saveYuv : ctrl.dev[chan].saveYuv) = enable;
    return 0;
}

i32 Md_drvEnableDebugPrint(u32 chan, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    MD_DRV_CTRL &ctrl = *Mtd_drvGetDrvCtrl();
    (Md_drvIsUsedMtd() ? ctrl.sensor[chan].debug : ctrl.dev[chan].debug) = enable;
    return 0;
}

void Md_drvProcControl(u32 chan, u32 enable)
{
    const dsp::MdEngine &engine = dsp::mdEngine();
    (enable ? engine.start : engine.stop)(chan);
    LOG_INFO("%s MD chan %d %s", engine.name, chan, enable ? "start" : "stop");
}

i32 Md_drvProcSetLevel(u32 chan, u32 level)
{
    if (level >= MD_LEVELS) {
        LOG_ERROR("input MD level(%d) error.", level);
        return -1;
    }
    const dsp::MdEngine &engine = dsp::mdEngine();
    MD_PARAM prm = {level};
    engine.setPrm(chan, &prm);
    LOG_INFO("%s MD chan %d set level %d", engine.name, chan, level);
    return 0;
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, withWords<Md_drvStatusInfo>, nullptr,
     "dspinfo md:info                                 :    print MD info \n"},
    {"yuv", 3, withWords<Md_drvSaveYUV>, PLEASE_INPUT("yuv:devchan  enable"),
     "dspinfo md:yuv   (chnid) (enable)               :    dump yuv data eg:dspinfo md: yuv 0 "
     "1(1.start/0.stop)\n",
     "VDEC Save YUV FAIL!"},
    {"debug", 3, withWords<Md_drvEnableDebugPrint>, PLEASE_INPUT("debug:devchan  enable"),
     "dspinfo md:debug (chnid) (enable)               :    enable MD Debug print eg:dspinfo md: "
     "debug 0 1(1.start/0.stop)\n"},
    {"ctrl", 3, withWords<Md_drvProcControl>, PLEASE_INPUT("ctrl:devchan  enable"),
     "dspinfo md:ctrl  (chnid) (enable)               :    Md control eg:dspinfo md: ctrl 0 "
     "1(1.start/0.stop)\n"},
    {"level", 3, withWords<Md_drvProcSetLevel>, PLEASE_INPUT("level:devchan  level"),
     "dspinfo md:level (chnid) (level)                :    set MD level eg:dspinfo md: level 0 "
     "3(0~6)\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "Input ERROR !"};

} // namespace

i32 Md_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

i32 Md_drvStatusInfoToFile(i32 result)
{
    return result;
}

void Md_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Md_tskGetFuncitonList()
{
    return " MD yuv debug ctrl level ";
}
