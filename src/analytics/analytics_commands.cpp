// Host commands for motion, scene changes and 2D codes.
#include <mutex>

#include "analytics/cd_drv.h"
#include "analytics/md_tsk.h"
#include "analytics/qr_drv.h"
#include "capture/camera_controls.h"
#include "dsp/analytics.h"
#include "platform/log.h"
#include "system/command_groups.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "vda_hostcmd");

namespace {

using dsp::call;

constexpr u32 dumpChannel = 1; // stands for writing the searched pictures to files

std::mutex codesLock; // so that the camera's mode and the search end with the same command

/** The ISP sees codes better in a mode of its own, which only the visible camera has. */
bool isForVisible(const QR_PARAM *prm)
{
    return !prm || prm->srcCam == QR_SRC_VISIBLE;
}

i32 startCodes(u32 chan, void *param)
{
    if (chan == dumpChannel)
        return Qr_CmdStartSaveYUV();
    auto *prm = static_cast<const QR_PARAM *>(param);
    std::lock_guard guard(codesLock);
    if (isForVisible(prm))
        Catp_drvSetQrModel(0, 1);
    i32 result = Qr_CmdStart(0, prm);
    if (isForVisible(prm) && result != 0)
        Catp_drvSetQrModel(0, 0);
    return result;
}

i32 stopCodes(u32 chan, void *param)
{
    if (chan == dumpChannel)
        return Qr_CmdStoptSaveYUV();
    auto *prm = static_cast<const QR_PARAM *>(param);
    std::lock_guard guard(codesLock);
    if (isForVisible(prm))
        Catp_drvSetQrModel(0, 0);
    return Qr_CmdStop(0, prm);
}

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_MD_START, call<Md_CmdStart>},
    {HOST_CMD_MD_STOP, call<Md_CmdStop>},
    {HOST_CMD_MD_SET_PARAM, call<Md_CmdSetPrm>},
    {HOST_CMD_CD_CTRL, call<Cd_drvCtrl>, " Cd_drvCtrl err !!!"},
    {0x80090005, dsp::refuse},
    {HOST_CMD_QR_START, startCodes, " Qr_tskStart err !!!"},
    {HOST_CMD_QR_STOP, stopCodes, " Qr_tskStop err!!!"},
    {0x80090200, dsp::refuse},
    {0x80090201, dsp::refuse},
    {0x80090202, dsp::refuse},
};

constexpr dsp::CommandSwitch analytics = {
    .source = logSource,
    .rows = commands,
    .received = "VDA Chn %d Cmd %x !!!",
    .refusedBoards = {107, 123, 127},
};

} // namespace

i32 CmdProc_vdaCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(analytics, cmd, chan, param);
}
