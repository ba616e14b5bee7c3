/*
 * Sets up the ways sound can take: talk with the host, a loop from an input to an output, and a
 * channel's sound on the main stream. The commands change the shared status under one lock, and
 * the audio threads follow it. Loops are kept so that an input plays on one output at most, and an
 * input left without an output is switched off. The volume of the line input changes along with
 * the paths, so its order among the steps matters.
 */
#include "audio/talk/talk_paths.h"

#include <algorithm>
#include <mutex>

#include "audio/audio_status.h"
#include "audio/audio_volumes.h"
#include "audio/codec/audio_codec.h"
#include "audio/stream_sound.h"
#include "audio/talk/stream_carriers.h"
#include "platform/log.h"
#include "system/command_lock.h"
#include "system/init_para.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;

constexpr u32 lineInput = 1;

/** Of each command here, from its first step to its last: a stop also ends what only starts. */
dsp::CommandLock commandLock;

/** The line input is only loud while somebody talks through it. */
i32 setLineInVolume(bool isUsed)
{
    constexpr u32 talkVolume = 7, restVolume = 1;
    const AUDIO_AI_VOLUME volume = {lineInput, isUsed ? talkVolume : restVolume};
    return Audio_drvSetAiVolume(&volume);
}

bool isLooped(u32 aiChn, const AUDIO_DNLINE_CHN &line)
{
    // loopSrc keeps its old value after a loop has ended, so it counts only together with
    // loopbackActive.
    return line.loopbackActive && line.loopSrc == aiChn;
}

/** An input that no output plays any more would fill its ring, then hold up all its listeners. */
void endUnheardLoops()
{
    for (u32 aiChn = 0; aiChn < AUDIO_CHN_MAX; aiChn++)
        if (std::ranges::none_of(
                status.dnLine, [&](const AUDIO_DNLINE_CHN &line) { return isLooped(aiChn, line); }))
            status.upLine[aiChn].loopEnable = 0;
}

/** The last output gets the input: two would take every other frame from each other. */
void beginLoop(u32 aiChn, u32 aoChn)
{
    // If output 0 plays input 0 and input 1 is now sent there, output 0 changes its source and
    // input 0 is left unheard, so the last step switches input 0 off.
    for (AUDIO_DNLINE_CHN &line : status.dnLine)
        if (isLooped(aiChn, line))
            line.loopbackActive = 0;
    // The source and the mark for a new loop are set before the output becomes active, so that it
    // does not start on the old input. The input follows last, when something is there to empty
    // its ring.
    status.dnLine[aoChn].loopSrc = aiChn;
    status.dnLine[aoChn].loopIsNew = 1;
    status.dnLine[aoChn].loopbackActive = 1;
    status.upLine[aiChn].loopEnable = 1;
    endUnheardLoops(); // the output may have played another input
}

/** A late stop changes nothing where another loop has taken over. */
void endLoop(u32 aiChn, u32 aoChn)
{
    // If input 1 has replaced input 0 on output 0, a stop for input 0 finds another source here
    // and leaves the new loop alone.
    if (AUDIO_DNLINE_CHN &line = status.dnLine[aoChn]; isLooped(aiChn, line))
        line.loopbackActive = 0;
    endUnheardLoops();
}

} // namespace

i32 Audio_drvSetAudioTalkBack(u32 chan, const AUDIO_ENABLE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pBuf is Null");
        return -1;
    }
    if (!dsp::hasAudioChannel(chan))
        return -1;
    std::lock_guard guard(commandLock);
    AUDIO_TALKBACK &up = status.upLine[chan].stSdkTb;
    AUDIO_DNLINE_CHN &down = status.dnLine[chan];
    const bool isOn = prm->enable == 1;
    // While a stream's sound plays on this output, talk is refused unless stAmer allows it. This
    // and the codec check come before any change, so a refusal leaves a running talk as it is.
    if (isOn && down.stAudTbDn.active && !status.stAmer[chan].bEnable) {
        LOG_ERROR("<chan: %d> Aud TalkBack bEnable:%d, SDK TalkBack priority is not enough!!!",
                  chan, 1);
        return -1;
    }
    DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    const u32 enType = para.talkBackAudType;
    if (isOn && !dsp::isTalkCodec(enType)) {
        LOG_ERROR("talkBackAudType %d is not supported!", enType);
        return -1;
    }
    LOG_INFO("<chan: %d> SDK TalkBack bEnable: %d Audio Type %d !!!", chan, prm->enable, enType);
    // Moving the read index up to the host's empties the ring: with the host at 960 and the reader
    // at 320, the 640 between them are skipped. A second start during a talk skips nothing.
    if (isOn && !down.sdkTbActive) // what the host has written until now belongs to the last talk
        para.talkBackPool.DspRIdx = dsp::observe(para.talkBackPool.HostWIdx);
    up.enType = down.sdkTbEnType = enType;
    down.sdkTbIsNew = 1;
    down.sdkTbActive = isOn;
    // May stay off although the command succeeds: if the channel cannot send this codec, the host
    // is still heard.
    up.enable = isOn && dsp::canSendSound(chan, enType);
    // Waits until a frame handled under packLock with the old settings is done.
    std::lock_guard lastFrame(status.upLine[chan].packLock);
    return 0;
}

i32 Audio_drvAudioLoopBack(u32 aiChn, u32 aoChn, u32 enable)
{
    if (!dsp::hasAudioChannel(aiChn) || !dsp::hasAudioChannel(aoChn))
        return -1;
    std::lock_guard guard(commandLock);
    const bool isOn = enable == 1;
    // Goes before the volume, which depends on what is left. If the line input has moved from
    // output 0 to output 1, a late stop for output 0 leaves loopEnable set, and the volume stays
    // at 7.
    if (!isOn)
        endLoop(aiChn, aoChn);
    if (aiChn == lineInput && setLineInVolume(isOn || status.upLine[aiChn].loopEnable) != 0) {
        LOG_ERROR("Audio_drvSetAiVolume err");
        return -1;
    }
    // Begun only after the volume has been set, so a failure there leaves no new loop behind.
    if (isOn)
        beginLoop(aiChn, aoChn);
    LOG_INFO("audio loop back enable %d, aiChn %d, aoChn %d", enable, aiChn, aoChn);
    return 0;
}

i32 Audio_drvAudioManageToResident(u32 chan, u32 enable)
{
    if (!dsp::hasAudioChannel(chan))
        return -1;
    std::lock_guard guard(commandLock);
    const bool isOn = enable == 1;
    const DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    const bool hasStream = para.encChnCnt > 0 && para.netPool[0][0].TotalLen > 0;
    // Only logged: the command goes on with the carrier off, and the sound of the streams is still
    // played.
    if (isOn && !hasStream)
        LOG_ERROR("<chan: %d> there is no stream that carries the sound", chan);
    AUDIO_UPLINE_CHN &up = status.upLine[chan];
    AUDIO_STREAM_PACK &carrier = up.streamTbl[0][0];
    carrier.rtp = carrier.enable = isOn && hasStream;
    // An earlier stop of the main stream must not hold back this sound.
    carrier.isStopped = 0;
    if (isOn) {
        up.stAudTb.enType = para.streamAudType;
        // Channel 0 gives way to the given one. If they are the same, both calls change one flag,
        // and the start has to come second to win; the same goes for the order when switching off.
        Audio_drvEncPackStop(0);
        Audio_drvEncPackStart(chan);
        dsp::playStreamSound(0, 1);
        dsp::playStreamSound(chan, 1);
    } else {
        Audio_drvEncPackStop(chan);
        Audio_drvEncPackStart(0);
        dsp::endStreamSound(0);
        dsp::endStreamSound(chan);
        // Waits only now, when the carrier is off and the flags are updated, so no later frame can
        // still go to the main stream.
        dsp::endLastFrame(0, MAIN_STREAM_CHN);
    }
    setLineInVolume(isOn);
    LOG_INFO("Upchan: %d, UpbEnable: %d, DnChan: %d, DnbEnable: %d", chan, up.stAudTb.enable.load(),
             0, status.dnLine[0].stAudTbDn.active.load());
    return 0;
}

i32 Audio_drvSetDigiDoorToAlogInDoor(u32 micIn, u32 anaOut, u32 anaIn, u32 spkOut, u32 enable)
{
    std::lock_guard guard(commandLock);
    LOG_INFO("MicIn_chn:%d, AnaIn_chn:%d, SpkOut_chan:%d, AnaOut_chn:%d ,uiEnable: %d", micIn,
             anaIn, spkOut, anaOut, enable);
    for (u32 chan : {micIn, anaOut, anaIn, spkOut})
        if (!dsp::hasAudioChannel(chan))
            return -1;
    if (enable == 1) {
        // Read once, so that the log shows the very values that led to the refusal.
        const u32 flags[] = {status.upLine[micIn].loopEnable, status.upLine[anaIn].loopEnable,
                             status.dnLine[spkOut].loopbackActive,
                             status.dnLine[anaOut].loopbackActive};
        // Unlike Audio_drvAudioLoopBack(), this takes over no loop: if either input or either
        // output is busy, nothing changes.
        if (flags[0] || flags[1] || flags[2] || flags[3]) {
            LOG_WARN("Audio_drvSetDigiDoorToAlogInDoor has been open %d %d %d %d !!!! ", flags[0],
                     flags[1], flags[2], flags[3]);
            return -1;
        }
        setLineInVolume(true);
        // Two loops make a conversation: the line input is heard on the speaker, and the
        // microphone goes out to the other side.
        beginLoop(anaIn, spkOut);
        beginLoop(micIn, anaOut);
    } else {
        endLoop(anaIn, spkOut);
        endLoop(micIn, anaOut);
        setLineInVolume(false);
    }
    return 0;
}
