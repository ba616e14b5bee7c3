/*
 * Scales, crops and places pictures through a processing device of the SoC. A VPE_PROC_PRM carries
 * all state between the calls: the device's ids, the open paths, the prepared settings and the
 * frames that the unit has refused to take back. The usual order is to take a device, prepare
 * sizes and windows with one of the two init functions, send them with vpe_halProcSet(), then push
 * an input picture and pull the result. The init functions only fill the record; nothing reaches
 * the unit before vpe_halProcSet() or vpe_halProcReSet().
 */
#include "vproc/vpe.h"

#include <algorithm>

#include "platform/align.h"
#include "platform/log.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "vpe");

namespace {

constexpr i32 refused = -10;
constexpr i32 faultyBlock = -54;
constexpr u32 pushedPictures = 0xF2; // the pipe of a device that only its user feeds
constexpr u32 noIsp = 0xFFFF;
constexpr i32 shortWait = 100; // milliseconds
constexpr i32 longWait = 1000;

// --- Rectangles ----------------------------------------------------------------------------------

constexpr i32 down(i32 value, i32 multiple)
{
    // Rounds towards zero: with a step of 4, 7 becomes 4 and -3 becomes 0, not -4.
    return value - value % multiple;
}

constexpr VPE_RECT alignCrop(const VPE_RECT &rect, i32 across, i32 width)
{
    // Position and size are rounded separately. With steps of 2 and 8, {13, 7, 101, 51} becomes
    // {12, 6, 96, 50}.
    return {down(rect.x, across), down(rect.y, 2), down(rect.w, width), down(rect.h, 2)};
}

bool isInside(const VPE_RECT &rect, u32 width, u32 height)
{
    // The sums are made in 64 bits, so a large position plus a large size cannot wrap and pass.
    // Touching the edge is allowed: 1000 + 920 fits in 1920.
    return rect.x >= 0 && rect.y >= 0 && rect.w >= 0 && rect.h >= 0 &&
           i64(rect.x) + rect.w <= width && i64(rect.y) + rect.h <= height;
}

/** A window in the unit's steps, as far as it lies in the frame. */
VPE_RECT cutWindow(const VPE_RECT &window, i32 width, i32 height)
{
    // The position is settled first, since the room left for the size depends on it. In a frame
    // 1920 wide, x 1910 with width 100 becomes x 1908; 12 columns are left, which gives a width of
    // 8. A window beyond the edge ends up with size 0, and a negative position moves to 0 without
    // shortening the window.
    const i32 x = down(std::clamp(window.x, 0, width), 4);
    const i32 y = down(std::clamp(window.y, 0, height), 2);
    return {x, y, down(std::clamp(window.w, 0, width - x), 8),
            down(std::clamp(window.h, 0, height - y), 2)};
}

/** Makes room for the input picture and for the largest result. */
void setLargestInput(VPE_PROC_PRM &prm, const u32 widths[], const u32 heights[], u32 widthStep)
{
    const SOC_VIDEO_FRAME *in = prm.inFrame;
    // The line length counts here, not the visible width, as lines may be padded. Without an input
    // picture only the results decide.
    prm.maxWidth = in ? dsp::alignUp(in->lineOffset[0], widthStep) : 0;
    prm.maxHeight = in ? dsp::alignUp(in->planeHeight[0], 2) : 0;
    // Reads configCnt entries of both arrays, so configCnt must be set before. An input of 1920 x
    // 1080 with a result of 2560 x 1440 gives 2560 x 1440.
    for (u32 i = 0; i < prm.configCnt; i++) {
        prm.maxWidth = std::max(prm.maxWidth, dsp::alignUp(widths[i], widthStep));
        prm.maxHeight = std::max(prm.maxHeight, dsp::alignUp(heights[i], 2));
    }
}

i32 describeOutputs(VPE_PROC_PRM &prm, const u32 widths[], const u32 heights[])
{
    for (u32 i = 0; i < prm.outCnt; i++) {
        // Outputs from configCnt on are marked unused, and their sizes are not read; the arrays
        // need only configCnt entries. vpe_halProcSet() later stops the outputs marked here.
        prm.outEnable[i] = i < prm.configCnt;
        if (prm.outEnable[i] && vpe_halOutPrmInit(&prm, widths[i], heights[i], i) != 0) {
            LOG_ERROR("vpe_halOutPrmSet error !");
            return -1;
        }
    }
    return 0;
}

// --- The unit ------------------------------------------------------------------------------------

/** Also accepts a path that is open already. */
i32 openPath(u32 in, u32 out, u32 &path)
{
    i32 result = hd_videoproc_open(in, out, &path);
    if (result != SOC_PROCESSING_IS_OPEN)
        return result;
    LOG_INFO("now hd_videoproc_open already open and then set directly");
    return 0;
}

/** Sets a crop, or ends that of an earlier picture. */
i32 setCrop(u32 path, u32 parameter, bool isOn, const VPE_RECT &rect)
{
    SOC_PROCESSING_CROP crop;
    if (isOn)
        crop = {1, 0, 0, u32(rect.x), u32(rect.y), u32(rect.w), u32(rect.h)};
    i32 result = hd_videoproc_set(path, parameter, &crop);
    if (result != 0)
        LOG_ERROR("hd_videoproc_set fail, ret = %d", result);
    return result;
}

/** Lets all outputs in use, or all others, take a step. */
bool forOutputs(VPE_PROC_PRM &prm, bool inUse, i32 (*step)(VPE_PROC_PRM *, u32), const char *name)
{
    for (u32 i = 0; i < prm.outCnt; i++) {
        // With configCnt 2 of 4 outputs and both enabled, true visits 0 and 1, false visits 2 and
        // 3. The first step that fails ends the round.
        if ((i < prm.configCnt && prm.outEnable[i]) != inUse)
            continue;
        if (i32 ret = step(&prm, i)) {
            LOG_ERROR("%s fail, ret =%d", name, ret);
            return false;
        }
    }
    return true;
}

/** Whether a picture can move through the output. */
bool isReady(const VPE_PROC_PRM *prm, const SOC_VIDEO_FRAME *outFrame, u32 i)
{
    if (!prm)
        LOG_ERROR("pstProcPrm Is NULL !!!");
    else if (!outFrame)
        LOG_ERROR("pstOutFrame Is NULL !!!");
    else if (i >= prm->outCnt)
        LOG_ERROR("out_id Is error !!!");
    else
        return true;
    return false;
}

/** Hands a frame back to an output of the unit. */
auto releaseOn(u32 path)
{
    // The path is captured by value, so the function stays usable after this call has returned.
    return
        [path](const SOC_VIDEO_FRAME &frame) { return hd_videoproc_release_out_buf(path, &frame); };
}

i32 push(VPE_PROC_PRM &prm, SOC_VIDEO_FRAME *outFrame, u32 i, i32 wait)
{
    if (!prm.inFrame) {
        LOG_ERROR("no input picture");
        return refused;
    }
    // Frames whose return was refused earlier are offered again on all outputs, not just on the
    // one in use, so that they do not stay missing from the unit's buffers.
    for (u32 out = 0; out < prm.outCnt; out++)
        prm.refused[out].offerAgain(releaseOn(prm.pathIds[out]));
    i32 result = hd_videoproc_push_in_buf(prm.pathIds[i], prm.inFrame, outFrame, wait);
    if (result != 0)
        LOG_ERROR("push in buf error,proc_in_id:%d, proc_out_id:%d, ret = %d!!\r", prm.inId, i,
                  result);
    return result;
}

void reportBlock(i32 result, const SOC_VIDEO_FRAME &outFrame)
{
    // The block number in the frame is reported for this one result only; other failures leave
    // just the caller's message.
    if (result == faultyBlock)
        LOG_ERROR("VPE[0]-OUT[0] blk=0x%X\r", outFrame.block);
}

} // namespace

i32 vpe_halGetResource(VPE_PROC_PRM *prm, u32 taken)
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // The caller says whether the record holds a device already; a second one would overwrite its
    // ids.
    if (taken)
        return 0;
    if (dsp::takeProcessingDevice({prm->devIdx, prm->ctrlId, prm->inId, prm->outIds}) == 0)
        return 0;
    // The answer tells two failures apart: -1 when the record has a control id by now, -10 when
    // that is still 0.
    return prm->ctrlId ? -1 : refused;
}

i32 vpe_halOutPrmInit(VPE_PROC_PRM *prm, u32 outWidth, u32 outHeight, u32 i)
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // Sizes are rounded down here: 1000 x 601 becomes 992 x 600. vpe_halScalePrmInit() passes
    // sizes that are rounded up already, so this changes nothing for it.
    const u32 width = dsp::alignDown(outWidth, 16);
    const u32 height = dsp::alignDown(outHeight, 2);
    // Cut against the rounded frame, so the window cannot reach past the background.
    // prm->outWindow itself stays as it was.
    const auto [x, y, w, h] = cutWindow(prm->outWindow[i], width, height);
    prm->outPrm[i] = {
        .pixelFormat = SOC_FORMAT_NV12,
        .ratio = SOC_EVERY_PICTURE,
        .depth = 1,
        .window = {u32(x), u32(y), u32(w), u32(h)},
        .background = {width, height},
    };
    return 0;
}

i32 vpe_halPrmInit(VPE_PROC_PRM *prm, const u32 widths[], const u32 heights[])
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // configCnt and the windows are the caller's and must be in the record by now; unlike
    // vpe_halScalePrmInit(), this function does not set them.
    setLargestInput(*prm, widths, heights, 8);
    return describeOutputs(*prm, widths, heights);
}

i32 vpe_halScalePrmInit(VPE_PROC_PRM *prm, const VPE_MUL_CHN_SCALE_PRM *request, const u32 widths[],
                        const u32 heights[])
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // The count indexes the record's arrays and the two local ones below, so it may not exceed the
    // outputs that the device has.
    if (!request || request->count > prm->outCnt) {
        LOG_ERROR("no request for %d outputs", prm->outCnt);
        return refused;
    }
    // Must come before setLargestInput() and describeOutputs(), which both go by configCnt.
    prm->configCnt = request->count;
    setLargestInput(*prm, widths, heights, 16);
    u32 backWidths[VPE_OUT_MAX];
    u32 backHeights[VPE_OUT_MAX];
    for (u32 i = 0; i < request->count; i++) {
        prm->inCropEnable[i] = request->inCropEnable[i];
        prm->inCrop[i] = alignCrop(request->inCrop[i], 2, 8);
        prm->outCropEnable[i] = request->outCropEnable[i];
        prm->outCrop[i] = alignCrop(request->outCrop[i], 4, 4);
        prm->outExtra[i] = request->outExtra[i];

        // The background is whole steps of the unit, the window ends with the frame.
        prm->outWindow[i] = cutWindow(request->outWindow[i], widths[i], heights[i]);
        // A result 1000 wide gets a background of 1008, while a full window still ends at 1000.
        // The window was cut to the real size above, so the picture is not stretched into the last
        // 8 columns.
        backWidths[i] = dsp::alignUp(widths[i], 16);
        backHeights[i] = dsp::alignUp(heights[i], 2);
    }
    return describeOutputs(*prm, backWidths, backHeights);
}

i32 vpe_halProcCtrlSet(VPE_PROC_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // The control path is opened once and its number kept; the settings below are sent on each
    // call, so a changed largest size gets through.
    if (i32 result = prm->isCtrlOpen ? 0 : openPath(0, prm->ctrlId, prm->ctrlPath)) {
        LOG_ERROR("hd_videoproc_open fail=%d, ret = 0x%X", result, result);
        return refused;
    }
    prm->isCtrlOpen = 1;

    // The sizes come from setLargestInput(), so one of the init functions must have run before.
    const SOC_PROCESSING_INPUT largest = {.width = prm->maxWidth,
                                          .height = prm->maxHeight,
                                          .pixelFormat = SOC_FORMAT_NV12,
                                          .ratio = SOC_EVERY_PICTURE};
    const SOC_PROCESSING_CONFIG config = {pushedPictures, noIsp, {}, largest};
    if (hd_videoproc_set(prm->ctrlPath, HD_VIDEOPROC_PARAM_DEV_CONFIG, &config) != 0)
        return refused;
    const SOC_PROCESSING_BUFFERS buffers = {};
    const SOC_PROCESSING_CTRL ctrl = {};
    i32 result = hd_videoproc_set(prm->ctrlPath, SOC_PROCESSING_BUFFERS_PARAM, &buffers);
    // The functions are set only when the buffers were accepted; otherwise result still holds the
    // first error for the log.
    if (result == 0)
        result = hd_videoproc_set(prm->ctrlPath, HD_VIDEOPROC_PARAM_CTRL, &ctrl);
    if (result != 0) {
        LOG_ERROR("try again hd_videoproc_set ctrl fail, ret = %d", result);
        return refused;
    }
    return 0;
}

i32 vpe_halOpenProcPath(VPE_PROC_PRM *prm, u32 i)
{
    if (!prm) {
        LOG_ERROR("pstProcPrm Is NULL !!!");
        return refused;
    }
    // An open path is used again. The mark set below also tells vpe_halProcStart() and
    // vpe_halProcStop() that pathIds[i] is valid.
    if (i32 result =
            prm->isPathOpen[i] ? 0 : openPath(prm->inId, prm->outIds[i], prm->pathIds[i])) {
        LOG_ERROR("hd_videoproc_open, ret = 0x%X", result);
        return refused;
    }
    prm->isPathOpen[i] = 1;
    return 0;
}

i32 vpe_halProcOutSet(VPE_PROC_PRM *prm, u32 i)
{
    if (!prm) {
        LOG_ERROR("vpe_halProcCropSet pstProcPrm Is NULL !!!");
        return refused;
    }
    const SOC_VIDEO_FRAME *in = prm->inFrame;
    const auto &window = prm->outPrm[i].window;
    // An input picture is needed only when a crop of it is on. The crop must lie in the visible
    // plane, not merely within the line length.
    const bool fitsInput = !prm->inCropEnable[i] ||
                           (in && isInside(prm->inCrop[i], in->planeWidth[0], in->planeHeight[0]));
    // The output crop is measured against the window's size, elements 2 and 3, not against the
    // whole background: for a window 640 wide, a crop from 0 with width 644 is refused.
    const bool fitsWindow =
        !prm->outCropEnable[i] || isInside(prm->outCrop[i], window[2], window[3]);
    if (!fitsInput || !fitsWindow) {
        LOG_ERROR("vpe_halProcCropSet crop info error!!!");
        return refused;
    }
    const u32 path = prm->pathIds[i];
    // Both crops were checked before the first one is sent, so a bad one leaves the unit as it
    // was. The rounding here covers records that a caller filled in directly; it only lowers
    // position and size, so a crop that passed the check stays inside.
    if (setCrop(path, SOC_PROCESSING_PATH_CROP_PARAM, prm->inCropEnable[i],
                alignCrop(prm->inCrop[i], 2, 8)) != 0 ||
        setCrop(path, SOC_PROCESSING_OUTPUT_CROP_PARAM, prm->outCropEnable[i],
                alignCrop(prm->outCrop[i], 4, 4)) != 0)
        return refused;
    if (i32 result = hd_videoproc_set(path, SOC_PROCESSING_OUTPUT_PARAM, &prm->outPrm[i])) {
        LOG_ERROR("hd_videoproc_set fail, ret = %d ", result);
        return refused;
    }
    return 0;
}

i32 vpe_halProcStart(VPE_PROC_PRM *prm, u32 i)
{
    if (!prm) {
        LOG_ERROR("vpe_halProcCropSet pstProcPrm Is NULL !!!");
        return refused;
    }
    // A path that was never opened counts as started, without a call to the unit.
    i32 result = prm->isPathOpen[i] ? hd_videoproc_start(prm->pathIds[i]) : 0;
    if (result == 0)
        return 0;
    LOG_ERROR("hd_videoproc_start fail, ret=%d", result);
    return refused;
}

i32 vpe_halProcStop(VPE_PROC_PRM *prm, u32 i)
{
    if (!prm) {
        LOG_ERROR("vpe_halProcCropSet pstProcPrm Is NULL !!!");
        return refused;
    }
    i32 result = prm->isPathOpen[i] ? hd_videoproc_stop(prm->pathIds[i]) : 0;
    // Stopping what does not run is a success. vpe_halProcSet() relies on this for unused outputs,
    // and vpe_halProcReSet() for an output that has not started yet.
    if (result == 0 || result == SOC_PROCESSING_NOT_STARTED)
        return 0;
    LOG_ERROR("hd_videoproc_stop fail, ret=%d", result);
    return refused;
}

i32 vpe_halProcSet(VPE_PROC_PRM *const prms[], u32 n)
{
    for (u32 k = 0; k < n; k++) {
        VPE_PROC_PRM *prm = prms[k];
        // Also refuses a null entry, before it is dereferenced below. The first failure ends the
        // whole call; devices earlier in the list keep their new settings.
        if (i32 ret = vpe_halProcCtrlSet(prm)) {
            LOG_ERROR("vpe_halProcCtrlSet fail, ret = %d", ret);
            return refused;
        }
        // Each step goes over all outputs before the next begins. Opening comes first because the
        // settings are addressed by the path numbers, starting comes after the settings, and the
        // outputs no longer in use are stopped last.
        if (!forOutputs(*prm, true, vpe_halOpenProcPath, "vpe_halOpenProcPath") ||
            !forOutputs(*prm, true, vpe_halProcOutSet, "vpe_halProcOutSet") ||
            !forOutputs(*prm, true, vpe_halProcStart, "vpe_halProcStart") ||
            !forOutputs(*prm, false, vpe_halProcStop, "vpe_halProcStop"))
            return refused;
    }
    return 0;
}

i32 vpe_halProcReSet(VPE_PROC_PRM *prm, u32 i)
{
    // The output is halted while its crops and size change; the other outputs run on. When the
    // settings are refused, it stays stopped. The null check is the one in vpe_halProcStop().
    if (vpe_halProcStop(prm, i) != 0)
        return refused;
    if (i32 ret = vpe_halProcOutSet(prm, i)) {
        LOG_ERROR("vpe_halProcOutSet fail, ret =%d", ret);
        return refused;
    }
    return vpe_halProcStart(prm, i);
}

i32 vpe_halProcClose(VPE_PROC_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("vpe_halProcClose Is NULL !!!");
        return refused;
    }
    // Stops the path of the first output only. The paths stay open and keep their marks, so a
    // later vpe_halProcSet() starts them without opening them again.
    i32 result = hd_videoproc_stop(prm->pathIds[0]);
    if (result == 0 || result == SOC_PROCESSING_NOT_STARTED)
        return 0;
    LOG_ERROR("stop bg proc fail, ret=%d", result);
    return result;
}

i32 vpe_halProcPushPull(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i)
{
    if (!isReady(prm, outFrame, i))
        return refused;
    // A failed push returns the unit's own answer, and nothing is pulled.
    if (i32 result = push(*prm, outFrame, i, shortWait))
        return result;
    // On success the caller holds the frame and has to give it back with vpe_halProcRelease() and
    // the same output number.
    i32 result = hd_videoproc_pull_out_buf(prm->pathIds[i], outFrame, shortWait);
    if (result != 0) {
        LOG_ERROR("push out buf error,proc_in_id:%d, proc_out_id:%d, ret = %d!!\r", prm->inId, i,
                  result);
        reportBlock(result, *outFrame);
    }
    return result;
}

i32 vpe_halProcOnlyPush(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i)
{
    // With a wait of 0 the call does not block for the unit. The result has to be fetched
    // separately, for instance by vpe_halProcPullRelease().
    return isReady(prm, outFrame, i) ? push(*prm, outFrame, i, 0) : refused;
}

i32 vpe_halProcPullRelease(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i)
{
    if (!isReady(prm, outFrame, i))
        return refused;
    // Waits up to 1000 ms, ten times as long as vpe_halProcPushPull(), since the picture may have
    // been pushed without waiting.
    i32 result = hd_videoproc_pull_out_buf(prm->pathIds[i], outFrame, longWait);
    if (result != 0) {
        LOG_ERROR("push out buf[%d] error !!\r", i);
        reportBlock(result, *outFrame);
        return result;
    }
    // The frame goes straight back, so on success outFrame only describes a picture that the
    // caller no longer holds; it must not be released again.
    result = prm->refused[i].giveBack(*outFrame, releaseOn(prm->pathIds[i]));
    if (result != 0)
        LOG_ERROR("release_out[%d] error !!\r", i);
    return result;
}

i32 vpe_halProcRelease(VPE_PROC_PRM *prm, SOC_VIDEO_FRAME *outFrame, u32 i)
{
    if (!isReady(prm, outFrame, i))
        return refused;
    // The output must be the one the frame was pulled from, as its path takes the frame back. It
    // goes through refused[i], whose frames push() offers again before the next input.
    i32 result = prm->refused[i].giveBack(*outFrame, releaseOn(prm->pathIds[i]));
    if (result != 0)
        LOG_ERROR("hd_videoproc_release_out_buf error, ret =%d", result);
    return result;
}
