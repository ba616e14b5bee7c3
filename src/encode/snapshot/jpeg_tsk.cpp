// The host's snapshot commands, and which devices they have started.
#include "encode/jpeg_tsk.h"

#include <mutex>
#include <utility>

#include "encode/jpeg_drv.h"
#include "platform/log.h"
#include "system/command_lock.h"

LOG_SOURCE("DSP", "jpeg_tsk");

namespace {

struct JPEG_TSK_INFO {
    dsp::CommandLock lock; // not held while a stop waits: the host may give commands meanwhile
    u32 isStarted;
};

JPEG_TSK_INFO tasks[JPEG_DEV_MAX];

bool isComplete(const JPEG_SNAP_PARAM &prm)
{
    return prm.width && prm.height && prm.quality;
}

i32 Jpeg_tskStart(u32 dev, JPEG_SNAP_PARAM *prm)
{
    if (prm && isComplete(*prm)) {
        if (Jpeg_drvSavePrm(dev, prm) != 0)
            return -1;
    } else if (prm || !Jpeg_drvIsPrmSet(dev)) {
        Jpeg_drvSetDefaultPrm(dev);
    }
    if (prm)
        Jpeg_drvSetAddInfo(dev, prm->info, prm->infoLength);
    else
        Jpeg_drvSetAddInfo(dev, nullptr, 0);
    if (Jpeg_drvStart(dev) != 0) {
        LOG_ERROR("Chn %d Jpeg_drvStart Failed !!!", dev);
        return -1;
    }
    return 0;
}

i32 Jpeg_tskSetPrm(u32 dev, JPEG_SNAP_PARAM *prm)
{
    if (!prm) {
        LOG_ERROR("empty input");
        return -1;
    }
    if (!isComplete(*prm)) {
        LOG_ERROR("err prm");
        return -1;
    }
    return Jpeg_drvSavePrm(dev, prm);
}

} // namespace

i32 Jpeg_tskInit()
{
    if (Jpeg_drvInit() != 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    LOG_INFO("JPEG Created SUC !!!");
    return 0;
}

i32 Jpeg_tskDeInit()
{
    if (Jpeg_drvDeInit() != 0)
        LOG_ERROR("!!!");
    return 0;
}

i32 JPEG_CmdStart(u32 dev, JPEG_SNAP_PARAM *prm)
{
    if (dev >= JPEG_DEV_MAX)
        return -1;
    std::lock_guard guard(tasks[dev].lock);
    if (Jpeg_tskStart(dev, prm) != 0) {
        LOG_ERROR("Dev %d Jpeg_drvSetEncPrm Failed !!!", dev);
        return -1;
    }
    tasks[dev].isStarted = 1;
    LOG_INFO("Jpeg Dev %d Start Success!", dev);
    return 0;
}

i32 JPEG_CmdStop(u32 dev)
{
    if (dev >= JPEG_DEV_MAX)
        return -1;
    {
        std::lock_guard guard(tasks[dev].lock);
        if (!std::exchange(tasks[dev].isStarted, 0)) {
            LOG_WARN("Jpeg Dev %d hasn't started yet !!! !!!", dev);
            return 0;
        }
        Jpeg_drvStop(dev);
    }
    dsp::awaitSnapshotEvent(dev);
    LOG_INFO("Jpeg Dev %d Stop Success!", dev);
    return 0;
}

i32 JPEG_CmdSetPrm(u32 dev, JPEG_SNAP_PARAM *prm)
{
    if (dev >= JPEG_DEV_MAX)
        return -1;
    std::lock_guard guard(tasks[dev].lock);
    if (Jpeg_tskSetPrm(dev, prm) != 0) {
        LOG_ERROR("Dev %d Jpeg_drvSetEncPrm Failed !!!", dev);
        return -1;
    }
    LOG_INFO("Jpeg Dev %d Set Success!", dev);
    return 0;
}

const char *Jenc_tskGetFuncitonList()
{
    return " jenc modul info saveYuv saveJpeg";
}
