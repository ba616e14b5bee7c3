// Starts the SoC's media interface: the common memory pools, planned for each board, then the units
// that the board has. Called by the DSP-init command until it has succeeded.
#include "entry/soc_start.h"

#include <algorithm>

#include "platform/align.h"
#include "platform/log.h"
#include "platform/status.h"
#include "soc/memory.h"
#include "soc/start.h"
#include "system/board_set.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "sys_hal_drv");

namespace {

constexpr u32 COMMON_POOL = 1;
constexpr u32 SECOND_CHIP_POOL = 100;

struct PoolPlan {
    SOC_POOL entries[SOC_POOL_COUNT] = {};
    u32 length = 0;
    u32 totalBytes = 0;

    void add(u32 ddr, u32 blockSize, u32 blockCount)
    {
        entries[length++] = {ddr, COMMON_POOL, blockSize, blockCount, {}};
        totalBytes += blockSize * blockCount;
    }
};

constexpr u32 pictureSize(u32 width, u32 height)
{
    return dsp::alignUp(width, 16) * dsp::alignUp(height, 16) * 3 / 2 + 512;
}

/** The capture unit stores its pictures compressed, with tables beside them. */
constexpr u32 captureSize(u32 width, u32 height)
{
    u32 lineTables = dsp::alignUp(2 * height * ((width + 31) / 32), 4);
    u32 pixels = height * dsp::alignUp(70 * dsp::alignUp(3 * width / 2, 4) / 100, 4);
    u32 motion = (height - 4) * (width / 8) / 2;
    return lineTables + pixels + motion + 27136;
}
static_assert(captureSize(1920, 1080) == 2463136);

/** Pools for the pictures of the cameras; the largest go to the second memory chip if there is. */
void planCameras(PoolPlan &plan, u32 boardType, u32 largeDdr)
{
    plan.add(0, captureSize(1920, 1080), dsp::needsMoreCaptureBlocks() ? 4 : 2);
    if (boardType == 124) { // detects faces and does little else
        plan.add(largeDdr, pictureSize(1920, 1080), 5);
        plan.add(0, pictureSize(480, 272), 10);
        plan.add(0, pictureSize(1280, 720), 2);
        plan.add(0, pictureSize(768, 432), 2);
        plan.add(0, pictureSize(576, 576), 2);
        return;
    }
    plan.add(0, captureSize(1920, 1080), 2);
    plan.add(largeDdr, pictureSize(1920, 1080), 18);
    u32 fusionBlocks = dsp::fusesPictures() ? 16 : 0;
    plan.add(0, pictureSize(1280, 720), (boardType == 103 ? 4 : 10) + fusionBlocks);
    if (boardType == 119 || boardType == 130)
        plan.add(1, pictureSize(2400, 1350), 2);
    plan.add(largeDdr, pictureSize(768, 432), 5);
    plan.add(0, pictureSize(768, 432), 5);
    if (boardType == 108)
        plan.add(largeDdr, pictureSize(2000, 2000), 4);
    if (boardType == 40 && largeDdr == 1) { // for the USB camera, outside the total
        plan.entries[plan.length++] = {1, COMMON_POOL, 4178432, 6, {}};
        plan.entries[plan.length++] = {1, SECOND_CHIP_POOL, 4194304, 2, {}};
    }
}

i32 SysHal_com_mem()
{
    static constexpr dsp::BoardSet withoutCameraPools = {123, 127};
    static constexpr dsp::BoardSet withoutDisplayPools = {124, 132};

    PoolPlan plan;
    u32 boardType = SystemPrm_getDevBoardType();
    u32 largeDdr = dsp::largeDdr();
    if (withoutCameraPools.contains(boardType))
        plan.length = 1; // the first entry is the camera's and stays empty
    else if (boardType != 132)
        planCameras(plan, boardType, largeDdr);
    if (!withoutDisplayPools.contains(boardType)) {
        const DISP_DEV_PRM &display = SystemPrm_getDspInitPara()->dispDevPrm[0];
        plan.add(largeDdr, pictureSize(display.width, display.height), 6);
        for (u32 ddr = 0; ddr <= largeDdr; ddr++)
            plan.add(ddr, pictureSize(352, 288), 2);
    }

    g_stDspStatus.memPoolNum = plan.length;
    g_stDspStatus.memPoolSize = plan.totalBytes >> 20;
    LOG_WARN("Alloc fd mem num %d, Total %d MB ", std::max(plan.length, 1U) - 1,
             plan.totalBytes >> 20);
    if (i32 result = hd_common_mem_init(plan.entries)) {
        LOG_ERROR("ret %d ", result);
        return -1;
    }
    return 0;
}

struct UnitRow {
    dsp::BoardSet boards;
    i32 (*init)();
    const char *name;
};

constexpr UnitRow unitRows[] = {
    {dsp::BoardSet::allBut({123, 127}), hd_videocap_init, "hd_videocap_init"},
    {dsp::BoardSet::allBut({123, 127}), hd_videoproc_init, "hd_videoproc_init"},
    {dsp::BoardSet::allBut({123, 127}), hd_videoenc_init, "hd_videoenc_init"},
    {dsp::BoardSet::allBut({107, 123, 124}), hd_videoout_init, "hd_videoout_init"},
    {dsp::EVERY_BOARD, hd_gfx_init, "hd_gfx_init"},
    {dsp::EVERY_BOARD, hd_videodec_init, "hd_videodec_init"},
    {dsp::EVERY_BOARD, hd_audioout_init, "hd_audioout_init"},
    {dsp::EVERY_BOARD, hd_audiocap_init, "hd_audiocap_init"},
};

i32 SysHal_module()
{
    for (const UnitRow &unit : unitRows) {
        if (!unit.boards.contains(SystemPrm_getDevBoardType()))
            continue;
        if (i32 result = unit.init()) {
            LOG_ERROR("%s err ret 0x%x", unit.name, result);
            return -1;
        }
    }
    return 0;
}

} // namespace

i32 Sys_tskCreate(u32 boardType)
{
    if (Sys_drvCreate(boardType) == 0)
        return 0;
    LOG_ERROR("Sys_drvCreate !!!");
    return -1;
}

i32 Sys_tskDelete()
{
    return Sys_drvDelete();
}

i32 Sys_tskInit()
{
    return 0;
}

i32 Sys_tskDeInit()
{
    return 0;
}

i32 Sys_drvCreate(u32)
{
    if (SysHal_drvInit() == 0)
        return 0;
    LOG_ERROR("Platform System Init Failed !!!");
    return -1;
}

i32 Sys_drvDelete()
{
    return SysHal_drvDeInit();
}

i32 SysHal_drvInit()
{
    if (i32 result = hd_common_init(0)) {
        LOG_ERROR("hd_common_init failed! ret %d", result);
        return result;
    }
    g_stDspStatus.hdalInited = 1;
    hd_common_sysconfig(0, 0x10000, 0, 0xF0000);
    LOG_INFO("hd_common_init ok!!! ");
    if (i32 result = SysHal_com_mem()) {
        LOG_ERROR("SysHal_com_mem failed! ret 0x%x", result);
        return result;
    }
    if (i32 result = SysHal_module()) {
        LOG_ERROR("SysHal_module failed! ret 0x%x", result);
        return result;
    }
    return 0;
}

i32 SysHal_drvDeInit()
{
    return 0;
}
