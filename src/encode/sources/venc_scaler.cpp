// The processing device that scales one picture for up to three streams.
#include "encode/venc_hal.h"
#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "soc/processing.h"
#include "system/capabilities.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "venc_hal");

namespace {

constexpr u32 pipeBoundCapture = 242;
constexpr u32 pipeScaling = 64;
constexpr u32 noIsp = 0xFFFF;
constexpr u32 procWaitMs = 100;

} // namespace

i32 Venc_halInitVideoProc(VENC_PROC_CTRL *ctrl, u32 width, u32 height)
{
    if (!ctrl)
        return -1;
    if (dsp::takeProcessingDevice({ctrl->device, ctrl->deviceId, ctrl->inPort, ctrl->outPorts}) !=
        0)
        return -1;
    LOG_INFO("procIdx %x procDev %x procGrp %x procChn %x ", ctrl->device, ctrl->deviceId,
             ctrl->inPort, ctrl->outPorts[0]);
    if (dsp::openProcessingPath(0, ctrl->deviceId, ctrl->ctrlPath) != 0) {
        LOG_ERROR("hd_videoproc_open error !");
        return -1;
    }

    SOC_PROCESSING_CONFIG config = {};
    config.pipe = dsp::bindsCapture() ? pipeBoundCapture : pipeScaling;
    config.ispIndex = noIsp;
    config.input.width = dsp::alignUp(width * 5 / 4, 16);
    config.input.height = dsp::alignUp(height * 5 / 4, 16);
    config.input.pixelFormat = SOC_FORMAT_NV12;
    config.input.ratio = SOC_EVERY_PICTURE;
    SOC_PROCESSING_CTRL noFunction = {};
    if (hd_videoproc_set(ctrl->ctrlPath, HD_VIDEOPROC_PARAM_DEV_CONFIG, &config) != 0 ||
        hd_videoproc_set(ctrl->ctrlPath, HD_VIDEOPROC_PARAM_CTRL, &noFunction) != 0) {
        LOG_ERROR("hd_videoproc_set HD_VIDEOPROC_PARAM_DEV_CONFIG error !");
        return -1;
    }
    for (u32 i = 0; i < DSP_STREAM_CNT; i++) {
        if (dsp::openProcessingPath(ctrl->inPort, ctrl->outPorts[i], ctrl->outPaths[i]) != 0) {
            LOG_ERROR("hd_videoproc_open error !");
            return -1;
        }
        if (hd_videoproc_start(ctrl->outPaths[i]) != 0) {
            LOG_ERROR("hd_videoproc_start error !");
            return -1;
        }
    }
    return 0;
}

i32 Venc_halBindProc(u32 outPath, u32 destInPort, u32 bind)
{
    if (bind) {
        if (i32 result = hd_videoproc_bind(outPath, destInPort)) {
            LOG_ERROR("Frame out bind Failed %d !!!", result);
            return -1;
        }
        if (i32 result = hd_videoproc_start(outPath)) {
            LOG_ERROR("vproc start err! ret %d vprocpath 0x%x ", result, outPath);
            return -1;
        }
        return 0;
    }
    i32 result = hd_videoproc_stop(outPath);
    if (result != 0 && result != SOC_PROCESSING_NOT_STARTED) {
        LOG_ERROR("hd_videoproc_stop error %d!", result);
        return -1;
    }
    result = hd_videoproc_unbind(outPath);
    if (result != 0)
        LOG_ERROR("Frame out unbind Failed %d !!!", result);
    return result != 0 ? -1 : 0;
}

i32 Venc_halSendDataToProc(u32 path, const SAL_FRAME_BUF *frame)
{
    if (i32 result = hd_videoproc_push_in_buf(path, frame->pVideoFrame, nullptr, procWaitMs)) {
        LOG_ERROR("Venc Proc Push In Buff Failed , path_id <%x> <%d>!!!", path, result);
        return -1;
    }
    return 0;
}

i32 Venc_halStartOutChn(u32 path, u32 width, u32 height)
{
    SOC_PROCESSING_OUTPUT output = {};
    if (hd_videoproc_get(path, SOC_PROCESSING_OUTPUT_PARAM, &output) != 0)
        return -1;
    if (output.width != width || output.height != height) {
        output.width = width;
        output.height = height;
        if (hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_PARAM, &output) != 0)
            return -1;
    }
    return hd_videoproc_start(path) == 0 ? 0 : -1;
}

i32 Venc_halGetDataFromProc(u32 path, SAL_FRAME_BUF *frame)
{
    return hd_videoproc_pull_out_buf(path, frame->pVideoFrame, procWaitMs) == 0 ? 0 : -1;
}

i32 Venc_halPutDataToProc(u32 path, SAL_FRAME_BUF *frame)
{
    return hd_videoproc_release_out_buf(path, frame->pVideoFrame) == 0 ? 0 : -1;
}

i32 Venc_halVideoScale(const SAL_FRAME_BUF *source, SAL_FRAME_BUF *destination)
{
    i32 result = HAL_bufQuickCropScale(source, destination);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickCropScale failed ret =%d", result);
    return result;
}

u32 Venc_halIsNeedCrop(u32 width, u32 height)
{
    return width == 1080 && height == 720;
}

i32 Venc_halCalCropInfo(u32 width, u32 height, u32 maxWidth, u32 maxHeight)
{
    if (width <= maxWidth && height <= maxHeight)
        return 0;
    LOG_ERROR("Can not crop the resolution (%d*%d->%d*%d)", width, height, maxWidth, maxHeight);
    return -1;
}
