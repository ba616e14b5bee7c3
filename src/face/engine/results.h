// What the engine answers, on its way to buffers and consumers.
#pragma once

#include "face/engine/request.h"

/** Steps of the callback, as the debug tables show them (DfrEngBuffer::engcb). */
enum DFR_ENG_STEP : u32 {
    DFR_STEP_ENTERED = 1,
    DFR_STEP_STATUS,
    DFR_STEP_DETECTION,
    DFR_STEP_TRACKING,
    DFR_STEP_LANDMARKS,
    DFR_STEP_PAIRING = 7,
    DFR_STEP_QUALITY,
    DFR_STEP_ATTRIBUTES,
    DFR_STEP_LIVENESS,
    DFR_STEP_FEATURE,
    DFR_STEP_COMPARE,
    DFR_STEP_HELMET,
    DFR_STEP_CODE_REGIONS,
    DFR_STEP_CODES,
    DFR_STEP_PICTURE_LANDMARKS,
    DFR_STEP_PICTURE_QUALITY,
    DFR_STEP_PICTURE_ATTRIBUTES,
    DFR_STEP_PICTURE_FEATURE,
    DFR_STEP_PICTURE_DETECTION,
    DFR_STEP_CONSUMER = 22,
    DFR_STEP_PICTURE_CONSUMER,
    DFR_STEP_DONE,
};

extern "C" {
/** Place and points of a face; how large and whose it is, stays. */
void DfrHal_landmarkTrans(DfrFaceRec *face, const SOC_FACE_RECORD *landmarks);
}

namespace dsp {

/** A result of the framework's output, or NULL when it has none of that kind. */
template <typename Record>
const Record *resultOf(void *output, u32 id)
{
    return static_cast<const Record *>(QRN_GetDataPtrFromPkg_V2(output, id));
}

/** An answer of the engine while the callback has it. */
struct EngineAnswer {
    u32 node;
    void *output;
    i32 status;
    DfrHalProcSlot &slot;

    template <typename Record>
    const Record *find(SOC_FACE_DATA id) const
    {
        return resultOf<Record>(output, id);
    }
    /** Whether the debug shell wants to see results of this proc type. */
    bool isLogged() const { return slot.buffer->prop.halLog[slot.package.procType] == 1; }
};

// Each fills the buffer with an answer and says what the consumer is to be told: a DFR_ENG_KIND, 0
// for nothing, -1 for an answer that nobody has asked for.
i32 takeDetection(const EngineAnswer &answer);
i32 takeLandmarks(const EngineAnswer &answer);
i32 takePicture(const EngineAnswer &answer);
i32 takeCodes(const EngineAnswer &answer);

/**
 * The bytes of a model and their number, or 0 without a model. One that is too long is none: cut
 * off, it would be somebody else's.
 */
u32 takeModel(const SOC_FACE_FEATURE &feature, u8 (&model)[DFR_FEATURE_MAX]);

/** Logs what the engine thinks of the first face, when it has refused one. */
void logQuality(const EngineAnswer &answer, const SOC_FACE_QUALITIES &qualities);
void logAttributes(const SOC_FACE_ATTRIBUTES &attributes);

} // namespace dsp
