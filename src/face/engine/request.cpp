#include "face/engine/request.h"

#include <algorithm>

#include "face/engine/graphs.h"
#include "face/library/face_pool.h"
#include "face/pictures/bm_buffer.h"
#include "platform/log.h"
#include "soc/code_graph.h"
#include "system/capabilities.h"
#include "system/neural_engine.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

// Words of SOC_FACE_REQUEST.
constexpr u32 largestFace = 0x1001;
constexpr u32 severalFaces = 0x1003;
constexpr u32 givenFace = 0x1000;
constexpr u32 withoutRecognition = 0x1000;
constexpr u32 recognitionByOne = 0x1001; // camera
constexpr u32 recognitionByTwo = 0x1002;
constexpr u32 soughtInVisible = 0x1000;
constexpr u32 soughtInInfrared = 0x1001;

constexpr float sure = 0.99F;

constinit DfrHalProcSlot slots[DFR_PROC_NUM] = {};
constinit SOC_CODE_REQUEST codeRequest = {};

/** What all requests have in common. Nothing of the last one stays. */
void begin(DfrHalProcSlot &slot, u32 procType, DfrEngBuffer &buffer)
{
    slot.buffer = &buffer;

    SOC_FACE_REQUEST &request = slot.request;
    request = {};
    request.faces = largestFace;
    request.word8 = 0x1002;
    request.recognition = withoutRecognition;
    request.word32 = 0x1002;
    request.word36 = 0x1002;

    const DFR_SIZE size = dsp::engineSize();
    QRN_INPUT_PACKAGE &package = slot.package;
    package = {};
    package.inputCount = 1;
    package.inputType = 6;
    package.number = buffer.frameId;
    package.procType = procType;
    package.request = &request;
    package.width = size.width;
    package.height = size.height;
    package.busy[0] = &slot.busy;
}

i32 addImage(DfrHalProcSlot &slot, u32 image, const SAL_FRAME_BUF *frame)
{
    const DfrEngBuffer &buffer = *slot.buffer;
    return DfrHal_FillInData(buffer.frameId, &buffer.prop.roi, frame, &slot.request.images[image]);
}

void fillLive(DfrHalProcSlot &slot, const DfrBuffer &buf)
{
    const DFR_IN_PROP &prop = buf.prop;
    const bool isRecognition = buf.moment.needBm;
    const u32 sent = dsp::sentCamera(buf);
    const bool isBoth = sent == DFR_CAMERA_NUM;

    SOC_FACE_REQUEST &request = slot.request;
    request.mode = isBoth || isRecognition ? SOC_MODE_LIVE : SOC_MODE_LIVE_SINGLE;
    request.faces = prop.fdNum < 2 ? largestFace : severalFaces;
    request.word24 = prop.facePicture;
    if (isRecognition) {
        request.recognition = prop.camNum < 2 ? recognitionByOne : recognitionByTwo;
        request.word16 = 1;
        request.hasBothSizes = prop.twortion && !dsp::onlyDetectsFaces();
    }
    if (isBoth) {
        request.source = prop.isNight ? soughtInInfrared : soughtInVisible;
        request.hasFourImages = 1;
        request.word424 = 0x1001;
    }

    // Two images for each camera: of the size in which faces are sought, and that of recognition.
    const u32 sizes = prop.twortion && isRecognition ? 2 : 1;
    for (u32 size = 0; size < sizes; size++) {
        if (isBoth) {
            addImage(slot, size, &buf.stBufPrms[VIS_BASE + size]);
            addImage(slot, 2 + size, &buf.stBufPrms[NIR_BASE + size]);
        } else {
            const u32 base = sent == DFR_INFRARED ? NIR_BASE : VIS_BASE;
            addImage(slot, size, &buf.stBufPrms[base + size]);
        }
    }
}

i32 fillPicture(DfrHalProcSlot &slot, const BmBufInfo &buf, u32 width, u32 height)
{
    SOC_FACE_REQUEST &request = slot.request;
    request.mode = buf.procMode;
    request.word16 = buf.engineWord;
    request.word424 = 0x1001;
    if (buf.hasFace) {
        request.mode = SOC_MODE_PICTURE_MODEL_AT;
        request.hasFace = 1;
        request.face.valid = 1;
        request.face.rect = buf.face.rect;
        request.face.confidence = sure;
        request.face.pointCount = std::size(request.face.points);
        std::ranges::copy(buf.face.points, request.face.points);
        request.face.value832 = sure;
    }
    if (addImage(slot, 0, buf.frames[0]) != 0)
        return -1;
    // The picture may be smaller than the frame that holds it. Its face may be anywhere: the region
    // is that of the cameras.
    SOC_REQUEST_IMAGE &image = request.images[0];
    image.region = {};
    image.width = image.lumaStride = image.chromaStride = width;
    image.height = height;
    return 0;
}

void fillCode(DfrHalProcSlot &slot, QR_IDR_BUFFER &buf)
{
    const SAL_FRAME_BUF &frame = buf.frame;
    codeRequest = {};
    codeRequest.frameNumber = codeRequest.sameFrameNumber = buf.frameId;
    codeRequest.scale[0] = codeRequest.scale[1] = 1;
    codeRequest.word24 = 0x40;
    codeRequest.user = &buf;
    codeRequest.word464 = 1;
    codeRequest.width = codeRequest.lineStride = frame.width;
    codeRequest.height = codeRequest.lineCount = frame.height;
    codeRequest.luma = frame.virAddr[0];
    slot.package.request = &codeRequest;
    slot.package.width = frame.width;
    slot.package.height = frame.height;
}

} // namespace

i32 DfrHal_FillInData(u32 frameId, const DfrRoiRect *region, const SAL_FRAME_BUF *frame,
                      SOC_REQUEST_IMAGE *image)
{
    if (!region || !frame || !image) {
        LOG_ERROR("Input prcPrm %p, pstBufPrm %p, pstFrData %p", region, frame, image);
        return -1;
    }
    *image = dsp::requestImage(*frame, frameId);
    image->region = region->rect;
    return 0;
}

namespace dsp {

DfrHalProcSlot &engineSlot(u32 procType)
{
    return slots[procType];
}

u32 sentCamera(const DfrBuffer &buf)
{
    if (buf.prop.camNum < 2)
        return DFR_VISIBLE;
    return buf.moment.fdSingle ? primaryCamera(buf) : DFR_CAMERA_NUM;
}

DFR_CAMERA primaryCamera(const DfrBuffer &buf)
{
    return buf.prop.isNight && buf.prop.camNum > 1 ? DFR_INFRARED : DFR_VISIBLE;
}

i32 fillRequest(DfrHalProcSlot &slot, const DfrHalProcPrm &prm)
{
    begin(slot, prm.procType, *prm.buffer);
    slot.result = {};
    slot.request.source = soughtInVisible;
    slot.request.word404 = 1;
    slot.request.word408 = 0x1000;
    switch (prm.procType) {
    case DFR_PROC_LIVE:
        fillLive(slot, static_cast<DfrBuffer &>(*prm.buffer));
        return 0;
    case DFR_PROC_HELMET:
        slot.request.mode = SOC_MODE_HELMET;
        return addImage(slot, 0, &static_cast<DfrBuffer &>(*prm.buffer).stBufPrms[VIS_HELMET]);
    case DFR_PROC_PICTURE_HELMET:
        slot.request.mode = SOC_MODE_HELMET;
        return addImage(slot, 0, static_cast<BmBufInfo &>(*prm.buffer).frames[1]);
    case DFR_PROC_CODE:
        fillCode(slot, static_cast<QR_IDR_BUFFER &>(*prm.buffer));
        return 0;
    default:
        return fillPicture(slot, static_cast<BmBufInfo &>(*prm.buffer), prm.width, prm.height);
    }
}

void fillFeatureRequest(DfrHalProcSlot &slot, DfrBuffer &buf, u32 person, u32 camera)
{
    const DFR_BM_PERSON &who = buf.moment.persons[person];
    const bool isFirst = camera == who.primary;
    begin(slot, DFR_PROC_FEATURE, buf);
    if (isFirst)
        slot.result = {}; // the second feature comes with the match of the first
    slot.person = person;
    slot.camera = camera;
    slot.isReported = false;

    SOC_FACE_REQUEST &request = slot.request;
    request.mode = SOC_MODE_FEATURE;
    request.faces = givenFace;
    request.isSearched = isFirst && isPoolEnabled();
    request.word32 = 0x1001;
    request.hasFace = 1;
    request.face = who.landmarks[camera];
    addImage(slot, 0, &buf.stBufPrms[who.frame[camera]]);
}

} // namespace dsp
