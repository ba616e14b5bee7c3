// The capture path of each camera: creation, start and stop, frames and restart.
#include "capture/vi_isif.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "capture/sensors/sensor_driver.h"
#include "capture/sensors/sensor_table.h"
#include "capture/vi_isp.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "soc/capture.h"
#include "system/board_driver.h"
#include "system/capabilities.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "vi_isif");

VI_ISIF_CTRL g_stViIsifCtrl;

namespace {

constexpr i32 frameTimeout = 1000; // milliseconds
constexpr u32 pathPause = 10;      // milliseconds between the steps of a restart

constexpr u32 bothExposuresAtCreation = 5;     // SHDR map of channel 0
constexpr u32 bothExposuresOfSecond = 0x1000A; // SHDR map of channel 1

constexpr u32 creationItem = 3; // of vendor_videocap_set
constexpr u32 creationValue = 2;

u32 captureFunction(u32 chan, bool isShdr)
{
    u32 function = 0;
    switch (dsp::viAbility(chan, VI_MODE_TYPE)) {
    case VI_MODE_VISIBLE:
        function = SOC_CAPTURE_VISIBLE;
        break;
    case VI_MODE_INFRARED:
        function = SOC_CAPTURE_INFRARED;
        break;
    }
    return function | (isShdr ? SOC_CAPTURE_SHDR : 0);
}

// --- Creation ----------------------------------------------------------------------------------

/** Asks for the ids of the next capture device. They never come back: a channel keeps its own. */
i32 takeDevice(VI_ISIF_CHN_INFO &info)
{
    if (info.outputId)
        return 0;
    RESOURCE_PRM device = {};
    if (i32 status = resourceGet(RESOURCE_CAPTURE_DEVICE, &device))
        return status;
    RESOURCE_PRM input = {.val1 = 0, .val2 = 0, .dev = device.val1};
    RESOURCE_PRM output = input;
    if (i32 status = resourceGet(RESOURCE_CAPTURE_INPUT, &input))
        return status;
    if (i32 status = resourceGet(RESOURCE_CAPTURE_OUTPUT, &output))
        return status;
    info.controlId = device.dev;
    info.inputId = input.val1;
    info.outputId = output.val1;
    return 0;
}

/** Says which sensor the channel has and how it is wired. */
i32 openControlPath(u32 chan, const VI_CHN_ATTR &attr)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    bool isShdr = attr.wdrMode == VI_WDR_SHDR;
    SOC_CAPTURE_DRIVER driver;
    if (!dsp::describeSensor(chan, &driver))
        return -1;
    if (isShdr)
        driver.shdrMap = chan == 0 ? bothExposuresAtCreation : bothExposuresOfSecond;

    i32 status = hd_videocap_open(0, info.controlId, &info.controlPath);
    if (status != 0) {
        LOG_ERROR("videocap open failed %x,%d", info.controlId, status);
        return status;
    }
    status = hd_videocap_set(info.controlPath, HD_VIDEOCAP_PARAM_DRV_CONFIG, &driver);
    if (status == 0) {
        SOC_CAPTURE_CTRL control = {captureFunction(chan, isShdr), 0};
        status = hd_videocap_set(info.controlPath, HD_VIDEOCAP_PARAM_CTRL, &control);
    }
    if (status != 0)
        LOG_ERROR("hd_videocap_set open failed %x vcapctrl 0x%x", status, info.controlPath);
    return status;
}

/** Says what the pictures are like; a sensor gives only its largest ones. */
i32 openCapturePath(u32 chan, const VI_CHN_ATTR &attr)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    bool isShdr = attr.wdrMode == VI_WDR_SHDR;
    i32 status = hd_videocap_open(info.inputId, info.outputId, &info.capturePath);
    if (status != 0) {
        LOG_ERROR("vcap path open failed status %d vcapctrl path:0x%x", status, info.controlPath);
        return status;
    }
    SOC_CAPTURE_LIMITS limits = {};
    status = hd_videocap_get(info.controlPath, SOC_CAPTURE_LIMITS_PARAM, &limits);
    if (status != 0) {
        LOG_ERROR("hd_videocap_get failed status %d vcapctrl path:0x%x", status, info.controlPath);
        return status;
    }
    LOG_INFO("get cap syscaps wxh %dx%d", limits.width, limits.height);
    if (attr.width != limits.width || attr.height != limits.height) {
        LOG_ERROR("set max width or max height err,max_dim.w:%d max_dim.h:%d,pstChnAttr->width:%d,"
                  "pstChnAttr->height:%d",
                  limits.width, limits.height, attr.width, attr.height);
        return -1;
    }
    LOG_WARN("set chan %d w %d h %d fps %d", chan, attr.width, attr.height, attr.fps);

    SOC_CAPTURE_IN in = {.sensorMode = 0xFFFFFFFF,
                         .frameRateDivisor = 1,
                         .frameRate = u16(attr.fps),
                         .width = limits.width,
                         .height = limits.height,
                         .pixelFormat = SOC_FORMAT_RAW,
                         .exposures = isShdr ? 2U : 1U};
    status = hd_videocap_set(info.capturePath, HD_VIDEOCAP_PARAM_IN, &in);
    LOG_INFO("set_cap_param MODE=%d vcappath %x", status, info.capturePath);
    if (status != 0) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_IN status %d ", status);
        return status;
    }
    SOC_CAPTURE_EXTRA extra = {};
    status = hd_videocap_set(info.capturePath, SOC_CAPTURE_EXTRA_PARAM, &extra);
    if (status == 0) {
        SOC_CAPTURE_OUT out = {};
        out.pixelFormat = isShdr ? SOC_FORMAT_RAW_SHDR : SOC_FORMAT_RAW;
        status = hd_videocap_set(info.capturePath, HD_VIDEOCAP_PARAM_OUT, &out);
    }
    if (status != 0)
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_OUT status %d ", status);
    return status;
}

// --- Standby and restart -----------------------------------------------------------------------

/** Sends the channel's sensor to standby or wakes it; sensors without standby run on. */
i32 setStandby(u32 chan, bool isStandby)
{
    const dsp::Sensor &sensor = dsp::sensorOf(chan);
    if (sensor.setStandby && sensor.setStandby(chan, isStandby) != 0) {
        LOG_ERROR("chan %d VI_%s_SetStandby failed", chan, sensor.name);
        return -1;
    }
    g_stViIsifCtrl.chn[chan].started = !isStandby;
    return 0;
}

/** A short exposure in between makes the restarted sensor take the ISP's limits anew. */
i32 renewExposureLimits(u32 chan)
{
    const VI_ISP_CHN_INFO &isp = g_stViIspCtrl.chn[chan];
    dsp::MutexGuard guard(isp.lock); // the limits follow the light
    struct Step {
        u32 key;
        u32 value;
        const char *notice;
        u32 pause; // milliseconds
    };
    const Step steps[] = {
        {ISP_AE_SHUT_SLOWEST_I, 20000, "ISP_AE_SHUT_SLOWEST_I set Value = %d ", 100},
        {ISP_AE_SHUT_SLOWEST_I, isp.longestExposure, "ISP_AE_SHUT_SLOWEST_I set Value = %d ", 0},
        {ISP_AE_SHUT_FASTEST_I, 10, "ISP_AE_SHUT_FASTEST_I set Value = %d ", 0},
        {ISP_AE_GAIN_MAX_LEVEL_I, isp.gainLimit, "ISP_AE_GAIN_MAX_LEVEL_I set Value = %d ", 0},
    };
    for (const Step &step : steps) {
        LOG_INFO(step.notice, step.value);
        if (i32 status = dsp::setIspKey(chan, step.key, step.value)) {
            LOG_ERROR("ISP_Create failed status %x", status);
            return -1;
        }
        SAL_msleep(step.pause);
    }
    return 0;
}

} // namespace

i32 VI_ISIF_Init()
{
    std::construct_at(&g_stViIsifCtrl);

    if (dsp::switchesSensorPower()) {
        int fd = open("/dev/DDM/misc", O_RDWR);
        if (fd < 0) {
            LOG_ERROR("DDM-%s open failed:%d", "/dev/DDM/misc", errno);
            return -1;
        }
        dsp::Cleanup closeNode([fd] { close(fd); });
        DDM_MISC power = {0, 1, {}};
        if (ioctl(fd, DDM_IOC_MISC_SENSOR_POWER, &power) < 0) {
            LOG_ERROR("ioctl DDM_IOC_MISC_SENSOR_POWER failed:%d,%s", errno, strerror(errno));
            return -1;
        }
    }
    if (!dsp::resetsSensors())
        return 0;

    int fd = open("/dev/DDM/reset", O_RDWR);
    if (fd < 0) {
        LOG_ERROR("DDM-%s open failed:%d", "/dev/DDM/reset", errno);
        return -1;
    }
    dsp::Cleanup closeNode([fd] { close(fd); });
    DDM_RESET lines = {3, {}, 1};
    if (i32 result = ioctl(fd, DDM_IOC_RESET_OFFON, &lines); result < 0) {
        LOG_ERROR("ioctl DDM_IOC_RESET_OFFON failed:%d,%s, %d", errno, strerror(errno), result);
        return -1;
    }
    if (dsp::resetsOneSensor())
        return 0;
    lines.line = 2;
    if (ioctl(fd, DDM_IOC_RESET_OFFON, &lines) < 0) {
        LOG_ERROR("ioctl DDM_IOC_RESET_OFFON failed:%d,%s", errno, strerror(errno));
        return -1;
    }
    return 0;
}

i32 VI_ISIF_Create(u32 chan, const VI_CHN_ATTR *attr)
{
    if (!attr) {
        LOG_ERROR("empty input");
        return -1;
    }
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    i32 status = takeDevice(info);
    if (status != 0) {
        LOG_ERROR("get resource failed, ret %d", status);
        return status;
    }
    LOG_INFO("chan %d vcap out %#x | %#x fps %d", chan, info.outputId, 0x20000001, attr->fps);
    status = openControlPath(chan, *attr);
    if (status == 0)
        status = openCapturePath(chan, *attr);
    if (status != 0)
        return status;
    vendor_videocap_set(info.capturePath, creationItem, &creationValue);

    info.chan = chan;
    info.width = attr->width;
    info.height = attr->height;
    info.fps = attr->fps;
    info.wdrMode = attr->wdrMode;
    g_stViIsifCtrl.createdCount++;
    LOG_WARN("vi isif chn %d init ok", chan);
    return 0;
}

i32 VI_ISIF_Delete(u32 chan)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    if (i32 status = hd_videocap_close(info.capturePath)) {
        LOG_ERROR("vcap path close failed status %x vcappath 0x%x", status, info.capturePath);
        return -1;
    }
    LOG_INFO("vcap path close  status %x vcappath 0x%x", 0, info.capturePath);
    info.isRunning = 0;
    info.started = 0;
    return 0;
}

i32 VI_ISIF_Start(u32 chan)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    if (i32 status = hd_videocap_start(info.capturePath)) {
        LOG_ERROR("hd_videocap_start chan:%d failed status %d vcappath %x", chan, status,
                  info.capturePath);
        return -1;
    }
    info.isRunning = 1;
    info.started = 1;
    return 0;
}

i32 VI_ISIF_Stop(u32 chan)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    if (i32 status = hd_videocap_stop(info.capturePath)) {
        LOG_ERROR("hd_videocap_stop failed status %x vcappath %x", status, info.capturePath);
        return -1;
    }
    info.isRunning = 0;
    info.started = 0;
    return 0;
}

i32 VI_ISIF_StartSensor(u32 chan)
{
    return setStandby(chan, false);
}

i32 VI_ISIF_StopSensor(u32 chan)
{
    return setStandby(chan, true);
}

i32 VI_ISIF_IsSensorStart(u32 chan)
{
    if (chan >= VI_CHN_MAX) {
        LOG_ERROR("not enough chan num");
        return -1;
    }
    return g_stViIsifCtrl.chn[chan].started;
}

i32 VI_ISIF_ReSetSensorReg(u32 chan)
{
    const dsp::Sensor &sensor = dsp::sensorOf(chan);
    if (!sensor.setStandby) { // nothing but its driver is known
        LOG_WARN("sensor id error");
        return 0;
    }
    if (sensor.resetDetector && sensor.resetDetector(chan) != 0) {
        LOG_ERROR("chan %d VI_%s_MdReSetSen failed", chan, sensor.name);
        return -1;
    }
    if (sensor.setMirror && sensor.setMirror(chan, dsp::viAbility(chan, VI_MIRROR_TYPE)) != 0) {
        LOG_ERROR("chan %d VI_%s_SetMirror failed", chan, sensor.name);
        return -1;
    }
    if (sensor.openFrameSync && dsp::viAbility(chan, VI_IS_SUPPORT_FSIN) == 1) {
        if (sensor.openFrameSync(chan) != 0) {
            LOG_ERROR("chan %d VI_%s_FsinOpen failed", chan, sensor.name);
            return -1;
        }
        g_stViIsifCtrl.chn[chan].isFsinOpen = 1;
    }
    return 0;
}

i32 VI_ISIF_SensorRestart(u32 chan)
{
    VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    VI_ISP_CHN_INFO isp;
    if (VI_ISP_GetIspChanInfo(&isp, chan) != 0) {
        LOG_ERROR("VI_ISP_GetIspChanInfo fail!!!");
        return -1;
    }

    LOG_DEBUG("1.chn %d ,stop vpath %x", chan, info.capturePath);
    if (i32 status = hd_videocap_stop(info.capturePath))
        LOG_ERROR("status %d,chn %d ,hd_videocap_stop  failed %x", status, chan, info.capturePath);
    SAL_msleep(pathPause);
    LOG_DEBUG("2.chn %d ,close vpath %x", chan, info.capturePath);
    if (i32 status = hd_videocap_close(info.capturePath))
        LOG_ERROR("status %d,chn %d ,hd_videocap_close  failed %x", status, chan, info.capturePath);
    SAL_msleep(pathPause);
    LOG_DEBUG("3.chn %d ,open vpath %x - %x", chan, info.inputId, info.outputId);
    if (i32 status = hd_videocap_open(info.inputId, info.outputId, &info.capturePath))
        LOG_ERROR("status %d,chn %d ,hd_videocap_open failed %x %x %x", status, chan, info.inputId,
                  info.outputId, info.capturePath);
    SAL_msleep(pathPause);
    LOG_DEBUG("4.chn %d ,start vpath %x", chan, info.capturePath);
    if (i32 status = hd_videocap_start(info.capturePath))
        LOG_ERROR("status %d,chn %d ,hd_videocap_start failed  %x", status, chan, info.capturePath);
    info.isRunning = 1;
    LOG_DEBUG("5.chn %d ,finish restart", chan);

    // Before the last camera has started there is no ISP, and nothing to set.
    if (isp.handle && renewExposureLimits(chan) != 0)
        return -1;
    if (i32 status = VI_ISIF_ReSetSensorReg(chan))
        LOG_ERROR("status %d,chan %d, VI_ISIF_ReSetSensorReg failed", status, chan);
    return 0;
}

i32 VI_ISIF_GetFrame(u32 chan, SOC_VIDEO_FRAME *frame)
{
    if (!frame) {
        LOG_ERROR("privateDate null");
        return -1;
    }
    const VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    if (i32 status = hd_videocap_pull_out_buf(info.capturePath, frame, frameTimeout)) {
        LOG_ERROR("hd_videocap_pull_out_buf failed %d, %x %x %x", status, info.inputId,
                  info.outputId, info.capturePath);
        return -1;
    }
    return 0;
}

i32 VI_ISIF_PutFrame(u32 chan, SOC_VIDEO_FRAME *frame)
{
    if (!frame) {
        LOG_ERROR("privateDate null");
        return -1;
    }
    const VI_ISIF_CHN_INFO &info = g_stViIsifCtrl.chn[chan];
    if (i32 status = hd_videocap_release_out_buf(info.capturePath, frame)) {
        LOG_ERROR("hd_videocap_release_out_buf failed %d,%x %x %x", status, info.inputId,
                  info.outputId, info.capturePath);
        return -1;
    }
    return 0;
}

i32 VI_ISIF_GetPort(u32 chan, u32 *port)
{
    if (!port) {
        LOG_ERROR("empty input");
        return -1;
    }
    *port = g_stViIsifCtrl.chn[chan].outputId;
    return 0;
}

i32 VI_ISIF_GetVedioCount(u32 chan, u64 *count)
{
    if (!count) {
        LOG_ERROR("empty input");
        return -1;
    }
    u32 path = g_stViIsifCtrl.chn[chan].controlPath;
    SOC_CAPTURE_STATUS status = {};
    if (i32 result = hd_videocap_get(path, SOC_CAPTURE_STATUS_PARAM, &status)) {
        LOG_ERROR("hd_videocap_get  failed %x,%d", path, result);
        return -1;
    }
    *count = status.vdCount;
    return 0;
}

i32 VI_ISIF_SetDepth(u32 chan, u32 depth)
{
    u32 path = g_stViIsifCtrl.chn[chan].capturePath;
    SOC_CAPTURE_OUT out;
    if (i32 status = hd_videocap_get(path, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return -1;
    }
    if (out.depth == depth) {
        LOG_INFO("===");
        return 0;
    }
    out.depth = depth;
    VI_ISIF_Stop(chan);
    if (i32 status = hd_videocap_set(path, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return -1;
    }
    VI_ISIF_Start(chan);
    return 0;
}

i32 VI_ISIF_SetMirror(u32 chan)
{
    u32 path = g_stViIsifCtrl.chn[chan].capturePath;
    if (path == 0) {
        LOG_ERROR("vcappath 0x%x ", path);
        return -1;
    }
    SOC_CAPTURE_OUT out;
    if (i32 status = hd_videocap_get(path, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_get HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return status;
    }
    out.direction = SOC_MIRROR_Y;
    if (i32 status = hd_videocap_set(path, HD_VIDEOCAP_PARAM_OUT, &out)) {
        LOG_ERROR("hd_videocap_set HD_VIDEOCAP_PARAM_OUT status %d ", status);
        return status;
    }
    return 0;
}

i32 VI_ISIF_LightLevelMap(u32 chan, u32 level, u32 *mapped)
{
    if (!mapped) {
        LOG_ERROR("empty input");
        return -1;
    }
    bool isStrobe = dsp::viAbility(chan, VI_MODE_TYPE) == VI_MODE_INFRARED &&
                    dsp::viAbility(chan, VI_IS_SUPPORT_FSIN) == 1;
    *mapped = std::min(level, isStrobe ? 50U : 100U);
    return 0;
}
