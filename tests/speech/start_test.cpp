// Starts of what hears and speaks, on a device that is short of memory or threads, or whose
// libraries refuse.
#include <gtest/gtest.h>

#include "audio/speech_feed.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "speech/audio_tts.h"
#include "system/soc_start.h"
#include "tests/support/start_failures.h"
#include "tests/support/test_host.h"

TEST(SpeechStart, OfTheLightSpotterFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "posix_memalign", "pthread_create", "ZOR_ANR_GetMemSize", "ZOR_ANR_Create",
         "ZOR_ANR_SetConfig", "ZORSPEECH_KWS_GetModelMemSize", "ZORSPEECH_KWS_CreateModel",
         "ZORSPEECH_KWS_GetMemSize", "ZORSPEECH_KWS_Create", "ZORSPEECH_KWS_SetConfig"},
        [] { static TestHost host(118); }, Audio_SpeechStartKws);
}

TEST(SpeechStart, OfTheEngineFollowsAnyFailure)
{
    test::failEachStep(
        {"calloc", "posix_memalign", "pthread_create"},
        [] {
            static TestHost host(108);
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
        {"calloc", "posix_memalign", "pthread_create", "SVRE_GetVersion", "QRN_Init_V2",
         "QRN_LoadModel_V2", "QRN_Create_V2", "QRN_SetCallback_V2", "QRN_SetConfig_V2",
         "ZOR_ANR_GetMemSize", "ZOR_ANR_Create", "ZOR_ANR_SetConfig"},
        [] {
            static TestHost host(108);
            Audio_DvprSetSupport();
            TestHost::send(HOST_CMD_STOP_DVPR_REGIST); // the first command has memory of its own
        },
        [] {
            const i32 result = TestHost::send(HOST_CMD_START_DVPR_REGIST);
            return Audio_drvGetDvprParam(0) ? 0 : result; // a failed start feeds nobody
        });
}
