// The host's encoder commands. `dev` is the encoder channel, `stream` a STREAM_CHN.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 VENC_TskInit();
i32 VENC_CmdStart(u32 dev, u32 stream);
i32 VENC_CmdStop(u32 dev, u32 stream);
i32 VENC_CmdForceIFrame(u32 dev, u32 stream);
i32 VENC_CmdSetPrm(u32 dev, u32 stream, void *prm);
i32 VENC_CmdInsertUserPic(u32 dev, u32 stream, void *prm);
i32 VENC_CmdSetPrivPrm(u32 dev, u32 stream, void *prm);
i32 VENC_CmdSetRegion(u32 dev, u32 reserved, void *prm);

const char *Venc_tskGetFuncitonList();
}
