/*
 * Decides whether a face in the infrared picture and one in the visible picture belong together,
 * and predicts where a face seen by one camera lies in the other's picture. Both questions go
 * through project() or directly to Dfr_CablicProcess, which asks the stereo library at one assumed
 * distance. Left is infrared and right is visible throughout. Creation comes first, then lens
 * type, picture size and calibration. Without a calibration, pairing only checks that both sides
 * have a face, and a predicted place is a simple sideways shift.
 */
#include "face/dfr_match.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "face/depth/calibration_check.h"
#include "face/dfr_buffer.h"
#include "face/dfr_start.h"
#include "platform/geometry.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/status.h"
#include "soc/stereo_library.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_match");

namespace {

constexpr i32 noPair = i32(0x8A120710); // the engine's own status
constexpr float farthest = 10;
// Directions for Dfr_CablicReserve. Dfr_CablicRectReserve also takes 1 for infrared, but refuses 2
// and takes 0 for visible.
constexpr u32 fromInfrared = 1;
constexpr u32 fromVisible = 2;

/** How far away faces are taken to be, by lens type. */
struct LensRow {
    u32 afType;
    float metres;
};
// Types not listed here, such as 7, make Dfr_CablicInit fail.
constexpr LensRow lenses[] = {
    {0, 1.5F}, {1, 4}, {2, 1.5F}, {3, 4}, {4, 1.5F}, {5, 4}, {6, 2}, {11, 2},
};

struct Pairing {
    // Separate from the lock below, because it is held during the whole of Dfr_CablicInit, while
    // the other one covers only library and configuration.
    std::mutex initLock;
    bool isInitialised;

    std::mutex lock; // of the library and its configuration
    void *handle;    // some boards have none
    FACE_PROJ_CONFIG config;
    SOC_STEREO_VERSION version;
    std::atomic<u32> isCalibrated;

    // Valid from the start, so a request made before Dfr_CablicInit already has a usable distance.
    // Like the sizes, it is read without the lock.
    std::atomic<float> distance = 1.5F;
    std::atomic<u32> width;
    std::atomic<u32> height;
    std::atomic<bool> isEngineOff;
};

constinit Pairing pairing = {};

// --- Requests ------------------------------------------------------------------------------------

void Dfr_FaceInfoFill(FACE_PROJ_IMAGE &image, const DfrFaceRec &face)
{
    // Counts one face even if the record is empty. The picture size is still missing here and is
    // added by askLibrary().
    image.faceNum = 1;
    image.faces[0].rect = face.rect;
    std::ranges::copy(face.points, image.faces[0].points);
}

/** Gives the library one face of each camera. An empty one asks where the other would be. */
FACE_PROJ_OUTPUT project(const DfrFaceRec &left, const DfrFaceRec &right)
{
    FACE_PROJ_INPUT in = {};
    Dfr_FaceInfoFill(in.left, left);
    Dfr_FaceInfoFill(in.right, right);
    // Cleared first, so that a request refused before the library is asked reads as no pair and
    // place 0.
    FACE_PROJ_OUTPUT out = {};
    Dfr_CablicProcess(&in, &out);
    return out;
}

/** What the library says to faces at the assumed distance. */
i32 askLibrary(FACE_PROJ_INPUT &in, FACE_PROJ_OUTPUT &out)
{
    // Covers the call itself too, so a new calibration can't be loaded in the middle of a request.
    std::lock_guard guard(pairing.lock);
    // Overwrites the caller's distances and picture sizes: each entry gets the same assumed
    // distance, and both sides the same size.
    std::ranges::fill(in.distances, pairing.distance.load());
    in.left.width = in.right.width = pairing.width;
    in.left.height = in.right.height = pairing.height;
    return ZORFACE_RECT_PROJ_Process(pairing.handle, &in, sizeof(in), &out, sizeof(out));
}

/** Where eyes, nose and corners of the mouth usually are. */
DfrFaceRec usualFace(const NORM_RECT &rect)
{
    // For callers that know only the rectangle. With x 0.2, y 0.2, w 0.4 and h 0.5 the eyes fall
    // at (0.3, 0.3) and (0.5, 0.3), the nose at (0.4, 0.45) and the mouth at height 0.6.
    const auto &[x, y, w, h] = rect;
    return {.pair = 0,
            .rect = rect,
            .points = {{x + w / 4, y + h / 5},
                       {x + w * 3 / 4, y + h / 5},
                       {x + w / 2, y + h / 2},
                       {x + w / 3, y + h * 4 / 5},
                       {x + w * 2 / 3, y + h * 4 / 5}},
            .eyeDist = 0,
            .trackId = 0};
}

/** The way without a calibration: the cameras stand side by side. */
NORM_RECT Dfr_CablicXposShift(NORM_RECT rect, bool isInfrared)
{
    // A quarter of the face's width, to the left when coming from infrared and to the right when
    // coming from visible. With x 0.4 and w 0.2 the result is 0.35 or 0.45.
    rect.x += isInfrared ? -rect.w / 4 : rect.w / 4;
    SAL_checkPosInRect(&rect);
    return rect;
}

} // namespace

// --- Set-up --------------------------------------------------------------------------------------

i32 Dfr_CablicCreate()
{
    SOC_STEREO_MEMORY memory = {};
    if (i32 hr = ZORFACE_RECT_PROJ_GetMemSize(&memory); hr != SOC_STEREO_OK) {
        LOG_ERROR("ZORFACE_RECT_PROJ_GetMemSize hr 0x%x", hr);
        return -1;
    }
    // The library runs in this block. It is freed only if the creation fails; afterwards it
    // belongs to the handle.
    memory.base = SAL_memAlign(memory.size, 16, "DfrCablic");
    if (!memory.base) {
        LOG_ERROR("SAL_memAlign hr %p", memory.base);
        return -1;
    }
    std::lock_guard guard(pairing.lock);
    i32 hr = ZORFACE_RECT_PROJ_Create(&memory, &pairing.handle);
    if (hr != SOC_STEREO_OK) {
        LOG_ERROR("ZORFACE_RECT_PROJ_Create hr 0x%x", hr);
        SAL_allocMemFree(memory.base);
        return -1;
    }
    LOG_INFO("facematch handle %p hr %d memsize %u", pairing.handle, hr, memory.size);

    FACE_PROJ_STATE state = {};
    hr = ZORFACE_RECT_PROJ_GetConfig(pairing.handle, SOC_STEREO_CONFIG, &state, sizeof(state));
    // Not fatal: the state was cleared, so the version is kept as zeros and pairing still works.
    if (hr != SOC_STEREO_OK)
        LOG_WARN("cablic get config fail!, hr = %x", hr);
    pairing.version = state.version;
    LOG_INFO("cablic param svnversion %d libversion %d compile date %d", state.version.svn,
             state.version.library, state.version.compileDate);
    return 0;
}

i32 Dfr_CablicInit(u32 afType)
{
    std::lock_guard guard(pairing.initLock);
    // Later calls succeed without looking at their lens type. An unknown type leaves the flag
    // unset, so a call with a valid one can still follow.
    if (pairing.isInitialised)
        return 0;
    const auto lens = std::ranges::find(lenses, afType, &LensRow::afType);
    if (lens == std::end(lenses)) {
        LOG_INFO("af_type < %d > is error !", afType);
        return -1;
    }
    float distance = lens->metres;
    // Gets the table's value by pointer, so a board can replace it before it is stored and shown.
    BoardTypeParse_PreDistance(&distance);
    // Kept in tenths of a metre and cut off: 1.5 becomes 15.
    g_stDspStatus.predepth = u32(distance * 10);
    LOG_INFO("cablic_distance %f afType %d", distance, afType);
    Dfr_drvFLDInit();
    Dfr_CablicDistance(&distance);
    pairing.isInitialised = true;
    return 0;
}

i32 Dfr_CablicDistance(const float *distance)
{
    if (!distance) {
        LOG_ERROR("dis pointer err! %p", distance);
        return -1;
    }
    // Written as a negated range so that NaN is refused as well: every comparison with it is
    // false. The test "<= 0 or > 10" would let it through. Exactly 10 is allowed.
    if (!(*distance > 0 && *distance <= farthest)) {
        LOG_ERROR("cablic distance err! %f", *distance);
        return -1;
    }
    pairing.distance = *distance;
    LOG_INFO("set distance %f", *distance);
    return 0;
}

i32 Dfr_CablicParam(const DFR_CALIB_PARAM *calib)
{
    if (!calib) {
        LOG_ERROR("calibPrm %p", calib);
        return -1;
    }
    const FACE_PROJ_CONFIG config = {*calib, 0, 0, 0.5};
    std::lock_guard guard(pairing.lock);
    if (!pairing.handle) {
        LOG_ERROR("no camera pair to calibrate");
        return -1;
    }
    const i32 hr =
        ZORFACE_RECT_PROJ_SetConfig(pairing.handle, SOC_STEREO_CONFIG, &config, sizeof(config));
    if (hr != SOC_STEREO_OK) {
        LOG_ERROR("cablic set config fail!, hr = %x", hr);
        return -1;
    }
    // Stored only after the library has accepted it, so loadedCalibration() returns what the
    // library works with.
    pairing.config = config;
    for (const dsp::CalibrationRow &row : dsp::rowsOf(*calib))
        LOG_INFO("%s%s\n", row.name, dsp::joinNumbers(row.values, ' ').c_str());
    // Comes last, because this flag switches pairing and prediction from the simple way to the
    // library.
    pairing.isCalibrated = 1;
    return 0;
}

i32 Dfr_CablicResolution(u32 width, u32 height)
{
    pairing.width = width;
    pairing.height = height;
    return 0;
}

i32 Dfr_CablicGetVersion(DfrFrVersion *frVersion)
{
    if (!frVersion) {
        LOG_ERROR("pstFrVersion %p", frVersion);
        return -1;
    }
    // Filled from the copy made at creation, so it needs neither library nor lock. Before that the
    // numbers are 0.
    frVersion->matchVersion = pairing.version.library;
    frVersion->matchBuildDate = pairing.version.compileDate;
    frVersion->matchSvn = pairing.version.svn;
    return 0;
}

// --- Pairing -------------------------------------------------------------------------------------

i32 Dfr_CablicJudge(u32 *enable)
{
    if (!enable) {
        LOG_ERROR("enable %p", enable);
        return -1;
    }
    *enable = pairing.isCalibrated;
    return 0;
}

// Returns 0 for a pair and -1 otherwise. With a calibration, -1 covers both a refused request and
// an answer without a pair; only the counters tell them apart.
i32 Dfr_CablicProcess(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out)
{
    if (!in || !out) {
        LOG_ERROR("mIn %p mOut %p !", in, out);
        return -1;
    }
    if (!pairing.isCalibrated) {
        // Only pairs is written here, 1 if both sides have a face. Place and points in the output
        // stay untouched, so they must not be used without a calibration.
        out->pairs = in->left.faceNum && in->right.faceNum;
        return 0;
    }
    const bool isDone = askLibrary(*in, *out) == SOC_STEREO_OK;
    if (isDone && out->pairs > 0) {
        g_stDspStatus.matchcnt++;
        return 0;
    }
    (isDone ? g_stDspStatus.machnull : g_stDspStatus.machfail)++;
    return -1;
}

i32 Dfr_CablicEngProcess(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out)
{
    // With the check switched off, each request counts as a pair and the library isn't asked.
    if (pairing.isEngineOff) {
        out->pairs = 1;
        return 0;
    }
    // The engine gets its own code in place of -1, for a missing pair as well as for a failure.
    return Dfr_CablicProcess(in, out) == 0 ? 0 : noPair;
}

i32 Dfr_CablicEngControl(u32 on)
{
    // 0 switches the check off, any other value on.
    pairing.isEngineOff = on == 0;
    return 0;
}

i32 Dfr_CablicMatch(const DfrFaceRec *leftFace, const DfrFaceRec *rightFace, i32 *pairCount)
{
    if (!leftFace || !rightFace || !pairCount) {
        LOG_INFO("face match param %p %p %p", leftFace, rightFace, pairCount);
        return -1;
    }
    *pairCount = project(*leftFace, *rightFace).pairs;
    return 0;
}

i32 Dfr_CablicRectReserve(const NORM_RECT *rect, NORM_RECT *outRect, i32 direction)
{
    if (!rect || !outRect || direction > 1) {
        LOG_INFO("face match param %p %p %d", rect, outRect, direction);
        return -1;
    }
    const bool isInfrared = direction == 1;
    if (!pairing.isCalibrated) {
        *outRect = Dfr_CablicXposShift(*rect, isInfrared);
        return 0;
    }
    const DfrFaceRec face = usualFace(*rect);
    // The known face goes on its own camera's side and an empty one on the other, which is the
    // side the library answers for.
    const FACE_PROJ_OUTPUT out = isInfrared ? project(face, {}) : project({}, face);
    *outRect = {out.x, out.y, rect->w, rect->h};
    SAL_checkPosInRect(outRect);
    return 0;
}

i32 Dfr_CablicReserve(const DfrFaceRec *srcFace, DfrFaceRec *dstFace, i32 direction)
{
    // There is no sideways shift to fall back on, as in Dfr_CablicRectReserve: points are wanted
    // here too, and only the library supplies them.
    if (!pairing.isCalibrated)
        return -1;
    if (!srcFace || !dstFace || (direction != fromInfrared && direction != fromVisible)) {
        LOG_INFO("Input pstSrcFdPrm %p, pstDstFdPrm %p, resDirect %d", srcFace, dstFace, direction);
        return -1;
    }
    // Uses the points that were really found, not the usual ones.
    const FACE_PROJ_OUTPUT out =
        direction == fromInfrared ? project(*srcFace, {}) : project({}, *srcFace);
    // Only rectangle and points are replaced. Pair, eye distance and track id in dstFace keep what
    // the caller had there.
    dstFace->rect = {out.x, out.y, srcFace->rect.w, srcFace->rect.h};
    std::ranges::copy(out.points, dstFace->points);
    return 0;
}

// --- For checks of a calibration -----------------------------------------------------------------

i32 Dfr_CablicProcessFake(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out)
{
    if (!in || !out) {
        LOG_ERROR("mIn %p mOut %p !", in, out);
        return -1;
    }
    if (pairing.isCalibrated) {
        if (i32 hr = askLibrary(*in, *out); hr != SOC_STEREO_OK) {
            LOG_ERROR("match process error!,ret = %x", hr);
            return -1;
        }
    }
    // Replaces the library's verdict but keeps its places, so a check can show where it put faces
    // that it would not pair. A refused request still fails above.
    out->pairs = 1;
    return 0;
}

float dsp::assumedDistance()
{
    return pairing.distance;
}

FACE_PROJ_CONFIG dsp::loadedCalibration()
{
    // The lock keeps a calibration that is being loaded from being copied half old and half new.
    // Before the first one the copy is all zeros.
    std::lock_guard guard(pairing.lock);
    return pairing.config;
}
