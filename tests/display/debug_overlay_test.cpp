// The debug overlay, read back from the display.
#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "analytics/cd_drv.h"
#include "analytics/md_drv.h"
#include "display/fb_drv.h"
#include "display/framebuffer/fb_osd_lines.h"
#include "dsp/display.h"
#include "dsp/encode.h"
#include "dsp/osd.h"
#include "face/dfr_buffer.h"
#include "platform/text.h"
#include "playback/vdec_drv.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "tests/support/screen.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using Lines = std::vector<std::string>;

// The exact value of a text pixel until FbOsd_tskSetAttribute asks for white. lineAt compares all
// 32 bits, so a change in the top byte alone would make every line unreadable.
constexpr u32 black = 0xF0000000;

class OverlayHost : public TestHost {
public:
    // Characters have 16 font bytes, one for each row, so 'A' (65) fills bytes 1040 to 1055 with
    // 65. The screen has to be as large as the largest size that a test maps later, because map
    // does not enlarge it.
    OverlayHost(u32 boardType, u32 width, u32 height)
        : TestHost(boardType), screen(width * height * 4)
    {
        // Each row of a glyph is its code, so that text can be read again.
        for (u32 i = 0; i < sizeof(para.fontAscLib); i++)
            para.fontAscLib[i] = static_cast<u8>(i / 16);
        map(width, height);
    }

    // Can be called again with another size. It also changes the width and height by which at,
    // lineAt and linesAt read, so mapping past this method would make them read the wrong pixels.
    void map(u32 width, u32 height)
    {
        HAL_FB_ATTR attr = {};
        attr.count = 1;
        attr.entries[0].width = width_ = width;
        attr.entries[0].height = height_ = height;
        attr.entries[0].bitsPerPixel = 32;
        EXPECT_EQ(send(HOST_CMD_DISP_FB_MMAP, 0, attr), 0);
    }

    /** As somebody in front of the display sees it, whose panel may hang on its side. */
    u32 at(u32 x, u32 y) const
    {
        // On a turned panel a row of memory is a column of the picture. With 1024 x 600 the
        // viewer's corner (0, 0) is pixel 599, and (1, 0) is one row of 600 further, pixel 1199.
        return BoardTypeParse_DispRotation() == 1 ? screen.pixels[x * height_ + height_ - 1 - y]
                                                  : screen.pixels[y * width_ + x];
    }

    // Reads only the pixel row y, which is enough because all rows of a glyph are alike. The
    // leftmost of eight pixels is the highest bit: 'A' is 0x41, so pixels 1 and 7 of its cell have
    // the colour.
    std::string lineAt(u32 x, u32 y, u32 colour = black) const
    {
        std::string text;
        for (; x + 8 <= width_; x += 8) {
            u32 code = 0;
            for (u32 i = 0; i < 8; i++)
                code = code << 1 | (at(x + i, y) == colour);
            // A cell without a pixel of this colour ends the line. A space does not, since its
            // code 0x20 still sets one pixel.
            if (code == 0)
                break;
            text += static_cast<char>(code);
        }
        return text;
    }

    /** All lines from a place on downwards, each as far as its region reaches. */
    Lines linesAt(u32 x, u32 y, u32 colour = black) const
    {
        Lines lines;
        for (; y < height_; y += 16) {
            // Columns are 256 pixels wide, which is 32 characters of 8 pixels. lineAt would read
            // on into the next column if that one starts without a gap.
            std::string line = lineAt(x, y, colour).substr(0, 32);
            if (line.empty())
                break;
            lines.push_back(line);
        }
        return lines;
    }

    /** Waits until a region shows these lines, among others. */
    void expectLines(u32 x, u32 y, const Lines &expected) const
    {
        // Declared outside the lambda so that the failure message can print what the last attempt
        // read.
        Lines lines;
        // The overlay draws in its own time, so the display is read again until it matches. A line
        // counts only if it is there exactly once; an entry that was added twice instead of being
        // replaced therefore fails.
        bool isShown = waitUntil([&] {
            lines = linesAt(x, y);
            return std::ranges::all_of(
                expected, [&](auto &line) { return std::ranges::count(lines, line) == 1; });
        });
        EXPECT_TRUE(isShown) << testing::PrintToString(lines);
    }

    Screen screen;

private:
    u32 width_ = 0;
    u32 height_ = 0;
};

// Values go in as raw 32-bit patterns, and dataType decides how they are printed: a float has to
// be passed as its bits. There must be no more values than the entry's data array holds.
FBOSD_DATA_ENTRY entryOf(u32 region, const char *name, u32 dataType, std::vector<u32> values)
{
    FBOSD_DATA_ENTRY entry = {};
    entry.region = region;
    entry.nameType = FBOSD_STRING;
    dsp::copyText(entry.name, name);
    entry.dataType = dataType;
    entry.dataNum = static_cast<u32>(values.size());
    for (u32 i = 0; i < values.size(); i++)
        entry.data[i].number = values[i];
    return entry;
}

void put(const FBOSD_DATA_ENTRY &entry)
{
    EXPECT_EQ(FbOsd_PutIn(&entry), 0);
}

FBOSD_DATA_ENTRY textOf(u32 region, const char *name, const char *value)
{
    // The single 0 is there to make dataNum 1; the text is then written to the same first place.
    FBOSD_DATA_ENTRY entry = entryOf(region, name, FBOSD_STRING, {0});
    dsp::copyText(entry.data[0].text, value);
    return entry;
}

} // namespace

// The parameter is the board type. It decides by BoardTypeParse_DispRotation how at finds a pixel,
// so the expected lines can be the same for all boards.
class DebugOverlay : public testing::TestWithParam<u32> {};

// Eight regions stand in columns of 256 pixels; below a region of n lines one stays free.
TEST_P(DebugOverlay, ShowsTheStateOfAllModules)
{
    // 1024 / 256 gives four columns, so the first four regions stand at the top and the other four
    // below them.
    OverlayHost host(GetParam(), 1024, 600);
    host.para.viChnPrm[1].videoStandard = 1;
    ASSERT_EQ(host.start(), 0);
    // The first decoder is in state 1 and has H.265, which gives "chn0:c(1),plat_h265"; the zeros
    // of the second one give "chn1:c(0),plat".
    g_stVdecDrvStatus = {2, {{1, VDEC_KIND_PLAT_H265}, {0, 0}}};
    Cd_drvGetDrvCtrl()->dev[1].enable = 1;
    MD_DRV_CTRL &motion = *Mtd_drvGetDrvCtrl();
    // Only device 0 gets a context. Its level is read through the pointer as "0(5)", while device
    // 1, which is given none, shows -1.
    MTD_ALG_CTX context = {};
    context.level = 5;
    motion.algType = MD_ALG_MTD;
    motion.dayOrNight = 1;
    motion.dev[0].alg = &context;
    motion.dev[0].result = 12;
    motion.dev[0].enable = 1;
    Dfr_drvGetDrvInfo()->qsFilted = 1;

    ASSERT_EQ(FbOsd_tskCreat(), 0);
    EXPECT_EQ(FbOsd_tskCreat(), 0);
    host.expectLines(0, 0,
                     {"******INFO:SYS*********", "sys_cpu(%):12", "demo_cpu(%):9%", "demo_vsz:201m",
                      "ddr1 free:989855744", "ddr2 free:989855744", "ddr1 bd:util(23%),effic(71%)",
                      "ddr2 bd:util(23%),effic(71%)"});
    host.expectLines(
        256, 0,
        {"******INFO:VENC********", "wl-chn0:s(0),wh(1280*720)", "11.h264:gop(60):qua(30)"});
    host.expectLines(512, 0, {"******INFO:VI**********", "chn-N/P:0-P,1-N"});
    host.expectLines(768, 0, {"******INFO:VDEC********", "chn0:c(1),plat_h265", "chn1:c(0),plat"});

    // Measured on the display and not taken from the lists above, which name only lines that must
    // be among others. This has to come after the four waits, when the upper regions are filled.
    const Lines upper[] = {host.linesAt(0, 0), host.linesAt(256, 0), host.linesAt(512, 0),
                           host.linesAt(768, 0)};
    // A column whose upper region has 8 lines has its lower region at (8 + 1) * 16 = 144.
    const auto below = [&](u32 column) { return (upper[column].size() + 1) * 16; };
    // The rotation depends on the board type, so the expected text is built from the same source.
    const std::string turn = std::to_string(Cpld_getVoRotate(0));
    host.expectLines(0, below(0), {"******INFO:VO**********", "lcd_rotate:" + turn, "vo_fps:60"});
    host.expectLines(256, below(1), {"******INFO:AUDIO*******", "en<2>:loopBk(0),Kws(0)"});
    host.expectLines(512, below(2),
                     {"******INFO:MICRO*******", "MdInfo:alg(MTD),day", "chnLevel:0(5),1(-1)",
                      "chnResult:0(12),1(0)", "chnStatus:0(0),1(1)"});
    host.expectLines(768, below(3),
                     {"******INFO:DFR_COMMON**", "depthMod:close", "qsFilted(1):qsThresh(0.000)"});

    // A name that changes keeps its line.
    const size_t lineCount = host.linesAt(768, below(3)).size();
    // The flag is part of the entry's name, "qsFilted(1):", so the new text has to find its old
    // line by something other than the whole name. The unchanged line count shows that nothing was
    // added.
    Dfr_drvGetDrvInfo()->qsFilted = 0;
    host.expectLines(768, below(3), {"qsFilted(0):qsThresh(0.000)"});
    EXPECT_EQ(host.linesAt(768, below(3)).size(), lineCount);

    EXPECT_EQ(FbOsd_tskDelete(), 0);
    // Stopping an overlay that has stopped already succeeds, just as a second start does.
    EXPECT_EQ(FbOsd_tskDelete(), 0);
}

// The number itself becomes the end of the test's name, so one board can be chosen with a filter.
INSTANTIATE_TEST_SUITE_P(Boards, DebugOverlay, testing::Values(108, 100),
                         testing::PrintToStringParamName());

TEST(DebugOverlayText, LaysOutWhatItGets)
{
    OverlayHost host(108, 800, 600);
    // A Chinese character that looks like two letters.
    constexpr u32 number = (0xB0 - 0xA1) * 94 + 1;
    // Glyph 15 * 94 + 1 = 1411 belongs to the bytes B0 A2, the 1 being A2 - A1. It has 32 bytes,
    // two for each of 16 rows, so lineAt reads any of its rows as "AB".
    for (u32 row = 0; row < 16; row++)
        std::copy_n("AB", 2, host.para.fontGbkLib + number * 32 + row * 2);
    // Put in before the overlay runs, this entry is dropped although the call succeeds. The count
    // of eight lines further down would be nine if it had been kept.
    put(textOf(8, "early", "lost"));
    ASSERT_EQ(FbOsd_tskCreat(), 0);

    // Three columns, so the fourth region stands below the first one.
    EXPECT_TRUE(waitUntil([&] {
        return host.lineAt(0, static_cast<u32>(host.linesAt(0, 0).size() + 1) * 16)
            .starts_with("******INFO:VDEC********");
    }));

    // Spare region 8, 300 pixels from the right edge.
    const u32 x = 500, y = 320;
    // The first value counts from the right edge, 800 - 300 = 500, and the second from the top.
    // Sixteen lines end at 320 + 256 = 576, still inside the 600 rows.
    FBOSD_DATA_ENTRY place = entryOf(8, "", FBOSD_UNSIGNED, {300, y, 0, 0});
    place.kind = FBOSD_KIND_POSITION;
    put(place);
    put(textOf(8, "a name that is long", "1"));
    // The name before is the beginning of this one up to its last two letters, and still both keep
    // a line of their own.
    put(textOf(8, "a name that is longer", "2"));
    // 4000000000 does not fit into a signed number, so it comes out right only if it is printed as
    // unsigned.
    put(entryOf(8, "values", FBOSD_UNSIGNED, {7, 4'000'000'000, 9}));
    put(entryOf(8, "signed", FBOSD_SIGNED, {static_cast<u32>(-7)}));
    // These are the bits of 1.5 as an IEEE 754 single.
    put(entryOf(8, "real", FBOSD_FLOAT, {0x3FC00000}));
    // The name "NULL" stands for no name: the value is shown without name and colon.
    put(textOf(8, "NULL", "no name"));
    // Of the 31 digits 27 are left, as "wide:" takes 5 of the 32 characters.
    put(textOf(8, "wide", "0123456789012345678901234567890"));
    // Two characters of two bytes each, and each glyph is two cells wide, hence "ABAB".
    FBOSD_DATA_ENTRY chinese = textOf(8, "gb", "\xB0\xA2\xB0\xA2");
    chinese.dataType = FBOSD_WIDE_STRING;
    put(chinese);
    // An empty name or an empty text gives no line, yet FbOsd_PutIn answers 0 for both.
    put(textOf(8, "", "refused"));
    put(textOf(8, "refused", ""));
    host.expectLines(x, y,
                     {"a name that is long:1", "a name that is longer:2", "values:7,4000000000,9",
                      "signed:-7", "real:1.5000", "no name", "wide:012345678901234567890123456",
                      "gb:ABAB"});
    EXPECT_EQ(host.linesAt(x, y).size(), 8U);

    // A region has 16 lines: the next ones take turns on the last.
    for (char name = 'a'; name < 'k'; name++)
        put(textOf(8, std::string(1, name).c_str(), "x"));
    host.expectLines(x, y, {"g:x", "j:x"});
    EXPECT_EQ(host.linesAt(x, y).size(), 16U);

    // New characters take the new colour.
    const FBOSD_ATTR whiteText = {0, 0, 1};
    EXPECT_EQ(FbOsd_tskSetAttribute(&whiteText), 0);
    // The entry exists already on the fourth line, at y + 3 * 16, and changes there from a number
    // to a text. Its name is drawn again too, since the whole line reads as white.
    put(textOf(8, "signed", "white"));
    EXPECT_TRUE(waitUntil([&] { return host.lineAt(x, y + 48, 0xFFFFFFFF) == "signed:white"; }));

    // A larger line moves those below it down.
    gstOsdChnInfo.regions[8]->lines[0].scaleKind = FBOSD_SCALE_3;
    EXPECT_TRUE(waitUntil([&] { return host.lineAt(x, y + 48) == "a name that is longer:2"; }));
    // Row 47 is the last one of the enlarged line, and each font bit is three pixels wide. 'a' is
    // 0x61, binary 01100001, so columns 3 to 8 and 21 to 23 are black.
    for (u32 i = 0; i < 24; i++)
        EXPECT_EQ(host.at(x + i, y + 47) == black, ('a' << i / 3 & 0x80) != 0) << i;

    // A picture lies in the lower left corner and stays there, also where text would reach it.
    const std::vector<u32> pixels(40 * 20, 0xFF123456);
    // Only the address of the pixels is handed over, as a 32-bit number, so the vector has to stay
    // as long as the overlay may draw from it.
    FBOSD_DATA_ENTRY picture =
        entryOf(8, "", FBOSD_UNSIGNED, {reinterpret_cast<u32>(pixels.data()), 40, 20, 4});
    picture.kind = FBOSD_KIND_PICTURE;
    put(picture);
    // A spare entry empties the region of its text; the picture outlives it.
    FBOSD_DATA_ENTRY spare = entryOf(8, "", FBOSD_UNSIGNED, {0});
    spare.kind = FBOSD_KIND_SPARE;
    put(spare);
    // At 40 x 20 in the lower left corner of 800 x 600 the picture covers columns 0 to 39 and rows
    // 580 to 599. The two checks after this look one pixel beyond it.
    EXPECT_TRUE(waitUntil([&] {
        return host.linesAt(x, y).empty() && host.at(0, 580) == pixels[0] &&
               host.at(39, 599) == pixels[0];
    }));
    EXPECT_EQ(host.at(40, 599), 0U);
    EXPECT_EQ(host.at(0, 579), 0U);

    // FBOSD_REGION_MAX is the first number that is no region.
    FBOSD_DATA_ENTRY entry = textOf(FBOSD_REGION_MAX, "no", "region");
    EXPECT_EQ(FbOsd_PutIn(&entry), -1);
    EXPECT_EQ(FbOsd_PutIn(nullptr), -1);
    EXPECT_EQ(FbOsd_tskDelete(), 0);
}

TEST(DebugOverlayText, BearsThatTheHostTakesItsFramebufferAway)
{
    OverlayHost host(108, 800, 600);
    std::atomic<bool> isOver = false;
    // Starts and stops the overlay while the other thread changes the mapping under it. The result
    // of the start is not checked because both outcomes are possible, but the stop has to succeed
    // after either.
    std::thread starter([&] {
        while (!isOver) {
            FbOsd_tskCreat(); // fails while nothing is mapped
            std::this_thread::sleep_for(std::chrono::milliseconds(450));
            EXPECT_EQ(FbOsd_tskDelete(), 0);
        }
    });
    // The pauses add up to at least 540 ms, longer than one run of 450 ms, so the mapping also
    // changes around a stop and a new start.
    for (u32 i = 0; i < 120; i++) {
        EXPECT_EQ(host.send(HOST_CMD_DISP_FB_UMAP, 0), 0);
        // All four combinations fit into the screen of 800 x 600. With 300 pixels there is room
        // for one column, and with 50 for three lines.
        host.map(i % 2 ? 800 : 300, i % 3 ? 600 : 50);
        std::this_thread::sleep_for(std::chrono::milliseconds(i % 10));
    }
    isOver = true;
    // The thread leaves its loop behind a stop, so no overlay runs after this and the results
    // below are certain.
    starter.join();

    EXPECT_EQ(host.send(HOST_CMD_DISP_FB_UMAP, 0), 0);
    EXPECT_EQ(FbOsd_tskCreat(), -1);
    host.map(800, 600);
    EXPECT_EQ(FbOsd_tskCreat(), 0);
    host.expectLines(0, 0, {"******INFO:SYS*********"});
    EXPECT_EQ(FbOsd_tskDelete(), 0);
}
