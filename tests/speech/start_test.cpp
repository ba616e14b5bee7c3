// Starts of what hears and speaks, on a device that is short of memory or threads, or whose
// libraries refuse.
#include <gtest/gtest.h>

#include <ostream>

#include "entry/soc_start.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "speech/audio_tts.h"
#include "speech/speech_feed.h"
#include "tests/speech/hearing.h"
#include "tests/support/start_failures.h"

namespace {

/** No sound runs through the noise reductions: all below starts without them. */
void refuseNoiseReductions()
{
    board::failNext("ZOR_ANR_GetMemSize", UINT32_MAX);
}

} // namespace

TEST(SpeechStart, OfTheLightSpotterFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "posix_memalign", "pthread_create", "ZORSPEECH_KWS_GetModelMemSize",
         "ZORSPEECH_KWS_CreateModel", "ZORSPEECH_KWS_GetMemSize", "ZORSPEECH_KWS_Create",
         "ZORSPEECH_KWS_SetConfig"},
        [] {
            static TestHost host(118);
            refuseNoiseReductions();
        },
        Audio_SpeechStartKws);
}

TEST(SpeechStart, OfTheEngineFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "pthread_create"},
        [] {
            static TestHost host(108);
            refuseNoiseReductions();
            Audio_kwsSetSupport();
        },
        Audio_LasrStart);
}

TEST(SpeechStart, OfSpokenTextsFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "pthread_create", "StartBiz"},
        [] {
            static TestHost host(108);
            Sys_tskCreate(108);
        },
        [] {
            AUDIO_TTS_PRM text = {};
            text.mode = AUDIO_TTS_PLAY;
            text.text = "hello.";
            text.textLen = 6;
            text.voice = "kelv";
            text.encoding = "UTF8";
            return Audio_ttsParamSet(&text);
        });
}

TEST(SpeechStart, OfVoiceprintsFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "pthread_create", "SVRE_GetVersion", "QRN_Init_V2", "QRN_LoadModel_V2",
         "QRN_Create_V2", "QRN_SetCallback_V2", "QRN_SetConfig_V2"},
        [] {
            static TestHost host(108);
            refuseNoiseReductions();
            Audio_DvprSetSupport();
            TestHost::send(HOST_CMD_STOP_DVPR_REGIST); // the first command has memory of its own
        },
        [] {
            const i32 result = TestHost::send(HOST_CMD_START_DVPR_REGIST);
            return Audio_drvGetDvprParam(0) ? 0 : result; // a failed start feeds nobody
        });
}

namespace {

/** What the recognition of speech answers before HOST_CMD_DSP_INIT, and a start after it. */
struct Answers {
    u32 boardType;
    i32 earlySetting;
    i32 earlyStart;
    i32 start;
};

/** For the name of the test. */
void PrintTo(const Answers &answers, std::ostream *out)
{
    *out << "board " << answers.boardType;
}

class EarlyRecognition : public testing::TestWithParam<Answers> {};

} // namespace

TEST_P(EarlyRecognition, IsRefusedWhereItWouldHearNothing)
{
    const Answers &answers = GetParam();
    TestHost host(answers.boardType);
    EXPECT_EQ(host.send(HOST_CMD_SET_SPEECH_RECOG_PARAM, 0, SPEECH_KWS_PRM{}),
              answers.earlySetting);
    EXPECT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), answers.earlyStart);
    ASSERT_EQ(host.start(), 0);
    if (answers.earlyStart != 0) {
        EXPECT_EQ(host.send(HOST_CMD_START_SPEECH_RECOG), answers.start);
    }
    if (answers.start != 0)
        return;
    test::say({{0, -20}});
    EXPECT_EQ(test::nextWordEvent(), SPEECH_EVENT_WAKE);
}

INSTANTIATE_TEST_SUITE_P(Boards, EarlyRecognition,
                         testing::Values(Answers{108, -1, -1, 0}, Answers{118, 0, 0, 0},
                                         Answers{119, 0, -1, -1}));
