// The channel that all share who only look at a camera now and then, as the processing unit has it.
#pragma once

#include <optional>

#include "vproc/dup_drv.h"
#include "vproc/dup_hal.h"

/** Its path; nothing while nobody uses it. */
inline std::optional<u32> sharedPath(u32 camera = 0)
{
    const u32 objects = dsp::objectsPerCamera();
    DUP_MOD_PRM *object = dsp::dupObject((camera + 1) * objects - 1).pstModPrm;
    for (u32 ch = 0; object && ch < DUP_MAX_CHN; ch++)
        if (object->outChn[ch].users && object->outChn[ch].NextModId == SYSTEM_MOD_ID_DUP)
            return object->hal.prm->chn[ch].path;
    return {};
}
