// The commands behind "dspinfo cap:", one row for each keyword.
#include "capture/capt_shell.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "capture/camera_abilities.h"
#include "capture/camera_controls.h"
#include "capture/capt_drv.h"
#include "capture/usb_cam_capt.h"
#include "capture/vi_isif_debug.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "capt_drv");

namespace {

constexpr size_t maxWords = 8;

/** The words of a command: the keyword first, NULL after the last. */
using Words = std::array<char *, maxWords + 1>;

u32 number(const char *word, int base = 10)
{
    return strtoul(word, nullptr, base);
}

/** Logs a request that was refused. */
void reportRefusal(i32 result, const char *text)
{
    if (result != 0)
        LOG_ERROR("%s", text);
}

void showStatus(const Words &)
{
    Capt_drvStatusInfo();
}

void getIsp(const Words &words)
{
    u32 chan = number(words[1]), key = number(words[2]), value = 0;
    reportRefusal(Capt_drvIspGetPrm(chan, key, &value), "Capt_drvIspGetPrm FAIL!");
    LOG_TABLE("getisp chan %d key %d --> value %d\n", chan, key, value);
}

void setIsp(const Words &words)
{
    u32 chan = number(words[1]), key = number(words[2]), value = number(words[3]);
    reportRefusal(Capt_drvIspSetPrm(chan, key, value), "Capt_drvIspSetPrm FAIL!");
    LOG_TABLE("setisp chan %d key %d --> value %d\n", chan, key, value);
}

void getReg(const Words &words)
{
    u32 chan = number(words[1]), address = number(words[2], 16), count = number(words[3]);
    reportRefusal(VI_ISIF_GetReg(chan, address, count), "Capt_drvIspGetReg FAIL!");
    LOG_TABLE("getreg chan %d addr %#x num %d\n", chan, address, count);
}

void setReg(const Words &words)
{
    u32 chan = number(words[1]), address = number(words[2], 16), value = number(words[3], 16);
    reportRefusal(VI_ISIF_SetReg(chan, address, value), "Capt_drvIspSetReg FAIL!");
    LOG_TABLE("setreg chan %d addr %#x --> value %#x\n", chan, address, value);
}

void setWdr(const Words &words)
{
    u32 chan = number(words[1]), isOpen = number(words[2]);
    reportRefusal(Capt_drvSetVideoWdr(chan, isOpen), "Capt_drvSetVideoWdr FAIL!");
    LOG_TABLE("ispwdr chan %d --> isOpen %d\n", chan, isOpen);
}

void dumpRaw(const Words &words)
{
    LOG_TABLE("dumpraw chan %d yuv save at path %s\n", number(words[1]), words[2]);
}

void setIcr(const Words &words)
{
    Capt_drvIcrCtrl(number(words[1]), number(words[2]));
}

void getIcr(const Words &)
{
    Capt_drvGetIcrStatus();
}

void setLight(const Words &words)
{
    Capt_drvLightCtrl(number(words[1]), 1, number(words[2]));
}

void showLowPower(const Words &)
{
    Capt_drvPrintfLowPowerStatus();
}

void runUsbCamera(const Words &words)
{
    if (strcmp(words[1], "start") == 0)
        reportRefusal(usbCapt_drvFrameStart(), "usbCapt_drvFrameStart fail!");
    else if (strcmp(words[1], "stop") == 0)
        reportRefusal(usbCapt_drvFrameStop(), "usbCapt_drvFrameStop fail!");
}

void runSensor(const Words &words)
{
    if (strcmp(words[2], "start") == 0)
        Capt_drvStartSensor(number(words[1]));
    else if (strcmp(words[2], "stop") == 0)
        Capt_drvStopSensor(number(words[1]));
}

struct Command {
    const char *keyword;
    u32 words; // at least so many, with the keyword
    const char *usage;
    void (*run)(const Words &words);
    const char *help;
};

constexpr Command commands[] = {
    {"info", 1, "", showStatus, "print capture info \n"},
    {"getisp", 3, "getisp chan key", getIsp, "get isp key value \n"},
    {"setisp", 4, "setisp chan key value", setIsp, "set isp key value \n"},
    {"getreg", 4, "getreg chan addr num", getReg, "get isp reg value \n"},
    {"setreg", 4, "setreg chan addr value", setReg, "set isp reg value \n"},
    {"wdr", 3, "wdr chan isOpen", setWdr, "set wdr open or close \n"},
    {"dumpraw", 3, "dumpraw chan path", dumpRaw, "dumpraw chan path \n"},
    {"icr", 3, "icr chan isOpen", setIcr, "set icr open or close eg:dspinfo cap:icr chan 1"},
    {"geticr", 2, "geticr chan", getIcr, "get icr status eg:dspinfo cap:geticr chan"},
    {"light", 3, "light chan value", setLight, "set light chan value \n"},
    {"lowPower", 1, "", showLowPower, "printf lowPower status \n"},
    {"usbcam", 2, "usbcam start/stop", runUsbCamera,
     "usb camera ctrl:dspinfo cap:usbcam stop/start \n"},
    {"sensctrl", 3, "sensctrl (chan) (start/stop)", runSensor,
     "sensor ctrl:dspinfo cap:sensctrl chan stop/start \n"},
};

} // namespace

i32 Capt_drvProcProcess(char *text)
{
    Words words;
    i32 count = dsp::splitWords(text, " ", words);
    if (count < 0) {
        LOG_ERROR("Input Cmd error!");
        return -1;
    }
    const char *keyword = count > 0 ? words[0] : "";
    auto command = std::ranges::find_if(
        commands, [=](const Command &row) { return strcasecmp(row.keyword, keyword) == 0; });
    if (command == std::end(commands)) {
        LOG_ERROR("cmd err please input dspinfo help");
        return -1;
    }
    if (u32(count) < command->words) {
        LOG_ERROR("Cmd error! Please input \"dspinfo cap:%s\" ", command->usage);
        return -1;
    }
    command->run(words);
    return 0;
}

void Capt_drvHelpInfo()
{
    for (const Command &command : commands)
        LOG_TABLE("dspinfo cap:%-28s:    %s", command.keyword, command.help);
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
