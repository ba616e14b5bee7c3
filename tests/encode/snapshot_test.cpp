// JPEGs of the cameras for the host, and of pictures that other modules bring.
#include <dlfcn.h>

#include <atomic>
#include <filesystem>
#include <ostream>
#include <random>
#include <string>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/processing/control.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "encode/jpeg_drv.h"
#include "encode/jpeg_tsk.h"
#include "encode/snapshot/jpeg_devices.h"
#include "soc/graphics.h"
#include "soc/memory.h"
#include "soc/video_encoder.h"
#include "system/shared_ring.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/shared_path.h"
#include "tests/support/test_frame.h"
#include "tests/support/wait.h"
#include "vproc/frameout_drv.h"
#include "vproc/shared_channel.h"

namespace {

// Asks for JPEGs by host commands and judges what the events bring: the size, the brightness at
// known places and the time that the picture itself shows. Most tests let keepPicture store the
// events and fetch them with nextSnapshot(); others send commands from within the event. Timing is
// forced by a replaced hd_gfx_scale(), by locks and by calls that are made to fail. The last test
// goes round the host and gives its own pictures to Jpeg_drvEncDev().
struct Snapshot {
    u32 dev;
    std::string info; // the host's own bytes
    test::DecodedPicture picture;
    u32 time; // that the picture shows
};

// An event carries the host's bytes directly before the JPEG, and the marker FF D8 separates them:
// with "front door", the first 10 bytes become info. Without a marker everything is info and there
// is no picture. The time stays 0 if decoding gives nothing.
Snapshot nextSnapshot()
{
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_JPEG_PIC);
    constexpr u8 startOfJpeg[] = {0xFF, 0xD8};
    auto jpeg = std::ranges::search(event.payload, startOfJpeg).begin();
    Snapshot result = {event.info.channel, {event.payload.begin(), jpeg}, {}, 0};
    result.picture = decodeJpeg({jpeg, event.payload.end()});
    if (!result.picture.luma.empty())
        result.time = timesIn({result.picture})[0];
    return result;
}

JPEG_SNAP_PARAM ofSize(u32 width, u32 height, const std::string &info = "")
{
    JPEG_SNAP_PARAM param = {};
    param.width = width;
    param.height = height;
    param.quality = 90;
    // The length is given in full even where the copy below is cut, so a test can announce more
    // than the field holds.
    param.infoLength = info.size();
    std::copy_n(info.begin(), std::min(info.size(), size_t(JPEG_INFO_MAX)), param.info);
    return param;
}

struct SnapshotBoard {
    u32 type;
    u32 cameraRate;
};

// GoogleTest finds this by its name and the argument's namespace, and uses it to show the
// parameter in its messages.
void PrintTo(const SnapshotBoard &board, std::ostream *out)
{
    *out << "board " << board.type << " with " << board.cameraRate << " frames a second";
}

class Snapshots : public testing::TestWithParam<SnapshotBoard> {};

// How many of the next copies shall be late. A test sets it, and each late copy takes one off.
std::atomic<u32> lateCopies;

} // namespace

/**
 * In place of the board's, as on a device. A late copy comes when the picture's place in the ring
 * has another one, and reads nothing of the picture.
 */
i32 hd_gfx_scale(const SOC_GFX_SCALE *scale)
{
    // RTLD_NEXT skips this definition and finds the board's own behind it; the lookup is made
    // once.
    static const auto board =
        reinterpret_cast<decltype(&hd_gfx_scale)>(dlsym(RTLD_NEXT, "hd_gfx_scale"));
    if (lateCopies == 0)
        return board(scale);
    lateCopies--;
    const FRAME_OUT_CHAN_INFO &ring = gstFrameOutDrvInfo.stDrvChanInfo[0];
    // The slot written last is the one before the write index. Adding FRAME_OUT_SLOTS first keeps
    // an index of 0 from going below zero: it leads to the last slot.
    const auto &[info, frame] = ring.slots[(ring.uiWIdx + FRAME_OUT_SLOTS - 1) % FRAME_OUT_SLOTS];
    // The time is kept by value when the wait begins, while the slot is read anew each time, so
    // the wait ends once another picture has taken the place.
    EXPECT_TRUE(waitUntil([&, last = frame.pts] { return info.valid && frame.pts != last; }));
    // It reports success though nothing was copied, so the caller has to notice by itself that the
    // picture is gone.
    return 0;
}

TEST_P(Snapshots, ComeFromBothCamerasAtOnce)
{
    // The infrared camera sees the first bar much wider.
    board::setInfraredShift(400);
    // At column 200 the first camera shows the second bar, but the infrared one, with its wider
    // first bar, still shows the first. The brightness thus tells whose picture has come.
    constexpr u32 inSecondBar = 200, firstBar = 180, secondBar = 162;
    struct Burst {
        u32 width;
        u32 height;
        u32 count;
        std::string info;
    };
    const Burst bursts[] = {{640, 480, 6, "front door"},
                            {720, 960, 4, std::string(JPEG_INFO_MAX + 44, 'x')}};

    auto [board, cameraRate] = GetParam();
    EncoderHost host(board, cameraRate, keepPicture);
    for (u32 dev : {0, 1}) {
        JPEG_SNAP_PARAM param = ofSize(bursts[dev].width, bursts[dev].height, bursts[dev].info);
        param.mode = JPEG_MODE_BURST;
        param.burstCount = bursts[dev].count;
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START, dev, param), 0);
    }
    std::vector<u32> times[2];
    // The cameras' events come in any order, so each is sorted by its device. A failed ASSERT ends
    // only the lambda, which is why the loop asks for fatal failures.
    auto takeOne = [&] {
        auto [dev, info, picture, time] = nextSnapshot();
        ASSERT_LT(dev, 2U);
        // The second camera's text is 44 bytes too long and must come back cut to JPEG_INFO_MAX.
        EXPECT_EQ(info, bursts[dev].info.substr(0, JPEG_INFO_MAX));
        ASSERT_EQ(picture.width, bursts[dev].width);
        ASSERT_EQ(picture.height, bursts[dev].height);
        EXPECT_NEAR(lumaAt(picture, inSecondBar), dev == 0 ? secondBar : firstBar, 4);
        times[dev].push_back(time);
    };
    for (u32 i = 0; i < bursts[0].count + bursts[1].count; i++)
        ASSERT_NO_FATAL_FAILURE(takeOne());
    for (u32 dev : {0, 1}) {
        EXPECT_EQ(times[dev].size(), bursts[dev].count);
        // With less_equal, equal neighbours count as unsorted, so the times must really grow.
        EXPECT_TRUE(std::ranges::is_sorted(times[dev], std::ranges::less_equal())); // none twice
        // They are taken 100 ms apart; the last one may have waited for so long.
        constexpr u32 longestWait = 250;
        // The wait is added on the left, as subtracting it could take unsigned numbers below zero.
        // Six pictures must span at least 5 x 100 - 250 = 250 ms, four at least 50.
        EXPECT_GE(times[dev].back() - times[dev].front() + longestWait,
                  (bursts[dev].count - 1) * 100);
    }

    // A burst is over until new parameters come.
    for (u32 dev : {0, 1}) {
        // Started without parameters, each camera gives a single picture, not another burst, and
        // the host's bytes are gone too.
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START, dev), 0);
        EXPECT_EQ(nextSnapshot().info, "");
        ASSERT_EQ(host.send(HOST_CMD_JPEG_STOP, dev), 0);
    }
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_JPEG_PIC).empty());
}

// One that lends each picture once, one that shows its newest again and again.
INSTANTIATE_TEST_SUITE_P(Boards, Snapshots,
                         testing::Values(SnapshotBoard{108, 25}, SnapshotBoard{131, 5}));

// --- The camera's pictures ----------------------------------------------------------------------

class SnapshotStart : public testing::TestWithParam<u32> {};
// Its unit makes a picture ahead; the other one keeps the newest.
INSTANTIATE_TEST_SUITE_P(Boards, SnapshotStart, testing::Values(104, 131));

TEST_P(SnapshotStart, ShowsNothingFromBefore)
{
    // At two frames a second an old picture would be up to half a second old, enough to be told
    // from a new one.
    EncoderHost host(GetParam(), 2, keepPicture);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, ofSize(640, 480)), 0);
    nextSnapshot();
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_CD), 0); // it stays open meanwhile
    // Only when a picture already lies ready does the command have an old one that it could
    // wrongly show.
    ASSERT_TRUE(waitUntil([] { return board::makePictureAhead(*sharedPath()); }));
    for (u32 i = 0; i < 2; i++) {
        u32 start = hd_gettime_ms();
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START), 0);
        // The picture must have been taken after the command, so the one that lay ready may not be
        // sent.
        EXPECT_GE(nextSnapshot().time, start);
    }
}

TEST(SnapshotOfABusyDevice, IsOfOnePiece)
{
    EncoderHost host(131, 25, keepPicture);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, ofSize(640, 480)), 0);
    nextSnapshot();
    for (u32 i = 0; i < 3; i++) {
        // Two copies in a row come too late; the snapshot must still arrive, with a picture from
        // after the command.
        lateCopies = 2;
        u32 start = hd_gettime_ms();
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START), 0);
        EXPECT_GE(nextSnapshot().time, start);
    }
}

TEST(SnapshotChannel, IsTakenUntilTheLastPicture)
{
    EncoderHost host(104, 25, keepPicture);
    JPEG_SNAP_PARAM one = ofSize(320, 240), endless = one;
    endless.mode = JPEG_MODE_BURST;
    endless.burstCount = 1000;
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, one), 0);
    nextSnapshot();
    // A single snapshot gives its channel back, while the burst below keeps it between its
    // pictures.
    EXPECT_FALSE(sharedPath());
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, endless), 0);
    nextSnapshot();
    // A second picture shows that the burst is still running when the channel is looked at.
    nextSnapshot();
    EXPECT_TRUE(sharedPath());
    ASSERT_EQ(host.send(HOST_CMD_JPEG_STOP), 0);
    EXPECT_FALSE(sharedPath());

    // With no channel left the start must fail; one given back is enough for the next attempt.
    auto taken = takeChannels(0);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_START, 0, one), -1);
    ASSERT_EQ(DUP_askDeleteChan(taken[0]), 0);
    // Pictures of the stopped burst may still be stored here and would be taken for the new one.
    host.takeEvents(STREAM_ELEMENT_JPEG_PIC);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, one), 0);
    EXPECT_EQ(nextSnapshot().picture.width, 320U);
}

// --- Turned sensors ----------------------------------------------------------------------------

class TurnedSnapshot : public testing::TestWithParam<u32> {};

TEST_P(TurnedSnapshot, IsUprightAndHasTheSizeThatTheHostWants)
{
    board::chooseBoard(125);
    // The rotation has to be set before the host starts, which then sets up the cameras with it.
    for (CPLD_HW_INFO::Sensor &sensor : board::hardware().sensors)
        sensor.rotation = GetParam();
    TestHost host(keepPicture);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    u32 start = hd_gettime_ms();
    JPEG_SNAP_PARAM param = ofSize(480, 640);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, param), 0);
    Snapshot shown = nextSnapshot();
    EXPECT_EQ(shown.picture.width, 480U);
    EXPECT_EQ(shown.picture.height, 640U);
    // The picture may be up to 200 ms older than the command, but not from the future.
    EXPECT_GE(shown.time + 200, start);
    EXPECT_LE(shown.time, hd_gettime_ms());
    JPEG_SIZE size = {};
    EXPECT_EQ(Jpeg_drvGetPrm(0, &size), 0);
    EXPECT_EQ(size.width, 480U);
    EXPECT_EQ(size.height, 640U);
}

// The encoder turns only those that stand on their head.
INSTANTIATE_TEST_SUITE_P(Sensors, TurnedSnapshot, testing::Values(1, 2, 3));

// --- Hosts that give commands in an event ------------------------------------------------------

namespace {

// Shared by the event handlers, which may run at the same time for two cameras, and by the tests
// that wait for it.
std::atomic<u32> eventCount;

/** Each picture asks for the next one, of which there are three. */
void askForNextPicture(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_JPEG_PIC)
        return;
    // The count goes up before it is looked at: the events of "0" and "1" ask for "1" and "2", and
    // the third one reaches 3 and asks for nothing.
    JPEG_SNAP_PARAM next = ofSize(320, 240, std::to_string(++eventCount));
    if (eventCount < 3) {
        EXPECT_EQ(TestHost::send(HOST_CMD_JPEG_START, event.info.channel, next), 0);
    }
    keepPicture(event); // the next one has not touched it
}

/** Both cameras' events are under way before either stops both devices. */
void stopBothDevices(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_JPEG_PIC)
        return;
    eventCount++;
    // Each event waits here for the other camera's, so that both send their stops while neither
    // has returned. If a stop waited for the other's event to end, they would block each other.
    EXPECT_TRUE(waitUntil([] { return eventCount >= 2; }));
    for (u32 dev : {0, 1}) {
        EXPECT_EQ(TestHost::send(HOST_CMD_JPEG_STOP, dev), 0);
        JPEG_SNAP_PARAM param = ofSize(320, 240);
        EXPECT_EQ(TestHost::send(HOST_CMD_JPEG_SET_PARAM, dev, param), 0);
    }
    keepPicture(event);
}

} // namespace

TEST(SnapshotEvent, CanAskForTheNextPicture)
{
    EncoderHost host(108, 25, askForNextPicture);
    JPEG_SNAP_PARAM first = ofSize(320, 240, "0");
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, first), 0);
    for (const char *info : {"0", "1", "2"})
        EXPECT_EQ(nextSnapshot().info, info);
}

TEST(SnapshotEvent, CanStopAllDevicesWhileOthersStopThem)
{
    EncoderHost host(108, 25, stopBothDevices);
    for (u32 round = 1; round <= 3; round++) {
        // Reset before the cameras start; a count left from the last round would let the events
        // pass without waiting for each other.
        eventCount = 0;
        for (u32 dev : {0, 1}) {
            JPEG_SNAP_PARAM endless = ofSize(320, 240);
            endless.mode = JPEG_MODE_BURST;
            endless.burstCount = 1000;
            ASSERT_EQ(host.send(HOST_CMD_JPEG_START, dev, endless), 0);
        }
        // Both events are now under way, so the stops below meet those that the events send
        // themselves.
        ASSERT_TRUE(waitUntil([] { return eventCount >= 2; }));
        for (u32 dev : {0, 1})
            EXPECT_EQ(host.send(HOST_CMD_JPEG_STOP, dev), 0);
        // Each camera has got exactly one event through in this round; the last check of the test
        // proves that no others came.
        nextSnapshot();
        nextSnapshot();
    }
    EXPECT_EQ(Jpeg_tskDeInit(), 0);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_JPEG_PIC).empty());
}

TEST(SnapshotCommands, EndABurstThatOnlyStarts)
{
    EncoderHost host(108, 25, keepPicture);
    JPEG_SNAP_PARAM endless = ofSize(320, 240);
    endless.mode = JPEG_MODE_BURST;
    endless.burstCount = 1000;
    // Declared outside the block, as they can be joined only after the lock is released: the start
    // waits for it.
    std::thread starting, stopping;
    {
        std::lock_guard halt(gstJpegDrvCtrl.chanLock); // the start can't go on
        starting = std::thread([&] { EXPECT_EQ(host.send(HOST_CMD_JPEG_START, 0, endless), 0); });
        // The parameters are set before the lock is needed, so this shows that the start is under
        // way.
        EXPECT_TRUE(waitUntil([] { return dsp::observe(gstJpegDrvCtrl.dev[0].isPrmSet) == 1; }));
        stopping = std::thread([&] { EXPECT_EQ(host.send(HOST_CMD_JPEG_STOP), 0); });
        // The stop has to arrive while the start is still held up; only then is the lock released.
        EXPECT_TRUE(waitUntil([] { return newestCommand() == HOST_CMD_JPEG_STOP; }));
    }
    starting.join();
    stopping.join();
    // Whichever goes on first, the burst must not be left running.
    EXPECT_EQ(gstJpegDrvCtrl.dev[0].since, 0U);
}

// --- Failures ----------------------------------------------------------------------------------

TEST(SnapshotFailure, EndsWithTheCallThatHasFailed)
{
    EncoderHost host(108, 25, keepPicture);
    // More often than the encoder has paths: none may be lost.
    for (u32 i = 0; i < 2; i++)
        for (const char *call : {"hd_videoenc_open", "hd_videoenc_set 2", "hd_videoenc_set 4",
                                 "hd_videoenc_set 5", "hd_videoenc_start", "hd_videoenc_get 3"}) {
            // The next call of this kind fails once. All of these belong to the start itself, so
            // the command reports the failure.
            board::failNext(call);
            EXPECT_EQ(host.send(HOST_CMD_JPEG_START, 0), -1) << call;
        }
    u32 width = 320;
    // These fail after the command has been accepted, while a picture is being made. The snapshot
    // has to arrive all the same.
    for (const char *call : {"hd_videoproc_pull_out_buf", "hd_gfx_scale", "hd_videoenc_stop",
                             "hd_videoenc_set 4", "hd_videoenc_start", "hd_videoenc_push_in_buf",
                             "hd_videoenc_pull_out_buf", "hd_videoenc_release_out_buf"}) {
        SCOPED_TRACE(call);
        // A new width each time, from 336 to 448, makes the encoder take new settings and proves
        // that the picture belongs to this round.
        width += 16;
        board::failNext(call);
        JPEG_SNAP_PARAM param = ofSize(width, 240);
        ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, param), 0);
        EXPECT_EQ(nextSnapshot().picture.width, width);
    }
}

TEST(SnapshotFailure, OfAPictureThatIsTooLargeLowersItsQuality)
{
    EncoderHost host(108, 25, keepPicture);
    constexpr u32 width = 1920, height = 1080;
    std::vector<u8> night(width * height * 3 / 2);
    // Without a seed the generator gives the same noise in each run. Noise hardly compresses,
    // which makes the JPEG too large at the quality of 95.
    std::minstd_rand random;
    std::ranges::generate(night, [&] { return random() >> 8; });
    board::setScenePicture(std::move(night), width, height);
    JPEG_SNAP_PARAM param = ofSize(width, height);
    param.quality = 95;
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, param), 0);
    EXPECT_EQ(nextSnapshot().picture.width, width);
    // The log proves that an attempt did fail before the picture came.
    EXPECT_GT(test::logged("Jpeg_drvEncOnePic err"), 0U);

    board::setScenePicture({}, 0, 0);
    // Forgets the calls so far, so that the settings found below can only come from the next
    // snapshot.
    board::clearCalls();
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START), 0);
    nextSnapshot();
    auto settings = board::calls("hd_videoenc_set"); // parameter, path, record
    auto codec = std::ranges::find(settings, HD_VIDEOENC_PARAM_OUT_ENC_PARAM,
                                   [](const board::Call &call) { return call.word(); });
    ASSERT_NE(codec, settings.end());
    // The record starts after two words of four bytes, the parameter and the path, hence the 8.
    EXPECT_EQ(codec->word(8 + offsetof(SOC_ENCODER_CODEC, quality)), 95U) << "the host's again";
}

// --- Commands ----------------------------------------------------------------------------------

TEST(SnapshotCommands, TakeWhatIsPossible)
{
    EncoderHost host(108, 25, keepPicture);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_STOP, 0), 0) << "not started";
    // Each size breaks another rule. 1920 x 1088 is just above 1920 x 1080; 65536 x 65536 is 2^32
    // and becomes 0 in 32 bits; 691200 x 3 has exactly as many pixels as 1920 x 1080, so only a
    // look at the sides can refuse it.
    JPEG_SNAP_PARAM good = ofSize(640, 480), tooLarge = ofSize(1920, 1088),
                    endless = ofSize(65536, 65536), flat = ofSize(691200, 3),
                    incomplete = ofSize(0, 480);
    for (u32 dev : {2, 5}) // without camera, without device
        EXPECT_EQ(host.send(HOST_CMD_JPEG_START, dev, good), -1);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_START, 0, tooLarge), -1);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_SET_PARAM, 0, endless), -1);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_SET_PARAM, 0, flat), -1);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_SET_PARAM, 0, incomplete), -1);
    EXPECT_EQ(host.send(HOST_CMD_JPEG_SET_PARAM, 0), -1);

    good.quality = 100;
    EXPECT_EQ(host.send(HOST_CMD_JPEG_SET_PARAM, 0, good), 0);
    // The command has written the highest possible quality back into the host's own record.
    EXPECT_EQ(good.quality, 95U);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    EXPECT_EQ(nextSnapshot().picture.width, 640U);
    // The same size that is refused as a setting is accepted by a start, which then falls back to
    // the default.
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, incomplete), 0);
    EXPECT_EQ(nextSnapshot().picture.width, 1280U) << "the usual size";

    EXPECT_EQ(Jpeg_tskDeInit(), 0); // the cameras go on
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    EXPECT_EQ(nextSnapshot().picture.width, 1280U);
}

TEST(SnapshotCommands, KnowTheUsualSizeOfASmallBoard)
{
    TestHost host(124, keepPicture);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START), 0);
    Snapshot shown = nextSnapshot();
    EXPECT_EQ(shown.picture.width, 432U);
    EXPECT_EQ(shown.picture.height, 768U);
}

TEST(SnapshotCommands, ReachTheUsbCamera)
{
    TestHost host(40, keepPicture);
    ASSERT_EQ(host.start(), 0);
    // The third device has a picture only once its camera runs; without one, the start is refused.
    ASSERT_EQ(host.send(HOST_CMD_USB_CAPT_START), 0);
    JPEG_SNAP_PARAM param = ofSize(800, 600);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 2, param), 0);
    Snapshot shown = nextSnapshot();
    EXPECT_EQ(shown.dev, 2U);
    EXPECT_EQ(shown.picture.width, 800U);
    EXPECT_NEAR(lumaAt(shown.picture, 60), 180, 4) << "the first bar";
}

TEST(SnapshotCommands, KeepPicturesAsFilesWhenTheShellWantsIt)
{
    EncoderHost host(108, 25, keepPicture);
    auto type = [](std::string text) { return Jpeg_drvProcProcess(text.data()); };
    // The switch is missing here, and the device does not exist in the next one.
    EXPECT_EQ(type("saveYuv 0"), -1);
    EXPECT_EQ(type("saveYuv 4 1"), -1);
    EXPECT_EQ(type("saveYuv 0 1"), 0);
    EXPECT_EQ(type("savejpeg 0 1"), 0);
    EXPECT_EQ(type("info"), 0);
    JPEG_SNAP_PARAM param = ofSize(320, 240);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, param), 0);
    u32 size = host.waitFor(STREAM_ELEMENT_JPEG_PIC).payload.size();
    std::string folder = board::machinePath("/home/config/dspdata/");
    // 320 x 240 pixels in NV12 make 115,200 bytes.
    EXPECT_EQ(std::filesystem::file_size(folder + "jpeg_yuv_320x240.nv12"), 320 * 240 * 3 / 2);
    // The host gave no bytes of its own, so the event's payload is the JPEG alone and has the size
    // of the file.
    EXPECT_EQ(std::filesystem::file_size(folder + "save_jpg_0.jpg"), size);
}

// --- Pictures of other modules -----------------------------------------------------------------

TEST(FaceSnapshot, IsTheGivenPictureWithTheGivenQuality)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(Jpeg_drvExtraCreate(1), -1);
    EXPECT_EQ(Jpeg_drvExtraCreate(JPEG_DEV_MAX), -1);
    std::vector<u8> buffer(100'000);
    SAL_FRAME_BUF destination = {};
    // bufLen goes in as the room in the buffer and comes back as the size of the JPEG, so it has
    // to be set anew for each call.
    auto code = [&](const TestFrame &source, u32 quality, u32 capacity) {
        destination.quality = quality;
        destination.virAddr[0] = buffer.data();
        destination.bufLen = capacity;
        return Jpeg_drvEncDev(JPEG_DEV_FACE, &source.buf, &destination);
    };
    TestFrame wide(640, 480, {60, 128, 128}), high(202, 300, {200, 128, 128});
    wide.paint(320, 0, 320, 480, {180, 128, 128});
    for (u32 x = 0; x < 320; x += 12)
        wide.paint(x, x, 6, 6, {90, 128, 128}); // details, which cost bytes

    ASSERT_EQ(code(wide, 95, buffer.size()), 0);
    u32 fineSize = destination.bufLen;
    auto shown = decodeJpeg({buffer.data(), fineSize});
    ASSERT_EQ(shown.width, 640U);
    ASSERT_EQ(shown.height, 480U);
    // Ten pixels to either side of the edge at column 320, in the middle row: neither half may
    // have moved.
    EXPECT_NEAR(shown.luma[640 * 240 + 310], 60, 2);
    EXPECT_NEAR(shown.luma[640 * 240 + 330], 180, 2);

    // One byte less than the same picture has just needed: the call must fail and report no size.
    EXPECT_EQ(code(wide, 95, fineSize - 1), -1);
    EXPECT_EQ(destination.bufLen, 0U);
    ASSERT_EQ(code(high, 95, buffer.size()), 0);
    shown = decodeJpeg({buffer.data(), destination.bufLen});
    ASSERT_EQ(shown.width, 202U);
    ASSERT_EQ(shown.height, 300U);
    // The very last pixel, of a width that is no multiple of 8: the edge must be neither cut off
    // nor filled with something else.
    EXPECT_NEAR(shown.luma[202 * 299 + 201], 200, 2);

    // No buffer is given this time; the call puts the address of the JPEG into virAddr[0] itself.
    destination = {};
    destination.quality = 20;
    ASSERT_EQ(Jpeg_drvEncDev(JPEG_DEV_FACE, &wide.buf, &destination), 0);
    EXPECT_LT(destination.bufLen, fineSize);
    EXPECT_EQ(decodeJpeg({destination.virAddr[0], destination.bufLen}).width, 640U);
}
