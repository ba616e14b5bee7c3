// The whole road: from the cameras through host commands to pictures that an ordinary decoder
// reads out of the host's pools.
#include <algorithm>
#include <thread>

#include "board/capture/camera.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "encode/venc_drv.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/wait.h"
#include "vproc/frameout_drv.h"

// The first pictures are lost while the emulator gets to know the coders, later ones only when the
// machine has no time: then the streams try again, at last with a slower camera.
TEST(Encoder, GivesEveryPictureOfACameraInThreeSizes)
{
    constexpr u32 frames = 8;
    constexpr struct {
        ENCODER_RESOLUTION code;
        u32 width;
        u32 height;
    } sizes[] = {
        {ENCODER_RES_1280X720, 1280, 720},
        {ENCODER_RES_800X600, 800, 600},
        {ENCODER_RES_640X480, 640, 480},
    };
    EncoderHost host(131, 10);
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
        ENCODER_PARAM param = {};
        param.resolution = sizes[stream].code;
        ASSERT_EQ(host.configure(0, stream, param), 0);
    }
    auto givesEveryPicture = [&](u32 cameraRate) {
        board::setFrameRate(0, cameraRate);
        EXPECT_TRUE(
            board::waitForFrame(0, board::frameNumber(0), 20'000)); // the first at this rate
        u32 from[DSP_STREAM_CNT], counts[DSP_STREAM_CNT], first[DSP_STREAM_CNT];
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
            from[stream] = host.live(0, stream).size();
            counts[stream] = host.frameCount(0, stream);
            EXPECT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, 0), 0);
        }
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
            EXPECT_TRUE(host.waitForFrames(0, stream, counts[stream] + frames));
        bool isWhole = true;
        for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++) {
            EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, 0), 0);
            auto shown = host.pictures(0, stream, from[stream]);
            EXPECT_EQ(shown.size(), host.frameCount(0, stream) - counts[stream]);
            EXPECT_EQ(shown[0].width, sizes[stream].width);
            EXPECT_EQ(shown[0].height, sizes[stream].height);
            auto times = timesIn(shown);
            EXPECT_TRUE(std::ranges::is_sorted(times, std::ranges::less_equal())); // none twice
            isWhole &= times.back() - times.front() == (times.size() - 1) * 1000 / cameraRate;
            first[stream] = times.front();
        }
        return isWhole && std::ranges::max(first) - std::ranges::min(first) <= 2000 / cameraRate;
    };
    bool isDone = false;
    for (u32 rate : {10, 10, 10, 5, 5, 2})
        isDone = isDone || givesEveryPicture(rate);
    EXPECT_TRUE(isDone);
}

TEST(Encoder, PacksTheSamePicturesForRecordingAndNetwork)
{
    EncoderHost host(108, 10);
    for (u32 chan : {0, 1}) {
        ENCODER_PARAM param = {};
        param.resolution = ENCODER_RES_720X1280;
        ASSERT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), 0);
        param.resolution = ENCODER_RES_640X480;
        param.videoType = VIDEO_ENC_TYPE_H265;
        ASSERT_EQ(host.configure(chan, SUB_STREAM_CHN, param), 0);
        for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN})
            ASSERT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, chan), 0);
    }
    for (u32 chan : {0, 1}) {
        SCOPED_TRACE(chan);
        ASSERT_TRUE(host.waitForFrames(chan, MAIN_STREAM_CHN, 5));
        ASSERT_TRUE(host.waitForFrames(chan, SUB_STREAM_CHN, 2));
        for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN})
            EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE + stream * streamStep, chan), 0);

        test::StreamReader &reader = test::streamReader();
        std::vector<u32> times = timesIn(host.pictures(chan, MAIN_STREAM_CHN));
        EXPECT_EQ(times, timesIn(reader.decode(reader.readProgramStream(host.recorded(chan, 0)),
                                               VIDEO_ENC_TYPE_H264)));
        EXPECT_EQ(times.size(), host.frameCount(chan, MAIN_STREAM_CHN));
        EXPECT_TRUE(std::ranges::is_sorted(times, std::ranges::less_equal()));

        auto sub = host.pictures(chan, SUB_STREAM_CHN, 0, VIDEO_ENC_TYPE_H265);
        ASSERT_EQ(sub.size(), host.frameCount(chan, SUB_STREAM_CHN));
        EXPECT_EQ(sub[0].width, 640U);
    }
}

TEST(Encoder, BeginsWithTheNewestPicture)
{
    EncoderHost host(131, 2);
    ENCODER_PARAM param = {};
    param.resolution = ENCODER_RES_640X480;
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    const u32 from = host.live(0, MAIN_STREAM_CHN).size();

    LATEST_FRAME_REF last, newest;
    ASSERT_EQ(FrameOut_drvGetFrame(0, &last), 0);
    const u64 lastTime = last.frame->pts;
    const u32 place = last.frame->frameNum;
    ASSERT_TRUE(waitUntil([&] { // it has the place of the last one
        return FrameOut_drvGetFrame(0, &newest) == 0 && newest.frame->pts != lastTime &&
               newest.frame->frameNum == place;
    }));
    const u32 time = newest.frame->pts / 1000;
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 1));
    EXPECT_LE(timesIn(host.pictures(0, MAIN_STREAM_CHN, from))[0], time);
}

TEST(Encoder, StampsPicturesWithTheirTimeAfterEveryPause)
{
    constexpr u32 slowest = 5;
    EncoderHost host(108, 25);
    auto run = [&](u32 fps) {
        ENCODER_PARAM param = {};
        param.resolution = ENCODER_RES_640X480;
        param.fps = fps;
        param.gop = 1; // the index of key frames has the time of each
        EXPECT_EQ(host.configure(1, MAIN_STREAM_CHN, param), 0);
        EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
        EXPECT_TRUE(host.waitForMoreFrames(1, MAIN_STREAM_CHN, 4));
    };
    run(25);
    board::advanceClock(5000);
    run(25);
    run(slowest);
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 1), 0);
    run(25);
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 1), 0);

    test::StreamReader &reader = test::streamReader();
    std::vector<u32> shown =
        timesIn(reader.decode(reader.readProgramStream(host.recorded(1, 0)), VIDEO_ENC_TYPE_H264));
    const REC_IF_LIST &index = host.para.recPool[MAIN_STREAM_CHN][1].ifInfo;
    ASSERT_EQ(index.wIdx, shown.size());
    for (u32 i = 0, last = 0; i < shown.size(); last = index.ifInfo[i++].time) {
        u32 time = index.ifInfo[i].time;
        EXPECT_GT(time, last);
        EXPECT_GE(time + 1000 / slowest + 10, shown[i]); // the clock has steps of ten
        EXPECT_LE(time, hd_gettime_ms() + 1000 / slowest);
    }
}

TEST(Encoder, StopsAStreamsSoundWithItsPictures)
{
    constexpr u32 sub = SUB_STREAM_CHN;
    EncoderHost host(108, 10, nullptr, STREAM_PACK_RTP | STREAM_PACK_PS);
    host.para.streamAudType = AUDIO_ENC_TYPE_G711A;
    ENCODER_PARAM param = {};
    param.streamType = ENCODER_STREAM_AUDIO_VIDEO;
    param.resolution = ENCODER_RES_640X480;
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN})
        ASSERT_EQ(host.configure(0, stream, param), 0);
    test::StreamReader &reader = test::streamReader();
    auto sounds = [&](u32 stream) { return reader.readRtpSound(host.live(0, stream)).size(); };
    auto waitForSound = [&](u32 stream) {
        return waitUntil([&, last = sounds(stream)] { return sounds(stream) > last + 5; });
    };
    EXPECT_TRUE(waitForSound(sub)) << "asked for without pictures";

    auto isSilent = [&] {
        const size_t live = host.live(0, sub).size(), recorded = host.recorded(0, sub).size();
        EXPECT_TRUE(waitForSound(MAIN_STREAM_CHN));
        return host.live(0, sub).size() == live && host.recorded(0, sub).size() == recorded;
    };
    board::failNext("hd_videoenc_start");
    ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), -1);
    EXPECT_TRUE(isSilent()) << "a stream that does not start";

    VENC_PRIV_PRM infrared = {};
    infrared.type = VENC_PRIV_SOURCE;
    infrared.source = 1;
    ASSERT_EQ(host.send(HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM, 0, infrared), 0); // starts it, too
    ASSERT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
    EXPECT_TRUE(isSilent());

    for (u32 round = 0; round < 2; round++) {
        SCOPED_TRACE(round);
        const u32 from = host.recorded(0, sub).size();
        ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
        EXPECT_TRUE(waitForSound(sub));
        const u8 map[] = {0, 0, 1, 0xBC}, sound[] = {0, 0, 1, 0xC0};
        EXPECT_TRUE(waitUntil(
            [&] { return !std::ranges::search(host.recorded(0, sub, from), sound).empty(); }));
        EXPECT_TRUE(std::ranges::equal(host.recorded(0, sub, from).subspan(44, 4), map))
            << "begins with a key frame";
        ASSERT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
        EXPECT_TRUE(isSilent());
    }

    ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
    board::failNext("hd_videoenc_start", 3);
    ASSERT_EQ(host.configure(0, sub, param), -1);
    board::failNext("hd_videoenc_start", 0);
    EXPECT_TRUE(isSilent()) << "a change has ended its pictures";

    // A stop that comes while the stream starts, or turns into one of sound alone.
    auto stopWithin = [&](u32 command, const char *firstStep) {
        board::clearCalls();
        std::thread first, stopping;
        {
            dsp::MutexGuard halt(gstVencDrvCtrl.tableLock); // the command can't go on
            first = std::thread([&] { EXPECT_EQ(host.send(command, 0, param), 0); });
            EXPECT_TRUE(waitUntil([&] { return board::callCount(firstStep) > 0; }));
            stopping = std::thread([&] { EXPECT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0); });
            EXPECT_TRUE(waitUntil([] { return newestCommand() == HOST_CMD_STOP_SUB_ENCODE; }));
        }
        first.join();
        stopping.join();
        return isSilent();
    };
    EXPECT_TRUE(stopWithin(HOST_CMD_START_SUB_ENCODE, "hd_videoenc_open"));
    ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
    param.streamType = ENCODER_STREAM_AUDIO;
    EXPECT_TRUE(stopWithin(HOST_CMD_SET_SUB_ENCODE_PARAM, "hd_videoenc_stop"));
}
