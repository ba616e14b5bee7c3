// The driver of the neural engine.
#include "soc/neural_driver.h"

#include <cstring>

#include "board/device/calls.h"

i32 vendor_ai_drv_nue_init(u32 memoryId)
{
    return board::noteCall("vendor_ai_drv_nue_init", memoryId).value_or(0);
}

i32 vendor_ai_drv_nue_uninit()
{
    return board::noteCall("vendor_ai_drv_nue_uninit").value_or(0);
}

const char *vendor_ais_chk_sdk_version()
{
    return "1.0";
}

i32 vendor_ai_get_kdrv_version(char *text)
{
    strcpy(text, "1.0");
    return 0;
}

i32 vendor_ai_get_kflow_version(char *text)
{
    strcpy(text, "1.0");
    return 0;
}

u32 QJANN_GetVersion()
{
    return 0x0A4A4A25; // 01.09.41 of 5 January of year 5
}
