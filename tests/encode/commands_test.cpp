// Host commands: what they refuse, what they make of a parameter, and what they change in a stream
// that runs.
#include <algorithm>

#include "board/device/control.h"
#include "encode/venc_tsk.h"
#include "soc/video_encoder.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/picture_files.h"
#include "tests/support/wait.h"

namespace {

// Takes a plain number, so that the tables below can pass their size codes; the fields left at
// zero ask for defaults.
ENCODER_PARAM parameters(u32 resolution)
{
    ENCODER_PARAM param = {};
    param.resolution = resolution;
    return param;
}

} // namespace

// Configures a stream that is not started and compares the encoder's own record of it with the
// bounds expected.
TEST(Encoder, BringsParametersIntoBounds)
{
    EncoderHost host(131, 1);
    struct Values {
        u32 size; // a code, then the width that it stands for
        u32 bps;
        u32 fps;
        u32 gop;
        u32 videoType;
    };
    // A zero interval becomes two seconds of frames: 25 gives 50, 10 gives 20, 1 gives 2. An
    // interval that is set, such as 7, is kept. A frame rate of 30 falls to 25. The rate 0x1000000
    // is cut to 0x300000 at 800 wide but to 0x800000 at 1920, and 0x7FFFF is raised to 0x80000.
    // Types 1 and 11 become 0, and 6 becomes 5.
    const struct {
        Values wished;
        Values set;
        // Follows from the bit rate that was set, not the one wished: 20 at 0x80000, 30 at
        // 0x200000 and 40 from 0x300000 upwards in these rows.
        u32 quality;
    } cases[] = {
        {{ENCODER_RES_1280X720, 0, 0, 0, 0}, {1280, 0x300000, 25, 50, 0}, 40},
        {{ENCODER_RES_1920X1080, 0, 30, 7, 1}, {1920, 0x400000, 25, 7, 0}, 40},
        {{ENCODER_RES_800X600, 0x1000000, 10, 0, 6}, {800, 0x300000, 10, 20, 5}, 40},
        {{ENCODER_RES_1920X1080, 0x1000000, 25, 0, 5}, {1920, 0x800000, 25, 50, 5}, 40},
        {{ENCODER_RES_640X480, 0x7FFFF, 1, 0, 3}, {640, 0x80000, 1, 2, 3}, 20},
        {{ENCODER_RES_640X480, 0x200000, 25, 1, 11}, {640, 0x200000, 25, 1, 0}, 30},
    };
    for (const auto &[wished, set, quality] : cases) {
        ENCODER_PARAM param = parameters(wished.size);
        param.bps = wished.bps;
        param.fps = wished.fps;
        param.gop = wished.gop;
        param.videoType = wished.videoType;
        SCOPED_TRACE(testing::PrintToString(wished.size) + " " +
                     testing::PrintToString(wished.bps));
        ASSERT_EQ(host.configure(1, SUB_STREAM_CHN, param), 0);
        // This is the live record, and each round overwrites it, so no round may depend on values
        // from the one before.
        const VENC_CHN_PRM &prm = gstVencTskCtrl.streams[1][SUB_STREAM_CHN].prm;
        EXPECT_EQ(prm.width, set.size);
        EXPECT_EQ(prm.bps, set.bps);
        EXPECT_EQ(prm.fps, set.fps);
        EXPECT_EQ(prm.gop, set.gop);
        EXPECT_EQ(prm.videoType, set.videoType);
        EXPECT_EQ(prm.quality, quality);
    }
}

TEST(Encoder, RefusesWhatTheCameraOrTheBoardCannotGive)
{
    EncoderHost host(108, 1); // its cameras lie on their side
    EXPECT_EQ(host.configure(0, 0, parameters(ENCODER_RES_1080X1920)), 0);
    // A landscape size is possible if it can be cut from the upright picture: 1280 columns are
    // granted here, 1920 are not.
    EXPECT_EQ(host.configure(0, 0, parameters(ENCODER_RES_1280X720)), 0);
    EXPECT_EQ(host.configure(0, 0, parameters(ENCODER_RES_1920X1080)), -1);
    EXPECT_EQ(host.configure(0, 0, parameters(ENCODER_RES_1600X1200)), -1); // the USB camera's
    // The command comes without its parameter block and has to be refused.
    EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PARAM, 0), -1);
    for (u32 videoType : {2, 4, 7, 8, 9, 10}) { // no codecs
        ENCODER_PARAM param = parameters(ENCODER_RES_1280X720);
        param.videoType = videoType;
        EXPECT_EQ(host.configure(0, 0, param), -1);
    }
    // The refused calls must not have touched the last good setting, 1280x720, or this start would
    // have nothing valid to work with.
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0) << "as it was configured last";
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    for (u32 cmd : {HOST_CMD_START_ENCODE, HOST_CMD_STOP_ENCODE, HOST_CMD_FORCE_IFRAME})
        EXPECT_EQ(host.send(cmd, 2), -1);               // there are two cameras
    EXPECT_EQ(host.send(HOST_CMD_FORCE_IFRAME, 0), -1); // not started
    // Unlike forcing a key frame, stopping a stream that does not run is no error.
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);

    // Without memory for its network buffer the third stream can be neither started nor
    // configured.
    host.para.netPool[THIRD_STREAM_CHN][1].vAddr = nullptr;
    EXPECT_EQ(host.send(HOST_CMD_START_THIRD_ENCODE, 1), -1);
    EXPECT_EQ(host.configure(1, THIRD_STREAM_CHN, parameters(ENCODER_RES_640X480)), -1);

    // The fields after the switch are left, top, width and height as fractions. The first region
    // ends at 0.5 + 0.6 = 1.1, past the edge, and the second begins before it.
    constexpr VENC_ROI_RECT tooWide = {1, 0.5F, 0, 0.6F, 0.5F}, negative = {1, -1, 0, 0.5F, 0.5F};
    // The height comes to less than two lines, even of 1920.
    constexpr VENC_ROI_RECT flat = {1, 0, 0, 0.5F, 0.001F};
    for (const VENC_ROI_RECT &region : {tooWide, negative, flat})
        EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_REGION, 0, region), -1);
}

TEST(Encoder, EncodesOneFullHdStreamOfACameraOnSmallBoards)
{
    EncoderHost host(104, 1);
    EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), 0);
    // The limit counts configured streams: the main stream has not been started yet and already
    // takes the camera's one place for this size.
    EXPECT_EQ(host.configure(0, SUB_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), -1);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    // A stream must not count against itself when its own size is set again.
    EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), 0);
    EXPECT_EQ(host.configure(0, SUB_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), -1);
    // Each camera has its own place, so the second one is not held up by the first.
    EXPECT_EQ(host.configure(1, MAIN_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), 0);
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    // With the main stream made smaller the place is free, and the sub stream gets the size it was
    // refused twice.
    EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, parameters(ENCODER_RES_1280X720)), 0);
    EXPECT_EQ(host.configure(0, SUB_STREAM_CHN, parameters(ENCODER_RES_1920X1080)), 0);
}

// The first camera's streams are scaled on their route, the second one's are bound.
class EncoderCamera : public testing::TestWithParam<u32> {};
INSTANTIATE_TEST_SUITE_P(Cameras, EncoderCamera, testing::Values(0, 1));

// Applies one change after another to the same stream and reads the recording from the first key
// frame after each change, where everything must already be in the new form.
TEST_P(EncoderCamera, GivesARunningStreamItsNewParametersWithTheNextKeyFrame)
{
    // The value 8 is the parameter number by which the rate calls are picked from the log; frames
    // is also the limit that tells the short interval from the long one.
    constexpr u32 frames = 4, rateParameter = 8;
    constexpr u32 never = 10'000; // a key frame of its own would pass for the change's
    constexpr VIDEO_ENC_TYPE h264 = VIDEO_ENC_TYPE_H264, h265 = VIDEO_ENC_TYPE_H265;
    // Each row builds on the one before, so its name says what differs. The last one returns to
    // H.264 and shortens the interval as well.
    constexpr struct {
        const char *name;
        u32 resolution;
        u32 width;
        u32 height;
        VIDEO_ENC_TYPE type;
        u32 fps;
        u32 bps;
        u32 gop;
    } changes[] = {
        {"start", ENCODER_RES_640X480, 640, 480, h264, 25, 0x100000, never},
        {"rates", ENCODER_RES_640X480, 640, 480, h264, 20, 0x200000, never},
        {"size", ENCODER_RES_720X1280, 720, 1280, h264, 20, 0x200000, never},
        {"codec", ENCODER_RES_640X480, 640, 480, h265, 20, 0x200000, never},
        {"codec and interval", ENCODER_RES_640X480, 640, 480, h264, 20, 0x200000, 2},
    };
    EncoderHost host(108, 25);
    u32 chan = GetParam();
    // A reference to the index that the encoder moves on while it records, so the waits below see
    // it change.
    const REC_IF_LIST &keyFrames = host.para.recPool[MAIN_STREAM_CHN][chan].ifInfo;
    for (const auto &change : changes) {
        SCOPED_TRACE(change.name);
        ENCODER_PARAM param = parameters(change.resolution);
        param.videoType = change.type;
        param.fps = change.fps;
        param.bps = change.bps;
        param.gop = change.gop;
        // Must be read before the change, as the next key frame will be entered at this index.
        // Read later, it could miss the one that belongs to the change.
        u32 nextKey = keyFrames.wIdx;
        ASSERT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), 0);
        // Only the first round starts the stream here.
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0); // no effect on a running stream
        ASSERT_TRUE(waitUntil([&] { return keyFrames.wIdx != nextKey; }));
        ASSERT_TRUE(host.waitForMoreFrames(chan, MAIN_STREAM_CHN, frames));

        // Decodes from that key frame on with the new codec, so a frame still in the old codec or
        // size would show up in the checks.
        auto pictures = test::streamReader().decode(
            test::streamReader().readProgramStream(
                host.recorded(chan, MAIN_STREAM_CHN, keyFrames.ifInfo[nextKey].uiAddr)),
            change.type);
        ASSERT_GE(pictures.size(), frames);
        for (const test::DecodedPicture &picture : pictures) {
            EXPECT_EQ(picture.width, change.width);
            EXPECT_EQ(picture.height, change.height);
        }
        // Later matches replace earlier ones, which leaves the newest rate call, the one that
        // belongs to this change.
        board::Call rate;
        for (const board::Call &call : board::calls("hd_videoenc_set"))
            if (call.word(0) == rateParameter)
                rate = call;
        EXPECT_EQ(rate.word(12), change.bps);
        EXPECT_EQ(rate.word(16), change.fps);
        // An interval of 2 brings a second key frame within the four frames awaited; with the long
        // interval the change's own must be the only one.
        EXPECT_EQ(keyFrames.wIdx - nextKey > 1, change.gop < frames);
        // With the short interval the index would move by itself and prove nothing about the
        // command.
        if (change.gop == never) {
            u32 keys = keyFrames.wIdx;
            EXPECT_EQ(host.send(HOST_CMD_FORCE_IFRAME, chan), 0);
            EXPECT_TRUE(waitUntil([&] { return keyFrames.wIdx != keys; }));
        }
        if (change.height > change.width) { // the time is gone in the cut of a landscape size
            EXPECT_LE(timesIn(pictures).back(), hd_gettime_ms());
        }
    }
}

// Fails a change at three depths: in place, while the channel is rebuilt, and while the old
// channel is restored. Only the last may end the stream.
TEST_P(EncoderCamera, GoesOnAsBeforeWhenAChangeFails)
{
    EncoderHost host(108, 25);
    u32 chan = GetParam();
    ENCODER_PARAM param = parameters(ENCODER_RES_640X480);
    ASSERT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
    auto goesOn = [&] {
        EXPECT_TRUE(host.waitForMoreFrames(chan, MAIN_STREAM_CHN, 2));
        return host.pictures(chan, MAIN_STREAM_CHN).back().width == 640;
    };
    // The parameters are the same as before, but configuring must still set the rates, or it would
    // not meet the failure and return 0.
    board::failNext("hd_videoenc_set 8"); // the rates, in place
    EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), -1);
    EXPECT_TRUE(goesOn());
    // Only the first open fails, so the second one can bring the old channel back.
    board::failNext("hd_videoenc_open"); // another codec: the channel is built anew
    param.videoType = VIDEO_ENC_TYPE_H265;
    EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), -1);
    EXPECT_TRUE(goesOn());

    board::failNext("hd_videoenc_open", 2); // nor can it go back
    EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), -1);
    // The stream has ended, so the count stands still and one frame more can only come from the
    // new start.
    u32 frames = host.frameCount(chan, MAIN_STREAM_CHN);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
    EXPECT_TRUE(host.waitForFrames(chan, MAIN_STREAM_CHN, frames + 1));
}

TEST(Encoder, KeepsTheLiveStreamWhenThereIsNoPictureToMerge)
{
    EncoderHost host(108, 25);
    ASSERT_EQ(host.configure(1, MAIN_STREAM_CHN, parameters(ENCODER_RES_720X1280)), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    // A plain grey picture with chroma at half the resolution both ways. It is 1280 wide and the
    // stream only 720.
    std::vector<u8> large = test::makeJpeg({1280, 720, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return std::vector<u8>{80, 128, 128};
    });
    VENC_FUSION_PIC pic = {};
    pic.data = large.data();
    pic.size = large.size();
    // Forgets the calls made so far, so that a stop counted below can only come from the refused
    // command.
    board::clearCalls();
    EXPECT_EQ(host.send(HOST_CMD_START_FUSION_PIC, 1, pic), -1);
    EXPECT_EQ(board::callCount("hd_videoenc_stop"), 0U);
}

TEST(Encoder, EncodesSinglePictures)
{
    EncoderHost host(108, 25);
    ENCODER_PARAM param = parameters(ENCODER_RES_640X480);
    param.videoType = VIDEO_ENC_TYPE_MJPEG;
    ASSERT_EQ(host.configure(1, MAIN_STREAM_CHN, param), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    ASSERT_TRUE(host.waitForFrames(1, MAIN_STREAM_CHN, 3));
    // Stopped before reading, so that the recording and the frame count no longer change while
    // they are compared.
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 1), 0);
    auto pictures = test::streamReader().decode(
        test::streamReader().readProgramStream(host.recorded(1, MAIN_STREAM_CHN)),
        VIDEO_ENC_TYPE_MJPEG);
    // In motion JPEG each frame is a whole picture, so none may be missing or left over after
    // decoding.
    EXPECT_EQ(pictures.size(), host.frameCount(1, MAIN_STREAM_CHN));
    EXPECT_EQ(pictures[0].width, 640U);
}

struct SidewaysBoard {
    u32 type;
    // Counts quarter turns, so 3 means 270 degrees.
    u8 rotation; // of its sensors
};

// GoogleTest finds this function by its name and uses it to show the parameter in its messages.
void PrintTo(const SidewaysBoard &board, std::ostream *out)
{
    *out << "board " << board.type << " turned by " << board.rotation * 90;
}

// Of most the encoder turns the infrared camera's pictures, on board 130 they come upright.
class EncoderSidewaysBoard : public testing::TestWithParam<SidewaysBoard> {};
INSTANTIATE_TEST_SUITE_P(Boards, EncoderSidewaysBoard,
                         testing::Values(SidewaysBoard{100, 1}, SidewaysBoard{130, 1},
                                         SidewaysBoard{125, 1}, SidewaysBoard{125, 3}));

// Judges the position by the time drawn into the picture, which can be read only if it is on top.
TEST_P(EncoderSidewaysBoard, KeepsPicturesUpright)
{
    board::chooseBoard(GetParam().type);
    // Set before the host is built, so that the encoder comes up with the sensors already turned.
    for (CPLD_HW_INFO::Sensor &sensor : board::hardware().sensors)
        sensor.rotation = GetParam().rotation;
    EncoderHost host(25);
    ENCODER_PARAM param = parameters(ENCODER_RES_720X1280);
    for (u32 chan : {0, 1}) {
        ASSERT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), 0);
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
    }
    // Changes only the bit rate of streams that run, to show that the turn outlasts new
    // parameters.
    for (u32 bps : {0x100000, 0x200000}) {
        param.bps = bps;
        for (u32 chan : {0, 1}) {
            ASSERT_EQ(host.configure(chan, MAIN_STREAM_CHN, param), 0);
            ASSERT_TRUE(host.waitForMoreFrames(chan, MAIN_STREAM_CHN, 2));
            // Anything, when the time is not on top.
            u32 shown = timesIn(host.pictures(chan, MAIN_STREAM_CHN)).back();
            EXPECT_LE(shown, hd_gettime_ms());
            // The 20 seconds are added to the time shown, not taken from the clock: unsigned, 5000
            // - 20000 would wrap to a huge number and fail soon after a start.
            EXPECT_GE(shown + 20'000, hd_gettime_ms());
        }
    }
}
