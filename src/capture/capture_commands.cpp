// One row for each camera command of the host.
#include "capture/capture_commands.h"

#include <algorithm>
#include <iterator>

#include "board/soc/isp.h"
#include "capture/camera_controls.h"
#include "capture/capt_drv.h"
#include "capture/capt_geometry.h"
#include "capture/usb_cam_capt.h"
#include "dsp/capture.h"
#include "platform/log.h"
#include "system/board_set.h"
#include "system/command_table.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "capt_tsk");

namespace {

constexpr dsp::BoardSet boardsWithoutSensor = {107, 123, 127};

i32 FUN_HOST_CMD_CAPT_START(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    LOG_INFO("chan:%d  now start video input!", chan);
    return Capt_drvStart(chan);
}

i32 FUN_HOST_CMD_CAPT_STOP(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    LOG_INFO("chan:%d  now stop video input!", chan);
    return Capt_drvStop(chan);
}

i32 FUN_HOST_CMD_CAPT_SET_ROTATE(u32, void *)
{
    LOG_INFO("VIDEO ROTATE FROM CPLD");
    return 0;
}

i32 FUN_HOST_CMD_CAPT_SET_WDR(u32 chan, void *prm)
{
    return Capt_drvSetVideoWdr(chan, *static_cast<const u32 *>(prm));
}

i32 FUN_HOST_CMD_USB_CAPT_START(u32, void *)
{
    LOG_WARN("before usbCapt_drvFrameStart!");
    return usbCapt_drvFrameStart();
}

i32 FUN_HOST_CMD_USB_CAPT_STOP(u32, void *)
{
    LOG_WARN("before usbCapt_drvFrameStop!");
    return usbCapt_drvFrameStop();
}

i32 FUN_HOST_CMD_CAPT_LIGHT_CTRL(u32 chan, void *prm)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, HOST_CMD_CAPT_LIGHT_CTRL);
    auto *light = static_cast<const CAPT_LIGHT_PRM *>(prm);
    return Capt_drvLightCtrl(chan, light->reserved, light->level);
}

i32 FUN_HOST_CMD_SET_ISP_PARAM(u32 chan, void *prm)
{
    auto *isp = static_cast<const CAPT_ISP_KEY_PRM *>(prm);
    if (isp->key == ISP_AF_TYPE_I) {
        LOG_INFO("AF TYPE GET FROM CPLD");
        return 0;
    }
    LOG_INFO("HOST_CMD_SET_ISP_PARAM chan %d set key %d val %d", chan, isp->key, isp->value);
    return Capt_drvIspSetPrm(chan, isp->key, isp->value);
}

i32 FUN_HOST_CMD_GET_ISP_PARAM(u32 chan, void *prm)
{
    auto *isp = static_cast<CAPT_ISP_KEY_PRM *>(prm);
    u32 value = 0;
    i32 result = Capt_drvIspGetPrm(chan, isp->key, &value);
    if (result == 0)
        isp->value = value;
    return result;
}

// A sensor that does not wake or sleep is only logged by the driver.
i32 FUN_HOST_CMD_SENSOR_START(u32 chan, void *)
{
    Capt_drvStartSensor(chan);
    return 0;
}

i32 FUN_HOST_CMD_SENSOR_STOP(u32 chan, void *)
{
    Capt_drvStopSensor(chan);
    return 0;
}

struct HostCommand {
    u32 cmd;
    bool hasRecord;
    i32 (*run)(u32 chan, void *prm);
    const char *failure; // with channel and command
};

constexpr const char *failed = "Chn %d Host Cmd %x Failed !!!";
constexpr const char *failedHex = "Chn %x Host Cmd %x Failed !!!";

constexpr HostCommand commands[] = {
    {HOST_CMD_CAPT_START, false, FUN_HOST_CMD_CAPT_START, failed},
    {HOST_CMD_CAPT_STOP, false, FUN_HOST_CMD_CAPT_STOP, failed},
    {HOST_CMD_CAPT_SET_VIDEO_PARAM, true, dsp::call<Capt_drvSetVideoPrm>, failed},
    {HOST_CMD_CAPT_SET_ROTATE, false, FUN_HOST_CMD_CAPT_SET_ROTATE, failed},
    {HOST_CMD_CAPT_SET_MIRROR, true, dsp::call<Capt_drvSetVideoMirror>, failedHex},
    {HOST_CMD_CAPT_SET_WDR, true, FUN_HOST_CMD_CAPT_SET_WDR, failedHex},
    {HOST_CMD_CAPT_SET_CALIB_PARAM, true, dsp::call<Capt_drvSetCalibPara>, failedHex},
    {HOST_CMD_CAPT_SET_OFFSET, true, dsp::call<Capt_drvSetVideoOffset>, failed},
    {HOST_CMD_USB_CAPT_START, false, FUN_HOST_CMD_USB_CAPT_START, "usbCapt_drvFrameStart fail!"},
    {HOST_CMD_USB_CAPT_STOP, false, FUN_HOST_CMD_USB_CAPT_STOP, "usbCapt_drvFrameStop!"},
    {HOST_CMD_CAPT_LIGHT_CTRL, true, FUN_HOST_CMD_CAPT_LIGHT_CTRL, failedHex},
    {HOST_CMD_SET_ISP_PARAM, true, FUN_HOST_CMD_SET_ISP_PARAM, failedHex},
    {HOST_CMD_GET_ISP_PARAM, true, FUN_HOST_CMD_GET_ISP_PARAM, failedHex},
    {HOST_CMD_SENSOR_START, false, FUN_HOST_CMD_SENSOR_START, failed},
    {HOST_CMD_SENSOR_STOP, false, FUN_HOST_CMD_SENSOR_STOP, failed},
};

constexpr u32 unusedCommand = 0x80010000; // refused without a word

} // namespace

i32 CmdProc_captCmdProc(u32 cmd, u32 chan, void *prm)
{
    if (boardsWithoutSensor.contains(SystemPrm_getDevBoardType())) {
        LOG_ERROR("sensor num is 0!");
        return -1;
    }
    if (cmd == unusedCommand)
        return -1;
    auto command = std::ranges::find(commands, cmd, &HostCommand::cmd);
    if (command == std::end(commands)) {
        LOG_ERROR("CMD <%x> is ERROR !!!", cmd);
        return -1;
    }
    i32 result = command->hasRecord && !prm ? -1 : command->run(chan, prm);
    if (result != 0)
        LOG_ERROR(command->failure, chan, cmd);
    return result;
}
