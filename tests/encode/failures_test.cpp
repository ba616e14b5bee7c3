// Streams whose camera or whose unit fails for a while: they go on as soon as that is over, and the
// host can command them meanwhile.
#include "board/capture/control.h"
#include "board/device/control.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"

namespace {

// Fields not set here stay zero, so tests that pass only a frame rate differ in nothing else.
ENCODER_PARAM parameters(u32 fps = 25)
{
    ENCODER_PARAM param = {};
    param.resolution = ENCODER_RES_640X480;
    param.fps = fps;
    return param;
}

} // namespace

// The first camera's streams are scaled on their route, the second one's are bound.
class EncoderFailure : public testing::TestWithParam<u32> {
protected:
    // host and chan have default member initialisers, so both are ready before this body runs. A
    // constructor can't use ASSERT, hence EXPECT. The stream must run before a test breaks
    // something.
    EncoderFailure()
    {
        EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, parameters()), 0);
        EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
        EXPECT_TRUE(goesOn());
    }

    bool goesOn() { return host.waitForMoreFrames(chan, MAIN_STREAM_CHN, 2); }

    EncoderHost host{108, 25};
    u32 chan = GetParam();
};
INSTANTIATE_TEST_SUITE_P(Cameras, EncoderFailure, testing::Values(0, 1));

TEST_P(EncoderFailure, OfAChangeIsOverWithTheNextStart)
{
    // The number behind a function's name picks one of its parameters; count is how often in a row
    // it fails.
    constexpr struct {
        const char *function;
        u32 count;
    } failures[] = {
        {"hd_common_mem_mmap", 1}, {"hd_common_mem_mmap", 3}, {"hd_videoenc_get 3", 3},
        {"hd_videoenc_start", 3},  {"hd_videoenc_set 8", 2},  {"hd_videoenc_set 8", 4},
    };
    for (const auto &[function, count] : failures) {
        SCOPED_TRACE(std::string(function) + " " + std::to_string(count));
        board::failNext(function, count);
        EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, parameters()), -1);
        // Drops the failures that are left over, so that the start below meets none.
        board::failNext(function, 0);
        EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
        EXPECT_TRUE(goesOn());
        // The same change that just failed must now succeed, and on a running stream.
        EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, parameters()), 0);
        EXPECT_TRUE(goesOn());
    }
    // Here the command itself reports success although the stop inside it fails.
    board::failNext("hd_videoenc_stop");
    EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PRIV_PARAM, chan, VENC_PRIV_PRM{}), 0);
    board::failNext("hd_videoenc_stop", 0);
    EXPECT_TRUE(goesOn());
}

TEST_P(EncoderFailure, ToTakeSomethingBackCostsNoStream)
{
    for (const char *function : {"hd_videoenc_release_out_buf", "hd_videoproc_release_out_buf"}) {
        SCOPED_TRACE(function);
        for (u32 i = 0; i < 10; i++) { // more than the units lend
            // One failure each round: a buffer lost each time would use up the unit's supply
            // within ten rounds and end the stream.
            board::failNext(function);
            ASSERT_TRUE(goesOn());
        }
    }
}

TEST(Encoder, ObeysAtOnceWithoutCameraSignal)
{
    constexpr const char *noFrame = "hd_videoenc_pull_out_buf encpath";
    constexpr u32 streams[] = {MAIN_STREAM_CHN, SUB_STREAM_CHN, THIRD_STREAM_CHN};
    EncoderHost host(108, 25);
    for (u32 stream : streams) {
        ASSERT_EQ(host.configure(1, stream, parameters()), 0);
        // The commands of the three streams lie streamStep apart.
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, 1), 0);
        ASSERT_TRUE(host.waitForFrames(1, stream, 1));
    }
    board::setSignal(1, board::Signal::Lost);
    // Measuring starts only when the encoder has noticed the missing pictures; before that the
    // commands would meet a healthy stream.
    ASSERT_TRUE(waitUntil([] { return test::logged(noFrame) > 0; }));

    auto begin = std::chrono::steady_clock::now();
    // Each rate differs from the one before it (25, 20, 21, 22), so each command is a real change.
    for (u32 fps : {20, 21, 22})
        for (u32 stream : streams)
            EXPECT_EQ(host.configure(1, stream, parameters(fps)), 0);
    for (u32 stream : streams)
        EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, 1), 0);
    auto time = std::chrono::steady_clock::now() - begin;
    // Three rates for three streams are nine changes, and three stops make twelve, which leaves
    // each about 0.4 seconds on average.
    EXPECT_LT(time, std::chrono::seconds(5)) << "twelve commands";
    EXPECT_EQ(test::logged(noFrame), 1U) << "a minute";
}
