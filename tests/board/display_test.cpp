// The simulated displays: what somebody in front of them sees. And the library that brightens
// faces.
#include "board/display/control.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <filesystem>
#include <fstream>

#include "board/device/control.h"
#include "board/memory/blocks.h"
#include "board/memory/control.h"
#include "board/memory/picture.h"
#include "picture/bmp.h"
#include "soc/face_enhancement.h"
#include "soc/start.h"

namespace {

constexpr u32 width = 32, height = 16; // of pushed pictures
constexpr u8 ground = 40, mark = 200;

/** A picture with a mark in its top left corner. */
class MarkedPicture {
public:
    // The frame gets a block of its own here, which the destructor drops; the picture's planes are
    // written through the view that makeFrame returns.
    MarkedPicture()
    {
        auto picture = board::makeFrame(frame, {width, height, 0, 0});
        // The inner fill returns the place after its 8 pixels, and the outer one goes on from
        // there with the other 24. Rows 0 to 3 get the mark, which makes it 8 by 4.
        for (u32 y = 0; y < height; y++)
            std::fill_n(std::fill_n(picture->planes[0].line(y), 8, y < 4 ? mark : ground),
                        width - 8, ground);
        // NV12 has half as many chroma rows as luma rows, but they are as long, since two chroma
        // bytes serve two columns. 128 is neutral.
        for (u32 y = 0; y < height / 2; y++)
            std::fill_n(picture->planes[1].line(y), width, 128);
    }
    ~MarkedPicture() { board::dropBlock(frame.block); }
    SOC_VIDEO_FRAME frame = {};
};

class Display : public testing::Test {
protected:
    // Opens the control path, the picture path and the first mask's path but starts none, so that
    // a test can also push to a path that stands.
    Display()
    {
        hd_videoout_init();
        EXPECT_EQ(hd_videoout_open(0, 0x2100FFFF, &control), 0);
        EXPECT_EQ(hd_videoout_open(0x21000100, 0x21000001, &path), 0);
        EXPECT_EQ(hd_videoout_open(0x21000100, SOC_FIRST_MASK, &maskPath), 0);
    }

    // The input record gives the size before the turn, the window the place on the panel after it.
    // The turning test calls this again on a path that already runs, so new records must take
    // effect there too.
    void start(u32 direction, SOC_OUTPUT_WINDOW window)
    {
        SOC_OUTPUT_INPUT input = {width, height, SOC_FORMAT_NV12, direction};
        EXPECT_EQ(hd_videoout_set(path, SOC_OUTPUT_INPUT_PARAM, &input), 0);
        EXPECT_EQ(hd_videoout_set(path, SOC_OUTPUT_WINDOW_PARAM, &window), 0);
        EXPECT_EQ(hd_videoout_start(path), 0);
    }

    // The picture drops its block on return, yet tests read the panel afterwards, so what is shown
    // can't depend on this object.
    i32 push()
    {
        MarkedPicture picture;
        return hd_videoout_push_in_buf(path, &picture.frame, nullptr, 1000);
    }

    u32 control = 0, path = 0, maskPath = 0;
};

u8 lumaAt(const board::PanelPicture &picture, u32 x, u32 y)
{
    return picture.pixels[y * picture.width + x];
}

} // namespace

// Turned first, then the masks, then both mirrored.
TEST_F(Display, ShowsPicturesTurnedThenMaskedThenMirrored)
{
    SOC_MASK box = {0xFFFF00, 2, 4, 4, 2, 4, 2, 2, 2};
    ASSERT_EQ(vendor_videoout_set(maskPath, SOC_MASK_ITEM, &box), 0);
    ASSERT_EQ(hd_videoout_start(maskPath), 0);
    struct {
        u32 direction;
        // A quarter turn swaps the sides: the picture of 32 by 16 fills a panel of 16 by 32.
        u32 panelWidth, panelHeight;
        // After SOC_TURN_90 the mark's 4 rows are columns 12 to 15 and its 8 columns are rows 0 to
        // 7, so 14, 1 lies inside.
        u32 markX, markY; // inside the mark
        // Unmirrored, the box reaches from column 2 to 11 and from row 4 to 13, whatever the turn.
        // Mirrored, its left edge is 31 - 11 = 20 on the wide panel and 15 - 11 = 4 on the narrow
        // one; upside down, its top is 15 - 13 = 2.
        u32 boxX, boxY;   // its top left corner
    } const cases[] = {
        {0, 32, 16, 1, 1, 2, 4},
        {SOC_TURN_90, 16, 32, 14, 1, 2, 4},
        {SOC_TURN_270, 16, 32, 1, 30, 2, 4},
        {SOC_MIRROR_X, 32, 16, 30, 1, 20, 4},
        {SOC_TURN_90 | SOC_MIRROR_X, 16, 32, 1, 1, 4, 4},
        {SOC_TURN_180 | SOC_MIRROR_Y, 32, 16, 30, 1, 2, 2},
    };
    for (const auto &test : cases) {
        start(test.direction, {1, 0, 0, test.panelWidth, test.panelHeight, 0});
        ASSERT_EQ(push(), 0);
        const board::PanelPicture panel = board::panel(0);
        ASSERT_EQ(panel.width, test.panelWidth);
        ASSERT_EQ(panel.height, test.panelHeight);
        EXPECT_EQ(lumaAt(panel, test.markX, test.markY), mark) << std::hex << test.direction;
        // Begin at the far edges, so a box that isn't drawn leaves the panel's size here and fails
        // the checks. Only the box reaches 255; mark and ground are 200 and 40.
        u32 left = panel.width, top = panel.height;
        for (u32 y = 0; y < panel.height; y++)
            for (u32 x = 0; x < panel.width; x++)
                if (lumaAt(panel, x, y) == 255) {
                    left = std::min(left, x);
                    top = std::min(top, y);
                }
        EXPECT_EQ(left, test.boxX) << std::hex << test.direction;
        EXPECT_EQ(top, test.boxY) << std::hex << test.direction;
    }
}

TEST_F(Display, IsBlackWhileItStandsOrSleeps)
{
    EXPECT_EQ(push(), -1) << "not started";
    // The window begins at column 8. Panel column 9 is thus column 1 of the picture, inside the
    // mark, and panel column 1 stays black.
    start(0, {1, 8, 0, width, height, 0});
    EXPECT_EQ(push(), 0);
    EXPECT_EQ(lumaAt(board::panel(0), 9, 1), mark) << "where the window lies";
    EXPECT_EQ(lumaAt(board::panel(0), 1, 1), 0);

    EXPECT_EQ(vendor_videoout_set(0, SOC_STANDBY_ITEM, nullptr), 0);
    EXPECT_EQ(push(), 0) << "the channels go on";
    // The push during standby succeeds but doesn't count as shown, so the count stays at the one
    // before it.
    EXPECT_EQ(board::displayState(0).shownCount, 1U);
    EXPECT_EQ(lumaAt(board::panel(0), 9, 1), 0);
    EXPECT_EQ(vendor_videoout_set(0, SOC_WAKE_ITEM, nullptr), 0);
    // Waking brings the picture back without another push.
    EXPECT_EQ(lumaAt(board::panel(0), 9, 1), mark);

    EXPECT_EQ(hd_videoout_stop(path), 0);
    EXPECT_EQ(lumaAt(board::panel(0), 9, 1), 0);
    EXPECT_EQ(push(), -1);
    EXPECT_EQ(board::shownPicture(0).width, width) << "the last one stays known";
}

TEST_F(Display, RefusesRecordsOfOtherPaths)
{
    SOC_OUTPUT_SIZE largest = {};
    EXPECT_EQ(hd_videoout_get(control, SOC_OUTPUT_LARGEST_PARAM, &largest), 0);
    EXPECT_EQ(largest.width, 1920U);
    EXPECT_EQ(largest.height, 1080U);
    SOC_OUTPUT_MODE mode = {SOC_OUTPUT_HDMI, 0, 34};
    EXPECT_EQ(hd_videoout_set(control, SOC_OUTPUT_MODE_PARAM, &mode), 0);
    EXPECT_EQ(board::displayState(0).mode.mode, 34U);
    // The mode belongs to the control path and is refused on a picture path. The largest size can
    // be read from the control path but not set.
    EXPECT_EQ(hd_videoout_set(path, SOC_OUTPUT_MODE_PARAM, &mode), -1);
    EXPECT_EQ(hd_videoout_set(control, SOC_OUTPUT_LARGEST_PARAM, &largest), -1);
    EXPECT_EQ(hd_videoout_start(control), -1);
    SOC_MASK box = {};
    EXPECT_EQ(vendor_videoout_set(0, SOC_MASK_ITEM, &box), -1) << "a path is wanted";
    EXPECT_EQ(vendor_videoout_set(path, SOC_STANDBY_ITEM, nullptr), -1) << "a display is wanted";
}

TEST_F(Display, SavesWhatItShowsWhereTheSceneAsksForIt)
{
    // The process number keeps test runs at the same time out of each other's folder.
    const std::filesystem::path folder = "/tmp/panel-" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::string scene = folder / "panel.scene";
    std::ofstream(scene) << "panel " << folder.string() << "\n";
    // Set before the first push, as the scene's "panel" line names the folder that the picture is
    // saved to.
    setenv("BOARD_SCENE", scene.c_str(), 1);
    board::hardware().displays[0].rotation = 1; // mounted on its side: people see it upright

    start(0, {1, 0, 0, width, height, 0});
    EXPECT_EQ(push(), 0);
    const auto read = [&] {
        std::ifstream file(folder / "display0.bmp", std::ios::binary);
        return std::vector<u8>(std::istreambuf_iterator<char>(file), {});
    };
    const std::vector<u8> bmp = read();
    std::vector<u8> pixels(width * height * 3 / 2);
    u32 readWidth = 0, readHeight = 0;
    ASSERT_EQ(dsp::decodeBmp(bmp, pixels, &readWidth, &readHeight), 0);
    // The saved picture is upright, so its width is the 16 rows of the panel. The quarter turn
    // takes the mark from the top left to the top right corner, pixel 15 of the first row.
    EXPECT_EQ(readWidth, height);
    // The colours went to the BMP and back, so rounding may move them a little.
    EXPECT_NEAR(pixels[height - 1], mark, 2);
    EXPECT_NEAR(pixels[0], ground, 2);

    MarkedPicture black;
    for (u32 y = 0; y < height; y++)
        std::fill_n(board::openPicture(black.frame)->planes[0].line(y), width, 0);
    board::advanceClock(1000);
    EXPECT_EQ(hd_videoout_push_in_buf(path, &black.frame, nullptr, 1000), 0);
    // The black picture was pushed without an error, but the file still holds the one before.
    EXPECT_EQ(read(), bmp) << "goes off";
    std::filesystem::remove_all(folder);
}

TEST(FaceEnhancement, BrightensTheRegion)
{
    FBE_ABILITY ability = {width, height};
    FBE_MEMORY memory = {};
    // The library works in memory that its caller provides, so room has to outlive the use of the
    // handle.
    ASSERT_EQ(ZOR_FBE_GetMemSize(&ability, &memory), FBE_SUCCESS);
    std::vector<u32> room(memory.size / sizeof(u32));
    memory.address = room.data();
    void *handle = nullptr;
    ASSERT_EQ(ZOR_FBE_Create(&ability, &memory, &handle, memory.address), FBE_SUCCESS);

    std::vector<u8> luma(width * height, 100);
    luma[width * 8 + 16] = 230;
    luma[width * 8 + 17] = 250;
    FBE_IN in = {};
    in.picture.luma = luma.data();
    in.picture.width = in.picture.pitch = width;
    in.picture.height = height;
    in.regionCount = 1;
    FBE_OUT out = {};
    auto process = [&] { return ZOR_FBE_Process(handle, &in, sizeof(in), &out, sizeof(out)); };
    EXPECT_EQ(process(), FBE_CANNOT_USE) << "no face yet";
    // Starts at 0.75 of the width and is 0.5 wide, so it would end at 1.25, outside the picture.
    // It is refused and the luma stays as it was.
    in.region = {0.75, 0.5, 0.5, 0.5};
    EXPECT_EQ(process(), FBE_CANNOT_USE);
    EXPECT_EQ(luma[width * 8 + 24], 100);

    FBE_CONFIG config = {FBE_WHITE_LEVEL, 10};
    EXPECT_EQ(ZOR_FBE_SetConfig(handle, FBE_SET_KEY, &config, sizeof(config)), FBE_SUCCESS);
    // In pixels the region starts at column 16 and row 8. Column 15 and row 7 lie just outside and
    // must stay at 100.
    in.region = {0.5, 0.5, 0.5, 0.5};
    EXPECT_EQ(process(), FBE_SUCCESS);
    EXPECT_EQ(luma[width * 8 + 24], 140);
    // Bright pixels gain less: 100 rises by 40, 230 only to 235.
    EXPECT_EQ(luma[width * 8 + 16], 235);
    EXPECT_EQ(luma[width * 8 + 17], 250) << "never darker";
    EXPECT_EQ(luma[width * 8 + 15], 100);
    EXPECT_EQ(luma[width * 7 + 24], 100);
}
