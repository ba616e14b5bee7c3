// Framebuffers into which the host draws, and what appears on the display.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "board/device/control.h"
#include "display/fb_drv.h"
#include "dsp/display.h"
#include "tests/support/screen.h"
#include "tests/support/stream_reader.h"
#include "tests/support/test_host.h"

namespace {

// Differs from white, which is transparent in a cursor, and from the interface colours 1 and 2.
constexpr u32 ink = 0xFF204060;

// One entry, everything else zero. The host fills in the addresses when the mapping succeeds.
HAL_FB_ATTR ask(u32 width, u32 height, u32 bitsPerPixel = 32)
{
    HAL_FB_ATTR attr = {};
    attr.count = 1;
    attr.entries[0].width = width;
    attr.entries[0].height = height;
    attr.entries[0].bitsPerPixel = bitsPerPixel;
    return attr;
}

/** A host with a mapped framebuffer. */
class Framebuffer : public testing::Test {
protected:
    /** Maps it and answers where the host draws. */
    u32 *map(u32 fb, u32 width, u32 height)
    {
        // The command writes its answer into attr, so it has to be a variable here. Addresses come
        // back as 32-bit numbers.
        HAL_FB_ATTR attr = ask(width, height);
        EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, fb, attr), 0);
        return reinterpret_cast<u32 *>(attr.entries[0].appVirAddr);
    }

    i32 refresh(u32 fb, u32 rotate = 0)
    {
        return host.send(HOST_CMD_DISP_FB_FRESH, fb, DISP_FB_FRESH_PRM{0, rotate});
    }

    TestHost host{108};
    // Exactly one picture of 64 x 48 with 4 bytes a pixel, 12288 bytes. One more row is already
    // too much, which the test of refusals uses.
    Screen screen{64 * 48 * 4};
};

} // namespace

TEST_F(Framebuffer, ShowsWhatTheHostDrawsTurnedAsAsked)
{
    constexpr u32 width = 64, height = 48;
    u32 *drawn = map(0, width, height);
    // Each pixel has a value of its own, so one that lands in the wrong place is noticed.
    for (u32 i = 0; i < width * height; i++)
        drawn[i] = 0xFF000000 + i;
    for (u32 rotate = 0; rotate < 4; rotate++) {
        ASSERT_EQ(refresh(0, rotate), 0);
        // A quarter turn makes the rows of the panel 48 pixels long instead of 64.
        const u32 panelWidth = rotate % 2 ? height : width;
        u32 wrong = 0;
        for (u32 y = 0; y < height; y++)
            for (u32 x = 0; x < width; x++) {
                // Where pixel (x, y) lands for each rotation. The first pixel goes to (0, 0), (47,
                // 0), (63, 47) and (0, 63); the last of these is index 63 * 48 = 3024.
                const u32 places[4][2] = {{x, y},
                                          {height - 1 - y, x},
                                          {width - 1 - x, height - 1 - y},
                                          {y, width - 1 - x}};
                const auto [panelX, panelY] = places[rotate];
                // Counted, so that a wrong rotation gives one failure and not up to 3072.
                wrong += screen.pixels[panelY * panelWidth + panelX] != drawn[y * width + x];
            }
        EXPECT_EQ(wrong, 0U) << rotate;
        EXPECT_EQ(g_stFbCommon[0].disprotation, rotate % 2);
    }
    EXPECT_EQ(refresh(0, 4), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_FRESH, 0), -1);
    // The loop ended with rotation 3, which left disprotation at 1. A refresh whose copy fails
    // must not set it to 0, because the cursor is placed by it.
    board::failNext("hd_gfx_copy");
    EXPECT_EQ(refresh(0), -1);
    EXPECT_EQ(g_stFbCommon[0].disprotation, 1U) << "the last picture is still there, on its side";
}

// The cursor stands as far from the corner as it is wide and high; white is transparent.
TEST_F(Framebuffer, DrawsTheCursorOverTheInterface)
{
    constexpr u32 width = 64, height = 48, size = 8;
    u32 *cursor = map(1, size, size);
    std::fill_n(cursor, size * size, 0xFFFFFFFF);
    cursor[0] = ink;
    // The cursor is mapped, but framebuffer 0 is not yet.
    EXPECT_EQ(refresh(1), -1) << "nothing to draw over";

    u32 *interface = map(0, width, height);
    for (u32 rotate : {0, 1}) {
        const u32 panelWidth = rotate ? height : width;
        // The cursor's first pixel is at (8, 8): index 8 * 64 + 8 = 520, or 8 * 48 + 8 = 392 when
        // the interface is turned. The cursor itself is not turned, so the same checks hold for
        // both.
        const volatile u32 *corner = screen.pixels + size * panelWidth + size;
        // The second colour shows that the cursor restores what the latest refresh put under it,
        // not what it saved in the round before.
        for (u32 colour : {1, 2}) {
            std::fill_n(interface, width * height, colour);
            ASSERT_EQ(refresh(0, rotate), 0);
            cursor[0] = ink;
            cursor[size * size - 1] = 0xFFFFFFFF;
            ASSERT_EQ(refresh(1), 0);
            EXPECT_EQ(corner[0], ink);
            EXPECT_EQ(corner[1], colour);
            // What lay under it comes back, nothing else.
            cursor[0] = 0xFFFFFFFF;
            // Now only the opposite corner of the cursor has ink. It appears at (15, 15), seven
            // rows and seven columns from the first pixel.
            cursor[size * size - 1] = ink;
            ASSERT_EQ(refresh(1), 0);
            EXPECT_EQ(corner[0], colour);
            EXPECT_EQ(corner[(size - 1) * panelWidth + size - 1], ink);
            u32 changed = 0;
            // Compares the whole screen, so a background that was restored in the wrong place is
            // found as well. The one difference is the ink.
            for (u32 i = 0; i < width * height; i++)
                changed += screen.pixels[i] != colour;
            EXPECT_EQ(changed, 1U) << rotate;
        }
    }

    // A new interface is not turned before its first refresh.
    map(0, width, height / 2);
    // The rounds before ended with rotation 1. If that outlived the new mapping, the cursor would
    // be placed with rows of 48 pixels and miss index 15 * 64 + 15 = 975.
    ASSERT_EQ(refresh(1), 0);
    EXPECT_EQ(screen.pixels[(2 * size - 1) * width + 2 * size - 1], ink);
}

TEST_F(Framebuffer, IsKeptOrReplacedByTheNextMapping)
{
    HAL_FB_ATTR first = ask(64, 48);
    ASSERT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, first), 0);
    // There are two buffers: the host draws into the one at appPhyAddr, and a refresh copies it to
    // the display's at devPhyAddr.
    EXPECT_EQ(first.entries[0].devPhyAddr, screen.phyAddr());
    EXPECT_EQ(first.entries[0].appPhyAddr, g_stFbCommon[0].appPa);
    *reinterpret_cast<u32 *>(first.entries[0].appVirAddr) = ink;

    // The same size again gives the same buffer with its contents, so what the host has drawn is
    // not lost.
    HAL_FB_ATTR again = ask(64, 48);
    ASSERT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, again), 0);
    EXPECT_EQ(again.entries[0].appVirAddr, first.entries[0].appVirAddr);
    EXPECT_EQ(*reinterpret_cast<u32 *>(again.entries[0].appVirAddr), ink);

    // Both entries are one framebuffer: the last one holds.
    HAL_FB_ATTR two = ask(32, 16);
    // Of 32 x 16 and 64 x 32 the second decides the size, 8192 bytes, and both entries get the
    // address of that one buffer.
    two.count = 2;
    two.entries[1] = ask(64, 32).entries[0];
    ASSERT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, two), 0);
    EXPECT_EQ(g_stFbCommon[0].appSize, 64U * 32 * 4);
    for (const HAL_FB_ATTR::Entry &entry : two.entries)
        EXPECT_EQ(entry.appVirAddr, reinterpret_cast<u32>(g_stFbCommon[0].appVa));

    // A refused mapping leaves the earlier one in use, which the refresh after it proves.
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, ask(64, 32, 16)), -1);
    EXPECT_EQ(refresh(0), 0) << "the host's buffer is still there";

    // The second round finds nothing mapped and still succeeds; a refresh is what fails then.
    for (u32 i = 0; i < 2; i++)
        EXPECT_EQ(host.send(HOST_CMD_DISP_FB_UMAP, 0), 0);
    EXPECT_EQ(refresh(0), -1);
}

TEST_F(Framebuffer, RefusesWhatDoesNotFit)
{
    // The count may be 1 or 2, so 0 and 3 are the nearest wrong ones.
    HAL_FB_ATTR none = ask(64, 48), three = none;
    none.count = 0;
    three.count = 3;
    // The large sizes wrap in 32 bits: 0x10000 * 0x10000 and 0x8000 * 0x8000 * 4 are both 2^32,
    // which leaves 0. A check of the wrapped product would let them pass as small.
    for (const HAL_FB_ATTR &attr :
         {none, three, ask(0, 48), ask(64, 0), ask(64, 48, 0), ask(64, 49), ask(0x10000, 0x10000),
          ask(0x8000, 0x8000), ask(0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF)})
        EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, attr), -1) << attr.entries[0].width;
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 1, ask(0x8000, 0x8000)), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0), -1);
    // Only 0, the interface, and 1, the cursor, exist.
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 2, ask(64, 48)), -1);
    EXPECT_EQ(g_stFbCommon[0].DevMMAP, 0U);

    // No descriptor stays behind, whether it works or not.
    auto descriptors = [] {
        // Listing the directory opens a descriptor itself. It is part of both counts and so
        // cancels out.
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    const auto before = descriptors();
    // The failing mapping comes first, as it leaves by another way than the one that succeeds.
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, ask(64, 49)), -1);
    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_MMAP, 0, ask(64, 48)), 0);
    EXPECT_EQ(descriptors(), before);
}

TEST_F(Framebuffer, IsWrittenIntoPictureFiles)
{
    constexpr u32 width = 64, height = 48;
    u32 *drawn = map(0, width, height);
    // At most 3071 * 5 = 15355, so the top byte is 0 and the comparison under the mask 0xFFFFFF
    // loses nothing.
    for (u32 i = 0; i < width * height; i++)
        drawn[i] = i * 5;
    // Turned by a quarter, so the picture of the display and that of the host differ in shape and
    // cannot be mixed up.
    ASSERT_EQ(refresh(0, 1), 0);
    ASSERT_EQ(host.send(HOST_CMD_DISP_FB_SNAP, 0), 0);

    auto expectFile = [](const char *name, u32 width, u32 height, const volatile u32 *pixels) {
        std::ifstream file(board::machinePath("/home/config/dspdata/") + name, std::ios::binary);
        const std::vector<u8> bytes(std::istreambuf_iterator<char>(file), {});
        // A BMP has 54 bytes of headers, then 4 bytes a pixel without padding: 54 + 12288 = 12342.
        EXPECT_EQ(bytes.size(), 54 + width * height * 4);
        const test::BmpPicture picture = test::streamReader().decodeBmp(bytes);
        EXPECT_EQ(picture.width, width);
        EXPECT_EQ(picture.height, height);
        u32 wrong = 0;
        for (u32 i = 0; i < picture.pixels.size(); i++)
            wrong += (picture.pixels[i] & 0xFFFFFF) != pixels[i];
        EXPECT_EQ(wrong, 0U);
    };
    // The first file holds what the display shows, on its side as 48 x 64; the second holds the
    // host's drawing as it was made.
    expectFile("Fb_devNO0_48x64.bmp", height, width, screen.pixels);
    expectFile("Src_Fb_devNO0_64x48.bmp", width, height, drawn);
}
