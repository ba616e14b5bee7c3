#include "face/stages/face_list.h"

#include <span>

#include "face/dfr_match.h"
#include "face/pictures/modelling.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr float eyesPerFace = 0.38F; // distance of the eyes by the width of a face

/** At recognition size. */
void measureEyes(DfrFaceRec &face, const DFR_SIZE &size)
{
    if (face.eyeDist == 0)
        Dfr_ImageEyeDist(face.points, size.width, size.height, &face.eyeDist);
    if (face.eyeDist == 0)
        face.eyeDist = size.width * face.rect.w * eyesPerFace;
}

/** In the visible camera's picture. */
NORM_RECT placeOf(const DfrFaceRec &face, u32 camera)
{
    constexpr i32 fromInfrared = 1;
    NORM_RECT rect = face.rect;
    if (camera == DFR_INFRARED)
        Dfr_CablicRectReserve(&face.rect, &rect, fromInfrared);
    return rect;
}

} // namespace

i32 Dfr_drvUpdateFacePrm(DfrBuffer *buf)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    const DFR_IN_PROP &prop = buf->prop;
    const DFR_CAMERA camera = dsp::leadingCamera(*buf);
    const bool areAllShown = dsp::onlyDetectsFaces();

    CABLIC_FACE_LIST &found = buf->moment.faces[camera];
    DFR_FACE_PRM list = {};
    for (DfrFaceRec &face : std::span(found.faces, found.faceNum)) {
        measureEyes(face, drv.infraredSize);
        if (areAllShown || face.eyeDist >= prop.quality.eyedis)
            list.rects[list.faceNum] = placeOf(face, camera);
        list.faceNum++;
    }
    std::lock_guard guard(drv.faceLock);
    list.rotation = list.faceNum ? drv.rotation.load() : drv.faceList.rotation;
    list.source = list.faceNum ? prop.isNight : drv.faceList.source;
    drv.faceList = list;
    drv.isListNew = true;
    return 0;
}

i32 Dfr_askGetFacePrm(DFR_FACE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("dfrFacePrm is NULL !!!");
        return -1;
    }
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    std::lock_guard guard(drv.faceLock);
    *prm = drv.faceList;
    if (drv.runStatus == DFR_RUN_STOPPED && !drv.isListNew)
        *prm = {0, prm->rotation, prm->source, {}, {}};
    drv.isListNew = false;
    return 0;
}

DFR_CAMERA dsp::leadingCamera(const DfrBuffer &buf)
{
    const bool isVisible = !buf.prop.isNight && buf.moment.faces[DFR_VISIBLE].faceNum > 0;
    return isVisible ? DFR_VISIBLE : DFR_INFRARED;
}
