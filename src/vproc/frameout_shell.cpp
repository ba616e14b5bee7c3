// The debug-shell commands behind "dspinfo FrameOut:".
#include "vproc/frameout_shell.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>

#include "platform/log.h"
#include "platform/text.h"
#include "vproc/frameout_drv.h"

LOG_SOURCE("DSP_FRAME_OUT", "frameout_drv");

namespace {

constexpr u32 longestFpsTime = 3600; // seconds

/** The numbers after the keyword. */
using Numbers = std::array<u32, 2>;

void saveData(const Numbers &numbers)
{
    for (FRAME_OUT_CHAN_INFO &chan : gstFrameOutDrvInfo.stDrvChanInfo)
        chan.save = numbers[0];
    LOG_INFO("FrameOut save data Enable %d !", numbers[0]);
}

void setFpsTime(const Numbers &numbers)
{
    if (numbers[0] >= 1 && numbers[0] <= longestFpsTime)
        FrameOut_drvSetFpsTime(numbers[0]);
    else
        LOG_ERROR("Timeout value = %d err! Please input vlaue 1~3600", numbers[0]);
}

void setDebug(const Numbers &numbers)
{
    auto [chn, enable] = numbers;
    if (chn >= FRAME_OUT_MAX_CHN) {
        LOG_ERROR("Input Data Chn %d is Large Than %d !!!", chn, FRAME_OUT_MAX_CHN);
        return;
    }
    gstFrameOutDrvInfo.stDrvChanInfo[chn].uiDebug = enable;
    LOG_INFO("FrameOut chn %d uiDebug Enable %d !", chn, enable);
}

struct Command {
    const char *keyword;
    u32 numbers;
    void (*run)(const Numbers &numbers);
    const char *usage;
    const char *help;
};

constexpr Command commands[] = {
    {"saveData", 1, saveData, "Cmd error! Please input \" eg:dspinfo FrameOut:saveData\" ",
     "dspinfo FrameOut:saveData                 :    save FrameOut in WlIR yuv data \n"},
    {"setFoFpsTime", 1, setFpsTime,
     "Cmd error! Please input \"dspinfo FrameOut:setFoFpsTime (n seconds max:3600 min:1) \" ",
     "dspinfo FrameOut:setFoFpsTime             :    set FrameOut FPSTime eg:setFoFpsTime 20 "
     "(max:3600 min:1)\n"},
    {"debug", 2, setDebug, "Cmd error !!! Please input \" eg:dspinfo help\" ",
     "dspinfo FrameOut:debug (chn)  (enable)     :    open thread debug info , eg:dspinfo "
     "FrameOut:debug 0 1 \n"},
};

} // namespace

i32 FrameOut_drvProcProcess(char *text)
{
    if (!text) {
        LOG_ERROR("FunctionStr error!");
        return -1;
    }
    std::array<char *, 8> words;
    i32 count = dsp::splitWords(text, " ", words);
    auto command = std::ranges::find_if(commands, [&](const Command &row) {
        return count > 0 && strcasecmp(row.keyword, words[0]) == 0;
    });
    if (command == std::end(commands))
        return 0;
    if (u32(count) <= command->numbers) {
        LOG_ERROR("%s", command->usage);
        return -1;
    }
    Numbers numbers = {};
    for (u32 i = 0; i < command->numbers; i++)
        numbers[i] = strtoul(words[i + 1], nullptr, 10);
    command->run(numbers);
    return 0;
}

void FrameOut_drvHelpInfo()
{
    for (const Command &command : commands)
        LOG_TABLE("%s", command.help);
}

const char *FrameOut_tskGetFuncitonList()
{
    return "  FrameOut saveData setFoFpsTime debug";
}
