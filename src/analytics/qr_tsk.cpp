#include "analytics/qr_dev.h"
#include "analytics/qr_drv.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP", "qr_drv");

namespace {

void showStatus()
{
    const QR_STATUS &status = g_stQrStatus;
    LOG_INFO("algoType\tvisRecog\tusbRecog\tvisProce\tusbProce\tvisRecCn\tusbRecCn\tproceFps");
    LOG_INFO("%8d\t%8d\t%8d\t%8d\t%8d\t%8d\t%8d\t%8d", status.algoType, status.recog[0],
             status.recog[1], status.proce[0], status.proce[1], status.recCnt[0], status.recCnt[1],
             status.proceFps);
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<showStatus>, nullptr,
     "dspinfo qr:info                              :    qr run status\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "cmd not support"};

} // namespace

i32 Qr_tskInit()
{
    return Qr_drvInit();
}

i32 Qr_CmdStart(u32 dev, const QR_PARAM *prm)
{
    return Qr_drvStart(dev, prm);
}

i32 Qr_CmdStop(u32 dev, const QR_PARAM *prm)
{
    if (!dsp::hasCodeReader())
        return -1;
    Qr_drvStop(dev, prm); // a source that there is not has stopped, too
    return 0;
}

i32 Qr_CmdSetPrm()
{
    return Qr_drvSetPrm();
}

i32 Qr_CmdStartSaveYUV()
{
    return Qr_drvSaveYUV(1);
}

i32 Qr_CmdStoptSaveYUV()
{
    return Qr_drvSaveYUV(0);
}

i32 Qr_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Qr_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Qr_tskGetFuncitonList()
{
    return " qr info ";
}
