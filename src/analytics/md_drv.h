// Motion detection in the cameras' pictures: its state, and the operations of its channels. Called
// by md_tsk, the cameras before they stop, the faces of streams and the debug overlay.
#pragma once

#include <atomic>

#include "dsp/analytics.h"
#include "platform/frame.h"
#include "platform/mutex.h"
#include "platform/worker.h"
#include "soc/analytics.h"
#include "vproc/dup_chan.h"

constexpr u32 MD_CHN_MAX = 2; // the visible and the infrared camera
constexpr u32 MD_LEVELS = 7;

enum MD_ALG_TYPE : u32 {
    MD_ALG_NONE,
    MD_ALG_SENSOR, // the sensor's own detector
    MD_ALG_SMD,
    MD_ALG_MTD, // the motion library
};

/** The steps of a channel, for the status table. */
enum MD_STATUS : u32 {
    MD_STATUS_INITIALISED,
    MD_STATUS_CREATED,
    MD_STATUS_STARTED,
    MD_STATUS_CYCLE,
    MD_STATUS_WORKS,
    MD_STATUS_AWAITS_FRAME,
    MD_STATUS_HAS_FRAME,
    MD_STATUS_IN_LIBRARY,
    MD_STATUS_COMPARED,
    MD_STATUS_IN_CALLBACK,
    MD_STATUS_REPORTED,
    MD_STATUS_FRAME_RETURNED,
    MD_STATUS_STOPPED,
};

/** A camera's detection on the sensor. */
struct MD_SENSOR_INFO {
    u32 level;
    u32 result;           // the sensor's last motion word
    DATE_TIME enableTime; // last start or stop
    u32 curStatus;        // MD_STATUS
    u32 debug;
    u32 saveYuv; // there are no pictures
    u32 mark;    // steps passed in this cycle
};

struct MTD_ALG_CTX {
    void *handle;
    MTD_SIZE size;
    MTD_PICTURES pictures;
    u32 level; // 0 the most sensitive, to 6
};
static_assert(sizeof(MTD_ALG_CTX) == 56);

/** What has moved in a picture. */
struct MD_RESULT {
    u32 count; // blocks
    MD_GRID grid;
};

/** A camera's detection in its pictures. */
struct MD_DEV_INFO {
    std::atomic<u32> created;
    std::atomic<u32> enable;
    MTD_ALG_CTX *alg; // NULL until the first level or start
    DUP_CHAN_HANDLE *DupHandle;
    i32 (*proc)(u32 chan, const u8 *luma, MD_RESULT *result);
    u32 interval;
    u32 runCnt; // pictures since the last start
    u32 result; // blocks that moved in the newest picture
    DATE_TIME createTime;
    DATE_TIME enableTime; // last start or stop
    u32 curStatus;        // MD_STATUS
    u32 debug;
    u32 saveYuv;
    u32 mark;           // steps passed in this cycle
    dsp::Worker thread; // rests while detection is stopped
    SAL_FRAME_BUF frame;
    u64 lastPicture;    // microseconds; 0 after a start
    SAL_MUTEX *prmLock; // of level, start and stop
    SAL_MUTEX *frmLock; // held while a picture is out or awaited; taken after prmLock
};

struct MD_DRV_CTRL {
    SAL_MUTEX *lock; // of every start; NULL on boards without motion detection
    u32 algType;     // MD_ALG_TYPE
    dsp::Worker sensorThread;
    u32 sensorEnable; // for both cameras
    MD_SENSOR_INFO sensor[MD_CHN_MAX];
    MD_DEV_INFO dev[MD_CHN_MAX];
    u32 lastCbTime; // milliseconds, of the last event
    u32 curTime;
    i32 dayOrNight; // 0 night
};

/** What streams tell about motion. */
struct MD_RET_PRM {
    float values[2];
    u32 count; // always 0
    NORM_RECT rects[30];
    char type[32];
};

extern "C" {
/** The least measure of a moving block, by level. */
extern const u32 uiMtdAlgLevel[MD_LEVELS];

i32 Md_drvInit();
MD_DRV_CTRL *Mtd_drvGetDrvCtrl();

// While the lock is held, motion detection takes no picture of the camera. A board without motion
// detection has nothing to lock: 0.
i32 ZorMd_drvFrmDemuxCreate(u32 chan);
i32 ZorMd_drvFrmDemuxLock(u32 chan);
i32 ZorMd_drvFrmDemuxUnlock(u32 chan);

i32 ZorMd_drvCreate(u32 chan);
i32 ZorMd_drvSetPrm(u32 chan, const MD_PARAM *prm);
i32 ZorMd_drvStart(u32 chan); // while the other one is stopped
i32 ZorMd_drvStop(u32 chan);

i32 ZorMd_drvCreateDupHandle(u32 chan);
i32 ZorMd_drvDeleteDupHandle(u32 chan);
/** Kept for its name. */
i32 ZorMd_drvGetDupHandle(u32 chan, DUP_CHAN_HANDLE *handle); // uses the caller's own channel

/** Of the sensor's detector, while that is in use. */
i32 ZorMd_drvGetMdRetPrm(MD_RET_PRM *prm);
}

namespace dsp {

/** Sends an event to the host. The caller holds no lock and no picture. */
void sendMotion(u32 chan, MD_GRID &grid);

} // namespace dsp
