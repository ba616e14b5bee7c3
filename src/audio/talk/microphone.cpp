// At 8,000 Hz talk is only cleaned of noise while the speaker is closed. Recognition works at the
// device's rate, and so does talk with G.722.
#include "audio/talk/microphone.h"

#include "audio/signal/audio_aec.h"
#include "audio/signal/audio_resample.h"
#include "audio/signal/output_device.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "system/capabilities.h"

// Cleans each captured block and collects the results in two FIFOs, one for talk and one for
// recognition. hear() chooses the path by who listens: a single wide pass serves recognition and
// talk at the device's rate, while other talk is first resampled to half as many samples. Frames
// for recognition are sent on from here. Those for talk stay in aecTalkBuf, and whoever reads them
// has to drop them in time, as nothing here checks for room.
LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 chan = 0;
constexpr u32 speaker = 0; // on which the other channel can play, too
constexpr u32 speechBytes = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);

// The stages of echo cancellation and noise reduction; the second of two while the line input works
// too.
constexpr u32 narrowStage = 0;
constexpr u32 wideStage = 2;
constexpr u32 speechStage = 4;

AUDIO_UPLINE_CHN &up = g_stAudioDrvStatus.upLine[chan];

} // namespace

void dsp::Microphone::forget()
{
    aecTalkBuf.fill = 0;
    aecAsrBuf_.fill = 0;
}

void dsp::Microphone::hear(const Block &sound, const Block &echo, u32 talkRate, bool isLineInActive)
{
    const bool isForTalk = up.hasTalkListener() || up.dumpPcm.enable;
    const bool isForWideTalk = isForTalk && talkRate == AUDIO_DEVICE_RATE;
    const bool isForSpeech = up.kwsEnable || up.dvprEnable;
    // Samples of two rates must not end up in one frame, and the rest from an earlier listener
    // must not reach the next one.
    if (!isForTalk || talkRate != talkRate_)
        aecTalkBuf.fill = 0;
    if (!isForSpeech)
        aecAsrBuf_.fill = 0;
    talkRate_ = talkRate;
    // Goes against its name: it is set while the speaker is open, and cleanNarrow() then does
    // cancel the echo. While it is clear, narrow talk only gets noise reduction.
    up.bypassAec = isOutputOpen(speaker);

    // A failure loses the block for narrow talk as well, since cleanNarrow() is then not reached.
    if ((isForSpeech || isForWideTalk) &&
        !cleanWide(sound, echo, isForWideTalk, isForSpeech, isLineInActive))
        return;
    sendSpeech();
    if (isForTalk && !isForWideTalk)
        cleanNarrow(sound, echo, isLineInActive);
}

bool dsp::Microphone::cleanWide(const Block &sound, const Block &echo, bool isForTalk,
                                bool isForSpeech, bool isLineInActive)
{
    // Takes the output nobody has asked for, as the stage is given a place for both.
    Block unused;
    i16 *talkOut = isForTalk ? aecTalkBuf.end() : unused;
    i16 *speechOut = isForSpeech ? aecAsrBuf_.end() : unused;
    if (talkRate_ == AUDIO_DEVICE_RATE || dsp::hasLongEchoReference()) {
        // Recognition gets stage 4 whatever the line input does. Talk alone gets stage 2, or 3
        // while the line input is active.
        const u32 stage = isForSpeech ? speechStage : wideStage + isLineInActive;
        if (Audio_drvAecProcess(stage, sound, echo, talkOut, speechOut, AUDIO_CAPT_PAIRS) != 0) {
            LOG_ERROR("<chan: %d> Audio_drvAecProcess failed!", chan);
            return false;
        }
        // One dump gets the block: that of talk if talk is wanted and the dump of recognition is
        // off, otherwise that of recognition.
        AUDIO_DUMP &dump = isForTalk && !up.dumpAsrAec.enable ? up.dumpTbAec : up.dumpAsrAec;
        dumpAudio(dump, sound, sizeof(sound), "Audio_16KAecEcho_Chn%d.pcm", chan);
        dumpAudio(dump, echo, sizeof(echo), "Audio_16KAecRef_Chn%d.pcm", chan);
        dumpAudio(dump, talkOut, sizeof(Block), "Audio_16KAecClean_Chn%d.pcm", chan);
        dumpAudio(dump, speechOut, sizeof(Block), "Audio_16KAsrClean_Chn%d.pcm", chan);
        dump.count += dump.enable != 0;
    } else {
        // Only recognition can get here: wide talk implies the device's rate, which takes the
        // branch above. So speechOut points into its FIFO, and it gets the sound as captured.
        memcpy(speechOut, sound, sizeof(sound));
    }
    // The samples count only now, so a failed block leaves both FIFOs as they were.
    if (isForTalk)
        aecTalkBuf.fill += AUDIO_CAPT_PAIRS;
    if (isForSpeech)
        aecAsrBuf_.fill += AUDIO_CAPT_PAIRS;
    return true;
}

/** Hands 40 ms to whoever recognises speech or voices; they drop what they have no room for. */
void dsp::Microphone::sendSpeech()
{
    const i16 *samples = aecAsrBuf_.samples;
    if (aecAsrBuf_.fill * sizeof(i16) < speechBytes)
        return;
    dumpAudio(up.dumpAsrAec, samples, speechBytes, "Audio_16KAsrbeforeAlc_Chn%d.pcm", chan);
    if (up.kwsEnable) {
        if (Audio_lasrCheckSupport() || Audio_kwsCheckSupport())
            Audio_SendDataToLasrMod(samples, speechBytes);
        else if (Audio_SpeechSendDataToKwsMod(samples, speechBytes) != 0)
            LOG_ERROR("Audio_SpeechSendDataToKwsMod failed! ");
    }
    if (up.dvprEnable && Audio_DvprCheckSupport())
        Audio_DvprSendData(samples, speechBytes);
    // Dropped even if a receiver has failed; otherwise the FIFO would grow with each further
    // block. Samples beyond the frame move to the front and begin the next one.
    aecAsrBuf_.drop(speechBytes / sizeof(i16));
}

void dsp::Microphone::cleanNarrow(const Block &sound, const Block &echo, bool isLineInActive)
{
    using NarrowBlock = i16[AUDIO_CAPT_PAIRS / 2];
    NarrowBlock mic8kBuf, ref8kBuf, unused;
    if (Audio_resampleProc(sound, mic8kBuf, AUDIO_RESAMPLE_MIC) != 0 ||
        Audio_resampleProc(echo, ref8kBuf, AUDIO_RESAMPLE_REFERENCE) != 0) {
        LOG_ERROR("<chan: %d> Audio_resampleProc failed! ", chan);
        return;
    }
    i16 *clean = aecTalkBuf.end();
    // Stage 0, or 1 while the line input is active, so that each keeps to its own kind of use.
    const u32 stage = narrowStage + isLineInActive;
    if (!up.bypassAec) {
        if (Audio_drvAnrProcess(stage, mic8kBuf, clean, std::size(mic8kBuf)) != 0) {
            LOG_ERROR("<chan %d> Audio_drvAnrProcess failed!", chan);
            return;
        }
    } else {
        // Only echo cancellation is timed, so blocks that just had their noise reduced do not
        // lower the average.
        const u32 start = SysHal_drvGettime();
        if (Audio_drvAecProcess(stage, mic8kBuf, ref8kBuf, clean, unused, std::size(mic8kBuf)) !=
            0) {
            LOG_ERROR("<chan %d> Audio_drvAecProcess failed!", chan);
            return;
        }
        up.aecProcTime = aecTime_.add(SysHal_drvGettime() - start);
        dumpAudio(up.dumpTbAec, mic8kBuf, sizeof(mic8kBuf), "Audio_AecEcho_Chn%d.pcm", chan);
        dumpAudio(up.dumpTbAec, ref8kBuf, sizeof(ref8kBuf), "Audio_AecRef_Chn%d.pcm", chan);
        dumpAudio(up.dumpTbAec, clean, sizeof(NarrowBlock), "Audio_AecClean_Chn%d.pcm", chan);
        up.dumpTbAec.count += up.dumpTbAec.enable != 0;
    }
    aecTalkBuf.fill += std::size(mic8kBuf);
}
