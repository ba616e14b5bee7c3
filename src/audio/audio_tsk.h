// Audio: start-up and host commands. Those of speech and voiceprints: speech_tsk.h.
#pragma once

#include "dsp/audio.h"
#include "dsp/encode.h"

extern "C" {
i32 Audio_tskInit();
/** Before the host's pools are closed: no more sound goes there until the next start. */
i32 Audio_tskDeInit();

i32 Audio_CmdSetPrm(u32 dev, u32 stream, const ENCODER_PARAM *prm); // packing of a stream's audio

/**
 * The sound of a stream ends with its pictures, whichever channel it comes from, and is back when
 * they start again. When the stop returns, no packet follows. A stop that finds neither sound nor
 * pictures is forgotten: the first parameters bring sound without a start.
 */
void Audio_drvStreamStart(u32 dev, u32 stream);
void Audio_drvStreamStop(u32 dev, u32 stream);

i32 FUN_HOST_CMD_TEST(const AUDIO_TEST_PRM *prm);
i32 FUN_HOST_CMD_SET_AUDIO_LOOPBACK(u32 chan, const AUDIO_LOOPBACK_PRM *prm);
i32 FUN_HOST_CMD_SET_TALKBACK(u32 chan, const AUDIO_ENABLE_PRM *prm);
i32 FUN_HOST_CMD_START_AUDIO_PLAY_BACK(u32 chan, AUDIO_PLAY_PRM *prm);
i32 FUN_HOST_CMD_STOP_AUDIO_PLAY_BACK(u32 chan);
i32 FUN_HOST_CMD_START_AUDIO_RECORD(u32 chan, const AUDIO_RECORD_PRM *prm);
i32 FUN_HOST_CMD_SET_MANAGE_TALKTO_RESIDENT(const AUDIO_ENABLE_PRM *prm);
i32 FUN_HOST_CMD_SET_DOOR_TALKTO_RESIDENT(const AUDIO_BRIDGE_PRM *prm);

// Their records name the device.
i32 FUN_HOST_CMD_SET_AI_VOLUME(const AUDIO_AI_VOLUME *prm);
i32 FUN_HOST_CMD_SET_AO_VOLUME(const AUDIO_AO_VOLUME *prm);
i32 FUN_HOST_CMD_SET_AI_VOLUMETEST(const AUDIO_GAIN_TEST *prm);
i32 FUN_HOST_CMD_SET_AO_VOLUMETEST(const AUDIO_GAIN_TEST *prm);

i32 FUN_HOST_CMD_START_AUDIO_MIX(u32 chan);
i32 FUN_HOST_CMD_STOP_AUDIO_MIX(u32 chan);
i32 FUN_HOST_CMD_START_AUDIO_BROADCAST(u32 chan, AUDIO_BROADCAST_PRM *prm);
i32 FUN_HOST_CMD_STOP_AUDIO_BROADCAST(u32 chan, const AUDIO_BROADCAST_PRM *prm);
i32 FUN_HOST_CMD_SET_AMER_PARAM(u32 chan, const AUDIO_AMER_PRM *prm);

const char *Audio_tskGetFuncitonList();
}
