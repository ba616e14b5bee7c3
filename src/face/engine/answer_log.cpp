// Lines about single faces that the debug shell can switch on.
#include <algorithm>
#include <bit>

#include "face/engine/results.h"
#include "platform/log.h"

// Prints engine results for single faces and changes nothing. logQuality looks at the log switch
// itself and shows one face, while logAttributes leaves the switch to its caller and goes through
// the whole list.
LOG_SOURCE("DSP", "dfr_hal");

namespace dsp {

void logQuality(const EngineAnswer &answer, const SOC_FACE_QUALITIES &qualities)
{
    // A filter_type of 0 keeps this silent even when the log is switched on.
    if (!answer.isLogged() || qualities.filter_type == 0)
        return;
    // The first index is the picture and the second the face, so further faces and the second
    // picture are not shown.
    const SOC_FACE_QUALITY &q = qualities.faces[0][0];
    // Here i is the proc type, and the two values after qs are the eye distance and the face
    // score.
    LOG_WARN("[CALLBACK(%d),bufId(%d)]: image quality finish, ret 0x%x, i = %d qs =%lf -%lf",
             answer.node, answer.slot.buffer->frameId, answer.status, answer.slot.package.procType,
             q.eye_distance, q.face_score);
    LOG_WARN("QS module_sts (0x%x)-face_sts(0x%x)-filter_type(0x%x)", qualities.module_sts,
             qualities.face_sts, qualities.filter_type);
    LOG_WARN("landmark_confidence[%f] - detect_orientation[%d] - eye_distance[%f] - "
             "color_confidence[%f] - gray_scale[%d] - gray_mean[%f] - gray_variance[%f] - "
             "clearity_score[%f] - pose_pitch[%f] - pose_yaw[%f] - pose_roll[%f] - "
             "pose_confidence[%f] - frontal_score[%f] - visible_score[%f]",
             q.landmark_confidence, q.detect_orientation, q.eye_distance, q.color_confidence,
             q.gray_scale, q.gray_mean, q.gray_variance, q.clearity_score, q.pose_pitch, q.pose_yaw,
             q.pose_roll, q.pose_confidence, q.frontal_score, q.visible_score);
    LOG_WARN("face_score[%f] - detect_confidence[%f] - invisible_cls[%f] - face_cls[%f] - "
             "illumination_cls[%f] - illumination_score[%f] - left_eye_open[%f] - "
             "right_eye_open[%f] - mouth_open[%f] - blurring_cls[%f] - face_complete_score[%f] - "
             "face_imcomplete_cls[%f]",
             q.face_score, q.detect_confidence, q.invisible_cls, q.face_cls, q.illumination_cls,
             q.illumination_score, q.left_eye_open, q.right_eye_open, q.mouth_open, q.blurring_cls,
             q.face_complete_score, q.face_imcomplete_cls);
}

void logAttributes(const SOC_FACE_ATTRIBUTES &attributes)
{
    // The count comes from the engine; the cap keeps k inside the array.
    for (u32 k = 0; k < std::min(attributes.count, SOC_FACES_MAX); k++) {
        const auto &words = attributes.faces[k].words;
        // Word 220 holds the bits of a float, so they are reinterpreted and not converted:
        // 0x3F800000 prints as 1.0, where a conversion would give 1065353216. It has to stay
        // sixth, where the format has its %f.
        LOG_WARN("attribute[%d]: %d %d %d %d %d %f %d %d %d", k, words[10], words[22], words[34],
                 words[82], words[118], std::bit_cast<float>(words[220]), words[232], words[244],
                 words[256]);
    }
}

} // namespace dsp
