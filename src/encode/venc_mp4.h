// A stream's MP4 recording: a file on the device and the same bytes in the stream's record pool.
// The debug shell switches it on. Sound records into the same file: audio channel n into that of
// stream n of camera 0.
//
//     dsp::createMp4Packer(dev, sub, &handle); // of venc_pack.h, once
//     dsp::beginMp4(dev, sub, VENC_MP4_SOUND);
//     dsp::appendMp4(dev, sub, in); // for each frame
//     dsp::closeMp4(dev, sub, VENC_MP4_SOUND);
#pragma once

#include "pack/mux.h"

struct VENC_CHN;

/** What takes part in a recording. */
enum VENC_MP4_PART : u32 { VENC_MP4_PICTURES = 1, VENC_MP4_SOUND = 2 };

extern "C" {
/**
 * Ends a recording that was switched off; with `finish` 1 also one that is still on. The channel's
 * thread asks with 0 after each frame.
 */
i32 Venc_drvBackOut(VENC_CHN *chn, u32 finish);
}

namespace dsp {

/**
 * Joins the stream's recording. The first frame of the first part begins a new file; until the last
 * one is complete, frames are refused with MUX_ERR_NEED_DATA. So is sound before the first picture,
 * when the stream's pictures are to be recorded, too.
 */
i32 beginMp4(u32 dev, u32 sub, VENC_MP4_PART part);

/**
 * Packs a described frame (bVideo tells its part) into file and pool, through its own output
 * buffer. 0; the packer's MuxError when it refuses the frame; -1 when the part is not, or no
 * longer, in the recording. That ends while the disk still has room for its index.
 */
i32 appendMp4(u32 dev, u32 sub, MUX_IN_DATA_BUFF &in);

/**
 * Leaves the recording. The pictures end it for both, the sound only when no pictures are recorded:
 * then a thread puts the index in front of the file, and a log line tells when that is complete.
 */
i32 closeMp4(u32 dev, u32 sub, VENC_MP4_PART part);

/** For the end of the process: completes the files of all recordings, which may take minutes. */
void endRecordings();

/**
 * Adds a described frame to the channel's recording, if that is switched on. A frame that it can't
 * take, such as one of another size, ends it; the live stream goes on.
 */
void packMp4(VENC_CHN &chn, MUX_IN_DATA_BUFF &in);

} // namespace dsp
