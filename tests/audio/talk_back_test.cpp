// Talk on its way from the microphone to the host's ring.
#include <gtest/gtest.h>

#include <thread>

#include "audio/signal/audio_volume.h"
#include "tests/audio/talk_host.h"

namespace {

// Plays a voice tone into the microphone and decodes what arrives in the host's ring, then
// measures how strong and steady each frequency is. The voice and the echo have different
// frequencies, so that one recording tells them apart. TalkHost sets up the device and the
// channels; a test then starts capture, switches a listener on with beginTalk and collects bytes
// with hear. The second test reuses the same host to show that a new talk holds nothing of the
// last one.
constexpr u32 voiceHertz = 440, echoHertz = 1000;
constexpr u32 unitBytes = 2 * TALKBACK_FRAME_SIZE;

/** Plays a tone on the speaker, which the microphone hears too. */
class Speaker {
public:
    Speaker()
    {
        EXPECT_EQ(Audio_halAoStartChn(0), 0);
        player_ = std::jthread([](std::stop_token stop) {
            const std::vector<i16> tone = test::tone(echoHertz, AUDIO_DEVICE_RATE, 640);
            while (!stop.stop_requested())
                Audio_halAoSendFrame(0, tone.data(), tone.size() * sizeof(i16));
        });
    }

private:
    // The jthread asks for a stop and joins when the Speaker goes, so the tone lasts exactly as
    // long as the object.
    std::jthread player_;
};

// One codec with its rate, the amount to collect and the unsteadiness allowed. For G.711, with one
// byte a sample, 12160 bytes at 8000 Hz are 1.52 seconds.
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

class TalkToHost : public testing::TestWithParam<Talk> {};

} // namespace

TEST_P(TalkToHost, CarriesTheVoiceWithoutGapOrEcho)
{
    const Talk talk = GetParam();
    TalkHost host(100);
    host.startTalk();
    // Has to follow startTalk, which sets upRate to the default talk rate.
    host.status.procPrm[0].upRate = host.status.procPrm[0].dnRate = talk.rate;
    Speaker speaker;

    // A busy machine loses blocks and frames, but not every time.
    double stray = 1, level = 0, echo = 0;
    // stray begins at 1, above every tolerance, so that there is at least one try. A good one ends
    // the loop; after five bad ones the last values fail the checks below.
    for (u32 tries = 0; tries < 5 && stray > talk.tolerance; tries++) {
        board::appendSound(board::SoundInput::Microphone,
                           test::tone(voiceHertz, AUDIO_DEVICE_RATE, 5 * AUDIO_DEVICE_RATE));
        host.beginTalk(talk.codec);
        const std::vector<i16> heard = decodeTalk(talk.codec, host.hear(talk.bytes));
        host.microphone.stSdkTb.enable = 0;

        // More than a second is needed, as the next line skips two fifths of one: 3200 samples at
        // 8000 Hz.
        ASSERT_GT(heard.size(), talk.rate);
        const auto steady = std::span(heard).subspan(talk.rate * 2 / 5); // until then it may begin
        level = test::strength(steady, voiceHertz, talk.rate);
        echo = test::strength(steady, echoHertz, talk.rate);
        stray = test::unsteadiness(steady, voiceHertz, talk.rate);
    }
    EXPECT_LT(stray, talk.tolerance);
    EXPECT_NEAR(level, 80 * dsp::audioLevel(AUDIO_IN_8K, AUDIO_VOLUME_MAX), 600);
    EXPECT_LT(echo, 80);
    EXPECT_EQ(host.microphone.bypassAec, 1U);
}
INSTANTIATE_TEST_SUITE_P(, TalkToHost,
                         testing::Values(Talk{AUDIO_ENC_TYPE_G711U, 8000, 12160, 0.05},
                                         Talk{AUDIO_ENC_TYPE_G726, 8000, 3200, 0.3},
                                         Talk{AUDIO_ENC_TYPE_G722, 16000, 12160, 0.05},
                                         Talk{AUDIO_ENC_TYPE_AAC, 8000, 3200, 0.05}));

TEST(TalkToHostAgain, BeginsWithNothingOfTheLastTalk)
{
    constexpr u32 oldHertz = 1000, blocks = 60;
    TalkHost host;
    host.startTalk();
    board::appendSound(board::SoundInput::Microphone,
                       test::tone(oldHertz, AUDIO_DEVICE_RATE, blocks * AUDIO_CAPT_PAIRS));
    host.beginTalk(AUDIO_ENC_TYPE_AAC);
    host.hear(3 * unitBytes);
    // Another listener keeps the capture running while the talk is off, so the rest of the old
    // tone is still read from the device.
    host.microphone.kwsEnable = 1; // so that the old tone ends unheard
    host.microphone.stSdkTb.enable = 0;
    // Waits past both the blocks read so far and the 60 of the old tone. After 25 reads the target
    // is more than 70, after 80 it is more than 90.
    const u32 captured = std::max(board::callCount("vendor_audiocap_get"), blocks);
    EXPECT_TRUE(waitUntil([&] { return board::callCount("vendor_audiocap_get") > captured + 10; }));

    host.beginTalk(AUDIO_ENC_TYPE_AAC);
    const std::vector<i16> heard = decodeTalk(AUDIO_ENC_TYPE_AAC, host.hear(3 * unitBytes));
    // An empty recording would hold no old tone either and prove nothing.
    EXPECT_FALSE(heard.empty());
    EXPECT_LT(test::strength(heard, oldHertz, AUDIO_TALK_RATE), 10);
}
