// The debug-shell commands behind "dspinfo bm:", for pictures from which faces are learnt.
#include <algorithm>
#include <iterator>

#include "face/dfr_shell.h"
#include "face/pictures/bm_debug.h"
#include "face/pictures/modelling.h"
#include "platform/log.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

// --- Switches ------------------------------------------------------------------------------------

BM_SWITCHES &switches = g_bmSwitches;

void setSaving(u32 enable)
{
    switches.isSaving = enable != 0;
    LOG_INFO("bm save %d", switches.isSaving.load());
}

void setLog(u32 isNumbered, u32 index, u32 value)
{
    constexpr u32 extraIndex = 2;
    const bool isKnown = isNumbered ? index < std::size(switches.logs) : index == extraIndex;
    if (!isKnown) {
        LOG_ERROR("idx(%d) wrong", index);
        return;
    }
    (isNumbered ? switches.logs[index] : switches.extraLog) = value;
    LOG_INFO("idx(%d) value %d", index, value);
}

void setTrying(u32 enable)
{
    switches.isTrying = enable != 0;
    LOG_INFO("scaleTry %s,status = %d", enable ? "open" : "close", switches.isTrying.load());
}

void setForced(u32 enable)
{
    switches.isForced = enable != 0;
}

void setTurning(u32 enable)
{
    switches.isTurning = enable != 0;
    LOG_INFO("rotateTry %s,status = %d", enable ? "open" : "close", switches.isTurning.load());
}

/** Only one of both: a picture that is turned until there is a face needs no other turn. */
void setFollowingTurn(u32 enable)
{
    const u32 isTurning = switches.isTurning;
    switches.isFollowingTurn = enable && !isTurning;
    const u32 status = switches.isFollowingTurn;
    if (enable && isTurning)
        LOG_INFO("rotateSync close,status = %d (rottry %d)", status, isTurning);
    else
        LOG_INFO("rotateSync %s,status = %d", enable ? "open" : "close", status);
}

// --- Tables --------------------------------------------------------------------------------------

constexpr const char *stepNames[DFR_BM_TIME_MAX] = {
    "start", "getque",    "copy", "todec", "dec", "toeng",  "res",
    "det",   "cropscale", "enc",  "redec", "bm",  "helmet", "max",
};

void printTimes(const char *title, const u32 (&times)[DFR_BM_TIME_MAX])
{
    LOG_TABLE("%s\n", title);
    LOG_TABLE("|GetQueue|CopyTime|ToDecThr| DecTime|ToEngThr|ResTime | DetTime|CropTime| "
              "EncTime|REDECTime| BMWait | BMTime |HELMETTime|\n");
    const u32 *t = times;
    LOG_TABLE("|%8u|%8u|%8u|%8u|%8u|%8u|%8u|%8u|%8u|%9u|%8u|%8u|%10u|\n", t[1], t[2], t[3], t[4],
              t[5], t[6], t[7], t[8], t[9], t[10], t[11], t[12], t[13]);
}

void printBuffers()
{
    LOG_TABLE("------------------ Bm Buffer Info ---------------------------------\n");
    LOG_TABLE("| idx | bUsed |thread|\n");
    for (u32 i = 0; i < BM_BUFFER_NUM; i++) {
        const BmBufInfo &buf = dsp::bmBuffer(i);
        LOG_TABLE("|%5u|%7u|%9s|\n", i, buf.isUsed.load(), buf.stage.load());
    }
}

void printPictures(const BM_STATISTICS &statistics)
{
    const DFR_SIZE &decoded = statistics.size[BM_TIME_DEC];
    LOG_TABLE("------------------ Bm image info ----------------------------------\n");
    LOG_TABLE("| width | height | cominfo |imagetype|bmtotalcnt|totaltime|bmsuccnt|bmfailcnt|\n");
    LOG_TABLE("|%7u|%8u|%9u|%9u|%10u|%9llu|%8u|%9u|\n", decoded.width, decoded.height, 0U,
              statistics.lastKind, statistics.total, statistics.busy, statistics.succeeded,
              statistics.failed);
}

void printSizes(const BM_STATISTICS &statistics)
{
    LOG_TABLE("------------------ Bm videosize Info ---------------------------------\n");
    LOG_TABLE("|    node    | width | height |\n");
    for (u32 i = 0; i < DFR_BM_TIME_MAX; i++)
        LOG_TABLE("|%-12s|%7u|%8u|\n", stepNames[i], statistics.size[i].width,
                  statistics.size[i].height);
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Dfr_imageBmInfo>, nullptr,
     "dspinfo bm:info                                 :    print bm info\n"},
    {"save", 2, dsp::withWords<setSaving>, "save func need param",
     "dspinfo bm:save                                 :    open/close dump bm images\n"},
    {"log", 4, dsp::withWords<setLog>, "param error Cmd[1] %p %p",
     "dspinfo bm:log                                  :    log ctrl\n"},
    {"try", 2, dsp::withWords<setTrying>, nullptr,
     "dspinfo bm:try                                  :    15 times pre detect\n"},
    {"forced", 2, dsp::withWords<setForced>, nullptr,
     "dspinfo bm:forced                               :    forced jpeg encode\n"},
    {"rottry", 2, dsp::withWords<setTurning>, nullptr,
     "dspinfo bm:rottry                               :    rotate pic by angle 90/180/270 to "
     "detect face. ctrl 0/1\n"},
    {"rotsync", 2, dsp::withWords<setFollowingTurn>, nullptr,
     "dspinfo bm:rotsync                              :    synchronize the angle of download pic "
     "by that user have rotated(jpeg only)0/1\n"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

} // namespace

i32 Dfr_imageBmInfo()
{
    const BM_STATISTICS statistics = dsp::bmStatistics();
    u32 averages[DFR_BM_TIME_MAX];
    std::ranges::transform(statistics.sum, statistics.count, averages,
                           [](u32 sum, u32 count) { return count ? sum / count : 0; });
    LOG_TABLE("\n");
    printBuffers();
    LOG_TABLE("\n");
    printTimes("------------------ Bm AvgTime statistics --------------------------", averages);
    printTimes("------------------ Bm SingleTime statistics -----------------------",
               statistics.last);
    LOG_TABLE("\n");
    printPictures(statistics);
    LOG_TABLE("\n");
    printSizes(statistics);
    LOG_TABLE("-------------------BmThreads Info ---------------------------------\n");
    LOG_TABLE("BmThr    : %s\n", dsp::bmStep.load());
    LOG_TABLE("\n");
    return 0;
}

i32 Dfr_imageProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Dfr_imageHelpInfo()
{
    dsp::printShellHelp(shell);
}
