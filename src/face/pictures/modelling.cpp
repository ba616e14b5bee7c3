// Takes the host's pictures, and has the two threads that work on them. Two can be on their way:
// the next one is read while the engine learns the face of the last one.
#include "face/pictures/modelling.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "encode/jpeg_drv.h"
#include "face/dfr_settings.h"
#include "face/pictures/bm_debug.h"
#include "face/pictures/decode_buffer.h"
#include "face/pictures/model_building.h"
#include "face/pictures/model_pacing.h"
#include "face/pictures/model_result.h"
#include "face/pictures/picture_engine.h"
#include "face/pictures/picture_reader.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

// The queues carry addresses of these elements. Once created, a buffer is either in one queue or
// in the hands of one thread, which is why its fields are written without a lock.
BmBufInfo buffers[BM_BUFFER_NUM];

/** What the first request makes. What has failed is made by the next one. */
struct {
    std::mutex lock;
    // This and threadNum count what is complete, and are also the index at which the next attempt
    // goes on.
    u32 bufferNum;
    u32 threadNum;
    SAL_QUE *emptyQue;
    SAL_QUE *decQue;
    SAL_QUE *engQue;
} service;

// Atomic, because several callers can fill buffers of their own at the same time.
std::atomic<u32> requestNum;

struct {
    // Apart from the service's lock, so that a registration needn't wait for a set-up under way.
    std::mutex lock;
    BM_REGISTRATION next; // for the next accepted request
} registered;

/** Whether this is one of the service's own threads, which no command may keep waiting. */
thread_local bool isServiceThread;

// --- Buffers -------------------------------------------------------------------------------------

BmBufInfo *awaitBuffer(SAL_QUE *queue, u32 timeout = SAL_WAIT_FOREVER)
{
    // A queue entry is a buffer's address in a u32, so this relies on addresses of 32 bits.
    // nullptr stands for a get that failed or timed out.
    u32 value = 0;
    return SAL_queGet(queue, &value, timeout) == 0 ? reinterpret_cast<BmBufInfo *>(value) : nullptr;
}

void pass(SAL_QUE *queue, BmBufInfo &buf, const char *stage)
{
    // The fields are set before the put: once the buffer is queued, another thread may already be
    // working on it.
    buf.stage = stage;
    buf.isUsed = queue != service.emptyQue;
    SAL_quePut(queue, reinterpret_cast<u32>(&buf), SAL_NO_WAIT); // each has room for all buffers
}

// May be called again for the same index after a failure. Memory that the buffer already has is
// kept, and it enters the empty queue only when it is complete.
i32 createBuffer(u32 index)
{
    constexpr DFR_SIZE size = {BM_FRAME_SIDE, BM_FRAME_SIDE};
    BmBufInfo &buf = buffers[index];
    if (!buf.picture)
        buf.picture = static_cast<u8 *>(SAL_memAlloc(BM_PICTURE_MAX, "DfrImg"));
    if (!buf.picture) {
        LOG_ERROR("want size %d fail!!!", BM_PICTURE_MAX);
        return -1;
    }
    if (!buf.frame.virAddr[0] && DfrHal_PhyAllocBuf(&buf.frame, &size, DFR_ALLOC_MEDIA) != 0) {
        LOG_ERROR("downimage buf error i %d", index);
        return -1;
    }
    dsp::lendEngineFrames(buf);
    pass(service.emptyQue, buf, "");
    return 0;
}

// --- Threads -------------------------------------------------------------------------------------

/** 0, or -1 with the result code of the failure. */
i32 readPicture(BmBufInfo &buf)
{
    // Stands for a failure of the engine or the encoder. The readers further down put a code of
    // their own in its place when they fail.
    buf.code = BM_NO_MODEL;
    if (Dfr_drvImageEngInit() != 0) {
        LOG_ERROR("create handle error!");
        return -1;
    }
    if (Jpeg_drvExtraCreate(JPEG_DEV_FACE) != 0) {
        LOG_ERROR("Jpeg_drvCreate err !!!");
        return -1;
    }

    dsp::bmStep = "bmStartProcess";
    buf.stage = "DecProc";
    if (buf.kind == BM_KIND_COMPRESSED) {
        if (Dfr_ImageGetCompPicBmInfo(&buf) != 0) {
            LOG_ERROR("Get Model info failed");
            return -1;
        }
    } else if (Dfr_ImageGetPicBmInfo(&buf) != 0) {
        LOG_ERROR("Get Model info failed ResultType 0x%x", buf.code);
        return -1;
    }
    return 0;
}

void *Dfr_ImageDecThread(void *)
{
    ENTER_THREAD("Dfr_ImageDecThread");
    isServiceThread = true;
    for (;;) {
        BmBufInfo *buf = awaitBuffer(service.decQue);
        if (!buf) {
            LOG_WARN("get DecThQue buffer error");
            continue;
        }
        Dfr_imageUpdateInfo(buf->bmTime, BM_TIME_TODEC, 0, 0);
        if (readPicture(*buf) == 0) {
            pass(service.engQue, *buf, "ToEngTsk");
            continue;
        }
        // Sent while the buffer is still held: back in the empty queue, it could be filled by a
        // new request, and the id and registration of this one would be lost.
        dsp::sendBmFailure(*buf);
        pass(service.emptyQue, *buf, "ToEmptyBuf");
    }
}

void *Dfr_ImageBmThread(void *)
{
    ENTER_THREAD("Dfr_ImageBmThread");
    isServiceThread = true;
    for (;;) {
        BmBufInfo *buf = awaitBuffer(service.engQue);
        if (!buf) {
            LOG_WARN("get EngThQue buffer error");
            continue;
        }
        // The answer isn't looked at, as the buffer goes back to the empty queue either way.
        Dfr_ImageDfrProcess(buf);
        pass(service.emptyQue, *buf, "ToEmptyQue");
    }
}

// --- Set-up --------------------------------------------------------------------------------------

i32 createQueues()
{
    // The entries refer to the service's own pointers, so a queue made in the loop is stored
    // there, and a later attempt skips it.
    constexpr struct {
        SAL_QUE *&queue;
        const char *failure;
    } queues[] = {
        {service.emptyQue, "empty que create fail!"},
        {service.decQue, "dec que create fail!"},
        {service.engQue, "eng que create fail!"},
    };
    for (const auto &[queue, failure] : queues) {
        if (!queue && SAL_queCreate(&queue, BM_BUFFER_NUM) != 0) {
            LOG_ERROR("%s", failure);
            return -1;
        }
    }
    return 0;
}

i32 createThreads()
{
    constexpr SAL_THR_ENTRY entries[] = {Dfr_ImageDecThread, Dfr_ImageBmThread};
    // The count rises only after a thread has started. If the second one fails, the next request
    // finds 1 here and doesn't start the first again.
    for (; service.threadNum < std::size(entries); service.threadNum++) {
        pthread_t thread;
        if (SAL_thrCreate(&thread, entries[service.threadNum], dsp::middlePriority(), 0, nullptr)) {
            LOG_ERROR("Create notify mutex failed !");
            return -1;
        }
        if (entries[service.threadNum] == Dfr_ImageBmThread)
            dsp::rememberThread(thread);
    }
    return 0;
}

// Runs on every request, and once all is made it only goes through the checks. The order matters:
// createBuffer puts into the empty queue, and the threads read the other two as soon as they
// start.
i32 Dfr_drvImageBmInit()
{
    std::lock_guard guard(service.lock);
    {
        // Asked for each time, because Dfr_drvImageBmDeInit may have freed the decode buffer since
        // the last request. The readers hold this lock while they decode, so a request can wait
        // here until the current picture is done.
        std::lock_guard decode(g_bmDecode.lock);
        if (Dfr_ImageDecBufInit() != 0)
            return -1;
    }
    if (service.threadNum == 0) // the service begins without them
        g_bmSwitches.isTrying = g_bmSwitches.isTurning = 0;
    if (createQueues() != 0)
        return -1;
    for (; service.bufferNum < BM_BUFFER_NUM; service.bufferNum++)
        if (createBuffer(service.bufferNum) != 0)
            return -1;
    return createThreads();
}

// --- Requests ------------------------------------------------------------------------------------

BM_REGISTRATION takeRegistration()
{
    std::lock_guard guard(registered.lock);
    // Leaves an unarmed one behind, so a registration serves a single request.
    return std::exchange(registered.next, {});
}

/** By the first two bytes; BM_KIND_NUM for another file. */
u32 kindOf(const BmRequest &request)
{
    // The index of the matching row is the kind, so the rows must keep the order of the BM_KIND
    // values. A file that starts with 'B' and 'M' matches the second row and gives 1.
    constexpr u8 starts[][2] = {{0xFF, 0xD8}, {'B', 'M'}, {0x89, 'P'}, {0x00, 0x20}};
    // The request's type decides here, whatever the bytes are.
    if (request.type == BM_REQUEST_FACE)
        return BM_KIND_FACE;
    const auto start = std::ranges::find_if(
        starts, [&](const auto &bytes) { return memcmp(bytes, request.picture, 2) == 0; });
    return start == std::end(starts) ? u32(BM_KIND_NUM) : start - starts;
}

// Answers 0 for a request that can be taken. The order of the tests counts: kindOf reads two bytes
// of the picture, so the pointer and the length are tested before it.
i32 check(const BmRequest *request)
{
    constexpr u32 shortest = 3;
    if (!request) {
        LOG_ERROR("Prm is Null !!!");
        return -1;
    }
    if (dsp::onlyDetectsFaces()) {
        LOG_ERROR("only face detect not suppurt pic bm !!!");
        return -1;
    }
    if (request->type > BM_REQUEST_FACE) {
        LOG_ERROR("wrong picture type!, 0x%x", request->type);
        return -1;
    }
    if (!request->picture || request->length < shortest) {
        LOG_ERROR("picture Prm is Null,  %p, %d!!!", request->picture, request->length);
        return -1;
    }
    // begin copies the whole file into a buffer of exactly this size.
    if (request->length > BM_PICTURE_MAX) {
        LOG_ERROR("picture size = %d, exceed  %d!!!", request->length, BM_PICTURE_MAX);
        return -1;
    }
    if (kindOf(*request) == BM_KIND_NUM) {
        LOG_ERROR("Not A Jpeg bmp png, %x %x !!!", request->picture[0], request->picture[1]);
        return BM_NO_PICTURE;
    }
    return 0;
}

/** The host's order has the nose behind the mouth. */
DfrFaceRec faceOf(const DFR_FACE_POS &given)
{
    DfrFaceRec face = {};
    face.rect = given.rect;
    const SAL_VideoPoint points[] = {given.eyes[0], given.eyes[1], given.nose, given.mouth[0],
                                     given.mouth[1]};
    std::ranges::copy(points, face.points);
    return face;
}

/** Forgets the last picture. */
void begin(BmBufInfo &buf, const BmRequest &request)
{
    // The number taken is the one before the increase, so the first request gets 0. It also keeps
    // saved files with the same picture id apart.
    buf.sequence = buf.frameId = requestNum++;
    buf.pictureId = request.pictureId;
    buf.kind = kindOf(request);
    buf.mode = request.mode;
    buf.skipDetection = request.skipDetection;
    buf.engineWord = request.engineWord;
    Dfr_drvCurInPropCopy(&buf.prop);
    buf.hasFace = 0;
    // Only a request of the face type brings its own face and points; the others start with an
    // empty one.
    buf.face = buf.kind == BM_KIND_FACE ? faceOf(request.face) : DfrFaceRec{};
    buf.attribute = {};
    buf.answer = {};
    // Stays 1 unless the reader cuts a small picture to multiples of 4.
    buf.scale[0] = buf.scale[1] = 1;
    buf.isReduced = buf.rotation = buf.compressedLength = buf.helmet = 0;
    buf.length = request.length;
    memcpy(buf.picture, request.picture, request.length);
}

void savePicture(const BmBufInfo &buf)
{
    // Indexed by kind, so it must follow the BM_KIND values as well. BM_KIND_NUM can't come here,
    // as check has refused it.
    constexpr const char *endings[] = {"jpeg", "bmp", "png", "comp", "jpeg"};
    if (!g_bmSwitches.isSaving)
        return;
    char path[128];
    snprintf(path, sizeof(path), "%s/DFR_BmImageSrc%llu_%u.%s", dsp::dataFolder,
             u64(i32(buf.pictureId)), buf.sequence, endings[buf.kind]);
    SAL_WriteFileWb(path, buf.picture, buf.length);
}

} // namespace

i32 Dfr_ImageBuildModel(BmRequest *request)
{
    // Runs on each return before the dismissal below. A refused request thereby uses up the
    // registration made for it and raises its flag, so that nobody waits for a model that won't
    // come.
    dsp::Cleanup refuse([] { dsp::endRegistration(takeRegistration()); });
    if (i32 status = check(request))
        return status;
    if (Dfr_drvImageBmInit() != 0) {
        LOG_ERROR("ImageBmInit!!!");
        return -1;
    }
    // Jiffies serve the pace and the times of the stages, microseconds the cost that is logged
    // with the result. Both are read before the wait for a buffer, so that wait is part of the
    // cost.
    u64 times[] = {SAL_getTimeOfJiffies(), 0};
    if (SAL_getCurrentTimeUs(&times[1]) != 0)
        LOG_ERROR("SAL_getCurrentTimeUs fail!");
    // An unknown mode is treated as plain modelling; the change is made in the caller's own
    // request.
    if (request->mode > BM_MODE_TO_BMP)
        request->mode = BM_MODE_MODEL;

    // With all buffers in the empty queue no picture is on its way. This has to be read before one
    // is taken out below.
    const bool isFirst = SAL_queGetCount(service.emptyQue) == BM_BUFFER_NUM;
    // A service thread may get here from a result callback. If it waited while all buffers were in
    // use, it could block the very work that frees one, so it gets -1 at once.
    BmBufInfo *buf =
        awaitBuffer(service.emptyQue, isServiceThread ? SAL_NO_WAIT : SAL_WAIT_FOREVER);
    if (!buf) {
        LOG_ERROR("no buffer is free");
        return -1;
    }
    // From here on the request is accepted, and the registration ends with the picture's result
    // instead.
    refuse.dismiss();
    dsp::countRequest(kindOf(*request), isFirst);
    dsp::joinBurst(times[0]);
    buf->startTime = times[1];
    // begin doesn't touch the registration or the times, so they can be set before it.
    buf->registration = takeRegistration();
    buf->bmTime[BM_TIME_START] = times[0];
    buf->stage = "ToAppThread";
    Dfr_imageUpdateInfo(buf->bmTime, BM_TIME_GETQUE, 0, 0);
    begin(*buf, *request);
    savePicture(*buf);
    Dfr_imageUpdateInfo(buf->bmTime, BM_TIME_COPY, 0, 0);
    // Has to be the last use of the buffer, which now belongs to the decoding thread. The 0 after
    // it says only that the picture was accepted; what becomes of it is told later.
    pass(service.decQue, *buf, "ToDecThread");
    return 0;
}

i32 Dfr_drvImageBmDeInit()
{
    // Waits for a picture that is being decoded. Threads, queues and frames stay, so a later
    // request needs just the decode buffer again.
    std::lock_guard guard(g_bmDecode.lock);
    SAL_allocMemFree(g_bmDecode.data);
    // The readers test this pointer under the same lock, and so notice that the memory is gone.
    g_bmDecode.data = nullptr;
    return 0;
}

i32 Dfr_ImageCallBackProc(u32 wait, u8 *model, u32 *doneFlag)
{
    constexpr u32 pause = 2; // milliseconds
    for (;;) {
        {
            std::lock_guard guard(registered.lock);
            // With a wait of 1, an earlier registration is left in place until a request has taken
            // it. With another value it is replaced at once, and its flag is raised so that its
            // owner stops waiting.
            if (wait != 1 || !registered.next.isArmed) {
                dsp::endRegistration(std::exchange(registered.next, {true, model, doneFlag}));
                return 0;
            }
        }
        // The lock is free during the pause; otherwise no request could take the registration that
        // this loop waits for.
        SAL_msleep(pause);
    }
}

const BmBufInfo &dsp::bmBuffer(u32 index)
{
    // The index isn't checked and must be below BM_BUFFER_NUM.
    return buffers[index];
}
