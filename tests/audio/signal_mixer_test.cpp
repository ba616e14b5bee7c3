// Two sources become one sound, and sound changes its rate.
#include "audio/signal/audio_amer.h"
#include "audio/signal/audio_resample.h"

#include <gtest/gtest.h>

#include <cstring>

#include "board/device/control.h"
#include "platform/heap.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"

namespace {

using Samples = std::vector<i16>;

// Drives the mixer and the resamplers with frames of one constant value, so that sums, lengths and
// leftovers of older frames show in plain numbers. For the mixer, put hands one source its
// samples, then mix has the sources added and takes the result; this needs Audio_drvAmerInit
// first. The resampler tests reach the fixed instances by number, and the others through a handle
// that begins zeroed and is used again from call to call. Refusals are provoked with
// board::failNext, which names the board function that is to fail.
void put(u32 input, i16 value, u32 len = AUDIO_FRAME_MAX)
{
    const Samples samples(AUDIO_FRAME_MAX / 2, value);
    EXPECT_EQ(Audio_drvAmerPutSrcData(0, input, samples.data(), len), 0);
}

/** Mixes and takes the frame; empty when there is none. */
Samples mix()
{
    Samples mixed(AUDIO_FRAME_MAX / 2);
    u32 len = 0;
    EXPECT_EQ(Audio_drvAmerProcess(0), 0);
    // An empty vector differs from a frame of zeros, so a caller that compares with silence also
    // proves that a frame was there.
    if (Audio_drvAmerGetDstData(0, mixed.data(), &len) != 0)
        return {};
    EXPECT_EQ(len, AUDIO_FRAME_MAX);
    return mixed;
}

} // namespace

TEST(Mixer, AddsTwoSources)
{
    TestHost host;
    Samples mixed(AUDIO_FRAME_MAX / 2);
    u32 len = 0;
    EXPECT_EQ(Audio_drvAmerProcess(0), -1) << "not made yet";
    ASSERT_EQ(Audio_drvAmerInit(0), 0);
    EXPECT_EQ(g_stAudioDrvStatus.stAmer[0].amerInited, 1U);
    EXPECT_EQ(Audio_drvAmerGetDstData(0, mixed.data(), &len), -1);

    const Samples silence(AUDIO_FRAME_MAX / 2);
    for (u32 i = 0; i < 3; i++) {
        put(0, 1000);
        put(1, 200);
        EXPECT_EQ(mix(), Samples(AUDIO_FRAME_MAX / 2, 1200));
        // Source 0 gets nothing this time. The result must be 30 and not 1030, so a frame counts
        // for one mix and is not used again.
        put(1, 30);
        EXPECT_EQ(mix(), Samples(AUDIO_FRAME_MAX / 2, 30));
        EXPECT_EQ(mix(), silence);
    }
    // The last put wins: the full frame of 9 is gone, and two puts of 1000 bytes leave 500 samples
    // of 5, not 1000. The other 1420 of the 1920 samples are silence.
    put(0, 9);
    put(0, 5, 1000);
    put(0, 5, 1000);
    Samples cut = mix();
    EXPECT_EQ(std::ranges::count(cut, 5), 500);
    EXPECT_EQ(std::ranges::count(cut, 0), 1420) << "silence, not an older frame";

    // One byte more than the longest frame. The two calls after it pass a good length but an input
    // and a mixer number that are out of range.
    u8 large[AUDIO_FRAME_MAX + 1] = {};
    EXPECT_EQ(Audio_drvAmerPutSrcData(0, 0, large, sizeof(large)), -1);
    EXPECT_EQ(Audio_drvAmerPutSrcData(0, 2, large, 2), -1);
    EXPECT_EQ(Audio_drvAmerPutSrcData(1, 0, large, 2), -1);
    board::failNext("ZOR_AMER_Process");
    EXPECT_EQ(Audio_drvAmerProcess(0), -1);
    // A mix that failed leaves no frame to take.
    EXPECT_EQ(Audio_drvAmerGetDstData(0, mixed.data(), &len), -1);
}

TEST(Resampler, HasFixedInstancesForTheThreads)
{
    TestHost host;
    ASSERT_EQ(Audio_resampleInit(), 0);
    // Sizes are in samples: 320 become 640 where the rate doubles, 512 become 256 where it halves.
    for (auto [instance, in, out] : {std::array{u32(AUDIO_RESAMPLE_SPEAKER), 320U, 640U},
                                     {AUDIO_RESAMPLE_LINE_OUT, 320, 640},
                                     {AUDIO_RESAMPLE_MIC, 512, 256},
                                     {AUDIO_RESAMPLE_REFERENCE, 512, 256},
                                     {AUDIO_RESAMPLE_LINE_IN, 640, 320},
                                     {AUDIO_RESAMPLE_TEST, 512, 256}}) {
        const Samples samples(in, 700);
        // The extra sample must stay 0, which shows that nothing is written past the end, while
        // the last regular one must be 700, which shows that the output is filled.
        Samples result(out + 1);
        EXPECT_EQ(Audio_resampleProc(samples.data(), result.data(), instance), 0);
        EXPECT_EQ(result[out - 1], 700) << instance;
        EXPECT_EQ(result[out], 0) << instance;
    }
    Samples samples(640);
    // The 1 comes back from Audio_resampleProc as it is. Audio_drvResampleProc answers the same
    // refusal with -1.
    board::failNext("ZOR_RES_Process", 1, 1);
    EXPECT_EQ(Audio_resampleProc(samples.data(), samples.data(), AUDIO_RESAMPLE_MIC), 1);
}

TEST(Resampler, FollowsItsInput)
{
    TestHost host;
    static AUDIO_RESAMPLE_HNDL hndl; // zeroed
    std::array<u8, AUDIO_FRAME_MAX + 1> in = {};
    Samples out(AUDIO_FRAME_MAX / 2);
    u32 len = 0;
    const Samples samples(AUDIO_FRAME_MAX / 2, 700);
    // Copied as bytes, because an i16 pointer to offset 1 could be misaligned.
    memcpy(in.data() + 1, samples.data(), AUDIO_FRAME_MAX);
    const u8 *odd = in.data() + 1; // as from the middle of a file

    for (u32 rate : {8000, 16000, 22050, 32000, 44100, 48000}) {
        SCOPED_TRACE(rate);
        u32 frame = dsp::audioFrameBytes(rate);
        EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, frame, rate, out.data(), &len), 0);
        EXPECT_EQ(len, 1280U);
        // Taken after the first call, which may still allocate for the new rate. The second call
        // at that rate must not.
        u32 memory = SAL_memTotalLen();
        EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, frame, rate, out.data(), &len), 0);
        EXPECT_EQ(std::ranges::count(out, 700), 640) << "no break between frames";
        EXPECT_EQ(SAL_memTotalLen(), memory);
        EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, frame + 1, rate, out.data(), &len), -1);
        // Half a frame is accepted, but the end of the output has to be silence. Without that, the
        // last sample would still be the 700 of the call before.
        EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, frame / 2, rate, out.data(), &len), 0);
        EXPECT_EQ(out[639], 0) << "not the frame before";
    }
    // Four calls at each of six rates make one resampler per rate, so neither a repeated nor a
    // refused call makes another.
    EXPECT_EQ(board::callCount("ZOR_RES_Create"), 6U);
    // 1280 bytes are 640 samples, which at three times the rate become 1920 samples or 3840 bytes,
    // just what the output buffer holds.
    EXPECT_EQ(Audio_drvResampleProc(&hndl, odd, 1280, 16000, 48000, out.data(), &len), 0);
    EXPECT_EQ(len, 3840U);
    EXPECT_EQ(Audio_drvResampleProc(&hndl, odd, 1280, 16000, 8000, out.data(), &len), 0);
    EXPECT_EQ(len, 640U);
    EXPECT_EQ(Audio_drvResampleTo48KProc(&hndl, odd, 1280, 16000, out.data(), &len), 0);
    EXPECT_EQ(len, 3840U);

    // Failing twice shows that a refused creation is not remembered as done: the second call tries
    // again, and the third succeeds.
    for (u32 i = 0; i < 2; i++) {
        board::failNext("ZOR_RES_Create");
        EXPECT_EQ(Audio_drvResampleProc(&hndl, odd, 640, 8000, 48000, out.data(), &len), -1);
    }
    EXPECT_EQ(Audio_drvResampleProc(&hndl, odd, 640, 8000, 48000, out.data(), &len), 0);
    board::failNext("ZOR_RES_Process", 1, 1);
    EXPECT_EQ(Audio_drvResampleProc(&hndl, odd, 640, 8000, 48000, out.data(), &len), -1);

    // 48000 is a valid input for the 16K function but not for this one.
    EXPECT_EQ(Audio_drvResampleTo48KProc(&hndl, odd, 3840, 48000, out.data(), &len), -1);
    EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, 640, 7999, out.data(), &len), -1);
    EXPECT_EQ(test::logged("Input sampleRate err !!!"), 2U);
    // 11025 passes the check that stops 7999 and is refused later, with a message of its own.
    EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, odd, 640, 11025, out.data(), &len), -1);
    EXPECT_EQ(test::logged("No support samplerate: 11025 !!!"), 1U);
    EXPECT_EQ(Audio_drvResampleTo16KProc(&hndl, nullptr, 640, 8000, out.data(), &len), -1);
}
