#include "face/stages/person_record.h"

#include <algorithm>
#include <bit>

#include "face/stages/visible_face.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 floatWord = 220;

/** Which words of the engine's attributes the host gets, and where. Others stay 0. */
constexpr struct {
    u32 index;
    u32 word;
} attributeTable[] = {{0, 10},        {1, 34},  {3, 82},  {6, 118},
                      {7, floatWord}, {8, 232}, {9, 244}, {10, 256}};

void copyAttributes(const SOC_FACE_ATTRIBUTE &attribute, DFR_1VN_RESULT &record)
{
    const auto &words = attribute.words;
    record.mask = words[SOC_ATTRIBUTE_MASK];
    record.maskValue = words[SOC_ATTRIBUTE_MASK_VALUE + (record.mask != 0)];
    for (const auto &[index, word] : attributeTable)
        record.attributes[index] =
            word == floatWord ? u32(std::bit_cast<float>(words[word])) : words[word];
}

void copyQuality(const SOC_FACE_QUALITY &quality, DFR_1VN_RESULT &record)
{
    record.pose_pitch = quality.pose_pitch;
    record.pose_yaw = quality.pose_yaw;
    record.pose_roll = quality.pose_roll;
    record.eye_distance = quality.eye_distance;
    record.visible_score = quality.visible_score;
    record.face_score = quality.face_score;
}

} // namespace

i32 Dfr_drvTransSim(const DFR_ENG_RESULT *result, u32 compareMode, DFR_1VN_RESULT *record)
{
    if (!result || !record) {
        LOG_WARN("1vN param is null %p %p", result, record);
        return -1;
    }
    std::ranges::copy(result->similarity, record->similarity);
    std::ranges::copy(result->id, record->id);
    const u32 top = result->similarity[0] > result->similarity[1] ? 0 : 1;
    record->topSimilarity = result->similarity[top];
    record->topId = result->id[top];
    record->compareMode = compareMode;
    return 0;
}

i32 Dfr_drv1VNTransInfo(DfrBuffer *buf, u32 person)
{
    if (!buf || person >= DFR_PERSON_MAX) {
        LOG_ERROR("pDfrBuf %p", buf);
        return -1;
    }
    const DFR_MOMENT &moment = buf->moment;
    const DFR_BM_PERSON &who = moment.persons[person];
    DFR_1VN_RESULT &record = buf->moment.results[person];
    record.face = hostFace(dsp::visibleFace(moment, person));
    record.captureTime = moment.captureTime;
    copyQuality(who.quality[who.primary], record);
    copyAttributes(who.attribute, record);
    record.trackId = who.face[who.primary].trackId;
    record.hasLiveness = 1;
    record.oldLiveness = DFR_LIVENESS_UNKNOWN;
    return 0;
}
