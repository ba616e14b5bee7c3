// Pictures of the host in place of a camera's, or merged with it, as viewers of the stream see
// them.
#include <algorithm>
#include <filesystem>

#include "board/device/control.h"
#include "encode/venc_drv.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/picture_files.h"
#include "tests/support/wait.h"

namespace {

ENCODER_PARAM parameters(u32 fps = 25, ENCODER_RESOLUTION resolution = ENCODER_RES_640X480)
{
    ENCODER_PARAM param = {};
    param.resolution = resolution;
    param.fps = fps;
    return param;
}

/** A flat picture. */
VENC_USER_PIC nv12(std::vector<u8> &memory, u32 width, u32 height, u8 luma)
{
    // Luma takes width * height bytes, and the colour behind it half as many: 480000 and 240000
    // for 800 x 600. 128 is no colour. The record points into memory, which must stay unchanged
    // until the command has been sent.
    memory.assign(width * height * 3 / 2, 128);
    std::fill_n(memory.begin(), width * height, luma);
    return {1, 0, width, height, memory.data(), u32(memory.size())};
}

// Width and height stay 0 in the record, because the size comes from the file itself. The second
// field tells the kinds apart: 0 for NV12, 2 for BMP.
VENC_USER_PIC bmp(std::vector<u8> &memory, u32 width, u32 height, u8 grey)
{
    memory = test::makeBmp(width, height, 24, [&](u32, u32) {
        return test::Colour{grey, grey, grey};
    });
    return {1, 2, 0, 0, memory.data(), u32(memory.size())};
}

// A record of zeros takes the host's picture away and brings the camera back.
constexpr VENC_USER_PIC live = {};

bool isFlat(const test::DecodedPicture &picture, u32 width, u32 height, u8 luma)
{
    // Coding may move the luma by up to 2.
    return picture.width == width && picture.height == height &&
           std::ranges::all_of(picture.luma, [&](u8 y) { return std::abs(y - luma) <= 2; });
}

} // namespace

// The first camera's streams share a route, the second one's are bound.
class HostPicture : public testing::TestWithParam<u32> {
protected:
    // Both streams deliver before a test begins, so that a later standstill of the second one
    // comes from the test's own commands.
    HostPicture()
    {
        for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN}) {
            EXPECT_EQ(host.configure(chan, stream, parameters()), 0);
            EXPECT_EQ(host.send(HOST_CMD_START_ENCODE + stream * streamStep, chan), 0);
            EXPECT_TRUE(host.waitForFrames(chan, stream, 1));
        }
    }

    // The end of the stream is noted before the command, since frames go on arriving while it
    // runs. After a refusal start stays, because no key frame is certain to follow and decoding
    // can begin only at one.
    i32 show(const VENC_USER_PIC &pic)
    {
        u32 end = host.live(chan, MAIN_STREAM_CHN).size();
        i32 result = host.send(HOST_CMD_INSERT_USER_PIC, chan, pic);
        if (result == 0)
            start = end; // soon a key frame comes
        return result;
    }

    /** The newest picture of the main stream, after a few more. */
    test::DecodedPicture newest()
    {
        // Frames under way may still hold the previous picture, so three more are awaited and the
        // last one is used.
        EXPECT_TRUE(host.waitForMoreFrames(chan, MAIN_STREAM_CHN, 3));
        return host.pictures(chan, MAIN_STREAM_CHN, start).back();
    }

    bool showsCamera()
    {
        test::DecodedPicture picture = newest();
        // Compared with its own first pixel, so a flat picture of whatever luma counts as the
        // host's. The bars of the camera never pass as flat.
        return picture.width == 640 && !isFlat(picture, 640, 480, picture.luma[0]);
    }

    EncoderHost host{131, 25};
    u32 chan = GetParam();
    u32 start = 0;
    std::vector<u8> memory;
};
INSTANTIATE_TEST_SUITE_P(Cameras, HostPicture, testing::Values(0, 1));

TEST_P(HostPicture, ReplacesLiveVideoWhileOtherStreamsGoOn)
{
    EXPECT_EQ(show(live), 0) << "it is live";
    ASSERT_EQ(show(nv12(memory, 800, 600, 90)), 0);
    std::ranges::fill(memory, 0); // the library has its own copy
    EXPECT_TRUE(isFlat(newest(), 800, 600, 90));
    EXPECT_TRUE(host.waitForMoreFrames(chan, SUB_STREAM_CHN, 3));

    // The command fails since the running picture has another size, yet the new picture is kept
    // and appears later, hence the wait. show leaves start where it was, so decoding runs across
    // the change of size.
    EXPECT_EQ(show(nv12(memory, 400, 600, 140)), -1) << "the switch, not the new picture";
    EXPECT_TRUE(waitUntil([&] { return isFlat(newest(), 400, 600, 140); }));
    // A change of the stream's parameters neither drops the host's picture nor scales it to the
    // stream's 640 x 480.
    EXPECT_EQ(host.configure(chan, MAIN_STREAM_CHN, parameters(20)), 0);
    EXPECT_TRUE(isFlat(newest(), 400, 600, 140));

    ASSERT_EQ(show(live), 0);
    EXPECT_TRUE(showsCamera());
    ASSERT_EQ(show(bmp(memory, 320, 240, 255)), 0);
    // White of 255 becomes 235, the upper end of the luma range in video.
    EXPECT_TRUE(isFlat(newest(), 320, 240, 235));
    ASSERT_EQ(show(live), 0);
    EXPECT_TRUE(showsCamera());

    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, chan), 0);
    EXPECT_TRUE(host.waitForMoreFrames(chan, SUB_STREAM_CHN, 3));
    // less_equal as the order makes equal neighbours fail too: the times of the other stream must
    // strictly rise through all the switches of this one.
    std::vector<u32> times = timesIn(host.pictures(chan, SUB_STREAM_CHN));
    EXPECT_TRUE(std::ranges::is_sorted(times, std::ranges::less_equal()));
}

TEST_P(HostPicture, CanBeEndedWhileTheStreamStands)
{
    ASSERT_EQ(show(nv12(memory, 800, 600, 90)), 0);
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, chan), 0);
    // The picture is taken away while nothing is encoded; the next start must take up the camera
    // again and not the old picture.
    EXPECT_EQ(show(live), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, chan), 0);
    EXPECT_TRUE(showsCamera());
    ASSERT_EQ(show(nv12(memory, 800, 600, 90)), 0);
    EXPECT_TRUE(isFlat(newest(), 800, 600, 90));
}

TEST_P(HostPicture, StaysWhenAChangeFails)
{
    // One failure is armed anew for each command. show returns -1 and keeps start, so newest
    // decodes what the stream really went on with.
    auto fails = [&](const VENC_USER_PIC &pic) {
        board::failNext("hd_videoenc_set 4");
        return show(pic) == -1;
    };
    // The three cases are live to a picture, a picture to another of a different size, and a
    // picture back to live. After each the stream must show what it had before.
    EXPECT_TRUE(fails(nv12(memory, 640, 480, 90)));
    EXPECT_TRUE(showsCamera());
    ASSERT_EQ(show(nv12(memory, 800, 600, 90)), 0);
    EXPECT_TRUE(fails(nv12(memory, 640, 480, 140)));
    EXPECT_TRUE(isFlat(newest(), 800, 600, 90));
    EXPECT_TRUE(fails(live));
    EXPECT_TRUE(isFlat(newest(), 800, 600, 90));
    ASSERT_EQ(show(live), 0);
    EXPECT_TRUE(showsCamera());
}

TEST_P(HostPicture, IsRefusedWhenItIsNone)
{
    // One byte less than 640 x 480 needs. Each record below breaks one rule in the same way, and
    // the camera must still be shown at the end.
    VENC_USER_PIC cut = nv12(memory, 640, 480, 90);
    cut.size--;
    EXPECT_EQ(show(cut), -1);
    // 0x10000 * 0x10000 is 2 to the power of 32, which wraps to 0, so a check of the size in 32
    // bits would accept the short memory.
    cut.width = cut.height = 0x10000; // a size of 0 in 32 bits
    EXPECT_EQ(show(cut), -1);
    VENC_USER_PIC large = nv12(memory, 1920, 1088, 90);
    EXPECT_EQ(show(large), -1);
    // The size is right here, only the memory is absent; the next line has memory but no bytes.
    EXPECT_EQ(show({1, 0, 640, 480, nullptr, 640 * 480 * 3 / 2}), -1);
    EXPECT_EQ(show({1, 2, 0, 0, memory.data(), 0}), -1);
    EXPECT_EQ(show(bmp(memory, 2000, 1100, 90)), -1);
    // Of the kinds 0, 1 and 2 this is the one that is not taken.
    EXPECT_EQ(show({1, 1, 640, 480, memory.data(), u32(memory.size())}), -1);
    EXPECT_TRUE(showsCamera());
}

TEST(HostPictureOfABusyCamera, StaysUntilTheCameraHasAChannel)
{
    EncoderHost host(103, 25);
    std::vector<u8> memory;
    auto show = [&](const VENC_USER_PIC &pic) {
        return host.send(HOST_CMD_INSERT_USER_PIC, 0, pic);
    };
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, parameters()), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_EQ(show(nv12(memory, 640, 480, 90)), 0);
    // Started again with the host's picture, the stream holds no channel of the camera. So
    // takeChannels can take what is left, and the way back to live video is blocked.
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    auto taken = takeChannels(0);
    auto showsPicture = [&] {
        EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 3));
        return isFlat(host.pictures(0, MAIN_STREAM_CHN).back(), 640, 480, 90);
    };
    // Twice, because the first refusal must leave the picture and the stream in a state in which
    // the second behaves alike.
    for (u32 i = 0; i < 2; i++) {
        EXPECT_EQ(show(live), -1);
        EXPECT_TRUE(showsPicture());
    }
    // One channel given back is enough for the stream to return to the camera.
    ASSERT_EQ(DUP_askDeleteChan(taken[0]), 0);
    EXPECT_EQ(show(live), 0);
    EXPECT_FALSE(showsPicture());
}

/** Merges a flat JPEG with the visible camera's picture; the infrared one's stream shows it. */
class MergedPicture : public testing::TestWithParam<u32> {
protected:
    // The default takes the board from the test's parameter; a derived fixture can fix it instead.
    explicit MergedPicture(u32 board = GetParam()) : host(board, 25) {}

    // Mode 0 merges the JPEG with the camera's picture, 1 shows the JPEG alone.
    i32 show(const std::vector<u8> &file, u32 mode = 0)
    {
        VENC_FUSION_PIC pic = {};
        pic.data = file.data();
        pic.size = file.size();
        pic.mode = mode;
        return host.send(HOST_CMD_START_FUSION_PIC, 0, pic);
    }

    /** Whether the stream gets this width, and its bars this luma, from the first to the last. */
    bool becomes(u32 first, u32 last, u32 width = 640)
    {
        // Polls, since the stream passes through older pictures first. The differences are
        // unsigned: 128 - 130 wraps, and int turns it back into -2 before abs.
        return waitUntil([&] {
            if (!host.waitForMoreFrames(1, MAIN_STREAM_CHN, 2))
                return false;
            test::DecodedPicture picture = host.pictures(1, MAIN_STREAM_CHN).back();
            return picture.width == width && std::abs(int(lumaAt(picture, 60) - first)) <= 4 &&
                   std::abs(int(lumaAt(picture, 940) - last)) <= 4;
        });
    }

    EncoderHost host;
    // Flat, with luma 80 and a colour. Merging takes the mean with the camera's outer bars, so 180
    // and 16 become (180 + 80) / 2 = 130 and (16 + 80) / 2 = 48; these are the numbers the tests
    // wait for.
    std::vector<u8> jpeg = test::makeJpeg({320, 240, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return std::vector<u8>{80, 90, 160};
    });
};
INSTANTIATE_TEST_SUITE_P(Boards, MergedPicture, testing::Values(100, 108, 131));

// Of the cameras, some lie on their side.
TEST_P(MergedPicture, ShowsBothCamerasUprightOrTheJpegAlone)
{
    ASSERT_EQ(show(jpeg), 0);
    EXPECT_TRUE(becomes(130, 48));
    ASSERT_EQ(show(jpeg, 1), 0);
    EXPECT_TRUE(becomes(80, 80));
    EXPECT_EQ(host.send(HOST_CMD_STOP_FUSION_PIC, 1), 0) << "without effect";
    ASSERT_EQ(show(jpeg), 0);
    EXPECT_TRUE(becomes(130, 48));
    // When merging fails, the command still succeeds and the stream falls back to the JPEG alone,
    // so 80 stands at both ends.
    board::failNext("image_fusion");
    ASSERT_EQ(show(jpeg), 0);
    EXPECT_TRUE(becomes(80, 80));
}

class MergedStream : public MergedPicture {
protected:
    MergedStream() : MergedPicture(131) {}
};
INSTANTIATE_TEST_SUITE_P(Board, MergedStream, testing::Values(131));

TEST_P(MergedStream, TakesTheCameraOnlyForAMoment)
{
    auto taken = takeChannels(0);
    EXPECT_EQ(show(jpeg), -1) << "nothing is left of the camera";
    EXPECT_EQ(show(jpeg, 1), 0) << "which it does not need";
    // With one channel given back, merging has just what it needs.
    ASSERT_EQ(DUP_askDeleteChan(taken.back()), 0);
    for (u32 i = 0; i < 2; i++) {
        ASSERT_EQ(show(jpeg), 0);
        // Exactly one channel can be taken again, so the command has returned the one it used. It
        // is freed for the second round, which would fail if the first had kept it.
        auto free = takeChannels(0);
        ASSERT_EQ(free.size(), 1U);
        EXPECT_EQ(DUP_askDeleteChan(free[0]), 0);
    }
    EXPECT_TRUE(becomes(130, 48));
}

TEST_P(MergedStream, ComesAndGoesBesideLiveVideo)
{
    ASSERT_EQ(host.configure(1, MAIN_STREAM_CHN, parameters(25, ENCODER_RES_800X600)), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    // The live stream is 800 wide and merged pictures 640, so the width alone already tells which
    // of them is shown.
    ASSERT_TRUE(becomes(180, 16, 800));
    board::clearCalls();
    EXPECT_EQ(show(std::vector<u8>(100, 7)), -1) << "no picture";
    std::vector<u8> large = jpeg;
    // 640 * 480 * 3 / 2 is 460800, and the file is one byte longer. What lies behind the JPEG's
    // own end is only filling.
    large.resize(640 * 480 * 3 / 2 + 1);
    EXPECT_EQ(show(large), -1);
    // Both files were refused before the encoder was touched. A cut file is different: it is found
    // out later, and the stream then has to be brought back.
    EXPECT_EQ(board::callCount("hd_videoenc_stop"), 0U) << "live video is not disturbed";
    const std::vector<u8> cut(jpeg.begin(), jpeg.end() - 300);
    EXPECT_EQ(show(cut), -1) << "too little of a picture";
    EXPECT_TRUE(becomes(180, 16, 800));
    std::vector<u8> memory;
    // The state before the failure may also be a picture of the host, which must return just as
    // live video does.
    ASSERT_EQ(host.send(HOST_CMD_INSERT_USER_PIC, 1, nv12(memory, 800, 600, 90)), 0);
    EXPECT_EQ(show(cut), -1);
    EXPECT_TRUE(becomes(90, 90, 800)) << "the host's other picture";

    ASSERT_EQ(show(jpeg), 0);
    EXPECT_TRUE(becomes(130, 48));
    // A start, then a stop and another start lead back to the camera in the configured size of 800
    // x 600.
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 1), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 1), 0);
    EXPECT_TRUE(becomes(180, 16, 800));

    VENC_CHN *chn = dsp::findVencChannel(1, MAIN_STREAM_CHN);
    // Makes the next merging write its pictures to files.
    chn->saveFusion = 1;
    ASSERT_EQ(show(jpeg), 0);
    EXPECT_TRUE(becomes(130, 48));
    std::string folder = board::machinePath("/home/config/dspdata/");
    // The visible picture is saved at the camera's full size and the result at the JPEG's, both
    // with 3 / 2 bytes for each pixel, whatever size the stream has.
    EXPECT_EQ(std::filesystem::file_size(folder + "vis_1920x1080_0.yuv"), 1920 * 1080 * 3 / 2);
    EXPECT_EQ(std::filesystem::file_size(folder + "image_fusion_320x240_0.yuv"), 320 * 240 * 3 / 2);
}
