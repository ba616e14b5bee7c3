// The out channels of frame distribution on the SoC's video-processing unit.
#include "vproc/dup_hal_chn.h"

#include <iterator>

#include "capture/capt_geometry.h"
#include "platform/align.h"
#include "platform/log.h"
#include "soc/processing.h"
#include "system/capabilities.h"
#include "vproc/dup_device.h"

LOG_SOURCE("DSP", "dup_hal");

namespace {

constexpr u32 unitAlign = 16; // the unit's own line alignment, in pixels

// What an extended channel cuts out always fills a picture of this size.
constexpr u32 cropWidth = 1920;
constexpr u32 cropHeight = 1080;

constexpr u32 outputParameter(u32 kind)
{
    return kind == DUP_KIND_EXTENDED ? SOC_PROCESSING_EXTENDED_PARAM : SOC_PROCESSING_OUTPUT_PARAM;
}

constexpr SOC_PROCESSING_CROP toUnit(const DUP_CROP_ATTR &crop, u32 multiple)
{
    return {.mode = crop.mode,
            .x = dsp::alignDown(crop.x, multiple),
            .y = dsp::alignDown(crop.y, multiple),
            .width = crop.width,
            .height = crop.height};
}

bool isUsable(const DUP_HAL_MODULE *hal, const void *data, const char *noData)
{
    if (hal && data)
        return true;
    LOG_ERROR("%s", hal ? noData : "Dup Hal Module is NULL !!!");
    return false;
}

i32 writeOutput(u32 kind, u32 path, const SOC_PROCESSING_OUTPUT &output)
{
    i32 ret = hd_videoproc_set(path, outputParameter(kind), &output);
    if (ret != 0)
        LOG_ERROR("hd_videoproc_set ret %d path 0x%x", ret, path);
    return ret;
}

/** Changes some of what a channel gives out; the unit's result. */
template <typename Change>
i32 changeOutput(const DUP_HAL_MODULE &hal, u32 ch, Change change)
{
    DUP_CHN_KIND kind = dsp::channelKind(ch);
    u32 path = hal.prm->chn[ch].path;
    SOC_PROCESSING_OUTPUT output;
    if (i32 ret = dsp::readOutput(kind, path, output))
        return ret;
    change(output);
    return writeOutput(kind, path, output);
}

i32 resize(const DUP_HAL_MODULE &hal, u32 ch, u32 width, u32 height)
{
    auto change = [&](SOC_PROCESSING_OUTPUT &output) {
        output.width = width;
        output.height = height;
    };
    return changeOutput(hal, ch, change);
}

i32 writeCrop(const DUP_HAL_MODULE &hal, u32 ch, const SOC_PROCESSING_CROP &crop)
{
    bool isExtended = dsp::channelKind(ch) == DUP_KIND_EXTENDED;
    return hd_videoproc_set(
        hal.prm->chn[ch].path,
        isExtended ? SOC_PROCESSING_EXTENDED_CROP_PARAM : SOC_PROCESSING_OUTPUT_CROP_PARAM, &crop);
}

/** Starts channel 0, whose pictures the extended ones show, and the channel itself. */
i32 startWithSource(DUP_HAL_MODULE *hal, u32 ch)
{
    if (i32 ret = Dup_halStartChn(hal, 0))
        LOG_ERROR("start extchn  error %d", ret);
    i32 ret = ch == 0 ? 0 : Dup_halStartChn(hal, ch);
    if (ret != 0)
        LOG_ERROR("start vproc chn error %d", ret);
    return ret;
}

} // namespace

i32 dsp::readOutput(u32 kind, u32 path, SOC_PROCESSING_OUTPUT &output)
{
    i32 ret = hd_videoproc_get(path, outputParameter(kind), &output);
    if (ret != 0)
        LOG_ERROR("hd_videoproc_get ret %d path 0x%x", ret, path);
    return ret;
}

i32 Dup_halRotation(u32 rotation, u32 *direction)
{
    if (!direction) {
        LOG_ERROR("halRotation %p", direction);
        return -1;
    }
    constexpr u32 directions[] = {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270};
    *direction = 0;
    if (rotation < std::size(directions))
        *direction = directions[rotation];
    else
        LOG_ERROR("dspcom rotation no had val %d", rotation);
    return 0;
}

i32 Dup_halVprocSetChnAlign(u32 path, const u32 *align)
{
    if (!align) {
        LOG_ERROR("setprm %p ", align);
        return -1;
    }
    if (i32 ret = vendor_videoproc_set(path, SOC_PROCESSING_ALIGNMENT, align)) {
        LOG_ERROR("vendor_videoproc_set ret %d path 0x%x", ret, path);
        return ret;
    }
    LOG_WARN("path Id %#x set align %d !", path, *align);
    return 0;
}

i32 Dup_halVprocSetChnAttr(u32 kind, u32 path, const DUP_CHN_ATTR *attr)
{
    if (!attr) {
        LOG_ERROR("setprm %p ", attr);
        return -1;
    }
    u32 direction;
    Dup_halRotation(attr->rotation, &direction);
    SOC_PROCESSING_OUTPUT output;
    if (dsp::readOutput(kind, path, output) != 0)
        return -1;
    if (output.width == attr->width && output.height == attr->height &&
        output.direction == direction && attr->align == unitAlign) {
        LOG_INFO("no need to config 0x%x", path);
        return 0;
    }

    output.source = kind == DUP_KIND_EXTENDED ? attr->sourcePath : 0;
    output.width = attr->width;
    output.height = attr->height;
    output.pixelFormat = attr->format == SAL_FORMAT_GREY ? SOC_FORMAT_GREY : SOC_FORMAT_NV12;
    output.direction = direction;
    output.depth = attr->depth;
    if (attr->fpsDst && attr->fpsSrc)
        output.ratio = attr->fpsDst << 16 | (attr->fpsSrc & 0xFFFF);
    if (writeOutput(kind, path, output) != 0)
        return -1;

    if (attr->align == 0 || attr->align == unitAlign)
        return 0;
    i32 ret = Dup_halVprocSetChnAlign(path, &attr->align);
    if (ret != 0)
        LOG_ERROR("Dup_halVprocSetChnAlign failed. ret %d. path %#x", ret, path);
    return ret;
}

i32 Dup_halSetOutChnRes(DUP_HAL_MODULE *hal, u32 ch, const DUP_OUT_RES *size)
{
    if (!isUsable(hal, size, "Dup Hal Module is NULL !!!"))
        return -1;
    DUP_OUT_ATTR attr = {.width = size->width, .height = size->height};
    return Dup_halSetOutChnAttr(hal, ch, &attr);
}

i32 Dup_halSetOutChnAttr(DUP_HAL_MODULE *hal, u32 ch, const DUP_OUT_ATTR *attr)
{
    if (!isUsable(hal, attr, "Dup Hal Module is NULL !!!"))
        return -1;
    DUP_CHN_ATTR set = {.width = attr->width,
                        .height = attr->height,
                        .depth = 1,
                        .rotation = attr->dir,
                        .sourcePath = hal->prm->chn[0].path,
                        .fpsDst = attr->fpsDst,
                        .fpsSrc = attr->fpsSrc,
                        .format = attr->format,
                        .align = attr->align};
    LOG_INFO("width = %d,height = %d,depth = %d,dir = %d,format %x, align %d", set.width,
             set.height, set.depth, set.rotation, set.format, set.align);
    if (i32 ret = Dup_halVprocSetChnAttr(dsp::channelKind(ch), hal->prm->chn[ch].path, &set)) {
        LOG_ERROR("set chn Attr error %d", ret);
        return -1;
    }
    return startWithSource(hal, ch);
}

i32 Dup_halSetOutChnRotate(DUP_HAL_MODULE *hal, u32 ch, const u32 *rotation)
{
    if (!isUsable(hal, rotation, "!!!"))
        return -1;
    auto turn = [&](SOC_PROCESSING_OUTPUT &output) {
        Dup_halRotation(*rotation, &output.direction);
    };
    if (changeOutput(*hal, ch, turn) != 0)
        return -1;
    if (i32 ret = Dup_halStartChn(hal, ch))
        LOG_ERROR("start vproc chn error %d", ret);
    return 0;
}

i32 Dup_halSetOutChnDepth(DUP_HAL_MODULE *hal, u32 ch, const u32 *depth)
{
    if (!isUsable(hal, depth, "!!!"))
        return -1;
    u32 path = hal->prm->chn[ch].path;
    i32 ret = hd_videoproc_stop(path);
    if (ret != 0 && ret != SOC_PROCESSING_NOT_STARTED) {
        LOG_ERROR("vproc 0x%x stop err! ret %d ", path, ret);
        return -1;
    }
    if (changeOutput(*hal, ch, [&](auto &output) { output.depth = *depth; }) != 0)
        return -1;
    if (i32 ret = Dup_halStartChn(hal, ch))
        LOG_ERROR("start vproc chn error %d", ret);
    return 0;
}

i32 Dup_halSetOutChnCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop)
{
    if (!isUsable(hal, crop, "pstCropAttr is NULL !!!"))
        return -1;
    i32 ret = Dup_halStopChn(hal, ch);
    if (ret == 0)
        ret = writeCrop(*hal, ch, toUnit(*crop, 1));
    if (ret == 0 && crop->start)
        ret = Dup_halStartChn(hal, ch);
    if (ret != 0) {
        LOG_ERROR("vproc path 0x%x ret %d", ch, ret);
        return -1;
    }
    return 0;
}

i32 Dup_halSetPhyInChnScaleandCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop)
{
    if (!isUsable(hal, crop, "pstCropAttr is NULL !!!"))
        return -1;
    LOG_INFO("pstCropAttr->x %d y %d, pstCropAttr->width %d height %d ", crop->x, crop->y,
             crop->width, crop->height);
    SOC_PROCESSING_CROP window = toUnit(*crop, 4);
    dsp::ViewChange change;
    i32 ret = resize(*hal, 0, crop->width, crop->height);
    if (ret == 0)
        ret = hd_videoproc_set(hal->prm->chn[0].path, SOC_PROCESSING_INPUT_CROP_PARAM, &window);
    if (ret != 0) {
        LOG_ERROR("vproc path 0x%x ret %d", 0, ret);
        return -1;
    }
    return crop->start ? startWithSource(hal, ch) : 0;
}

i32 Dup_halSetOutChnScaleandCrop(DUP_HAL_MODULE *hal, u32 ch, const DUP_CROP_ATTR *crop)
{
    if (!isUsable(hal, crop, "pstCropAttr is NULL !!!"))
        return -1;
    SOC_PROCESSING_CROP window = toUnit(*crop, 4);
    LOG_INFO("pstCropAttr->x %d => %d, pstCropAttr->y %d => %d ", crop->x, window.x, crop->y,
             window.y);
    LOG_INFO("pstCropAttr->width %d => %d, pstCropAttr->height %d => %d ", crop->width, cropWidth,
             crop->height, cropHeight);
    u32 path = hal->prm->chn[ch].path;
    i32 ret = hd_videoproc_set(path, SOC_PROCESSING_EXTENDED_CROP_PARAM, &window);
    if (ret == 0)
        ret = resize(*hal, ch, cropWidth, cropHeight);
    if (ret != 0) {
        LOG_ERROR("vproc path 0x%x ret %d", ch, ret);
        return -1;
    }
    return crop->start ? startWithSource(hal, ch) : 0;
}

i32 Dup_halSetOutChnEnable(DUP_HAL_MODULE *hal, u32 ch, u32 enable)
{
    if (!hal) {
        LOG_ERROR("Dup Hal Module is NULL !!!");
        return -1;
    }
    u32 path = hal->prm->chn[ch].path;
    i32 ret = enable == 1 ? hd_videoproc_start(path) : hd_videoproc_stop(path);
    if (ret != 0 && ret != SOC_PROCESSING_NOT_STARTED) {
        LOG_ERROR("vproc 0x%x %s err! ret %d ", path, enable == 1 ? "start" : "stop", ret);
        return -1;
    }
    return 0;
}

i32 Dup_halStartChn(DUP_HAL_MODULE *hal, u32 ch)
{
    if (!isUsable(hal, hal ? hal->prm : nullptr, "!!!"))
        return -1;
    DUP_HAL_CHN &chn = hal->prm->chn[ch];
    if (i32 ret = hd_videoproc_start(chn.path)) {
        LOG_ERROR("vproc start err! ret %d chn %d vprocpath 0x%x ", ret, ch, chn.path);
        return -1;
    }
    chn.started = 1;
    return 0;
}

i32 Dup_halStopChn(DUP_HAL_MODULE *hal, u32 ch)
{
    if (!isUsable(hal, hal ? hal->prm : nullptr, "!!!"))
        return -1;
    DUP_HAL_CHN &chn = hal->prm->chn[ch];
    if (ch == 0 && !dsp::bindsCapture()) {
        LOG_WARN("chn %d  vprocpath 0x%x cant stop  ", ch, chn.path);
        return 0;
    }
    i32 ret = hd_videoproc_stop(chn.path);
    if (ret == SOC_PROCESSING_NOT_STARTED) {
        LOG_WARN("vproc chn %d is not start yet", ch);
        return 0;
    }
    if (ret != 0) {
        LOG_ERROR("vproc stop err! ret %d vprocpath 0x%x ", ret, chn.path);
        return -1;
    }
    chn.started = 0;
    LOG_INFO("vproc stop ret %d chn %d vprocpath 0x%x ", ret, ch, chn.path);
    return 0;
}

i32 Dup_halResetOutChnAttr(DUP_HAL_MODULE *hal, u32 ch, u32 ddr)
{
    if (!hal) {
        LOG_ERROR("pstDupHalModule is NULL !!!");
        return -1;
    }
    u32 path = hal->prm->chn[ch].path;
    hal->prm->chn[ch].silentSince = 0;
    if (ch != 0) { // whose settings belong to all extended channels
        DUP_CHN_KIND kind = dsp::channelKind(ch);
        SOC_PROCESSING_OUTPUT nothing;
        nothing.source = kind == DUP_KIND_EXTENDED ? hal->prm->chn[0].path : 0;
        i32 ret = hd_videoproc_set(path, outputParameter(kind), &nothing);
        if (ret == 0)
            ret = writeCrop(*hal, ch, {}); // the last owner's would stay
        if (ret != 0) {
            LOG_ERROR("vproc path 0x%x ret %d", ch, ret);
            return -1;
        }
    }
    return dsp::chooseDdr(path, ddr);
}

i32 Dup_halStatusInfo(const DUP_HAL_MODULE *hal, u32 idx)
{
    if (!isUsable(hal, hal ? hal->prm : nullptr, "!!!"))
        return -1;
    LOG_TABLE("------------ module param -----------------------\n");
    LOG_TABLE("-------------- chn attr -------------------------\n");
    LOG_TABLE("| DevChan | chn | width | height | stat\n");
    for (u32 ch = 0; ch < DUP_MAX_CHN; ch++) {
        const DUP_HAL_CHN &chn = hal->prm->chn[ch];
        SOC_PROCESSING_OUTPUT output;
        if (i32 ret = hd_videoproc_get(chn.path, outputParameter(dsp::channelKind(ch)), &output))
            LOG_WARN("hd_videoproc_set ret %d spath 0x%x", ret, chn.path);
        else
            LOG_TABLE("|%9d|%5d|%7d|%8d|%5d\n", idx, dsp::channelLabel(ch), output.width,
                      output.height, chn.started);
    }
    LOG_TABLE("\n");
    return 0;
}
