// The state of image fusion, for its own sources. Its thread works with it; from the thread's
// parking to its waking the record is the caller's.
#pragma once

#include <atomic>
#include <mutex>

#include "capture/capt_geometry.h"
#include "platform/worker.h"
#include "vproc/dup_chan.h"
#include "vproc/fusion/vpe_lut.h"
#include "vproc/latest_frame.h"

constexpr u32 EIF_RING_SLOTS = 3;

/** A wish of the ISP counts after five seconds without a pause. */
struct EIF_STATUS_START_STOP {
    std::mutex lock; // of all but the thread
    i32 state;       // 0 no wish, 1 fusion on, -1 off
    u32 start;       // milliseconds
    u32 elapsed;     // as the thread saw it last
    u32 flips;       // wishes that did not last, since flipsSince
    u32 flipsSince;
    dsp::Worker thread;
};

struct EIF_RING_SLOT {
    LATEST_FRAME_INFO info;
    SAL_FRAME_BUF frame;
};

/** Media memory with the curve that lifts dark luma. */
struct EIF_GRPH_BUF {
    void *virAddr;
    u32 phyAddr;
};

struct EIF_MOD_PRM {
    std::atomic<bool> isCreated;
    EIF_GRPH_BUF grphBuf;
    dsp::Worker thread; // parked while the host wants no fusion
    std::mutex setLock; // of those who park it

    std::atomic<u32> runFlag;   // the host wants fusion
    bool isStarted;             // and the ISP, too
    std::atomic<bool> isFusing; // others show what comes of it: ends before isStarted
    EIF_STATUS_START_STOP request;

    VPE_HANDLE vpe;
    std::atomic<DUP_CHAN_HANDLE *> encoderChannel; // of visible pictures; the encoder's own
    DUP_CHAN_HANDLE *visibleChannel;               // fusion's, where the encoder has lent none
    DUP_CHAN_HANDLE *infraredChannel;
    u64 lastVisible; // frame count of the last picture that was fused

    EIF_RING_SLOT ring[EIF_RING_SLOTS];
    std::atomic<u32> current; // slot that is written next

    std::atomic<i32> shift; // in pixels, of the face's distance
    std::atomic<u32> timeStat;
    std::atomic<u32> saveData;
    u32 savedCount;
};

/** How another module holds fusion. */
struct EIF_CHAN_HANDLE {
    EIF_MOD_PRM *pstModPrm;
    u32 chan;
};

struct EIF_ASK_PRM {
    u32 modId;
    u32 reserved[5];
    u32 chan;
};

struct EIF_SET_PARAM;

extern EIF_MOD_PRM gEifMod;

extern "C" {
// eif_create.cpp
i32 Eif_drvInit();
i32 Eif_drvModCreate(EIF_MOD_PRM *mod);
i32 EIF_askCreateChan(u32 index, EIF_MOD_PRM **handle);

// eif_drv.cpp
void *Eif_drvDataProcThread(void *arg);

// eif_switch.cpp
i32 Eif_drvSetPrm(u32 chan, const EIF_SET_PARAM *prm); // from any thread
// For the fusion thread, or while it is parked:
i32 Eif_statusCheck(EIF_MOD_PRM *mod); // 0: fuse in this pass
i32 Eif_drvstart(EIF_MOD_PRM *mod);
i32 Eif_drvDupChnCreate(EIF_MOD_PRM *mod);
i32 Eif_drvstop(EIF_MOD_PRM *mod);
i32 Eif_drvFramesTimeCheck(EIF_STATUS_START_STOP *record, u32 on); // 0: it has lasted
void *Eif_drvTimeCountThread(void *arg);

// eif_hal.cpp
i32 Eif_halGrphBufInit(EIF_GRPH_BUF *buffer);
i32 Eif_halGrphBufDeInit(EIF_GRPH_BUF *buffer);                                 // kept for its name
i32 Eif_halLumaIncrease(const SAL_FRAME_BUF *frame, const EIF_GRPH_BUF *curve); // kept for its name
void Eif_neonCopy(void *destination, const void *source, u32 length);           // kept for its name
/** The luma of the infrared picture and the colours of the warped one. */
i32 Eif_drvProcess(EIF_MOD_PRM *mod, const SAL_FRAME_BUF *warped, const SAL_FRAME_BUF *infrared,
                   SAL_FRAME_BUF *out);

// eif_op.cpp
i32 Eif_opGetBlit(EIF_CHAN_HANDLE *handle, SAL_FRAME_BUF *buffer); // kept for its name
i32 Eif_opPutBlit(EIF_CHAN_HANDLE *handle, SAL_FRAME_BUF *buffer); // kept for its name
i32 EIF_askDeleteChan(EIF_ASK_PRM *request);                       // kept for its name
i32 Eif_drvVersionInfo(u32 word);                                  // kept for its name
i32 Eif_drvDestroy(); // fusion stays for the life of the process; kept for its name
}

namespace dsp {

/** The size in which both cameras' pictures come to fusion. */
CAPT_RECT_SIZE fusedSize(const VIDEO_MATRIX_INFO &source);

/** Sets a camera's sharpness, on boards where fusion changes it. */
void sharpen(u32 camera, i32 level);

} // namespace dsp
