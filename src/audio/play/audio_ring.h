// Rings: clips that are handed over whole. The host, prompts for events and self-tests start them.
// Lists of pieces (files/ring_list.h) take the speaker by the same rules.
#pragma once

#include "audio/audio_status.h"

extern "C" {
/** -1 also when something of higher rank goes on. The clip is copied. */
i32 Audio_drvSetPlayParam(u32 chan, const AUDIO_PLAY_PRM *prm);

/** Ends any ring of the channel, also a list of pieces; there is no event. */
i32 Audio_drvStopPlayAudio(u32 chan);
/** Ends a clip alone. */
i32 Audio_drvStopRingPlayAudio(u32 chan);

/** A source of the playback thread; it ends the clip behind its last frame. */
i32 Audio_drvGetRingData(u32 chan, void **data, u32 *len, u32 *sampleRate);
}

namespace dsp {

/** Makes the clip's buffers of a channel. */
bool createRing(u32 chan);

/** What has given way to a ring or a text. */
struct CutOffSound {
    AUDIO_RANK ring; // playType 0: none
    u32 fileID;
    bool isSpeech;
    AUDIO_RANK speech;
    u32 text;
};

// These are called with the ring's lock.
/** Ends what sounds, for something of high enough rank. */
CutOffSound clearSpeaker(u32 chan);
/** Gives the speaker to a ring of high enough rank. */
CutOffSound takeSpeaker(u32 chan, AUDIO_RANK rank, u32 fileID, bool isList);
/** No ring plays any more; of a list the pieces go too. */
void leaveSpeaker(u32 chan);

/** Tells speech and host of it, when the lock is free again. */
void tellCutOff(u32 chan, const CutOffSound &cutOff);

/** Ends a list of pieces, or a clip, without an event. */
i32 stopRing(u32 chan, bool isList);
/** Ends the clip with this number, unless another sound has taken over. */
void stopClip(u32 chan, u32 fileID);

} // namespace dsp
