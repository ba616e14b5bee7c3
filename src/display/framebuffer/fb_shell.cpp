// The debug-shell commands behind "dspinfo fb:".
#include "display/fb_drv.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP_DISP", "fb_drv");

void Fb_hal_drvStatusInfo()
{
    std::lock_guard guard(dsp::fbLock);
    LOG_TABLE("\n%s%s\n", "========================== dsp fb info ===========================",
              "================================================================");
    LOG_TABLE(
        "|dev num| bytePerPixel | bitWidth | AppMMAP | DevMMAP | disprotation |%10s|%10s| dev x "
        "| dev y |%10s|%10s| fb x | fb y |\n",
        "dev va", "dev pa", "fb va", "fb pa");
    for (u32 fb = 0; fb < std::size(g_stFbCommon); fb++) {
        const FB_COMMON &rec = g_stFbCommon[fb];
        LOG_TABLE(
            "|%7d|%14d|%10d|%9d|%9d|%14d|%14d|%14d|%14d|0x%8x|0x%8x|%7d|%7d|%7d|%7d|%7d|0x%8x|"
            "0x%8x|%6d|%6d|\n",
            fb, rec.bytePerPixel, rec.bitWidth, rec.AppMMAP, rec.DevMMAP, rec.disprotation,
            rec.devW, rec.devH, rec.devSize, reinterpret_cast<u32>(rec.devVa), rec.devPa, rec.devX,
            rec.devY, rec.appW, rec.appH, rec.appSize, reinterpret_cast<u32>(rec.appVa), rec.appPa,
            rec.fbX, rec.fbY);
    }
    LOG_TABLE("\n");
}

namespace {

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Fb_hal_drvStatusInfo>, nullptr,
     "dspinfo fb:info                                 :    print fb info \n"},
    {"bmp", 2, dsp::withWords<Fb_drvSnap>, PLEASE_INPUT("bmp:devchan"),
     "dspinfo fb:bmp (chnid)                          :    dump yuv data eg:dspinfo fb bmp 0\n",
     "Fb_drvSnap fb %d failed !"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

} // namespace

i32 Fb_hal_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Fb_hal_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Fb_hal_drvGetFuncitonList()
{
    return " fb bmp";
}
