// The debug-shell commands behind "dspinfo cap:".
#include "capture/capt_shell.h"

#include <cstring>

#include "capture/camera_abilities.h"
#include "capture/camera_controls.h"
#include "capture/capt_drv.h"
#include "capture/usb/usb_cam_capt.h"
#include "capture/vi_isif_debug.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "capt_drv");

namespace {

using dsp::ShellWords;
using dsp::withWords;

/** Logs a refused request; its reply follows all the same. */
void reportRefusal(i32 result, const char *text)
{
    if (result != 0)
        LOG_ERROR("%s", text);
}

void getIsp(u32 chan, u32 key)
{
    u32 value = 0;
    reportRefusal(Capt_drvIspGetPrm(chan, key, &value), "Capt_drvIspGetPrm FAIL!");
    LOG_TABLE("getisp chan %d key %d --> value %d\n", chan, key, value);
}

void setIsp(u32 chan, u32 key, u32 value)
{
    reportRefusal(Capt_drvIspSetPrm(chan, key, value), "Capt_drvIspSetPrm FAIL!");
    LOG_TABLE("setisp chan %d key %d --> value %d\n", chan, key, value);
}

i32 getReg(const ShellWords &words)
{
    u32 chan = words.number(1), address = words.number(2, 16), count = words.number(3);
    reportRefusal(VI_ISIF_GetReg(chan, address, count), "Capt_drvIspGetReg FAIL!");
    LOG_TABLE("getreg chan %d addr %#x num %d\n", chan, address, count);
    return 0;
}

i32 setReg(const ShellWords &words)
{
    u32 chan = words.number(1), address = words.number(2, 16), value = words.number(3, 16);
    reportRefusal(VI_ISIF_SetReg(chan, address, value), "Capt_drvIspSetReg FAIL!");
    LOG_TABLE("setreg chan %d addr %#x --> value %#x\n", chan, address, value);
    return 0;
}

void setWdr(u32 chan, u32 isOpen)
{
    reportRefusal(Capt_drvSetVideoWdr(chan, isOpen), "Capt_drvSetVideoWdr FAIL!");
    LOG_TABLE("ispwdr chan %d --> isOpen %d\n", chan, isOpen);
}

void dumpRaw(u32 chan, const char *path)
{
    LOG_TABLE("dumpraw chan %d yuv save at path %s\n", chan, path);
}

void setLight(u32 chan, u32 level)
{
    Capt_drvLightCtrl(chan, 1, level);
}

void runUsbCamera(const char *action)
{
    if (strcmp(action, "start") == 0)
        reportRefusal(usbCapt_drvFrameStart(), "usbCapt_drvFrameStart fail!");
    else if (strcmp(action, "stop") == 0)
        reportRefusal(usbCapt_drvFrameStop(), "usbCapt_drvFrameStop fail!");
}

void runSensor(u32 chan, const char *action)
{
    if (strcmp(action, "start") == 0)
        Capt_drvStartSensor(chan);
    else if (strcmp(action, "stop") == 0)
        Capt_drvStopSensor(chan);
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, withWords<Capt_drvStatusInfo>, nullptr,
     "dspinfo cap:info                        :    print capture info \n"},
    {"getisp", 3, withWords<getIsp>, PLEASE_INPUT("dspinfo cap:getisp chan key"),
     "dspinfo cap:getisp                      :    get isp key value \n"},
    {"setisp", 4, withWords<setIsp>, PLEASE_INPUT("dspinfo cap:setisp chan key value"),
     "dspinfo cap:setisp                      :    set isp key value \n"},
    {"getreg", 4, getReg, PLEASE_INPUT("dspinfo cap:getreg chan addr num"),
     "dspinfo cap:getreg                      :    get isp reg value \n"},
    {"setreg", 4, setReg, PLEASE_INPUT("dspinfo cap:setreg chan addr value"),
     "dspinfo cap:setreg                      :    set isp reg value \n"},
    {"wdr", 3, withWords<setWdr>, PLEASE_INPUT("dspinfo cap:wdr chan isOpen"),
     "dspinfo cap:wdr                         :    set wdr open or close \n"},
    {"dumpraw", 3, withWords<dumpRaw>, PLEASE_INPUT("dspinfo cap:dumpraw chan path"),
     "dspinfo cap:dumpraw                     :    dumpraw chan path \n"},
    {"icr", 3, withWords<Capt_drvIcrCtrl>, PLEASE_INPUT("dspinfo cap:icr chan isOpen"),
     "dspinfo cap:icr                         :    set icr open or close eg:dspinfo cap:icr chan "
     "1"},
    {"geticr", 2, withWords<Capt_drvGetIcrStatus>, PLEASE_INPUT("dspinfo cap:geticr chan"),
     "dspinfo cap:geticr                      :    get icr status eg:dspinfo cap:geticr chan"},
    {"light", 3, withWords<setLight>, PLEASE_INPUT("dspinfo cap:light chan value"),
     "dspinfo cap:light                       :    set light chan value \n"},
    {"lowPower", 1, withWords<Capt_drvPrintfLowPowerStatus>, nullptr,
     "dspinfo cap:lowPower                    :    printf lowPower status \n"},
    {"usbcam", 2, withWords<runUsbCamera>, PLEASE_INPUT("dspinfo cap:usbcam start/stop"),
     "dspinfo cap:usbcam                      :    usb camera ctrl:dspinfo cap:usbcam stop/start "
     "\n"},
    {"sensctrl", 3, withWords<runSensor>, PLEASE_INPUT("dspinfo cap:sensctrl (chan) (start/stop)"),
     "dspinfo cap:sensctrl                    :    sensor ctrl:dspinfo cap:sensctrl chan "
     "stop/start \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource,
    .rows = commands,
    .unknown = "cmd err please input dspinfo help",
    .noWords = nullptr,
};

} // namespace

i32 Capt_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Capt_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

i32 Capt_drvStatusInfo()
{
    if (VI_COMMON_PrintAbility() != 0) {
        LOG_ERROR("VI_COMMON_AbilityCheck err !");
        return -1;
    }
    return 0;
}

void Capt_drvStatusInfoToFile(FILE *)
{
}
