// The processing devices that warp. Called by image fusion: the frames from its thread, the rest
// also while that rests.
#include "vproc/fusion/vpe_lut.h"

#include <algorithm>

#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "vpe");

namespace {

constexpr u32 alignment = 16; // of the sizes that the device is built for
constexpr i32 pushWaitMs = 1000;
constexpr i32 pullWaitMs = 100;

// Indexed by ISP channel. A handle points into this array, so it owns nothing and needs no
// freeing.
VPE_LUT_OBJ objects[VPE_LUT_CHN_MAX];

/** A refusal is logged. */
bool isGiven(const void *argument, const char *missing)
{
    if (!argument)
        LOG_ERROR("%s", missing);
    return argument;
}

bool isHandle(const VPE_HANDLE *handle, const char *missing = "Vpe Hal Prm Is Null !!!")
{
    return isGiven(handle, missing) && isGiven(handle->obj, "VPE Handle is NULL !!!");
}

/** Stops a path, or finds it stopped: 0, else the unit's answer. */
i32 stopPath(u32 path)
{
    i32 result = hd_videoproc_stop(path);
    return result == SOC_PROCESSING_NOT_STARTED ? 0 : result;
}

i32 createDevice(VPE_LUT_OBJ &obj, u32 ispChan, const VPE_2DLUT_ATTR &attr)
{
    VPE_PROC_PRM &device = obj.device;
    // The 0 says that no device is held yet, so one is taken now and its ids land in obj.device.
    // The control path is opened from those ids, which is why this comes first.
    if (vpe_halGetResource(&device, 0) != 0)
        return -1;
    if (i32 result = dsp::openProcessingPath(0, device.ctrlId, device.ctrlPath)) {
        LOG_ERROR("hd_videoproc_open error, <%d> !", result);
        return -1;
    }
    SOC_PROCESSING_CONFIG config = {};
    config.pipe = SOC_WARP_PIPE;
    config.ispIndex = ispChan;
    // The device is built for whole steps of 16, rounded up so that the picture fits: 1920 x 1080
    // becomes 1920 x 1088. vpe_openProc() gives the exact size to the main path later.
    config.input = {.width = dsp::alignUp(attr.width, alignment),
                    .height = dsp::alignUp(attr.height, alignment),
                    .pixelFormat = SOC_FORMAT_NV12,
                    .ratio = SOC_EVERY_PICTURE};
    SOC_PROCESSING_CTRL noFunction = {};
    if (hd_videoproc_set(device.ctrlPath, HD_VIDEOPROC_PARAM_DEV_CONFIG, &config) != 0 ||
        hd_videoproc_set(device.ctrlPath, HD_VIDEOPROC_PARAM_CTRL, &noFunction) != 0) {
        LOG_ERROR("hd_videoproc_set HD_VIDEOPROC_PARAM_DEV_CONFIG error !");
        return -1;
    }
    return 0;
}

i32 openFramePaths(VPE_LUT_OBJ &obj)
{
    const u32 in = obj.device.inId;
    const u32 mainId = obj.device.outIds[0], extId = obj.device.outIds[SOC_PROCESSING_EXTENDED];
    // Both paths share the device's one input and differ in the output. Their numbers are kept in
    // obj, where the start, stop and frame calls find them.
    if (i32 result = dsp::openProcessingPath(in, mainId, obj.mainPath)) {
        LOG_ERROR("hd_videoproc_open error, <%d> <%x> <%x> <%x %x>!", result, in, mainId,
                  0x24030100, 0x24030001);
        return -1;
    }
    if (i32 result = dsp::openProcessingPath(in, extId, obj.extPath)) {
        LOG_ERROR("hd_videoproc_open error, <%d> <%x> <%x> !", result, in, extId);
        return -1;
    }
    return 0;
}

i32 startPath(u32 path)
{
    i32 result = hd_videoproc_start(path);
    if (result != 0)
        LOG_ERROR("vproc start err! ret %d vprocpath 0x%x", result, path);
    return result;
}

i32 switchLut(u32 ispChan, u32 enable)
{
    SOC_WARP_SWITCH record = {ispChan, enable, 1, 0};
    return vendor_vpe_set_cmd(VPET_ITEM_2DLUT_SWITCH, &record);
}

i32 release(VPE_LUT_OBJ &obj, const SOC_VIDEO_FRAME &frame)
{
    i32 result = hd_videoproc_release_out_buf(obj.mainPath, &frame);
    // Remembers a refusal, so that vpe_getOutFrame() offers the same frame again before it pulls
    // another one. A release that succeeds clears the mark.
    obj.isUnreleased = result != 0;
    if (result != 0)
        LOG_ERROR(" Put Out Chn 0x%x Frame Failed, %d !!!", obj.extPath, result);
    return result;
}

} // namespace

i32 vpe_halInit()
{
    u32 version = 0;
    vendor_vpe_get_cmd(VPET_ITEM_VERSION, &version);
    LOG_INFO("version = 0x%X", version);
    if (vendor_vpe_init() != 0) {
        LOG_ERROR("VPE Init Failed !!!");
        return -1;
    }
    // Forgets all channels, their devices and their open paths, but only once the unit has
    // started. Handles from before then point to objects that count as not created and must go
    // through vpe_halCreate() again.
    std::ranges::fill(objects, VPE_LUT_OBJ());
    return 0;
}

i32 vpe_halCreate(VPE_HANDLE *handle, u32 ispChan, const VPE_2DLUT_ATTR *attr)
{
    if (!isGiven(handle, "Vpe Prm Is NULL !!!") || !isGiven(attr, "Vpe Attr Is NULL !!!"))
        return -1;
    if (ispChan >= VPE_LUT_CHN_MAX) {
        LOG_ERROR("Vpe Hal ispChn %d is Large Than %d !!!", ispChan, VPE_LUT_CHN_MAX);
        return -1;
    }
    VPE_LUT_OBJ &obj = objects[ispChan];
    // A channel is made once. A repeated call succeeds here and changes neither the size, the
    // table nor *handle.
    if (obj.isCreated)
        return 0;
    if (createDevice(obj, ispChan, *attr) != 0) {
        LOG_ERROR("VPE Hal Init Vproc Failed, W %d H %d !!!", attr->width, attr->height);
        return -1;
    }
    obj.width = attr->width;
    obj.height = attr->height;
    // The table is copied, so the caller's attributes need not outlive the call. The unit gets it
    // only in vpe_hal2dlutStart().
    std::ranges::copy(attr->lut, obj.lut);
    obj.isPathOpen = 0;
    // Set last: after a failure above the channel still counts as not created, and the next call
    // runs createDevice() again.
    obj.isCreated = 1;
    *handle = {&obj, ispChan};
    return 0;
}

i32 vpe_openProc(VPE_HANDLE *handle)
{
    if (!isHandle(handle))
        return -1;
    VPE_LUT_OBJ &obj = *handle->obj;
    // The paths must be open before the settings below, which are addressed by obj.mainPath. The
    // extended path gets its settings from vpe_hal2dlutSetOutPrm().
    if (openFramePaths(obj) != 0)
        return -1;
    SOC_PROCESSING_INPUT input = {};
    // Read first and written back with only the direction changed, so the other input settings of
    // the path keep their values.
    if (i32 result = hd_videoproc_get(obj.mainPath, SOC_PROCESSING_INPUT_PARAM, &input)) {
        LOG_ERROR("hd_videoproc_get failed %d", result);
        return -1;
    }
    input.direction = 0;
    if (i32 result = hd_videoproc_set(obj.mainPath, SOC_PROCESSING_INPUT_PARAM, &input)) {
        LOG_ERROR("hd_videoproc_set failed %d", result);
        return -1;
    }
    // The size of the pictures, not the device's largest one: that would stretch them.
    SOC_PROCESSING_OUTPUT output = {.width = obj.width,
                                    .height = obj.height,
                                    .pixelFormat = SOC_FORMAT_NV12,
                                    .ratio = SOC_EVERY_PICTURE,
                                    .depth = 1};
    if (i32 result = hd_videoproc_set(obj.mainPath, SOC_PROCESSING_OUTPUT_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_set ret %d path 0x%x", result, obj.mainPath);
        return -1;
    }
    return 0;
}

i32 vpe_halSet2dlutPrm(const VPE_HANDLE *handle)
{
    // Does not check the handle; vpe_hal2dlutStart() has done so before it calls. The record is
    // needed only for the one command below and is freed on both ways out.
    auto *table = dsp::allocRecord<VPE_2DLUT_PRM>("VPE_lut2d");
    if (!table) {
        LOG_ERROR("SAL_memAlloc error.");
        return -1;
    }
    dsp::Cleanup freeTable([&] { SAL_allocMemFree(table); });
    table->ispChannel = handle->ispChan;
    table->sizeCode = SOC_WARP_65;
    // Cuts the flat table into the rows of the unit's record. A side has 65 entries, so row 2
    // starts at entry 130 and the last row, 64, at entry 4160 of 4225.
    for (u32 row = 0; row < SOC_WARP_SIDE; row++)
        std::copy_n(handle->obj->lut + row * SOC_WARP_SIDE, SOC_WARP_SIDE,
                    table->rows[row].entries);
    if (i32 result = vendor_vpe_set_cmd(VPET_ITEM_2DLUT_PARAM, table)) {
        LOG_ERROR("Vpe 2dlut Prm Set <VPET_ITEM_2DLUT_PARAM> Failed, <%d> !!!", result);
        return -1;
    }
    return 0;
}

i32 vpe_hal2dlutStart(VPE_HANDLE *handle)
{
    if (!isHandle(handle, "VPE Hal Prm Is NULL !!!"))
        return -1;
    VPE_LUT_OBJ &obj = *handle->obj;
    // The table goes to the unit before the warp is switched on, so the switch never takes effect
    // with a table that has been refused. The paths start last.
    if (vpe_halSet2dlutPrm(handle) != 0) {
        LOG_ERROR("VPE Hal Set 2dlut Prm Failed, ISP Chan %d !!!", handle->ispChan);
        return -1;
    }
    if (i32 result = switchLut(handle->ispChan, 1)) {
        LOG_ERROR("Vendor Vpe 0x%x Cmd err! ret %d", VPET_ITEM_2DLUT_SWITCH, result);
        return -1;
    }
    LOG_INFO("VPE Start !!!");
    // The paths are opened and set up once. vpe_hal2dlutStop() leaves them open and the mark set,
    // so a later start only loads the table, switches the warp on and starts them again.
    if (!obj.isPathOpen) {
        if (vpe_openProc(handle) != 0) {
            LOG_ERROR("Vpe Proc Open Failed !!!");
            return -1;
        }
        obj.isPathOpen = 1;
    }
    // The main path goes first, because the extended one takes its pictures from it; when the main
    // path fails, the other is not tried.
    return startPath(obj.mainPath) == 0 && startPath(obj.extPath) == 0 ? 0 : -1;
}

i32 vpe_hal2dlutStop(VPE_HANDLE *handle)
{
    // A channel whose paths were never opened has nothing to stop and answers -1. One that is
    // stopped already passes, since stopPath() takes that for success.
    if (!isHandle(handle, "VPE Hal Prm Is NULL !!!") || !handle->obj->isPathOpen)
        return -1;
    VPE_LUT_OBJ &obj = *handle->obj;
    if (i32 result = stopPath(obj.mainPath)) {
        LOG_WARN("vproc 0x%x stop err! ret %d", obj.mainPath, result);
        return -1;
    }
    if (i32 result = stopPath(obj.extPath)) {
        LOG_ERROR("vproc 0x%x stop err! ret %d", obj.extPath, result);
        return -1;
    }
    // The warp is switched off only after both paths have stopped, so no picture on its way
    // through them changes from warped to plain. An earlier failure leaves it on.
    if (i32 result = switchLut(handle->ispChan, 0)) {
        LOG_ERROR("Vendor Vpe 0x%x Cmd err! ret %d", VPET_ITEM_2DLUT_SWITCH, result);
        return -1;
    }
    return 0;
}

i32 vpe_hal2dlutSetOutPrm(VPE_HANDLE *handle, const VPE_OUT_ATTR *attr)
{
    if (!isHandle(handle) || !isGiven(attr, "VPE Out Attr Is NULL !!!"))
        return -1;
    VPE_LUT_OBJ &obj = *handle->obj;
    // Only the extended path is halted for the change; the main one, and the frames that go
    // through it, are not touched. Its number comes from vpe_openProc(), so vpe_hal2dlutStart()
    // must have succeeded once before this call.
    if (i32 result = stopPath(obj.extPath)) {
        LOG_ERROR("vproc start err! ret %d vprocpath 0x%x", result, obj.extPath);
        return -1;
    }
    // Only logged: the rotation is not part of the settings below, and the call goes on with the
    // new size.
    if (attr->rotation > 3)
        LOG_ERROR("dspcom rotation no had val %d", attr->rotation);
    // The main path is named as the source. The size is rounded up to steps of 16, so 720 x 576
    // stays as it is and 1080 lines become 1088.
    SOC_PROCESSING_OUTPUT output = {.source = obj.mainPath,
                                    .width = dsp::alignUp(attr->width, alignment),
                                    .height = dsp::alignUp(attr->height, alignment),
                                    .pixelFormat = SOC_FORMAT_NV12,
                                    .ratio = SOC_EVERY_PICTURE,
                                    .depth = 1};
    if (i32 result = hd_videoproc_set(obj.extPath, SOC_PROCESSING_EXTENDED_PARAM, &output)) {
        LOG_ERROR("hd_videoproc_set ret %d path 0x%x", result, obj.extPath);
        return -1;
    }
    if (startPath(obj.extPath) != 0)
        return -1;
    // Kept as the caller gave it, not rounded, and only after the path runs with it.
    obj.outAttr = *attr;
    return 0;
}

i32 vpe_sendFrameToVpe(VPE_HANDLE *handle, const SAL_FRAME_BUF *frame)
{
    if (!isHandle(handle) || !isGiven(frame, "Frame Info Is NULL !!!"))
        return -1;
    u32 path = handle->obj->mainPath;
    // Waits up to 1000 ms for the unit to accept the picture. The result is not handed out here;
    // it comes from vpe_getOutFrame() on the same path.
    if (i32 result = hd_videoproc_push_in_buf(path, frame->pVideoFrame, nullptr, pushWaitMs)) {
        LOG_ERROR("Venc Proc Push In Buff Failed , path_id <%x> <%d>!!!", path, result);
        return -1;
    }
    return 0;
}

i32 vpe_getOutFrame(VPE_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    if (!isHandle(handle) || !isGiven(frame, "Frame Info Is NULL !!!"))
        return -1;
    VPE_LUT_OBJ &obj = *handle->obj;
    // obj.pulled is the only description of the frame that is out. A frame the unit has refused
    // must go back before the next pull overwrites it, or it could not be returned any more; while
    // the unit keeps refusing, no new frame is pulled.
    if (obj.isUnreleased && release(obj, obj.pulled) != 0)
        return -1;
    obj.pulled = {};
    if (i32 result = hd_videoproc_pull_out_buf(obj.mainPath, &obj.pulled, pullWaitMs)) {
        // No picture within 100 ms is an ordinary outcome and stays out of the log, but the caller
        // gets -1 as for a failure and has nothing to put back.
        if (result != SOC_PROCESSING_NO_PICTURE)
            LOG_ERROR("get Out Chn 0x%x Frame Failed, %d !!!", obj.extPath, result);
        return -1;
    }
    // The caller's buffer points into the channel's object, so the picture's description holds
    // only until the next call of this function.
    frame->pVideoFrame = &obj.pulled;
    // Counts pulled frames only, from 0; a call that times out leaves no gap in the numbers.
    frame->frameNum = obj.frameCount++;
    HAL_frameBuffToSalBuff(frame, frame);
    // Set after the conversion, so the size of the first plane is what the caller finds in the
    // end.
    frame->width = obj.pulled.planeWidth[0];
    frame->height = obj.pulled.planeHeight[0];
    return 0;
}

i32 vpe_putOutFrame(VPE_HANDLE *handle, const SAL_FRAME_BUF *frame)
{
    if (!isHandle(handle) || !isGiven(frame, "Frame Info Is NULL !!!"))
        return -1;
    // Expects the frame of the last vpe_getOutFrame(). When the unit refuses it, the retry there
    // uses obj.pulled, not the frame given here.
    return release(*handle->obj, *frame->pVideoFrame) == 0 ? 0 : -1;
}
