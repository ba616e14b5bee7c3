// The face of a picture from which it is learnt, and the 2D codes of the ID-card reader.
#include <algorithm>

#include "face/engine/results.h"
#include "face/pictures/bm_buffer.h"
#include "platform/log.h"
#include "soc/code_graph.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

using dsp::EngineAnswer;

/** The ids under which a node gives what it knows of a picture. */
struct PictureData {
    SOC_FACE_DATA detection, landmarks, quality, feature, attributes;
};
constexpr PictureData pictureData = {SOC_DATA_DETECTION, SOC_DATA_LANDMARKS, SOC_DATA_QUALITY,
                                     SOC_DATA_FEATURE, SOC_DATA_ATTRIBUTES};
constexpr PictureData pictureData2 = {SOC_DATA_DETECTION_2, SOC_DATA_LANDMARKS_2,
                                      SOC_DATA_QUALITY_2, SOC_DATA_FEATURE_2,
                                      SOC_DATA_ATTRIBUTES_2};

void takeFace(const EngineAnswer &answer, const PictureData &data, BmBufInfo &buf)
{
    DFR_ENG_RESULT &result = answer.slot.result;
    buf.engcb = DFR_STEP_PICTURE_LANDMARKS;
    if (const auto *landmarks = answer.find<SOC_FACE_LANDMARKS>(data.landmarks)) {
        result.faceNum = landmarks->count[0];
        DfrHal_landmarkTrans(&result.face, &landmarks->faces[0][0]);
        if (answer.isLogged())
            LOG_INFO("[CALLBACK(%d)]: image landmark finish, ret 0x%x, i = %d", answer.node,
                     answer.status, answer.slot.package.procType);
    }
    buf.engcb = DFR_STEP_PICTURE_QUALITY;
    if (const auto *qualities = answer.find<SOC_FACE_QUALITIES>(data.quality)) {
        const SOC_FACE_QUALITY &quality = qualities->faces[0][0];
        result.pitch = quality.pose_pitch;
        result.yaw = quality.pose_yaw;
        result.roll = quality.pose_roll;
        result.faceScore = quality.face_score;
        dsp::logQuality(answer, *qualities);
    }
    buf.engcb = DFR_STEP_PICTURE_ATTRIBUTES;
    if (const auto *attributes = answer.find<SOC_FACE_ATTRIBUTES>(data.attributes)) {
        buf.attribute = attributes->faces[0];
        if (answer.isLogged())
            dsp::logAttributes(*attributes);
    }
}

} // namespace

namespace dsp {

i32 takePicture(const EngineAnswer &answer)
{
    DfrHalProcSlot &slot = answer.slot;
    DFR_ENG_RESULT &result = slot.result;
    auto &buf = static_cast<BmBufInfo &>(*slot.buffer);
    const PictureData &data = answer.node == SOC_NODE_PICTURE_2 ? pictureData2 : pictureData;
    result.status = answer.status;
    takeFace(answer, data, buf);

    buf.engcb = DFR_STEP_PICTURE_FEATURE;
    if (const auto *feature = answer.find<SOC_FACE_FEATURE>(data.feature)) {
        result.featureLen = takeModel(*feature, result.feature);
        LOG_DEBUG("[CALLBACK(%d)]: image feature finish, ret 0x%x, i = %d", answer.node,
                  answer.status, slot.package.procType);
    }
    buf.engcb = DFR_STEP_PICTURE_DETECTION;
    if (const auto *detection = answer.find<SOC_FACE_DETECTION>(data.detection)) {
        result.faceNum = detection->count[0];
        result.face.rect = detection->pictures[0].faces[0].rect;
        LOG_DEBUG("[CALLBACK(%d)]: detect error, ret 0x%x,  i = %d", answer.node, answer.status,
                  slot.package.procType);
    }

    // The buffer's own mode: with a given face the request has another one.
    switch (buf.procMode) {
    case SOC_MODE_PICTURE_FACES:
        return DFR_ENG_LMS;
    case SOC_MODE_PICTURE_MODEL:
        if (result.featureLen == 0 && result.status == 0)
            result.status = -1;
        return DFR_ENG_FEAT;
    default:
        return -1;
    }
}

i32 takeCodes(const EngineAnswer &answer)
{
    auto &buf = static_cast<QR_IDR_BUFFER &>(*answer.slot.buffer);
    auto &result = buf.result;
    const bool isLogged = answer.isLogged();
    buf.engcb = DFR_STEP_CODE_REGIONS;
    if (const auto *found = resultOf<SOC_CODE_REGIONS>(answer.output, SOC_DATA_CODE_REGIONS)) {
        if (isLogged)
            LOG_INFO("[CALLBACK(%d,%d)]: in detloc roiNum %u", answer.node, buf.frameId,
                     found->count);
        for (u32 r = 0; r < std::min(found->count, SOC_CODES_MAX); r++) {
            const auto &region = found->regions[r];
            result.centres[r] = {float(region.x), float(region.y)};
            const auto &c = region.corners;
            if (isLogged)
                LOG_INFO("center:%d %d roi_pos:%d %d %d %d %d %d %d %d conf:%f theta:%f %f",
                         region.x, region.y, c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7],
                         region.confidence, region.angles[0], region.angles[1]);
        }
    }
    buf.engcb = DFR_STEP_CODES;
    if (const auto *read = resultOf<SOC_CODES>(answer.output, SOC_DATA_CODES)) {
        if (isLogged)
            LOG_INFO("[CALLBACK(%d,%d)]: in rec codeNum %u", answer.node, buf.frameId, read->count);
        for (u32 i = 0; i < std::min(read->count, SOC_CODES_MAX); i++) {
            const auto &code = read->codes[i];
            result.angles[i] = code.angle;
            if (code.length > sizeof(result.texts[i]))
                continue;
            std::copy_n(code.text, code.length, result.texts[i]);
            result.lengths[i] = code.length;
            result.isFound = 1;
            const auto &c = code.corners;
            if (isLogged) {
                LOG_INFO("angle:%d code_pos:%d %d %d %d %d %d %d %d code_type:%d str_len:%d",
                         code.angle, c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7], code.type,
                         code.length);
                LOG_INFO("code_str:%.*s", int(code.length), code.text);
            }
        }
    }
    return 0;
}

} // namespace dsp
