#include "display/disp_shell.h"

#include "display/disp_dev.h"
#include "display/disp_dump.h"
#include "display/disp_settings.h"
#include "display/output/disp_hal.h"
#include "display/sources/disp_fbe.h"
#include "display/sources/disp_nosignal_drv.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "system/shell_table.h"
#include "system/status_output.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

namespace {

// --- Status tables -------------------------------------------------------------------------------

/** Calls for each device; without locks, since the status dump also follows a crash. */
template <typename Print>
void forEachDevice(Print print)
{
    for (u32 i = 0; i < Disp_drvGetDevCnt(); i++)
        print(g_stDispCommon.dev[i]);
}

/** Calls for each channel of the devices that have been in use. */
template <typename Print>
void forEachChannel(Print print)
{
    forEachDevice([&](const DISP_DEV &dev) {
        for (u32 i = 0; i < dev.szLayer.chnNum && dev.szLayer.vdecPpFrame.width; i++)
            print(dev.szLayer.chn[i]);
    });
}

const char *sourceName(const DISP_CHN &chn)
{
    if (chn.dispPtz)
        return "PTZ";
    if (chn.fbeEnable)
        return "FBE";
    switch (chn.stInModule.modId) {
    case SYSTEM_MOD_ID_VDEC:
        return "VDEC";
    case SYSTEM_MOD_ID_DUP:
        return "DUP";
    case SYSTEM_MOD_ID_NULL:
        return "NOSIGNAL";
    default:
        return "SYS";
    }
}

// --- Commands ------------------------------------------------------------------------------------

i32 dumpFrames(const dsp::ShellWords &words)
{
    dsp::dumpDisplay(words.number(1), words.number(2), words.number(3));
    return 0;
}

/** Shows the pictures of a file one after the other, as the host would show a still one. */
i32 showFile(const char *path, u32 width, u32 height)
{
    static u8 picture[1920 * 1080 * 3 / 2];
    const u64 size = u64(width) * height * 3 / 2;
    if (size == 0 || size > sizeof(picture)) {
        LOG_ERROR("%d x %d is error !", width, height);
        return -1;
    }
    FILE *file = fopen(path, "rb");
    if (!file) {
        LOG_ERROR("open file %s failed !!!", path);
        return -1;
    }
    dsp::Cleanup close([&] { fclose(file); });
    LOG_INFO("open file %s ok !!!", path);

    constexpr u32 pauseMs = 40;
    size_t length = fread(picture, 1, size, file);
    if (length < size)
        LOG_ERROR("no data!!!Cmd[1]:%s,[%d,%d]", path, width, height);
    for (; length == size; length = fread(picture, 1, size, file)) {
        const DISP_NOSIGNAL_PRM prm = {.enable = 1,
                                       .voChn = 0,
                                       .format = 0,
                                       .width = width,
                                       .height = height,
                                       .addr = picture,
                                       .size = u32(length)};
        {
            std::lock_guard guard(g_stDispCommon.commandMutexHdl);
            if (Disp_drvSetNoSignalDisp(0, SYSTEM_MOD_ID_NULL, &prm) != 0) {
                LOG_ERROR("Disp_drvSetNoSignalDisp fial!!!");
                return -1;
            }
        }
        SAL_msleep(pauseMs);
    }
    return 0;
}

i32 brightenFaces(u32 enable, u32 white, u32 fil)
{
    const DISP_FBE_PRM prm = {enable, white, fil};
    return Disp_drvSetFbe(0, &prm);
}

i32 setFbeRoi(u32 enable, u32 w, u32 h)
{
    return Disp_drvFbeSetDebugRoi(enable, w / 10.0F, h / 10.0F);
}

void setLogFlag(u32 which, u32 value)
{
    if (which == 0) {
        Disp_halSetLogFlag(value);
        LOG_INFO("Disp_halSetLogFlag value %d", value);
    } else {
        g_stDispCommon.logFlag = value;
        LOG_INFO("Disp_drvSetLogFlag value %d", value);
    }
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<Disp_drvStatusInfo>, nullptr,
     "dspinfo dis:info                                :    print display info \n"},
    {"yuv", 3, dumpFrames, PLEASE_INPUT(" dump yuv data eg:dspinfo dec yuv chn 1/0"),
     "dspinfo dis:yuv chn enable (continue)           :    dump yuv data eg:dspinfo dis yuv 1/0 "
     "1/0\n"},
    {"insertyuv", 4, dsp::withWords<showFile>,
     PLEASE_INPUT("  insert yuv data eg:dspinfo dis:insertyuv /mnt/test.yuv 1920 1080"),
     "dspinfo dis:insertyuv (filename) (w) (h)        :    insert yuv data eg:dspinfo "
     "dis:insertyuv /mnt/test.yuv 1920 1080 \n"},
    {"fbeshow", 4, dsp::withWords<brightenFaces>,
     PLEASE_INPUT("  insert yuv data eg:dspinfo dis:fbeshow 1 10 10"),
     "dspinfo dis:fbeshow (enable) (white) (fil)      :    fbeshow  eg:dspinfo dis:fbeshow 1 10 "
     "10\n"},
    {"setFbeRoi", 4, dsp::withWords<setFbeRoi>,
     PLEASE_INPUT(" setFbeRoi eg:dspinfo dis:setFbeRoi 1 8 8"),
     "dspinfo dis:setFbeRoi (enable) (w) (h)          :    setFbeRoi eg:dspinfo dis:setFbeRoi 1 8 "
     "8\n"},
    {"log", 3, dsp::withWords<setLogFlag>, nullptr,
     "dspinfo dis:log hal/drv flag :    hal(0) drv(1) flag(0/1) \n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .noText = "FunctionStr error!"};

} // namespace

void Disp_drvStatusInfo()
{
    dsp::StatusOutput out = {nullptr, 102};
    out.print("\n");
    out.printHeading("========================== dsp display info ");
    out.print("| DevNum | Enable | DevW | DevH | VoType |\n");
    forEachDevice([&](const DISP_DEV &dev) {
        out.print("|%8d|%8d|%6d|%6d|%8d|\n", dev.voDev, dev.enable.load(), dev.width, dev.height,
                  dev.eVoDev);
    });

    out.headingWidth = 101;
    out.print("\n");
    out.printHeading("======================== disp Chn Region info ");
    out.print(
        "| DevNum |  Chn | Enable |  dispX |  dispY |  dispW |  dispH |  dataSrc | noSignal | "
        "fps |\n");
    forEachChannel([&](const DISP_CHN &chn) {
        out.print("|%8d|%6d|%8d|%8d|%8d|%8d|%8d|%10s|%10d|%5d|\n", chn.voDev, chn.uiChan,
                  chn.enable.load(), chn.leftTopX, chn.leftTopY, chn.chnW, chn.chnH,
                  sourceName(chn), chn.uiNoSignal, chn.fps);
    });

    out.print("\n");
    out.printHeading("======================= disp Chn Out Res info ");
    out.print("| DevNum |  Chn | Enable | rotate | filp | mirror | crop |  cropX |  cropY |  cropW "
              "|  cropH | fps | totalFrmCnt |\n");
    forEachChannel([&](const DISP_CHN &chn) {
        const auto &[crop, rect] = chn.crop;
        out.print("|%8d|%6d|%8d|%8d|%6d|%8d|%6d|%8d|%8d|%8d|%8d|%5d|%13d|\n", chn.voDev, chn.uiChan,
                  chn.enable.load(), chn.rotate, 0, g_stDispHalDev[chn.voDev].mirror, crop,
                  rect.left, rect.top, rect.width, rect.height, chn.fps, chn.totalFrmCnt);
        out.print("\n[dispTimeGetFrame:%llu,dispTimeFbeProcess:%llu,dispTimeSendFrame:%llu,"
                  "dispTimePutFrame:%llu]\n\n",
                  chn.dispTimeGetFrame, chn.dispTimeFbeProcess, chn.dispTimeSendFrame,
                  chn.dispTimePutFrame);
    });
}

void Disp_drvStatusInfoToFile(FILE *file)
{
    const dsp::StatusOutput out = {file, 120};
    out.print("\n");
    out.printHeading("========== disp Chn Out Res info ");
    out.print("| DevNum |  Chn | Enable | rotate | filp | mirror | crop |  cropX |  cropY |  cropW "
              "|  cropH |\n");
    forEachChannel([&](const DISP_CHN &chn) {
        const auto &[crop, rect] = chn.crop;
        out.print("|%8d|%6d|%8d|%8d|%6d|%8d|%6d|%8d|%8d|%8d|%8d|\n", chn.voDev, chn.uiChan,
                  chn.enable.load(), chn.rotate, 0, g_stDispHalDev[chn.voDev].mirror, crop,
                  rect.left, rect.top, rect.width, rect.height);
    });

    out.print("\n");
    out.printHeading("========== disp Chn Region info ");
    out.print("| DevNum |  Chn | Enable |  dispX |  dispY |  dispW |  dispH |  dataSrc | "
              "uiNoSignal |\n");
    forEachChannel([&](const DISP_CHN &chn) {
        out.print("|%8d|%6d|%8d|%8d|%8d|%8d|%8d|%10d|%12d|\n", chn.voDev, chn.uiChan,
                  chn.enable.load(), chn.leftTopX, chn.leftTopY, chn.chnW, chn.chnH,
                  chn.stInModule.modId, chn.uiNoSignal);
    });

    out.print("\n");
    out.printHeading("========== dsp display info ");
    out.print("| DevNum | Enable | DevW | DecH | DevFps | DecNum | VoType |\n");
    forEachDevice([&](const DISP_DEV &dev) {
        out.print("|%8d|%8d|%6d|%6d|%8d|%8d|%8d|\n", dev.voDev, dev.enable.load(), dev.width,
                  dev.height, dev.fps, dev.voDev, dev.eVoDev);
    });
    out.print("\n");
}

i32 Disp_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Disp_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}
