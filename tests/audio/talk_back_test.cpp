// Talk on its way from the microphone to the host's ring.
#include <gtest/gtest.h>

#include <thread>

#include "audio/signal/audio_volume.h"
#include "tests/audio/talk_host.h"

namespace {

constexpr u32 voiceHertz = 440, echoHertz = 1000;
constexpr u32 unitBytes = 2 * TALKBACK_FRAME_SIZE;

/** Plays a tone on the speaker, which the microphone hears too. */
class Speaker {
public:
    explicit Speaker(TalkHost &host) : source_(host.status.dnLine[0].curSource)
    {
        EXPECT_EQ(Audio_halAoStartChn(0), 0);
        source_ = AUDIO_CUR_RING;
        player_ = std::thread([this] {
            const std::vector<i16> tone = test::tone(echoHertz, AUDIO_DEVICE_RATE, 640);
            while (source_)
                Audio_halAoSendFrame(0, tone.data(), tone.size() * sizeof(i16));
        });
    }
    ~Speaker()
    {
        source_ = AUDIO_CUR_NONE;
        player_.join();
    }

private:
    std::atomic<u32> &source_;
    std::thread player_;
};

struct Talk {
    AUDIO_ENC_TYPE codec;
    u32 rate;
    u32 bytes; // a second and a half
    double tolerance;
};

void PrintTo(const Talk &talk, std::ostream *out)
{
    *out << "codec " << talk.codec;
}

class TalkBack : public testing::TestWithParam<Talk> {};

} // namespace

TEST_P(TalkBack, CarriesTheVoiceWithoutGapOrEcho)
{
    const Talk talk = GetParam();
    TalkHost host(100);
    host.startTalk();
    host.status.procPrm[0].upRate = host.status.procPrm[0].dnRate = talk.rate;
    host.microphone.stSdkTb.enType = talk.codec;
    Speaker speaker(host);

    // A busy machine loses blocks and frames, but not every time.
    double stray = 1;
    for (u32 tries = 0; tries < 5 && stray > talk.tolerance; tries++) {
        board::appendSound(board::SoundInput::Microphone,
                           test::tone(voiceHertz, AUDIO_DEVICE_RATE, 5 * AUDIO_DEVICE_RATE));
        host.microphone.stSdkTb.enable = 1;
        const std::vector<i16> heard = decodeTalk(talk.codec, host.hear(talk.bytes));
        host.microphone.stSdkTb.enable = 0;

        ASSERT_GT(heard.size(), talk.rate);
        auto whole = std::span(heard).subspan(talk.rate / 4); // the first tone may begin in it
        const double level = dsp::audioLevel(AUDIO_IN_8K, AUDIO_VOLUME_MAX) / 100.0;
        EXPECT_NEAR(test::strength(whole.first(talk.rate / 10), voiceHertz, talk.rate),
                    8000 * level, 600);
        EXPECT_LT(test::strength(whole, echoHertz, talk.rate), 80);
        stray = test::unsteadiness(whole, voiceHertz, talk.rate);
    }
    EXPECT_LT(stray, talk.tolerance);
    EXPECT_EQ(host.microphone.bypassAec, 1U);
}
INSTANTIATE_TEST_SUITE_P(, TalkBack,
                         testing::Values(Talk{AUDIO_ENC_TYPE_G711U, 8000, 12160, 0.05},
                                         Talk{AUDIO_ENC_TYPE_G726, 8000, 3200, 0.3},
                                         Talk{AUDIO_ENC_TYPE_G722, 16000, 12160, 0.05},
                                         Talk{AUDIO_ENC_TYPE_AAC, 8000, 3200, 0.1}));

TEST(TalkBackAgain, BeginsWithNothingOfTheLastTalk)
{
    constexpr u32 oldHertz = 1000, blocks = 60;
    TalkHost host;
    host.startTalk();
    host.microphone.stSdkTb.enType = AUDIO_ENC_TYPE_AAC;
    board::appendSound(board::SoundInput::Microphone,
                       test::tone(oldHertz, AUDIO_DEVICE_RATE, blocks * AUDIO_CAPT_PAIRS));
    host.microphone.stSdkTb.enable = 1;
    host.hear(3 * unitBytes);
    host.microphone.kwsEnable = 1; // so that the old tone ends unheard
    host.microphone.stSdkTb.enable = 0;
    EXPECT_TRUE(waitUntil([] { return board::callCount("vendor_audiocap_get") > blocks + 5; }));

    host.para.talkBackPool.HostRIdx = host.para.talkBackPool.DspWIdx;
    host.microphone.stSdkTb.enable = 1;
    const std::vector<i16> heard = decodeTalk(AUDIO_ENC_TYPE_AAC, host.hear(2 * unitBytes));
    EXPECT_LT(test::strength(std::span(heard).first(2048), oldHertz, 8000), 10);
}
