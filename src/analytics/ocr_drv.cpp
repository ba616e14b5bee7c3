#include "analytics/ocr_drv.h"

#include <pthread.h>

#include <atomic>

#include "analytics/lent_picture.h"
#include "analytics/ocr_hal.h"
#include "analytics/schedule.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/mutex.h"
#include "platform/thread.h"
#include "system/capabilities.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP_FRAME_OUT", "ocr_drv");

namespace {

constexpr u32 pollPause = 20; // milliseconds
constexpr u32 pace = 1;       // pictures a second

struct OCR_SOURCE {
    std::atomic<u32> running;
    DUP_CHAN_HANDLE *DupHandle; // NULL: the board lacks the camera
    std::atomic<u32> processed;
    std::atomic<u32> recognised; // pictures with text
};

struct OCR_DRV_CTRL {
    u32 created;
    std::atomic<u32> prtEnable; // logs how long each picture takes
    std::atomic<u32> saveYuv;
    OCR_SOURCE sources[OCR_SRC_MAX];
    dsp::Schedule schedule;
    SAL_FRAME_BUF image; // the engine's
    SAL_FRAME_BUF frame; // the camera's
    pthread_t thread;
    u32 dumps;
    SAL_MUTEX *lock; // of start, stop and schedule; NULL before the module's start
};

constinit OCR_DRV_CTRL ctrl = {};

// --- Work ----------------------------------------------------------------------------------------

void readText(u32 source)
{
    OCR_SOURCE &src = ctrl.sources[source];
    dsp::LentPicture picture(src.DupHandle, ctrl.frame);
    if (!picture.isThere()) {
        LOG_INFO("ocr get frame err i %d", source);
        return;
    }
    if (dsp::copyMiddle(ctrl.frame, ctrl.image) != 0) {
        LOG_ERROR("Ocr_drvScale error!");
        return;
    }
    const u64 begin = dsp::Schedule::now();
    const u32 texts = dsp::textResults;
    if (OcrHal_Process(&ctrl.image) == 0)
        src.processed++;
    src.recognised += dsp::textResults - texts;
    if (ctrl.prtEnable)
        LOG_INFO("ocr cost time %d", u32(dsp::Schedule::now() - begin));
    if (ctrl.saveYuv)
        dsp::savePicture("ocr", ctrl.dumps++, ctrl.image.width, ctrl.image.height,
                         {ctrl.image.virAddr[0], ctrl.image.bufLen});
}

bool isDue()
{
    dsp::MutexGuard guard(ctrl.lock);
    return ctrl.schedule.takeDue();
}

void *Ocr_drvThrMain(void *)
{
    ENTER_THREAD("Ocr_drvThrMain");
    for (;; SAL_msleep(pollPause)) {
        if (!isDue())
            continue;
        for (u32 source = 0; source < OCR_SRC_MAX; source++)
            if (ctrl.sources[source].running)
                readText(source);
    }
}

// --- Creation, which goes on where a failed one stopped ------------------------------------------

i32 Ocr_drvDupHandle()
{
    VIDEO_MATRIX_INFO camera;
    if (!dsp::readSource(camera))
        return -1;
    auto &[visible, usb] = ctrl.sources;
    DUP_OUT_ATTR attr = {.width = OCR_SIDE, .height = OCR_SIDE};
    if (!BoardTypeParse_IsBindVprc()) // else it is upright already
        attr.dir = camera.rotation;
    if (dsp::openSlowChannel(visible.DupHandle, SYSTEM_MOD_ID_OCR, OCR_SRC_VISIBLE, attr,
                             dsp::middleOf(camera, OCR_SIDE, OCR_SIDE)) != 0)
        return -1;
    if (SystemPrm_isDevSupportUsbCam() != 0)
        return 0;
    // All of it: the middle is cut out afterwards.
    return dsp::openSlowChannel(usb.DupHandle, SYSTEM_MOD_ID_OCR, OCR_SRC_USB,
                                {.width = 1600, .height = 1200});
}

i32 Ocr_drvCreate()
{
    if (ctrl.created)
        return 0;
    if (i32 result = OcrHal_EngineInit()) {
        LOG_ERROR("ret %d", result);
        return -1;
    }
    if (i32 result = ctrl.image.virAddr[0] ? 0 : OcrHal_MemAlloc(&ctrl.image)) {
        LOG_ERROR("ret %d", result);
        return -1;
    }
    if (Ocr_drvDupHandle() != 0) {
        LOG_ERROR("dup hdl create failed!");
        return -1;
    }
    ctrl.schedule.period = 1000 / pace;
    ctrl.created = 1;
    return 0;
}

/** The source that a command means; NULL when there is none. */
OCR_SOURCE *sourceOf(const OCR_PARAM *param)
{
    const u32 source = param ? param->srcCam : u32(OCR_SRC_VISIBLE);
    if (source >= OCR_SRC_MAX) {
        LOG_ERROR("OCR_SRC_MAX < srcCam %u", source);
        return nullptr;
    }
    if (!ctrl.lock) {
        LOG_ERROR("ocr is not inited");
        return nullptr;
    }
    return &ctrl.sources[source];
}

// --- Debug commands ------------------------------------------------------------------------------

void showStatus()
{
    const auto &[visible, usb] = ctrl.sources;
    LOG_INFO("visPrCnt\tusbPrCnt\t\tvisRecCt\tusbRecCt\tproceFps");
    LOG_INFO("%8d\t%8d\t%8d\t%8d\t%8d\t", visible.processed.load(), usb.processed.load(),
             visible.recognised.load(), usb.recognised.load(), pace);
}

void setSaving(u32 flag)
{
    ctrl.saveYuv = flag;
    LOG_INFO("ocr save flag %d", flag);
}

void setLogging(u32 flag)
{
    ctrl.prtEnable = flag;
    LOG_INFO("prtEnable flag %d", flag);
}

constexpr dsp::ShellRow commands[] = {
    {"info", 1, dsp::withWords<showStatus>, nullptr,
     "dspinfo ocr:info                              :    ocr run status\n"},
    {"save", 2, dsp::withWords<setSaving>, nullptr,
     "dspinfo ocr:save                              :    save ocr yuv\n"},
    {"log", 2, dsp::withWords<setLogging>, nullptr,
     "dspinfo ocr:log                               :    ocr log control\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "cmd not support"};

} // namespace

i32 Ocr_drvInit()
{
    if (ctrl.lock) {
        LOG_WARN("ocr already inited!");
        return 0;
    }
    return SAL_mutexCreate(SAL_MUTEX_NORMAL, &ctrl.lock);
}

i32 Ocr_drvStart(const OCR_PARAM *param)
{
    OCR_SOURCE *source = sourceOf(param);
    if (!source)
        return -1;
    dsp::MutexGuard guard(ctrl.lock);
    if (Ocr_drvCreate() != 0) {
        LOG_ERROR("Ocr_drvCreate err !!!");
        return -1;
    }
    if (!source->DupHandle) {
        LOG_ERROR("the board has no USB camera");
        return -1;
    }
    if (!ctrl.thread &&
        SAL_thrInheritCreate(&ctrl.thread, Ocr_drvThrMain, dsp::middlePriority(), 0, nullptr) != 0)
        return -1;
    ctrl.schedule.restart();
    if (source->running.exchange(1))
        LOG_WARN("ocr is Running !!!");
    return 0;
}

i32 Ocr_drvStop(const OCR_PARAM *param)
{
    OCR_SOURCE *source = sourceOf(param);
    if (!source)
        return -1;
    dsp::MutexGuard guard(ctrl.lock);
    source->running = 0;
    return 0;
}

i32 Ocr_drvSetPrm(const OCR_PARAM *)
{
    return 0;
}

i32 Ocr_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Ocr_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}
