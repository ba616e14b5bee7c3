#include "face/stages/visible_face.h"

#include "face/dfr_match.h"

DfrFaceRec dsp::visibleFace(const DFR_MOMENT &moment, u32 person)
{
    constexpr i32 fromInfrared = 1;
    const auto seenBy = [&](DFR_CAMERA camera) -> const DfrFaceRec & {
        return moment.bmNum ? moment.persons[person].face[camera] : moment.faces[camera].faces[0];
    };
    DfrFaceRec face = seenBy(DFR_VISIBLE);
    const DfrFaceRec &infrared = seenBy(DFR_INFRARED);
    if ((face.rect.w > 0 && face.rect.h > 0) || !(infrared.rect.w > 0))
        return face;
    // Points can only be carried over between calibrated cameras.
    if (Dfr_CablicReserve(&infrared, &face, fromInfrared) != 0)
        Dfr_CablicRectReserve(&infrared.rect, &face.rect, fromInfrared);
    return face;
}
