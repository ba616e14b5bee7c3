// A host on a board whose microphone and line input work, while nothing else of audio does. Tests
// switch listeners on in the state, as the host's commands do.
#pragma once

#include "audio/audio_status.h"
#include "audio/signal/audio_aec.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_resample.h"
#include "audio/talk/up_line.h"
#include "board/audio/control.h"
#include "board/device/control.h"
#include "entry/soc_start.h"
#include "platform/file.h"
#include "tests/audio/talk_ring.h"
#include "tests/support/device_file.h"
#include "tests/support/sound.h"
#include "tests/support/test_host.h"

/** A file that the library has written into its folder. */
inline std::vector<u8> readDump(const std::string &name)
{
    return test::readFile(dsp::dataFolder + name);
}

struct TalkHost : TestHost {
    explicit TalkHost(u32 boardType = 108, u32 channels = 1) : TestHost(boardType)
    {
        constexpr AUDIO_HAL_PRM device = {AUDIO_DEVICE_RATE, 16, 2, 25, 2048};
        status.stAudAttr.chnNum = channels;
        EXPECT_EQ(Sys_tskCreate(boardType), 0);
        EXPECT_EQ(Audio_halSetParam(&device), 0);
        EXPECT_EQ(Audio_halCreateDev(channels), 0);
        EXPECT_EQ(Audio_drvAecInit() | Audio_drvAnrInit() | Audio_resampleInit(), 0);
        EXPECT_EQ(Audio_drvAlcInit(channels) | Audio_drvAgcInit(channels), 0);
    }

    /** The inputs begin to work; what they ask of the parameter block is set before. */
    void startTalk()
    {
        for (u32 chan = 0; chan < status.stAudAttr.chnNum; chan++) {
            status.procPrm[chan].upRate = AUDIO_TALK_RATE;
            status.upLine[chan].aiVolume = AUDIO_VOLUME_MAX;
            ASSERT_EQ(Audio_drvInitUpLine(chan), 0);
            ASSERT_EQ(dsp::startCapture(chan), 0);
        }
    }

    /** The host listens from now on. */
    void beginTalk(AUDIO_ENC_TYPE codec)
    {
        para.talkBackPool.HostRIdx = para.talkBackPool.DspWIdx;
        microphone.stSdkTb.enType = codec;
        microphone.stSdkTb.enable = 1;
    }
    std::vector<u8> hear(u32 count) { return hearTalk(para.talkBackPool, count); }

    AUDIO_DRV_STATUS &status = g_stAudioDrvStatus;
    AUDIO_UPLINE_CHN &microphone = status.upLine[0];
    AUDIO_UPLINE_CHN &lineInput = status.upLine[1];
};
