// The scene-change library looks ten times a second whether somebody has covered or turned the
// camera. It compares with a background of its own, which is worthless after a pause, or when the
// host has changed what the pictures show: then the library begins anew, and pictures from before
// are left out.
#include "analytics/cd_drv.h"

#include <algorithm>
#include <cstring>

#include "analytics/lent_picture.h"
#include "capture/capt_geometry.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/callback.h"
#include "vproc/shared_channel.h"

LOG_SOURCE("DSP", "cd_drv");

namespace {

constexpr u32 width = 320;
constexpr u32 height = 240;
constexpr u32 pictureBytes = width * height * 3 / 2;
constexpr u32 period = 100; // milliseconds

// The library's pictures and its own memory share a block.
constexpr u32 alignment = 128;
constexpr u32 planeOffsets[] = {307'200, 384'000, 403'200};
constexpr u32 libraryOffset = 1'075'200;
constexpr u32 pictureSpace = 1'228'800;

constexpr u32 usualLevel = 50;
constexpr u32 sensitiveLevel = 70;

CD_DRV_CTRL g_stCdDrvCtrl;

i32 configure(const CD_DEV_INFO &dev, const ZORSCD_CONFIG &config)
{
    i32 result = ZORSCD_SetConfig(dev.alg->handle, ZORSCD_KEY_COMMAND, &config, sizeof(config));
    if (result == ZORSCD_OK)
        return 0;
    LOG_ERROR("\nZORSCD_SetConfig SCD_TMPR_SEN_LVL failed. ret = 0x%x", result);
    return -1;
}

/** Lets the library forget what it has seen; the next picture becomes its background. */
i32 beginAnew(CD_DEV_INFO &dev)
{
    i32 result = ZORSCD_Create(&dev.alg->param, &dev.memory, &dev.alg->handle);
    if (result != ZORSCD_OK) {
        LOG_ERROR("error: ZORSCD_Create failed. ret = 0x%x", result);
        return -1;
    }
    const ZORSCD_CONFIG startValues[] = {
        {ZORSCD_KEY_3, 75}, {ZORSCD_TAMPER_LEVEL, dev.level}, {ZORSCD_KEY_5, 1}, {ZORSCD_KEY_4, 0}};
    for (const ZORSCD_CONFIG &config : startValues)
        if (configure(dev, config) != 0)
            return -1;
    dev.lastPicture = hd_gettime_us();
    return 0;
}

i32 takeMemory(CD_DEV_INFO &dev)
{
    if (!dev.alg)
        dev.alg = dsp::allocRecord<SCD_ALG_CTX>("CD");
    if (!dev.alg)
        return -1;
    *dev.alg = {
        nullptr, width, height, {width, height, 12, 0, 0, {2019, 12, 0, 26, 14, 28, 2, 0}, {}}};
    ZORSCD_PARAM &param = dev.alg->param;
    i32 result = ZORSCD_GetMemSize(&param, &dev.memory);
    if (result != ZORSCD_OK) {
        LOG_ERROR("error: ZORSCD_GetMemSize failed. ret = 0x%x", result);
        return -1;
    }
    auto *base = static_cast<u8 *>(SAL_memAlign(dev.memory.size + pictureSpace, alignment, "CD"));
    if (!base) {
        LOG_ERROR("SAL_memAlloc failed.mtab_size =%d.", dev.memory.size);
        return -1;
    }
    LOG_INFO("SAL_memAlloc buffer ok.");
    for (u32 i = 0; i < std::size(planeOffsets); i++)
        param.planes[i] = base + planeOffsets[i];
    dev.memory.base = base + libraryOffset;
    return 0;
}

/** The part of the picture that the host wants watched; without area, all of it. */
bool findRegion(const CD_REGION &wanted, SAL_CROP &region)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return false;
    const auto [fullWidth, fullHeight] = dsp::deliveredSize(source);
    const u32 x = std::min(wanted.x, fullWidth), y = std::min(wanted.y, fullHeight);
    region = {x, y, std::min(wanted.width, fullWidth - x), std::min(wanted.height, fullHeight - y)};
    if (region.width == 0 || region.height == 0)
        region = {0, 0, fullWidth, fullHeight};
    return true;
}

bool Cd_drvProc(u32 chan, const SAL_FRAME_BUF &picture)
{
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    ZORSCD_RESULT change = {};
    dsp::MutexGuard guard(dev.lock);
    const u64 last = dev.lastPicture, time = picture.pts;
    if (!dev.enable || time < last || time < dsp::viewSince() ||
        dsp::takePart(picture, dev.region, dev.image) != 0)
        return false;
    if (!dsp::areComparable(last, time) && beginAnew(dev) != 0)
        return false;
    dev.lastPicture = time;
    memcpy(dev.alg->param.planes[0], dev.image.virAddr[0], pictureBytes);
    i32 result = ZORSCD_Process(dev.alg->handle, &dev.alg->param, 0, 0, &change, sizeof(change));
    if (result != ZORSCD_OK)
        LOG_ERROR("error: smd process failed, ret = 0x%x", result);
    return result == ZORSCD_OK && change.isChanged;
}

bool lookForChange(CD_DEV_INFO &dev, u32 chan)
{
    dsp::SharedPicture picture(chan, dev.lastPicture);
    if (picture.isThere())
        return dev.proc(chan, picture.frame());
    LOG_DEBUG("get frame error!");
    return false;
}

/** Milliseconds until the next picture is due; 0 when it is. */
u32 nextPause(CD_DEV_INFO &dev)
{
    dsp::MutexGuard guard(dev.lock);
    return dev.enable ? dev.schedule.takeDue() : SAL_WAIT_FOREVER;
}

void *Cd_drvThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<u32>(arg);
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    ENTER_THREAD("Cd_drvThrMain");
    for (u32 pause = 0; dev.thread.turn(pause);) {
        pause = nextPause(dev);
        if (pause != 0 || !lookForChange(dev, chan))
            continue;
        DSP_CB_INFO info = {};
        info.channel = chan;
        info.type = STREAM_ELEMENT_CD_RESULT;
        CD_RESULT payload = {chan, 1, {}};
        SystemPrm_cbFunProc(&info, &payload, sizeof(payload));
    }
    return nullptr;
}

/** Goes on where a failed creation stopped. */
i32 Cd_drvCreate(CD_DEV_INFO &dev, u32 chan)
{
    if (dev.created)
        return 0;
    if (!dev.memory.base && takeMemory(dev) != 0)
        return -1;
    dev.image.width = width;
    dev.image.height = height;
    if (!dev.image.virAddr[0] && HAL_getVideotFrameBuff(&dev.image) != 0)
        return -1;
    dev.schedule.period = period;
    dev.level = sensitiveLevel;
    dev.proc = Cd_drvProc;
    LOG_INFO("Zor CD init ok! ");
    if (!findRegion({}, dev.region) ||
        dev.thread.start(Cd_drvThrMain, reinterpret_cast<void *>(chan),
                         {.create = SAL_thrInheritCreate}) != 0)
        return -1;
    dev.created = 1;
    return 0;
}

bool isChannel(u32 chan)
{
    if (chan < CD_CHN_MAX)
        return true;
    LOG_ERROR("uiDev %u !!!", chan);
    return false;
}

} // namespace

CD_DRV_CTRL *Cd_drvGetDrvCtrl()
{
    return &g_stCdDrvCtrl;
}

i32 Cd_drvInit()
{
    for (CD_DEV_INFO &dev : g_stCdDrvCtrl.dev)
        if (!dev.lock)
            SAL_mutexCreate(SAL_MUTEX_NORMAL, &dev.lock);
    LOG_WARN("Cd INIT OK !!!");
    return 0;
}

i32 Cd_drvCtrl(u32, const CD_CTRL_PARAM *prm)
{
    if (!prm) {
        LOG_ERROR("Cd Drv Ctrl Failed !!!");
        return -1;
    }
    [[maybe_unused]] static const i32 ready = Cd_drvInit(); // with the first command
    if (prm->enable != 1) {
        Cd_drvStop(0);
        LOG_INFO("Cd Stop OK !!!");
        return 0;
    }
    if (Cd_drvStart(0) != 0)
        return -1;
    LOG_INFO("Cd Start OK !!!");
    if (Cd_drvSetRoiPrm(0, &prm->region) == 0) {
        LOG_INFO("Cd Set Roi Prm OK !!!");
        if (Cd_drvSetLevelPrm(0, prm->level) == 0) {
            LOG_INFO("Cd Set Level Prm OK !!!");
            return 0;
        }
    }
    Cd_drvStop(0); // it would watch for something else than the host has asked for
    return -1;
}

i32 Cd_drvStart(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.lock);
    if (Cd_drvCreate(dev, chan) != 0 || (!dev.enable && beginAnew(dev) != 0) ||
        dsp::openSharedChannel(chan, SYSTEM_MOD_ID_CD) != 0) {
        LOG_ERROR("Smart_drvCreate err !!!");
        return -1;
    }
    dev.schedule.restart();
    dev.enable = 1;
    dev.thread.wake();
    LOG_INFO("CD Start Suc !!!");
    return 0;
}

i32 Cd_drvStop(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.lock);
    dev.enable = 0;
    dsp::leaveSharedChannel(chan, SYSTEM_MOD_ID_CD);
    LOG_INFO("CD Stop Suc !!!");
    return 0;
}

i32 Cd_drvSetRoiPrm(u32 chan, const CD_REGION *region)
{
    if (!isChannel(chan))
        return -1;
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.lock);
    SAL_CROP wanted;
    if (!dev.enable)
        return 0;
    if (!findRegion(*region, wanted))
        return -1;
    if (memcmp(&wanted, &dev.region, sizeof(wanted)) == 0)
        return 0;
    if (beginAnew(dev) != 0)
        return -1;
    dev.region = wanted;
    return 0;
}

i32 Cd_drvSetLevelPrm(u32 chan, u32 level)
{
    if (!isChannel(chan))
        return -1;
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.lock);
    if (!dev.enable)
        return 0;
    if (level != 1 && level != 2)
        LOG_WARN("App Set Cd Level is %d,used Default Lev 7 ", level);
    dev.level = level == 2 ? sensitiveLevel : usualLevel;
    return configure(dev, {ZORSCD_TAMPER_LEVEL, dev.level});
}

i32 Cd_drvSetPrm(u32 chan, const u32 *prm)
{
    if (!isChannel(chan))
        return -1;
    CD_DEV_INFO &dev = g_stCdDrvCtrl.dev[chan];
    dsp::MutexGuard guard(dev.lock);
    if (dev.enable)
        return 0;
    LOG_INFO("save sensitive ");
    dev.sensitivity = 60 - 10 * prm[1];
    return 0;
}
