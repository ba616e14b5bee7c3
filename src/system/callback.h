// Events on their way to the host's data callback. Sent by every module.
//
//     DSP_CB_INFO info = {.channel = chan, .type = STREAM_ELEMENT_MD_RESULT};
//     SystemPrm_cbFunProc(&info, &result, sizeof(result));
#pragma once

#include "dsp/dsp.h"

extern "C" {
/** Only synthesized speech calls it directly. */
extern DSP_DATA_CALLBACK g_pDataCallBackFunc;

/** Returns when the host has consumed the data: 0, or -1 without a callback. */
i32 SystemPrm_cbFunProc(DSP_CB_INFO *info, void *data, u32 size);

/** Reports an error of the SoC or of an engine from which only a restart helps. */
i32 SystemPrm_cbCacheError(u32 ignored);
}

namespace dsp {

/** Whether the host's function has called: it answers an event with a command. */
bool isInEvent();

} // namespace dsp
