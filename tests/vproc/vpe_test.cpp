// Pictures that scaling devices draw into their users' frames: the display's merge, and the scaler
// that makes several sizes at once.
#include <utility>
#include <vector>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "soc/start.h"
#include "system/resource.h"
#include "tests/support/test_frame.h"
#include "vproc/vpe_merge.h"
#include "vproc/vpe_scale.h"

namespace {

constexpr Colour black = {16, 128, 128}, red = {80, 90, 240}, green = {140, 50, 30},
                 blue = {40, 240, 110};

class Vpe : public testing::Test {
protected:
    // The unit must be initialised before a test opens any path on it.
    Vpe() { hd_videoproc_init(); }
};

class VpeMerge : public Vpe {
protected:
    VpeMerge()
    {
        // The merge keeps plain pointers to these frames. They are members declared before it, so
        // they exist by now and outlive it.
        merge.background.inFrame = canvas.buf.pVideoFrame;
        merge.show[0].devEnable = merge.show[1].devEnable = 1;
        merge.source[0] = &thermal.buf;
        merge.source[1] = &live.buf;
    }

    // The default size does not come out as given: the merged picture is 352 x 206, the size of
    // the canvas, with the width rounded down to a multiple of 16 and the height to an even
    // number.
    i32 setUp(const SAL_CROP &first, const SAL_CROP &second, u32 width = 366, u32 height = 207)
    {
        const SAL_CROP rects[] = {first, second};
        return vpe_halMergeProcInit(&merge, rects, width, height);
    }

    /** Merges a picture into the merge's own frame, and looks at some pixels. */
    std::vector<Colour> look(const std::vector<std::pair<u32, u32>> &places)
    {
        // An empty frame makes the merge lend one of its own, which has to be given back below.
        SAL_FRAME_BUF merged = {};
        EXPECT_EQ(vpe_getMergeOutFrame(&merge, &merged), 0);
        // Without an address the list stays empty, so the caller's comparison fails and nothing is
        // read through a null pointer.
        if (!merged.virAddr[0])
            return {};
        size = {merged.width, merged.height};
        std::vector<Colour> colours;
        for (auto [x, y] : places) {
            const u8 *pair = merged.virAddr[1] + y / 2 * merged.stride[1] + x / 2 * 2;
            colours.push_back({merged.virAddr[0][y * merged.stride[0] + x], pair[0], pair[1]});
        }
        EXPECT_EQ(vpe_putMergeOutFrame(&merge, &merged), 0);
        return colours;
    }

    TestFrame canvas{352, 206, black}, thermal{64, 48, red}, live{160, 320, green};
    VPE_MERGE_PRM merge = {};
    std::pair<u32, u32> size;
};

using Colours = std::vector<Colour>;

TEST_F(VpeMerge, ShowsEachLayerInItsWindow)
{
    // The first window covers 20 to 123 across and 10 to 59 down. The second begins at (100, 40)
    // and lies on top, so (100, 39) is still red and (100, 40) is green. Its 400 x 400 would reach
    // past the frame and is cut there.
    ASSERT_EQ(setUp({20, 10, 104, 50}, {100, 40, 400, 400}), 0);
    EXPECT_EQ(look({{19, 10}, {20, 9}, {20, 10}, {99, 59}, {100, 39}, {100, 40}, {347, 205}}),
              (Colours{black, black, red, red, red, green, green}))
        << "the upper one ends with the frame";
    EXPECT_EQ(size, std::pair(352U, 206U));

    // Later set-ups move the windows; a layer that is not shown is not drawn.
    merge.show[1].devEnable = 0;
    // Counted here, so that the comparison at the end shows whether the later set-ups reuse the
    // opened paths, even with width and height exchanged.
    const u32 opened = board::callCount("hd_videoproc_open");
    ASSERT_EQ(setUp({200, 100, 64, 64}, {0, 0, 64, 64}), 0);
    EXPECT_EQ(look({{0, 0}, {20, 10}, {199, 100}, {200, 100}, {263, 163}, {264, 163}}),
              (Colours{black, black, black, red, red, black}));
    EXPECT_EQ(setUp({0, 0, 64, 64}, {}, 207, 366), 0) << "the display was turned";
    EXPECT_EQ(look({{0, 0}, {63, 63}, {64, 0}, {191, 365}}), (Colours{red, red, black, black}));
    // The 207 is rounded down to 192, while the 366 now is the height and stays.
    EXPECT_EQ(size, std::pair(192U, 366U));
    EXPECT_EQ(board::callCount("hd_videoproc_open"), opened);
}

TEST_F(VpeMerge, DrawsIntoTheCallersFrame)
{
    ASSERT_EQ(setUp({0, 0, 64, 64}, {64, 0, 64, 64}), 0);
    TestFrame own(352, 206, blue);
    // This frame brings its own memory, so the merge is drawn there and can be read from it
    // directly.
    ASSERT_EQ(vpe_getMergeOutFrame(&merge, &own.buf), 0);
    EXPECT_EQ(own.at(63, 63), red);
    EXPECT_EQ(own.at(64, 63), green);
    EXPECT_EQ(own.at(64, 64), black);
    EXPECT_EQ(vpe_putMergeOutFrame(&merge, &own.buf), 0);

    TestFrame small(96, 64, blue);
    // 96 x 64 is too small for a merge of 352 x 206. It is refused before anything is drawn, and
    // the blue stays.
    EXPECT_NE(vpe_getMergeOutFrame(&merge, &small.buf), 0);
    EXPECT_EQ(small.at(0, 0), blue);
}

TEST_F(VpeMerge, GoesOnAfterFailures)
{
    EXPECT_EQ(vpe_halMergeProcInit(&merge, nullptr, 352, 206), -10);
    EXPECT_EQ(setUp({}, {}, 0, 206), -10);
    SAL_FRAME_BUF frame = {};
    EXPECT_EQ(vpe_getMergeOutFrame(&merge, &frame), -10) << "not set up";
    for (const char *call : {"hd_videoproc_open", "hd_videoproc_set", "hd_videoproc_start"}) {
        // Each of the three steps fails once. Nothing may remain of these set-ups that would
        // hinder the one after the loop.
        board::failNext(call);
        EXPECT_EQ(setUp({0, 0, 64, 64}, {64, 0, 64, 64}), -10) << call;
    }
    ASSERT_EQ(setUp({0, 0, 64, 64}, {64, 0, 64, 64}), 0);
    RESOURCE_PRM device = {};
    // The number of the next device handed out tells whether the failed set-ups gave theirs back.
    EXPECT_EQ(resourceGet(RESOURCE_PROCESSING_DEVICE, &device), 0);
    EXPECT_EQ(device.val1, 3U) << "no device was lost";

    // A path lends eight frames at most, so that one that stays lent shows.
    const auto before = board::memoryUse();
    for (u32 round = 0; round < 200; round++) {
        frame = {};
        // The unit's own error code has to reach the caller unchanged, and no frame may be handed
        // out with it.
        board::failNext("hd_videoproc_pull_out_buf", 1, -54);
        EXPECT_EQ(vpe_getMergeOutFrame(&merge, &frame), -54);
        EXPECT_EQ(frame.pVideoFrame, nullptr);
        EXPECT_EQ(look({{0, 0}, {64, 0}, {0, 64}}), (Colours{red, green, black}));
    }
    // Ten rounds are more than the eight frames a path lends, so a failed release that lost its
    // frame for good would stop the loop.
    for (u32 round = 0; round < 10; round++) {
        ASSERT_EQ(vpe_getMergeOutFrame(&merge, &frame), 0);
        board::failNext("hd_videoproc_release_out_buf", 1, -7);
        EXPECT_EQ(vpe_putMergeOutFrame(&merge, &frame), -7);
        EXPECT_EQ(merge.show[0].inFrame, nullptr);
    }
    for (u32 round = 0; round < 5; round++) { // several in a row
        // The count of 100 makes the releases of three merges in a row fail. Over five rounds that
        // would be 15 frames, so the ones left over must go back later.
        board::failNext("hd_videoproc_release_out_buf", 100, -7);
        for (u32 i = 0; i < 3; i++) {
            ASSERT_EQ(vpe_getMergeOutFrame(&merge, &frame), 0);
            EXPECT_EQ(vpe_putMergeOutFrame(&merge, &frame), -7);
        }
        // A count of 0 ends the failures that are still pending.
        board::failNext("hd_videoproc_release_out_buf", 0);
        EXPECT_EQ(look({{0, 0}}), Colours{red});
    }
    EXPECT_EQ(look({{0, 0}}), Colours{red});
    // Compares the whole memory use, after more than 200 failed pulls and releases.
    EXPECT_EQ(board::memoryUse(), before);
    EXPECT_EQ(vpe_halMergeProcDeInit(&merge), 0);
}

TEST_F(Vpe, OnePushGivesFiveSizes)
{
    TestFrame in(320, 240, black);
    // The left half is black and the right half red, so the border in each output shows how the
    // picture was scaled and cropped.
    in.paint(160, 0, 160, 240, red);
    TestFrame a(160, 120, blue), b(1080, 64, blue), c(320, 240, blue), d(64, 48, blue),
        e(100, 90, blue);
    SAL_FRAME_BUF *frames[] = {&a.buf, &b.buf, &c.buf, &d.buf, &e.buf};
    // Entry i of each list belongs to frame i. Output 3 reads just the right half of the input,
    // output 2 keeps the upper 60 lines of its window, and windows 1 and 4 are wider than their
    // frames.
    VPE_MUL_CHN_SCALE_PRM request = {.count = 5,
                                     .inCropEnable = {0, 0, 0, 1, 0},
                                     .inCrop = {{}, {}, {}, {160, 0, 160, 240}, {}},
                                     .outWindow = {{0, 0, 160, 120},
                                                   {0, 0, 1088, 64},
                                                   {80, 60, 160, 120},
                                                   {0, 0, 64, 48},
                                                   {8, 0, 500, 90}},
                                     .outCropEnable = {0, 0, 1, 0, 0},
                                     .outCrop = {{}, {}, {0, 0, 160, 60}, {}, {}},
                                     .outExtra = {}};
    ASSERT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), 0);
    EXPECT_EQ(a.at(79, 119), black);
    EXPECT_EQ(a.at(80, 119), red);
    // The window of 1088 is narrowed to the frame's 1080, which puts the border at 540.
    EXPECT_EQ(b.at(539, 0), black);
    EXPECT_EQ(b.at(1079, 63), red) << "as wide as the frame";
    EXPECT_EQ(b.buf.pVideoFrame->width, 1080U);
    EXPECT_EQ(c.at(79, 60), blue);
    EXPECT_EQ(c.at(160, 60), red);
    EXPECT_EQ(c.at(160, 120), blue) << "the lower half is cut off";
    EXPECT_EQ(d.at(0, 0), red) << "a part of the picture";
    EXPECT_EQ(e.at(7, 0), blue);
    // The picture is scaled into the 92 pixels from 8 to 99, with its border at 54. Were it scaled
    // to 500 and then cut, the border would be at 258 and this pixel black.
    EXPECT_EQ(e.at(95, 89), red) << "the window ends with the frame";

    // Crops end with their request. Two outputs less are in use.
    SAL_FRAME_BUF *next[] = {&a.buf, &b.buf, &d.buf};
    VPE_MUL_CHN_SCALE_PRM plain = {};
    plain.count = 3;
    plain.outWindow[0] = plain.outWindow[1] = plain.outWindow[2] = {0, 0, 64, 48};
    // Frame d now takes output 2, which cut its picture in the request before. Its last line must
    // be drawn this time.
    ASSERT_EQ(vpe_MulChnScaleFrame(&in.buf, next, &plain), 0);
    EXPECT_EQ(d.at(0, 47), black);
    EXPECT_EQ(d.at(63, 47), red);
    request.inCropEnable[3] = 0;
    ASSERT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), 0);
    // Output 3 shows the left half again once its crop is switched off.
    EXPECT_EQ(d.at(0, 0), black);

    for (u32 round = 0; round < 10; round++) {
        // One pull fails after the picture was pushed. The outputs must not keep their frames, or
        // the rounds would run out of them.
        board::failNext("hd_videoproc_pull_out_buf", 1, -7);
        EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), -7) << round;
    }
    EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), 0);
}

TEST_F(Vpe, ScalerRefusesWhatItCannotDo)
{
    TestFrame in(320, 240, red), out(64, 48, blue);
    SAL_FRAME_BUF *frames[] = {&out.buf, nullptr};
    VPE_MUL_CHN_SCALE_PRM request = {};
    request.outWindow[0] = {0, 0, 64, 48};
    EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, nullptr), -10);
    // 0 asks for nothing, 2 reaches the null frame, and 6 is more than the five outputs used
    // above. The list has two entries, so the 6 must be refused before it is read through.
    for (u32 count : {0, 2, 6}) {
        request.count = count;
        EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), -10) << count;
    }
    request.count = 1;
    request.inCropEnable[0] = 1;
    // 200 + 128 is 328, past the width of 320. The 120 set below ends exactly at the edge and is
    // allowed.
    request.inCrop[0] = {200, 0, 128, 240};
    EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), -10) << "past the picture";
    request.inCrop[0].w = 120;
    for (const char *call : {"hd_videoproc_push_in_buf", "hd_videoproc_pull_out_buf"}) {
        board::failNext(call, 1, -7);
        EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), -7) << call;
    }
    // Repeated calls show that the failed push and pull left nothing on loan.
    for (u32 round = 0; round < 10; round++)
        EXPECT_EQ(vpe_MulChnScaleFrame(&in.buf, frames, &request), 0);
    EXPECT_EQ(out.at(63, 47), red);
}

} // namespace
