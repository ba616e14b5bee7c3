// A covered or turned camera, as a host hears of it.
#include "analytics/cd_drv.h"
#include "board/memory/control.h"
#include "board/processing/control.h"
#include "dsp/capture.h"
#include "tests/analytics/lent.h"
#include "tests/analytics/scene.h"
#include "tests/support/shared_path.h"
#include "tests/support/wait.h"
#include "vproc/shared_channel.h"

namespace {

constexpr u32 turnedBoard = 108;
constexpr u32 plainBoard = 103;

i32 watch(u32 level, const CD_REGION &region = {})
{
    return TestHost::send(HOST_CMD_CD_CTRL, 0, CD_CTRL_PARAM{1, level, 0, region});
}

// A zeroed record ends what watch() began: its first field is 0 here and 1 there, and both go out
// as the same command.
i32 stop()
{
    return TestHost::send(HOST_CMD_CD_CTRL, 0, CD_CTRL_PARAM{});
}

void awaitPictures()
{
    ::awaitPictures("ZORSCD_Process");
}

// Lets the library look at three more pictures before it asks, and takes the results it finds
// away, so that the next call tells only of newer ones.
bool isAlarmed()
{
    awaitPictures();
    return !TestHost::takeEvents(STREAM_ELEMENT_CD_RESULT).empty();
}

/** Waits until the library has got used to what it sees. */
void calmDown()
{
    EXPECT_TRUE(waitUntil([] { return !isAlarmed(); }));
}

/** What an out channel works on at the moment of a command still shows the time before. */
void makePictureAhead()
{
    EXPECT_TRUE(waitUntil([] { return board::makePictureAhead(*sharedPath()); }));
}

class Tamper : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(Tamper, ACoveredCameraRaisesTheAlarmAndSomebodyWhoPassesDoesNot)
{
    TestHost host(GetParam());
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0); // a bright square passes through the scene
    ASSERT_EQ(watch(2), 0);
    EXPECT_FALSE(isAlarmed());

    Scene(16, 16, 235).show();
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_CD_RESULT);
    EXPECT_EQ(event.info.channel, 0U);
    EXPECT_EQ(event.as<CD_RESULT>().isChanged, 1U);
    calmDown();
    EXPECT_EQ(stop(), 0);
    EXPECT_TRUE(waitUntil([] { return lentPictures() == 0; }));
}

TEST_P(Tamper, OnlyTheRegionCounts)
{
    TestHost host(GetParam());
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    // The sides add up to 3000 on either board: 1080 by 1920 when turned, 1920 by 1080 otherwise.
    const u32 width = GetParam() == turnedBoard ? 1080 : 1920, height = 3000 - width;
    Scene(16, 16).show();
    ASSERT_EQ(host.startCameras(), 0);
    // 4000 by 4000 reaches beyond the picture on both boards, so this start also needs a region
    // that overhangs to be accepted.
    ASSERT_EQ(watch(1, {0, height / 2, 4000, 4000}), 0); // the lower half
    awaitPictures();
    Scene(16, 16).paint(0, 0, 16, 8, 235).show();
    EXPECT_FALSE(isAlarmed());
    Scene(16, 16, 235).show();
    TestHost::waitFor(STREAM_ELEMENT_CD_RESULT);
}

INSTANTIATE_TEST_SUITE_P(Boards, Tamper, testing::Values(turnedBoard, plainBoard));

TEST(TamperDetection, AWeakChangeCountsOnlyWithLevelTwo)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    Scene(16, 16, 100).show();
    ASSERT_EQ(host.startCameras(), 0);
    for (u32 level : {0, 1, 3}) {
        ASSERT_EQ(watch(level), 0);
        awaitPictures();
        Scene(16, 16, 120).show();
        EXPECT_FALSE(isAlarmed()) << level;
        ASSERT_EQ(stop(), 0);
        // Goes back to 100 only after the stop, so that the way back raises nothing and the next
        // level starts from the same brightness.
        Scene(16, 16, 100).show();
    }
    ASSERT_EQ(watch(2), 0);
    awaitPictures();
    Scene(16, 16, 120).show();
    TestHost::waitFor(STREAM_ELEMENT_CD_RESULT);
}

TEST(TamperDetection, TheHostsOwnCommandsRaiseNoAlarm)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    Scene(16, 16).paint(8, 0, 8, 16, 235).show();
    ASSERT_EQ(host.startCameras(), 0);
    EXPECT_EQ(stop(), 0) << "before any start";
    ASSERT_EQ(watch(2, {0, 0, 960, 1080}), 0);
    awaitPictures();

    // A picture made with the old region now lies ahead of the command; set against one of the new
    // region, it would look like a jump from 16 to 235.
    makePictureAhead();
    ASSERT_EQ(watch(2, {960, 0, 960, 1080}), 0); // from the dark half to the bright one
    EXPECT_FALSE(isAlarmed());

    // With a second user the stop below does not close the channel, so a picture from before the
    // scene went dark can still be in it when the watch starts again.
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_JPEG), 0); // so that it stays
    ASSERT_EQ(stop(), 0);
    makePictureAhead();
    Scene(16, 16).show();
    ASSERT_EQ(watch(2, {960, 0, 960, 1080}), 0);
    EXPECT_FALSE(isAlarmed());
}

TEST(TamperDetection, ACameraThatWakesUpInOtherLightRaisesNoAlarm)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    u8 luma = 220;
    Scene(16, 16, luma).show();
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(watch(1), 0);
    awaitPictures();
    for (auto [sleep, wake] : {std::pair{HOST_CMD_SENSOR_STOP, HOST_CMD_SENSOR_START},
                               {HOST_CMD_CAPT_STOP, HOST_CMD_CAPT_START}}) {
        ASSERT_EQ(TestHost::send(sleep), 0);
        // The last picture may still be on its way.
        EXPECT_TRUE(waitUntil([] { return !dsp::SharedPicture(0).isThere(); }));
        // 220 becomes 140 in the first turn and 60 in the second, changed while the camera sleeps
        // so that no picture shows the step itself.
        Scene(16, 16, luma -= 80).show();
        board::advanceClock(1500);
        ASSERT_EQ(TestHost::send(wake), 0);
        EXPECT_FALSE(isAlarmed());
    }
    // 60 to 40 is a step of 20, which level 1 does not count; the jump to 235 that follows does.
    Scene(16, 16, luma -= 20).show();
    EXPECT_FALSE(isAlarmed()) << "the host's level still holds";
    Scene(16, 16, 235).show();
    TestHost::waitFor(STREAM_ELEMENT_CD_RESULT);
}

TEST(TamperDetection, AMirroredPictureRaisesNoAlarm)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    // With 235 and 130 above and 16 below, a flip sideways or upside down moves brightness, so
    // each change of the mode gives a different picture.
    Scene(16, 16).paint(0, 0, 8, 8, 235).paint(8, 0, 8, 8, 130).show();
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(watch(2), 0);
    awaitPictures();
    for (u32 mode : {1, 2, 3, 0}) {
        ASSERT_EQ(TestHost::send(HOST_CMD_CAPT_SET_MIRROR, 0, CAPT_MIRROR_PRM{0, mode}), 0);
        EXPECT_FALSE(isAlarmed()) << mode;
    }
}

TEST(TamperDetection, ANewWindowOfTheCameraRaisesNoAlarm)
{
    TestHost host(121);
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    Scene(16, 16).paint(0, 0, 8, 16, 235).show();
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(watch(2), 0);
    awaitPictures();
    // The new window may take effect only after the command's answer. Counting the calls
    // beforehand lets the loop wait for it, or isAlarmed() might look at nothing but the old
    // window.
    u32 windows = board::calls("hd_videoproc_set").size();
    // 960 shows the dark half alone, 0 the bright half alone.
    for (u32 x : {960, 0}) {
        ASSERT_EQ(
            TestHost::send(HOST_CMD_CAPT_SET_VIDEO_PARAM, 0, CAPT_CROP_PRM{1, 0, x, 0, 960, 1080}),
            0);
        EXPECT_TRUE(waitUntil([&] { return board::calls("hd_videoproc_set").size() > windows; }));
        windows = board::calls("hd_videoproc_set").size();
        EXPECT_FALSE(isAlarmed()) << x;
    }
}

TEST(TamperDetection, AStartThatFailsTakesNothingAndTheNextOneGoesOn)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    u32 channels = lentChannels();
    EXPECT_EQ(TestHost::send(HOST_CMD_CD_CTRL), -1) << "without a record";
    struct {
        const char *function;
        // The analysis library says failure with 0, the platform with -1.
        u32 count;
        i32 answer;
    } failures[] = {{"ZORSCD_GetMemSize", 1, 0}, {"hd_videoproc_start", 2, -1}};
    for (auto [function, count, answer] : failures) {
        board::failNext(function, count, answer);
        EXPECT_EQ(watch(1), -1) << function;
        EXPECT_EQ(lentChannels(), channels) << function;
    }
    for (const char *function : {"ZORSCD_Create", "ZORSCD_SetConfig"}) {
        board::failNext(function, 1, 0);
        EXPECT_EQ(watch(1), -1) << function;
        EXPECT_EQ(Cd_drvGetDrvCtrl()->dev[0].enable, 0U) << function;
    }
    ASSERT_EQ(watch(1), 0);
    ASSERT_EQ(watch(1), 0);
    EXPECT_EQ(lentChannels(), channels + 1);
    // Six calls of watch() ask for the size only twice, so later starts go on with what an earlier
    // one has got.
    EXPECT_EQ(board::callCount("ZORSCD_GetMemSize"), 2U);

    // One picture that fails to scale and one that the library refuses must not end the thread:
    // awaitPictures() still needs three further calls.
    board::failNext("hd_gfx_scale");
    board::failNext("ZORSCD_Process", 1, 0);
    awaitPictures();
    EXPECT_EQ(stop(), 0);
    EXPECT_TRUE(waitUntil([&] { return lentChannels() == channels; }));
}
