// Brings up devices of the SoC's video-processing unit.
#include "vproc/dup_device.h"

#include <algorithm>
#include <iterator>

#include "capture/camera_abilities.h"
#include "platform/log.h"
#include "soc/processing.h"
#include "system/hardware_record.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "dup_hal");

namespace {

/** Devices are taken in the order of the cameras, one for each object. */
u32 cameraOfDevice(u32 controlPath)
{
    u32 device = controlPath >> 16 & 0xFF;
    u32 camera = device / dsp::objectsPerCamera();
    return camera < DUP_ISP_COUNT ? camera : 0;
}

/** What a device is told about its pictures, by the kind of the camera. */
struct InputKind {
    u32 pipe;
    u32 largestFunction; // what it makes room for
    u32 function;
    u32 pixelFormat;
};

constexpr InputKind cameraInputs[] = {
    {0xFE, 0x870000, 0x830000, SOC_FORMAT_RAW_SHDR}, // VI_MODE_VISIBLE
    {0xFE, 0x10000, 0x10000, SOC_FORMAT_RAW},        // VI_MODE_INFRARED
    {0xFE, 0, 0, SOC_FORMAT_NV12_CAPTURE},           // VI_MODE_FIVE_MEGAPIXEL
    {0x20, 0, 0, SOC_FORMAT_YUV422},                 // VI_MODE_USB_CAMERA
};
constexpr InputKind objectInput = {0x40, 0, 0, SOC_FORMAT_NV12};
constexpr u32 noIsp = 0xFFFF;

/** Takes a device, and opens its control path. */
i32 takeDevice(DUP_HAL_MOD_PRM &prm)
{
    u32 outputs[DUP_MAX_CHN];
    std::ranges::transform(prm.chn, outputs, &DUP_HAL_CHN::outId);
    i32 ret = dsp::takeProcessingDevice({prm.devIdx, prm.controlId, prm.inputId, outputs});
    for (u32 ch = 0; ch < DUP_MAX_CHN; ch++)
        prm.chn[ch].outId = outputs[ch];
    if (ret != 0) {
        LOG_ERROR("resourceGet error , ret = %d", ret);
        return -1;
    }
    ret = dsp::openProcessingPath(0, prm.controlId, prm.controlPath);
    if (ret != 0)
        LOG_ERROR("video proc open failed! %d 0x%x", ret, prm.controlId);
    return ret;
}

/** Tells the device what comes in. */
i32 setInput(DUP_HAL_MOD_PRM &prm, u32 width, u32 height)
{
    u32 camera = cameraOfDevice(prm.controlPath);
    u32 mode = dsp::viAbility(camera, VI_MODE_TYPE);
    const InputKind &kind = prm.isRear ? objectInput : cameraInputs[mode];
    prm.isp = mode == VI_MODE_USB_CAMERA ? noIsp : camera;

    SOC_PROCESSING_INPUT input = {
        .width = width,
        .height = height,
        .pixelFormat = kind.pixelFormat,
        .direction = SOC_MIRROR_Y, // that it can, not that it does
        .ratio = SOC_EVERY_PICTURE,
    };
    SOC_PROCESSING_CONFIG config = {kind.pipe, prm.isp, {kind.largestFunction, 0}, input};
    SOC_PROCESSING_CTRL ctrl = {kind.function, prm.chn[0].outId};
    i32 ret = hd_videoproc_set(prm.controlPath, HD_VIDEOPROC_PARAM_DEV_CONFIG, &config);
    if (ret == 0)
        ret = hd_videoproc_set(prm.controlPath, HD_VIDEOPROC_PARAM_CTRL, &ctrl);
    if (ret != 0)
        LOG_ERROR("hd_videoproc_set failed %d 0x%x", ret, prm.controlPath);
    return ret;
}

i32 openOutputs(DUP_HAL_MOD_PRM &prm)
{
    for (u32 ch = 0; ch < DUP_MAX_CHN; ch++) {
        DUP_HAL_CHN &chn = prm.chn[ch];
        LOG_INFO("vproc in 0x%x out 0x%x", prm.inputId, chn.outId);
        if (i32 ret = dsp::openProcessingPath(prm.inputId, chn.outId, chn.path)) {
            LOG_ERROR("vdfr path open failed ret %d i %d vprocGroup 0x%x vprocout 0x%x", ret, ch,
                      prm.inputId, chn.outId);
            return ret;
        }
        LOG_INFO("vprocpath index:%d = 0x%x(%d)", ch, chn.path, chn.path);
    }
    return 0;
}

/** Lets channel 0 show the pictures as they come. */
void setFirstOutput(const DUP_HAL_MOD_PRM &prm, u32 width, u32 height, u32 ddr)
{
    u32 path = prm.chn[0].path;
    if (dsp::mirrorInput(path, 0) != 0)
        return;
    SOC_PROCESSING_OUTPUT output = {
        .width = width,
        .height = height,
        .pixelFormat = SOC_FORMAT_NV12,
        .ratio = SOC_EVERY_PICTURE,
        .depth = prm.isRear,
    };
    if (i32 ret = hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_set ret %d path 0x%x", ret, path);
        return;
    }
    dsp::chooseDdr(path, ddr);
}

} // namespace

i32 Dup_halInitDefAttr(u32 width, u32 height, DUP_HAL_MOD_PRM *prm, u32 ddr)
{
    if (takeDevice(*prm) != 0 || setInput(*prm, width, height) != 0 || openOutputs(*prm) != 0) {
        LOG_ERROR("Init Vpss Group Failed!!!");
        return -1;
    }
    setFirstOutput(*prm, width, height, ddr);
    return 0;
}

i32 dsp::mirrorInput(u32 path, u32 mode)
{
    constexpr u32 directions[] = {0, SOC_MIRROR_X, SOC_MIRROR_Y, SOC_MIRROR_XY};
    SOC_PROCESSING_INPUT input;
    if (i32 ret = hd_videoproc_get(path, SOC_PROCESSING_INPUT_PARAM, &input)) {
        LOG_ERROR("hd_videoproc_get failed %d", ret);
        return ret;
    }
    if (mode < std::size(directions))
        input.direction = directions[mode];
    i32 ret = hd_videoproc_set(path, SOC_PROCESSING_INPUT_PARAM, &input);
    if (ret != 0)
        LOG_ERROR("hd_videoproc_set failed %d", ret);
    return ret;
}

u32 dsp::ddrOfObject(u32 idx)
{
    return idx < objectsPerCamera() ? largeDdr() : 0;
}

i32 dsp::chooseDdr(u32 path, u32 ddr)
{
    SOC_PROCESSING_BUFFERS buffers;
    if (i32 ret = hd_videoproc_get(path, SOC_PROCESSING_BUFFERS_PARAM, &buffers)) {
        LOG_ERROR("hd_videoproc_get error.ret: %d", ret);
        return ret;
    }
    buffers.ddr = ddr;
    i32 ret = hd_videoproc_set(path, SOC_PROCESSING_BUFFERS_PARAM, &buffers);
    if (ret != 0)
        LOG_ERROR("hd_videoproc_set error.ret: %d", ret);
    return ret;
}
