// The encoder's channels, one for each stream of each camera: claimed with the stream's first
// command, then created and deleted as often as the host starts and stops it. Called by the host's
// commands (venc_tsk), overlays, image fusion and the debug shell.
#pragma once

#include <atomic>
#include <initializer_list>

#include "dsp/encode.h"
#include "encode/sources/venc_crop.h"
#include "encode/sources/venc_route.h"
#include "encode/venc_hal.h"
#include "encode/venc_pack.h"
#include "pack/frame_time.h"
#include "platform/mutex.h"
#include "platform/worker.h"
#include "vproc/dup_chan.h"

constexpr u32 VENC_CHN_MAX = 9; // of which eight find a path of the encoder

struct VENC_FPS_STAT {
    u32 CurFps;      // over the last minute
    u32 outFrameCnt; // since the channel was created
    u32 startCnt;    // at the start of the current minute
    u64 startTime;   // microseconds
};

struct VENC_CHN {
    u32 DevChan;
    u32 SubChan;
    u32 slot; // also the channel's number in venc_hal

    // Switched by the debug shell.
    std::atomic<u32> saveStream;
    std::atomic<u32> printPackInfo;
    std::atomic<u32> saveRtp;
    std::atomic<u32> savePs;
    std::atomic<u32> saveMp4;

    u32 isMp4Recording;            // since saveMp4 was switched on; the thread's own
    std::atomic<u32> DataRecvMode; // VENC_DATA_MODE
    /** Channels of the frame distribution: of the stream's own camera, and of the infrared one. */
    DUP_CHAN_HANDLE *dupHandles[2];
    dsp::Worker thread; // parked while the channel receives nothing
    VENC_CHN_PRM prm;
    VENC_PACKERS packers;
    std::atomic<u32> hasRecordedKey; // since the host's start
    VENC_FRAME_INFO frame;           // the last one
    dsp::FrameTime time;
    VENC_FPS_STAT fpsStat;
    std::atomic<u32> privType; // VENC_PRIV_PRM's
    std::atomic<u32> privValue;
    std::atomic<u32> isInfrared; // the visible camera's stream shows the infrared one
    VENC_CROP crop;

    // Pictures of the host (venc_pic.h). Each thread, once started, stays for good.
    u32 liveMode;          // DataRecvMode that comes back after them
    SAL_FRAME_BUF userPic; // in place of the camera's
    dsp::Worker userPicThread;
    VENC_FUSION_BUF fusion; // merged with the visible camera's
    dsp::Worker fusionThread;
    std::atomic<u32> saveFusion; // for a debugger: writes what is merged to files

    bool IsTaskRun() const { return thread.isStarted(); }
    bool isReceiving() const { return thread.isStarted() && !thread.isParked(); }
};

struct VENC_DRV_CTRL {
    u32 PackType; // STREAM_PACK_FLAG of the main streams
    u32 subPackType;
    u32 thirdPackType;
    u32 slotMask; // claimed channels
    /** Of the mask, and of each channel's prm and userPic. */
    SAL_MUTEX *tableLock;
    VENC_CHN chn[VENC_CHN_MAX];
    std::atomic<u32> FpsTime; // seconds between the feeders' frame-rate lines; 0: ten minutes
    VENC_ROUTE routes[VENC_DEV_MAX];
};

extern "C" {
extern VENC_DRV_CTRL gstVencDrvCtrl;

i32 Venc_drvInit();
i32 Venc_drvAddChan(u32 dev, u32 sub, const VENC_CHN_PRM *prm, VENC_CHN **out);
i32 Venc_drvCreate(VENC_CHN *chn, const VENC_CHN_PRM *prm);
i32 Venc_drvDelete(VENC_CHN *chn);

u32 Venc_drvIsNeedRebuild(const VENC_CHN *chn, const VENC_CHN_PRM *prm); // 1 for yes
i32 Venc_drvRebuild(VENC_CHN *chn, const VENC_CHN_PRM *prm);
i32 Venc_drvSetPrm(VENC_CHN *chn, const VENC_CHN_PRM *prm, u32 applyFlag);
i32 Venc_drvSwitchPrm(VENC_CHN *chn, const VENC_CHN_PRM *prm);
i32 Venc_drvSavePrm(VENC_CHN_PRM *dst, const VENC_CHN_PRM *src);
i32 Venc_drvSetDefaultPrm(VENC_CHN_PRM *prm);
i32 Venc_drvSetDefaultPrivPrm(VENC_PRIV_PRM *priv); // kept for its name
i32 Venc_drvSetPrivPrm(VENC_CHN *chn, const VENC_PRIV_PRM *priv);
i32 Venc_drvRequestIDR(VENC_CHN *chn);
i32 Venc_drvInitMem(VENC_CHN *chn, u32 width, u32 height);

/** The thread's pause between two frames; -1 when the channel is deleted. */
i32 Venc_drvSelect(VENC_CHN *chn, u32 milliseconds);

// For overlays, of a stream that has been started once.
i32 Venc_drvGetVencInport(u32 dev, u32 sub, u32 *slot, u32 *inPort);
i32 Venc_drvGetVprocPath(u32 dev, u32 sub, u32 *path);
/** With the size of the coded pictures. 0 and nothing written without a channel. */
i32 Venc_drvGetPrm(u32 dev, u32 sub, VENC_CHN_PRM *out);

i32 Venc_drvEifIsStarted(); // dsp::isFusing() with 0 for yes, -1 for no; kept for its name

// Without effect.
i32 Venc_drvStartEifJob();     // kept for its name
i32 Venc_drvEndEifJob();       // kept for its name
i32 Venc_drvSetJobPrm(u32);    // kept for its name
i32 Venc_drvEifCreate();       // kept for its name
i32 Venc_drvEifDelete();       // kept for its name
void DBG_switchWlOrIrCamera(); // kept for its name
}

namespace dsp {

/** The claimed channel of a stream, or nullptr. */
VENC_CHN *findVencChannel(u32 dev, u32 sub);

/** The thread's last act: gives back the SoC's side of its channel. */
void closeVencChannel(VENC_CHN &chn);

/** Whether a function has all that it needs; a refusal is logged. */
bool areGiven(std::initializer_list<const void *> inputs);

} // namespace dsp
