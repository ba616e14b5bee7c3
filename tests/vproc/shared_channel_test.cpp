// The out channel that all share who only look at a camera now and then.
#include "vproc/shared_channel.h"

#include <array>
#include <optional>
#include <set>
#include <thread>

#include "board/device/control.h"
#include "board/processing/control.h"
#include "soc/memory.h"
#include "tests/support/asked_waits.h"
#include "tests/support/shared_path.h"
#include "tests/support/test_host.h"
#include "tests/vproc/consumer.h"

namespace {

class SharedChannel : public testing::Test {
protected:
    void SetUp() override
    {
        // The host is local and gone when SetUp ends; the cameras and the channel it started go
        // on.
        TestHost host(104);
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(host.startCameras(), 0);
        // This user keeps the channel open in each test until the test makes it leave.
        ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD), 0);
    }

    /** A camera's first picture can take longer than one wait. */
    static void take(std::optional<dsp::SharedPicture> &picture, u64 since = 0)
    {
        // emplace destroys the picture already held before it asks for the next, so no try keeps
        // an older one on loan.
        EXPECT_TRUE(waitUntil([&] { return picture.emplace(0, since).isThere(); }));
    }
};

} // namespace

TEST_F(SharedChannel, GivesAllWhoWaitTheSameWholePicture)
{
    constexpr u32 users = 8; // more than the unit lends pictures
    std::array<std::optional<dsp::SharedPicture>, users> pictures;
    take(pictures[0]); // the camera runs
    // Taken after the first picture, so that picture is too old for the threads, including the one
    // that replaces it.
    const u64 now = hd_gettime_us();
    std::array<std::thread, users> threads;
    board::setSignal(0, board::Signal::Lost); // until all wait
    for (u32 i = 0; i < users; i++)
        threads[i] = std::thread([&, i] { take(pictures[i], now); });
    board::setSignal(0, board::Signal::Present);
    for (std::thread &thread : threads)
        thread.join();
    std::set<u64> taken;
    for (const auto &picture : pictures) {
        EXPECT_EQ(picture->frame().width, 1920U);
        EXPECT_EQ(picture->frame().height, 1080U);
        EXPECT_TRUE(showsItsTime(picture->frame()));
        taken.insert(picture->frame().frameCount);
    }
    // Fewer than four different pictures for eight users means that they share them and are not
    // served one by one.
    EXPECT_LT(taken.size(), users / 2);
}

TEST_F(SharedChannel, PassesOverPicturesFromBefore)
{
    std::optional<dsp::SharedPicture> picture;
    take(picture);
    // A finished picture now lies in the path from before the time taken below. Without that time
    // it could be handed out next.
    ASSERT_TRUE(waitUntil([] { return board::makePictureAhead(*sharedPath()); }));
    const u64 now = hd_gettime_us();
    take(picture, now);
    EXPECT_GE(picture->frame().pts, now);
}

TEST_F(SharedChannel, GoesBackWithTheLastUserAndPicture)
{
    std::optional<dsp::SharedPicture> picture;
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_JPEG), 0);
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_JPEG), 0); // a second start
    take(picture);
    // One leave undoes both opens, because a user counts once however often it starts.
    dsp::leaveSharedChannel(0, SYSTEM_MOD_ID_JPEG);
    EXPECT_TRUE(sharedPath());
    dsp::leaveSharedChannel(0, SYSTEM_MOD_ID_CD);
    // No user is left now, but the picture still on loan keeps the path open until it is reset.
    EXPECT_TRUE(sharedPath());
    picture.reset();
    EXPECT_FALSE(sharedPath());
    EXPECT_FALSE(dsp::SharedPicture(0).isThere());
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD), 0);
    take(picture);
}

TEST_F(SharedChannel, IsNotLostWhenTheUnitRefusesIt)
{
    dsp::leaveSharedChannel(0, SYSTEM_MOD_ID_CD);
    // One round for each out channel: if a failed open lost its channel, none would be left for
    // the open after the loop.
    for (u32 i = 0; i < DUP_MAX_CHN; i++) {
        // With the stop failing as well, the clean-up after the failed start meets an error too.
        board::failNext("hd_videoproc_start", 2);
        board::failNext("hd_videoproc_stop");
        EXPECT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD), -1);
    }
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD), 0);
    std::optional<dsp::SharedPicture> picture;
    take(picture);
}

TEST_F(SharedChannel, KeepsNobodyWaitingForADeadCamera)
{
    std::optional<dsp::SharedPicture> picture;
    take(picture);
    picture.reset();
    board::setSignal(0, board::Signal::Lost);
    // Pictures from before the loss may still come for a while, so this waits until they run out.
    EXPECT_TRUE(waitUntil([] { return !dsp::SharedPicture(0).isThere(); }));
    test::askedWaitMs = 0;
    EXPECT_FALSE(dsp::SharedPicture(0).isThere());
    // Once the camera is known to be dead, a request may ask for no more than 100 ms of waiting.
    EXPECT_LE(test::askedWaitMs, 100U);
}
