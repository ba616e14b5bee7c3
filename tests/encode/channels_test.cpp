// Channels of the encoder over their life: claims that fail, sources that change, streams that many
// threads start, stop and change at once.
#include <filesystem>
#include <random>
#include <thread>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "encode/venc_drv.h"
#include "pack/mux.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"
#include "vproc/dup_drv.h"

namespace {

// Leaves every field but the resolution at zero, and the encoder takes a zero rate, frame rate or
// key frame interval as a wish for its default.
i32 configureSize(u32 chan, u32 stream, ENCODER_RESOLUTION resolution)
{
    ENCODER_PARAM param = {};
    param.resolution = resolution;
    return EncoderHost::configure(chan, stream, param);
}

} // namespace

// Uses up the packers, gives one back and lets starts fail halfway, then checks that a start works
// once the rest are returned.
TEST(Encoder, GivesBackWhatAFailedClaimHasTaken)
{
    EncoderHost host(108, 25);
    u32 type = MUX_RTP;
    // The last element is the slot for the next claim, so after the loop it holds nothing and is
    // dropped before the real packers are given back.
    std::vector<MUX_PRM> taken(1);
    while (MuxControl(MUX_GetChan, &type, &taken.back()) == 0)
        taken.emplace_back();
    taken.pop_back();
    MuxControl(MUX_Destory, &taken.back(), nullptr); // one packer is left, the stream needs two
    taken.pop_back();
    // Runs one round more than VENC_CHN_MAX, so that a failed start which kept a channel would
    // leave none for the start that has to succeed below.
    for (u32 i = 0; i <= VENC_CHN_MAX; i++)
        EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 1), -1);
    EXPECT_EQ(dsp::findVencChannel(0, MAIN_STREAM_CHN), nullptr);

    // The packers must be back before the last start, which needs two of them and would fail like
    // the others.
    for (MUX_PRM &prm : taken)
        MuxControl(MUX_Destory, &prm, nullptr);
    ASSERT_EQ(configureSize(1, MAIN_STREAM_CHN, ENCODER_RES_640X480), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    EXPECT_EQ(dsp::findVencChannel(0, MAIN_STREAM_CHN), nullptr); // its number is that of none
    EXPECT_TRUE(host.waitForFrames(1, MAIN_STREAM_CHN, 1));
}

TEST(Encoder, GivesTheCamerasChannelBackWithItsStop)
{
    EncoderHost host(104, 25);
    // This is a reference into the shared state, so each later read of it gives the current count,
    // while idle keeps the count from before the first start.
    const u32 &used = dsp::dupObject(0).pstModPrm->ChanBeUsedNum;
    const u32 idle = used;
    auto start = [&] { return host.send(HOST_CMD_START_ENCODE, 0); };
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(used, idle + 1);
    // The stream is running here, so the change replaces its encoder channel; the camera's channel
    // must be neither claimed a second time nor dropped.
    ASSERT_EQ(configureSize(0, MAIN_STREAM_CHN, ENCODER_RES_640X480), 0); // a new encoder channel
    EXPECT_EQ(used, idle + 1);
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    EXPECT_EQ(used, idle);

    // The start fails at the bind, when the camera's channel may already be claimed, and the count
    // has to return to idle all the same.
    board::failNext("hd_videoproc_bind");
    EXPECT_EQ(start(), -1);
    EXPECT_EQ(used, idle);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 1));
    // One failure would only stop the new size. A hundred also defeat the return to the old one,
    // so the stream ends and must release the camera's channel.
    board::failNext("hd_videoenc_start", 100);
    EXPECT_EQ(configureSize(0, MAIN_STREAM_CHN, ENCODER_RES_1280X720), -1);
    EXPECT_EQ(used, idle) << "the stream has ended";
}

TEST(Encoder, StartsAfterAnyNumberOfFailures)
{
    EncoderHost host(108, 25);
    // There are as many failures as rounds. Each start has to use up exactly one: a start that
    // used two would let a later round succeed, and a start that used none would leave one for the
    // start after the loop.
    board::failNext("hd_videoproc_set 3", 10); // of the device that scales the camera's streams
    for (u32 i = 0; i < 10; i++)
        EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 0), -1);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    EXPECT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
}

// Starts and stops one stream again and again, and compares the frames counted over all runs with
// the pictures that can be decoded.
TEST(Encoder, KeepsItsPathAndLosesNoFrameCount)
{
    EncoderHost host(108, 25);
    ASSERT_EQ(configureSize(1, MAIN_STREAM_CHN, ENCODER_RES_640X480), 0);
    for (u32 i = 0; i < VENC_CHN_MAX; i++) { // more often than there are paths
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
        ASSERT_TRUE(host.waitForMoreFrames(1, MAIN_STREAM_CHN, 1));
        if (i == 3) {
            board::failNext("hd_videoenc_pull_out_buf", 1, 0); // a frame without data
            // Waits for two more frames, so that the empty one has gone through before the stream
            // is stopped.
            ASSERT_TRUE(host.waitForMoreFrames(1, MAIN_STREAM_CHN, 2));
        }
        ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 1), 0);
    }
    EXPECT_EQ(test::logged("frame without data"), 1U);
    // The empty frame is logged but must not be counted, or the count would be one higher than the
    // number of pictures.
    EXPECT_EQ(host.pictures(1, MAIN_STREAM_CHN).size(), host.frameCount(1, MAIN_STREAM_CHN));
}

TEST(Encoder, SwitchesASubStreamBetweenTheCameras)
{
    // The infrared camera sees the first bar much wider.
    board::setInfraredShift(400);
    // With the shift, the infrared camera's first bar covers both positions. At 200 a brightness
    // of 180 therefore means the infrared camera and 162 the other one, while 100 lies in the
    // first bar for both.
    constexpr u32 inFirstBar = 100, inSecondBar = 200, firstBar = 180, secondBar = 162;
    EncoderHost host(108, 25);
    for (u32 chan : {0, 1}) {
        ASSERT_EQ(configureSize(chan, SUB_STREAM_CHN, ENCODER_RES_720X1280), 0);
        ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, chan), 0);
    }
    auto switchTo = [&](u32 source) {
        VENC_PRIV_PRM prm = {};
        prm.type = VENC_PRIV_SOURCE;
        prm.source = source;
        // The number of pictures is taken before the command, so that the picture returned cannot
        // come from before the switch was asked for.
        u32 from = host.live(0, SUB_STREAM_CHN).size();
        EXPECT_EQ(host.send(HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM, 0, prm), 0);
        EXPECT_TRUE(host.waitForMoreFrames(0, SUB_STREAM_CHN, 1));
        return host.pictures(0, SUB_STREAM_CHN, from).back();
    };
    EXPECT_NEAR(lumaAt(switchTo(0), inSecondBar), secondBar, 4); // it is there already
    auto infrared = switchTo(1);
    EXPECT_NEAR(lumaAt(infrared, inFirstBar), firstBar, 4);
    EXPECT_NEAR(lumaAt(infrared, inSecondBar), firstBar, 4);

    // Camera 1's own stream ends while camera 0's stream still shows that camera, so the stop must
    // not take the source away from the stream that goes on.
    ASSERT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 1), 0); // it has that camera as well
    EXPECT_TRUE(host.waitForMoreFrames(0, SUB_STREAM_CHN, 3));
    EXPECT_NEAR(lumaAt(switchTo(0), inSecondBar), secondBar, 4);
}

// Lets the way back to the first camera fail for want of a channel, and checks that the stream
// goes on with the infrared camera until one is free.
TEST(Encoder, StaysWithACameraUntilTheOtherHasAChannel)
{
    board::setInfraredShift(400);
    constexpr u32 inSecondBar = 200, firstBar = 180, secondBar = 162;
    EncoderHost host(103, 25);
    ASSERT_EQ(configureSize(0, SUB_STREAM_CHN, ENCODER_RES_640X480), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
    auto switchTo = [&](u32 source) {
        VENC_PRIV_PRM prm = {};
        prm.type = VENC_PRIV_SOURCE;
        prm.source = source;
        return host.send(HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM, 0, prm);
    };
    // Waits for three frames and looks at the newest only, so that pictures from before a switch
    // do not decide the result.
    auto shownBar = [&] {
        EXPECT_TRUE(host.waitForMoreFrames(0, SUB_STREAM_CHN, 3));
        return lumaAt(host.pictures(0, SUB_STREAM_CHN).back(), inSecondBar);
    };
    ASSERT_EQ(switchTo(1), 0);
    EXPECT_NEAR(shownBar(), firstBar, 4);
    // While the stream shows camera 1 it has no channel of camera 0, so after this it can claim
    // none and the switch back has to fail.
    auto taken = takeChannels(0);
    // The second round shows that a failed switch leaves the stream as it was, so that another try
    // fails in the same way and the picture stays.
    for (u32 i = 0; i < 2; i++) {
        EXPECT_EQ(switchTo(0), -1);
        EXPECT_NEAR(shownBar(), firstBar, 4);
    }
    // One free channel is enough for the switch.
    ASSERT_EQ(DUP_askDeleteChan(taken[0]), 0);
    EXPECT_EQ(switchTo(0), 0);
    EXPECT_NEAR(shownBar(), secondBar, 4);
}

TEST(Encoder, ShowsTheRegionThatTheHostAsksFor)
{
    EncoderHost host(108, 25); // the pictures are 1080 pixels wide
    // The region command names a camera but no stream. Only the main stream is started, and the
    // command must still succeed with the other two configured and idle.
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN, THIRD_STREAM_CHN})
        ASSERT_EQ(configureSize(0, stream, ENCODER_RES_640X480), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    // The fractions refer to 1920 although the picture is 1080 wide: 540.5 / 1920 gives column
    // 540, the middle. The extra half keeps rounding from ending at 539. The zeroed region is
    // switched off and brings back the whole picture.
    VENC_ROI_RECT rightHalf = {1, 540.5F / 1920, 0.5, 540.5F / 1920, 0.5}, whole = {};
    auto leftEdge = [&](const VENC_ROI_RECT &region) {
        EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_REGION, 0, region), 0);
        EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 6));
        return lumaAt(host.pictures(0, MAIN_STREAM_CHN).back(), 10);
    };
    constexpr u32 secondBar = 162, fifthBar = 84;
    EXPECT_NEAR(leftEdge(rightHalf), fifthBar, 4);
    EXPECT_NEAR(leftEdge(whole), secondBar, 4); // the landscape cut leaves the first one out
}

// Brings the streams to a known state, lets four threads change them at random for a second, then
// checks for lost memory, leftover threads and sizes that stuck.
TEST(Encoder, StaysRightWhileManyThreadsChangeItsStreams)
{
    struct Stream {
        u32 chan;
        u32 stream;
    };
    constexpr Stream streams[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
    // startAll takes the size at the stream's own index, 640x480 for stream 0 and 1280x720 for
    // stream 1; the threads draw from all three.
    constexpr ENCODER_RESOLUTION sizes[] = {ENCODER_RES_640X480, ENCODER_RES_1280X720,
                                            ENCODER_RES_720X1280};
    EncoderHost host(108, 25);
    auto startAll = [&] {
        for (auto [chan, stream] : streams) {
            u32 frames = host.frameCount(chan, stream);
            EXPECT_EQ(configureSize(chan, stream, sizes[stream]), 0);
            // The same command for the next stream lies streamStep higher, so stream 1 is started
            // with HOST_CMD_START_ENCODE + streamStep.
            EXPECT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, chan), 0);
            EXPECT_TRUE(host.waitForFrames(chan, stream, frames + 2));
        }
    };
    auto stopAll = [&] {
        for (auto [chan, stream] : streams)
            EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, chan), 0);
    };
    auto memory = [] {
        board::MemoryUse use = board::memoryUse();
        use.unitBlocks = 0; // the newest pictures stay where they are
        return use;
    };
    auto threadCount = [] {
        // Linux keeps one entry here for each thread of the process.
        std::filesystem::directory_iterator threads("/proc/self/task");
        return std::distance(begin(threads), end(threads));
    };
    // One full round comes before the measurement, so that what is set up at first use and kept
    // does not look like a leak later.
    startAll();
    stopAll();
    board::MemoryUse memoryBefore = memory();
    auto threadsBefore = threadCount();

    auto changeStreams = [&](u32 seed) {
        // Fixed seeds give each thread the same draws in every run; only the way the threads
        // interleave differs.
        std::minstd_rand random(seed);
        auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        while (std::chrono::steady_clock::now() < end) {
            auto [chan, stream] = streams[random() % std::size(streams)];
            VENC_ROI_RECT region = {u32(random() % 2), 0.1F, 0.1F, 0.3F, 0.3F};
            VENC_PRIV_PRM source = {};
            source.type = VENC_PRIV_SOURCE;
            source.source = random() % 2;
            switch (random() % 6) {
            case 0:
                // A start must return 0 even if the stream runs already, and a stop even if it has
                // ended, since another thread may have been there first.
                EXPECT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, chan), 0);
                break;
            case 1:
                EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, chan), 0);
                break;
            case 2:
                EXPECT_EQ(configureSize(chan, stream, sizes[random() % std::size(sizes)]), 0);
                break;
            case 3:
                EXPECT_EQ(
                    host.send(HOST_CMD_SET_ENCODE_PRIV_PARAM + stream * streamStep, chan, source),
                    0);
                break;
            case 4:
                // may have been stopped
                host.send(HOST_CMD_FORCE_IFRAME + stream * streamStep, chan);
                break;
            case 5:
                host.send(HOST_CMD_SET_ENCODE_REGION, chan, region); // no third stream
            }
        }
    };
    std::vector<std::thread> threads;
    for (u32 seed = 1; seed <= 4; seed++)
        threads.emplace_back(changeStreams, seed);
    // The threads use the streams and lambdas of this function by reference, and the checks below
    // need the streams at rest.
    for (std::thread &thread : threads)
        thread.join();

    stopAll();
    EXPECT_EQ(memory(), memoryBefore);
    // A thread may vanish from the list a little after its stream was stopped, so the count is
    // given time to fall.
    EXPECT_TRUE(waitUntil([&] { return threadCount() <= threadsBefore; }));
    std::vector<u32> from;
    // Marks where each stream's pictures end now, so that only those made after the restart are
    // checked.
    for (auto [chan, stream] : streams)
        from.push_back(host.live(chan, stream).size());
    startAll();
    for (u32 i = 0; i < std::size(streams); i++) {
        SCOPED_TRACE(i);
        auto [chan, stream] = streams[i];
        // Whatever size the threads left behind, startAll has set 640 for the main stream and 1280
        // for the sub stream, and no picture of another size may follow.
        for (const test::DecodedPicture &picture : host.pictures(chan, stream, from[i]))
            EXPECT_EQ(picture.width, stream == MAIN_STREAM_CHN ? 640U : 1280U);
    }
}
