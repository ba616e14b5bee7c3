// A device of 2D-code recognition, and the two recognisers: a library, and on the ID-card reader
// its face engine. For qr_drv and its sources.
#pragma once

#include <atomic>

#include "analytics/schedule.h"
#include "dsp/analytics.h"
#include "platform/frame.h"
#include "platform/mutex.h"
#include "platform/worker.h"

constexpr u32 QR_DEV_MAX = 2; // hosts use the first one

enum QR_ANSWER : i32 { QR_FAILED = -1, QR_NO_CODE, QR_CODE };

struct QR_TDCL_CTX;

struct QR_DEV_INFO {
    u32 created;
    std::atomic<u64> since[QR_SRC_MAX]; // microseconds, of the last start; 0 while it is stopped
    QR_TDCL_CTX *qrInfo;                // of the 2D-code library
    SAL_FRAME_BUF image;                // the searched part of a picture: the thread's alone
    QR_ANSWER (*proc)(QR_DEV_INFO &dev, CODE_RESULT &code);
    dsp::Schedule schedule;
    dsp::Worker thread; // rests while all sources are stopped
    SAL_MUTEX *lock;    // of start, stop and schedule; NULL before the module's start
};

/** Since the start of the process. */
struct QR_STATUS {
    u32 algoType; // 1: the face engine reads the codes
    u32 recog[QR_SRC_MAX];
    u32 proce[QR_SRC_MAX];  // searched pictures
    u32 recCnt[QR_SRC_MAX]; // codes
    u32 proceFps;
};

extern QR_STATUS g_stQrStatus;

extern "C" {
// Creation goes on where a failed one stopped.
i32 Qr_drvTdcrCreate(QR_DEV_INFO &dev);
QR_ANSWER Qr_drvTdcrProc(QR_DEV_INFO &dev, CODE_RESULT &code);

// In face/, with its engine.
i32 Qr_drvIdrCreate(QR_DEV_INFO &dev);
QR_ANSWER Qr_drvIdrProc(QR_DEV_INFO &dev, CODE_RESULT &code);
i32 Qr_drvIdrProcLog(u32 flag);
}

namespace dsp {

/** Not every board starts the module; a refusal is logged. */
bool hasCodeReader();

/** Writes the searched image, while that is switched on. */
void saveSearched(const SAL_FRAME_BUF &image);

} // namespace dsp
