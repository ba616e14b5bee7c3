// The sources of 2D-code recognition and the thread that searches them once a second.
#include "analytics/qr_drv.h"

#include "analytics/lent_picture.h"
#include "analytics/qr_dev.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/capabilities.h"
#include "vproc/shared_channel.h"

LOG_SOURCE("DSP", "qr_drv");

QR_STATUS g_stQrStatus;

namespace {

constexpr u32 searchPeriod = 1000; // milliseconds
constexpr u32 cameras[QR_SRC_MAX] = {0, 2};

QR_DEV_INFO g_stQrDevInfo[QR_DEV_MAX];
std::atomic<u32> savesPictures;

/** How far above the middle people hold their codes. */
u32 linesAbove(u32 source)
{
    return source == QR_SRC_VISIBLE && dsp::seesCodesHigher() ? 142 : 0;
}

void search(QR_DEV_INFO &dev, u32 source)
{
    const u64 since = dev.since[source];
    if (since == 0 || dsp::takeMiddle(cameras[source], since, dev.image, linesAbove(source)) != 0)
        return;
    CODE_RESULT code = {};
    const QR_ANSWER answer = dev.proc(dev, code);
    if (answer == QR_FAILED)
        return;
    g_stQrStatus.proce[source]++;
    // A stop may have come meanwhile, and another start.
    if (answer == QR_NO_CODE || dev.since[source] != since)
        return;
    DSP_CB_INFO info = {};
    info.channel = source;
    info.type = STREAM_ELEMENT_CODE_RESULT;
    if (SystemPrm_cbFunProc(&info, &code, sizeof(code)) != 0)
        LOG_WARN("SystemPrm_cbFunProc error !");
    g_stQrStatus.recCnt[source]++;
}

/** Milliseconds until the next search is due; 0 when it is. */
u32 nextPause(QR_DEV_INFO &dev)
{
    dsp::MutexGuard guard(dev.lock);
    const auto &[visible, usb] = dev.since;
    return visible || usb ? dev.schedule.takeDue() : SAL_WAIT_FOREVER;
}

void *Qr_drvThrMain(void *arg)
{
    auto &dev = *static_cast<QR_DEV_INFO *>(arg);
    ENTER_THREAD("Qr_drvThrMain");
    for (u32 pause = 0; dev.thread.turn(pause);) {
        pause = nextPause(dev);
        for (u32 source = 0; pause == 0 && source < QR_SRC_MAX; source++)
            search(dev, source);
    }
    return nullptr;
}

/** The recogniser and its thread serve all sources. */
i32 Qr_drvCreate(QR_DEV_INFO &dev)
{
    if (dev.created)
        return 0;
    const bool usesEngine = dsp::readsCodesByEngine();
    if ((usesEngine ? Qr_drvIdrCreate : Qr_drvTdcrCreate)(dev) != 0) {
        LOG_ERROR("%s", usesEngine ? "id qr create failed!" : "tdcr qr create failed!");
        return -1;
    }
    dev.proc = usesEngine ? Qr_drvIdrProc : Qr_drvTdcrProc;
    dev.schedule.period = searchPeriod;
    if (dev.thread.start(Qr_drvThrMain, &dev, {.create = SAL_thrInheritCreate}) != 0)
        return -1;
    dev.created = 1;
    return 0;
}

/** The source that a command means; QR_SRC_MAX when there is none. */
u32 sourceOf(u32 dev, const QR_PARAM *prm)
{
    const u32 source = prm ? prm->srcCam : u32(QR_SRC_VISIBLE);
    if (dev >= QR_DEV_MAX)
        LOG_ERROR("Qr_drvStart uiDev %d error !!!", dev);
    else if (source >= QR_SRC_MAX)
        LOG_ERROR("QR_SRC_MAX < srcCam %u", source);
    else if (!dsp::hasCodeReader())
        return QR_SRC_MAX;
    else if (source == QR_SRC_USB && !dsp::hasUsbCamera())
        LOG_ERROR("the board does not search camera %u", source);
    else
        return source;
    return QR_SRC_MAX;
}

} // namespace

i32 Qr_drvInit()
{
    g_stQrStatus.algoType = dsp::readsCodesByEngine();
    g_stQrStatus.proceFps = 1;
    for (QR_DEV_INFO &dev : g_stQrDevInfo)
        if (!dev.lock && SAL_mutexCreate(SAL_MUTEX_NORMAL, &dev.lock) != 0)
            return -1;
    return 0;
}

i32 Qr_drvStart(u32 idx, const QR_PARAM *prm)
{
    const u32 source = sourceOf(idx, prm);
    if (source == QR_SRC_MAX)
        return -1;
    QR_DEV_INFO &dev = g_stQrDevInfo[idx];
    dsp::MutexGuard guard(dev.lock);
    if (Qr_drvCreate(dev) != 0 || dsp::openSharedChannel(cameras[source], SYSTEM_MOD_ID_QR) != 0) {
        LOG_ERROR("Qr_drvCreate err !!!");
        return -1;
    }
    dev.schedule.restart();
    if (dev.since[source])
        LOG_WARN("Qr is Running !!!");
    else
        dev.since[source] = hd_gettime_us();
    g_stQrStatus.recog[source] = 1;
    dev.thread.wake();
    return 0;
}

i32 Qr_drvStop(u32 idx, const QR_PARAM *prm)
{
    const u32 source = sourceOf(idx, prm);
    if (source == QR_SRC_MAX)
        return -1;
    QR_DEV_INFO &dev = g_stQrDevInfo[idx];
    dsp::MutexGuard guard(dev.lock);
    dev.since[source] = 0;
    g_stQrStatus.recog[source] = 0;
    dsp::leaveSharedChannel(cameras[source], SYSTEM_MOD_ID_QR);
    return 0;
}

i32 Qr_drvSetPrm()
{
    return 0;
}

i32 Qr_drvSaveYUV(u32 enable)
{
    if (!dsp::hasCodeReader())
        return -1;
    savesPictures = enable;
    LOG_INFO("isSaveYUV %d", enable);
    return 0;
}

bool dsp::hasCodeReader()
{
    if (g_stQrDevInfo[0].lock)
        return true;
    LOG_ERROR("the board reads no 2D codes");
    return false;
}

void dsp::saveSearched(const SAL_FRAME_BUF &image)
{
    static std::atomic<u32> saved;
    const u32 stride = image.stride[0];
    if (savesPictures)
        savePicture("qr", saved++, stride, image.height, {image.virAddr[0], stride * image.height});
}
