// A host that answers an event of a stream with commands for the same stream.
#include <atomic>

#include "tests/encode/encoder_host.h"
#include "tests/support/wait.h"

namespace {

std::atomic<bool> isToStop;

void stopAtKeyFrame(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_REC_IFRAME_INFO || !isToStop)
        return;
    // The event's frame is still in use: the stream can't change below it.
    for (u32 videoType : {VIDEO_ENC_TYPE_H265, VIDEO_ENC_TYPE_H264}) {
        ENCODER_PARAM param = {};
        param.videoType = videoType;
        param.resolution = ENCODER_RES_1280X720;
        EXPECT_EQ(EncoderHost::configure(event.info.channel, MAIN_STREAM_CHN, param), -1);
    }
    EXPECT_EQ(TestHost::send(HOST_CMD_STOP_ENCODE, event.info.channel), 0);
    isToStop = false;
}

} // namespace

TEST(Encoder, ObeysAHostThatStopsAStreamFromItsEvent)
{
    EncoderHost host(108, 25, stopAtKeyFrame);
    for (u32 i = 0; i < 3; i++) {
        isToStop = true;
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
        ASSERT_TRUE(waitUntil([] { return !isToStop; }));
    }
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0) << "at once";
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 2));
}
