// Where the visible camera sees a person: hosts get places and pictures of faces by its picture.
#pragma once

#include "face/dfr_buffer.h"

namespace dsp {

/**
 * Carried over from the infrared picture when the visible camera doesn't see the face itself. In a
 * moment without persons, the first face; all zero when there is none.
 */
DfrFaceRec visibleFace(const DFR_MOMENT &moment, u32 person);

} // namespace dsp
