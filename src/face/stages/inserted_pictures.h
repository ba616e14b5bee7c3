// Pictures of the host, or files of the debug shell, that take the place of the cameras'.
#pragma once

#include "dsp/face.h"

extern "C" {
/** Takes over those of a start command, if the host wants to see them. For whoever has startLock.
 */
i32 Dfr_drvInsertFrame(const DfrFdStartParam *start);

/** NV12 files in the size of recognition pictures, from the next moment on. Both NULL: no more. */
i32 Dfr_drvInsertYuvFrms(const char *visPath, const char *nirPath);
}

namespace dsp {

/** Whether pictures of this DFR_INSERT_TYPE take the place of a camera's. */
constexpr bool isReplaced(u32 camera, u32 insertType)
{
    return insertType == camera || insertType == DFR_INSERT_BOTH;
}

} // namespace dsp
