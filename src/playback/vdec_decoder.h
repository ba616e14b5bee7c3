// What the files of the decoder driver share: its record, and the calls that nobody else needs.
#pragma once

#include <atomic>

#include "platform/queue.h"
#include "platform/worker.h"
#include "playback/frame_control.h"
#include "playback/vdec_drv.h"
#include "playback/vdec_hal.h"

enum VDEC_DECODE_MODE : u32 {
    VDEC_DECODE_FRAME_CONTROL = 0, // pictures are left out when the stream is said to be too fast
    VDEC_DECODE_REDUCE = 1,        // whenever they come too fast
};

/**
 * The SoC's decoder of a channel. A picture's descriptor is always in one place: free in emptyQue,
 * waiting for a display in fullQue, taken, or held by the thread that fills or moves it.
 */
struct VDEC_PLAT_DEC {
    u32 chan;
    std::atomic<u32> created;
    std::atomic<u32> started;
    u32 isFresh;              // no frame since the start
    std::atomic<u32> session; // another one with each start by a command; 0: stopped
    std::atomic<u32> width;   // of the last film
    std::atomic<u32> height;
    std::atomic<u32> decodeMode; // VDEC_DECODE_MODE
    VDEC_HAL_CTRL *halChn;
    dsp::Worker thread; // Vdec_drvPlatDecThrMain; parked while nothing is decoded
    SAL_FRAME_BUF frames[VDEC_HAL_FRAME_CNT];
    std::atomic<bool> isTaken[VDEC_HAL_FRAME_CNT];
    SAL_QUE *fullQue;
    SAL_QUE *emptyQue;
    dsp::RateWindow rate;
    FRM_CTRL_INFO *frmCtrl;
    std::atomic<u32> capEnable; // 1: the host is to be told the size of the pictures
    u32 capFrames;              // since then
};

extern "C" {
i32 Vdec_drvSetDecodeMode(u32 chan, u32 mode); // VDEC_DECODE_MODE; kept for its name
/** Kept for its name. */
i32 Vdec_drvSetFrmInfo(u32 chan, u32 frames, u32 time); // as FrmCtrl_drvSetFrmInfo
/** The host gets STREAM_ELEMENT_DEC_CAP_INFO with the third frame from now on. */
i32 Vdec_drvSetCapEn(u32 chan); // kept for its name
/** Kept for its name. */
i32 Vdec_drvBindBlit(VDEC_CHAN_HANDLE *handle, const VDEC_BIND_PRM *prm, u32 mode);

/** Appends a coded frame to a file, when the debug shell has asked for it. */
i32 Vdec_drvSaveH264Stream(u32 chan, const SAL_FRAME_BUF *frame);

/** Saves a decoded picture, likewise. */
void Vdec_drvSavePicture(u32 chan, const SAL_FRAME_BUF *desc);

void *Vdec_drvPlatDecThrMain(void *plat);
/** Gets the descriptors, all of them free. */
i32 Vdec_drvPlatCreateFrames(VDEC_PLAT_DEC *plat);
/** Everything that waits for a display is free again. Only while the thread is parked. */
void Vdec_drvPlatClearBuff(VDEC_PLAT_DEC *plat);
}

namespace dsp {

/** Records stay: displays can bring pictures back when the decoder is gone. */
extern VDEC_PLAT_DEC decoders[VDEC_DRV_MAX_CHN];

/** The decoder of a channel, while there is one; else NULL. */
VDEC_PLAT_DEC *findDecoder(u32 chan);

} // namespace dsp
