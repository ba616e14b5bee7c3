// The sources of 2D-code recognition and the thread that searches them once a second.
#include "analytics/qr_drv.h"

#include <algorithm>
#include <memory>

#include "analytics/qr_dev.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/callback.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "qr_drv");

QR_STATUS g_stQrStatus;

namespace {

constexpr u32 pollPause = 20; // milliseconds
constexpr u32 searchPeriod = 1000;

QR_DEV_INFO g_stQrDevInfo[QR_DEV_MAX];
std::atomic<u32> savesPictures;

/** The middle of the camera's picture; on board 108 somewhat higher, where people hold things. */
DUP_CROP_ATTR searchWindow(const VIDEO_MATRIX_INFO &source, const DFR_SIZE &size)
{
    DUP_CROP_ATTR window = dsp::middleOf(source, size.width, size.height);
    if (SystemPrm_getDevBoardType() == 108)
        window.y -= std::min(window.y, 142U);
    return window;
}

i32 Qr_drvDupHandle(QR_DEV_INFO &dev, u32 source)
{
    VIDEO_MATRIX_INFO camera;
    if (!dsp::readSource(camera))
        return -1;
    const DFR_SIZE &size = dev.size[source];
    DUP_CROP_ATTR window;
    if (source == QR_SRC_VISIBLE)
        window = searchWindow(camera, size);
    return dsp::openSlowChannel(dev.DupHandle[source], SYSTEM_MOD_ID_QR, source,
                                {.width = size.width, .height = size.height}, window);
}

bool isDue(QR_DEV_INFO &dev)
{
    dsp::MutexGuard guard(dev.lock);
    return dev.schedule.takeDue();
}

void search(QR_DEV_INFO &dev, u32 source)
{
    CODE_RESULT code = {};
    QR_ANSWER answer;
    {
        dsp::LentPicture picture(dev.DupHandle[source], dev.frame);
        if (!picture.isThere()) {
            LOG_INFO("qr get frame err");
            return;
        }
        answer = dev.proc(dev, picture, code);
    }
    if (answer == QR_FAILED)
        return;
    g_stQrStatus.proce[source]++;
    if (answer == QR_NO_CODE || !dev.running[source])
        return;
    DSP_CB_INFO info = {};
    info.channel = source;
    info.type = STREAM_ELEMENT_CODE_RESULT;
    if (SystemPrm_cbFunProc(&info, &code, sizeof(code)) != 0)
        LOG_WARN("SystemPrm_cbFunProc error !");
    g_stQrStatus.recCnt[source]++;
}

void *Qr_drvThrMain(void *arg)
{
    auto &dev = *static_cast<QR_DEV_INFO *>(arg);
    ENTER_THREAD("Qr_drvThrMain");
    for (;; SAL_msleep(pollPause)) {
        if (!isDue(dev))
            continue;
        for (u32 source = 0; source < QR_SRC_MAX; source++)
            if (dev.running[source])
                search(dev, source);
    }
}

/** What a source needs; the recogniser serves all. */
i32 Qr_drvCreate(QR_DEV_INFO &dev, u32 source)
{
    if (!dev.created) {
        const bool usesEngine = BoardTypeParse_CheckIdr() == 1;
        if ((usesEngine ? Qr_drvIdrCreate : Qr_drvTdcrCreate)(dev) != 0) {
            LOG_ERROR("%s", usesEngine ? "id qr create failed!" : "tdcr qr create failed!");
            return -1;
        }
        dev.proc = usesEngine ? Qr_drvIdrProc : Qr_drvTdcrProc;
        dev.schedule.period = searchPeriod;
        dev.created = 1;
    }
    if (!dev.thread &&
        SAL_thrInheritCreate(&dev.thread, Qr_drvThrMain, dsp::middlePriority(), 0, &dev) != 0)
        return -1;
    if (Qr_drvDupHandle(dev, source) != 0) {
        LOG_ERROR("dup hdl create failed!");
        return -1;
    }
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
    else if (g_stQrDevInfo[dev].size[source].width == 0)
        LOG_ERROR("the board does not search camera %u", source);
    else
        return source;
    return QR_SRC_MAX;
}

} // namespace

i32 Qr_drvInit()
{
    const bool usesEngine = BoardTypeParse_CheckIdr() == 1;
    g_stQrStatus = {};
    g_stQrStatus.algoType = usesEngine;
    g_stQrStatus.proceFps = 1;
    for (QR_DEV_INFO &dev : g_stQrDevInfo) {
        std::construct_at(&dev);
        dev.size[QR_SRC_VISIBLE] = usesEngine ? DFR_SIZE{1280, 1024} : DFR_SIZE{576, 576};
        if (SystemPrm_isDevSupportUsbCam() == 0)
            dev.size[QR_SRC_USB] = {1600, 1200};
        if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &dev.lock) != 0)
            return -1;
    }
    return 0;
}

i32 Qr_drvStart(u32 idx, const QR_PARAM *prm)
{
    const u32 source = sourceOf(idx, prm);
    if (source == QR_SRC_MAX)
        return -1;
    QR_DEV_INFO &dev = g_stQrDevInfo[idx];
    dsp::MutexGuard guard(dev.lock);
    if (Qr_drvCreate(dev, source) != 0) {
        LOG_ERROR("Qr_drvCreate err !!!");
        return -1;
    }
    dev.schedule.restart();
    if (dev.running[source]) {
        LOG_WARN("Qr is Running !!!");
        return 0;
    }
    dev.running[source] = 1;
    g_stQrStatus.recog[source] = 1;
    return 0;
}

i32 Qr_drvStop(u32 idx, const QR_PARAM *prm)
{
    const u32 source = sourceOf(idx, prm);
    if (source == QR_SRC_MAX)
        return -1;
    QR_DEV_INFO &dev = g_stQrDevInfo[idx];
    dsp::MutexGuard guard(dev.lock);
    dev.running[source] = 0;
    g_stQrStatus.recog[source] = 0;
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

i32 Qr_drvIdrProcLog(u32 flag)
{
    g_stQrDevInfo[0].idr.prop.halLog[DFR_HAL_LOG_CODE] = flag;
    return 0;
}

bool dsp::hasCodeReader()
{
    if (g_stQrDevInfo[0].lock)
        return true;
    LOG_ERROR("the board reads no 2D codes");
    return false;
}

void dsp::saveSearched(const u8 *luma, u32 width, u32 height)
{
    static std::atomic<u32> saved;
    if (savesPictures)
        dsp::savePicture("qr", saved++, width, height, {luma, width * height});
}
