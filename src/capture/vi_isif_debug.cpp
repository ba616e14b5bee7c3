// Debugging aids of the capture path; only the register access has a caller in the library.
#include "capture/vi_isif_debug.h"

#include <cstdlib>

#include "capture/sensors/sensor_reg.h"
#include "capture/sensors/sensor_table.h"
#include "capture/vi_isif.h"
#include "platform/log.h"
#include "platform/media_memory.h"

// Reads and writes single sensor registers for a developer and puts the values into the log, since
// the callers get only a status. The other aids print sensor and capture counters and map the
// pixels of a raw frame. Such a mapping is a pair of calls: the address and size that the first
// gives out must go back to the second.
LOG_SOURCE("DSP", "vi_isif");

namespace {

constexpr u32 statusColour = 9;
constexpr u32 lastRegister = 0xFFFF;

} // namespace

i32 VI_ISIF_GetReg(u32 chan, u32 address, u32 count)
{
    // Stops at the last 16-bit address without an error: a count of 5 from 0xFFFE reads two
    // registers and answers 0.
    for (; count > 0 && address <= lastRegister; count--, address++) {
        u32 value = 0;
        if (i32 status = dsp::readSensorReg(chan, address, &value)) {
            LOG_ERROR("ISPT_ITEM_SENSOR_REG get err %d", status);
            return -1;
        }
        LOG_WARN("chan %d get addr %#x value %#x", chan, address, value);
    }
    return 0;
}

i32 VI_ISIF_SetReg(u32 chan, u32 address, u32 value)
{
    if (i32 status = dsp::writeSensorReg(chan, address, value)) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG set err %d", status);
        return -1;
    }
    LOG_WARN("chan %d set addr %#x value %#x", chan, address, value);
    return 0;
}

i32 VI_ISIF_PrintfLowPowerStatus()
{
    u32 detectorStatus = 0;
    for (u32 chan = 0; chan < VI_CHN_MAX; chan++) {
        u32 statusRegister = dsp::sensorOf(chan).detectorStatus;
        // A sensor without a detector register has 0 in the table and is passed over.
        if (statusRegister == 0)
            continue;
        SAL_logPrint(LOG_LEVEL_INFO, statusColour, "fsin chan %d status %d\n", chan,
                     g_stViIsifCtrl.chn[chan].isFsinOpen);
        if (i32 status = dsp::readSensorReg(chan, statusRegister, &detectorStatus))
            LOG_ERROR("vendor_isp_get_common hd_ret %d", status);
        SAL_logPrint(LOG_LEVEL_INFO, statusColour, "md chan %d status %d\n", chan, detectorStatus);
    }
    return 0;
}

i32 VI_ISIF_CatVcapFps()
{
    (void)!system("cat /proc/hdal/vcap/info | grep -A 2 \"IN FRAME\"");
    // The answer is the shell's status, which is that of grep: not 0 if the line is missing.
    return system("cat /proc/hdal/vcap/info | grep -A 2 \"OUT WORK STATUS\"");
}

i32 VI_ISIF_MMmpRaw(const SOC_VIDEO_FRAME *frame, u32 *address, u32 *size)
{
    if (!frame || !address || !size) {
        LOG_ERROR("empty input");
        return -1;
    }
    // Only the first plane is mapped: a line offset of 2400 bytes and 1080 lines give 2592000
    // bytes.
    u32 phyAddr = HAL_memFdToPhyAddr(frame->block);
    if (phyAddr == 0) {
        LOG_ERROR("HAL_memFdToPhyAddr error !!");
        return -1;
    }
    *size = frame->lineOffset[0] * frame->planeHeight[0];
    void *mapped = HAL_memMmap(0, phyAddr, *size);
    if (!mapped) {
        LOG_ERROR("memory map error !!");
        return -1;
    }
    *address = reinterpret_cast<u32>(mapped);
    return 0;
}

i32 VI_ISIF_MunmapRaw(u32 address, u32 size)
{
    if (address == 0 || size == 0) {
        LOG_ERROR("empty input");
        return -1;
    }
    if (HAL_memUmap(reinterpret_cast<void *>(address), size) != 0) {
        LOG_ERROR("umap error!");
        return -1;
    }
    return 0;
}
