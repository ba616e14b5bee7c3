#include "vproc/vpe_merge.h"

#include <array>
#include <span>

#include "platform/align.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "vpe");

namespace {

constexpr i32 refused = -10;

/** From the lowest to the highest. */
std::array<VPE_PROC_PRM *, 3> layersOf(VPE_MERGE_PRM &merge)
{
    return {&merge.background, &merge.show[0], &merge.show[1]};
}

/** The frame for callers without one. Another size is another set-up of all layers. */
i32 takeFrame(VPE_MERGE_PRM &merge, u32 width, u32 height)
{
    SAL_FRAME_BUF &frame = merge.outFrame;
    if (frame.pVideoFrame && frame.width == width && frame.height == height)
        return 0;
    merge.isInited = 0;
    if (frame.pVideoFrame && HAL_putVideotFrameBuff(&frame) != 0)
        return -1;
    frame = {};
    frame.width = width;
    frame.height = height;
    dsp::copyText(frame.name, "vpe_merge");
    return HAL_getVideotFrameBuff(&frame);
}

/** Describes a layer whose window lies in a picture of the display's size. */
i32 setUpLayer(VPE_PROC_PRM &layer, u32 isTaken, const SAL_CROP &window, u32 dispWidth,
               u32 dispHeight, const char *name)
{
    layer.outCnt = layer.configCnt = 1;
    if (i32 ret = vpe_halGetResource(&layer, isTaken)) {
        LOG_ERROR("%svpe_halGetResource fail, ret=%d", name, ret);
        return refused;
    }
    layer.outWindow[0] = {i32(window.left), i32(window.top), i32(window.width), i32(window.height)};
    if (i32 ret = vpe_halPrmInit(&layer, &dispWidth, &dispHeight)) {
        LOG_ERROR("%svpe_halPrmInit fail, ret=%d", name, ret);
        return refused;
    }
    return 0;
}

/** Whether there are a merge and a frame to work with. */
bool isGiven(const VPE_MERGE_PRM *merge, const SAL_FRAME_BUF *outFrame)
{
    if (!merge)
        LOG_ERROR("pstVideoMergePrm Is NULL !!!");
    else if (!outFrame)
        LOG_ERROR("pstOutFrameBuf Is NULL !!!");
    return merge && outFrame;
}

/** Releases the frame on all shown layers of the lowest n, also when one of them fails. */
i32 releaseLayers(VPE_MERGE_PRM &merge, SOC_VIDEO_FRAME *frame, u32 n)
{
    i32 result = 0;
    bool isAny = false;
    const auto layers = layersOf(merge);
    for (VPE_PROC_PRM *layer : std::span(layers).first(n)) {
        if (!layer->devEnable)
            continue;
        isAny = true;
        if (i32 ret = vpe_halProcRelease(layer, frame, 0)) {
            LOG_ERROR("%s vpe_halProcRelease fail, ret = %d",
                      layer == &merge.background ? "bg" : "show", ret);
            result = result ? result : ret;
        }
    }
    return isAny ? result : refused;
}

i32 drawLayers(VPE_MERGE_PRM &merge, SOC_VIDEO_FRAME *frame)
{
    u32 drawn = 0;
    for (VPE_PROC_PRM *layer : layersOf(merge)) {
        if (i32 ret = layer->devEnable ? vpe_halProcPushPull(layer, frame, 0) : 0) {
            LOG_ERROR("%s vpe_halProcPushPull fail, ret = %d !!",
                      layer == &merge.background ? "bg" : "show", ret);
            releaseLayers(merge, frame, drawn);
            return ret;
        }
        drawn++;
    }
    return 0;
}

} // namespace

i32 vpe_halMergeProcInit(VPE_MERGE_PRM *merge, const SAL_CROP showRects[2], u32 dispWidth,
                         u32 dispHeight)
{
    if (!merge) {
        LOG_ERROR("vpe_halMergeProcInit pstVideoMergePrm Is NULL !!!");
        return refused;
    }
    if (!showRects) {
        LOG_ERROR("vpe_halMergeProcInit showRect Is NULL !!!");
        return refused;
    }
    if (dispWidth == 0 || dispHeight == 0) {
        LOG_ERROR("vpe_halMergeProcInit dispWidth or dispHeight is 0 !!!");
        return refused;
    }
    if (takeFrame(*merge, dsp::alignDown(dispWidth, 16), dsp::alignDown(dispHeight, 2)) != 0) {
        LOG_ERROR("no frame of %d x %d", dispWidth, dispHeight);
        return refused;
    }
    merge->background.devEnable = 1;
    const u32 isTaken = merge->isInited;
    if (setUpLayer(merge->background, isTaken, {0, 0, dispWidth, dispHeight}, dispWidth, dispHeight,
                   "bg ") != 0 ||
        setUpLayer(merge->show[0], isTaken, showRects[0], dispWidth, dispHeight, "") != 0 ||
        setUpLayer(merge->show[1], isTaken, showRects[1], dispWidth, dispHeight, "") != 0)
        return refused;

    if (merge->isInited) {
        VPE_PROC_PRM *const shown[] = {&merge->show[0], &merge->show[1]};
        if (i32 ret = vpe_halMergeProcReset(shown, 2)) {
            LOG_ERROR("path vpe_halMergeProcReset fail, ret=%d", ret);
            return refused;
        }
        return 0;
    }
    if (i32 ret = vpe_halMergeProcStart(merge)) {
        LOG_ERROR("ctrl & path vpe_halMergeProcStart fail, ret = %d", ret);
        return refused;
    }
    merge->isInited = 1;
    return 0;
}

i32 vpe_halMergeProcStart(VPE_MERGE_PRM *merge)
{
    const auto layers = layersOf(*merge);
    const u32 first = merge->background.devEnable ? 0 : 1;
    if (i32 ret = vpe_halProcSet(&layers[first], layers.size() - first)) {
        LOG_ERROR("vpe_halProcCtrlSet fail, ret = %d", ret);
        return refused;
    }
    return 0;
}

i32 vpe_halMergeProcReset(VPE_PROC_PRM *const layers[], u32 n)
{
    if (!layers) {
        LOG_ERROR("vpe_halMergeProcStop Is NULL !!!");
        return refused;
    }
    for (VPE_PROC_PRM *layer : std::span(layers, n)) {
        if (i32 ret = layer->devEnable ? vpe_halProcReSet(layer, 0) : 0) {
            LOG_ERROR("vpe_halProcReSet fail, ret=%d", ret);
            return refused;
        }
    }
    return 0;
}

i32 vpe_halMergeProcDeInit(VPE_MERGE_PRM *merge)
{
    if (!merge) {
        LOG_ERROR("pstVideoMergePrm Is NULL !!!");
        return refused;
    }
    return merge->outFrame.pVideoFrame ? HAL_putVideotFrameBuff(&merge->outFrame) : 0;
}

i32 vpe_getMergeOutFrame(VPE_MERGE_PRM *merge, SAL_FRAME_BUF *outFrame)
{
    if (!isGiven(merge, outFrame))
        return refused;
    if (!merge->isInited || !merge->source[0] || !merge->source[1]) {
        LOG_ERROR("nothing to merge, isInited %d", merge->isInited);
        return refused;
    }
    SAL_FRAME_BUF merged = outFrame->pVideoFrame ? *outFrame : merge->outFrame;
    for (u32 i : {0, 1})
        merge->show[i].inFrame = merge->source[i]->pVideoFrame;
    i32 result = drawLayers(*merge, merged.pVideoFrame);
    for (VPE_PROC_PRM &layer : merge->show) // the next set-up would read a record that is gone
        layer.inFrame = nullptr;
    if (result != 0)
        return result;
    *outFrame = merged;
    return HAL_frameBuffToSalBuff(&merged, outFrame);
}

i32 vpe_putMergeOutFrame(VPE_MERGE_PRM *merge, SAL_FRAME_BUF *outFrame)
{
    return isGiven(merge, outFrame) ? releaseLayers(*merge, outFrame->pVideoFrame, 3) : refused;
}
