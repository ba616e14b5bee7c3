// What the engine is asked, and with which pictures. A proc type has one request at a time, which
// the submission fills and the results refer to.
#pragma once

#include <atomic>

#include "face/dfr_hal.h"
#include "soc/face_graphs.h"
#include "soc/neural.h"

struct DfrHalProcSlot {
    QRN_INPUT_PACKAGE package;
    SOC_FACE_REQUEST request;
    std::atomic<u32> busy; // 1 while the framework has the package
    DfrHalEngCb consumer;
    DfrEngBuffer *buffer;
    DFR_ENG_RESULT result; // in the making

    // Of a feature.
    u32 person;
    u32 camera;
    bool isReported; // its consumer has been called
};

extern "C" {
/** Describes a picture for the engine, with the region where faces are sought. */
i32 DfrHal_FillInData(u32 frameId, const DfrRoiRect *region, const SAL_FRAME_BUF *frame,
                      SOC_REQUEST_IMAGE *image);

/** Logs a face that is given to the engine. */
void DfrHal_print(const SOC_FACE_RECORD *face, const DfrBuffer *buf, u32 line, u32 count,
                  u32 index);
}

namespace dsp {

DfrHalProcSlot &engineSlot(u32 procType);

/** The cameras whose pictures of a moment the engine gets: DFR_CAMERA_NUM stands for both. */
u32 sentCamera(const DfrBuffer &buf);

/** The camera by which a moment's persons are chosen. */
DFR_CAMERA primaryCamera(const DfrBuffer &buf);

constexpr DFR_CAMERA otherCamera(u32 camera)
{
    return camera == DFR_VISIBLE ? DFR_INFRARED : DFR_VISIBLE;
}

/** Prepares the package of a proc type. -1 when there is no picture. */
i32 fillRequest(DfrHalProcSlot &slot, const DfrHalProcPrm &prm);

/** The same for the feature of a person, as a camera sees it. */
void fillFeatureRequest(DfrHalProcSlot &slot, DfrBuffer &buf, u32 person, u32 camera);

} // namespace dsp
