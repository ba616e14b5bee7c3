// One row for each camera command of the host.
#include "capture/capt_hostcmd.h"

#include <algorithm>
#include <iterator>

#include "board/isp.h"
#include "capture/capt_bridge.h"
#include "capture/capt_drv.h"
#include "capture/capt_geometry.h"
#include "capture/usb_cam_capt.h"
#include "dsp/capture.h"
#include "platform/log.h"
#include "system/board_set.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "capt_tsk");

namespace {

constexpr dsp::BoardSet boardsWithoutSensor = {107, 123, 127};

i32 startCapture(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    LOG_INFO("chan:%d  now start video input!", chan);
    return Capt_drvStart(chan);
}

i32 stopCapture(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    LOG_INFO("chan:%d  now stop video input!", chan);
    return Capt_drvStop(chan);
}

i32 setCrop(u32 chan, void *prm)
{
    return Capt_drvSetVideoPrm(chan, static_cast<const CAPT_CROP_PRM *>(prm));
}

i32 setRotate(u32, void *)
{
    LOG_INFO("VIDEO ROTATE FROM CPLD");
    return 0;
}

i32 setMirror(u32 chan, void *prm)
{
    return Capt_drvSetVideoMirror(chan, static_cast<const CAPT_MIRROR_PRM *>(prm));
}

i32 setWdr(u32 chan, void *prm)
{
    return Capt_drvSetVideoWdr(chan, *static_cast<const u32 *>(prm));
}

i32 setCalibration(u32, void *prm)
{
    return Capt_drvSetCalibPara(static_cast<const DFR_CALIB_PARAM *>(prm));
}

i32 setOffset(u32 chan, void *prm)
{
    return Capt_drvSetVideoOffset(chan, static_cast<const CAPT_CENTER_OFFSET *>(prm));
}

i32 startUsbCamera(u32, void *)
{
    LOG_WARN("before usbCapt_drvFrameStart!");
    return usbCapt_drvFrameStart();
}

i32 stopUsbCamera(u32, void *)
{
    LOG_WARN("before usbCapt_drvFrameStop!");
    return usbCapt_drvFrameStop();
}

i32 setLight(u32 chan, void *prm)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, HOST_CMD_CAPT_LIGHT_CTRL);
    auto *light = static_cast<const CAPT_LIGHT_PRM *>(prm);
    return Capt_drvLightCtrl(chan, light->reserved, light->level);
}

i32 setIsp(u32 chan, void *prm)
{
    auto *isp = static_cast<const CAPT_ISP_KEY_PRM *>(prm);
    if (isp->key == ISP_AF_TYPE_I) {
        LOG_INFO("AF TYPE GET FROM CPLD");
        return 0;
    }
    LOG_INFO("HOST_CMD_SET_ISP_PARAM chan %d set key %d val %d", chan, isp->key, isp->value);
    return Capt_drvIspSetPrm(chan, isp->key, isp->value);
}

i32 getIsp(u32 chan, void *prm)
{
    auto *isp = static_cast<CAPT_ISP_KEY_PRM *>(prm);
    u32 value = 0;
    i32 result = Capt_drvIspGetPrm(chan, isp->key, &value);
    if (result == 0)
        isp->value = value;
    return result;
}

// A sensor that does not wake or sleep is only logged by the driver.
i32 startSensor(u32 chan, void *)
{
    Capt_drvStartSensor(chan);
    return 0;
}

i32 stopSensor(u32 chan, void *)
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
    {HOST_CMD_CAPT_START, false, startCapture, failed},
    {HOST_CMD_CAPT_STOP, false, stopCapture, failed},
    {HOST_CMD_CAPT_SET_VIDEO_PARAM, true, setCrop, failed},
    {HOST_CMD_CAPT_SET_ROTATE, false, setRotate, failed},
    {HOST_CMD_CAPT_SET_MIRROR, true, setMirror, failedHex},
    {HOST_CMD_CAPT_SET_WDR, true, setWdr, failedHex},
    {HOST_CMD_CAPT_SET_CALIB_PARAM, true, setCalibration, failedHex},
    {HOST_CMD_CAPT_SET_OFFSET, true, setOffset, failed},
    {HOST_CMD_USB_CAPT_START, false, startUsbCamera, "usbCapt_drvFrameStart fail!"},
    {HOST_CMD_USB_CAPT_STOP, false, stopUsbCamera, "usbCapt_drvFrameStop!"},
    {HOST_CMD_CAPT_LIGHT_CTRL, true, setLight, failedHex},
    {HOST_CMD_SET_ISP_PARAM, true, setIsp, failedHex},
    {HOST_CMD_GET_ISP_PARAM, true, getIsp, failedHex},
    {HOST_CMD_SENSOR_START, false, startSensor, failed},
    {HOST_CMD_SENSOR_STOP, false, stopSensor, failed},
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
