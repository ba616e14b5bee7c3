// Display devices and their channels: the records on which all sources of this folder work, and who
// may touch them when. A channel is a window on its device with one source: a camera, a decoder or
// a still picture.
//
// Locks, outermost first; each is held together with later ones only:
//
//     commandMutexHdl of the module: a command that concerns channels, from its first step to its
//                    last. Commands come from several threads, and each finds the displays as
//                    another has left them; beside it only the channels' own threads work.
//     chnMutexHdl    of a channel: its source, settings and own frames. The channel's thread holds
//                    it for a whole turn, a command while it changes something. Nobody keeps
//                    another channel's at the same time.
//     mMrgMutexHdl   of a channel: its thermal view, from a change until it is complete, and from
//                    the merge of a picture until that is shown.
//     layerMutexHdl  of a device: the window and layer of its channels, the picture into which they
//                    are merged, and the output path. So a command that stops the path, turns or
//                    mirrors it and starts it again holds it all the while, and no push fails. Only
//                    Disp_halSendFrame takes it by itself; disp_hal.h says which others expect it.
//
// A command that stops or moves a channel parks its thread first (Disp_drvChnCtrl), with none but
// the first of these locks, and then takes them. So nothing is drawn after a stop, and a turn reads
// the size of its own channel's window without layerMutexHdl.
//
// Pictures: what a turn takes from a source is the turn's until it gives it back, once, on every
// path. It may do so as soon as Disp_halSendFrame returns: by then the picture is copied or shown.
// Only a decoder's last one stays with its channel, since a film that pauses sends no other.
// A channel's own frames are kept for good and belong to whoever holds chnMutexHdl; those of the
// thermal view to whoever holds mMrgMutexHdl; the merged pictures to whoever holds layerMutexHdl.
//
// The debug tables read without locks, since the crash report prints them too.
#pragma once

#include <atomic>
#include <mutex>

#include "dsp/display.h"
#include "dsp/dsp.h"
#include "platform/frame.h"
#include "platform/worker.h"
#include "playback/vdec_drv.h"
#include "system/task_id.h"
#include "vproc/dup_chan.h"
#include "vproc/vpe_merge.h"

constexpr u32 DISP_DRV_MAX_DEV_NUM = DSP_MAX_DISP;

/** DISP_DEV_PRM::eVoDev. */
enum DISP_OUT_TYPE : u32 {
    DISP_OUT_LCD = 0,
    DISP_OUT_HDMI = 2,
    DISP_OUT_CVBS = 3,
    DISP_OUT_MIPI = 4,
};

/** Where a channel's pictures come from. */
struct DISP_IN_MODULE {
    u32 enable;  // 1 while a handle is held
    u32 modId;   // SYSTEM_MOD_ID_VDEC, _DUP, or _NULL for a still picture; 0 before the first one
    u32 addr;    // decoder or camera, as the host named it
    u32 alg;     // 1: with boxes around the faces
    u32 started; // 0: the channel's thread leaves it alone
    u32 createFlags; // DUP_OPS_FLAG
    u64 since;       // pictures from before this time are not shown; microseconds
    VDEC_CHAN_HANDLE *pVdecHandle;
    SAL_FRAME_BUF decodedFrame; // the decoder's last picture, on loan as long as it is shown
};

/**
 * The out channel of a camera that a window has shown. A camera has few, which others want too: the
 * window keeps its own through stops, decoders and still pictures, until it shows another camera.
 */
struct DISP_CAMERA {
    DUP_CHAN_HANDLE *handle;
    u32 addr; // as the host named the camera
};

/** A part of the source's upright picture. */
struct DISP_CROP_WINDOW {
    u32 enable;
    SAL_CROP rect;
};

constexpr u32 DISP_EIF_FRAME_MAX = 3;

/** Copies of fused pictures, as large as the channel's window. */
struct DISP_EIF_RING {
    u32 ringIdx; // the next to fill
    SAL_FRAME_BUF frames[DISP_EIF_FRAME_MAX];
};

/** A channel that follows the face. Its camera gives whole pictures meanwhile. */
struct DISP_PTZ {
    DISP_CROP_WINDOW crop; // counts while dispPtz is set
    SAL_FRAME_BUF frame;
    u32 lostCnt; // turns since there was exactly one face
};

/** A thermal picture beside the live one, all under mMrgMutexHdl. */
struct DISP_THERMO {
    u32 thermoEnable;
    u32 showType; // DISP_THERMO_SHOW
    u8 *thermoJpegBuf;
    u8 *thermoDecBuf;
    u32 thermoDecLen;
    SAL_FRAME_BUF stThermoFrameBuf;   // the thermal picture, as the output needs it
    SAL_FRAME_BUF stThermoBgFrameBuf; // the canvas under both
    SAL_CROP stWlRect;                // on the canvas
    SAL_CROP stThermoRect;
    SAL_CROP liveWindow; // the live picture on the device, as the host has placed it
    VPE_MERGE_PRM stVideoMergePrm;
};

struct DISP_CHN {
    u32 voDev; // the first three change only while nothing runs
    u32 uiChan;
    u32 rotate; // clockwise quarter turns from the upright picture to the panel

    std::atomic<u32> enable; // 1 while the channel runs
    dsp::Worker thread;      // parked while it does not

    std::mutex chnMutexHdl;
    DISP_IN_MODULE stInModule;
    DISP_CAMERA camera;
    DISP_CROP_WINDOW crop;
    u32 rotateSet; // 1: it has been turned once and for all
    u32 dispPtz;   // not 0: follows the face
    u32 fbeEnable; // brightens the face
    u32 fbeWhite;
    u32 fbeFil;
    u32 fbePrmNew; // 1 until the last three are applied
    float fbeGain;
    u32 faceNum;        // faces in the last list
    NORM_RECT stFbeRoi; // the widest one, in the picture that is shown
    u32 uiNoSignal;     // 1 once stNoSignalFrame exists
    SAL_FRAME_BUF stNoSignalFrame;
    u32 isStillShown;            // 1 while that is what the window shows, whenever it runs
    SAL_FRAME_BUF mirroredFrame; // of dsp::sendReadable
    SAL_FRAME_BUF cpyFrame;
    DISP_EIF_RING eif;
    DISP_PTZ ptz;

    std::mutex mMrgMutexHdl;
    DISP_THERMO thermo;

    // Under the device's layerMutexHdl.
    u32 leftTopX; // the window on the device, 0 x 0 after a stop
    u32 leftTopY;
    u32 chnW;
    u32 chnH;
    u32 layer;           // the lower one lies on top
    SAL_CROP stVoRegion; // the window in the device's merged picture: the size to ask sources for

    // Written by the thread, printed by the debug shell.
    u32 totalFrmCnt;
    u32 fps;
    u32 fpsStartTime;
    u32 fpsFrmCnt;
    u64 dispTimeGetFrame; // microseconds
    u64 dispTimeFbeProcess;
    u64 dispTimeSendFrame;
    u64 dispTimePutFrame;
};

/** A device's channels and the picture that they make together. */
struct DISP_LAYER {
    u32 chnNum; // channels that exist
    DISP_CHN chn[DISP_CHN_NUM_MAX];

    std::mutex layerMutexHdl;
    SAL_FRAME_BUF mergeFrame;  // two channels are put together here
    SAL_FRAME_BUF vdecPpFrame; // what the device shows, unless it shows a source's own picture
    u32 dispSendChnReady[DISP_CHN_NUM_MAX];  // 1: in the picture that is being made
    u32 chnReadyFailedCnt[DISP_CHN_NUM_MAX]; // pictures in a row for which a channel was late
    u32 forcedCnt;  // pictures shown without a new one of the other channel
    u32 sentChnCnt; // channels that had a part in the last picture
};

struct DISP_DEV {
    std::atomic<u32> enable; // 1 once the output runs
    u32 voDev;
    u32 eVoDev;
    u32 width;
    u32 height;
    u32 fps;
    DISP_LAYER szLayer;
    std::atomic<DISP_CHN *> faceChn; // whose boxes lie on the panel: disp_draw_drv
};

struct DISP_COMMON {
    std::mutex commandMutexHdl;
    std::atomic<u32> commandCnt; // commands that hold it or wait for it
    std::atomic<u32> devCnt;
    std::atomic<u32> logFlag; // 1: face positions are logged
    DISP_DEV dev[DISP_DRV_MAX_DEV_NUM];
};

extern "C" {
extern DISP_COMMON g_stDispCommon;

i32 Disp_drvDevCreate(u32 voDev);
i32 Disp_drvInit(u32 voDev, const DISP_DEV_PRM *prm);
/**
 * Stops the device and its channels, which all have to run. They keep their sources; the next
 * Disp_drvInit makes the device ready again.
 */
i32 Disp_drvDeInit(u32 voDev);
i32 Disp_drvVoChnTskInit(u32 voDev, const DISP_DEV_PRM *prm);

u32 Disp_drvGetDevCnt();
DISP_DEV *Disp_drvGetDev(u32 voDev);                // NULL: there is none
DISP_CHN *Disp_drvGetDevChn(u32 voDev, u32 uiChan); // NULL: there is none
u32 Disp_drvGetDevChnMaxCnt(u32 voDev);

/** 1 wakes the channel's thread; 0 parks it and returns when its turn is over. */
i32 Disp_drvChnCtrl(DISP_CHN *chn, u32 enable);
/** The same, if the channel is in the state `from`; else -1. */
i32 Disp_drvChnChangStatus(DISP_CHN *chn, u32 from, u32 to); // kept for its name
}

namespace dsp {

/** Which of a device's channels lies on top where their windows meet. */
inline bool isOver(const DISP_CHN &chn, const DISP_CHN &other)
{
    return chn.layer == other.layer ? chn.uiChan > other.uiChan : chn.layer < other.layer;
}

/** The window of a running channel that lies over this one, with layerMutexHdl held; else 0 x 0. */
SAL_CROP coverOf(const DISP_LAYER &layer, const DISP_CHN &chn);

/**
 * Where a window on the device lies in the device's merged picture. The output turns that by
 * `rotate` and then mirrors it, as Disp_halMirrorChn has been told.
 */
SAL_CROP placeInPicture(const SAL_CROP &window, u32 mirror, u32 rotate, u32 devWidth,
                        u32 devHeight);

} // namespace dsp
