// Faces of the cameras: lists and pairs them, and chooses the persons to recognise.
#include <algorithm>
#include <cmath>
#include <span>

#include "face/dfr_match.h"
#include "face/engine/frame_dumps.h"
#include "face/engine/results.h"
#include "face/pictures/modelling.h"
#include "platform/log.h"
#include "system/capabilities.h"

// Turns the answers of the camera graph into faces and persons, all kept in buf.moment.
// takeDetection comes first: it starts a new list for each camera and adds the track numbers.
// takeLandmarks then adds points, pairs the faces of the two cameras, lets Selection choose the
// persons, and gives those their attributes and liveness scores. Faces are known by their index
// from step to step, so the lists must keep their order, and the steps theirs.
LOG_SOURCE("DSP", "dfr_hal");

namespace {

using dsp::EngineAnswer;

constexpr u32 longSide = 1920; // of recognition pictures
constexpr u32 shortSide = 1080;

// A face as high as it is wide, more or less; others are cut off or turned away.
constexpr float narrowestFace = 0.8F;
// The reciprocal of 0.8, so a face may exceed a square by a quarter in either direction.
constexpr float widestFace = 1.25F;

DFR_SIZE recognitionSize(const DFR_IN_PROP &prop)
{
    // Sizes and points come as shares of the picture, so the orientation decides how many pixels
    // they mean.
    return prop.isPortrait ? DFR_SIZE{shortSide, longSide} : DFR_SIZE{longSide, shortSide};
}

/** Which picture of the engine's results is that of a camera. */
u32 pictureOf(const DfrBuffer &buf, u32 camera)
{
    // Moment lists go by camera, engine results by picture. When the infrared picture is the one
    // sent, its results lie in the other camera's place, so the two indices are swapped; otherwise
    // they are equal.
    return dsp::sentCamera(buf) == DFR_INFRARED ? dsp::otherCamera(camera) : camera;
}

// --- Detection -----------------------------------------------------------------------------------

void DfrHal_fdCallbackProc(const EngineAnswer &answer, DfrBuffer &buf)
{
    // Set before the data is looked for, so it tells which step was reached even if that step
    // found nothing.
    buf.engcb = DFR_STEP_DETECTION;
    const auto *detection = answer.find<SOC_FACE_DETECTION>(SOC_DATA_DETECTION);
    if (!detection) {
        if (answer.isLogged())
            LOG_INFO("get det data error");
        return;
    }
    DFR_MOMENT &moment = buf.moment;
    // Persons of an earlier use of this buffer must not be counted again; Selection appends from
    // bmNum on.
    moment.qsFilted = moment.bmNum = moment.engPerson = 0;
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const u32 picture = pictureOf(buf, camera);
        CABLIC_FACE_LIST &list = moment.faces[camera];
        list = {};
        // Caps the engine's count at what the code allows for a list; further faces are dropped.
        list.faceNum = std::min(detection->count[picture], DFR_PERSON_MAX);
        for (u32 k = 0; k < list.faceNum; k++) {
            // Needed after clearing the list, because a pair of 0 would mean face 0 of the other
            // camera.
            list.faces[k].pair = DFR_UNPAIRED;
            list.faces[k].rect = detection->pictures[picture].faces[k].rect;
        }
    }
    if (buf.prop.halLog[DFR_HAL_LOG_FRAMES] == 1)
        dsp::saveSearchedFrames(buf, "fd_", "");
}

void takeTracks(const EngineAnswer &answer, DfrBuffer &buf)
{
    buf.engcb = DFR_STEP_TRACKING;
    const auto *tracking = answer.find<SOC_FACE_TRACKING>(SOC_DATA_TRACKING);
    if (!tracking) {
        if (answer.isLogged())
            LOG_INFO("get trk data error");
        return;
    }
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        CABLIC_FACE_LIST &list = buf.moment.faces[camera];
        // Track k belongs to detected face k, which is why the lists have to be filled first.
        for (u32 k = 0; k < list.faceNum; k++)
            list.faces[k].trackId = tracking->faces[pictureOf(buf, camera)][k].trackId;
    }
}

// --- Points and pairs ----------------------------------------------------------------------------

using Faces = std::span<DfrFaceRec>;

/** The faces of a camera's list that have points: on some boards none. */
Faces markedFaces(DfrBuffer &buf, u32 camera, const SOC_FACE_LANDMARKS &landmarks)
{
    // Takes the smaller count: of 3 listed faces with points for 2, the first 2 are returned. The
    // span points into the moment, so changes made through it land in the list.
    CABLIC_FACE_LIST &list = buf.moment.faces[camera];
    return {list.faces, std::min(list.faceNum, landmarks.count[pictureOf(buf, camera)])};
}

/** Gives each visible face the first free infrared one that is the same. */
void pairFaces(const DFR_IN_PROP &prop, Faces visible, Faces infrared)
{
    auto pair = [&](u32 i, u32 j) {
        visible[i].pair = j;
        infrared[j].pair = i;
    };
    if (visible.empty() || infrared.empty())
        return;
    // Without matching, the first faces of both cameras are taken for the same person, and all
    // others stay unpaired.
    if (!prop.cablicUse) {
        pair(0, 0);
        return;
    }
    for (u32 i = 0; i < visible.size(); i++) {
        for (u32 j = 0; j < infrared.size(); j++) {
            i32 matched = 0;
            // Skipping infrared faces that already have a partner keeps the pairs one to one. If
            // visible face 0 takes infrared face 1, visible face 1 can still get 0 or 2, but not
            // 1. A match needs both a status of 0 and a positive result.
            if (infrared[j].pair == DFR_UNPAIRED &&
                Dfr_CablicMatch(&infrared[j], &visible[i], &matched) == 0 && matched > 0) {
                pair(i, j);
                break;
            }
        }
    }
}

void DfrHal_lmCallbackProc(const EngineAnswer &answer, DfrBuffer &buf,
                           const SOC_FACE_LANDMARKS *landmarks)
{
    if (!landmarks) {
        if (answer.isLogged())
            LOG_INFO("get LMS data error");
        return;
    }
    if (buf.prop.halLog[DFR_HAL_LOG_LANDMARKS])
        DfrHal_saveLandMarkYuvInfo(&buf, landmarks);
    buf.engcb = DFR_STEP_PAIRING;
    const auto [width, height] = recognitionSize(buf.prop);
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const SOC_FACE_RECORD *record = landmarks->faces[pictureOf(buf, camera)];
        for (DfrFaceRec &face : markedFaces(buf, camera, *landmarks)) {
            // The record moves on with the face, so both keep the same index.
            DfrHal_landmarkTrans(&face, record++);
            // A first figure, worked out from the points; Selection::choose() replaces it by the
            // engine's own when it runs.
            Dfr_ImageEyeDist(face.points, width, height, &face.eyeDist);
        }
    }
    // Pairing waits until the faces of both cameras have their points.
    const Faces visible = markedFaces(buf, DFR_VISIBLE, *landmarks);
    const Faces infrared = markedFaces(buf, DFR_INFRARED, *landmarks);
    if (answer.isLogged())
        LOG_INFO("idx %d %d face_num %d %d", pictureOf(buf, DFR_VISIBLE),
                 pictureOf(buf, DFR_INFRARED), visible.size(), infrared.size());
    pairFaces(buf.prop, visible, infrared);
}

// --- Persons -------------------------------------------------------------------------------------

/** Chooses the faces that are good enough to recognise, and gathers what is known about them. */
class Selection {
public:
    // primary_ must stay declared before other_ and faces_, which are built from it, since members
    // are initialised in the order of declaration. The object keeps references only and must not
    // outlive the answer.
    Selection(const EngineAnswer &answer, DfrBuffer &buf, const SOC_FACE_LANDMARKS &landmarks,
              const SOC_FACE_QUALITIES &qualities)
        : answer_(answer), buf_(buf), landmarks_(landmarks), qualities_(qualities),
          primary_(dsp::primaryCamera(buf)), other_(dsp::otherCamera(primary_)),
          faces_(markedFaces(buf, primary_, landmarks))
    {
    }

    void choose();

private:
    SOC_FACE_QUALITY qualityOf(u32 camera, u32 face) const;
    bool isClear(u32 face, const SOC_FACE_QUALITY &quality) const;
    bool isWhole(u32 face, const SOC_FACE_QUALITY &quality) const;
    void add(u32 face);
    void describe(DFR_BM_PERSON &person, u32 camera, u32 face) const;

    const EngineAnswer &answer_;
    DfrBuffer &buf_;
    const SOC_FACE_LANDMARKS &landmarks_;
    const SOC_FACE_QUALITIES &qualities_;
    const u32 primary_;
    const u32 other_;
    const Faces faces_; // of the primary camera
    // The engine counts pixels of smaller pictures on some boards.
    const float eyeFactor_ = dsp::recognisesInFullSize() ? 1 : 2.5F;
};

SOC_FACE_QUALITY Selection::qualityOf(u32 camera, u32 face) const
{
    // A copy, so that scaling leaves the engine's result alone and a second call doesn't scale
    // twice. With the factor 2.5 an eye distance of 40 becomes 100.
    SOC_FACE_QUALITY quality = qualities_.faces[pictureOf(buf_, camera)][face];
    quality.eye_distance *= eyeFactor_;
    return quality;
}

bool Selection::isClear(u32 face, const SOC_FACE_QUALITY &quality) const
{
    const DFR_FACE_QUALITY_PRM &least = buf_.prop.quality;
    // The limits themselves still pass, and angles count in both directions: a yaw limit of 30
    // admits -30 to 30. A value that is not a number fails each comparison and so refuses the
    // face.
    if (quality.eye_distance >= least.eyedis && std::abs(quality.pose_pitch) <= least.pitch &&
        std::abs(quality.pose_yaw) <= least.yaw && std::abs(quality.pose_roll) <= least.roll)
        return true;
    if (answer_.isLogged())
        LOG_INFO("bmPersonCnt %d idx %d ! %f_%f_%f_%f | %f_%f_%f_%f", buf_.moment.bmNum, face,
                 quality.eye_distance, quality.pose_pitch, quality.pose_yaw, quality.pose_roll,
                 least.eyedis, least.pitch, least.yaw, least.roll);
    return false;
}

bool Selection::isWhole(u32 face, const SOC_FACE_QUALITY &quality) const
{
    const DFR_IN_PROP &prop = buf_.prop;
    const NORM_RECT &rect = faces_[face].rect;
    // No ratio can be formed from an empty rectangle. Such a face passes here, before its score or
    // shape is looked at.
    if (!(rect.w > 0 && rect.h > 0))
        return true;
    const auto [width, height] = recognitionSize(prop);
    // Shares become pixels before they are compared. A face of 0.1 × 0.2 is 192 × 216 pixels in a
    // landscape picture, a rate of 0.89, and passes; in portrait it is 108 × 384, a rate of 0.28,
    // and is refused.
    const float rate = rect.w * width / (rect.h * height);
    const bool isLogged = answer_.isLogged();
    if (isLogged)
        LOG_INFO("rate = %f-W %f-H %f,rotate %d,threshold %2f", rate, rect.w, rect.h,
                 prop.isPortrait, narrowestFace);
    // Written as a negated comparison so that a score that is not a number is refused too.
    if (!(quality.face_score >= prop.faceScore)) {
        if (isLogged)
            LOG_INFO("camIdx %d person %d ! facescore %f-%f", primary_, face, quality.face_score,
                     prop.faceScore);
        return false;
    }
    if (!(rate >= narrowestFace && rate <= widestFace)) {
        if (isLogged)
            LOG_INFO("faceNum %d! j %d %f", faces_.size(), face, rate);
        return false;
    }
    return true;
}

/** What a camera has to say about a person; of one that it does not see, nothing. */
void Selection::describe(DFR_BM_PERSON &person, u32 camera, u32 face) const
{
    // Features are taken from the larger picture, where there is one.
    person.frame[camera] = (camera == DFR_INFRARED ? NIR_BASE : VIS_BASE) + !!buf_.prop.twortion;
    // Happens for the other camera when the face has no partner. The rest stays zero from add(),
    // but pair must be set, since 0 would name a face.
    if (face == DFR_UNPAIRED) {
        person.face[camera].pair = DFR_UNPAIRED;
        return;
    }
    person.face[camera] = buf_.moment.faces[camera].faces[face];
    // The list above is indexed by camera, the engine's records by picture.
    person.landmarks[camera] = landmarks_.faces[pictureOf(buf_, camera)][face];
    person.quality[camera] = qualityOf(camera, face);
}

void Selection::add(u32 face)
{
    const DFR_IN_PROP &prop = buf_.prop;
    // Without pairing, strict liveness compares how both cameras see the person.
    const bool needsBoth = prop.solidType == DFR_LD_LIBRARY && prop.liveLevel != 0 &&
                           prop.camNum > 1 && !prop.cabEnable && !prop.isNight;
    // An index into the other camera's list, or DFR_UNPAIRED.
    const u32 partner = faces_[face].pair;
    if (needsBoth && partner == DFR_UNPAIRED)
        return; // whom only one camera sees can't be live
    // At most DFR_PERSON_MAX places are used, because detection sets bmNum to 0 and caps the list
    // that faces_ comes from.
    DFR_BM_PERSON &person = buf_.moment.persons[buf_.moment.bmNum++];
    // The place may hold a person from an earlier moment, whose attributes and score would
    // otherwise remain where this one gets none.
    person = {};
    person.primary = primary_;
    person.faceIdx = face;
    // Two features, one for each camera, if both views are compared; hasNoFeature brings it back
    // to one.
    person.featureNum = needsBoth && !prop.hasNoFeature ? 2 : 1;
    describe(person, primary_, face);
    describe(person, other_, partner);
}

void Selection::choose()
{
    DFR_MOMENT &moment = buf_.moment;
    // Done for both cameras before anyone is chosen, because describe() copies the faces, eye
    // distance included, into the persons. Negative distances become 0.
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const Faces faces = markedFaces(buf_, camera, landmarks_);
        for (u32 k = 0; k < faces.size(); k++)
            faces[k].eyeDist = std::max(0.0F, qualityOf(camera, k).eye_distance);
    }
    // Stays 1 only if no face passes the checks below.
    moment.qsFilted = 1;
    for (u32 k = 0; k < faces_.size(); k++) {
        const SOC_FACE_QUALITY quality = qualityOf(primary_, k);
        if (!isClear(k, quality) || !isWhole(k, quality))
            continue;
        // Cleared before add(), so it also counts a face that add() then leaves out for want of a
        // partner.
        moment.qsFilted = 0;
        add(k);
    }
    if (answer_.isLogged())
        LOG_INFO("bmCnt %d wl %d ir %d fdSingle %d bNeedBm %d", moment.bmNum,
                 moment.faces[DFR_VISIBLE].faceNum, moment.faces[DFR_INFRARED].faceNum,
                 moment.fdSingle, moment.needBm);
}

void DfrHal_qsCallbackProc(const EngineAnswer &answer, DfrBuffer &buf,
                           const SOC_FACE_LANDMARKS *landmarks)
{
    buf.engcb = DFR_STEP_QUALITY;
    const auto *qualities = answer.find<SOC_FACE_QUALITIES>(SOC_DATA_QUALITY);
    if (!qualities) {
        if (answer.isLogged())
            LOG_INFO("get QS data error");
        return;
    }
    const auto &lists = buf.moment.faces;
    // Missing landmarks are an error only if detection found a face. Choosing also needs needBm
    // and points in at least one picture; otherwise no person is added.
    const bool hasFaces = lists[DFR_VISIBLE].faceNum || lists[DFR_INFRARED].faceNum;
    if (hasFaces && !landmarks)
        LOG_ERROR("Input pstFeatOut %p, pstCurProp %p, pQsOut %p, pLandmark %p",
                  &answer.slot.result, &buf.prop, qualities, landmarks);
    else if (hasFaces && buf.moment.needBm && (landmarks->count[0] || landmarks->count[1]))
        Selection(answer, buf, *landmarks, *qualities).choose();
    dsp::logQuality(answer, *qualities);
}

void DfrHal_attrCallbackProc(const EngineAnswer &answer, DfrBuffer &buf)
{
    buf.engcb = DFR_STEP_ATTRIBUTES;
    const auto *attributes = answer.find<SOC_FACE_ATTRIBUTES>(SOC_DATA_ATTRIBUTES);
    if (!attributes) {
        LOG_INFO("attribute[%p - %p - %p]:", attributes, &buf, &answer.slot.result);
        return;
    }
    if (answer.isLogged())
        dsp::logAttributes(*attributes);
    // Caps the engine's count at the size of its table.
    const u32 count = std::min(attributes->count, SOC_FACES_MAX);
    for (u32 p = 0; p < buf.moment.bmNum; p++) {
        DFR_BM_PERSON &person = buf.moment.persons[p];
        // Attributes are found by the person's index in the primary camera's list. Beyond the
        // count they stay zero, as add() left them.
        if (person.faceIdx < count)
            person.attribute = attributes->faces[person.faceIdx];
    }
}

/** The engine judges the faces of the infrared picture, or those of the only one. */
void takeLiveness(const EngineAnswer &answer, DfrBuffer &buf)
{
    buf.engcb = DFR_STEP_LIVENESS;
    const auto *liveness = answer.find<SOC_FACE_LIVENESS>(SOC_DATA_LIVENESS);
    if (!liveness) {
        LOG_INFO("[%d] get live data error", answer.node);
        return;
    }
    const u32 count = std::min(liveness->count, DFR_PERSON_MAX);
    // If this holds, scores are numbered by infrared face, and a person chosen from the visible
    // list has to be looked up through its pair.
    const bool isByInfrared = dsp::sentCamera(buf) == DFR_CAMERA_NUM;
    for (u32 p = 0; p < buf.moment.bmNum; p++) {
        DFR_BM_PERSON &person = buf.moment.persons[p];
        const bool isPartner = isByInfrared && person.primary == DFR_VISIBLE;
        // For example, visible face 0 paired with infrared face 2 gets score 2, while a person
        // chosen from the infrared list uses its own index.
        const u32 face = isPartner ? person.face[DFR_VISIBLE].pair : person.faceIdx;
        // A person without a partner must fail this test, so DFR_UNPAIRED has to lie above any
        // count; the score then stays 0.
        if (face < count)
            person.livenessScore = liveness->faces[face].score;
    }
}

} // namespace

void DfrHal_landmarkTrans(DfrFaceRec *face, const SOC_FACE_RECORD *landmarks)
{
    face->rect = landmarks->rect;
    // The face must have room for as many points as the record holds.
    std::ranges::copy(landmarks->points, face->points);
}

namespace dsp {

i32 takeDetection(const EngineAnswer &answer)
{
    // The cast is not checked at run time, so the slot must carry a DfrBuffer.
    auto &buf = static_cast<DfrBuffer &>(*answer.slot.buffer);
    // With facePicture set, the early answer leaves the moment untouched, and 0 reports no
    // finished step.
    if (answer.node == SOC_NODE_EARLY && buf.prop.facePicture)
        return 0;
    DfrHal_fdCallbackProc(answer, buf);
    takeTracks(answer, buf);
    answer.slot.result.status = answer.status;
    buf.times[DFR_TIME_TRK] = elapsed(buf);
    return DFR_ENG_FD;
}

i32 takeLandmarks(const EngineAnswer &answer)
{
    auto &buf = static_cast<DfrBuffer &>(*answer.slot.buffer);
    buf.engcb = DFR_STEP_LANDMARKS;
    const auto *landmarks = answer.find<SOC_FACE_LANDMARKS>(SOC_DATA_LANDMARKS);
    DfrHal_lmCallbackProc(answer, buf, landmarks);
    DfrHal_qsCallbackProc(answer, buf, landmarks);
    // Attributes and liveness go to chosen persons only, so both must come after the quality step
    // that chooses them.
    DfrHal_attrCallbackProc(answer, buf);
    if (buf.moment.needBm)
        takeLiveness(answer, buf);
    answer.slot.result.status = answer.status;
    buf.times[DFR_TIME_LM] = elapsed(buf);
    if (answer.slot.request.mode == SOC_MODE_LIVE)
        buf.times[DFR_TIME_BACK] = elapsed(buf);
    return DFR_ENG_LMS;
}

} // namespace dsp
