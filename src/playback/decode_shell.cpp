// The debug-shell commands behind "dspinfo dec:", and the switches that they set.
#include <atomic>

#include "dsp/codec.h"
#include "platform/file.h"
#include "platform/log.h"
#include "playback/demux/demux.h"
#include "playback/vdec_decoder.h"
#include "playback/vdec_tsk.h"
#include "system/shell_table.h"

// Lets the debug shell switch dumps and logs of the decode channels on and off.
// Vdec_drvProcProcess runs a line of text against the command table, whose handlers check the
// channel and store a value. The code that decodes asks for these values through the functions at
// the end, so a switch takes effect at the next question, without any message between the two
// sides.
LOG_SOURCE("DSP_VDEC", "vdec_drv");

namespace {

// Atomic, since the shell sets the switches while threads such as the decode reader ask for them.
std::atomic<u32> savesStream[VDEC_DRV_MAX_CHN];
std::atomic<u32> yuvRequests[VDEC_DRV_MAX_CHN];
std::atomic<u32> dumpsRings; // of all channels
std::atomic<u32> logsDecoding;

/** Whether there is such a decode channel. */
bool isChannel(u32 chan)
{
    if (chan < VDEC_MAX_CHN)
        return true;
    LOG_ERROR("Vdec obj index(%u) error !!!", chan);
    return false;
}

bool hasDecoder(u32 chan)
{
    if (dsp::findDecoder(chan))
        return true;
    LOG_ERROR("Vdec obj(%u) not create !!!", chan);
    return false;
}

void Vdec_drvStatusInfo()
{
    LOG_TABLE("\n========== dsp Vdec info "
              "================================================================================="
              "================\n");
    LOG_TABLE("| chn | Inited | decHandle | decW | decH | encType | bindEnable | outChnNum |\n");
    // Channels without a decoder get no row, which is why "Inited" can be a constant 1. The last
    // two columns are constants too.
    for (u32 chan = 0; chan < VDEC_DRV_MAX_CHN; chan++)
        if (const VDEC_PLAT_DEC *plat = dsp::findDecoder(chan))
            LOG_TABLE("|%5d|%8d|%11p|%6d|%6d|%9d|%12d|%11d|\n", chan, 1,
                      static_cast<void *>(plat->halChn), plat->width.load(), plat->height.load(),
                      g_stVdecDrvStatus.obj[chan].decKind, 0, 0);
    LOG_TABLE("\n");
}

i32 Vdec_drvSaveYUV(u32 chan, u32 count)
{
    if (!isChannel(chan))
        return -1;
    if (!hasDecoder(chan)) {
        LOG_ERROR("VDEC Save YUV FAIL!");
        return -1;
    }
    yuvRequests[chan] = count;
    return 0;
}

i32 Vdec_drvSaveStream(u32 chan, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    if (enable > 1)
        LOG_ERROR("input error  !!!");
    // A wrong value logs both messages, and the order of the test spares it the search for a
    // decoder.
    if (enable > 1 || !hasDecoder(chan)) {
        LOG_ERROR("Vdec Save Stream FAIL!");
        return -1;
    }
    savesStream[chan] = enable;
    LOG_INFO("%s save rtp stream!!!", enable ? "start" : "stop");
    return 0;
}

i32 setRingDump(u32 chan, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    // The channel is checked but doesn't select anything: switching the dump on for channel 0 does
    // so for all, and switching it off likewise.
    dumpsRings = enable;
    return 0;
}

i32 setDecodeLog(u32 chan, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    logsDecoding = enable;
    return 0;
}

// Returns a reference so that setting and asking pick the same switch. Every reader other than
// DEM_READER_DECODE means the repacking side. The channel is used as an index unchecked, so
// callers run isChannel first.
std::atomic<u32> &infoSwitch(u32 chan, u32 reader)
{
    return reader == DEM_READER_DECODE ? g_stVdecObjCommon.demux[chan].chnInfoPrint
                       : g_stVdecObjCommon.repack[chan].chnInfoPrint;
}

i32 setInfoPrint(u32 chan, u32 reader, u32 enable)
{
    if (!isChannel(chan))
        return -1;
    infoSwitch(chan, reader) = enable;
    return 0;
}

constexpr char streamForm[] = PLEASE_INPUT("stream:devchan  enable");

// The number counts the words including the command's own name: "yuv" with channel and count makes
// 3, "chninfo" with three values makes 4. It has to match the handler's parameters.
constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Vdec_drvStatusInfo>, nullptr,
     "dspinfo dec:info                                :    print decoder info \n"},
    {"yuv", 3, dsp::withWords<Vdec_drvSaveYUV>, streamForm,
     "dspinfo dec:yuv (chnid)(framenum)               :    dump yuv data eg:dspinfo dec yuv 0 5 "
     "\n"},
    {"stream", 3, dsp::withWords<Vdec_drvSaveStream>, streamForm,
     "dspinfo dec:stream (chnid)(enable)              :    dump dec stream eg:dspinfo dec stream 0 "
     "(1.start/0.stop)\n"},
    {"rtp", 3, dsp::withWords<setRingDump>, streamForm},
    {"declog", 3, dsp::withWords<setDecodeLog>, streamForm},
    {"chninfo", 4, dsp::withWords<setInfoPrint>, PLEASE_INPUT("chninfo:devchan chnType enable"),
     "dspinfo dec:chninfo (chnid)(chnType)(enable)    :    print demux chn info eg:dspinfo dec "
     "chninfo 0 0 (1.start/0.stop)\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "Input ERROR !"};

} // namespace

i32 Vdec_drvSaveH264Stream(u32 chan, const SAL_FRAME_BUF *frame)
{
    // Answers 0 also when saving is off, so -1 means only that a write failed.
    if (!savesStream[chan])
        return 0;
    char path[32];
    snprintf(path, sizeof(path), "/home/config/vdec_%d.h264", chan);
    if (SAL_WriteFile(path, frame->virAddr[0], frame->bufLen) != 0) {
        LOG_ERROR("fopen %s error!!\r\n", path);
        return -1;
    }
    LOG_WARN("Save stream ing(%s)!", path);
    return 0;
}

u32 Vdec_drvOpenDecLog(u32 chan)
{
    // A wrong channel is logged and reads as switched off. For the others the answer is the same,
    // since the switch is common to them.
    return isChannel(chan) ? logsDecoding.load() : 0;
}

u32 DemPrintChnInfoCheckFlag(u32 chan, u32 who)
{
    return isChannel(chan) ? infoSwitch(chan, who).load() : 0;
}

u32 DemSaveStreamCheckFlag(u32 chan)
{
    // This is the switch of the "rtp" command; that of "stream" is read in Vdec_drvSaveH264Stream.
    return isChannel(chan) ? dumpsRings.load() : 0;
}

i32 Vdec_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Vdec_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Vdec_tskGetFuncitonList()
{
    return " dec YUV stream chninfo demlog declog";
}
