// A host that answers an event of a stream with commands for the same stream, while another of its
// threads commands that stream, too.
#include <atomic>
#include <thread>

#include "tests/encode/encoder_host.h"
#include "tests/support/wait.h"

namespace {

constexpr u32 wishedEvents = 6;
std::atomic<u32> events;

void commandAtKeyFrame(HostEvent &event)
{
    // After the sixth round the hook leaves the stream alone, so the last start stands and the
    // test can watch the stream run on.
    if (event.info.type != STREAM_ELEMENT_REC_IFRAME_INFO || events == wishedEvents)
        return;
    u32 chan = event.info.channel;
    ENCODER_PARAM param = {};
    param.resolution = ENCODER_RES_640X480;
    // Two changes of codec in a row, ending with H264 again.
    for (u32 videoType : {VIDEO_ENC_TYPE_H265, VIDEO_ENC_TYPE_H264}) {
        param.videoType = videoType;
        EXPECT_EQ(EncoderHost::configure(chan, MAIN_STREAM_CHN, param), 0);
    }
    // The restarted stream begins with a key frame, whose event brings the next round.
    EXPECT_EQ(TestHost::send(HOST_CMD_STOP_ENCODE, chan), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_START_ENCODE, chan), 0);
    // Counted last, so that a count of six means the commands of the sixth round have returned.
    events++;
}

} // namespace

TEST(Encoder, ObeysAHostThatCommandsAStreamFromItsEvent)
{
    EncoderHost host(108, 25, commandAtKeyFrame);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    std::atomic<bool> isOver = false;
    std::thread other([&] {
        ENCODER_PARAM param = {};
        param.resolution = ENCODER_RES_640X480;
        while (!isOver)
            EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    });
    // A failed wait must not leave the test here: the other thread uses its local variables and
    // has to be joined first.
    EXPECT_TRUE(waitUntil([] { return events == wishedEvents; }));
    isOver = true;
    other.join();
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 2));
}
