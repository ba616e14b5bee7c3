// Packets with the found faces, which a stream carries beside its pictures.
#pragma once

#include "dsp/types.h"

struct VENC_CHN;

extern "C" {
i32 Vca_vencMakeAlgPackInit();

/** Adds the packets of the channel's last frame to its pools, on the channel's thread. */
i32 Vca_vencMakeAlgPack(VENC_CHN *chn);
}
