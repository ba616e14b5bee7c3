// The thread that follows the light: it lengthens or shortens the longest exposure, decides between
// day and night, and tells the sensor's own motion detection how dark the scene is.
#include "capture/vi_isp_status.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <optional>

#include "capture/sensors/sensor_table.h"
#include "capture/vi_isp.h"
#include "platform/clock.h"
#include "platform/thread.h"

LOG_SOURCE("DSP", "vi_isp");

namespace {

constexpr u32 period = 40; // milliseconds

// The longest exposure as a fraction of one frame period.
constexpr float longestFactor = 1.0F;
constexpr float shortestFactor = 0.25F;

/** Samples the gain and gives the average of the last ten; nothing when it cannot be read. */
std::optional<i32> VI_ISP_GetAvgGain(u32 chan)
{
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    u32 gain = 0;
    if (i32 status = dsp::getIspKey(chan, ISP_AE_GAIN_I, &gain)) {
        LOG_ERROR("ISP Get Key Prm Failed, %x !!!", status);
        return {};
    }
    if (chn.sampleCount < VI_ISP_GAIN_SAMPLES) {
        chn.gainSamples[chn.sampleCount++] = gain;
        return chn.averageGain;
    }
    std::shift_left(std::begin(chn.gainSamples), std::end(chn.gainSamples), 1);
    chn.gainSamples[VI_ISP_GAIN_SAMPLES - 1] = gain;
    u32 sum = std::accumulate(std::begin(chn.gainSamples), std::end(chn.gainSamples), 0U);
    chn.averageGain = i32(sum) / i32(VI_ISP_GAIN_SAMPLES);
    return chn.averageGain;
}

bool isHeld(const VI_ISP_CHN_INFO &chn)
{
    return SAL_getTimeOfJiffies() - chn.lastSwitch < chn.holdTime;
}

/** One step for each call: a switch is declined until the last one has been held long enough. */
void VI_ISP_UpdateExposure(u32 chan)
{
    const VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    bool isDark = chn.averageGain >= i32(chn.dayToNightGain);
    bool isBright = chn.averageGain <= i32(chn.nightToDayGain);
    if (isDark && chn.exposureFactor != longestFactor)
        VI_ISP_SwExposureTime(chan, std::min(chn.exposureFactor * 2, longestFactor));
    if (isBright && chn.exposureFactor != shortestFactor)
        VI_ISP_SwExposureTime(chan, std::max(chn.exposureFactor / 2, shortestFactor));
}

/** Night is a high gain in spite of the longest exposure, day a low one with the shortest. */
void VI_ISP_UpdateDayNight(u32 chan)
{
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    if (isHeld(chn))
        return;
    if (chn.averageGain >= i32(chn.dayToNightGain) && chn.exposureFactor == longestFactor)
        chn.isDay = 0;
    if (chn.averageGain <= i32(chn.nightToDayGain) && chn.exposureFactor == shortestFactor)
        chn.isDay = 1;
}

void updateStatus(u32 chan)
{
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    std::optional<i32> average = VI_ISP_GetAvgGain(chan);
    if (!average || *average < 0)
        return;
    if (auto updateDetector = dsp::findSensor(chn.sensorId).updateDetector)
        updateDetector(*average);
    {
        dsp::MutexGuard guard(chn.lock);
        if (chn.isExposureSwitched)
            VI_ISP_UpdateExposure(chan);
    }
    VI_ISP_UpdateDayNight(chan);
}

} // namespace

void *VI_ISP_StatusUpdateThr(void *)
{
    ENTER_THREAD("VI_ISP_StatusUpdateThr");
    LOG_INFO("status update tsk start!!!");
    while (true) {
        for (u32 chan = 0; chan < g_stViIspCtrl.chanNum; chan++)
            if (g_stViIspCtrl.chn[chan].isGainWatched)
                updateStatus(chan);
        SAL_msleep(period);
    }
}

i32 VI_ISP_SwExposureTime(u32 chan, float factor)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    VI_ISP_CHN_INFO &chn = g_stViIspCtrl.chn[chan];
    if (isHeld(chn) || factor == chn.exposureFactor)
        return 0;
    u32 exposure = dsp::exposureTime(factor);
    LOG_WARN("switch exposure time frome %d to %d", chn.longestExposure, exposure);

    // Face exposure would work against the new limit while it is written.
    if (i32 status = dsp::setIspKey(chan, ISP_FACE_AE_EN_I, 0)) {
        LOG_ERROR("ISP Init Face Ae Err %x", status);
        return -1;
    }
    if (i32 status = dsp::setIspKey(chan, ISP_AE_SHUT_SLOWEST_I, exposure)) {
        LOG_ERROR("ISP Set Key Prm Failed, %x !!!", status);
        return -1;
    }
    if (i32 status = dsp::setIspKey(chan, ISP_FACE_AE_EN_I, 1)) {
        LOG_ERROR("ISP Init Face Ae Err %x", status);
        return -1;
    }
    chn.lastSwitch = SAL_getTimeOfJiffies();
    chn.exposureFactor = factor;
    chn.longestExposure = exposure;
    return 0;
}

i32 VI_ISP_SendFaceYuvLuma(u32 chan, u32 luma)
{
    if (!dsp::isIspCreated(chan))
        return -1;
    ISP_FACE_LUMA record = {luma, 5, {}};
    if (i32 status = ISP_SetKeyParam(chan, dsp::ispHandle(chan), ISP_FACE_LUMA_I, &record)) {
        LOG_ERROR("Send Face Yuv Luma To Isp Err %x", status);
        return -1;
    }
    return 0;
}
