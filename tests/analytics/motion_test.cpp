// Motion in the cameras' pictures, as a host hears of it.
#include <atomic>
#include <thread>

#include "analytics/md_drv.h"
#include "analytics/md_sensor.h"
#include "analytics/md_tsk.h"
#include "board/memory/control.h"
#include "dsp/capture.h"
#include "soc/isp.h"
#include "tests/analytics/lent.h"
#include "tests/analytics/scene.h"
#include "tests/support/asked_waits.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"

namespace {

// Shows scenes to the cameras of a simulated board and checks which motion events a host gets.
// Most often the scene is set first, cameras and detection are started, and some pictures pass as
// a reference; then the scene changes, and the events are compared with what should have moved.
// awaitPictures makes sure that pictures have really been compared, without which an empty event
// queue would prove nothing. Events stay queued until they are taken, so a test drops old ones
// before it looks for new ones.
constexpr u32 turnedBoard = 108;
constexpr u32 plainBoard = 103;
constexpr u32 boardWithoutMotion = 124;
// In pixels: a scene of 352 by 288 has 22 columns and 18 rows of blocks, a turned one 18 columns
// and 22 rows.
constexpr u32 block = 16;

// Counts calls of MTD_Process, so the pictures were compared and not only taken. The :: is needed
// because this function hides the shared one of the same name.
void awaitPictures()
{
    ::awaitPictures("MTD_Process");
}

std::vector<HostEvent> takeMotions()
{
    return TestHost::takeEvents(STREAM_ELEMENT_MD_RESULT);
}

/** Shows bars and square no more, nor the time, which changes with each picture. */
void holdStill()
{
    board::setTimeShown(false);
    Scene(16, 16).show();
}

class Motion : public testing::TestWithParam<u32> {
protected:
    bool isTurned() const { return GetParam() == turnedBoard; }

    /** A scene that is divided as the grid is, with a patch inside one of its blocks. */
    void showPatch(u32 column, u32 row) const
    {
        Scene scene(isTurned() ? 288 : 352, isTurned() ? 352 : 288);
        // Leaves 4 pixels free on each side, so that only one block changes: in column 3, which
        // covers 48 to 63, the patch fills 52 to 59.
        scene.paint(column * block + 4, row * block + 4, 8, 8, 235).show();
    }

    /** Marks the place of a patch as the sensor sees it: a turned one on its side. */
    void mark(MD_GRID &grid, u32 column, u32 row) const
    {
        // Columns of the upright picture become rows of the sensor, counted from the other end.
        // The patch at column 3, row 2 sets bit 2 of rowMask[14] on the turned board, and bit 3 of
        // rowMask[2] on the plain one.
        if (isTurned())
            grid.rowMask[17 - column] |= 1U << row;
        else
            grid.rowMask[row] |= 1U << column;
    }
};

} // namespace

TEST_P(Motion, ExactlyTheBlocksAreSetThatAPatchHasLeftOrReached)
{
    TestHost host(GetParam());
    ASSERT_EQ(host.start(), 0);
    holdStill();
    showPatch(3, 2);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    // The first pictures have nothing before them to differ from, so the patch they show must not
    // count as motion.
    awaitPictures();
    EXPECT_TRUE(takeMotions().empty());

    showPatch(17, 12);
    // One event holds both places: the block the patch has left and the one it has reached differ
    // from the picture before.
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
    MD_GRID expected = {};
    mark(expected, 3, 2);
    mark(expected, 17, 12);
    MD_GRID grid = event.as<MD_GRID>();
    for (u32 row = 0; row < std::size(grid.rowMask); row++)
        EXPECT_EQ(grid.rowMask[row], expected.rowMask[row]) << row;
    EXPECT_EQ(event.info.channel, 0U);

    // The patch now rests at its new place, so the following pictures equal each other and no
    // event may come.
    awaitPictures();
    EXPECT_TRUE(takeMotions().empty());
}

INSTANTIATE_TEST_SUITE_P(Boards, Motion, testing::Values(turnedBoard, plainBoard));

TEST(MotionDetection, EachLevelHasItsThreshold)
{
    struct {
        u32 level;
        u32 enough; // brightness steps; one less is no motion
    } cases[] = {{0, 2}, {1, 5}, {2, 10}, {3, 15}, {4, 23}, {5, 30}, {6, 38}};
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    holdStill();
    // Each round goes up by one step less than the threshold and down by the whole of it, which
    // lowers luma by 1. Level 0 goes 16, 17, 15 and level 1 goes 15, 19, 14; the last one ends at
    // 9, after a peak of 47, well within a u8.
    u8 luma = 16;
    Scene(16, 16, luma).show();
    ASSERT_EQ(host.startCameras(), 0);
    // 6 is the highest level, so 7 is refused, as is a command without a parameter.
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_SET_PARAM, 0, MD_PARAM{7}), -1);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_SET_PARAM), -1);
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    awaitPictures();
    for (auto [level, enough] : cases) {
        ASSERT_EQ(TestHost::send(HOST_CMD_MD_SET_PARAM, 0, MD_PARAM{level}), 0);
        Scene(16, 16, luma += enough - 1).show();
        // The small step must have been compared before the next one is shown, or both would melt
        // into a single change.
        awaitPictures();
        EXPECT_TRUE(takeMotions().empty()) << level;
        Scene(16, 16, luma -= enough).show();
        TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
    }
}

TEST(MotionDetection, ReportsAsSoonAsPicturesCome)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_STOP), 0) << "it stands already";
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_START), 0) << "again";
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_START, 1), -1) << "one camera at a time";
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_START, 2), -1);
    ASSERT_EQ(TestHost::send(HOST_CMD_CAPT_START, 0), 0); // without the other one there is no ISP
    // The scene is not held still here, so motion comes with the first pictures.
    TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
    EXPECT_EQ(test::logged("ISP Get Key Prm Failed"), 0U);

    ASSERT_EQ(TestHost::send(HOST_CMD_MD_STOP), 0);
    // Drops what camera 0 has left, so the event awaited below can only come from camera 1.
    takeMotions();
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START, 1), 0); // its camera stands
    ASSERT_EQ(TestHost::send(HOST_CMD_CAPT_START, 1), 0);
    EXPECT_EQ(TestHost::waitFor(STREAM_ELEMENT_MD_RESULT).info.channel, 1U);
}

TEST(MotionDetection, WhatChangesWhileNobodyLooksIsNoMotion)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    holdStill();
    // The left half is bright and the right one dark, so that mirroring changes the whole picture.
    Scene(16, 16).paint(0, 0, 8, 16, 235).show();
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    awaitPictures();

    ASSERT_EQ(TestHost::send(HOST_CMD_CAPT_SET_MIRROR, 0, CAPT_MIRROR_PRM{0, 1}), 0);
    awaitPictures();

    // The scene changes between stop and start. The new start must take a fresh reference and not
    // compare with the picture from before the stop.
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_STOP), 0);
    Scene(16, 16, 235).show();
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    awaitPictures();

    board::setSignal(0, board::Signal::Lost);
    Scene(16, 16, 16).show();
    board::advanceClock(1500);
    board::setSignal(0, board::Signal::Present);
    awaitPictures();
    // One look at the end is enough for the mirroring, the restart and the lost signal, as an
    // event from any of them would still be queued.
    EXPECT_TRUE(takeMotions().empty());
}

TEST(MotionDetection, StopsAtOnceWhenTheCameraIsDead)
{
    constexpr u32 longestWait = 100; // of each look, for which a stop waits
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    awaitPictures();
    board::setSignal(0, board::Signal::Lost);
    // A reference, so each use reads the count as it is then, also after the stop.
    const auto &looks = Mtd_drvGetDrvCtrl()->dev[0].runCnt;
    // Read before the waits are set to 0: a look that falls between the two adds to the allowance
    // and not to the waits alone.
    const u32 before = looks;
    test::askedWaitMs = 0;
    EXPECT_TRUE(waitUntil([&] { return looks >= before + 5; }));
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_STOP), 0);
    // Five looks allow 600 ms in all; the one added is for a look that the stop falls into.
    EXPECT_LE(test::askedWaitMs, (looks - before + 1) * longestWait);
}

TEST(MotionDetection, AHostStopsItOrTheCameraFromInsideTheEvent)
{
    // Static, so the handler can use them without a capture.
    static std::atomic<u32> command, answers;
    TestHost host(plainBoard, [](HostEvent &event) {
        if (event.info.type != STREAM_ELEMENT_MD_RESULT || command == 0)
            return;
        // The exchange takes the command out, so only one event sends it, however many follow.
        EXPECT_EQ(TestHost::send(command.exchange(0)), 0);
        answers++;
    });
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    u32 channels = lentChannels();
    for (u32 stop : {u32(HOST_CMD_CAPT_STOP), u32(HOST_CMD_MD_STOP)}) {
        // Brings the camera back after the round that stopped it; in the first round it runs
        // already.
        TestHost::send(HOST_CMD_CAPT_START);
        // Set before the start, so that even the first event finds it.
        command = stop;
        u32 before = answers;
        ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
        EXPECT_TRUE(waitUntil([&] { return answers > before; }));
    }
    EXPECT_EQ(lentChannels(), channels);
}

TEST(MotionDetection, ManyThreadsStartAndStopItAndTheCamera)
{
    TestHost host(turnedBoard);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    u32 channels = lentChannels();
    using Clock = std::chrono::steady_clock;
    std::vector<std::thread> threads;
    // Threads 0 and 2 work on camera 0, threads 1 and 3 on camera 1, and thread 3 also stops and
    // starts that camera under the detection.
    for (u32 i = 0; i < 4; i++)
        threads.emplace_back([i, end = Clock::now() + std::chrono::seconds(1)] {
            while (Clock::now() < end) {
                // Not checked: it is refused while the other camera is being watched. A stop, by
                // contrast, must answer 0 even if nothing runs.
                TestHost::send(HOST_CMD_MD_START, i % 2);
                if (i == 3) {
                    EXPECT_EQ(TestHost::send(HOST_CMD_CAPT_STOP, 1), 0);
                    EXPECT_EQ(TestHost::send(HOST_CMD_CAPT_START, 1), 0);
                }
                EXPECT_EQ(TestHost::send(HOST_CMD_MD_STOP, i % 2), 0);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(lentChannels(), channels);
    // Pictures may come back a little after the last stop, so they are waited for, unlike the
    // channels.
    EXPECT_TRUE(waitUntil([] { return lentPictures() == 0; }));
    takeMotions();
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
}

TEST(MotionDetection, AStartThatFailsTakesNothingAndTheNextOneGoesOn)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    u32 channels = lentChannels();
    struct {
        const char *function;
        i32 result;
    } failures[] = {{"MTD_GetMemSize", 0}, {"MTD_Create", 0}, {"hd_videoproc_start", -1}};
    // The two MTD functions report a failure by 0, hd_videoproc_start by -1.
    for (auto [function, result] : failures) {
        board::failNext(function, result == 0 ? 1 : 2, result);
        EXPECT_EQ(TestHost::send(HOST_CMD_MD_START), -1) << function;
        EXPECT_EQ(lentChannels(), channels) << function;
    }
    ASSERT_EQ(TestHost::send(HOST_CMD_MD_START), 0);
    EXPECT_EQ(board::callCount("MTD_Create"), 2U);

    // What goes wrong with one picture is over with the next.
    board::failNext("MTD_Process", 1, 0);
    board::failNext("hd_common_mem_munmap");
    board::failNext("ISP_GetKeyParam", 2, 1);
    // Motion must still be reported and further pictures compared after the failed search,
    // unmapping and ISP query.
    TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
    awaitPictures();
}

TEST(MotionDetection, ABoardWithoutItStopsItsCameras)
{
    TestHost host(boardWithoutMotion);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_START), -1);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_SET_PARAM, 0, MD_PARAM{3}), -1);
    EXPECT_EQ(TestHost::send(HOST_CMD_MD_STOP), -1);
    // Stopping a camera must work though there is no detection to stop with it.
    EXPECT_EQ(TestHost::send(HOST_CMD_CAPT_STOP), 0);
    // Left without a value, so the empty type below must have been written by the call.
    MD_RET_PRM motion;
    EXPECT_EQ(ZorMd_drvGetMdRetPrm(&motion), 0);
    EXPECT_STREQ(motion.type, "");
}

TEST(MotionDetection, TheSensorsOwnDetectorReachesHostAndStreams)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(SensorMd_drvStart(0), 0);
    for (auto [address, value] : {std::pair{0x4396U, 0x34U}, {0x4397U, 0x12U}, {0x4387U, 1U}}) {
        SOC_SENSOR_REG reg = {0, address, value};
        ASSERT_EQ(vendor_isp_set_common(ISPT_ITEM_SENSOR_REG, &reg), 0);
    }
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_MD_RESULT);
    // The two bytes come together low one first: 0x34 from 0x4396 and 0x12 from 0x4397 make
    // 0x1234.
    EXPECT_EQ(event.as<MD_GRID>().rowMask[0], 0x1234U);

    MD_RET_PRM motion;
    SensorMd_drvSetRetType(MD_RET_K10); // its thread takes it back with the next picture
    EXPECT_TRUE(waitUntil([&] {
        EXPECT_EQ(ZorMd_drvGetMdRetPrm(&motion), 0);
        return std::string_view(motion.type).empty();
    }));
    // Camera 1 was never started here, and stopping it still answers 0.
    EXPECT_EQ(SensorMd_drvStop(1), 0);
    EXPECT_EQ(SensorMd_drvStart(2), -1);
}

TEST(MotionDetection, DebugCommandsReachTheChannel)
{
    TestHost host(plainBoard);
    ASSERT_EQ(host.start(), 0);
    struct {
        const char *text;
        i32 result;
    } cases[] = {{"INFO", 0},     {"inf", -1},     {"level 0 7", -1}, {"level 0 6", 0},
                 {"yuv 0", -1},   {"yuv 2 1", -1}, {"debug 0 1", 0},  {"ctrl 0 1", 0},
                 {"ctrl 0 1", 0}, {"ctrl 1 1", 0}};
    for (auto [text, result] : cases) {
        // The command gets a copy because it takes writable text, which a literal is not.
        std::string command = text;
        EXPECT_EQ(Md_drvProcProcess(command.data()), result) << text;
    }
    const MD_DEV_INFO &dev = Mtd_drvGetDrvCtrl()->dev[0];
    // Level 6 shows that the refused 7 changed nothing. For camera 1, ctrl answers 0, yet it stays
    // off while camera 0 is being watched.
    EXPECT_EQ(dev.alg->level, 6U);
    EXPECT_EQ(dev.debug, 1U);
    EXPECT_EQ(dev.enable, 1U);
    EXPECT_EQ(Mtd_drvGetDrvCtrl()->dev[1].enable, 0U);
}
