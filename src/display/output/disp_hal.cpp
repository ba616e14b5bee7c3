// Opens the SoC's display outputs and sets how they show pictures.
#include "display/output/disp_hal.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "display/disp_dev.h"
#include "display/disp_picture.h"
#include "display/own_frame.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/resource.h"

// Keeps one record per display device in g_stDispHalDev and turns calls on it into settings of the
// SoC's output driver. Creation stops a running path, takes the output's ids once, opens the
// control and video paths, then sets up the input, the framebuffer layer and the masks. Placing,
// turning and mirroring read the path's input back from the driver, change their own fields and
// write it again, so that none undoes the others. A stopped path gets its turn when it starts. No
// function here takes a lock, so callers must keep changes to one device apart.
LOG_SOURCE("DSP_DISP", "disp_hal");

// Starts zeroed, and the zeros carry meaning: voutdev 0 is a device without an output, fbPhyAddr 0
// one without framebuffer memory, opened 0 one whose paths the getters refuse to give.
DISP_HAL_DEV_PRM g_stDispHalDev[DSP_MAX_DISP];

namespace {

constexpr i32 pushFailed = -10;

// Atomic, so that logging can be switched while another thread draws boxes.
std::atomic<u32> logFlag;

struct OutputType {
    u32 eVoDev;
    SOC_OUTPUT_MODE mode;
};

constexpr OutputType outputTypes[] = {
    {DISP_OUT_LCD, {SOC_OUTPUT_LCD, 0, 0}},
    {DISP_OUT_HDMI, {SOC_OUTPUT_HDMI, 0, 34}},
    {DISP_OUT_CVBS, {SOC_OUTPUT_CVBS, 0, 1}},
};

// Indexed by quarter turns clockwise or not as the SoC defines them; the order must stay, since
// callers pass the bare index.
constexpr u32 turns[] = {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270};
// The index is the mirror value of the device record: 0 none, 1 X, 2 Y, 3 both.
constexpr u32 mirrors[] = {0, SOC_MIRROR_X, SOC_MIRROR_Y, SOC_MIRROR_XY};

// An index past the table, such as 4, gives 0, which means neither turned nor mirrored, so an
// unexpected board rotation leaves the picture upright.
u32 codeOf(const u32 (&codes)[4], u32 index)
{
    return index < std::size(codes) ? codes[index] : 0;
}

// Looks the output type up in the table. Only CVBS depends on the size as well: a height of 480
// selects mode 0, any other height keeps the table's 1.
SOC_OUTPUT_MODE modeOf(const DISP_HAL_DEV_PRM &prm)
{
    constexpr u32 ntscHeight = 480;
    auto type = std::ranges::find(outputTypes, prm.eVoDev, &OutputType::eVoDev);
    if (type == std::end(outputTypes)) {
        LOG_ERROR("video out type error eVoDev %d !!", prm.eVoDev);
        return {}; // leaves the panel as it is
    }
    SOC_OUTPUT_MODE mode = type->mode;
    if (prm.eVoDev == DISP_OUT_CVBS && prm.height == ntscHeight)
        mode.mode = 0;
    return mode;
}

// --- Creation ------------------------------------------------------------------------------------

/** The ids of an output that no other device has. */
i32 takeOutput(u32 voDev, DISP_HAL_DEV_PRM &dev)
{
    // The path is asked for with the val1 that the device request returned, so the two requests
    // cannot change places.
    RESOURCE_PRM device = {}, path = {};
    i32 result = resourceGet(RESOURCE_DISPLAY_DEVICE, &device);
    if (result == 0) {
        path.dev = device.val1;
        result = resourceGet(RESOURCE_DISPLAY_PATH, &path);
    }
    if (result != 0) {
        LOG_ERROR("resourceGet error");
        return -1;
    }
    // The record is filled only once both requests have succeeded. After a failure voutdev is
    // still 0, and the next creation asks again.
    dev.voutdev = device.dev;
    dev.voutin = path.val1;
    dev.voutout = path.val2;
    dev.vendorDev = device.val1;
    LOG_INFO("devNo %d voDev 0x%x voutin 0x%x voutout 0x%x ", voDev, device.val1, dev.voutin,
             dev.voutout);
    return 0;
}

i32 openPaths(DISP_HAL_DEV_PRM &dev, const DISP_HAL_DEV_PRM &prm)
{
    // The control path takes no input, hence the 0. It comes first because the output mode is set
    // through it before the video path is opened.
    if (i32 result = hd_videoout_open(0, dev.voutdev, &dev.voutctrl)) {
        LOG_ERROR("open voutdev 0x%x err %d", dev.voutdev, result);
        return -1;
    }
    LOG_INFO("voutctrl 0x%x eVoDev:%d", dev.voutctrl, prm.eVoDev);
    SOC_OUTPUT_MODE mode = modeOf(prm);
    if (i32 result = hd_videoout_set(dev.voutctrl, SOC_OUTPUT_MODE_PARAM, &mode)) {
        LOG_ERROR("param mode 0x%x err %d", dev.voutctrl, result);
        return result;
    }
    if (i32 result = hd_videoout_open(dev.voutin, dev.voutout, &dev.voutpath)) {
        LOG_ERROR("vout path open failed %d voutin 0x%x voutout 0x%x voutpath 0x%x", result,
                  dev.voutin, dev.voutout, dev.voutpath);
        return result;
    }
    // Set only when both paths are open; from here on Disp_halGetVoutPath and Disp_halGetVoutIn
    // give out the ids.
    dev.opened = 1;
    return 0;
}

i32 setInput(DISP_HAL_DEV_PRM &dev, const DISP_HAL_DEV_PRM &prm)
{
    u32 count = 0;
    if (i32 result = hd_videoout_get(dev.voutdev, SOC_OUTPUT_COUNT_PARAM, &count)) {
        LOG_ERROR("devout param devcount failed! %d 0x%x", result, dev.voutdev);
        return -1;
    }
    LOG_INFO("##devcount %d", count);
    SOC_OUTPUT_SIZE largest = {};
    if (i32 result = hd_videoout_get(dev.voutdev, SOC_OUTPUT_LARGEST_PARAM, &largest)) {
        LOG_ERROR("devout param syscaps failed! %d 0x%x", result, dev.voutdev);
        return -1;
    }
    // The record takes the output's largest size, not the one asked for, which is only logged
    // here. The framebuffer is sized from these fields later, so this step has to come before
    // Disp_halSetFb.
    dev.width = largest.width;
    dev.height = largest.height;
    LOG_INFO("app set rect %dx%d vo %dx%d", prm.width, prm.height, dev.width, dev.height);

    // An index into mirrors: outputs other than HDMI start mirrored in X.
    dev.mirror = prm.eVoDev == DISP_OUT_HDMI ? 0 : 1;
    // The direction holds a mirror but no turn, so any earlier turn is wiped; Disp_halEnableChn
    // adds the board's turn at the next start.
    SOC_OUTPUT_INPUT input = {dev.width, dev.height, SOC_FORMAT_NV12, mirrors[dev.mirror]};
    if (i32 result = hd_videoout_set(dev.voutpath, SOC_OUTPUT_INPUT_PARAM, &input)) {
        LOG_ERROR("videoout set param  failed! %d", result);
        return -1;
    }
    if (i32 result = hd_videoout_get(dev.voutpath, SOC_OUTPUT_INPUT_PARAM, &input)) {
        LOG_ERROR("videoout get param  failed! %d", result);
        return -1;
    }
    return 0;
}

/**
 * The layer into which the host draws its user interface. Its memory stays for good, since the host
 * may have it mapped.
 */
i32 Disp_halSetFb(DISP_HAL_DEV_PRM &dev)
{
    constexpr u32 argbBytes = 4, spare = 512;
    SOC_FRAMEBUFFER_FORMAT format = {0, SOC_FORMAT_ARGB};
    if (i32 result = hd_videoout_set(dev.voutctrl, SOC_FRAMEBUFFER_FORMAT_PARAM, &format)) {
        LOG_ERROR("fb fmt param set failed ctrl 0x%x ret %d", dev.voutctrl, result);
        return -1;
    }
    SOC_FRAMEBUFFER_BLENDING blending = {0, 255, 255, {}};
    if (i32 result = hd_videoout_set(dev.voutctrl, SOC_FRAMEBUFFER_BLENDING_PARAM, &blending)) {
        LOG_ERROR("fb attr param set failed ctrl 0x%x ret %d", dev.voutctrl, result);
        return -1;
    }
    // Allocated at the first creation only; later ones find the address and keep the memory.
    if (!dev.fbPhyAddr) {
        // Both sides are rounded up to 16. For 1920x1080 that is 1920x1088, or 2088960 pixels, and
        // with 4 bytes each and the spare 512 it makes 8356352 bytes.
        const u32 pixels = dsp::alignUp(dev.width, 16) * dsp::alignUp(dev.height, 16);
        SOC_FRAMEBUFFER_MEMORY memory = {0, 0, pixels * argbBytes + spare};
        void *address = nullptr;
        if (HAL_memAlloc("DispFbInit", &memory.phyAddr, &address, memory.size, dsp::largeDdr()) !=
            0) {
            LOG_ERROR("disp HAL_memAlloc is error!!!");
            return -1;
        }
        if (i32 result = vendor_videoout_set(dev.vendorDev, SOC_FRAMEBUFFER_MEMORY_ITEM, &memory)) {
            LOG_ERROR("vendor_videoout_set dail ret %d", result);
            // The address is not in the record yet, so freeing here leaves fbPhyAddr at 0 and a
            // later creation allocates afresh.
            HAL_memFree(memory.phyAddr, address);
            return -1;
        }
        dev.fbPhyAddr = memory.phyAddr;
        dev.fbVirAddr = static_cast<u8 *>(address);
    }
    // Enabled last, when format, blending and memory are in place.
    SOC_FRAMEBUFFER_ENABLE enable = {0, 1};
    if (i32 result = hd_videoout_set(dev.voutctrl, SOC_FRAMEBUFFER_ENABLE_PARAM, &enable)) {
        LOG_ERROR("fb enable set failed ctrl 0x%x ret %d", dev.voutctrl, result);
        return -1;
    }
    if (i32 result = hd_videoout_get(dev.voutctrl, SOC_FRAMEBUFFER_ENABLE_PARAM, &enable)) {
        LOG_ERROR("fb enable  get failed ctrl 0x%x ret %d", dev.voutctrl, result);
        return -1;
    }
    LOG_INFO("vo set fb %d ok!", dev.vendorDev);
    return 0;
}

i32 openMasks(DISP_HAL_DEV_PRM &dev)
{
    // Slot i of voMaskPath belongs to mask SOC_FIRST_MASK + i; the box drawing uses the same index
    // to find its path.
    for (u32 i = 0; i < SOC_MASK_COUNT; i++) {
        if (i32 result = hd_videoout_open(dev.voutin, SOC_FIRST_MASK + i, &dev.voMaskPath[i])) {
            LOG_ERROR("hd_videoout_open HD_MASK %d  failed %d !!!", i, result);
            return -1;
        }
        LOG_WARN("-------------voMaskPath:0x%x--------------- ", dev.voMaskPath[i]);
    }
    return 0;
}

bool isOpen(u32 voDev)
{
    // The range is tested first, so the record is not touched for a number that is too large.
    if (voDev < DSP_MAX_DISP && g_stDispHalDev[voDev].opened)
        return true;
    LOG_ERROR("status error !voDev:%d", voDev);
    return false;
}

// --- The input of a video path -------------------------------------------------------------------

bool readInput(const DISP_HAL_DEV_PRM &dev, SOC_OUTPUT_INPUT &input)
{
    i32 result = hd_videoout_get(dev.voutpath, SOC_OUTPUT_INPUT_PARAM, &input);
    if (result != 0)
        LOG_ERROR("videoout get param  failed! %x", result);
    return result == 0;
}

bool writeInput(const DISP_HAL_DEV_PRM &dev, const SOC_OUTPUT_INPUT &input)
{
    i32 result = hd_videoout_set(dev.voutpath, SOC_OUTPUT_INPUT_PARAM, &input);
    if (result != 0)
        LOG_ERROR("videoout set param  failed! %x", result);
    return result == 0;
}

} // namespace

// The order of the steps matters: each uses ids, paths or sizes that an earlier one put into the
// record. A failure ends creation at once and leaves what was done before in place. prm must not
// be null.
i32 Disp_halCreateDev(u32 voDev, const DISP_HAL_DEV_PRM *prm)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("vo dev num too large ! %d", voDev);
        return -1;
    }
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    // If the path cannot be stopped, creation ends here. Were it left running, Disp_halEnableChn
    // would skip the start, and the turn that setInput wipes would not come back.
    if (Disp_halDeleteDev(voDev) != 0) // the next start turns the picture again
        return -1;
    // A voutdev other than 0 means that the device already has its ids, so creating it again uses
    // up no further output.
    if (!dev.voutdev && takeOutput(voDev, dev) != 0)
        return -1;
    // Passes on the driver's own code in some cases, so callers should test for non-zero rather
    // than for -1.
    if (i32 result = openPaths(dev, *prm))
        return result;
    if (setInput(dev, *prm) != 0)
        return -1;
    // HDMI gets no framebuffer layer, so its fbPhyAddr stays 0.
    if (prm->eVoDev != DISP_OUT_HDMI && Disp_halSetFb(dev) != 0) {
        LOG_ERROR("Disp_halSetFb  failed! %d", -1);
        return -1;
    }
    return openMasks(dev);
}

i32 Disp_halDeleteDev(u32 voDev)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("%d is too big!!!", voDev);
        return -1;
    }
    // Only the path's running state changes; ids, open paths and framebuffer memory stay in the
    // record for the next creation.
    return g_stDispHalDev[voDev].started ? Disp_halDisableChn(voDev) : 0;
}

// Hands out a copy of the whole record as it is at this moment. Later changes do not reach it,
// while its fbVirAddr still points to the shared framebuffer.
i32 Disp_halGetVoDevPrm(u32 voDev, DISP_HAL_DEV_PRM *prm)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("%d is too big!!!", voDev);
        return -1;
    }
    if (!prm) {
        LOG_ERROR("pHalPrm is NULL !!!");
        return -1;
    }
    *prm = g_stDispHalDev[voDev];
    return 0;
}

u32 Disp_halGetVoutPath(u32 voDev)
{
    // The -1 becomes the largest u32, so a test for a value below 0 would not catch it.
    return isOpen(voDev) ? g_stDispHalDev[voDev].voutpath : -1;
}

u32 Disp_halGetVoutIn(u32 voDev)
{
    return isOpen(voDev) ? g_stDispHalDev[voDev].voutin : -1;
}

// Succeeds for a device without a framebuffer too and then gives 0, so the caller has to look at
// the address as well as the result.
i32 Disp_halGetFbPhyAddr(u32 voDev, u32 *phyAddr)
{
    if (!phyAddr) {
        LOG_ERROR("pPhyAddr is NULL !!!");
        return -1;
    }
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("%d is too big!!!", voDev);
        return -1;
    }
    *phyAddr = g_stDispHalDev[voDev].fbPhyAddr;
    return 0;
}

// Only switches the layer on again, through the control path that the caller passes; format,
// blending and memory are left alone.
i32 Disp_halResetFb(u32 voDev, u32 ctrlPath)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR("%d is too big!!!", voDev);
        return -1;
    }
    SOC_FRAMEBUFFER_ENABLE enable = {0, 1};
    if (i32 result = hd_videoout_set(ctrlPath, SOC_FRAMEBUFFER_ENABLE_PARAM, &enable)) {
        LOG_ERROR("fb enable set failed ctrl 0x%x ret %d", ctrlPath, result);
        return -1;
    }
    LOG_INFO("vo reset fb ok!");
    return 0;
}

i32 Disp_halSetLogFlag(u32 value)
{
    logFlag = value;
    return 0;
}

u32 Disp_halGetLogFlag()
{
    return logFlag;
}

i32 Disp_halSetVoutRegion(u32 voDev, u32 chnCnt, u32 uiChan, const SAL_CROP *region)
{
    const DISP_DEV *display = Disp_drvGetDev(voDev);
    if (!display) {
        LOG_ERROR("Disp Dev is big !!!");
        return -1;
    }
    // chnCnt is a count and may equal DISP_CHN_NUM_MAX, while uiChan is an index and must stay
    // below it. Without a region uiChan is not used, so it is not checked.
    if (chnCnt > DISP_CHN_NUM_MAX || (region && uiChan >= DISP_CHN_NUM_MAX)) {
        LOG_ERROR("ChnCnt %d is Larger Than %d !!!", std::max(chnCnt, uiChan), DISP_CHN_NUM_MAX);
        return -1;
    }
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    SAL_FRAME_BUF &black = dev.stMergeFrame;
    if (!region)
        return black.pVideoFrame ? Disp_halClearFrameBuf(&black) : 0;

    const auto [x, y, w, h] = *region;
    LOG_INFO("chn %d x %d y %d w %d h %d ", uiChan, x, y, w, h);
    // Odd quarter turns lay the picture on its side. A 1280x800 device then gets a black picture
    // of 800x1280, and a region at 0,100 of 400x300 is stored as 100,0 of 300x400.
    const bool isTurned = dev.rotate % 2 == 1;
    if (dsp::resizeFrame(black, isTurned ? display->height : display->width,
                         isTurned ? display->width : display->height, "DispBlack") != 0) {
        LOG_ERROR("Disp Get Video Frame Buf Failed !!!");
        return -1;
    }
    // Written after the picture has its size, so a failed allocation leaves the regions noted
    // before untouched.
    dev.chnCnt = chnCnt;
    dev.stRegion[uiChan] = isTurned ? SAL_CROP{y, x, h, w} : *region;
    return Disp_halClearFrameBuf(&black);
}

i32 Disp_halSetPath(u32 voDev, const SAL_CROP *window)
{
    if (!window) {
        LOG_ERROR("input error!");
        return -1;
    }
    const auto [x, y, w, h] = *window;
    LOG_INFO("voDev %d uiChn 0,x %d,y %d,w %d,h %d !!", voDev, x, y, w, h);
    const DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    SOC_OUTPUT_INPUT input = {};
    if (!readInput(dev, input))
        return -1;
    // A path that stands takes the board's rotation when it starts.
    const u32 turn =
        dev.started ? input.direction & ~SOC_MIRROR_XY : codeOf(turns, Cpld_getVoRotate(voDev));
    // The window is given as seen on the panel, the input as pushed, before the turn. With a
    // quarter turn either way, a window of 1280x800 needs an input of 800x1280.
    const bool isTurned = turn == SOC_TURN_90 || turn == SOC_TURN_270;
    input.width = isTurned ? h : w;
    input.height = isTurned ? w : h;
    if (!writeInput(dev, input))
        return -1;
    SOC_OUTPUT_WINDOW place = {1, x, y, w, h, 0};
    if (i32 result = hd_videoout_set(dev.voutpath, SOC_OUTPUT_WINDOW_PARAM, &place)) {
        LOG_ERROR("ret %d 0x%x", result, dev.voutpath);
        return -1;
    }
    LOG_INFO("voDev %d chn 0 started !", voDev);
    return 0;
}

// Harmless on a path that runs already: neither its direction nor the driver's start is touched.
i32 Disp_halEnableChn(u32 voDev)
{
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    if (!dev.started) {
        SOC_OUTPUT_INPUT input = {};
        if (!readInput(dev, input))
            return -1;
        // Keeps the mirror bits and replaces the turn, so a turn made by Disp_halRotateChn lasts
        // only until the path is stopped and started again.
        input.direction =
            (input.direction & SOC_MIRROR_XY) | codeOf(turns, Cpld_getVoRotate(voDev));
        LOG_INFO("rotate: %d, dir 0x%x", BoardTypeParse_DispRotation(), input.direction);
        if (!writeInput(dev, input))
            return -1;
        if (i32 result = hd_videoout_start(dev.voutpath)) {
            LOG_ERROR("vout start err! ret %d voutpath 0x%x ", result, dev.voutpath);
            return -1;
        }
    }
    dev.started = 1;
    LOG_INFO("start path!!!");
    return 0;
}

i32 Disp_halDisableChn(u32 voDev)
{
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    if (dev.started) {
        // When the stop fails, started stays 1, so a later call tries again and Disp_halCreateDev
        // refuses to go on.
        if (i32 result = hd_videoout_stop(dev.voutpath)) {
            LOG_ERROR("vout stop err! ret %d voutpath 0x%x ", result, dev.voutpath);
            return -1;
        }
    }
    dev.started = 0;
    LOG_INFO("stop path!!!");
    return 0;
}

// Changes the direction only. The input's width and height stay as they are; Disp_halSetPath
// derives them from the new turn when it is called on a running path.
i32 Disp_halRotateChn(u32 voDev, u32 rotation)
{
    if (rotation >= std::size(turns)) {
        LOG_ERROR("rotate error");
        return -1;
    }
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    SOC_OUTPUT_INPUT input = {};
    if (!readInput(dev, input))
        return -1;
    const u32 turn = turns[rotation];
    if (turn == input.direction) {
        LOG_INFO("rotation save not need rotation dstRotation 0x%x voDev %d", turn, voDev);
        return 0;
    }
    LOG_INFO("app set vo rotation 0x%x dir 0x%x", turn, input.direction);
    // Only the turn is exchanged: X mirror with 90 degrees and a rotation of 2 becomes X mirror
    // with 180 degrees.
    input.direction = (input.direction & SOC_MIRROR_XY) | turn;
    LOG_INFO("dir 0x%x", input.direction);
    if (!writeInput(dev, input))
        return -1;
    dev.rotate = rotation;
    return 0;
}

i32 Disp_halMirrorChn(u32 voDev, u32 mirror)
{
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    SOC_OUTPUT_INPUT input = {};
    if (!readInput(dev, input))
        return -1;
    const u32 code = codeOf(mirrors, mirror);
    if (code == input.direction) {
        LOG_INFO("mirror save not need mirror 0x%x uiChn 0", code);
        return 0;
    }
    LOG_INFO("app set vo mirror 0x%x dir 0x%x", code, input.direction);
    // The counterpart of the step in Disp_halRotateChn: here the turn bits stay and the mirror
    // bits are replaced.
    input.direction = (input.direction & ~SOC_MIRROR_XY) | code;
    LOG_INFO("dir 0x%x", input.direction);
    if (!writeInput(dev, input))
        return -1;
    dev.mirror = mirror;
    return 0;
}

// Every failure, a null frame included, comes back as -10 and not as the driver's code. The path
// is used as given, so it must be a valid one.
i32 Disp_halPushInFrame(u32 path, const SOC_VIDEO_FRAME *frame)
{
    constexpr i32 waitMs = 1000;
    constexpr u32 pauseMs = 15;
    if (!frame) {
        LOG_ERROR("pFrame error ");
        return pushFailed;
    }
    i32 result = hd_videoout_push_in_buf(path, frame, nullptr, waitMs);
    // A full queue gets one more try after 15 ms; other errors are not retried. With both waits
    // used up, the caller is held for about 2015 ms.
    if (result == SOC_OUTPUT_FULL) {
        SAL_msleep(pauseMs);
        result = hd_videoout_push_in_buf(path, frame, nullptr, waitMs);
    }
    if (result != 0) {
        LOG_ERROR("hd_videoout_push_in_buf : %d!!!", result);
        return pushFailed;
    }
    return 0;
}
