// Host commands for cameras.
#include <mutex>

#include "capture/camera_controls.h"
#include "capture/capt_drv.h"
#include "capture/capt_geometry.h"
#include "capture/usb/usb_cam_capt.h"
#include "dsp/capture.h"
#include "platform/log.h"
#include "soc/isp.h"
#include "system/command_groups.h"
#include "system/command_lock.h"
#include "system/command_table.h"

// Routes the host's camera commands to the driver through one constant table. A command arrives
// with a channel and an untyped record; dsp::runCommand gets the table, and the chosen handler
// unpacks the record and calls the driver, or the row names the driver's function directly.
// Starting and stopping the USB camera share a lock, while the other handlers take none of their
// own.
LOG_SOURCE("DSP", "capt_tsk");

namespace {

using dsp::call;
using dsp::NEEDS_RECORD;

dsp::CommandLock usbLock; // from a command's first line on: a stop also ends what only starts

i32 FUN_HOST_CMD_CAPT_START(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    const i32 result = Capt_drvStart(chan);
    LOG_INFO("chan:%d  now start video input!", chan);
    return result;
}

i32 FUN_HOST_CMD_CAPT_STOP(u32 chan, void *)
{
    if (chan >= CAPT_DRV_CHN_MAX)
        LOG_ERROR("chan:%d is too big to be supported!", chan);
    const i32 result = Capt_drvStop(chan);
    LOG_INFO("chan:%d  now stop video input!", chan);
    return result;
}

// Accepts the command without acting on it, so the host sees success.
i32 FUN_HOST_CMD_CAPT_SET_ROTATE(u32, void *)
{
    LOG_INFO("VIDEO ROTATE FROM CPLD");
    return 0;
}

// The mode is read without a null test, which is why its row carries NEEDS_RECORD.
i32 FUN_HOST_CMD_CAPT_SET_WDR(u32 chan, const u32 *mode)
{
    return Capt_drvSetVideoWdr(chan, *mode);
}

i32 FUN_HOST_CMD_USB_CAPT_START(u32, void *)
{
    std::lock_guard guard(usbLock);
    LOG_WARN("before usbCapt_drvFrameStart!");
    return usbCapt_drvFrameStart();
}

i32 FUN_HOST_CMD_USB_CAPT_STOP(u32, void *)
{
    // The same lock as for the start: a stop that arrives meanwhile waits until the start has
    // returned, then ends it.
    std::lock_guard guard(usbLock);
    LOG_WARN("before usbCapt_drvFrameStop!");
    return usbCapt_drvFrameStop();
}

i32 FUN_HOST_CMD_CAPT_LIGHT_CTRL(u32 chan, const CAPT_LIGHT_PRM *light)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, HOST_CMD_CAPT_LIGHT_CTRL);
    return Capt_drvLightCtrl(chan, light->reserved, light->level);
}

i32 FUN_HOST_CMD_SET_ISP_PARAM(u32 chan, const CAPT_ISP_KEY_PRM *isp)
{
    // This key is answered with success before the driver is reached; other keys go on to it.
    if (isp->key == ISP_AF_TYPE_I) {
        LOG_INFO("AF TYPE GET FROM CPLD");
        return 0;
    }
    LOG_INFO("HOST_CMD_SET_ISP_PARAM chan %d set key %d val %d", chan, isp->key, isp->value);
    return Capt_drvIspSetPrm(chan, isp->key, isp->value);
}

i32 FUN_HOST_CMD_GET_ISP_PARAM(u32 chan, CAPT_ISP_KEY_PRM *isp)
{
    // Read into a local first, so a failed read leaves the host's record as it was.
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

// The two texts differ in how they print the channel: channel 10 appears as 10 here and as a in
// the hexadecimal one.
constexpr const char *failed = "Chn %d Host Cmd %x Failed !!!";
constexpr const char *failedHex = "Chn %x Host Cmd %x Failed !!!";

// A row holds the command, its handler, the text for a failure and flags. Handlers with a typed
// record are wrapped in call<> to fit the untyped signature; those that already take void * stand
// bare. A new handler that dereferences its record needs NEEDS_RECORD as well.
constexpr dsp::CommandRow commands[] = {
    {0x80010000, dsp::refuse},
    {HOST_CMD_CAPT_START, FUN_HOST_CMD_CAPT_START, failed},
    {HOST_CMD_CAPT_STOP, FUN_HOST_CMD_CAPT_STOP, failed},
    {HOST_CMD_CAPT_SET_VIDEO_PARAM, call<Capt_drvSetVideoPrm>, failed, NEEDS_RECORD},
    {HOST_CMD_CAPT_SET_ROTATE, FUN_HOST_CMD_CAPT_SET_ROTATE, failed},
    {HOST_CMD_CAPT_SET_MIRROR, call<Capt_drvSetVideoMirror>, failedHex, NEEDS_RECORD},
    {HOST_CMD_CAPT_SET_WDR, call<FUN_HOST_CMD_CAPT_SET_WDR>, failedHex, NEEDS_RECORD},
    {HOST_CMD_CAPT_SET_CALIB_PARAM, call<Capt_drvSetCalibPara>, failedHex, NEEDS_RECORD},
    {HOST_CMD_CAPT_SET_OFFSET, call<Capt_drvSetVideoOffset>, failed, NEEDS_RECORD},
    {HOST_CMD_USB_CAPT_START, FUN_HOST_CMD_USB_CAPT_START, "usbCapt_drvFrameStart fail!"},
    {HOST_CMD_USB_CAPT_STOP, FUN_HOST_CMD_USB_CAPT_STOP, "usbCapt_drvFrameStop!"},

    {HOST_CMD_CAPT_LIGHT_CTRL, call<FUN_HOST_CMD_CAPT_LIGHT_CTRL>, failedHex, NEEDS_RECORD},
    {HOST_CMD_SET_ISP_PARAM, call<FUN_HOST_CMD_SET_ISP_PARAM>, failedHex, NEEDS_RECORD},
    {HOST_CMD_GET_ISP_PARAM, call<FUN_HOST_CMD_GET_ISP_PARAM>, failedHex, NEEDS_RECORD},
    {HOST_CMD_SENSOR_START, FUN_HOST_CMD_SENSOR_START, failed},
    {HOST_CMD_SENSOR_STOP, FUN_HOST_CMD_SENSOR_STOP, failed},
};

// Handing over logSource lets the shared runner log under this module's name.
constexpr dsp::CommandSwitch cameras = {
    .source = logSource,
    .rows = commands,
    .refusedBoards = {107, 123, 127},
};

} // namespace

i32 CmdProc_captCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(cameras, cmd, chan, param);
}
