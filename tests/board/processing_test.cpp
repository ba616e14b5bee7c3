// The simulated video-processing unit: which pictures come out of a device, and how they look.
#include "board/memory/control.h"
#include "soc/processing.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "board/capture/camera.h"
#include "board/memory/blocks.h"
#include "board/memory/picture.h"
#include "board/processing/processed.h"
#include "soc/capture.h"
#include "soc/start.h"
#include "soc/video_decoder.h"
#include "tests/support/wait.h"

namespace {

constexpr u32 step = 0x10000; // from device to device
constexpr u32 controlId = 0x2400FFFF;
constexpr u32 inputId = 0x24000100;
constexpr u32 outputId = 0x24000001;
constexpr u32 encoderInputId = 0x22000100;
constexpr u32 wait = 1000;

// The helpers check each call themselves, so the tests can work with paths and frame counts alone.
// A count of 0 stands for no picture, which is why pushed pictures are numbered from 1.
class BoardProcessing : public testing::Test {
protected:
    void SetUp() override
    {
        hd_videoproc_init();
        hd_videocap_init();
    }

    /** Opens and starts an output that lends pictures of this size. */
    static u32 open(u32 output, u32 width, u32 height, u32 device = 0)
    {
        u32 path = 0;
        // Outputs are counted from 0 here but from 1 in the ids: output 5 of device 1 is
        // 0x24010006.
        EXPECT_EQ(
            hd_videoproc_open(inputId + device * step, outputId + device * step + output, &path),
            0);
        set(path, {.width = width, .height = height, .depth = 1});
        EXPECT_EQ(hd_videoproc_start(path), 0);
        return path;
    }

    static void set(u32 path, const SOC_PROCESSING_OUTPUT &attributes)
    {
        // The low byte of a path is its output number. Physical and extended outputs take the same
        // record under different parameters, and the wrong one is answered with -1.
        bool isExtended = (path & 0xFF) > SOC_PROCESSING_EXTENDED;
        EXPECT_EQ(hd_videoproc_set(path,
                                   isExtended ? SOC_PROCESSING_EXTENDED_PARAM
                                              : SOC_PROCESSING_OUTPUT_PARAM,
                                   &attributes),
                  0);
    }

    /** Binds a running camera in front of a device. */
    static void bindCamera(u32 device = 0)
    {
        u32 path = 0;
        EXPECT_EQ(hd_videocap_open(0x20000100, 0x20000001, &path), 0);
        EXPECT_EQ(hd_videocap_start(path), 0);
        // The camera's output id is bound to the device's input id; the path returned by open is
        // not used for this.
        EXPECT_EQ(hd_videocap_bind(0x20000001, inputId + device * step), 0);
        // Waits for the first frame, so that a test does not depend on how fast the camera starts.
        EXPECT_TRUE(board::waitForFrame(0, 1, wait));
    }

    /** The frame count of the next picture, which is given back, or 0. */
    static u64 pullCount(u32 path, u32 milliseconds = wait)
    {
        SOC_VIDEO_FRAME frame = {};
        if (hd_videoproc_pull_out_buf(path, &frame, milliseconds) != 0)
            return 0;
        // Given back at once, because an output lends only eight pictures at a time. The count is
        // read from the caller's own record afterwards.
        EXPECT_EQ(hd_videoproc_release_out_buf(path, &frame), 0);
        return frame.frameCount;
    }

    /** The same without the picture that a camera's path holds ready. */
    static u64 pullNewCount(u32 path, u32 milliseconds = wait)
    {
        // Stopping throws away the picture held ready, so the pull after the restart has to get
        // another one.
        EXPECT_EQ(hd_videoproc_stop(path), 0);
        EXPECT_EQ(hd_videoproc_start(path), 0);
        return pullCount(path, milliseconds);
    }
};

/** A pushed picture of 16 x 8 pixels whose luma is y * 16 + x. */
class SmallPicture {
public:
    SmallPicture()
    {
        picture =
            *board::makeFrame(frame, {.width = 16, .height = 8, .frameCount = 77, .timeUs = 0});
        for (u32 y = 0; y < 8; y++)
            for (u32 x = 0; x < 16; x++)
                picture.planes[0].line(y)[x] = y * 16 + x;
    }
    // Emptied before the constructor's body runs; makeFrame then fills it there. Both members look
    // at the same block.
    SOC_VIDEO_FRAME frame = {};
    board::Picture picture;
};

using Corners = std::array<u32, 4>; // top left, top right, bottom left, bottom right

// Four corners are enough to tell window, mirror and turn apart. The right half gives 8, 15, 120,
// 127; turned clockwise by 90 degrees it gives 120, 8, 127, 15.
Corners cornersOf(const SOC_VIDEO_FRAME &frame)
{
    auto picture = board::openPicture(frame);
    const board::Plane &luma = picture->planes[0];
    u32 right = frame.width - 1, bottom = frame.height - 1;
    return {luma.line(0)[0], luma.line(0)[right], luma.line(bottom)[0], luma.line(bottom)[right]};
}

// The order under test is mirror, input window, path window, turn and scale, output window, scale
// to the output's size. An extended output then starts from the finished physical picture and
// applies its own window, turn and scale.
TEST_F(BoardProcessing, MapsPicturesThroughWindowsTurnsAndScales)
{
    using Crop = SOC_PROCESSING_CROP;
    // The first value is the mode, where 0 means no window, and the last four are x, y, width and
    // height. tooWide is cut down to the 4 x 4 pixels left at (12, 4); empty has no width and
    // counts as no window.
    constexpr Crop right = {1, 0, 0, 8, 0, 8, 8}, tooWide = {1, 0, 0, 12, 4, 99, 99},
                   empty = {1, 0, 0, 4, 4, 0, 8}, off = {0, 0, 0, 4, 4, 4, 4};
    struct Record {
        u32 parameter;
        Crop crop;
    };
    const struct {
        const char *name;
        // Goes into the direction of the device's input, ahead of all windows: the mirrored first
        // line runs from 15 to 0, and its right half from 7 to 0. Cutting first would give 15 to
        // 8.
        u32 mirror;
        // Windows not listed here are switched off for the case.
        std::vector<Record> crops;
        SOC_PROCESSING_OUTPUT output;
        // Applied on top of the physical output's picture. A turn of 90 there and of 270 here add
        // up to a full circle, so the right half stands upright again as 8, 15, 120, 127.
        SOC_PROCESSING_OUTPUT extended;
        // For the window after the scaling: the lower right quarter of 32 x 16 covers the source
        // from (8, 4), so the first corner is 4 * 16 + 8 = 72.
        Corners corners;
        Corners extendedCorners;
    } cases[] = {
        {"as it is",
         0,
         {},
         {.width = 16, .height = 8},
         {.width = 16, .height = 8},
         {0, 15, 112, 127},
         {0, 15, 112, 127}},
        {"mirrored, then cut",
         SOC_MIRROR_X,
         {{SOC_PROCESSING_INPUT_CROP_PARAM, right}},
         {.width = 8, .height = 8},
         {.width = 8, .height = 8},
         {7, 0, 119, 112},
         {7, 0, 119, 112}},
        {"cut before the turn",
         0,
         {{SOC_PROCESSING_PATH_CROP_PARAM, right}},
         {.width = 8, .height = 8, .direction = SOC_TURN_90},
         {.width = 8, .height = 8, .direction = SOC_TURN_270},
         {120, 8, 127, 15},
         {8, 15, 120, 127}},
        {"cut after the scaling, and scaled up again",
         0,
         {{SOC_PROCESSING_OUTPUT_CROP_PARAM, {1, 0, 0, 16, 8, 16, 8}}},
         {.width = 32, .height = 16},
         {.width = 16, .height = 8},
         {72, 79, 120, 127},
         {72, 79, 120, 127}},
        {"an extended output has a window of its own",
         0,
         {{SOC_PROCESSING_EXTENDED_CROP_PARAM, right}},
         {.width = 16, .height = 8},
         {.width = 8, .height = 8, .direction = SOC_TURN_180},
         {0, 15, 112, 127},
         {127, 120, 15, 8}},
        {"windows end with the picture",
         0,
         {{SOC_PROCESSING_PATH_CROP_PARAM, tooWide}, {SOC_PROCESSING_EXTENDED_CROP_PARAM, empty}},
         {.width = 4, .height = 4},
         {.width = 4, .height = 4},
         {76, 79, 124, 127},
         {76, 79, 124, 127}},
        {"mode 0 is no window",
         0,
         {{SOC_PROCESSING_PATH_CROP_PARAM, off}},
         {.width = 16, .height = 8},
         {.width = 16, .height = 8},
         {0, 15, 112, 127},
         {0, 15, 112, 127}},
    };

    SmallPicture small;
    // Both outputs stay open for all cases, so each case has to overwrite everything the one
    // before has set.
    u32 physical = open(0, 16, 8), extended = open(5, 16, 8);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        SOC_PROCESSING_INPUT input = {};
        input.direction = c.mirror;
        EXPECT_EQ(hd_videoproc_set(physical, SOC_PROCESSING_INPUT_PARAM, &input), 0);
        for (u32 parameter :
             {SOC_PROCESSING_INPUT_CROP_PARAM, SOC_PROCESSING_PATH_CROP_PARAM,
              SOC_PROCESSING_OUTPUT_CROP_PARAM, SOC_PROCESSING_EXTENDED_CROP_PARAM}) {
            // A zeroed record has mode 0, which clears a window left over from the previous case.
            Crop crop = {};
            for (const Record &record : c.crops)
                if (record.parameter == parameter)
                    crop = record.crop;
            // The extended window belongs to the extended path, the other three to the physical
            // one.
            u32 path = parameter == SOC_PROCESSING_EXTENDED_CROP_PARAM ? extended : physical;
            EXPECT_EQ(hd_videoproc_set(path, parameter, &crop), 0);
        }
        EXPECT_EQ(hd_videoproc_push_in_buf(physical, &small.frame, nullptr, 0), 0);
        // Physical first: the extended picture is made from the physical output, whose attributes
        // must be set by then. They are set after the push and still shape the result.
        for (u32 path : {physical, extended}) {
            SOC_PROCESSING_OUTPUT output = path == physical ? c.output : c.extended;
            // The table leaves depth at 0, and without it nothing can be pulled.
            output.depth = 1;
            set(path, output);
            SOC_VIDEO_FRAME frame = {};
            ASSERT_EQ(hd_videoproc_pull_out_buf(path, &frame, wait), 0);
            EXPECT_EQ(frame.width, output.width);
            EXPECT_EQ(frame.height, output.height);
            // The count of the pushed picture travels with it through both outputs.
            EXPECT_EQ(frame.frameCount, 77U);
            EXPECT_EQ(cornersOf(frame), path == physical ? c.corners : c.extendedCorners);
            EXPECT_EQ(hd_videoproc_release_out_buf(path, &frame), 0);
        }
    }
}

// A device keeps its newest camera picture, and its outputs use that one as long as it is fresh.
// The clock is moved by hand: 80 is still fresh, 250 is too old.
TEST_F(BoardProcessing, OutputsOfACameraShareOneCapture)
{
    bindCamera();
    u32 first = open(0, 160, 90), second = open(5, 90, 160);
    u64 last = pullCount(first);
    // The restart makes the path ask for a later picture than the one it has already given.
    EXPECT_GT(pullNewCount(first), last);
    EXPECT_EQ(hd_videoproc_stop(first), 0);
    EXPECT_EQ(board::memoryUse().unitBlocks, 1U) << "the newest picture stays for the others";
    EXPECT_EQ(hd_videoproc_start(first), 0);

    // Fresh enough, though the camera has a newer one by now. A busy machine may need more tries,
    // each after the pictures of the one before.
    EXPECT_TRUE(waitUntil([&] {
        // Makes the kept picture too old, so that the first output has to fetch a new one.
        board::advanceClock(250);
        u64 count = pullNewCount(first);
        // Short enough for the second output to be given the picture that the first has just
        // fetched.
        board::advanceClock(80);
        return pullNewCount(second) == count;
    }));
    last = pullNewCount(first);
    board::advanceClock(250);
    // A shared picture would bring the same count again; one captured after the jump of 250 is
    // more than four further on.
    EXPECT_GT(pullNewCount(second), last + 4) << "that picture was too old";
}

// After a pull the path already fetches the next picture. Memory use shows when it is there, and
// the clock jumps show whether a picture was taken before or after them.
TEST_F(BoardProcessing, ACamerasNextPictureIsReadyUntilThePathStops)
{
    bindCamera();
    const u32 path = open(0, 160, 90);
    const auto isReady = [] { return board::memoryUse().unitBlocks == 2; }; // beside the newest
    const u64 first = pullCount(path);
    // The clock must not move before the picture is there, or it could be taken after the jump and
    // spoil the comparison.
    ASSERT_TRUE(waitUntil(isReady));
    board::advanceClock(10'000);
    // Taken before the jump, so its count is close to the first one and not hundreds further.
    EXPECT_LT(pullCount(path), first + 250);
    ASSERT_TRUE(waitUntil(isReady));
    board::advanceClock(10'000);
    // The second ready picture is lost with the stop. The new one comes after both jumps, 20'000
    // in all, and so at least 500 pictures later.
    EXPECT_GE(pullNewCount(path), first + 500);
}

TEST_F(BoardProcessing, ALowerRateLeavesPicturesOut)
{
    SmallPicture small;
    // Both outputs belong to one device, so a push through either path reaches both.
    u32 all = open(0, 16, 8), some = open(1, 16, 8);
    set(some, {.width = 16, .height = 8, .ratio = 2 << 16 | 5, .depth = 1});
    std::vector<u64> given;
    for (u32 i = 1; i <= 10; i++) {
        small.frame.frameCount = i;
        EXPECT_EQ(hd_videoproc_push_in_buf(all, &small.frame, nullptr, 0), 0);
        // A wait of 0 is enough, since a pushed picture is there as soon as the push returns.
        EXPECT_EQ(pullCount(all, 0), i);
        if (u64 count = pullCount(some, 0))
            given.push_back(count);
    }
    // The ratio is 2 of 5, and a picture is given whenever count * 2 / 5 reaches the next whole
    // number: 6 / 5 at 3, 10 / 5 at 5, 16 / 5 at 8 and 20 / 5 at 10.
    EXPECT_EQ(given, (std::vector<u64>{3, 5, 8, 10}));

    // The newest four wait for a slow reader.
    for (u32 i = 11; i <= 16; i++) {
        small.frame.frameCount = i;
        EXPECT_EQ(hd_videoproc_push_in_buf(all, &small.frame, nullptr, 0), 0);
    }
    // Six were pushed without a pull. 11 and 12 had to make room, and the rest come out oldest
    // first.
    for (u32 i = 13; i <= 16; i++)
        EXPECT_EQ(pullCount(all, 0), i);
    EXPECT_EQ(pullCount(all, 0), 0U);
}

// One extended output feeds a second device and an encoder input at once. The encoder's side is
// played by nextProcessed, which says what size and rate it wants.
TEST_F(BoardProcessing, BoundUnitsTakePicturesInTheirOwnSize)
{
    bindCamera();
    u32 turned = open(5, 0, 0), rear = open(0, 90, 160, 1);
    // The extended output draws from physical output 0, which therefore has to run although its
    // path is not needed.
    open(0, 160, 90);
    set(turned, {.width = 90, .height = 160, .direction = SOC_TURN_90});
    EXPECT_EQ(hd_videoproc_bind(turned, inputId + step), 0);
    EXPECT_EQ(hd_videoproc_bind(turned, encoderInputId), 0);

    SOC_VIDEO_FRAME frame = {};
    // Kept across all calls, so that they count as one continuing reader.
    board::PicturePosition position;
    auto give = [&](const board::PictureWish &wish) {
        // Each picture comes with a block that the taker has to drop; && does so only if there was
        // one. The record stays readable for the checks below.
        return board::nextProcessed(encoderInputId, position, wish, frame) &&
               board::dropBlock(frame.block);
    };
    // The size wished for wins over the 90 x 160 set on the output.
    ASSERT_TRUE(give({64, 32}));
    EXPECT_EQ(frame.width, 64U);
    EXPECT_EQ(frame.height, 32U);
    EXPECT_TRUE(waitUntil([&] {
        board::advanceClock(250);
        // An empty wish asks for the output's own size. Equal counts prove that both readers got
        // the same capture; another try is needed when the camera moves on in between.
        return give({}) && pullNewCount(rear) == frame.frameCount;
    })) << "one capture through two devices";
    EXPECT_EQ(frame.width, 90U);
    EXPECT_EQ(frame.height, 160U);
    EXPECT_EQ(pullCount(turned, 0), 0U) << "without depth nothing can be pulled";

    // One picture of a thousand, written like the output's ratio: how many above, of how many
    // below.
    constexpr u32 oneOfThousand = 1 << 16 | 1000;
    // Lets more than a thousand camera pictures go by, so that one is due at once. The call right
    // after it then finds none.
    board::advanceClock(40'000);
    EXPECT_TRUE(give({0, 0, oneOfThousand}));
    EXPECT_FALSE(give({0, 0, oneOfThousand}));

    // One call removes both bindings, so the encoder and the second device both run dry.
    EXPECT_EQ(hd_videoproc_unbind(turned), 0);
    EXPECT_FALSE(give({}));
    EXPECT_EQ(pullNewCount(rear, 0), 0U);
}

TEST_F(BoardProcessing, AnswersAsCallersExpect)
{
    u32 path = 0;
    EXPECT_EQ(hd_videoproc_open(0, controlId, &path), 0);
    // Reset to show that the second open still writes the path, although it answers that it is
    // already open.
    path = 0;
    EXPECT_EQ(hd_videoproc_open(0, controlId, &path), SOC_PROCESSING_IS_OPEN);
    EXPECT_EQ(path, controlId);
    SOC_PROCESSING_CTRL ctrl = {SOC_PROCESSING_SHDR, 1};
    EXPECT_EQ(hd_videoproc_get(path, HD_VIDEOPROC_PARAM_CTRL, &ctrl), 0);
    // The get has overwritten the function that was asked with.
    EXPECT_EQ(ctrl.function, 0U);
    u32 output = open(1, 16, 8);
    // Three refusals: a control parameter on an output path, the extended record on a physical
    // output, and an unknown number.
    EXPECT_EQ(hd_videoproc_set(output, HD_VIDEOPROC_PARAM_CTRL, &ctrl), -1);
    EXPECT_EQ(hd_videoproc_set(output, SOC_PROCESSING_EXTENDED_PARAM, &ctrl), -1);
    EXPECT_EQ(hd_videoproc_set(output, 99, &ctrl), -1);

    EXPECT_EQ(hd_videoproc_stop(output), 0);
    EXPECT_EQ(hd_videoproc_stop(output), SOC_PROCESSING_NOT_STARTED);
    SmallPicture small;
    // One more than an output lends at a time.
    SOC_VIDEO_FRAME frames[9] = {};
    EXPECT_EQ(hd_videoproc_push_in_buf(output, &small.frame, nullptr, 0), 0);
    EXPECT_EQ(hd_videoproc_pull_out_buf(output, frames, 0), -56) << "it stands";
    EXPECT_EQ(hd_videoproc_start(output), 0);
    // -56 means that no picture waits. The push before was accepted, but a standing output does
    // not collect, and starting it does not bring the picture back.
    EXPECT_EQ(hd_videoproc_pull_out_buf(output, frames, 0), -56) << "it came before the start";
    EXPECT_EQ(hd_videoproc_push_in_buf(output, &small.frame, nullptr, 0), 0);
    for (u32 i = 0; i < 8; i++) {
        EXPECT_EQ(hd_videoproc_pull_out_buf(output, &frames[i], 0), 0);
        // Keeps a picture waiting after each pull, so that the ninth pull fails for want of a free
        // loan and not of a picture.
        EXPECT_EQ(hd_videoproc_push_in_buf(output, &small.frame, nullptr, 0), 0);
    }
    EXPECT_EQ(hd_videoproc_pull_out_buf(output, &frames[8], 0), -1) << "all are lent";
    EXPECT_EQ(hd_videoproc_release_out_buf(output, &frames[0]), 0);
    // The picture that could not be lent was not lost; one release is enough to get it.
    EXPECT_EQ(hd_videoproc_pull_out_buf(output, &frames[8], 0), 0);

    u32 behindDecoder = open(0, 16, 8, 1);
    EXPECT_EQ(hd_videodec_bind(0x23000001, inputId + step), 0);
    // With a decoder bound in front, the answer is neither -56 nor -1, so callers can tell this
    // case apart.
    EXPECT_EQ(hd_videoproc_pull_out_buf(behindDecoder, frames, 0), -15);
}

// Frames handed over with a push are drawn into directly, the first for output 0, the next for
// output 1, and so on. Each output places its picture in its window and leaves the rest of the
// frame as it was.
TEST_F(BoardProcessing, DrawsIntoTheCallersMemory)
{
    SmallPicture small;
    u32 paths[2] = {open(0, 0, 0), open(2, 0, 0)}; // output 1 stands
    auto shown = [](u32 x, u32 y, u32 width, u32 height) {
        return SOC_PROCESSING_OUTPUT{
            .depth = 1, .window = {x, y, width, height}, .background = {32, 16}};
    };
    set(paths[0], shown(8, 4, 16, 8));
    set(paths[1], shown(0, 0, 32, 16));
    // This window cuts the finished 32 x 16 picture, so only its lower eight lines are drawn.
    const SOC_PROCESSING_CROP lower = {1, 0, 0, 0, 8, 32, 8};
    EXPECT_EQ(hd_videoproc_set(paths[1], SOC_PROCESSING_OUTPUT_CROP_PARAM, &lower), 0);

    SOC_VIDEO_FRAME frames[3] = {};
    board::Picture pictures[3];
    for (u32 i = 0; i < 3; i++) {
        pictures[i] = *board::makeFrame(frames[i], {34, 16, 0, 0});
        // 200 lies above the 127 that the small picture reaches, and so marks pixels that nobody
        // has drawn.
        for (u32 y = 0; y < 16; y++)
            std::fill_n(pictures[i].planes[0].line(y), 34, 200);
        // The frames form a list in the order of the outputs, and the null pointer ends it.
        frames[i].next = i < 2 ? &frames[i + 1] : nullptr;
    }
    ASSERT_EQ(hd_videoproc_push_in_buf(paths[0], &small.frame, frames, 0), 0);
    auto at = [&](u32 frame, u32 x, u32 y) { return pictures[frame].planes[0].line(y)[x]; };
    EXPECT_EQ(at(0, 8, 4), 0);
    // The window's last pixel: 8 + 16 - 1 across and 4 + 8 - 1 down.
    EXPECT_EQ(at(0, 23, 11), 127);
    for (auto [x, y] : {std::pair(7, 4), {24, 4}, {8, 3}, {8, 12}})
        EXPECT_EQ(at(0, x, y), 200) << x << ", " << y;
    // Output 1 was not started, yet it uses up its place in the list.
    EXPECT_EQ(at(1, 8, 4), 200);
    EXPECT_EQ(at(2, 0, 7), 200) << "cut off";
    EXPECT_EQ(at(2, 0, 8), 64);
    EXPECT_EQ(at(2, 31, 15), 127);

    SOC_VIDEO_FRAME pulled = {};
    ASSERT_EQ(hd_videoproc_pull_out_buf(paths[1], &pulled, 0), 0);
    // The pull hands out the caller's own memory and not a copy. Its width is that of the
    // background, 32, and not the frame's 34.
    EXPECT_EQ(pulled.phyAddr[0], frames[2].phyAddr[0]);
    EXPECT_EQ(pulled.width, 32U);
    EXPECT_EQ(pulled.frameCount, 77U);
    EXPECT_EQ(hd_videoproc_release_out_buf(paths[1], &pulled), 0);
    EXPECT_TRUE(board::blockPhyAddr(frames[2].block)) << "it stays the caller's";
    EXPECT_EQ(hd_videoproc_pull_out_buf(paths[1], &pulled, 0), -56);

    set(paths[0], shown(8, 4, 0, 8));
    EXPECT_EQ(hd_videoproc_push_in_buf(paths[0], &small.frame, frames, 0), 0) << "without area";
    set(paths[0], shown(20, 4, 16, 8));
    // 20 + 16 is 36, and the frame is 34 wide.
    EXPECT_EQ(hd_videoproc_push_in_buf(paths[0], &small.frame, frames, 0), -1) << "past the frame";
    EXPECT_EQ(hd_videoproc_pull_out_buf(paths[0], &pulled, 0), -56);
}

} // namespace
