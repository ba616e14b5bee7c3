#include "face/stages/liveness.h"

#include <algorithm>

#include "face/dfr_buffer.h"
#include "face/dfr_depth.h"
#include "face/stages/parallel_work.h"
#include "platform/log.h"
#include "platform/text.h"
#include "soc/liveness_library.h"
#include "system/capabilities.h"
#include "vproc/eif_drv.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 strictest = 2;     // level
constexpr i32 modesOfMasks = 6;  // of the library, behind those of the same scenes without a mask
constexpr u32 longestWait = 600; // milliseconds, for the second feature
constexpr float leastSameness = 0.5F;

constexpr DFR_FRAME frames[DFR_CAMERA_NUM] = {VIS_LIVE, NIR_LIVE};

u32 maskOf(const DFR_BM_PERSON &person)
{
    return person.attribute.words[SOC_ATTRIBUTE_MASK];
}

bool isPaired(const DfrFaceRec &face)
{
    return face.pair != DFR_UNPAIRED;
}

u32 judgeScore(const DfrBuffer &buf, const DFR_BM_PERSON &person)
{
    u32 live = DFR_NOT_LIVE;
    Dfr_drvQoxLdTransfer(maskOf(person), buf.prop.liveLevel, person.livenessScore, &live);
    return live;
}

// --- The liveness library ------------------------------------------------------------------------

/** A face as each camera sees it. */
using Views = FLD_FACE[DFR_CAMERA_NUM];

FLD_FACE viewOf(const SAL_FRAME_BUF &frame, const DfrFaceRec &face)
{
    const float width = frame.width, height = frame.height;
    const auto &[x, y, w, h] = face.rect;
    FLD_FACE view = {frame.virAddr[0], frame.width, frame.height, {}, {}};
    view.rect[0] = x * width;
    view.rect[1] = y * height;
    view.rect[2] = w * width;
    view.rect[3] = h * height;
    for (u32 i = 0; i < std::size(face.points); i++) {
        view.points[i][0] = face.points[i].x * width;
        view.points[i][1] = face.points[i].y * height;
    }
    return view;
}

void logView(const DfrBuffer &buf, u32 p, u32 camera, u32 count)
{
    const SAL_FRAME_BUF &frame = buf.stBufPrms[frames[camera]];
    const DfrFaceRec &face = buf.moment.persons[p].face[camera];
    const auto &[x, y, w, h] = face.rect;
    const auto &points = face.points;
    LOG_INFO("i=%d-buffptr(%p),bufIdx =%d,prcIdx %d avail %d personCnt %d w =%d h = "
             "%d;%f-%f-%f-%f-%f-%f-%f-%f-%f-%f-%f-%f-%f-%f",
             camera, &buf, buf.bufIdx, p, count, buf.moment.bmNum, frame.width, frame.height, x, y,
             w, h, points[0].x, points[0].y, points[1].x, points[1].y, points[2].x, points[2].y,
             points[3].x, points[3].y, points[4].x, points[4].y);
}

/** Fills in the cameras that see the person, and counts them. */
u32 collectViews(const DfrBuffer &buf, u32 p, Views &views)
{
    const DFR_BM_PERSON &person = buf.moment.persons[p];
    const u32 camNum = buf.prop.camNum;
    u32 count = 0;
    for (u32 camera = 0; camera < camNum; camera++) {
        if (camNum > 1 && !isPaired(person.face[camera]) && person.featureNum < 2)
            continue;
        views[camera] = viewOf(buf.stBufPrms[frames[camera]], person.face[camera]);
        count++;
        if (buf.prop.drvLog[DFR_DRV_LOG_STATE] == 1)
            logView(buf, p, camera, count);
    }
    return count;
}

/** Whether both cameras see the same person, where strict liveness compares their features. */
bool isSamePerson(DfrBuffer &buf, const DFR_BM_PERSON &person)
{
    if (person.featureNum < 2)
        return true;
    return dsp::await(
               buf, [&] { return person.processed >= person.featureNum; }, longestWait) &&
           person.sameness >= leastSameness;
}

i32 askLibrary(const DfrBuffer &buf, const DFR_BM_PERSON &person, const Views &views)
{
    const DFR_IN_PROP &prop = buf.prop;
    const i32 mode = prop.eScene + (maskOf(person) ? modesOfMasks : 0);
    if (prop.camNum < 2)
        return FaceLD_EFZ(nullptr, views, mode);
    FLD_ISP isp[DFR_CAMERA_NUM] = {};
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const DFR_CAMERA_STATE &state = buf.moment.camera[camera];
        dsp::copyText(isp[camera].time, state.time);
        isp[camera].gain = state.gain;
        isp[camera].sharpness = state.sharp;
        isp[camera].wdr = state.wdr;
    }
    const bool isBlind = prop.isNight && dsp::hasOnlyLivenessLibrary();
    return FaceLD_EFZ(isp, isBlind ? nullptr : views, mode);
}

void judgeByLibrary(DfrBuffer &buf, u32 p, const Views &views)
{
    const DFR_BM_PERSON &person = buf.moment.persons[p];
    DFR_1VN_RESULT &record = buf.moment.results[p];
    const bool isSame = isSamePerson(buf, person);
    buf.moment.times[p].liveStart = dsp::elapsed(buf);
    if (isSame) {
        const i32 verdict = askLibrary(buf, person, views);
        if (verdict == DFR_LIVE || verdict == DFR_NOT_LIVE)
            record.liveness = verdict;
    }
    buf.moment.times[p].liveEnd = dsp::elapsed(buf);
    if (buf.prop.liveLevel != strictest || record.liveness != DFR_LIVE)
        return;
    record.livenessScore = person.livenessScore;
    if (judgeScore(buf, person) != DFR_LIVE)
        record.liveness = DFR_LIVENESS_UNKNOWN;
}

// --- Distance ------------------------------------------------------------------------------------

void measureDistance(const DfrBuffer &buf, const DFR_BM_PERSON &person, float &distance)
{
    const DfrFaceRec &visible = person.face[DFR_VISIBLE], &infrared = person.face[DFR_INFRARED];
    if (buf.prop.depthMod == DFR_DEPTH_CLOSE || !buf.prop.cablicUse || !isPaired(visible) ||
        !isPaired(infrared))
        return;
    Dfr_DepthProc(&infrared.rect, infrared.points, &visible.rect, visible.points, &distance);
    if (Eif_drvIsStart() == 0 && Eif_drvSetBvDist(&distance) != 0)
        LOG_ERROR("Eif Set Bv Dist Failed !!!");
}

// --- A person ------------------------------------------------------------------------------------

/** What can be said without the library. */
void judgeAtOnce(const DfrBuffer &buf, const DFR_BM_PERSON &person, DFR_1VN_RESULT &record)
{
    record.liveness = DFR_LIVENESS_UNKNOWN;
    record.faceDistance = DFR_DISTANCE_UNKNOWN;
    if (buf.prop.solidType == DFR_LD_ENGINE) {
        record.livenessScore = person.livenessScore;
        record.liveness = judgeScore(buf, person);
    } else if (buf.prop.solidType == DFR_LD_NONE &&
               (buf.prop.isNight || isPaired(person.face[DFR_VISIBLE]))) {
        record.liveness = DFR_LIVE;
    }
}

void judge(DfrBuffer &buf, u32 p)
{
    const DFR_BM_PERSON &person = buf.moment.persons[p];
    DFR_1VN_RESULT &record = buf.moment.results[p];
    DFR_PERSON_TIMES &times = buf.moment.times[p];
    judgeAtOnce(buf, person, record);

    Views views = {};
    const u32 count = collectViews(buf, p, views);
    if (count < buf.prop.camNum) {
        const NORM_RECT &rect = person.face[DFR_VISIBLE].rect;
        LOG_DEBUG("ld no avail match wrong! %d personIdx %d", count, p);
        LOG_DEBUG("%f_%f | %f_%f ", rect.x, rect.y, rect.w, rect.h);
        times.liveStart = times.liveEnd = times.depthStart = times.depthEnd = dsp::elapsed(buf);
        return;
    }
    if (buf.prop.isOpenFaceLd && buf.prop.solidType == DFR_LD_LIBRARY)
        judgeByLibrary(buf, p, views);
    times.depthStart = dsp::elapsed(buf);
    measureDistance(buf, person, record.faceDistance);
    times.depthEnd = dsp::elapsed(buf);
}

} // namespace

void *Dfr_drvParallelThread(void *)
{
    ENTER_THREAD("Dfr_drvParallelThread");
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    auto &step = drv.step[DFR_THREAD_PARALLEL];
    for (;;) {
        step = "parallelStart";
        DfrBuffer *buf = dsp::awaitNext(drv.pstParallelThQue);
        if (!buf) {
            LOG_WARN("get parallelThQue buffer error");
            continue;
        }
        step = "parallelProc";
        for (DFR_TEXT text : {DFR_TEXT_LIVENESS, DFR_TEXT_HOLDER})
            dsp::setText(*buf, text, "parallelGet");
        Dfr_drvFaceFollowProc(buf);
        dsp::release(*buf);
        step = "parallelStop";
    }
}

i32 Dfr_drvFaceFollowProc(DfrBuffer *buf)
{
    if (!buf)
        return -1;
    for (u32 p = 0; p < buf->moment.bmNum; p++) {
        judge(*buf, p);
        dsp::endWork(*buf, DFR_WORK_LIVENESS, p);
    }
    return 0;
}

i32 Dfr_drvQoxLdTransfer(u32 mask, u32 level, float score, u32 *live)
{
    constexpr double leastScores[][3] = {{0.85, 0.95, 0.997}, {0.145, 0.5, 0.96}};
    if (!live) {
        LOG_ERROR("%p!", live);
        return -1;
    }
    *live = level <= strictest && score >= leastScores[mask == 1][level] ? DFR_LIVE : DFR_NOT_LIVE;
    return 0;
}
