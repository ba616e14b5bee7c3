// Standby is a matter of the panel's bridge, on the board that has one, or of the SoC's output.
#include "display/output/disp_standby.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cstring>

#include "display/output/disp_hal.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_DISP", "disp_hal");

namespace {

constexpr u32 ZOR_LCD_COMMAND = 0x40044C00;

bool hasBridge()
{
    // 0 is the yes here: a board that answers anything else sleeps and wakes through the SoC's
    // output.
    return BoardTypeParse_DispBspStandby() == 0;
}

i32 switchBridge(u32 isAwake)
{
    int node = open("/dev/lcd_control", O_RDWR);
    if (node < 0) {
        LOG_ERROR("lt8912b open /dev/lcd_control failed:%d", node);
        return -1;
    }
    // The driver gets the address of the flag, 0 for sleep and 1 for awake. The node is closed
    // before the result is looked at, so a failed call leaves no descriptor open.
    i32 result = ioctl(node, ZOR_LCD_COMMAND, &isAwake);
    close(node);
    if (result != 0) {
        LOG_ERROR("ioctl /dev/lcd_control ZOR_LCD_COMMAND error");
        return -1;
    }
    return 0;
}

i32 switchOutput(const DISP_HAL_DEV_PRM &dev, SOC_OUTPUT_ITEM item)
{
    const u32 start = hd_gettime_ms();
    if (i32 result = vendor_videoout_set(dev.vendorDev, item, nullptr)) {
        LOG_ERROR("vendor_videoout_set fail ret %d", result);
        return result;
    }
    LOG_INFO("vendor_videoout_set   %d (ms) !!", hd_gettime_ms() - start);
    return 0;
}

/** The framebuffer and the path come back with the output. */
i32 wakeOutput(u32 voDev, const DISP_HAL_DEV_PRM &dev)
{
    // The output has to be awake before the framebuffer is reset and the path started on it. A
    // step that fails ends the wake-up with standby still set, so the next Disp_halStandbyStop
    // begins again with this one.
    if (i32 result = switchOutput(dev, SOC_WAKE_ITEM))
        return result;
    const u32 start = hd_gettime_ms();
    if (i32 result = Disp_halResetFb(voDev, dev.voutctrl)) {
        LOG_ERROR("Disp_halSetFb  failed! %x", result);
        return result;
    }
    LOG_INFO("Disp_halResetFb   %d (ms) !!", hd_gettime_ms() - start);
    if (!dev.started) // its channels have stopped meanwhile
        return 0;
    if (i32 result = hd_videoout_start(dev.voutpath)) {
        LOG_ERROR("hd_videoout_start failed %d", result);
        return -1;
    }
    return 0;
}

} // namespace

i32 Disp_halStandbyStart(u32 voDev)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR(" voDev error %d", voDev);
        return -1;
    }
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    if (dev.standby) {
        LOG_WARN("already enter Standby !!! uiChn %d", voDev);
        return 0;
    }
    const u32 start = hd_gettime_ms();
    if (hasBridge()) {
        if (switchBridge(0) != 0)
            return -1;
        LOG_INFO("BSP enter sleep   %d  !!", hd_gettime_ms() - start);
    } else if (i32 result = switchOutput(dev, SOC_STANDBY_ITEM)) {
        return result;
    }
    // Set after the switch has worked: a failed attempt leaves 0, and the next call tries again
    // instead of stopping at the warning above.
    dev.standby = 1;
    return 0;
}

i32 Disp_halStandbyStop(u32 voDev)
{
    if (voDev >= DSP_MAX_DISP) {
        LOG_ERROR(" voDev error %d", voDev);
        return -1;
    }
    DISP_HAL_DEV_PRM &dev = g_stDispHalDev[voDev];
    if (!dev.standby) {
        LOG_WARN("already exit Standby !!! uiChn %d", voDev);
        return 0;
    }
    const u32 start = hd_gettime_ms();
    if (hasBridge()) {
        if (switchBridge(1) != 0)
            return -1;
        LOG_INFO("BSP exit sleep   %d  !!", hd_gettime_ms() - start);
    } else if (i32 result = wakeOutput(voDev, dev)) {
        return result;
    }
    dev.standby = 0;
    return 0;
}

i32 Disp_halHdmiDaulOutputProtocol(const SAL_FRAME_BUF *frame, u32 flag)
{
    if (!frame || !frame->pVideoFrame) {
        LOG_ERROR("!!!");
        return -1;
    }
    const SOC_VIDEO_FRAME &record = *frame->pVideoFrame;
    // No line length, no line to write: this counts as success.
    if (record.lineOffset[0] == 0)
        return 0;
    // The chroma plane is taken to lie behind luma in the same block, so one mapping reaches both.
    // With 1920 bytes a line and 1080 lines, chroma is 2073600 and size 2075520: all of luma and
    // the first chroma line.
    const u32 chroma = record.phyAddr[1] - record.phyAddr[0];
    const u32 size = chroma + record.lineOffset[1];
    auto *luma = static_cast<u8 *>(HAL_memMmap(0, record.phyAddr[0], size));
    if (!luma) {
        LOG_ERROR("!!!");
        return -1;
    }
    // 255 makes the line white and 0 makes it black, since 128 in both chroma bytes is colourless.
    memset(luma, flag ? 255 : 0, record.lineOffset[0]);
    memset(luma + chroma, 128, record.lineOffset[1]);
    if (i32 result = HAL_memUmap(luma, size)) {
        LOG_ERROR("status %d!!!", result);
        return -1;
    }
    return 0;
}
