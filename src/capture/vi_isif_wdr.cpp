// The capture unit takes another number of exposures only on a path that is opened anew.
#include "capture/vi_isif_wdr.h"

#include <array>
#include <span>

#include "capture/camera_abilities.h"
#include "capture/vi_isif.h"
#include "platform/log.h"
#include "soc/capture.h"

LOG_SOURCE("DSP", "vi_isif");

namespace {

constexpr u32 bothExposures[] = {9, 0x1000A}; // SHDR map of each channel

/** Lane modes in which the second camera hangs on the clock of the first. */
bool isSecondCameraBound()
{
    u32 laneMode = BoardTypeParse_SensorMipi();
    return laneMode == 3 || laneMode == 5;
}

/** Whether a step was done; a refusal is logged with the status. */
bool isDone(i32 status, const char *refusal)
{
    if (status == 0)
        return true;
    LOG_ERROR(refusal, status);
    return false;
}

/** What depends on the number of exposures. */
struct PathSettings {
    SOC_CAPTURE_DRIVER driver;
    SOC_CAPTURE_CTRL control;
    SOC_CAPTURE_IN in;
    SOC_CAPTURE_OUT out;
};

/** The paths that a switch opens anew; the channel's own comes first in every step. */
using Paths = std::span<VI_ISIF_CHN_INFO *const>;

bool closePaths(Paths paths)
{
    for (const VI_ISIF_CHN_INFO *path : paths)
        if (!isDone(hd_videocap_stop(path->capturePath), "hd_videocap_stop failed status %d"))
            return false;
    for (const VI_ISIF_CHN_INFO *path : paths)
        if (!isDone(hd_videocap_close(path->capturePath), "hd_videocap_close failed status %d"))
            return false;
    return true;
}

bool openPaths(Paths paths, const PathSettings &settings)
{
    const VI_ISIF_CHN_INFO &own = *paths.front();
    if (!isDone(hd_videocap_set(own.controlPath, HD_VIDEOCAP_PARAM_DRV_CONFIG, &settings.driver),
                "hd_videocap_set HD_VIDEOCAP_PARAM_DRV_CONFIG failed status %d") ||
        !isDone(hd_videocap_set(own.controlPath, HD_VIDEOCAP_PARAM_CTRL, &settings.control),
                "hd_videocap_set HD_VIDEOCAP_PARAM_CTRL failed status %d"))
        return false;
    for (VI_ISIF_CHN_INFO *path : paths)
        if (!isDone(hd_videocap_open(path->inputId, path->outputId, &path->capturePath),
                    "hd_videocap_open failed status %d"))
            return false;
    i32 status = hd_videocap_set(own.capturePath, HD_VIDEOCAP_PARAM_IN, &settings.in);
    LOG_INFO("set_cap_param MODE=%d vcappath %x", status, own.capturePath);
    if (!isDone(status, "hd_videocap_set HD_VIDEOCAP_PARAM_IN status %d ") ||
        !isDone(hd_videocap_set(own.capturePath, HD_VIDEOCAP_PARAM_OUT, &settings.out),
                "hd_videocap_set HD_VIDEOCAP_PARAM_OUT status %d "))
        return false;
    for (const VI_ISIF_CHN_INFO *path : paths)
        if (path->isRunning && // else the host has stopped it, or not yet started it
            !isDone(hd_videocap_start(path->capturePath), "hd_videocap_start failed status %d"))
            return false;
    return true;
}

} // namespace

i32 VI_ISIF_SetWDRMod(u32 chan, u32 wdrMode)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    VI_ISIF_CHN_INFO &second = g_stViIsifCtrl.chn[1];
    if (info.wdrMode == wdrMode) {
        LOG_INFO("chan %d is already in wdrMode %d", chan, wdrMode);
        return 0;
    }

    PathSettings present;
    bool isRead =
        isDone(hd_videocap_get(info.controlPath, HD_VIDEOCAP_PARAM_DRV_CONFIG, &present.driver),
               "hd_videocap_get HD_VIDEOCAP_PARAM_DRV_CONFIG failed %x") &&
        isDone(hd_videocap_get(info.controlPath, HD_VIDEOCAP_PARAM_CTRL, &present.control),
               "hd_videocap_get HD_VIDEOCAP_PARAM_CTRL failed %x") &&
        isDone(hd_videocap_get(info.capturePath, HD_VIDEOCAP_PARAM_IN, &present.in),
               "hd_videocap_get HD_VIDEOCAP_PARAM_IN status %d ") &&
        isDone(hd_videocap_get(info.capturePath, HD_VIDEOCAP_PARAM_OUT, &present.out),
               "hd_videocap_get HD_VIDEOCAP_PARAM_OUT status %d ");
    if (!isRead)
        return -1;
    bool isShdr = wdrMode == VI_WDR_SHDR;
    PathSettings wanted = present;
    wanted.driver.shdrMap = isShdr ? bothExposures[chan] : 0;
    wanted.control.function &= ~SOC_CAPTURE_SHDR;
    wanted.control.function |= isShdr ? SOC_CAPTURE_SHDR : 0;
    wanted.in.pixelFormat = SOC_FORMAT_RAW;
    wanted.in.exposures = isShdr ? 2 : 1;
    wanted.out.pixelFormat = isShdr ? SOC_FORMAT_RAW_SHDR : SOC_FORMAT_RAW;

    const std::array paths = {&info, &second};
    bool hasPartner = chan != 1 && second.capturePath != 0 && isSecondCameraBound();
    const Paths reopened(paths.data(), hasPartner ? 2 : 1);
    bool isSwitched = closePaths(reopened) && openPaths(reopened, wanted);
    if (isSwitched) {
        info.wdrMode = wdrMode;
    } else { // no start and no further switch would open what is closed now
        for (const VI_ISIF_CHN_INFO *path : reopened) {
            hd_videocap_stop(path->capturePath);
            hd_videocap_close(path->capturePath);
        }
        openPaths(reopened, present);
    }
    if (VI_ISIF_ReSetSensorReg(chan) != 0) {
        LOG_ERROR("chan %d VI_ISIF_ReSetSensorReg failed", chan);
        return -1;
    }
    return isSwitched ? 0 : -1;
}
