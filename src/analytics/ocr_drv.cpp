#include "analytics/ocr_drv.h"

#include <atomic>

#include "analytics/lent_picture.h"
#include "analytics/ocr_hal.h"
#include "analytics/schedule.h"
#include "platform/log.h"
#include "platform/mutex.h"
#include "platform/worker.h"
#include "system/capabilities.h"
#include "system/shell_table.h"
#include "vproc/shared_channel.h"

LOG_SOURCE("DSP_FRAME_OUT", "ocr_drv");

namespace {

constexpr u32 pace = 1; // pictures a second
constexpr u32 cameras[OCR_SRC_MAX] = {0, 2};

struct OCR_SOURCE {
    std::atomic<u64> since; // microseconds, of the last start; 0 while it is stopped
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
    dsp::Worker thread;  // rests while all sources are stopped
    u32 dumps;
    SAL_MUTEX *lock; // of start, stop and schedule; NULL before the module's start
};

constinit OCR_DRV_CTRL ctrl = {};

// --- Work ----------------------------------------------------------------------------------------

void readText(u32 source)
{
    OCR_SOURCE &src = ctrl.sources[source];
    const u64 since = src.since;
    if (since == 0 || dsp::takeMiddle(cameras[source], since, ctrl.image) != 0 ||
        src.since != since) // a stop has come meanwhile
        return;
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

/** Milliseconds until the next pictures are due; 0 when they are. */
u32 nextPause()
{
    dsp::MutexGuard guard(ctrl.lock);
    const auto &[visible, usb] = ctrl.sources;
    return visible.since || usb.since ? ctrl.schedule.takeDue() : SAL_WAIT_FOREVER;
}

void *Ocr_drvThrMain(void *)
{
    ENTER_THREAD("Ocr_drvThrMain");
    for (u32 pause = 0; ctrl.thread.turn(pause);) {
        pause = nextPause();
        for (u32 source = 0; pause == 0 && source < OCR_SRC_MAX; source++)
            readText(source);
    }
    return nullptr;
}

// --- Creation, which goes on where a failed one stopped ------------------------------------------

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
    ctrl.schedule.period = 1000 / pace;
    if (ctrl.thread.start(Ocr_drvThrMain, nullptr, {.create = SAL_thrInheritCreate}) != 0)
        return -1;
    ctrl.created = 1;
    return 0;
}

/** The source that a command means; OCR_SRC_MAX when there is none. */
u32 sourceOf(const OCR_PARAM *param)
{
    const u32 source = param ? param->srcCam : u32(OCR_SRC_VISIBLE);
    if (source >= OCR_SRC_MAX)
        LOG_ERROR("OCR_SRC_MAX < srcCam %u", source);
    else if (source == OCR_SRC_USB && !dsp::hasUsbCamera())
        LOG_ERROR("the board has no USB camera");
    else if (!ctrl.lock)
        LOG_ERROR("ocr is not inited");
    else
        return source;
    return OCR_SRC_MAX;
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
    const u32 source = sourceOf(param);
    if (source == OCR_SRC_MAX)
        return -1;
    dsp::MutexGuard guard(ctrl.lock);
    if (Ocr_drvCreate() != 0 || dsp::openSharedChannel(cameras[source], SYSTEM_MOD_ID_OCR) != 0) {
        LOG_ERROR("Ocr_drvCreate err !!!");
        return -1;
    }
    ctrl.schedule.restart();
    std::atomic<u64> &since = ctrl.sources[source].since;
    if (since)
        LOG_WARN("ocr is Running !!!");
    else
        since = hd_gettime_us();
    ctrl.thread.wake();
    return 0;
}

i32 Ocr_drvStop(const OCR_PARAM *param)
{
    const u32 source = sourceOf(param);
    if (source == OCR_SRC_MAX)
        return -1;
    dsp::MutexGuard guard(ctrl.lock);
    ctrl.sources[source].since = 0;
    dsp::leaveSharedChannel(cameras[source], SYSTEM_MOD_ID_OCR);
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
