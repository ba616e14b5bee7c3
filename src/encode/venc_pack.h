// Packs each encoded frame as the stream's flags ask, and writes it into the host's pools. The
// packers of a stream also take its analysis packets.
#pragma once

#include <atomic>

#include "dsp/dsp.h"
#include "encode/venc_prm.h"
#include "pack/mux.h"
#include "platform/mutex.h"

struct VENC_CHN;

constexpr u32 VENC_NO_PACKER = 255; // in place of a handle

/** The packers of a channel; they live as long as it is claimed. */
struct VENC_PACKERS {
    u32 devChan;
    u32 psFlag; // 1: the stream is packed so
    u32 rtpFlag;
    u32 mp4Flag;
    u32 psHandle; // packers
    u32 rtpHandle;
    u32 mp4Handle;
    u32 outBufSize;
    u8 *outBuf;
};

/** The packers that a stream asks for. */
struct VENC_PACK_FLAGS {
    u32 reserved;
    u32 ps;
    u32 rtp;
    u32 mp4;
};

/**
 * The MP4 packer of a stream, shared by its video and its audio for the life of the process. Both
 * use it through venc_mp4.h.
 */
struct VENC_MP4_PACKER {
    u32 handle;
    u32 isCreated;
    u32 parts;                  // VENC_MP4_PART: who takes part in the recording
    u32 length;                 // of its samples, bytes
    MUX_OUT_INFO index;         // of the last recording, until its file has got it
    std::atomic<u32> diskSpace; // that the index, or a frame on its way, will take
    SAL_MUTEX *lock;            // of every use of the packer
};

extern "C" {
extern VENC_MP4_PACKER gstMuxMp4DrvCtrl[VENC_DEV_MAX][DSP_STREAM_CNT];

i32 Venc_drvMuxCreate(u32 type, u32 *handle);
i32 Venc_drvPackCreate(u32 dev, u32 sub, const VENC_PACK_FLAGS *flags, VENC_PACKERS *packers);
i32 Venc_drvFramePack(VENC_CHN *chn);
/** Kept for its name. */
i32 Venc_drvTransRtpPack(MUX_IN_DATA_BUFF *in, const VENC_PACKERS *source); // into the re-pack ring
}

namespace dsp {

/** For video and audio: the first to ask makes the stream's MP4 packer, and a missing lock. */
i32 createMp4Packer(u32 dev, u32 sub, u32 *handle);

/** Adds packets with the found faces to the last frame, wherever the stream itself goes. */
void packFaces(const VENC_CHN &chn);

/**
 * Whether the stream's record pool has got a key frame since the host's start, with the map that
 * tells players of the sound. True for a stream that has no pictures.
 */
bool hasRecordedKey(u32 dev, u32 sub);

/** Writes a packed frame into the stream's record pool. */
i32 recordPacked(u32 dev, u32 sub, const MUX_IN_DATA_BUFF &packed);

} // namespace dsp
