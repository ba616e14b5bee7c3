// Decoders of the host's streams, and the handle through which the display takes their pictures.
//
//     DUP_ASK_PRM ask = {.createFlags = DUP_OPS_FLAG_QUE};
//     VDEC_CHAN_HANDLE *handle = nullptr;
//     if (Vdec_drvAskCreateChn(0, &handle, &ask) != 0)
//         return -1;
//     DUP_OUT_RES size = {640, 480};
//     DUP_CMD_PRM set = {VDEC_CMD_SET_OUT_SIZE, &size};
//     handle->SetBlitPrm(handle, &set); // before this there is no picture
//     if (handle->GetBlit(handle, &frame) == 0) {
//         ...
//         handle->PutBlit(handle, &frame);
//     }
//
// A decoder belongs to its channel's decode thread or to the command that has parked this thread
// (vdec_tsk.h): start, stop and frames come one after the other. Only the pictures pass between
// threads, from the decoder's own to those of the displays, under a lock that is held for no more
// than moving them. What a display has taken stays valid until it gives it back, also behind a
// stop.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"
#include "vproc/dup_chan.h"

enum VDEC_KIND : u32 {
    VDEC_KIND_PLAT_H264 = 0x100096,
    VDEC_KIND_PLAT_H265 = 0x100265,
    VDEC_KIND_PLAT_MJPEG = 0x101002,
    VDEC_KIND_SOFT_H264 = 0x200096,
    VDEC_KIND_SOFT_H265 = 0x200265,
    VDEC_KIND_SOFT_MJPEG = 0x201002,
};

constexpr u32 VDEC_DRV_MAX_CHN = 2; // decode channels with a decoder

/** Instead of a frame's pts: nobody sees its picture, which only later ones need. */
constexpr u64 VDEC_HIDDEN_PTS = ~u64{0};

/** A decoder, as far as others ask for it. */
struct VDEC_DRV_OBJ {
    u32 built; // 1 once there has been a decoder of this kind
    u32 decKind;
    u32 chan = 0; // its number
};

struct VDEC_DRV_STATUS {
    u32 objCnt; // decoders that exist
    VDEC_DRV_OBJ obj[VDEC_DRV_MAX_CHN];
};

constexpr u32 VDEC_CMD_SET_OUT_SIZE = 0x500101; // DUP_OUT_RES; other commands do nothing

struct VDEC_CHAN_HANDLE {
    u32 createFlags;                                                // DUP_OPS_FLAG
    i32 (*GetBlit)(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame); // does not wait
    i32 (*PutBlit)(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame);
    i32 (*CopyBlit)(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame); // into the caller's own
    i32 (*SetBlitPrm)(VDEC_CHAN_HANDLE *handle, const DUP_CMD_PRM *prm);
    VDEC_DRV_OBJ *obj;
};

extern "C" {
extern VDEC_DRV_STATUS g_stVdecDrvStatus;

i32 Vdec_drvCreate(u32 chan);
i32 Vdec_drvDelete(u32 chan);
i32 Vdec_drvStart(u32 chan);
i32 Vdec_drvStop(u32 chan);

/**
 * Decodes one frame: width, height, virAddr[0], bufLen, pts, and in dataFormat its VIDEO_ENC_TYPE.
 * A key frame begins with its parameter sets. The data stays as it is, and is read before this
 * returns. It can send an event, and the host's answer can stop the channel; then this is 0.
 */
i32 Vdec_drvProc(u32 chan, const SAL_FRAME_BUF *frame);

// Switches of the debug shell, for all decode channels.
u32 Vdec_drvOpenDecLog(u32 chan);
u32 DemPrintChnInfoCheckFlag(u32 chan, u32 who); // DEM_READER
u32 DemSaveStreamCheckFlag(u32 chan);

i32 Vdec_drvAskCreateChn(u32 chan, VDEC_CHAN_HANDLE **handle, const DUP_ASK_PRM *ask);
i32 Vdec_drvAskDeleteChn(VDEC_CHAN_HANDLE *handle);
}
