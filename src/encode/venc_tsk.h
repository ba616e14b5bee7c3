// The host's encoder commands: parameters are checked here, then the stream's channel follows.
// `dev` is the camera, `sub` a STREAM_CHN.
#pragma once

#include "dsp/encode.h"
#include "encode/venc_drv.h"

/** A stream as the host has set it up. */
struct VENC_TSK_STREAM {
    u32 isStarted;
    u32 isAdded;    // has its channel, which it keeps
    u32 isInfrared; // the visible camera's sub stream shows the infrared one
    VENC_CHN *chn;
    SAL_MUTEX *lock; // held by every command on the stream
    VENC_CHN_PRM prm;
    VENC_PRIV_PRM privPrm;
};

struct VENC_TSK_CTRL {
    u32 devCnt;
    VENC_TSK_STREAM streams[VENC_DEV_MAX][DSP_STREAM_CNT];
};

extern "C" {
extern VENC_TSK_CTRL gstVencTskCtrl;

i32 VENC_TskInit();
i32 VENC_CmdStart(u32 dev, u32 sub);
i32 VENC_CmdStop(u32 dev, u32 sub);
i32 VENC_CmdForceIFrame(u32 dev, u32 sub);
i32 VENC_CmdSetPrm(u32 dev, u32 sub, const ENCODER_PARAM *prm);
i32 VENC_CmdInsertUserPic(u32 dev, u32 sub, const VENC_USER_PIC *pic);
i32 VENC_CmdSetPrivPrm(u32 dev, u32 sub, const VENC_PRIV_PRM *prm);
i32 VENC_CmdSetRegion(u32 dev, u32 sub, const VENC_ROI_RECT *roi); // of all three streams

/** 1: the visible camera's sub stream shows the infrared camera, 0: its own. */
i32 Venc_tskSwitchVisrc(u32 src);

// Under the stream's lock.
i32 Venc_tskStartEncode(u32 dev, u32 sub, VENC_TSK_STREAM *stream);
i32 Venc_tskStopEncode(VENC_TSK_STREAM *stream);

/** Kept for its name. */
i32 Venc_tskGetDupHandle(u32 dev, u32 sub, DUP_CHAN_HANDLE **out); // only checks its arguments
const char *Venc_tskGetFuncitonList();
}

namespace dsp {

/** Gives a stream its channel, which it keeps for good. Under the stream's lock. */
i32 claimVencChannel(u32 dev, u32 sub, VENC_TSK_STREAM &stream);

} // namespace dsp
