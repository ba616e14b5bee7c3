// The SoC's audio devices as the threads of audio use them: blocks, frames, gains, amplifier.
#include "audio/signal/audio_hal.h"

#include <gtest/gtest.h>

#include "board/audio/control.h"
#include "board/device/control.h"
#include "entry/soc_start.h"
#include "soc/audio.h"
#include "tests/support/test_host.h"

namespace {

// Keys by which the board counts and fails this one request to the amplifier's device.
constexpr const char *amplifierOn = "/dev/DDM/sound 0x401C5308";
constexpr const char *amplifierOff = "/dev/DDM/sound 0x401C5307";

/** A board whose audio devices exist, without the threads that use them. */
struct AudioBoard : TestHost {
    explicit AudioBoard(u32 boardType = 108, u32 outputs = 2) : TestHost(boardType)
    {
        // The 2048 is the length of a captured frame in bytes: 512 samples of 2 bytes for each of
        // two inputs. The parameters are set first because the devices are made from them.
        constexpr AUDIO_HAL_PRM parameters = {16000, 16, 2, 25, 2048};
        EXPECT_EQ(Sys_tskCreate(boardType), 0);
        EXPECT_EQ(Audio_halSetParam(&parameters), 0);
        EXPECT_EQ(Audio_halCreateDev(outputs), 0);
    }
};

struct Setting {
    u32 path;
    u32 value;
};

/** What was last set of a parameter or item. */
Setting lastSetting(const char *function, u32 item)
{
    // Stays zero if the item was never set. Later calls overwrite earlier ones, so the last one
    // counts.
    Setting last = {};
    for (const board::Call &call : board::calls(function))
        if (call.word() == item)
            last = {call.word(4), call.word(8)};
    return last;
}

// Each sample differs from its neighbours, so one that is lost, doubled or swapped shows.
std::vector<i16> ramp(u32 count, i16 first)
{
    std::vector<i16> samples(count);
    for (i16 &sample : samples)
        sample = first++;
    return samples;
}

class AudioInputs : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(AudioInputs, GiveWhatTheyHear)
{
    const u32 boardType = GetParam();
    AudioBoard host(boardType);
    AUDIO_HAL_FRAME frame = {};
    EXPECT_EQ(Audio_halAiGetFrame(0, &frame), -1) << "stands";
    EXPECT_EQ(board::callCount("vendor_audiocap_get"), 0U);

    board::appendSound(board::SoundInput::Microphone, ramp(512, 100));
    board::appendSound(board::SoundInput::Line, ramp(512, 5000));
    EXPECT_EQ(Audio_halAiStartChn(1), 0);
    ASSERT_EQ(Audio_halAiGetFrame(1, &frame), 0);
    EXPECT_EQ(frame.len, 2048U);
    // Type 100 also gets a reference of 512 samples of 2 bytes, type 108 none.
    EXPECT_EQ(frame.referenceLen, boardType == 108 ? 0U : 1024U);
    // The inputs are interleaved, microphone at even and line at odd places: for i = 3 that is 103
    // at index 6 and 5003 at index 7.
    for (i32 i = 0; i < 512; i++) {
        ASSERT_EQ(frame.samples[2 * i], 100 + i);
        ASSERT_EQ(frame.samples[2 * i + 1], 5000 + i);
    }

    board::failNext("vendor_audiocap_get");
    EXPECT_EQ(Audio_halAiGetFrame(1, &frame), -1);
    // If a refused release lost its block, 3 + 5 refusals would use up all eight and the frames
    // after them would fail. Twenty frames in each round are also more than the board could lend
    // without getting any back.
    for (u32 refusals : {0, 3, 5, 5}) { // each block is given back: the board lends eight
        board::failNext("hd_audiocap_release_out_buf", refusals);
        for (u32 i = 0; i < 20; i++)
            EXPECT_EQ(Audio_halAiGetFrame(1, &frame), 0) << refusals;
    }
    EXPECT_EQ(Audio_halAiStopChn(1), 0);
    EXPECT_EQ(Audio_halAiGetFrame(1, &frame), -1);
    EXPECT_EQ(Audio_halAiStartChn(2), -1);
}
INSTANTIATE_TEST_SUITE_P(, AudioInputs, testing::Values(100, 108));

TEST(AudioOutputs, PlayWhatTheyAreGiven)
{
    AudioBoard host;
    const std::vector<i16> first = ramp(640, 1), second = ramp(640, 2000);
    EXPECT_EQ(Audio_halAoSendFrame(0, first.data(), 1280), -1) << "stands";
    EXPECT_EQ(Audio_halAoStartChn(0), 0);
    EXPECT_EQ(Audio_halAoSendFrame(0, first.data(), 1280), 0);
    EXPECT_EQ(Audio_halAoSendFrame(0, second.data(), 1280), 0);
    std::vector<i16> both = first;
    both.insert(both.end(), second.begin(), second.end());
    EXPECT_EQ(board::playedSound(0).samples, both);
    EXPECT_TRUE(board::playedSound(1).samples.empty());
    // 524289 is 512 * 1024 + 1. The refusal must come before the samples are read, for only 1280
    // bytes are there.
    EXPECT_EQ(Audio_halAoSendFrame(0, first.data(), 524289), -1);
    EXPECT_EQ(Audio_halAoSendFrame(2, first.data(), 1280), -1);

    // A rate that is refused leaves the output running.
    board::failNext("hd_audioout_set", 1, -5);
    // The board's own error, -5, is handed through to the caller.
    EXPECT_EQ(Audio_halAoSetInputSampleRate(0, 48000), -5);
    EXPECT_EQ(Audio_halAoSendFrame(0, first.data(), 1280), 0);
    EXPECT_EQ(Audio_halAoSetInputSampleRate(0, 22050), 0);
    EXPECT_EQ(Audio_halAoSendFrame(0, first.data(), 1280), 0);
    EXPECT_EQ(board::playedSound(0).sampleRate, 22050U);
    // A rate of 9600 is accepted but reaches the device as 8000.
    EXPECT_EQ(Audio_halAoSetInputSampleRate(1, 9600), 0);
    EXPECT_EQ(lastSetting("hd_audioout_set", HD_AUDIOOUT_PARAM_IN).value, 8000U);
    EXPECT_EQ(Audio_halAoSendFrame(1, first.data(), 1280), -1) << "a new rate starts nothing";
}

TEST(AudioOutputs, KeepTheAmplifierOnWhileOneOfThemRuns)
{
    AudioBoard host;
    EXPECT_EQ(board::callCount(amplifierOff), 1U);
    EXPECT_EQ(Audio_halAoStartChn(0), 0);
    EXPECT_EQ(board::callCount(amplifierOn), 1U);
    EXPECT_EQ(Audio_halAoStartChn(1), 0);
    EXPECT_EQ(Audio_halAoStopChn(0), 0);
    // Output 1 still runs, so stopping output 0 has switched nothing. The one request counted here
    // came when the devices were created.
    EXPECT_EQ(board::callCount(amplifierOff), 1U);
    board::failNext(amplifierOff);
    EXPECT_EQ(Audio_halAoStopChn(1), -1);
    i16 samples[640] = {};
    EXPECT_EQ(Audio_halAoSendFrame(1, samples, sizeof(samples)), 0) << "the output runs on";
    EXPECT_EQ(Audio_halAoStopChn(1), 0);
    // Three requests: at creation, the refused one and the repeated one. A stop that fails leaves
    // the output running, so it can simply be asked for again.
    EXPECT_EQ(board::callCount(amplifierOff), 3U);
}

TEST(AudioGains, AreTheBoardsOwn)
{
    AudioBoard host;
    // Only input 0 runs. Each of the five board types restarts it once for its new gain, which
    // gives 1 + 5 starts; input 1 and the outputs are not started at all.
    EXPECT_EQ(Audio_halAiStartChn(0), 0);
    for (auto [boardType, out0, out1, in0, in1] : {std::array{125U, 75U, 75U, 30U, 17U},
                                                   {126U, 72U, 100U, 50U, 50U},
                                                   {100U, 73U, 73U, 60U, 0U},
                                                   {40U, 74U, 74U, 60U, 0U},
                                                   {108U, 74U, 74U, 50U, 6U}}) {
        SCOPED_TRACE(boardType);
        // Changed after the devices were created, so the gains must follow the type at the time of
        // the call.
        host.para.boardType = boardType;
        // Gives 4, 5, 1, 7 and 9 for the five types, yet the gain must be the one listed for the
        // board.
        const u32 level = boardType % 11; // changes nothing
        const std::array outputs = {out0, out1}, inputs = {in0, in1};
        for (u32 chan : {0, 1}) {
            // The mode picks the way: in 0 the output's volume goes through hd_audioout_set, in 1
            // through the vendor's gain item.
            host.para.audioAttr.workMode = 0;
            EXPECT_EQ(Audio_halAoSetVolume(chan, level), 0);
            EXPECT_EQ(lastSetting("hd_audioout_set", HD_AUDIOOUT_PARAM_VOLUME).value,
                      outputs[chan]);
            host.para.audioAttr.workMode = 1; // semi-digital
            EXPECT_EQ(Audio_halAoSetVolume(chan, level), 0);
            EXPECT_EQ(lastSetting("vendor_audioout_set", SOC_AUDIOOUT_ITEM_GAIN).value,
                      outputs[chan]);
            EXPECT_EQ(Audio_halAiSetVolume(chan, level), 0);
            EXPECT_EQ(lastSetting("vendor_audiocap_set", SOC_AUDIOCAP_ITEM_GAIN).value,
                      inputs[chan]);
        }
    }
    // A running path takes over a gain when it starts again; a standing one stays as it is.
    EXPECT_EQ(board::callCount("hd_audiocap_start"), 1U + 5);
    EXPECT_EQ(board::callCount("hd_audioout_start"), 0U);

    // Unlike the calls above, these set the value that is asked for, with 150 cut to 100.
    EXPECT_EQ(Audio_halTestAiSetVolume(0, 150), 0);
    EXPECT_EQ(lastSetting("vendor_audiocap_set", SOC_AUDIOCAP_ITEM_GAIN).value, 100U);
    EXPECT_EQ(Audio_halTestAoSetVolume(1, 33), 0);
    EXPECT_EQ(lastSetting("vendor_audioout_set", SOC_AUDIOOUT_ITEM_GAIN).value, 33U);
    board::failNext("vendor_audioout_set");
    EXPECT_EQ(Audio_halTestAoSetVolume(1, 33), -1);
    EXPECT_EQ(Audio_halTestAoSetVolume(2, 33), -1);
    EXPECT_EQ(Audio_halAiSetVolume(2, 5), -1);
}

TEST(AudioDevices, AreCreatedWholeOrNotAtAll)
{
    TestHost host(125);
    constexpr AUDIO_HAL_PRM parameters = {9600, 16, 2, 25, 2048};
    EXPECT_EQ(Sys_tskCreate(125), 0);
    EXPECT_EQ(Audio_halSetParam(nullptr), -1);
    EXPECT_EQ(Audio_halSetParam(&parameters), 0);
    // Steps of the creation fail in turn. What was made before the failing one must be undone, so
    // that the next attempt, and at last the one that succeeds, can start afresh.
    for (const char *function :
         {"hd_audiocap_open", "hd_audiocap_set", "hd_audiocap_get", "hd_common_mem_mmap",
          amplifierOff, "hd_audioout_open", "hd_audioout_set", "vendor_audioout_set 9",
          "hd_common_mem_alloc"}) {
        board::failNext(function, 3); // media memory is asked for three times
        EXPECT_EQ(Audio_halCreateDev(1), -1) << function;
        // Failures that were not used up are taken back, or they would hit the next round.
        board::failNext(function, 0);
    }
    EXPECT_EQ(Audio_halCreateDev(1), 0);
    EXPECT_EQ(lastSetting("hd_audiocap_set", HD_AUDIOCAP_PARAM_IN).value, 8000U);
    EXPECT_EQ(lastSetting("vendor_audiocap_set", VENDOR_AUDIOCAP_ITEM_DEFAULT_SETTING).value, 3U);
    EXPECT_EQ(Audio_halAoStartChn(0), 0);
    EXPECT_EQ(Audio_halAoStartChn(1), -1) << "the host has asked for one";
}
