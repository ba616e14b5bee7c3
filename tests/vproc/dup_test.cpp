// Pictures of the cameras as their consumers get them.
#include <array>
#include <atomic>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/processing/control.h"
#include "dsp/capture.h"
#include "platform/heap.h"
#include "soc/processing.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/vproc/consumer.h"
#include "vproc/debug/dup_dump.h"
#include "vproc/dup_hal.h"
#include "vproc/dup_shell.h"
#include "vproc/dup_tsk.h"

namespace {

constexpr u32 plainBoard = 104;   // one object for each camera
constexpr u32 turningBoard = 108; // two: the second one gives upright pictures

// Starts the board and its cameras with a host object that ends with this function; the tests go
// on without it and reach the cameras through consumers and the static TestHost::send. The
// function returns void because ASSERT_EQ needs that. A failed assertion leaves just this
// function, and the calling test still goes on to its next line.
void startCameras(u32 boardType)
{
    TestHost host(boardType);
    ASSERT_EQ(host.start(), 0);
    // Set before the cameras start, so that their first pictures already show the still scene. The
    // tests compare the luma at fixed points with exact values.
    board::setSquareMoving(false);
    ASSERT_EQ(host.startCameras(), 0);
}

// Sends the mode as a host would and returns the result of the command. A result of 0 does not
// prove that the mode was applied: camera 77 gets 0 as well.
i32 mirror(u32 camera, u32 mode)
{
    return TestHost::send(HOST_CMD_CAPT_SET_MIRROR, camera, CAPT_MIRROR_PRM{0, mode});
}

} // namespace

TEST(Dup, ConsumersOfACameraSeeOneCaptureInTheirOwnWay)
{
    startCameras(plainBoard);
    Consumer whole(0), window(0);
    ASSERT_EQ(whole.set({.width = 640, .height = 360}), 0);
    // The middle half of the picture, turned clockwise: its left edge becomes the top.
    ASSERT_EQ(window.set({.width = 272, .height = 480, .dir = 1, .align = 4}), 0);
    // The picture is 1920 wide and has eight bars of 240 each. The window from x = 480 to 1440
    // therefore covers bars 2 to 5, and after the turn these lie from top to bottom.
    ASSERT_EQ(window.set(DUP_CMD_SET_OUTCHN_CROP, DUP_CROP_ATTR{1, 480, 270, 960, 540, 1}), 0);

    SAL_FRAME_BUF first = {}, second = {};
    ASSERT_EQ(whole.take(first), 0);
    ASSERT_EQ(window.take(second), 0);
    // Each consumer takes at its own moment, so the two may hold different captures. The one with
    // the smaller frameCount gives its picture back and takes the next, until both counts are
    // equal. The references make the new picture replace the old one in first or second, so
    // neither consumer holds more than one picture here.
    while (first.frameCount != second.frameCount) { // as face recognition pairs them
        bool isFirstOlder = first.frameCount < second.frameCount;
        Consumer &consumer = isFirstOlder ? whole : window;
        SAL_FRAME_BUF &older = isFirstOlder ? first : second;
        ASSERT_EQ(consumer.giveBack(older), 0);
        ASSERT_EQ(consumer.take(older), 0);
    }
    EXPECT_EQ(first.pts, second.pts);
    EXPECT_EQ(first.width, 640U);
    EXPECT_EQ(first.height, 360U);
    // One byte of luma for each pixel and half as much again for the chroma: 345600 bytes.
    EXPECT_EQ(first.bufLen, 640U * 360 * 3 / 2);
    EXPECT_TRUE(showsItsTime(first));
    for (u32 bar = 0; bar < 8; bar++)
        EXPECT_EQ(lumaAt(first, bar, 8), barLuma[bar]);
    EXPECT_EQ(second.width, 272U);
    EXPECT_EQ(second.height, 480U);
    EXPECT_EQ(second.stride[0], 272U);
    // The picture counts as one column with four rows, so the luma is read at x = 136 and at y =
    // 60, 180, 300 and 420. Row 0 has to show bar 2, the leftmost bar in the window.
    for (u32 bar = 0; bar < 4; bar++)
        EXPECT_EQ(lumaAt(second, 0, 1, bar, 4), barLuma[2 + bar]);
    EXPECT_EQ(whole.giveBack(first), 0);
    EXPECT_EQ(window.giveBack(second), 0);
}

TEST(Dup, TurnedCamerasGiveUprightPictures)
{
    startCameras(turningBoard);
    for (u32 camera : {0, 1}) {
        // Both consumers name the same camera, but the module id decides which of its two objects
        // serves them: face recognition gets the upright pictures of the second one, motion
        // detection the pictures of the first.
        Consumer face(camera), motion(camera, DUP_CHN_MD_PATH, DUP_OPS_FLAG_QUE, SYSTEM_MOD_ID_MD);
        ASSERT_EQ(face.set({.width = 270, .height = 480}), 0);
        ASSERT_EQ(motion.set({.width = 480, .height = 270, .format = SAL_FORMAT_GREY}), 0);
        SAL_FRAME_BUF frame = {};
        ASSERT_EQ(face.take(frame), 0);
        EXPECT_TRUE(showsItsTime(frame));
        EXPECT_EQ(face.giveBack(frame), 0);

        ASSERT_EQ(motion.take(frame), 0); // as captured: the scene lies on its side
        EXPECT_EQ(frame.dataFormat, SAL_FORMAT_GREY);
        // A grey picture has no chroma, so its length is just width times height, 129600 bytes.
        EXPECT_EQ(frame.bufLen, 480U * 270);
        // Read at x = 240, y = 219 and y = 50. The bars now run from top to bottom with the
        // brightest at the lower end, so the lower point has to be the brighter one.
        EXPECT_GT(lumaAt(frame, 0, 1, 6, 8), lumaAt(frame, 0, 1, 1, 8));
        EXPECT_EQ(motion.giveBack(frame), 0);
    }
}

TEST(Dup, LentPicturesStayUntilTheyAreGivenBack)
{
    startCameras(plainBoard);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 320, .height = 180}), 0);
    SAL_FRAME_BUF frames[6] = {};
    for (u32 i = 0; i < 5; i++) {
        ASSERT_EQ(consumer.take(frames[i]), 0);
        // The number of the slot that holds the picture. Nothing has been given back yet, so the
        // slots are used in order from 0.
        EXPECT_EQ(frames[i].frameNum, i);
        // The counts have to rise strictly, but gaps between them are allowed. The first one is
        // compared with 0, so counting may not begin there.
        EXPECT_GT(frames[i].frameCount, i > 0 ? frames[i - 1].frameCount : 0);
    }
    // Five pictures are out, and a sixth is refused instead of taking one back from the consumer.
    // The loop below checks that the five still show their own times after that.
    EXPECT_EQ(consumer.take(frames[5]), -1);
    for (u32 i = 0; i < 5; i++)
        EXPECT_TRUE(showsItsTime(frames[i])) << i;

    EXPECT_EQ(consumer.giveBack(frames[2]), 0);
    EXPECT_EQ(consumer.take(frames[5]), 0);
    // Slot 2 is the single free one, so the new picture has to land there although it is newer
    // than those in slots 3 and 4.
    EXPECT_EQ(frames[5].frameNum, 2U);
    EXPECT_TRUE(showsItsTime(frames[5]));
    // The old record of slot 2 is used up. With the new one in its place, the loop gives each of
    // the five slots back exactly once.
    frames[2] = frames[5];
    for (u32 i = 0; i < 5; i++)
        EXPECT_EQ(consumer.giveBack(frames[i]), 0);
}

// Giving back fails in each of ten rounds, yet taking must go on working. That is possible only if
// a refused picture does not occupy its slot for good.
TEST(Dup, APictureThatTheUnitRefusesIsGivenBackLater)
{
    startCameras(plainBoard);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 320, .height = 180}), 0);
    SAL_FRAME_BUF frame = {};
    for (u32 i = 0; i < 10; i++) { // more than the unit lends
        ASSERT_EQ(consumer.take(frame), 0);
        board::failNext("hd_videoproc_release_out_buf", 1 + i % 3);
        EXPECT_EQ(consumer.giveBack(frame), -1);
    }
    // The picture of the last round was refused too. A second attempt with the same record has to
    // be accepted.
    EXPECT_EQ(consumer.giveBack(frame), 0) << "by a consumer that tries again itself";
    // The taken records are dropped with the temporary array, since the slot numbers are enough to
    // give the pictures back.
    for (SAL_FRAME_BUF &next : std::array<SAL_FRAME_BUF, DUP_FRAME_SLOTS>())
        EXPECT_EQ(consumer.take(next), 0) << "all are free again";
    // Changes just frameNum in the record of an earlier picture. The slot number decides which
    // picture goes back, and the other fields may be out of date.
    for (frame.frameNum = 0; frame.frameNum < DUP_FRAME_SLOTS; frame.frameNum++)
        EXPECT_EQ(consumer.giveBack(frame), 0);
}

TEST(Dup, NoPictureOfTheOldSizeComesAfterAChange)
{
    startCameras(plainBoard);
    Consumer consumer(0);
    u32 path = 0;
    ASSERT_EQ(Dup_drvGetVprocPath(consumer.handle, &path), 0);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    // Measured once the size is set and before a picture is made ahead, as the base for the limit
    // at the end of the test.
    u32 blocks = board::memoryUse().unitBlocks;
    // Makes sure that a picture of 640 by 360 is already waiting when the size changes. Without
    // this wait the test could pass with no old picture there to be thrown away.
    ASSERT_TRUE(waitUntil([&] { return board::makePictureAhead(path); }));
    ASSERT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_RES, DUP_OUT_RES{320, 180}), 0);
    SAL_FRAME_BUF frame = {};
    ASSERT_EQ(consumer.take(frame), 0);
    EXPECT_EQ(frame.width, 320U);
    EXPECT_EQ(frame.bufLen, 320U * 180 * 3 / 2);
    EXPECT_EQ(consumer.giveBack(frame), 0);
    // The camera's newest picture and the channel's next one.
    EXPECT_TRUE(waitUntil([&] { return board::memoryUse().unitBlocks <= blocks + 2; }));
}

TEST(Dup, NoPictureComesFromBeforeAPause)
{
    startCameras(plainBoard);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    u32 path = 0;
    ASSERT_EQ(Dup_drvGetVprocPath(consumer.handle, &path), 0);
    for (u32 framesPerSecond : {25, 2}) {
        board::setFrameRate(0, framesPerSecond);
        // The picture is made ahead first and the clock moved afterwards, so a picture from before
        // the pause is certainly waiting when the consumer asks.
        ASSERT_TRUE(waitUntil([&] { return board::makePictureAhead(path); }));
        board::advanceClock(1000);
        const u64 asked = hd_gettime_us();
        SAL_FRAME_BUF frame = {};
        ASSERT_EQ(dsp::askForOne(DUP_askChanGetFrame, consumer.handle, &frame), 0);
        // The pts and the asking time are in microseconds, so the picture may be at most 300 ms
        // older than the request. Pictures come 40 ms apart at 25 a second but 500 ms apart at 2 a
        // second, where the newest one can already be too old.
        EXPECT_GE(frame.pts + 300'000, asked) << framesPerSecond;
        EXPECT_EQ(consumer.giveBack(frame), 0);
    }
}

// One request for a channel and the answer expected for it. The object is compared only when a
// channel is granted, so its value means nothing in a refused row.
struct Ask {
    u32 camera;
    u32 modId;
    u32 pathType;
    u32 object;
    i32 channel; // -1: refused
};

// Makes the requests in the order of the rows and keeps each granted consumer until the end. A row
// therefore depends on the channels taken by those before it, and moving one changes the answers
// expected further down. On return the consumers are destroyed and their channels deleted.
static void checkAsks(std::span<const Ask> asks)
{
    std::vector<std::unique_ptr<Consumer>> consumers;
    for (const Ask &ask : asks) {
        // Adds the index of the row to the message of a failure inside this round.
        SCOPED_TRACE(&ask - asks.data());
        auto consumer =
            std::make_unique<Consumer>(ask.camera, ask.pathType, DUP_OPS_FLAG_QUE, ask.modId);
        // Has to be an assertion that leaves the function, because the lines below read through
        // the handle.
        ASSERT_EQ(consumer->result, ask.channel < 0 ? -1 : 0);
        if (ask.channel < 0)
            continue;
        EXPECT_EQ(consumer->handle->outChn, u32(ask.channel));
        EXPECT_EQ(consumer->handle->pstModPrm->uiObjIdx, ask.object);
        EXPECT_EQ(consumer->handle->pstModPrm->outChn[ask.channel].NextModId, ask.modId);
        consumers.push_back(std::move(consumer));
    }
}

constexpr u32 face = SYSTEM_MOD_ID_DFR;
constexpr u32 motion = SYSTEM_MOD_ID_MD;

TEST(Dup, ChannelsAreFoundByPathType)
{
    ASSERT_EQ(TestHost(plainBoard).start(), 0);
    const DUP_MOD_PRM &object = *dsp::dupObject(0).pstModPrm;
    Consumer motionDetection(0, DUP_CHN_MD_PATH, DUP_OPS_FLAG_QUE, motion);
    // Path type 1 gets channels 1 and 2 and then goes on at 5, while type 2 begins at 5 and finds
    // 6 here because 5 is taken. Type 3 gets channel 0 first and 8 the next time. Once 9 is gone
    // as well, the next request of type 1 is refused. The later rows show that camera 1 counts its
    // channels separately, and that unknown cameras and module 0 get nothing.
    constexpr Ask asks[] = {
        {0, face, 1, 0, 1},  {0, face, 1, 0, 2},   {0, face, 1, 0, 5}, {0, face, 2, 0, 6},
        {0, face, 9, 0, 7},  {0, face, 3, 0, 0},   {0, face, 3, 0, 8}, {0, face, 1, 0, 9},
        {0, face, 1, 0, -1}, {0, motion, 4, 0, 3}, {1, face, 2, 1, 5}, {2, face, 1, 0, -1},
        {3, face, 1, 0, -1}, {5, face, 1, 0, -1},  {0, 0, 1, 0, -1},
    };
    checkAsks(asks);
    // The consumers of the table are gone by now, so the one channel still counted is that of
    // motionDetection, which must also go on taking settings.
    EXPECT_EQ(object.ChanBeUsedNum, 1U) << "the shared channel has an owner left";
    EXPECT_EQ(motionDetection.set({.width = 352, .height = 288}), 0);
}

TEST(Dup, ConsumersOfTurnedCamerasGetTheObjectBehind)
{
    ASSERT_EQ(TestHost(turningBoard).start(), 0);
    // Each camera has two objects in a row: 0 and 1 for camera 0, 2 and 3 for camera 1. The even
    // ones are in front. Before any consumer comes, their channel 5 already belongs to the module
    // itself and feeds the object behind.
    for (u32 front : {0, 2}) {
        const DUP_MOD_PRM &object = *dsp::dupObject(front).pstModPrm;
        EXPECT_EQ(object.ChanBeUsedNum, 1U);
        EXPECT_EQ(object.outChn[5].NextModId, SYSTEM_MOD_ID_DUP);
    }
    // Face recognition gets the odd objects and motion detection the even ones. In a front object,
    // path type 2 starts at channel 6 because the link to the object behind holds channel 5; in
    // object 3 the same type gets 5.
    constexpr Ask asks[] = {
        {0, face, 1, 1, 0},   {0, face, 1, 1, 1},   {0, face, 3, 1, 2},   {1, face, 2, 3, 5},
        {0, motion, 2, 0, 6}, {1, motion, 1, 2, 1}, {0, motion, 3, 0, 0}, {0, motion, 3, 0, -1},
        {2, face, 1, 0, -1},  {0, motion, 4, 0, 3},
    };
    checkAsks(asks);
}

TEST(Dup, ObjectsGoWhenNobodyHasAChannel)
{
    ASSERT_EQ(TestHost(turningBoard).start(), 0);
    const DSP_TSK_ID front = DUP_moduleGetHandle(0), rear = DUP_moduleGetHandle(1);
    EXPECT_EQ(rear, 0xAB080100);
    // Two cameras with two objects each give the indices 0 to 3, so 4 is the first one without a
    // handle.
    EXPECT_EQ(DUP_moduleGetHandle(4), 0U);
    {
        // This consumer gets its channel from the rear object, which cannot be deleted while the
        // channel is held. The block ends the consumer before the next attempts.
        Consumer consumer(0);
        EXPECT_EQ(DUP_moduleDelete(rear), -1);
    }
    EXPECT_EQ(DUP_moduleDelete(front), -1) << "it feeds the one behind";
    // The order matters: the rear object has to go before the front one that feeds it. A second
    // deletion of the same object is refused.
    EXPECT_EQ(DUP_moduleDelete(rear), 0);
    EXPECT_EQ(DUP_moduleDelete(rear), -1);
    EXPECT_EQ(DUP_moduleDelete(front), 0);
    // Camera 0 has lost both objects and can give no channel, while camera 1 is untouched.
    EXPECT_EQ(Consumer(0).result, -1);
    EXPECT_EQ(Consumer(1).result, 0);
    EXPECT_EQ(DUP_moduleDelete(System_commonMakeTskID(SYSTEM_MOD_ID_CAPT, 2)), -1);
}

// Works on the table of handles alone, without a board. A row takes ten handles, each found again
// by its row and key.
TEST(Dup, ModulesLeaveChannelsForOneAnother)
{
    DUP_CHAN_HANDLE channels[10] = {}, *found = nullptr;
    for (u32 i = 0; i < 10; i++)
        EXPECT_EQ(DUP_tskSetDupHandle(1, 100 + i, &channels[i]), 0);
    EXPECT_EQ(DUP_tskSetDupHandle(1, 110, channels), -1) << "the row is full";
    EXPECT_EQ(DUP_tskGetDupHandle(1, 109, &found), 0);
    EXPECT_EQ(found, &channels[9]);
    // None of these may be found: a key that is stored in another row, the key that the full row
    // refused, and key 0, which cannot be stored either.
    for (auto [row, key] : {std::array{0U, 109U}, {1, 110}, {2, 109}, {0, 0}})
        EXPECT_EQ(DUP_tskGetDupHandle(row, key, &found), -1) << row << ' ' << key;
    EXPECT_EQ(DUP_tskSetDupHandle(0, 0, channels), -1);
    EXPECT_EQ(DUP_tskSetDupHandle(0, 1, nullptr), -1);
}

TEST(Dup, PicturesCanBeSaved)
{
    startCameras(turningBoard);
    std::filesystem::create_directories(board::machinePath("/mnt/sd"));
    for (u32 i = 0; i < 2; i++) // the second call begins a new file
        ASSERT_EQ(DUP_drvGetYUVfromDup(1), 0);
    // Ten pictures of 3110400 bytes each. If the second call had added to the file, it would be
    // twice as long.
    EXPECT_EQ(std::filesystem::file_size(board::machinePath("/mnt/sd/dumpFromDup_chan_1.yuv")),
              10U * 1920 * 1080 * 3 / 2);
    EXPECT_EQ(DUP_drvGetYUVfromDup(3), -1);
}

TEST(Dup, StatusShowsWhoHasWhichChannel)
{
    ASSERT_EQ(TestHost(plainBoard).start(), 0);
    Consumer consumer(1, DUP_CHN_EXTENDED_PATH, DUP_OPS_FLAG_QUE, face);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    char command[] = "INFO";
    // The table is printed to the standard output, so it is caught from here until
    // GetCapturedStdout ends the capture.
    testing::internal::CaptureStdout();
    EXPECT_EQ(Dup_drvProcProcess(command), 0);
    std::string table = testing::internal::GetCapturedStdout();
    for (const char *line :
         {"|         10|              1|\n", "|        1|    6|    640|     360|    1\n",
          "|     6|    12|SYSTEM_MOD_ID_DFR|\n", "|    10|     0|unknow modId|\n"})
        EXPECT_NE(table.find(line), std::string::npos) << line << table;
}

TEST(Dup, CommandsSetTheUnit)
{
    startCameras(plainBoard);
    u32 path = 0;
    SOC_PROCESSING_OUTPUT output;
    SOC_PROCESSING_CROP crop;
    // Reads the settings back from the unit itself. The lambda holds path by reference, so it may
    // be called only after path has been filled.
    auto read = [&] {
        EXPECT_EQ(hd_videoproc_get(path, SOC_PROCESSING_EXTENDED_PARAM, &output), 0);
        EXPECT_EQ(hd_videoproc_get(path, SOC_PROCESSING_EXTENDED_CROP_PARAM, &crop), 0);
    };
    {
        Consumer consumer(0);
        ASSERT_EQ(Dup_drvGetVprocPath(consumer.handle, &path), 0);
        EXPECT_EQ(consumer.set({.width = 640, .height = 480, .fpsDst = 1, .fpsSrc = 10}), 0);
        EXPECT_EQ(consumer.set({.width = 640, .height = 480}), 0);
        read();
        // One picture of ten: the 1 stands in the upper 16 bits and the 10 in the lower ones. The
        // second call named no rate and must leave this one in place.
        EXPECT_EQ(output.ratio, 0x1000AU) << "stays without another one";
        u32 writes = board::callCount("hd_videoproc_set");
        EXPECT_EQ(consumer.set({.width = 640, .height = 480, .align = 16}), 0);
        // Setting the same size again, with just another alignment, must not reach the unit.
        EXPECT_EQ(board::callCount("hd_videoproc_set"), writes);

        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_ROTATE, 3U), 0);
        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_DEPTH, 2U), 0);
        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTEXCHN_CROP, DUP_CROP_ATTR{1, 13, 7, 960, 540, 1}), 0);
        read();
        EXPECT_EQ(output.direction, u32(SOC_TURN_270));
        EXPECT_EQ(output.depth, 2U);
        // Setting this window has replaced the size of 640 by 480 from above.
        EXPECT_EQ(output.width, 1920U);
        EXPECT_EQ(output.height, 1080U);
        // The corner of the window is rounded down to multiples of 4: 13 becomes 12 and 7 becomes
        // 4.
        EXPECT_EQ(crop.x, 12U);
        EXPECT_EQ(crop.y, 4U);

        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_CROP, DUP_CROP_ATTR{1, 5, 5, 96, 54, 0}), 0);
        // Asks the unit directly whether the path runs: stopping gives this error when it does not
        // and 0 when it does. The stop command of the module succeeds even so, and after the start
        // command the unit has something to stop.
        EXPECT_EQ(hd_videoproc_stop(path), SOC_PROCESSING_NOT_STARTED);
        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_STOP, 0U), 0);
        EXPECT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_START, 0U), 0);
        EXPECT_EQ(hd_videoproc_stop(path), 0);
        EXPECT_EQ(consumer.set(DUP_CMD(0x700555), 0U), 0);
        EXPECT_EQ(DUP_askChanSetParam(consumer.handle, nullptr), -1);
        DUP_CMD_PRM noData = {DUP_CMD_SET_OUTCHN};
        EXPECT_EQ(DUP_askChanSetParam(consumer.handle, &noData), -1);
    }
    Consumer next(0);
    read();
    // The path is still that of the consumer that has just gone. Its size has to be cleared
    // together with its window, or the next owner would begin with settings it never made.
    EXPECT_EQ(output.width, 0U);
    EXPECT_EQ(crop.mode, 0U) << "the last owner's window has gone with it";

    Consumer reference(0, DUP_CHN_3DNR_PATH);
    ASSERT_EQ(reference.handle->outChn, 0U);
    ASSERT_EQ(next.set({.width = 320, .height = 180}), 0);
    SAL_FRAME_BUF frame = {};
    // The exchange empties the handle, so that the destructor does not delete the channel a second
    // time.
    EXPECT_EQ(DUP_askDeleteChan(std::exchange(reference.handle, nullptr)), 0);
    EXPECT_EQ(next.take(frame), 0) << "channel 0 runs on for the others";
    EXPECT_EQ(next.giveBack(frame), 0);
}

TEST(Dup, AHostsWindowAndMirrorHoldForAllChannels)
{
    startCameras(plainBoard);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 320, .height = 180}), 0);
    // Takes a picture, reads one column of it and gives it back before returning, so that repeated
    // calls do not use up the slots.
    auto bar = [&](u32 column, u32 columns) {
        SAL_FRAME_BUF frame = {};
        EXPECT_EQ(consumer.take(frame), 0);
        u32 luma = lumaAt(frame, column, columns);
        EXPECT_EQ(consumer.giveBack(frame), 0);
        return luma;
    };
    EXPECT_EQ(mirror(0, 1), 0);
    EXPECT_EQ(bar(0, 8), barLuma[7]);
    EXPECT_EQ(mirror(0, 0), 0);
    EXPECT_EQ(bar(0, 8), barLuma[0]);
    EXPECT_EQ(mirror(77, 1), 0); // logged

    EXPECT_EQ(consumer.set(DUP_CMD_SET_PHYINCHN_CROP, DUP_CROP_ATTR{1, 962, 0, 960, 540, 1}), 0);
    // The window begins just right of the middle and holds bars 4 to 7, so the first of four
    // columns shows bar 4. Its right edge, 962 + 960 = 1922, lies beyond a width of 1920, and the
    // command is still accepted.
    EXPECT_EQ(bar(0, 4), barLuma[4]);
}

TEST(Dup, PicturesAreCopiedIntoAFrameOfTheConsumer)
{
    startCameras(plainBoard);
    TestFrame own(640, 360, {1, 2, 3});
    for (u32 flags : {DUP_OPS_FLAG_COPY, DUP_OPS_FLAG_BYPASS}) {
        Consumer consumer(0, DUP_CHN_EXTENDED_PATH, flags);
        ASSERT_EQ(consumer.set({.width = 1280, .height = 720}), 0);
        // Wipes out the bars of the round before, which would otherwise pass for a successful
        // copy. The channel gives 1280 by 720, so the copy also has to shrink the picture to half
        // its width and height.
        own.paint(0, 0, 640, 360, {1, 2, 3});
        auto copy = flags == DUP_OPS_FLAG_COPY ? DUP_askChanCopyFrame : consumer.handle->BypassBlit;
        ASSERT_EQ(copy(consumer.handle, &own.buf), 0);
        for (u32 bar = 0; bar < 8; bar++)
            EXPECT_EQ(own.at(bar * 80 + 40, 180).y, barLuma[bar]);
        EXPECT_EQ(consumer.take(own.buf), -1) << "only a queue lends pictures";
    }
    u32 blocks = board::memoryUse().unitBlocks;
    Consumer consumer(0, DUP_CHN_EXTENDED_PATH, DUP_OPS_FLAG_COPY);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    // Both copying functions are made to fail. The picture meant for the copy must still be
    // released, which the count of blocks shows once the channel is gone.
    board::failNext("hd_gfx_copy");
    board::failNext("vendor_gfx_copy_no_flush");
    EXPECT_EQ(DUP_askChanCopyFrame(consumer.handle, &own.buf), -1);
    EXPECT_EQ(DUP_askDeleteChan(std::exchange(consumer.handle, nullptr)), 0); // with its next one
    EXPECT_EQ(board::memoryUse().unitBlocks, blocks);
}

TEST(Dup, UsbCamerasComeThroughTheDecoder)
{
    TestHost host(40);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_USB_CAPT_START), 0);
    Consumer consumer(2);
    ASSERT_EQ(consumer.set({.width = 800, .height = 600}), 0);
    SAL_FRAME_BUF frame = {};
    // The pictures pass through a decoder, so the first attempts may find none yet.
    EXPECT_TRUE(waitUntil([&] { return consumer.take(frame) == 0; }));
    u32 leftBar = lumaAt(frame, 0, 8);
    EXPECT_NEAR(leftBar, barLuma[0], 3); // through a JPEG
    EXPECT_EQ(consumer.giveBack(frame), 0);
    EXPECT_EQ(host.send(HOST_CMD_USB_CAPT_STOP), 0);
}

TEST(Dup, FailuresOfTheUnitReachTheCaller)
{
    board::failNext("hd_videoproc_open");
    EXPECT_EQ(TestHost(plainBoard).start(), -1);
}

TEST(Dup, ACameraStartsWithoutTheDefaultsOfItsDevice)
{
    board::failNext("hd_videoproc_get"); // the first one reads the mirror
    startCameras(plainBoard);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    SAL_FRAME_BUF frame = {};
    ASSERT_EQ(consumer.take(frame), 0);
    EXPECT_TRUE(showsItsTime(frame));
    EXPECT_EQ(consumer.giveBack(frame), 0);
}

TEST(Dup, AChannelThatDoesNotStopStays)
{
    ASSERT_EQ(TestHost(plainBoard).start(), 0);
    Consumer consumer(0);
    ASSERT_EQ(consumer.set({.width = 640, .height = 360}), 0);
    board::failNext("hd_videoproc_stop");
    // The handle stays in the consumer on purpose: the channel has to remain usable after the
    // failed stop. The destructor then deletes it, with the unit no longer failing.
    EXPECT_EQ(DUP_askDeleteChan(consumer.handle), -1);
    EXPECT_EQ(consumer.set({.width = 320, .height = 180}), 0);
}

TEST(Dup, WdrSwitchesTheDeviceOfItsCamera)
{
    startCameras(turningBoard);
    ASSERT_EQ(TestHost::send(HOST_CMD_CAPT_SET_WDR, 0, 1U), 0);
    // Neither 0 nor 1, so a call that writes nothing would be noticed.
    u32 isOn = 7;
    EXPECT_EQ(Dup_halGetWdrStatus(0, &isOn), 0);
    EXPECT_EQ(isOn, 1U);
    SOC_PROCESSING_CTRL ctrl = {};
    EXPECT_EQ(hd_videoproc_get(0x2400FFFF, HD_VIDEOPROC_PARAM_CTRL, &ctrl), 0);
    EXPECT_EQ(ctrl.function, 0x830000U | SOC_PROCESSING_SHDR);
    EXPECT_EQ(Dup_halGetWdrStatus(1, &isOn), 0);
    EXPECT_EQ(isOn, 0U);
    EXPECT_EQ(Dup_halSetWdrMode(1, 1), 0);
    EXPECT_EQ(Dup_halGetWdrStatus(1, &isOn), -1);
    EXPECT_EQ(Dup_halSetWdrMode(3, 0), -1);
}

TEST(Dup, ConsumersComeAndGoWhileOthersWatch)
{
    startCameras(plainBoard);
    Consumer watcher(0);
    ASSERT_EQ(watcher.set({.width = 160, .height = 90}), 0);
    SAL_FRAME_BUF frame = {};
    ASSERT_EQ(watcher.take(frame), 0);
    EXPECT_EQ(watcher.giveBack(frame), 0);
    u32 path = 0;
    ASSERT_EQ(Dup_drvGetVprocPath(watcher.handle, &path), 0);
    const auto hasNextPicture = [path] { return board::makePictureAhead(path); };
    // Brings the watcher to a steady state, with nothing lent and the next picture ready, before
    // the memory is measured. The same state is awaited again before the comparison at the end.
    ASSERT_TRUE(waitUntil(hasNextPicture)); // it counts below
    u32 heap = SAL_memTotalLen();
    board::MemoryUse memory = board::memoryUse();

    // Each thread creates and deletes its own consumer six times and changes the size three times
    // in each round. The turn goes through 0 to 3, and the width of the result has to be the one
    // asked for even when the picture lies on its side.
    auto comeAndGo = [](u32 camera, u32 pathType) {
        for (u32 round = 0; round < 6; round++) {
            Consumer consumer(camera, pathType);
            ASSERT_EQ(consumer.result, 0);
            for (u32 size : {160, 320, 240}) {
                ASSERT_EQ(consumer.set({.width = size, .height = 90, .dir = round % 4}), 0);
                SAL_FRAME_BUF taken = {};
                ASSERT_EQ(consumer.take(taken), 0);
                EXPECT_EQ(taken.width, size);
                EXPECT_EQ(consumer.giveBack(taken), 0);
                ASSERT_EQ(consumer.set(DUP_CMD_SET_OUTCHN_DEPTH, 2U), 0);
            }
        }
    };
    std::vector<std::thread> threads;
    for (u32 camera : {0, 1})
        for (u32 pathType : {DUP_CHN_PHYSICAL_PATH, DUP_CHN_EXTENDED_PATH})
            threads.emplace_back(comeAndGo, camera, pathType);
    std::atomic<bool> isOver = false;
    std::thread host([&] {
        // The camera is the lowest bit of the mode, so camera 0 gets modes 0 and 2 and camera 1
        // gets 1 and 3. Camera 0 is set back at the end, because the watcher's last picture has to
        // be upright for its time to be read.
        for (u32 mode = 0; !isOver; mode++)
            EXPECT_EQ(mirror(mode & 1, mode & 3), 0);
        EXPECT_EQ(mirror(0, 0), 0);
    });
    for (std::thread &thread : threads)
        thread.join();
    // Must come before the join, since the host's loop ends only when it sees this flag.
    isOver = true;
    host.join();

    ASSERT_EQ(watcher.take(frame), 0);
    EXPECT_TRUE(showsItsTime(frame));
    EXPECT_EQ(watcher.giveBack(frame), 0);
    EXPECT_TRUE(waitUntil(hasNextPicture));
    memory.unitBlocks++; // the other camera's newest picture
    EXPECT_EQ(board::memoryUse(), memory);
    EXPECT_EQ(SAL_memTotalLen(), heap);
    EXPECT_EQ(dsp::dupObject(0).pstModPrm->ChanBeUsedNum, 1U);
    EXPECT_EQ(dsp::dupObject(1).pstModPrm->ChanBeUsedNum, 0U);
}
