// The capture unit takes another number of exposures only on a path that is opened anew.
#include "capture/vi_isif_wdr.h"

#include <array>
#include <span>

#include "board/capture.h"
#include "capture/vi_isif.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "vi_isif");

namespace {

constexpr u32 bothExposures[] = {9, 0x1000A}; // SHDR map of each channel

/** Lane modes in which the second camera hangs on the clock of the first. */
bool isSecondCameraBound()
{
    u32 laneMode = BoardTypeParse_SensorMipi();
    return laneMode == 3 || laneMode == 5;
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
    bool isShdr = wdrMode == VI_WDR_SHDR;

    SOC_CAPTURE_DRIVER driver;
    if (i32 status = hd_videocap_get(info.controlPath, HD_VIDEOCAP_PARAM_DRV_CONFIG, &driver)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_DRV_CONFIG failed %x", status);
        return -1;
    }
    SOC_CAPTURE_CTRL control;
    if (i32 status = hd_videocap_get(info.controlPath, HD_VIDEOCAP_PARAM_CTRL, &control)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_CTRL failed %x", status);
        return -1;
    }
    SOC_CAPTURE_IN in;
    if (i32 status = hd_videocap_get(info.capturePath, HD_VIDEOCAP_PARAM_IN, &in)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_IN status %d ", status);
        return -1;
    }
    SOC_CAPTURE_OUT out;
    if (i32 status = hd_videocap_get(info.capturePath, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return -1;
    }

    // The channel's own path comes first in every step.
    std::array paths = {&info, &second};
    bool hasPartner = chan != 1 && second.capturePath != 0 && isSecondCameraBound();
    std::span reopened(paths.data(), hasPartner ? 2 : 1);

    for (const VI_ISIF_CHN_INFO *path : reopened) {
        if (i32 status = hd_videocap_stop(path->capturePath)) {
            LOG_ERROR("hd_videocap_stop failed status %d", status);
            return -1;
        }
    }
    for (const VI_ISIF_CHN_INFO *path : reopened) {
        if (i32 status = hd_videocap_close(path->capturePath)) {
            LOG_ERROR("hd_videocap_close failed status %d", status);
            return -1;
        }
    }

    driver.shdrMap = isShdr ? bothExposures[chan] : 0;
    if (i32 status = hd_videocap_set(info.controlPath, HD_VIDEOCAP_PARAM_DRV_CONFIG, &driver)) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_DRV_CONFIG failed status %d", status);
        return -1;
    }
    control.function &= ~SOC_CAPTURE_SHDR;
    control.function |= isShdr ? SOC_CAPTURE_SHDR : 0;
    if (i32 status = hd_videocap_set(info.controlPath, HD_VIDEOCAP_PARAM_CTRL, &control)) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_CTRL failed status %d", status);
        return -1;
    }

    for (VI_ISIF_CHN_INFO *path : reopened) {
        if (i32 status = hd_videocap_open(path->inputId, path->outputId, &path->capturePath)) {
            LOG_ERROR("hd_videocap_open failed status %d", status);
            return -1;
        }
    }
    in.pixelFormat = SOC_FORMAT_RAW;
    in.exposures = isShdr ? 2 : 1;
    i32 status = hd_videocap_set(info.capturePath, HD_VIDEOCAP_PARAM_IN, &in);
    LOG_INFO("set_cap_param MODE=%d vcappath %x", status, info.capturePath);
    if (status != 0) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_IN status %d ", status);
        return -1;
    }
    out.pixelFormat = isShdr ? SOC_FORMAT_RAW_SHDR : SOC_FORMAT_RAW;
    if (i32 status = hd_videocap_set(info.capturePath, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return -1;
    }

    for (const VI_ISIF_CHN_INFO *path : reopened) {
        if (!path->isRunning) // the host has stopped it, or not yet started it
            continue;
        if (i32 status = hd_videocap_start(path->capturePath)) {
            LOG_ERROR("hd_videocap_start failed status %d", status);
            return -1;
        }
    }
    info.wdrMode = wdrMode;
    if (VI_ISIF_ReSetSensorReg(chan) != 0) {
        LOG_ERROR("chan %d VI_ISIF_ReSetSensorReg failed", chan);
        return -1;
    }
    return 0;
}
