// Frames of talk on their way from a channel's capture thread to its distribution thread.
#pragma once

#include "audio/audio_status.h"

/** 40 ms. */
struct AUDIO_DUP_FRAME {
    u32 dataLen; // bytes
    u64 pts;     // milliseconds
    u8 data[AUDIO_TALK_FRAME_MAX];
};

extern "C" {
i32 Audio_DupQueInit(u32 chan);

/** Copies the frame, and wakes the distribution. With three on their way already it is dropped. */
void Audio_drvSendDataToDupMod(u32 chan, const AUDIO_DUP_FRAME *frame);
}

namespace dsp {

/** The next frame; false when there is none. */
bool takeDupFrame(u32 chan, AUDIO_DUP_FRAME &frame);

} // namespace dsp
