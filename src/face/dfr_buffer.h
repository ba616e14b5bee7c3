// The buffers that carry moments through the face pipeline, and the block that its stages share.
//
// A moment is a picture of each camera. Five buffers are on their way at once:
//
//     stage                 takes from            passes on to
//     status                pstEmptyQue           MainThQue
//     main                  MainThQue             engine, then BmThQue when there are persons
//     engine's callback                           CbFdThQue when there are faces; with none to
//                                                 recognise pstEncParallelThQue and Cb1vNThQue, too
//     detection callback    CbFdThQue             host
//     recognition           BmThQue               pstEncParallelThQue, pstParallelThQue, engine
//     engine's callback                           Cb1vNThQue, for each feature of a person
//     snapshots             pstEncParallelThQue
//     liveness              pstParallelThQue
//     recognition callback  Cb1vNThQue            host, when all three are done with a person
//
// Who owns a buffer
//   Each stage that works on it and each entry of a queue is a user of the buffer; the status
//   thread, which takes a free one (takeFree), is the first. passOn and deliver add a user and
//   queue; release, the last act of every stage, takes one away, and the last of all makes the
//   buffer free. So no stage asks who else is still at work or gives a buffer back for others, and
//   none touches it after its release. A stage that can't or need not go on just releases.
//   Whoever has called the engine (DfrHal_Process) is a user until the engine has let go of the
//   pictures: the call returns no earlier, for the last feature too. So the engine's callbacks,
//   which run meanwhile, need no use of their own and may pass the buffer on.
//
// Who writes what
//   Status thread and engine fill the moment (pictures, faces, persons) before they pass it on;
//   then nobody changes it any more. What comes later has one writer for each field: in a person's
//   record the engine's callback writes feature, match, helmet and code, the liveness stage
//   liveness and distance, the snapshot stage the three pictures, and the recognition callback the
//   rest, once the person's work is done and the results are there. Times are written before the
//   buffer is passed on or the work reported.
//   Users, open work and the engine's progress are guarded by the buffer's lock: report changes
//   them, await waits for them.
//
// Locks of the driver block
//   startLock    start and stop commands, and whoever else replaces the inserted pictures, which
//                parks the status thread meanwhile; taken before all others
//   engineLock   the creation of the engine, which picture modelling starts, too
//   lock         settings, pacing, statistics, last result: as long as it takes to copy them
//   faceLock     the published face list, likewise
//   encodeLock   the staging frame, until its picture is coded
//   Whoever holds one of the last three, or a buffer's lock, takes no other lock of the pipeline,
//   calls no host, and waits for neither cameras nor engine.
#pragma once

#include <pthread.h>

#include <array>
#include <atomic>
#include <mutex>

#include "dsp/face.h"
#include "face/dfr_drv.h"
#include "platform/clock.h"
#include "platform/frame.h"
#include "platform/queue.h"
#include "platform/worker.h"
#include "soc/face_graphs.h"
#include "vproc/dup_chan.h"

constexpr u32 DFR_BUFFER_NUM = 5;
constexpr u32 DFR_PERSON_MAX = 5;    // and faces for each camera
constexpr u32 DFR_DELIVERY_MAX = 10; // of a moment: two features for each person
constexpr u32 DFR_TEXT_LEN = 32;

enum DFR_CAMERA : u32 { DFR_VISIBLE, DFR_INFRARED, DFR_CAMERA_NUM };

// --- Faces ---------------------------------------------------------------------------------------

constexpr u32 DFR_UNPAIRED = 5;

/** A face in a camera's picture. One that is not there is all zero but for its pair. */
struct DfrFaceRec {
    u32 pair; // the same face in the other camera's list, or DFR_UNPAIRED
    NORM_RECT rect;
    SAL_VideoPoint points[5]; // eyes, nose, corners of the mouth
    u32 eyeDist;              // pixels at recognition size; 0: not yet known
    u32 trackId;
};

/** As the host gets it. */
constexpr DFR_FACE_POS hostFace(const DfrFaceRec &face)
{
    const auto &points = face.points;
    return {face.rect, {points[0], points[1]}, {points[3], points[4]}, points[2]};
}

/** The faces of one camera. */
struct CABLIC_FACE_LIST {
    u32 faceNum;
    DfrFaceRec faces[DFR_PERSON_MAX];
};

/** A person to recognise, filled by the engine layer. Arrays by camera. */
struct DFR_BM_PERSON {
    DfrFaceRec face[DFR_CAMERA_NUM]; // the missing partner of an unpaired face is empty, unpaired
    SOC_FACE_RECORD landmarks[DFR_CAMERA_NUM];
    SOC_FACE_QUALITY quality[DFR_CAMERA_NUM]; // eye distance at recognition size
    SOC_FACE_ATTRIBUTE attribute;
    u32 frame[DFR_CAMERA_NUM]; // of stBufPrms, from which the feature is taken
    u32 faceIdx;               // in the list of the primary camera
    u32 primary;               // the camera of the first feature
    u32 featureNum;            // 1 or 2: then of the other camera, too
    u8 feature[DFR_CAMERA_NUM][DFR_FEATURE_MAX];
    u32 featureLen[DFR_CAMERA_NUM]; // 0: none
    float sameness;                 // of both features; written before `processed` becomes 2
    float livenessScore;            // of the engine
    u32 processed;                  // features that the engine is done with; under the lock
    u32 received;                   // by the recognition callback
};

// --- Settings ------------------------------------------------------------------------------------

enum DFR_DEPTH_MODE : u32 { DFR_DEPTH_CLOSE, DFR_DEPTH_1VN, DFR_DEPTH_ONLY_FD };

constexpr u32 DFR_HAL_LOG_CODE = 6;      // of halLog; below it prints of the proc type
constexpr u32 DFR_HAL_LOG_FRAMES = 7;    // writes pictures in which faces are sought
constexpr u32 DFR_HAL_LOG_LANDMARKS = 8; // writes pictures with the face's place
constexpr u32 DFR_DRV_LOG_STATE = 4;     // of drvLog
constexpr u32 DFR_DRV_LOG_RESULT = 5;
constexpr u32 DFR_DRV_LOG_TIMES = 6;
constexpr u32 DFR_DRV_LOG_EXPOSURE = 8;
constexpr u32 DFR_DRV_LOG_FRAMES = 9;

/**
 * What board, host and debug shell have set. Each moment and each modelled picture works with a
 * copy, so that a change holds from the next one on.
 */
struct DFR_IN_PROP {
    // The board, since the first start.
    u32 camNum;     // since the library's start
    u32 isPortrait; // sides exchanged, since the cameras are turned by 90 or 270 degrees
    u32 twortion;   // 1: recognition pictures are larger than those in which faces are sought

    // The start command.
    u32 isNight;  // 1: the infrared camera seeks faces
    u32 fdNum;    // people at once
    u32 depthMod; // DFR_DEPTH_MODE
    DFR_FACE_QUALITY_PRM quality;
    u32 isSnapshotOff[DFR_CAMERA_NUM];
    u32 facePicture;
    u32 detectWord;
    u32 hasNoFeature; // DFR_RUN_NO_FEATURE

    // Pairing of the cameras' faces.
    u32 cablicOwn; // the cameras are calibrated
    u32 cablicUse;
    u32 cabEnable; // both, as far as liveness allows

    u32 isOpenFaceLd;
    i32 solidType; // DFR_LD_TYPE
    u32 eScene;
    u32 liveLevel; // 0 lenient to 2 strict
    u32 LdIdx;

    DfrRoiRect roi;
    u32 helmetCtrl;  // 1: look for one
    float faceScore; // least of a face to recognise
    DfrPicCbCtrl pictures;
    Dfr1vNSimThreshold match;
    u32 insertFrm; // 1: pictures take the cameras' place

    // The debug shell.
    u32 encQuality; // of JPEGs; 0: as ever
    u32 halLog[9];
    u32 drvLog[10];
};

/** Before the host has said anything. */
constexpr DFR_IN_PROP defaultFaceSettings()
{
    DFR_IN_PROP prop = {};
    prop.fdNum = 1;
    prop.quality.pitch = prop.quality.yaw = prop.quality.roll = 90;
    prop.cablicUse = 1;
    prop.solidType = DFR_LD_NONE;
    prop.roi.rect = {0, 0, 1, 1};
    return prop;
}

// --- Buffers -------------------------------------------------------------------------------------

/** What the engine layer needs of every buffer that it gets: of live moments, pictures, codes. */
struct DfrEngBuffer {
    u32 frameId;
    DFR_IN_PROP prop;
    std::atomic<u32> engcb; // step of the engine's callback, for the debug tables
};

enum DFR_FRAME : u32 {
    VIS_BASE, // in which faces are sought
    VIS_MID,  // for recognition
    VIS_LIVE, // for liveness
    NIR_BASE,
    NIR_MID,
    NIR_LIVE,
    VIS_HELMET, // the face with a margin
    DFR_FRAME_NUM,
};

/** Moments of the timeline, in milliseconds since the buffer was taken. 0: not there. */
enum DFR_TIME : u32 {
    DFR_TIME_GET,     // pictures borrowed
    DFR_TIME_COPY,    // and paired
    DFR_TIME_MAIN,    // taken by the main thread
    DFR_TIME_TRK,     // faces found
    DFR_TIME_LM,      // and judged
    DFR_TIME_BACK,    // by the engine's callback, before it passes the buffer on
    DFR_TIME_FDWHOLE, // taken by the detection callback
    DFR_TIME_FDAPP,   // host has the faces
    DFR_TIME_BUFF2BM, // taken by the recognition thread
    DFR_TIME_WHOLE,   // before the host gets a person
    DFR_TIME_1VNBACK, // and after
    DFR_TIME_NUM,
};

/** The same for a person. */
struct DFR_PERSON_TIMES {
    u32 bmStart;
    u32 bmEnd;
    u32 callback;
    u32 liveStart;
    u32 liveEnd;
    u32 depthStart;
    u32 depthEnd;
    u32 encStart;
    u32 encEnd;
};

/** How a camera took its picture; only with recognition. */
struct DFR_CAMERA_STATE {
    char time[64];
    u32 gain;
    u32 sharp;
    u32 wdr; // 1 on
};

struct DFR_MOMENT {
    u64 start;       // when the buffer was taken, milliseconds
    u64 captureTime; // milliseconds since 1970
    DFR_CAMERA_STATE camera[DFR_CAMERA_NUM];
    u32 pictureId;  // of the host's pictures; 0 for those of the cameras
    u32 needBm;     // 1: with recognition pictures
    u32 fdSingle;   // 1: only one camera's picture goes to the engine
    u64 bmInterval; // at which persons are recognised, milliseconds

    CABLIC_FACE_LIST faces[DFR_CAMERA_NUM];
    u32 qsFilted; // 1: there were faces, but none good enough
    u32 bmNum;
    DFR_BM_PERSON persons[DFR_PERSON_MAX];
    u32 engPerson; // whose feature the engine works on; only its callback counts on

    DFR_1VN_RESULT results[DFR_PERSON_MAX];
    DFR_PERSON_TIMES times[DFR_PERSON_MAX];
};

/** Work on a person that goes on beside the engine's. */
enum DFR_WORK : u32 { DFR_WORK_SNAPSHOT, DFR_WORK_LIVENESS, DFR_WORK_NUM };

/** Texts for the debug tables: who has the buffer, and how far each stage is. */
enum DFR_TEXT : u32 {
    DFR_TEXT_HOLDER,
    DFR_TEXT_COPY,
    DFR_TEXT_DETECT,
    DFR_TEXT_BM,
    DFR_TEXT_SNAPSHOT,
    DFR_TEXT_LIVENESS,
    DFR_TEXT_1VN,
    DFR_TEXT_NUM,
};

struct DfrBuffer;

/** An entry of Cb1vNThQue: one result of a person. */
struct DFR_DELIVERY {
    DfrBuffer *buf;
    u32 person;
};

struct DfrBuffer : DfrEngBuffer {
    u32 bufIdx;
    SAL_FRAME_BUF stBufPrms[DFR_FRAME_NUM];
    DFR_JPEG snapshot[DFR_CAMERA_NUM]; // room for the whole pictures; length is its size
    // Pictures lent by the cameras, until the buffer is taken again.
    SAL_FRAME_BUF lentBase[DFR_CAMERA_NUM];
    SAL_FRAME_BUF lentLive[DFR_CAMERA_NUM];
    bool hasBase[DFR_CAMERA_NUM];
    bool hasLive[DFR_CAMERA_NUM];

    DFR_MOMENT moment; // cleared when the buffer is taken
    std::atomic<u32> times[DFR_TIME_NUM];

    std::mutex lock; // of all that follows, and of DFR_BM_PERSON::processed
    pthread_cond_t changed = PTHREAD_COND_INITIALIZER;
    u32 users;
    bool isPending[DFR_WORK_NUM][DFR_PERSON_MAX];
    u32 deliveryNum;
    DFR_DELIVERY deliveries[DFR_DELIVERY_MAX];
    char texts[DFR_TEXT_NUM][DFR_TEXT_LEN];
};

// --- The driver block ----------------------------------------------------------------------------

enum DFR_THREAD : u32 {
    DFR_THREAD_MAIN,
    DFR_THREAD_STATUS,
    DFR_THREAD_CALLBACK,
    DFR_THREAD_CALLBACK_1VN,
    DFR_THREAD_BM,
    DFR_THREAD_PARALLEL,
    DFR_THREAD_ENC,
    DFR_THREAD_NUM,
};

struct DFR_SIZE {
    u32 width;
    u32 height;
};

/** Absolute schedule: moment n is due at base + n × interval. */
struct DFR_PACING {
    u64 base; // milliseconds, as the intervals
    u32 fdCount;
    u32 bmCount;
    u64 fdInterval;
    u64 bmInterval;
};

/** What moments have cost since the last start: averages of the timeline. */
struct DFR_STATISTICS {
    u32 sendCnt;
    u32 sum[DFR_TIME_NUM];
    u32 count[DFR_TIME_NUM];
};

struct DFR_DRV {
    std::atomic<u32> runStatus = DFR_RUN_STOPPED;
    std::atomic<u32> sendfailcnt; // refused submissions since the last start
    std::atomic<u32> qsFilted;    // this and the next two: of the newest moment, for the overlay
    std::atomic<u32> needBm;
    std::atomic<u32> bmNum;
    std::atomic<const char *> step[DFR_THREAD_NUM] = {"", "", "", "", "", "", ""};

    std::mutex lock;
    DFR_IN_PROP pstCurInProp = defaultFaceSettings();
    DFR_PACING pacing;
    DFR_STATISTICS statistics;
    DFR_1VN_RESULT lastResult;

    std::mutex faceLock;
    DFR_FACE_PRM faceList;
    bool isListNew;
    std::atomic<u32> rotation; // of the cameras, quarter turns

    std::mutex encodeLock;
    SAL_FRAME_BUF staging; // 1920 × 1080, for pictures that the encoder can't take in place

    std::mutex startLock;
    std::mutex engineLock;
    // Below: written by the first start, before there are threads.
    SAL_QUE *pstEmptyQue;
    SAL_QUE *MainThQue;
    SAL_QUE *CbFdThQue;
    SAL_QUE *BmThQue;
    SAL_QUE *pstEncParallelThQue;
    SAL_QUE *pstParallelThQue;
    SAL_QUE *Cb1vNThQue;      // of DFR_DELIVERY
    dsp::Worker statusThread; // rests while the pipeline is stopped
    u32 camChn[DFR_CAMERA_NUM];
    DFR_SIZE baseSize;    // of pictures in which faces are sought; sizes are those after the turn
    DFR_SIZE visibleSize; // of recognition pictures
    DFR_SIZE infraredSize;
    DUP_CHAN_HANDLE *baseChn[DFR_CAMERA_NUM];
    DUP_CHAN_HANDLE *liveChn[DFR_CAMERA_NUM];
    DFR_JPEG pictures; // room for those that the host asks for with a result

    // The status thread's; parked, those of whoever has startLock.
    u32 insertType; // DFR_INSERT_TYPE
    SAL_FRAME_BUF insertFrames[DFR_CAMERA_NUM];
    u32 insertId;
};

extern DfrBuffer g_dfrBuffers[DFR_BUFFER_NUM];

extern "C" DFR_DRV *Dfr_drvGetDrvInfo();

namespace dsp {

/**
 * Begins a moment: a free buffer with the present settings, all else cleared. NULL when all are on
 * their way. For the status thread, which returns the pictures that the buffer still has.
 */
DfrBuffer *takeFree();

/** Gives the buffer to one more stage. -1 when the queue is full: then that stage is left out. */
i32 passOn(SAL_QUE *queue, DfrBuffer &buf);

/** The same for a result of a person, on its way to the recognition callback. */
i32 deliver(DfrBuffer &buf, u32 person);

/** Waits for the next moment that a stage gets; the stage is a user of it. NULL when that fails. */
DfrBuffer *awaitNext(SAL_QUE *queue);

/** The same for the newest one: older ones are released, with this text for the debug tables. */
DfrBuffer *awaitNewest(SAL_QUE *queue, const char *outdated);

/** The caller is done with the buffer. The last one frees what was not sent, and the buffer. */
void release(DfrBuffer &buf);

/** Changes what other stages wait for. */
template <typename Change>
void report(DfrBuffer &buf, Change change)
{
    std::lock_guard guard(buf.lock);
    change();
    pthread_cond_broadcast(&buf.changed);
}

/** Waits for what others report; whether it has come in time. */
template <typename Condition>
bool await(DfrBuffer &buf, Condition condition, u32 milliseconds = SAL_WAIT_FOREVER)
{
    std::lock_guard guard(buf.lock);
    const bool isEndless = milliseconds == SAL_WAIT_FOREVER;
    const timespec end = isEndless ? timespec{} : deadlineAfter(milliseconds);
    int error = 0;
    while (!condition() && error == 0)
        error = isEndless ? pthread_cond_wait(&buf.changed, buf.lock.native_handle())
                          : pthread_cond_clockwait(&buf.changed, buf.lock.native_handle(),
                                                   CLOCK_MONOTONIC, &end);
    return condition();
}

/** Milliseconds since the moment began. */
u32 elapsed(const DfrBuffer &buf);

void setText(DfrBuffer &buf, DFR_TEXT text, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
std::array<char, DFR_TEXT_LEN> getText(DfrBuffer &buf, DFR_TEXT text);

} // namespace dsp
