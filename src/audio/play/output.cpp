#include "audio/play/output.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <utility>

#include "audio/audio_status.h"
#include "audio/check/audio_test_mode.h"
#include "audio/signal/audio_eq.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_resample.h"
#include "audio/signal/audio_volume.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 idleTime = 600; // milliseconds
constexpr u32 frameTime = 1000 / AUDIO_FRAMES_PER_SECOND;
constexpr u32 frameLen = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);

using Frame = i16[frameLen / sizeof(i16)];

/** The speaker or the line output, on which both channels can play. */
struct Output {
    std::mutex lock; // held also while the device starts or stops: a new user waits for it
    u32 users;       // a bit for each channel
};
Output outputs[AUDIO_CHN_MAX];

/** Of a channel's playback thread. */
struct Player {
    AUDIO_RESAMPLE_HNDL resampler; // for what the fixed instance does not take
    bool isOpen[AUDIO_CHN_MAX];    // by output, as the next
    u32 lastTime[AUDIO_CHN_MAX];
    u32 endTime[AUDIO_CHN_MAX]; // when it will have played all
};
Player players[AUDIO_CHN_MAX];

/** An output never has more than idleTime to play: else the end has passed, maybe weeks ago. */
u32 timeLeft(u32 endTime, u32 now)
{
    const u32 left = endTime - now;
    return left <= idleTime ? left : 0;
}

bool openOutput(u32 chan, u32 index)
{
    Output &output = outputs[index];
    std::lock_guard guard(output.lock);
    if (output.users == 0 && Audio_halAoStartChn(index) != 0) {
        LOG_ERROR("Audio_halAoStartChn Err!!");
        return false;
    }
    output.users |= 1U << chan;
    return true;
}

bool closeOutput(u32 chan, u32 index)
{
    Output &output = outputs[index];
    std::lock_guard guard(output.lock);
    const u32 others = output.users & ~(1U << chan);
    if (others == 0 && Audio_halAoStopChn(index) != 0) {
        LOG_ERROR("Audio_halAoStopChn Err!!");
        return false;
    }
    output.users = others;
    return true;
}

i32 resample(u32 chan, u32 sampleRate, const void *samples, Frame &out)
{
    if (sampleRate == 8000)
        return Audio_resampleProc(samples, out, AUDIO_RESAMPLE_SPEAKER + chan);
    return dsp::resampleFrame(players[chan].resampler, samples, sampleRate, out);
}

/** For the factory, which looks at what the equaliser does. */
void saveEqualised(u32 chan, const void *before, const void *after)
{
    if (Audio_drvIsEqTestMode() != 0)
        return;
    for (auto [name, frame] : {std::pair{"before", before}, {"after", after}}) {
        char path[128];
        snprintf(path, sizeof(path), "/home/config/AudioSave/EQ_Audio_DownLine_%s_Chn%d.pcm", name,
                 chan);
        SAL_dumpDataToFile(frame, frameLen, path);
    }
}

/** The frame at the device's rate, with the speaker's sound and volume; NULL when a step fails. */
const void *finishFrame(u32 chan, u32 sampleRate, const void *frame, Frame (&steps)[3])
{
    const AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;
    const AUDIO_DNLINE_CHN &line = status.dnLine[chan];
    auto &[resampled, equalised, levelled] = steps;
    if (sampleRate != AUDIO_DEVICE_RATE) {
        if (i32 result = resample(chan, sampleRate, frame, resampled)) {
            LOG_ERROR("Audio_resampleProc err ret = %d", result);
            return nullptr;
        }
        frame = resampled;
    }
    if (status.eqEnabled) {
        if (Audio_drvEqProcess(frame, equalised, frameLen) != 0) {
            LOG_ERROR("<chan: %d> Audio_drvEqProcess fail !!!!", chan);
            return nullptr;
        }
        dsp::dumpAudio(line.dumpPcm, equalised, frameLen, "Audio_DownLine_EQ_Chn%d.pcm", chan);
        saveEqualised(chan, frame, equalised);
        frame = equalised;
    }
    if (Audio_drvTestIsAoTestMode() == 0) // the factory sets the hardware's gain
        return frame;
    const u32 volume = line.curSource == AUDIO_CUR_RING ? status.aoVolumeRing : status.aoVolumeTalk;
    if (Audio_drvVolControl(AUDIO_OUT_16K + chan, volume, frame, frameLen, levelled) != 0) {
        LOG_ERROR("Audio_drvVolControl failed!");
        return nullptr;
    }
    return levelled;
}

} // namespace

i32 Audio_drvAoSendFrame(u32 chan, const void *data, u32 *len)
{
    const u32 sampleRate = g_stAudioDrvStatus.procPrm[chan].dnRate;
    const u32 length = dsp::audioFrameBytes(sampleRate);
    if (!data || *len == 0 || length == 0) {
        LOG_ERROR("==== length of data is %d or Data is NULL ======", *len);
        return -1;
    }
    AUDIO_DNLINE_CHN &line = g_stAudioDrvStatus.dnLine[chan];
    Player &player = players[chan];
    const u32 source = line.curSource;
    const u32 output = source == AUDIO_CUR_STREAM ? line.stAudTbDn.chan.load() : chan;
    if (!player.isOpen[output] && !openOutput(chan, output))
        return -1;
    player.isOpen[output] = true;
    line.aoChan = output;

    for (auto *samples = static_cast<const u8 *>(data); *len >= length; samples += length) {
        const void *frame = samples;
        Frame steps[3];
        if (source == AUDIO_CUR_MIXED) { // its parts have their volumes
            dsp::dumpAudio(line.dumpPcm, frame, frameLen, "Audio_DownLine_Amer_Chn%d.pcm", chan);
        } else {
            frame = finishFrame(chan, sampleRate, frame, steps);
            if (!frame)
                return -1;
            dsp::dumpAudio(line.dumpPcm, frame, frameLen, "Audio_DownLine_Chn%dAfterALC.pcm", chan);
        }
        line.dumpPcm.count += line.dumpPcm.enable != 0;
        if (Audio_halAoSendFrame(output, frame, frameLen) != 0) {
            LOG_ERROR("<chan: %d> Audio_halAoSendFrame fail !!!!", chan);
            return -1;
        }
        const u32 now = SysHal_drvGettime();
        LOG_DEBUG("<AoChn: %d> Audio send frame Interval time: %u", output,
                  now - player.lastTime[output]);
        player.lastTime[output] = now;
        player.endTime[output] = now + timeLeft(player.endTime[output], now) + frameTime;
        *len -= length;
    }
    return 0;
}

u32 dsp::soundAhead(u32 chan, u32 output)
{
    return timeLeft(players[chan].endTime[output], SysHal_drvGettime());
}

bool dsp::closeIdleOutputs(u32 chan)
{
    Player &player = players[chan];
    if (g_stAudioDrvStatus.dnLine[chan].aoCtrlOff)
        return true;
    const u32 now = SysHal_drvGettime();
    for (u32 output = 0; output < AUDIO_CHN_MAX; output++)
        if (player.isOpen[output] && now - player.lastTime[output] > idleTime) {
            player.isOpen[output] = !closeOutput(chan, output);
            player.lastTime[output] = now; // a device that refuses is asked again later
        }
    return std::ranges::none_of(player.isOpen, std::identity());
}
