// Host commands for audio, speech and voiceprint.
#include "audio/audio_tsk.h"
#include "dsp/audio.h"
#include "platform/log.h"
#include "system/command_groups.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "audio_hostcmd");

namespace {

using dsp::call;
using dsp::callOnFirst;

/** Fails also when it has recorded: hosts know the command so. */
i32 startRecord(u32 chan, void *param)
{
    call<FUN_HOST_CMD_START_AUDIO_RECORD>(chan, param);
    return -1;
}

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_TEST, call<FUN_HOST_CMD_TEST>},
    {HOST_CMD_SET_AUDIO_LOOPBACK, call<FUN_HOST_CMD_SET_AUDIO_LOOPBACK>},
    {HOST_CMD_SET_TALKBACK, call<FUN_HOST_CMD_SET_TALKBACK>},
    {HOST_CMD_START_AUDIO_PLAY_BACK, call<FUN_HOST_CMD_START_AUDIO_PLAY_BACK>},
    {HOST_CMD_STOP_AUDIO_PLAY_BACK, call<FUN_HOST_CMD_STOP_AUDIO_PLAY_BACK>},
    {HOST_CMD_START_AUDIO_RECORD, startRecord},
    {HOST_CMD_SET_AI_VOLUME, callOnFirst<FUN_HOST_CMD_SET_AI_VOLUME>},
    {HOST_CMD_SET_AO_VOLUME, callOnFirst<FUN_HOST_CMD_SET_AO_VOLUME>},
    {HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, call<FUN_HOST_CMD_SET_MANAGE_TALKTO_RESIDENT>},
    {HOST_CMD_SET_DOOR_TALKTO_RESIDENT, call<FUN_HOST_CMD_SET_DOOR_TALKTO_RESIDENT>},
    {0x80050016, dsp::refuse},
    {HOST_CMD_SET_AI_VOLUMETEST, callOnFirst<FUN_HOST_CMD_SET_AI_VOLUMETEST>},
    {HOST_CMD_SET_AO_VOLUMETEST, callOnFirst<FUN_HOST_CMD_SET_AO_VOLUMETEST>},
    {HOST_CMD_SET_TTS_PARAM, call<FUN_HOST_CMD_SET_TTS_PARAM>},

    {HOST_CMD_START_SPEECH_RECOG, call<FUN_HOST_CMD_START_SPEECH_RECOG>},
    {HOST_CMD_SET_SPEECH_RECOG_PARAM, call<FUN_HOST_CMD_SET_SPEECH_RECOG_PARAM>},
    {HOST_CMD_STOP_SPEECH_RECOG, call<FUN_HOST_CMD_STOP_SPEECH_RECOG>},

    {HOST_CMD_START_DVPR_REGIST, call<FUN_HOST_CMD_START_DVPR_REGIST>},
    {HOST_CMD_STOP_DVPR_REGIST, call<FUN_HOST_CMD_STOP_DVPR_REGIST>},
    {HOST_CMD_START_DVPR_RECOG, call<FUN_HOST_CMD_START_DVPR_RECOG>},
    {HOST_CMD_SET_DVPR_REGISTER_PRM, call<FUN_HOST_CMD_SET_DVPR_REGISTER_PRM>},
    {HOST_CMD_STOP_DVPR_RECOG, call<FUN_HOST_CMD_STOP_DVPR_RECOG>},
    {HOST_CMD_DVPR_MODEL_COMPARE, call<FUN_HOST_CMD_DVPR_MODEL_COMPARE>},
    {HOST_CMD_SET_DVPR_KEYWORD, call<FUN_HOST_CMD_SET_DVPR_KEYWORD>},
    {HOST_CMD_START_DVPR_DATA_IMPORT_REGIST, call<FUN_HOST_CMD_START_DVPR_DATA_IMPORT_REGIST>},
    {HOST_CMD_DVPR_MODEL_CHECK, call<FUN_HOST_CMD_DVPR_MODEL_CHECK>},
    {HOST_CMD_DVPR_GET_VERSION, call<FUN_HOST_CMD_DVPR_GET_VERSION>},
    {HOST_CMD_SET_DVPR_REGIST_REST, call<FUN_HOST_CMD_SET_DVPR_REGIST_REST>},

    {HOST_CMD_START_AUDIO_MIX, call<FUN_HOST_CMD_START_AUDIO_MIX>},
    {HOST_CMD_STOP_AUDIO_MIX, call<FUN_HOST_CMD_STOP_AUDIO_MIX>},
    {HOST_CMD_START_AUDIO_BROADCAST, call<FUN_HOST_CMD_START_AUDIO_BROADCAST>},
    {HOST_CMD_STOP_AUDIO_BROADCAST, call<FUN_HOST_CMD_STOP_AUDIO_BROADCAST>},
    {HOST_CMD_SET_AMER_PARAM, call<FUN_HOST_CMD_SET_AMER_PARAM>},
};

constexpr dsp::CommandSwitch audio = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: %x !!!",
    .refusedBoards = {107},
};

} // namespace

i32 CmdProc_audioCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(audio, cmd, chan, param);
}
