// Streams from the host: start-up, host commands, debug commands, and the channels on which this
// folder works.
//
// Two threads read a channel's ring, each with a demultiplexer of its own: the decode thread sends
// sound to the speaker and pictures to the decoder, the re-pack thread sends the stream back in
// another form. Who may touch what:
//
// - Both threads work in turns (dsp::Worker). Within its turn a thread has its own record, its
//   demultiplexer and, for the decode thread, the channel's decoder for itself.
// - A command that starts, stops or resets takes commandLock and parks both threads; then all of
//   this is the command's. It wakes them before it gives the lock back. So nothing is under way
//   behind a stop, and commands of one channel come one after the other.
// - An event can reach the host within a turn, and the host can answer with a command on that very
//   thread, which cannot wait for itself: Worker::isCaller. Then the command only tries commandLock
//   and fails while another one has it. When the event is over, the turn goes on only if the
//   channel is still started, and sends nothing more of that frame.
// - The other words that a command, the display or the debug shell changes or reads while the
//   threads run are atomic.
//
// Locks, outermost first: commandLock, that of a demultiplexer (demux/demux.h), readIdxLock. No
// turn takes commandLock, but for the case above. The display's side of the decoder has a lock of
// its own (vdec_drv.h), which is taken last.
#pragma once

#include <atomic>
#include <mutex>

#include "dsp/decode.h"
#include "dsp/dsp.h"
#include "platform/worker.h"

struct CIPHER_DEC_START_PRM;

constexpr u32 VDEC_MAX_CHN = DSP_MAX_CHN;

/** A decode channel. Without a ring from the host it does not exist. */
struct VDEC_DEMUX_OBJ {
    std::atomic<u32> started;
    u32 tskId; // 0 until it exists
    u32 chan;
    SHARE_RING_INFO *ring; // bound by each start: the host may bring another
    u32 bufLen;            // of the ring
    dsp::Worker thread;    // Vdec_tskDemuxThread
    u32 demuxHandle;
    u32 demuxAbility;              // DEM_ABILITY bits
    std::atomic<u32> uiDecMode;    // VDEC_DEC_MODE
    u32 muxType;                   // 0 RTP, 1 program stream, 2 MP4
    std::atomic<u32> waitIFrame;   // 1: everything up to the next key frame is dropped
    std::atomic<u32> streamType;   // DEC_STREAM_TYPE
    u32 readIdx;                   // as below; films are read ahead of it
    u32 resets;                    // a frame of an earlier one is dropped
    std::atomic<u32> encrypt;      // 1: frames go to the encryption channel of this number
    std::atomic<u32> chnInfoPrint; // debug
    std::atomic<u32> audFrmCnt;
    std::atomic<u32> vidFrmCnt;
};

/** The re-pack channel of the same ring. */
struct VTRPKT_OBJ {
    std::atomic<u32> active; // 1: the ring is kept until this reader has it too
    u32 tskId;
    u32 chan;
    SHARE_RING_INFO *ring;
    u32 bufLen;
    dsp::Worker thread; // VtrPkt_tskDemuxThread
    u32 outMode;        // a DEM_ABILITY bit
    u32 demuxHandle;
    u32 demuxAbility;
    u32 readIdx; // under readIdxLock; below 2 * bufLen
    u32 resets;  // a packet of an earlier one is dropped
    std::atomic<u32> chnInfoPrint;
};

struct VDEC_OBJ_COMMON {
    std::atomic<u32> objCnt;
    std::mutex commandLock[VDEC_MAX_CHN];
    std::mutex readIdxLock[VDEC_MAX_CHN]; // of both positions and the ring's own, which follows
    VDEC_DEMUX_OBJ demux[VDEC_MAX_CHN];
    VTRPKT_OBJ repack[VDEC_MAX_CHN];
};

extern "C" {
extern VDEC_OBJ_COMMON g_stVdecObjCommon;

i32 Vdec_tskModuleInit();
i32 Vdec_tskModuleDelete(u32 tskId); // the decoder alone; kept for its name

i32 Vdec_tskHostDecStart(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStop(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransPack(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecAttri(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecJpeg(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransToEnc(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStreamType(u32 chan, u32 reserved, void *prm);

// For encryption on board 107, whose input is a stream of the host.
i32 Vdec_tskModuleCreate(u32 chan, CIPHER_DEC_START_PRM *cipherPrm);
i32 Vdec_tskEncryptCtrl(u32 chan, u32 on); // frames go to the encryption channel of this number
i32 Vdec_tskDemuxCtrl(u32 chan, u32 run);
i32 Vdec_tskDemuxreset(u32 chan);

i32 Vdec_drvProcProcess(char *text);
void Vdec_drvHelpInfo();
const char *Vdec_tskGetFuncitonList();
}
