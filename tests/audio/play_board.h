// A board whose channels play, without the host's commands: the state is set directly.
#pragma once

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "audio/audio_status.h"
#include "audio/files/audio_broadcast.h"
#include "audio/files/ring_list.h"
#include "audio/play/audio_ring.h"
#include "audio/play/down_line.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_resample.h"
#include "board/audio/control.h"
#include "board/memory/control.h"
#include "entry/soc_start.h"
#include "platform/clock.h"
#include "tests/support/sound.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

using Samples = std::vector<i16>;

struct PlayBoard : TestHost {
    explicit PlayBoard(EventHook hook = nullptr) : TestHost(108, hook)
    {
        constexpr AUDIO_HAL_PRM parameters = {16000, 16, 2, 25, 2048};
        EXPECT_EQ(Sys_tskCreate(108), 0);
        EXPECT_EQ(Audio_halSetParam(&parameters), 0);
        EXPECT_EQ(Audio_halCreateDev(AUDIO_CHN_MAX), 0);
        EXPECT_EQ(Audio_drvAgcInit(AUDIO_CHN_MAX), 0);
        EXPECT_EQ(Audio_drvAlcInit(AUDIO_CHN_MAX), 0);
        EXPECT_EQ(Audio_resampleInit(), 0);
        EXPECT_EQ(Audio_drvAmerInit(0), 0);
        status.stAudAttr.chnNum = AUDIO_CHN_MAX;
        status.aoVolumeRing = status.aoVolumeTalk = AUDIO_VOLUME_MAX;
        for (u32 chan = 0; chan < AUDIO_CHN_MAX; chan++)
            status.procPrm[chan].upRate = status.procPrm[chan].dnRate = AUDIO_TALK_RATE;
    }

    /** Starts the threads of a channel. */
    void play(u32 chan)
    {
        EXPECT_EQ(Audio_drvRingQueInit(chan), 0);
        EXPECT_EQ(Audio_drvBroadCastInit(chan), 0);
        EXPECT_EQ(Audio_drvInitDnLine(chan), 0);
    }

    AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;
};

/** Lets sound be played ten times as fast. */
class FastPlay {
public:
    FastPlay()
        : thread_([](std::stop_token stop) {
              for (; !stop.stop_requested(); SAL_msleep(4))
                  board::advanceClock(36);
          })
    {
    }

private:
    std::jthread thread_;
};

/** Plays samples of 16,000 Hz as a clip. */
inline void playClip(u32 chan, const Samples &samples)
{
    const AUDIO_PLAY_PRM clip = test::rawClip(samples);
    EXPECT_EQ(Audio_drvSetPlayParam(chan, &clip), 0);
}

/** What the highest volume makes of samples. */
inline Samples atFullVolume(Samples samples)
{
    for (i16 &sample : samples)
        sample = sample * 75 / 100;
    return samples;
}

/** What an output has played, without the silence around it. */
inline Samples heard(u32 output)
{
    Samples samples = board::playedSound(output).samples;
    auto isSound = [](i16 sample) { return sample < -8 || sample > 8; }; // the zeros of A-law
    auto first = std::ranges::find_if(samples, isSound);
    auto last = std::find_if(samples.rbegin(), std::make_reverse_iterator(first), isSound);
    return {first, last.base()};
}
