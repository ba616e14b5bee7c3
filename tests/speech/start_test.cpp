// Starts of what hears and speaks, on a device that is short of memory or threads, or whose
// libraries refuse.
#include <gtest/gtest.h>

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
