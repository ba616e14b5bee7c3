// Image fusion below its streams: the projection table, the warp, and the switch with its failures.
#include <algorithm>
#include <memory>

#include "board/capture/camera.h"
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "capture/camera_supervision.h"
#include "dsp/capture.h"
#include "dsp/fusion.h"
#include "tests/support/log.h"
#include "tests/support/test_frame.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"
#include "vproc/eif_drv.h"
#include "vproc/eif_tsk.h"
#include "vproc/fusion/bvproj.h"
#include "vproc/fusion/eif_mod.h"

using dsp::isFusing;

namespace {

// The shift starts at -1, which is none of the values the tests below expect (0, -2 and -11), so a
// lookup that leaves it unwritten fails the comparison as well.
i32 shiftAt(float distance)
{
    i32 shift = -1;
    EXPECT_EQ(Bvproj_aiGetShiftByDist(&distance, &shift), 0);
    return shift;
}

i32 enable(u32 value)
{
    return TestHost::send(HOST_CMD_EIF_SET_PARAM, 0, EIF_SET_PARAM{value, 7});
}

/** Lets time pass until the switch has turned. */
bool turns(bool toFusion)
{
    // The clock goes on by 100 before each look, so the switch gets its time in small steps and is
    // seen soon after it turns.
    return waitUntil([&] {
        board::advanceClock(100);
        return isFusing() == toFusion;
    });
}

// Takes the pictures one after the other with a single reference and gives back once, after the
// last. Each further get therefore happens while the reference still holds the picture before. If
// a wait runs out, the function returns without a put.
bool givesMore(u32 pictures)
{
    constexpr u32 consumer = 9;
    LATEST_FRAME_REF ref;
    for (u32 i = 0; i < pictures; i++)
        if (!waitUntil([&] { return Eif_drvGetFrame(consumer, &ref) == 0; }))
            return false;
    return Eif_drvPutFrame(consumer, &ref) == 0;
}

} // namespace

TEST(Projection, TurnsTheCalibrationIntoTableAndShifts)
{
    // The host object is a temporary that is destroyed at the end of this statement. The calls
    // below work with what start() leaves behind.
    ASSERT_EQ(TestHost(108).start(), 0);
    auto lut = std::make_unique<u32[]>(BVPROJ_LUT_SIZE);
    // A buffer that is one entry short is refused as a whole.
    EXPECT_EQ(Bvproj_get2dlutData(lut.get(), BVPROJ_LUT_SIZE - 1), -1);
    ASSERT_EQ(Bvproj_get2dlutData(lut.get(), BVPROJ_LUT_SIZE), 0);
    // In the middle of the upright picture the visible camera sees all 44 pixels further left.
    u32 middle = lut[32 * 65 + 32];
    // An entry holds x in its low half and y in its high half, both in quarter pixels. Here x
    // should be 1079 / 2 - 44 = 495.5, stored as about 1982, and y 959.5, stored as about 3838.
    EXPECT_NEAR((middle & 0xFFFF) / 4.0, 1079 / 2.0 - 44, 0.5);
    EXPECT_NEAR((middle >> 16) / 4.0, 1919 / 2.0, 0.5);
    EXPECT_EQ(lut[0], 0U);

    // The order of the rows matters, because the lookup keeps the last distance it used until a
    // new one is far enough away. 1.05 is 0.15 from 0.9 and still counts as 0.9; 1.2 is 0.3 away
    // and replaces it; 0.95 replaces that; 1.1 is again too close to matter.
    constexpr struct {
        float distance;
        float counts;
    } faces[] = {{0.9, 0.9}, {1.05, 0.9}, {1.2, 1.2}, {0.95, 0.95}, {1.1, 0.95}};
    // The cast cuts towards zero: 1.2 gives 33 - 44 = -11, and 0.95 gives 41.68 - 44 = -2.32, so
    // -2. At 0.9 the two terms cancel out and the shift is 0.
    for (auto [distance, counts] : faces)
        EXPECT_EQ(shiftAt(distance), i32(39.6 / counts - 44)) << distance;

    // The words are unsigned with an offset: value = (raw - 2,000,000,000) / 1,000,000.
    // 4,000,000,000 fits a u32 but no signed 32-bit number, so the conversion must not pass
    // through i32.
    u32 raw[] = {2'000'000'000, 0, 4'000'000'000}, quarter;
    float values[3];
    bv_param_int2float_2DArray(raw, values, 3);
    EXPECT_EQ(values[0], 0);
    EXPECT_EQ(values[1], -2000);
    EXPECT_EQ(values[2], 2000);
    // Halfway between two quarters it is the lower one.
    for (auto [fraction, expected] :
         {std::pair(0.12, 0U), {0.125, 0U}, {0.13, 1U}, {0.375, 1U}, {0.9, 3U}}) {
        // The result is a count of quarters from 0 to 3. 0.9 is nearer to a whole pixel than to
        // 0.75, yet it gives 3 and does not carry over.
        Bvproj_aiGetExpValue(&quarter, fraction);
        EXPECT_EQ(quarter, expected) << fraction;
    }
}

TEST(Projection, HasACalibrationOfItsOwn)
{
    // This has to come before start(), so that the host meets a record with the wrong magic. A
    // table is still made then, and the shift at distance 3 is 0, where the formula of the test
    // above would give 13.2 - 44, so -30.
    board::factoryRecord().magic++;
    ASSERT_EQ(TestHost(108).start(), 0);
    auto lut = std::make_unique<u32[]>(BVPROJ_LUT_SIZE);
    EXPECT_EQ(Bvproj_get2dlutData(lut.get(), BVPROJ_LUT_SIZE), 0);
    EXPECT_EQ(shiftAt(3), 0);
}

TEST(Warp, MovesAPictureAsItsTableSays)
{
    ASSERT_EQ(TestHost(108).start(), 0);
    constexpr u32 width = 200, height = 100, channel = 1;
    auto attr = std::make_unique<VPE_2DLUT_ATTR>();
    attr->width = width;
    attr->height = height;
    for (u32 i = 0; i < VPE_LUT_SIZE; i++) { // 40 pixels further left, 20 further up
        // Positions are in quarter pixels, and 65 points span the picture. Column 64 gives 199 * 4
        // = 796, which is exactly the last pixel.
        u32 x = i % 65 * (width - 1) * 4 / 64, y = i / 65 * (height - 1) * 4 / 64;
        // An entry names the place in the source that its point is read from. Adding 160 quarters
        // reads 40 pixels further right, which moves the content left. The minimum keeps entries
        // near the right and lower edges inside the picture.
        attr->lut[i] = std::min(x + 160, (width - 1) * 4) | std::min(y + 80, (height - 1) * 4)
                                                                << 16;
    }
    VPE_HANDLE handle = {};
    // The first creation fails at this one call, and the next, with the same handle and table, has
    // to succeed.
    board::failNext("hd_videoproc_set 4");
    EXPECT_EQ(vpe_halCreate(&handle, channel, attr.get()), -1);
    ASSERT_EQ(vpe_halCreate(&handle, channel, attr.get()), 0);
    EXPECT_EQ(handle.obj->device.devIdx,
              board::calls("hd_videoproc_open").back().word(4) >> 16 & 0xF)
        << "the device of the first try";
    // Stopping before the first start is an error, and it must not spoil the start that follows.
    EXPECT_EQ(vpe_hal2dlutStop(&handle), -1);
    ASSERT_EQ(vpe_hal2dlutStart(&handle), 0);

    constexpr Colour ground = {50, 100, 110}, mark = {200, 30, 220};
    TestFrame frame(width, height, ground);
    // The square covers 100 to 119 across and 60 to 79 down, so after the warp it should cover 60
    // to 79 and 40 to 59.
    frame.paint(100, 60, 20, 20, mark);
    // The second round shows that the table still works after the stop and start at the end of the
    // first.
    for (u32 round = 0; round < 2; round++) {
        SAL_FRAME_BUF warped = {};
        ASSERT_EQ(vpe_sendFrameToVpe(&handle, &frame.buf), 0);
        ASSERT_EQ(vpe_getOutFrame(&handle, &warped), 0);
        EXPECT_EQ(warped.width, width);
        EXPECT_EQ(warped.height, height);
        auto picture = board::openPicture(*warped.pVideoFrame);
        ASSERT_TRUE(picture);
        auto at = [&](u32 x, u32 y) -> Colour {
            // Two pixels across and two lines down share one colour pair. x / 2 * 2 is the byte
            // where the pair begins, so x = 77 reads bytes 76 and 77.
            const u8 *pair = picture->planes[1].line(y / 2) + x / 2 * 2;
            return {picture->planes[0].line(y)[x], pair[0], pair[1]};
        };
        // The points (64, 44) and (76, 56) lie inside the moved square. The four ground points
        // after them lie about four pixels outside its edges, one on each side, which leaves room
        // for blurred borders but not for a wrong shift.
        for (u32 inside : {64, 76})
            EXPECT_EQ(at(inside, inside - 20), mark);
        EXPECT_EQ(at(56, 50), ground);
        EXPECT_EQ(at(84, 50), ground);
        EXPECT_EQ(at(70, 36), ground);
        EXPECT_EQ(at(70, 64), ground);
        EXPECT_EQ(vpe_putOutFrame(&handle, &warped), 0);

        u32 opened = board::callCount("hd_videoproc_open");
        EXPECT_EQ(vpe_hal2dlutStop(&handle), 0);
        EXPECT_EQ(vpe_hal2dlutStart(&handle), 0);
        // Stop and start keep the opened path and do not open another.
        EXPECT_EQ(board::callCount("hd_videoproc_open"), opened);
    }
}

TEST(Fusion, ShortRequestsChangeNothing)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(enable(1), 0);
    EIF_STATUS_START_STOP &request = gEifMod.request;
    auto requestIs = [&](i32 state, u32 elapsed) {
        // The lock is taken anew for each look and released between them, so the code that updates
        // the request can go on.
        return waitUntil([&] {
            std::lock_guard guard(request.lock);
            return request.state == state && request.elapsed >= elapsed;
        });
    };
    for (u32 i = 0; i < 4; i++) {
        board::setFusionStatus(0, 2);
        // The request must have been noticed before the clock moves, or the 3000 would pass
        // without being counted.
        ASSERT_TRUE(requestIs(1, 0));
        board::advanceClock(3000);
        // Waiting for the count proves that the time was seen before the request is taken back.
        ASSERT_TRUE(requestIs(1, 3000));
        board::setFusionStatus(0, 0);
        ASSERT_TRUE(requestIs(0, 0));
    }
    // Four requests of 3000 make 12000 together. The switch stays off because each request counts
    // from the beginning.
    EXPECT_FALSE(isFusing());
}

TEST(Fusion, GoesOnAfterFailures)
{
    // Set before the host starts, which still returns 0. The missing table shows at the first
    // enable(1), and a later enable(1) succeeds without a new start.
    board::failNext("ZORBV_PROJ_Process", 2);
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    EXPECT_EQ(enable(1), -1) << "no table";
    for (const char *function : {"hd_common_mem_get_block", "hd_videoproc_open"}) {
        board::failNext(function);
        EXPECT_EQ(enable(1), -1) << function;
    }
    ASSERT_EQ(enable(1), 0);
    board::setFusionStatus(0, 2);
    for (const char *function : {"vendor_vpe_set_cmd 13", "vendor_vpe_set_cmd 11"}) {
        // The count is read before the failure is set, so the wait below ends only after the
        // failing command has been tried. Without that, isFusing() would be false simply because
        // nothing had happened yet.
        u32 starts = board::callCount(function);
        board::failNext(function);
        ASSERT_TRUE(waitUntil([&] {
            board::advanceClock(100);
            return board::callCount(function) > starts;
        }));
        EXPECT_FALSE(isFusing()) << function;
    }
    // No new request is made here: the standing one must bring the switch about after both
    // failures.
    ASSERT_TRUE(turns(true));
    ASSERT_TRUE(givesMore(6)); // the units keep their newest pictures

    ASSERT_EQ(enable(0), 0);
    EXPECT_FALSE(isFusing());
    LATEST_FRAME_REF ref;
    // Memory is measured after one full run, so that what stays for good after the first use is
    // already counted.
    board::MemoryUse before = board::memoryUse();
    ASSERT_EQ(enable(1), 0);
    ASSERT_TRUE(turns(true));
    for (const char *function : {"hd_videoproc_push_in_buf", "hd_videoproc_pull_out_buf",
                                 "hd_videoproc_release_out_buf", "vendor_gfx_copy_no_flush"})
        for (u32 count : {1, 2, 3}) {
            // Up to three failures in a row may delay the pictures, but the consumer must still
            // get its three within the waits.
            board::failNext(function, count);
            EXPECT_TRUE(givesMore(3)) << function;
        }
    ASSERT_EQ(enable(0), 0);
    EXPECT_EQ(Eif_drvGetFrame(40, &ref), -1);
    board::MemoryUse after = board::memoryUse();
    // Blocks or mappings left behind by any of the failed calls above would show here.
    EXPECT_EQ(after.blocks, before.blocks);
    EXPECT_EQ(after.mappings, before.mappings);
    EXPECT_LE(after.unitBlocks, before.unitBlocks + 2)
        << "the unit makes one ahead for each camera";
}

TEST(Fusion, EndsWithTheInfraredSignal)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(enable(1), 0);
    board::setFusionStatus(0, 2);
    ASSERT_TRUE(turns(true));
    ASSERT_TRUE(givesMore(1));
    board::setSignal(0, board::Signal::Lost);
    board::advanceClock(2000);
    // This number has not taken a picture yet, so -1 cannot mean that it already had the newest
    // one. It means that the last picture is too old to hand out.
    constexpr u32 newConsumer = 10;
    LATEST_FRAME_REF ref;
    EXPECT_EQ(Eif_drvGetFrame(newConsumer, &ref), -1) << "who was there before";
    board::setSignal(0, board::Signal::Present);
    board::setSignal(1, board::Signal::Lost);
    // The first look still sees the frames since the last one.
    EXPECT_TRUE(waitUntil([] {
        // The signal check is called by hand on each look, since the end of fusion depends on what
        // it finds.
        Capt_drvNoSingalCheck(1);
        return !isFusing();
    }));
    board::setSignal(1, board::Signal::Present);
    EXPECT_TRUE(waitUntil([] {
        Capt_drvNoSingalCheck(1);
        // Coming back takes time on the clock, unlike the end above. It needs no new enable and no
        // new status.
        board::advanceClock(100);
        return isFusing();
    }));
}

TEST(Fusion, OnlyWhereTheBoardHasIt)
{
    // The board starts normally; just the fusion calls are refused.
    ASSERT_EQ(TestHost(121).start(), 0);
    EXPECT_EQ(enable(1), -1);
    EXPECT_EQ(Eif_drvIsStart(), -1);
}
