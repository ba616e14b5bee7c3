// Decoders of the host's streams.
#pragma once

#include "dsp/types.h"

enum VDEC_KIND : u32 {
    VDEC_KIND_PLAT_H264 = 0x100096,
    VDEC_KIND_PLAT_H265 = 0x100265,
    VDEC_KIND_PLAT_MJPEG = 0x101002,
    VDEC_KIND_SOFT_H264 = 0x200096,
    VDEC_KIND_SOFT_H265 = 0x200265,
    VDEC_KIND_SOFT_MJPEG = 0x201002,
};

/** A decoder, as far as others ask for it. */
struct VDEC_DRV_OBJ {
    u32 built; // 1 once there has been a decoder of this kind
    u32 decKind;
};

struct VDEC_DRV_STATUS {
    u32 objCnt; // decoders that exist
    VDEC_DRV_OBJ obj[2];
};

extern "C" {
extern VDEC_DRV_STATUS g_stVdecDrvStatus;
}
