// Who talks with whom: the host's talk-back, a channel that is heard on another, the manager's
// station, the bridge between a digital door and an analog indoor station. Called by the host's
// commands; the threads follow.
#pragma once

#include "dsp/audio.h"

extern "C" {
i32 Audio_drvSetAudioTalkBack(u32 chan, const AUDIO_ENABLE_PRM *prm);
i32 Audio_drvAudioLoopBack(u32 aiChn, u32 aoChn, u32 enable);

/** The resident behind a channel talks through the streams of camera 0 in place of the visitor. */
i32 Audio_drvAudioManageToResident(u32 chan, u32 enable);
i32 Audio_drvSetDigiDoorToAlogInDoor(u32 micIn, u32 anaOut, u32 anaIn, u32 spkOut, u32 enable);
}
