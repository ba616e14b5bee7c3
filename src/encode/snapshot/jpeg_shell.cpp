// The debug-shell commands behind "dspinfo jenc:".
#include <bit>
#include <string>

#include "encode/jpeg_tsk.h"
#include "encode/snapshot/jpeg_devices.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

namespace {

/** A line that is filled up to a width. */
void printHeading(std::string text, u32 width, char filling)
{
    text.resize(width, filling);
    LOG_TABLE("%s\n", text.c_str());
}

void Jpeg_drvStatusInfo()
{
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    LOG_TABLE("\n");
    printHeading("========== dsp jenc info ", 122, '=');
    printHeading("------------ module param ", 123, '-');
    LOG_TABLE("| JencMaxChnNum | ChanBeUsedNum |\n");
    LOG_TABLE("|%15d|%15d|\n", JPEG_CHN_MAX, std::countr_one(gstJpegDrvCtrl.chanMask));
    printHeading("------------ chn attr ", 123, '-');
    LOG_TABLE("| DevChan | chn | width | height | quality |\n");
    for (u32 n = 0; n < JPEG_CHN_MAX; n++) {
        const JPEG_CHN_INFO &chan = gstJpegDrvCtrl.chan[n];
        LOG_TABLE("|%9d|%5d|%7d|%8d|%9d|\n", n, n, chan.width, chan.height, chan.quality);
    }
}

/** Lets a channel write its pictures or its JPEGs into files. */
template <std::atomic<u32> JPEG_CHN_INFO::*flag>
i32 save(u32 chan, u32 isOn)
{
    if (chan >= JPEG_CHN_MAX) {
        LOG_ERROR("Chan err !!!");
        return -1;
    }
    gstJpegDrvCtrl.chan[chan].*flag = isOn;
    return 0;
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Jpeg_drvStatusInfo>, nullptr,
     "dspinfo jenc:info                                   :    print jenc info \n"},
    {"saveYuv", 3, dsp::withWords<save<&JPEG_CHN_INFO::saveYuv>>,
     PLEASE_INPUT("dspinfo jenc:saveYuv 0 1"),
     "dspinfo jenc:saveYuv 0 1                            :    print jenc info \n"},
    {"saveJpeg", 3, dsp::withWords<save<&JPEG_CHN_INFO::saveJpeg>>,
     PLEASE_INPUT("dspinfo jenc:saveJpeg  0 1"),
     "dspinfo jenc:saveJpeg  0 1                          :    print jenc info \n"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

} // namespace

i32 Jpeg_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Jpeg_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}
