// The driver of the neural engine, and the versions of the software around it.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 vendor_ai_drv_nue_init(u32 memoryId);
i32 vendor_ai_drv_nue_uninit();
const char *vendor_ais_chk_sdk_version();
i32 vendor_ai_get_kdrv_version(char *text); // 32 bytes
i32 vendor_ai_get_kflow_version(char *text);
u32 QJANN_GetVersion();
}
