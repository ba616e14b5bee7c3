// Text, date and time, read back from decoded pictures.
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/osd.h"
#include "encode/jpeg_drv.h"
#include "encode/overlay/osd_hal.h"
#include "encode/overlay/osd_layout.h"
#include "encode/overlay/osd_time.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/test_frame.h"
#include "tests/support/wait.h"

namespace {

/** A glyph shows its code: a bit for each of its 2 x 4 cells, the lowest one at the top left. */
constexpr u32 cellsAcross = 2, cellCount = 8, cellSize = 4;

void bringFont(u8 *font)
{
    for (u32 code = 0; code < 256; code++)
        for (u32 row = 0; row < 16; row++) {
            u32 bits = code >> row / cellSize * cellsAcross;
            font[code * 16 + row] = (bits & 1 ? 0xF0 : 0) | (bits & 2 ? 0x0F : 0);
        }
}

/** Reads a character at its place; '?' when its pixels are not those of a glyph. */
char readCharacter(const test::DecodedPicture &picture, u32 x, u32 y, u32 scale)
{
    constexpr u32 white = 235, black = 16, tolerance = 45;
    // The bars are upright: what stands above the character also stands behind it.
    const u8 *ground = &picture.luma[(y - 6) * picture.width];
    u32 mean = 0;
    for (u32 i = 0; i < 8 * scale; i++)
        mean += ground[x + i];
    u32 ink = mean / (8 * scale) < 129 ? white : black;
    u32 code = 0;
    for (u32 cell = 0; cell < cellCount; cell++) {
        u32 column = x + (cell % cellsAcross * cellSize + cellSize / 2) * scale;
        u32 row = y + (cell / cellsAcross * cellSize + cellSize / 2) * scale;
        i32 luma = picture.luma[row * picture.width + column];
        u32 toInk = abs(luma - i32(ink)), toGround = abs(luma - i32(ground[column]));
        if (std::min(toInk, toGround) > tolerance)
            return '?';
        code |= (toInk < toGround) << cell;
    }
    return code;
}

struct Place {
    u32 x; // on the grid of 704 x 576
    u32 y;
};

std::string readText(const test::DecodedPicture &picture, Place place, u32 scale, u32 length)
{
    u32 x = (place.x * picture.width / 704 + 3) / 4 * 4;
    u32 y = place.y * picture.height / 576 / 2 * 2;
    std::string text;
    for (u32 i = 0; i < length; i++)
        text += readCharacter(picture, x + 8 * scale * i, y, scale);
    return text;
}

/** The seconds since 1970 of a text that shows them, else 0. */
time_t timeIn(const std::string &text)
{
    tm parts = {};
    const char *end = strptime(text.c_str(), "%Y-%m-%d/%H:%M:%S", &parts);
    return end && *end == 0 ? timegm(&parts) : 0;
}

OSD_LINE_PARAM lineOf(Place place, u32 size, const std::vector<u32> &codes)
{
    OSD_LINE_PARAM line = {u32(codes.size()), u16(place.x), u16(place.y), {size, size}, {}};
    std::ranges::copy(codes, line.chars);
    return line;
}

constexpr Place timePlace = {32, 100}, wordPlace = {440, 240};
constexpr char word[] = "Door7";
constexpr u32 wordLength = 5, timeLength = 19;

/** The time on bright bars, a word on dark ones. */
OSD_CHN_PARAM timeAndWord()
{
    OSD_CHN_PARAM text = {};
    text.lines[0] = lineOf(timePlace, 0,
                           {OSD_TAG_YEAR, '-', OSD_TAG_MONTH, '-', OSD_TAG_DAY, '/', OSD_TAG_HOUR,
                            ':', OSD_TAG_MINUTE, ':', OSD_TAG_SECOND});
    text.lines[5] = lineOf(wordPlace, 2, {word, word + wordLength});
    return text;
}

/** Font sizes 0 and 2 become larger with the picture. */
struct Scales {
    u32 small;
    u32 large;
};

Scales scalesOf(const test::DecodedPicture &picture)
{
    u32 pixels = picture.width * picture.height;
    return pixels == 1920 * 1080  ? Scales{2, 4}
           : pixels == 1280 * 720 ? Scales{1, 3}
                                  : Scales{1, 2};
}

void expectTimeAndWord(const test::DecodedPicture &picture, time_t start)
{
    ASSERT_FALSE(picture.luma.empty());
    auto [small, large] = scalesOf(picture);
    EXPECT_EQ(readText(picture, wordPlace, large, wordLength), word);
    std::string shown = readText(picture, timePlace, small, timeLength);
    EXPECT_GE(timeIn(shown), start) << shown;
    EXPECT_LE(timeIn(shown), time(nullptr)) << shown;
}

test::DecodedPicture nextSnapshot()
{
    return decodeJpeg(TestHost::waitFor(STREAM_ELEMENT_JPEG_PIC).payload);
}

/** Waits until the text has been drawn anew so often. */
bool waitForStamps(u32 count)
{
    constexpr char call[] = "hd_videoenc_set 18";
    return waitUntil(
        [&, end = board::callCount(call) + count] { return board::callCount(call) >= end; });
}

class TextOnBoard : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(TextOnBoard, StandsInStreamsAndSnapshots)
{
    EncoderHost host(GetParam(), 10, keepPicture);
    bringFont(host.para.fontAscLib);
    EXPECT_EQ(host.send(HOST_CMD_START_ENC_OSD, 0), -1) << "without lines";
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, timeAndWord()), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENC_OSD, 0), 0);

    u32 sizes = 0;
    for (u32 resolution : {ENCODER_RES_640X480, ENCODER_RES_1280X720, ENCODER_RES_720X1280,
                           ENCODER_RES_1920X1080, ENCODER_RES_1080X1920}) {
        SCOPED_TRACE(resolution);
        ENCODER_PARAM param = {};
        param.resolution = resolution;
        param.bps = 4'000'000;
        if (host.configure(0, MAIN_STREAM_CHN, param) != 0)
            continue; // the board has no such pictures
        u32 from = host.live(0, MAIN_STREAM_CHN).size();
        time_t start = time(nullptr);
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
        ASSERT_TRUE(waitForStamps(6));
        bool isFirst = sizes++ == 0;
        if (isFirst) {
            ASSERT_TRUE(waitUntil([end = time(nullptr) + 2] { return time(nullptr) >= end; }));
            ASSERT_TRUE(waitForStamps(4));
        }
        ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
        ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
        auto pictures = host.pictures(0, MAIN_STREAM_CHN, from);
        expectTimeAndWord(pictures.back(), start);
        if (isFirst) {
            std::vector<time_t> times;
            for (const auto &picture : pictures)
                if (time_t shown = timeIn(readText(picture, timePlace, 1, timeLength)))
                    times.push_back(shown);
            EXPECT_TRUE(std::ranges::is_sorted(times));
            EXPECT_GE(times.back(), times.front() + 1);
        }
    }
    EXPECT_GE(sizes, 3U);

    JPEG_SNAP_PARAM size = {};
    size.width = 720;
    size.height = 960;
    size.quality = 90;
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, size), 0);
    EXPECT_EQ(readText(nextSnapshot(), wordPlace, 2, wordLength).find(word), std::string::npos);
    ASSERT_EQ(host.send(HOST_CMD_SET_JPEG_OSD, 0, timeAndWord()), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_JPEG_OSD, 0), 0);
    time_t start = time(nullptr);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    expectTimeAndWord(nextSnapshot(), start);
    ASSERT_EQ(host.send(HOST_CMD_STOP_JPEG_OSD, 0), 0);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    EXPECT_EQ(readText(nextSnapshot(), wordPlace, 2, wordLength).find(word), std::string::npos);
}

INSTANTIATE_TEST_SUITE_P(Boards, TextOnBoard, testing::Values(108, 100, 131));
