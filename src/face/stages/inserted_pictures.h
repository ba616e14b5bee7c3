// Pictures of the host that take the place of the cameras'.
#pragma once

#include "dsp/face.h"

/** Takes over those of a start command, if the host wants to see them. For whoever has startLock.
 */
extern "C" i32 Dfr_drvInsertFrame(const DfrFdStartParam *start);

namespace dsp {

/** Whether pictures of this DFR_INSERT_TYPE take the place of a camera's. */
constexpr bool isReplaced(u32 camera, u32 insertType)
{
    return insertType == camera || insertType == DFR_INSERT_BOTH;
}

} // namespace dsp
