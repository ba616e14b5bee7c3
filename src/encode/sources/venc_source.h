// Connects an encoder channel with its pictures, as its DataRecvMode says, and switches it between
// the cameras.
#pragma once

#include "encode/venc_drv.h"

extern "C" {
i32 Venc_drvGetDataSource(VENC_CHN *chn);
i32 Venc_drvPutDataSource(VENC_CHN *chn);

i32 Venc_drvStartRecvStream(VENC_CHN *chn);
i32 Venc_drvStopRecvStream(VENC_CHN *chn); // once the frame in hand is delivered

i32 Venc_drvSwitchBindStatus(VENC_CHN *chn, u32 bind); // 1 binds, 0 unbinds
i32 Venc_drvSwitchQueStatus(VENC_CHN *chn, VENC_ROUTE *route);

/** Lets a stream take its pictures from the other one's camera, or from its own again. */
i32 Venc_drvSwitchVisrc(VENC_CHN *dst, VENC_CHN *src, u32 ir);
i32 Venc_drvSetSwitchViSrcPrm(VENC_CHN *chn, u32 ir);
}

namespace dsp {

/**
 * Gives the cameras' out channels back once the stream is stopped. Two stay: the one that its route
 * shares with image fusion, and that of the infrared camera in the sub stream.
 */
void returnDupChannels(VENC_CHN &chn);

/** The VENC_DATA_MODE in which a channel shows its own camera. */
u32 liveDataMode(VENC_CHN &chn);

} // namespace dsp
