// Audio: start-up and host commands, also those of speech and voiceprint.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Audio_tskInit();
i32 Audio_CmdSetPrm(u32 dev, u32 stream, void *prm); // packing of a stream's audio

i32 FUN_HOST_CMD_TEST(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AUDIO_LOOPBACK(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_TALKBACK(u32 chan, void *prm);
i32 FUN_HOST_CMD_START_AUDIO_PLAY_BACK(u32 chan, void *prm);
i32 FUN_HOST_CMD_STOP_AUDIO_PLAY_BACK(u32 chan, void *prm);
i32 FUN_HOST_CMD_START_AUDIO_RECORD(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AI_VOLUME(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AO_VOLUME(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_MANAGE_TALKTO_RESIDENT(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_DOOR_TALKTO_RESIDENT(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AI_VOLUMETEST(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AO_VOLUMETEST(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_TTS_PARAM(u32 chan, void *prm);

i32 FUN_HOST_CMD_START_SPEECH_RECOG();
i32 FUN_HOST_CMD_SET_SPEECH_RECOG_PARAM(void *prm);
i32 FUN_HOST_CMD_STOP_SPEECH_RECOG();

i32 FUN_HOST_CMD_START_DVPR_REGIST(void *prm);
i32 FUN_HOST_CMD_STOP_DVPR_REGIST();
i32 FUN_HOST_CMD_START_DVPR_RECOG(void *prm);
i32 FUN_HOST_CMD_SET_DVPR_REGISTER_PRM(void *prm);
i32 FUN_HOST_CMD_STOP_DVPR_RECOG();
i32 FUN_HOST_CMD_DVPR_MODEL_COMPARE(void *prm);
i32 FUN_HOST_CMD_SET_DVPR_KEYWORD(void *prm);
i32 FUN_HOST_CMD_START_DVPR_DATA_IMPORT_REGIST(void *prm);
i32 FUN_HOST_CMD_DVPR_MODEL_CHECK(void *prm);
i32 FUN_HOST_CMD_DVPR_GET_VERSION(void *prm);
i32 FUN_HOST_CMD_SET_DVPR_REGIST_REST();

i32 FUN_HOST_CMD_START_AUDIO_MIX(u32 chan, void *prm);
i32 FUN_HOST_CMD_STOP_AUDIO_MIX(u32 chan, void *prm);
i32 FUN_HOST_CMD_START_AUDIO_BROADCAST(u32 chan, void *prm);
i32 FUN_HOST_CMD_STOP_AUDIO_BROADCAST(u32 chan, void *prm);
i32 FUN_HOST_CMD_SET_AMER_PARAM(u32 chan, void *prm);

const char *Audio_tskGetFuncitonList();
}
