#include "audio/audio_tsk.h"

#include "audio/audio_control.h"
#include "audio/audio_drv.h"
#include "audio/audio_status.h"
#include "audio/audio_volumes.h"
#include "audio/check/audio_check.h"
#include "audio/check/audio_test_mode.h"
#include "audio/files/audio_broadcast.h"
#include "audio/files/ring_list.h"
#include "audio/play/audio_ring.h"
#include "audio/talk/stream_carriers.h"
#include "audio/talk/talk_paths.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_tsk");

/** Ends a command as its operation has ended. The log line can tell the `result` of a failure. */
#define ANSWER(operation, ...)                                                                     \
    do {                                                                                           \
        [[maybe_unused]] i32 result = operation;                                                   \
        if (result == 0)                                                                           \
            return 0;                                                                              \
        LOG_ERROR(__VA_ARGS__);                                                                    \
        return -1;                                                                                 \
    } while (false)

namespace {

/** Lets the capture thread write the channel's sound into the dump folder for so long. */
i32 Audio_drvStartAudRecord(u32 chan, u32 seconds)
{
    constexpr u32 pause = 10; // milliseconds
    if (!dsp::hasAudioChannel(chan))
        return -1;
    AUDIO_DUMP &dump = g_stAudioDrvStatus.upLine[chan].dumpPcm;
    const u32 start = SysHal_drvGettime();
    dump.count = 0;
    dump.enable = 1;
    while (SysHal_drvGettime() - start < seconds * 1000)
        SAL_msleep(pause);
    dump.enable = 0;
    LOG_INFO("Record finish, record time: %dms, record frame num: %d!!",
             SysHal_drvGettime() - start, dump.count.load());
    return 0;
}

} // namespace

i32 Audio_tskInit()
{
    if (Audio_drvCreate() != 0) {
        LOG_ERROR(" !!!");
        return -1;
    }
    for (u32 chan = 0; dsp::hasAudioChannel(chan); chan++)
        Audio_drvEncPackStart(chan);
    LOG_INFO("AUDIO Created SUC !!!");
    return 0;
}

i32 Audio_tskDeInit()
{
    for (u32 chan = 0; dsp::hasAudioChannel(chan); chan++)
        Audio_drvEncPackStop(chan);
    return 0;
}

i32 Audio_CmdSetPrm(u32 dev, u32 stream, const ENCODER_PARAM *prm)
{
    if (Audio_drvAudStreamInfoSet(dev, stream, prm) != 0) {
        LOG_ERROR(" !!!");
        return -1;
    }
    return 0;
}

const char *Audio_tskGetFuncitonList()
{
    return " aud DNAoctl DNstream DNpcm UPpacked UPstream UPpcm TBaec ASRaec TTSconvt TTSTest "
           "KWSsendrec KWSdebug AudTips RTbc DNbroadcast Amer autoCheck";
}

// --- Tests and recording -------------------------------------------------------------------------

i32 FUN_HOST_CMD_TEST(const AUDIO_TEST_PRM *prm)
{
    if (!prm)
        return -1;
    switch (prm->code) {
    case AUDIO_TEST_AI_START:
        return Audio_drvTestAiStart(static_cast<const AUDIO_TEST_AI *>(prm->setting));
    case AUDIO_TEST_AI_STOP:
        return Audio_drvTestAiStop();
    case AUDIO_TEST_AO_START:
        return Audio_drvTestAoStart(static_cast<const AUDIO_TEST_AO *>(prm->setting));
    case AUDIO_TEST_AO_STOP:
        return Audio_drvTestAoStop();
    case AUDIO_TEST_EQ_SET:
        return Audio_drvEqSet(static_cast<const AUDIO_EQ_PRM *>(prm->setting));
    case AUDIO_TEST_EQ_SAVE_START:
        return Audio_drvEqSaveStart();
    case AUDIO_TEST_EQ_SAVE_STOP:
        return Audio_drvEqSaveStop();
    }
    return 0; // hosts send codes of other devices too
}

i32 FUN_HOST_CMD_START_AUDIO_RECORD(u32 chan, const AUDIO_RECORD_PRM *prm)
{
    ANSWER(prm ? Audio_drvStartAudRecord(chan, prm->seconds) : -1, "Audio_drvStartAudRecord err %d",
           result);
}

// --- Talk ----------------------------------------------------------------------------------------

i32 FUN_HOST_CMD_SET_AUDIO_LOOPBACK(u32 chan, const AUDIO_LOOPBACK_PRM *prm)
{
    if (!prm)
        ANSWER(Audio_drvLineinLoopback(chan), "Audio_drvLineinLoopback Failed!!!");
    ANSWER(Audio_drvAudioLoopBack(chan, prm->aoChan, prm->enable),
           "Audio Loop Back Failed, ai %d ao %d !!!", chan, prm->aoChan);
}

i32 FUN_HOST_CMD_SET_TALKBACK(u32 chan, const AUDIO_ENABLE_PRM *prm)
{
    ANSWER(Audio_drvSetAudioTalkBack(chan, prm), "Audio_drvSetAudioTalkBack err %d", result);
}

i32 FUN_HOST_CMD_SET_MANAGE_TALKTO_RESIDENT(const AUDIO_ENABLE_PRM *prm)
{
    constexpr u32 resident = 1; // channel
    if (!prm) {
        LOG_ERROR("Prm is Null !!!");
        return -1;
    }
    return Audio_drvAudioManageToResident(resident, prm->enable);
}

i32 FUN_HOST_CMD_SET_DOOR_TALKTO_RESIDENT(const AUDIO_BRIDGE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("Prm is Null !!!");
        return -1;
    }
    const i32 result = Audio_drvSetDigiDoorToAlogInDoor(
        prm->micInChn, prm->analogOutChn, prm->analogInChn, prm->speakOutChn, prm->bEnable);
    LOG_INFO("---------micInChn: %d, analogOutChn: %d, analogInChn: %d, speakOutChn: %d, bEnable: "
             "%d-----------",
             prm->micInChn, prm->analogOutChn, prm->analogInChn, prm->speakOutChn, prm->bEnable);
    return result;
}

// --- Volume --------------------------------------------------------------------------------------

i32 FUN_HOST_CMD_SET_AI_VOLUME(const AUDIO_AI_VOLUME *prm)
{
    ANSWER(Audio_drvSetAiVolume(prm), "Audio_drvSetAiVolume Chn %d err %d", prm ? prm->device : 0,
           result);
}

i32 FUN_HOST_CMD_SET_AO_VOLUME(const AUDIO_AO_VOLUME *prm)
{
    ANSWER(Audio_drvSetAoVolume(prm), "Audio_drvSetAOVolume err %d", result);
}

i32 FUN_HOST_CMD_SET_AI_VOLUMETEST(const AUDIO_GAIN_TEST *prm)
{
    ANSWER(Audio_drvSetAiVolumeTest(prm), "Audio_drvSetAiVolumeTest Chn %d err %d",
           prm ? prm->device : 0, result);
}

i32 FUN_HOST_CMD_SET_AO_VOLUMETEST(const AUDIO_GAIN_TEST *prm)
{
    ANSWER(Audio_drvSetAoVolumeTest(prm), "Audio_drvSetAoVolumeTest err %d", result);
}

// --- Rings, broadcasts, mixer --------------------------------------------------------------------

i32 FUN_HOST_CMD_START_AUDIO_PLAY_BACK(u32 chan, AUDIO_PLAY_PRM *prm)
{
    const bool isFile = prm && prm->fileID != 0;
    ANSWER(isFile ? Audio_drvSetQueRingPlayParam(chan, prm) : Audio_drvSetPlayParam(chan, prm),
           "audio_drvSetPlayParam err %d", result);
}

i32 FUN_HOST_CMD_STOP_AUDIO_PLAY_BACK(u32 chan)
{
    ANSWER(Audio_drvStopPlayAudio(chan), "Audio_drvStopPlayAudio err %d", result);
}

i32 FUN_HOST_CMD_START_AUDIO_BROADCAST(u32 chan, AUDIO_BROADCAST_PRM *prm)
{
    ANSWER(Audio_drvStartBroadcast(chan, prm), "Audio_drvStartBroadcast err !!!");
}

i32 FUN_HOST_CMD_STOP_AUDIO_BROADCAST(u32 chan, const AUDIO_BROADCAST_PRM *prm)
{
    ANSWER(Audio_drvStopBroadcast(chan, prm), "Audio_drvStopBroadcast err !!!");
}

i32 FUN_HOST_CMD_START_AUDIO_MIX(u32 chan)
{
    ANSWER(Audio_drvStartAudioMix(chan), "Audio_drvStartAudioMix err !!!");
}

i32 FUN_HOST_CMD_STOP_AUDIO_MIX(u32 chan)
{
    ANSWER(Audio_drvStopAudioMix(chan), "Audio_drvStopAudioMix err !!!");
}

i32 FUN_HOST_CMD_SET_AMER_PARAM(u32 chan, const AUDIO_AMER_PRM *prm)
{
    ANSWER(Audio_drvSetAmerParam(chan, prm), "Audio_drvSetAmerParam err !!!");
}
