// Start and end of the neural engine's driver and of the SoC's layers.
#include "system/vendor.h"

#include <cstdio>

#include "platform/log.h"
#include "soc/memory.h"
#include "soc/neural_driver.h"
#include "soc/start.h"

LOG_SOURCE("DSP", "vendor");

namespace {

constexpr size_t versionLength = 32;

void printNetworkVersion(u32 word)
{
    printf("QJANN_NT lib version          : %02d.%02d.%02d %02d-%02d-%02d\n", i32(word) >> 27,
           word >> 22 & 0x1F, word >> 14 & 0xFF, word >> 9 & 0x1F, word >> 5 & 0xF, word & 0x1F);
}

} // namespace

i32 VENDOR_Init(u32 param)
{
    i32 result = vendor_ai_drv_nue_init(param);
    if (result != 0) {
        LOG_ERROR("vendor_ai_drv_nue_init fail=%d", result);
        return result;
    }
    char version[versionLength] = "";
    printf("ai_sdk_version: %s\n", vendor_ais_chk_sdk_version());
    vendor_ai_get_kdrv_version(version);
    printf("ai_kdrv_version: %s\n", version);
    vendor_ai_get_kflow_version(version);
    printf("ai_kflow_version: %s\n", version);
    printNetworkVersion(QJANN_GetVersion());
    return 0;
}

// Each step runs whatever became of the one before: the process ends next.
i32 VENDOR_Uninit()
{
    if (i32 result = hd_common_mem_uninit())
        printf("uninit mem fail=%d\n", result);
    if (i32 result = vendor_ai_drv_nue_uninit())
        printf("vendor_ai_drv_nue_uninit fail=%d\n", result);
    if (i32 result = hd_common_uninit())
        printf("uninit fail=%d\n", result);
    return 0;
}

i32 VENDOR_Videoproc_Init()
{
    i32 result = hd_videoproc_init();
    if (result != 0)
        printf("hd_videoproc_init fail\n");
    return result;
}

i32 VENDOR_Videoproc_Uninit()
{
    if (i32 result = hd_videoproc_uninit())
        printf("hd_videoproc_uninit fail=%d\n", result);
    return 0;
}
