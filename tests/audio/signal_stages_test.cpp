// What the stages do to samples: echo cancellation, noise reduction, volume, equaliser.
#include "audio/signal/audio_aec.h"
#include "audio/signal/audio_agc.h"
#include "audio/signal/audio_alc.h"
#include "audio/signal/audio_eq.h"
#include "audio/signal/audio_volume.h"

#include <gtest/gtest.h>

#include <array>

#include "audio/audio_status.h"
#include "board/device/control.h"
#include "platform/heap.h"
#include "soc/audio_signal.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"

namespace {

// Sends constant or counting samples through each stage and reads its effect from the values that
// come out. Every stage has to be initialised before it processes, for a number of channels where
// it takes one, and the board type in the host's parameter block decides tuning, levels and gains.
// The tests also count the calls that reach the board's signal functions, or make one refuse, to
// show when a stage is configured again and what a failure leaves behind. The mixer's entry in
// g_stAudioDrvStatus is shared state that changes the volume of the 48K output.
template <size_t count>
constexpr std::array<i16, count> filled(i16 value)
{
    std::array<i16, count> samples;
    samples.fill(value);
    return samples;
}

/** What a volume makes of a sample of 10,000; 0 when it fails. */
i32 heard(u32 adjustType, u32 volume)
{
    // 320 samples are the 640 bytes passed below; the result overwrites its input.
    auto samples = filled<320>(10000);
    i32 result = Audio_drvVolControl(adjustType, volume, samples.data(), 640, samples.data());
    EXPECT_EQ(samples.front(), samples.back());
    // A refusal must not look like a muted volume, which gives 0, hence -1.
    return result == 0 ? samples.back() : -1;
}

// The equaliser's single-parameter calls answer 1 on success, not 0. The key goes in with the
// config, and the value comes back in the same struct.
i32 valueOf(ZOR_EQ_KEY key)
{
    ZOR_AUDIO_CONFIG config = {key, 0};
    EXPECT_EQ(Audio_drvEqGetSingleParam(&config), 1);
    return config.value;
}

} // namespace

TEST(EchoCancellation, LeavesTheVoice)
{
    TestHost host;
    ASSERT_EQ(Audio_drvAecInit(), 0);
    // With a constant microphone of 500 and a reference of 300, a cleaned sample is 500 - 300 =
    // 200, which can't be confused with the 7 that the outputs hold beforehand.
    const auto mic = filled<700>(500), reference = filled<700>(300);
    // Only whole frames are cleaned. Of 700 samples that is 640 for slots 0 and 1, leaving 60, and
    // 512 for slots 2 and 4, leaving 188.
    for (auto [slot, cleaned] : {std::pair{0U, 640U}, {1U, 640U}, {2U, 512U}, {4U, 512U}}) {
        SCOPED_TRACE(slot);
        auto talk = filled<700>(7), speech = talk;
        EXPECT_EQ(Audio_drvAecProcess(slot, mic.data(), reference.data(), talk.data(),
                                      speech.data(), 700),
                  0);
        EXPECT_EQ(std::ranges::count(talk, 200), cleaned);
        EXPECT_EQ(std::ranges::count(talk, 7), 700 - cleaned)
            << "less than a frame stays as it was";
        EXPECT_EQ(speech, talk);
    }
    auto out = filled<700>(0);
    // Slots end at 4, and a missing reference is refused rather than taken as silence.
    EXPECT_EQ(Audio_drvAecProcess(5, mic.data(), mic.data(), out.data(), out.data(), 700), -1);
    EXPECT_EQ(Audio_drvAecProcess(0, mic.data(), nullptr, out.data(), out.data(), 700), -1);
    board::failNext("ZOR_AECSP_Process");
    EXPECT_EQ(Audio_drvAecProcess(0, mic.data(), mic.data(), out.data(), out.data(), 700), -1);
}

TEST(EchoCancellation, IsTunedForTheBoard)
{
    TestHost host;
    // What one board type should lead to: the reference lengths for the talk slots and for the
    // speech slots, and how many of the six-word settings are sent.
    struct Case {
        u32 boardType;
        u32 talkLength, speechLength; // of the reference
        u32 specialCalls;
    };
    for (const Case &c : {Case{40, 0, 1, 2}, {108, 0, 1, 0}, {103, 0, 0, 0}}) {
        SCOPED_TRACE(c.boardType);
        host.para.boardType = c.boardType;
        // The same host is initialised once per case, so the calls of the case before have to go
        // or they would be counted too.
        board::clearCalls();
        ASSERT_EQ(Audio_drvAecInit(), 0);
        std::vector<u32> lengths;
        u32 specialCalls = 0;
        for (const board::Call &call : board::calls("ZOR_AECSP_SetConfig")) {
            // Told apart first, so that a six-word setting can't be taken for a reference length,
            // whatever its later words hold.
            if (call.word() == ZOR_AECSP_SIX_WORDS)
                specialCalls++;
            else if (call.word(4) == 7)
                lengths.push_back(call.word(8));
        }
        // Five lengths in the order in which they are set, two for talk and then three for speech.
        // Board 40 gives 0, 0, 1, 1, 1.
        EXPECT_EQ(lengths, (std::vector{c.talkLength, c.talkLength, c.speechLength, c.speechLength,
                                        c.speechLength}));
        EXPECT_EQ(specialCalls, c.specialCalls);
    }
}

TEST(NoiseReduction, TakesAnyLength)
{
    TestHost host;
    ASSERT_EQ(Audio_drvAnrInit(), 0);
    std::array<i16, 300> in, out = {};
    // Fills the input with 1 to 300. As all samples differ, a lost, doubled or shifted one would
    // break the comparison below.
    for (i16 i = 0; i16 & sample : in)
        sample = ++i;
    for (u32 slot : {0, 3}) {
        out.fill(0);
        // 299 is no multiple of a round frame size. The 300th output sample has to stay 0, since
        // it lies past the given length.
        EXPECT_EQ(Audio_drvAnrProcess(slot, in.data(), out.data(), 299), 0);
        EXPECT_TRUE(std::equal(in.begin(), in.end() - 1, out.begin()));
        EXPECT_EQ(out.back(), 0);
    }
    board::failNext("ZOR_ANR_Process");
    EXPECT_EQ(Audio_drvAnrProcess(0, in.data(), out.data(), 100), -1);
    EXPECT_EQ(Audio_drvAnrProcess(5, in.data(), out.data(), 100), -1);
}

TEST(AudioStages, AreMadeWholeOrNotAtAll)
{
    TestHost host;
    // Pairs a board function that refuses with the init that depends on it. The lambdas capture
    // nothing, so they convert to the plain function pointer and supply the channel count.
    struct Case {
        const char *function;
        i32 (*init)();
    };
    for (const Case &c : {Case{"ZOR_AECSP_GetMemSize", Audio_drvAecInit},
                          {"ZOR_AECSP_Create", Audio_drvAecInit},
                          {"ZOR_AECSP_SetConfig", Audio_drvAecInit},
                          {"ZOR_ANR_SetConfig", Audio_drvAnrInit},
                          {"ZOR_AGC_SetConfig", [] { return Audio_drvAgcInit(1); }},
                          {"ZOR_ALC_SetCongfig", [] { return Audio_drvAlcInit(1); }},
                          {"ZOR_EQ_Create", Audio_drvEqInit}}) {
        // Measured anew for each case. An init that fails must give back all it had allocated by
        // then, wherever in its course the refusal came.
        u32 before = SAL_memTotalLen();
        board::failNext(c.function);
        EXPECT_EQ(c.init(), -1) << c.function;
        EXPECT_EQ(SAL_memTotalLen(), before) << c.function;
    }
}

TEST(AudioVolume, BecomesTheBoardsLevel)
{
    TestHost host;
    ASSERT_EQ(Audio_drvAlcInit(2), 0);
    ASSERT_EQ(Audio_drvAgcInit(2), 0);
    struct Case {
        u32 boardType, adjustType, volume;
        i32 sample;
    };
    // The sample is what 10,000 becomes, so 5000 means half. The same volume differs by board and
    // by type: volume 1 gives 5000 on board 103 but 4000 on the second 16K output of board 108.
    // Volume 10 is the highest, and 11 is refused.
    for (const Case &c : {Case{125, AUDIO_OUT_16K, 7, 7000},
                          {125, AUDIO_OUT_16K, 0, 0},
                          {103, AUDIO_OUT_16K, 1, 5000},
                          {108, AUDIO_OUT_16K + 1, 1, 4000},
                          {108, AUDIO_OUT_48K, 10, 7500},
                          {108, AUDIO_IN_8K, 3, 5500},
                          {40, AUDIO_IN_8K + 1, 4, 7300},
                          {40, AUDIO_IN_16K, 10, 10000},
                          {40, AUDIO_IN_16K, 11, -1}}) {
        // Changed after the stages were made, so the level has to be looked up with each call.
        host.para.boardType = c.boardType;
        EXPECT_EQ(heard(c.adjustType, c.volume), c.sample)
            << c.boardType << " " << c.adjustType << " " << c.volume;
    }
    // 3840 bytes are the most for one call; one sample more, or no bytes at all, is refused.
    u8 large[3842] = {};
    EXPECT_EQ(Audio_drvVolControl(AUDIO_OUT_48K, 5, large, 3840, large), 0);
    EXPECT_EQ(Audio_drvVolControl(AUDIO_OUT_48K, 5, large, 3842, large), -1);
    EXPECT_EQ(Audio_drvVolControl(AUDIO_OUT_48K, 5, large, 0, large), -1);
}

TEST(AudioVolume, OfTheMixersSecondSourceIsAShare)
{
    TestHost host;
    ASSERT_EQ(Audio_drvAlcInit(2), 0);
    ASSERT_EQ(Audio_drvAgcInit(2), 0);
    AUDIO_AMER_CHN &mixer = g_stAudioDrvStatus.stAmer[0];
    mixer.bEnable = 1;
    mixer.subVolume = 50;
    EXPECT_EQ(heard(AUDIO_OUT_48K, 7), 6800) << "the first source";
    // From here on the mixer works on its second source, whose level is the usual one times
    // subVolume percent: 6800 * 50 / 100 = 3400.
    mixer.curIdx = 1;
    EXPECT_EQ(heard(AUDIO_OUT_48K, 7), 3400);
    EXPECT_EQ(heard(AUDIO_OUT_16K + 1, 7), 6800) << "the line output plays by itself";
    EXPECT_EQ(heard(AUDIO_IN_16K, 7), 6800);
    mixer.subVolume = 0;
    EXPECT_EQ(heard(AUDIO_OUT_48K, 7), 0);
    // curIdx is still 1 and subVolume 0, yet the full level returns, because the share counts only
    // while the mixer is enabled.
    mixer.bEnable = 0;
    EXPECT_EQ(heard(AUDIO_OUT_48K, 7), 6800);
}

TEST(AudioVolume, SetsALevelOnce)
{
    TestHost host;
    ASSERT_EQ(Audio_drvAlcInit(1), 0);
    auto samples = filled<64>(1000);
    // Sets a level and tells how many settings reached the board for it; 0 means that the level
    // was already there.
    auto callsFor = [&](u32 level) {
        board::clearCalls();
        EXPECT_EQ(Audio_drvAlcSetLev(AUDIO_OUT_16K, level), 0);
        return board::callCount("ZOR_ALC_SetCongfig");
    };
    EXPECT_EQ(callsFor(100), 3U);
    // 150 is cut to 100, which is the level already set, so nothing is sent.
    EXPECT_EQ(callsFor(150), 0U) << "100 at most";
    board::failNext("ZOR_ALC_SetCongfig");
    EXPECT_EQ(Audio_drvAlcSetLev(AUDIO_OUT_16K, 40), -1);
    // 100 was the last level to succeed, but the refused 40 may have been applied in part. The
    // remembered level no longer holds, and all three settings are sent again.
    EXPECT_EQ(callsFor(100), 3U) << "nobody knows what the refused one has left";
    EXPECT_EQ(Audio_drvAlcProcess(AUDIO_OUT_16K, samples.data(), samples.data(), 64), 0);
    EXPECT_EQ(samples[0], 1000);
    EXPECT_EQ(Audio_drvAlcProcess(AUDIO_OUT_16K, samples.data(), samples.data(), 0), -1);
    EXPECT_EQ(Audio_drvAlcProcess(AUDIO_OUT_16K + 1, samples.data(), samples.data(), 64), -1)
        << "one channel";
}

TEST(GainControl, StartsWithTheBoardsGain)
{
    TestHost host(40);
    ASSERT_EQ(Audio_drvAgcInit(2), 0);
    // One gain for each adjust type, in the order of the type numbers.
    constexpr std::array<u32, AUDIO_ADJUST_TYPE_CNT> gains = {10, 10, 20, 20, 10, 10,
                                                              20, 20, 30, 20, 20, 20};
    u32 gain = 0;
    for (u32 type = 0; type < gains.size(); type++) {
        EXPECT_EQ(Audio_drvAgcGetParam(type, &gain), 0);
        EXPECT_EQ(gain, gains[type]) << type;
    }
    EXPECT_EQ(board::callCount("ZOR_AGC_Create"), 15U) << "the mixer's two sources have their own";
    EXPECT_EQ(Audio_drvAgcSetParam(3, 30), 0);
    // 30 is the highest gain. The refused 31 leaves it in place, as the next read shows.
    EXPECT_EQ(Audio_drvAgcSetParam(3, 31), -1);
    EXPECT_EQ(Audio_drvAgcGetParam(3, &gain), 0);
    EXPECT_EQ(gain, 30U);
    EXPECT_EQ(Audio_drvAgcSetParam(12, 3), -1);

    // One sample more than a call may take. The first call must leave the last output sample at 0,
    // and the second is refused for its length.
    std::vector<i16> samples(10241, 5), out(10241);
    EXPECT_EQ(Audio_drvAgcProcess(AUDIO_OUT_48K, samples.data(), out.data(), 10240), 0);
    EXPECT_EQ(std::ranges::count(out, 5), 10240);
    EXPECT_EQ(Audio_drvAgcProcess(AUDIO_OUT_48K, samples.data(), out.data(), 10241), -1);
}

TEST(Equaliser, TakesPresetsAndSettings)
{
    TestHost host;
    const auto in = filled<640>(3);
    auto out = filled<640>(0);
    EXPECT_EQ(Audio_drvEqProcess(in.data(), out.data(), 1280), -1) << "not made yet";
    ASSERT_EQ(Audio_drvEqInit(), 0);
    EXPECT_EQ(Audio_drvEqProcess(in.data(), out.data(), 1280), 0);
    EXPECT_EQ(out, in);
    // A block has to be 1280 bytes; half of one is refused.
    EXPECT_EQ(Audio_drvEqProcess(in.data(), out.data(), 640), -1);

    EXPECT_EQ(Audio_drvEqSetMode(4), 0);
    EXPECT_EQ(valueOf(ZOR_EQ_GET_PEAKING_ENABLE), 1);
    EXPECT_EQ(valueOf(ZOR_EQ_GET_HIGHPASS_FREQUENCY), 100);
    EXPECT_EQ(Audio_drvEqSetMode(4), 0);
    // One creation comes from the init and one from the first change to mode 4. Asking for the
    // mode in force makes no new equaliser.
    EXPECT_EQ(board::callCount("ZOR_EQ_Create"), 2U);
    EXPECT_EQ(Audio_drvEqSetMode(6), -1);

    AUDIO_EQ_PRM own = {};
    own.isEnabled = 1;
    own.lowPass = 3300;
    EXPECT_EQ(Audio_drvEqSetAllParam(&own), 0);
    EXPECT_EQ(valueOf(ZOR_EQ_GET_LOWPASS_FREQUENCY), 3300);
    // Own settings replace the preset, so mode 4 must be applied again although it was the last
    // mode asked for. The low pass then goes from 3300 back to 4000.
    EXPECT_EQ(Audio_drvEqSetMode(4), 0) << "not what was set last";
    EXPECT_EQ(valueOf(ZOR_EQ_GET_LOWPASS_FREQUENCY), 4000);

    ZOR_AUDIO_CONFIG config = {ZOR_EQ_SET_LOWPASS_ENABLE, 1};
    EXPECT_EQ(Audio_drvEqSetSingleParam(&config), 1);
    EXPECT_EQ(valueOf(ZOR_EQ_GET_LOWPASS_ENABLE), 1);
    config.key = ZOR_EQ_GET_PEAKING_PARA;
    EXPECT_EQ(Audio_drvEqGetSingleParam(&config), -1);
    EXPECT_EQ(test::logged("ZOR_EQ_GET_PEAKING_PARA get error."), 1U);

    board::failNext("ZOR_EQ_Create");
    // A failed change leaves no equaliser at all, so processing is refused until a mode or
    // settings succeed. Mode 4 must therefore build a new one here.
    EXPECT_EQ(Audio_drvEqSetAllParam(&own), -1);
    EXPECT_EQ(Audio_drvEqProcess(in.data(), out.data(), 1280), -1);
    EXPECT_EQ(Audio_drvEqSetMode(4), 0);
    EXPECT_EQ(Audio_drvEqProcess(in.data(), out.data(), 1280), 0);
}
