// Text, date and time, read back from decoded pictures.
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>
#include <thread>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/osd.h"
#include "encode/jpeg_drv.h"
#include "encode/text/osd_hal.h"
#include "encode/text/osd_layout.h"
#include "encode/text/osd_time.h"
#include "soc/video_encoder.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/test_frame.h"
#include "tests/support/wait.h"
#include "vproc/frameout_drv.h"

namespace {

/** A glyph shows its code: a bit for each of its 2 x 4 cells, the lowest one at the top left. */
constexpr u32 cellsAcross = 2, cellCount = 8, cellSize = 4;

// Each glyph has 16 rows of one byte, so font needs 4096 bytes. Four rows share two bits of the
// code, the lower one for the left half. 'D' is 0x44, bits 2 and 6: rows 4 to 7 and 12 to 15
// become 0xF0, the others 0.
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
    // The ink is black on bright ground and white on dark. The mean over the character's width
    // decides, with the limit at 129, so the reader expects the same colour that the library
    // should have chosen.
    u32 mean = 0;
    for (u32 i = 0; i < 8 * scale; i++)
        mean += ground[x + i];
    u32 ink = mean / (8 * scale) < 129 ? white : black;
    u32 code = 0;
    for (u32 cell = 0; cell < cellCount; cell++) {
        // The middle of a cell is probed, where coding blurs least. Cell 3 at scale 2 is the right
        // one of the second row: (4 + 2) * 2 = 12 pixels right of x and as many below y.
        u32 column = x + (cell % cellsAcross * cellSize + cellSize / 2) * scale;
        u32 row = y + (cell / cellsAcross * cellSize + cellSize / 2) * scale;
        i32 luma = picture.luma[row * picture.width + column];
        // Luma is compared as a signed value, since the difference may be negative. A pixel far
        // from both ink and ground belongs to no glyph; otherwise the nearer of the two sets or
        // clears the cell's bit.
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
    // The library puts text at a multiple of 4 across, rounded up, and at an even line, rounded
    // down. In 640 x 480, the place 32, 100 becomes 29 and then 32 across, and 83 and then 82
    // down.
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
    // strptime gives null for a text that doesn't fit and otherwise where it stopped; that must be
    // the end, or a broken last digit would pass. timegm takes the fields as UTC, so results can
    // be compared with time().
    const char *end = strptime(text.c_str(), "%Y-%m-%d/%H:%M:%S", &parts);
    return end && *end == 0 ? timegm(&parts) : 0;
}

// size holds for both directions. The codes must fit into line.chars.
OSD_LINE_PARAM lineOf(Place place, u32 size, const std::vector<u32> &codes)
{
    OSD_LINE_PARAM line = {u32(codes.size()), u16(place.x), u16(place.y), {size, size}, {}};
    std::ranges::copy(codes, line.chars);
    return line;
}

// On this grid a bar is 88 wide, so 440 is the left edge of the sixth bar. In 640 x 480 the word
// covers 400 to 480, exactly that bar, while the time from 32 to 184 lies on the first three.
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
    // The end of the range leaves out the zero behind the word.
    text.lines[5] = lineOf(wordPlace, 2, {word, word + wordLength});
    return text;
}

/** Stream 0 stands for all of them. */
bool showText(u32 stream, const OSD_CHN_PARAM &text)
{
    // The lines go first, since starting without any is refused.
    return TestHost::send(HOST_CMD_SET_ENC_OSD, stream, text) == 0 &&
           TestHost::send(HOST_CMD_START_ENC_OSD, stream) == 0;
}

/** Whose text can be read. */
ENCODER_PARAM sharpStream(u32 resolution)
{
    ENCODER_PARAM param = {};
    param.resolution = resolution;
    param.bps = 4'000'000;
    return param;
}

/** Font sizes 0 and 2 become larger with the picture. */
struct Scales {
    u32 small;
    u32 large;
};

Scales scalesOf(const test::DecodedPicture &picture)
{
    // Counting pixels gives an upright picture the same scales as a lying one.
    u32 pixels = picture.width * picture.height;
    return pixels == 1920 * 1080  ? Scales{2, 4}
           : pixels == 1280 * 720 ? Scales{1, 3}
                                  : Scales{1, 2};
}

// A shown time must lie between start and now, so neither an old text nor an unreadable one, which
// counts as 0, passes. ASSERT only leaves this function, and the test goes on.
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

/** Waits until a stream's text has been brought up to date once more. */
bool waitForRefresh(u32 stream = MAIN_STREAM_CHN)
{
    OSD_CHAR_INFO &mark = osdCtrl.channels[stream].lines[5].chars[0];
    // The guard is a temporary that lives to the end of the expression, so the mark is read under
    // the lock and copied out.
    auto isChanged = [&] { return std::lock_guard(osdCtrl.lock), mark.isChanged; };
    {
        // The block ends the lock before the wait; held any longer, it would keep the refresh and
        // isChanged from ever getting it.
        std::lock_guard guard(osdCtrl.lock);
        mark.isChanged = true;
    }
    return waitUntil([&] { return !isChanged(); });
}

class TextOnBoard : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(TextOnBoard, StandsInStreamsAndSnapshots)
{
    EncoderHost host(GetParam(), 10, keepPicture);
    bringFont(host.para.fontAscLib);
    EXPECT_EQ(host.send(HOST_CMD_START_ENC_OSD, 0), -1) << "without lines";
    ASSERT_TRUE(showText(0, timeAndWord()));

    u32 sizes = 0;
    for (u32 resolution : {ENCODER_RES_640X480, ENCODER_RES_1280X720, ENCODER_RES_720X1280,
                           ENCODER_RES_1920X1080, ENCODER_RES_1080X1920}) {
        SCOPED_TRACE(resolution);
        // The configuration is refused where the board lacks a size. So that a board can't skip
        // nearly all of them, at least three must have been shown in the end.
        if (host.configure(0, MAIN_STREAM_CHN, sharpStream(resolution)) != 0)
            continue; // the board has no such pictures
        // Decoding later begins at this point, the first frame of the new start, and leaves out
        // earlier sizes.
        u32 from = host.live(0, MAIN_STREAM_CHN).size();
        time_t start = time(nullptr);
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
        ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 1));
        bool isFirst = sizes++ == 0;
        if (isFirst) {
            // Only the first size spends two real seconds, enough for the shown time to move on.
            // The capture fixes the end once, when the lambda is made.
            ASSERT_TRUE(waitUntil([end = time(nullptr) + 2] { return time(nullptr) >= end; }));
        }
        // First the text is renewed, then four more frames pass, so the last picture surely
        // carries the new text.
        ASSERT_TRUE(waitForRefresh());
        ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
        ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
        auto pictures = host.pictures(0, MAIN_STREAM_CHN, from);
        expectTimeAndWord(pictures.back(), start);
        if (isFirst) {
            std::vector<time_t> times;
            // A picture without a readable time gives 0 and is left out.
            for (const auto &picture : pictures)
                if (time_t shown = timeIn(readText(picture, timePlace, 1, timeLength)))
                    times.push_back(shown);
            EXPECT_TRUE(std::ranges::is_sorted(times));
            // The stream's text must have moved on by itself while it ran.
            EXPECT_GE(times.back(), times.front() + 1);
        }
    }
    EXPECT_GE(sizes, 3U);

    JPEG_SNAP_PARAM size = {};
    size.width = 720;
    size.height = 960;
    size.quality = 90;
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0, size), 0);
    // The stream's text has been started, but snapshots have their own and don't show it. At 720 x
    // 960 the large font has scale 2, so that is where the word would be found.
    EXPECT_EQ(readText(nextSnapshot(), wordPlace, 2, wordLength).find(word), std::string::npos);
    ASSERT_EQ(host.send(HOST_CMD_SET_JPEG_OSD, 0, timeAndWord()), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_JPEG_OSD, 0), 0);
    time_t start = time(nullptr);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    expectTimeAndWord(nextSnapshot(), start);
    ASSERT_EQ(host.send(HOST_CMD_STOP_JPEG_OSD, 0), 0);
    ASSERT_EQ(host.send(HOST_CMD_JPEG_START, 0), 0);
    // After the stop the word must be gone from the very next snapshot.
    EXPECT_EQ(readText(nextSnapshot(), wordPlace, 2, wordLength).find(word), std::string::npos);
}

// Of the last one the encoder takes the pictures by itself.
INSTANTIATE_TEST_SUITE_P(Boards, TextOnBoard, testing::Values(108, 100, 131, 103));

/** What stands in the first picture of a start, which is a key frame. */
class FirstText : public testing::TestWithParam<u32> {
protected:
    // SetUp rather than a constructor, as ASSERT can only be used in a function that returns
    // nothing.
    void SetUp() override
    {
        bringFont(host.para.fontAscLib);
        ASSERT_EQ(host.configure(0, SUB_STREAM_CHN, sharpStream(ENCODER_RES_640X480)), 0);
        // A stream number other than 0 means this stream alone.
        ASSERT_TRUE(showText(SUB_STREAM_CHN, timeAndWord()));
        // Before the camera's first picture nobody knows which colour can be read.
        ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
        // The main stream runs just long enough to bring the camera's first picture, and is
        // stopped so that only the sub stream is observed.
        ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
        ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    }

    // The stream is started for a single frame and stopped. from cuts off what earlier calls left,
    // so front() is the picture that opens this start.
    test::DecodedPicture firstPicture()
    {
        u32 from = host.live(0, SUB_STREAM_CHN).size();
        EXPECT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
        EXPECT_TRUE(host.waitForMoreFrames(0, SUB_STREAM_CHN, 1));
        EXPECT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
        return host.pictures(0, SUB_STREAM_CHN, from).front();
    }

    EncoderHost host{GetParam(), 25};
};
INSTANTIATE_TEST_SUITE_P(Boards, FirstText, testing::Values(103, 108, 131));

TEST_P(FirstText, IsNotThatOfTheLastStop)
{
    time_t start = time(nullptr);
    expectTimeAndWord(firstPicture(), start);
    // More than start + 1 means that at least start + 2 has come. The second first picture must
    // therefore show start + 2 or later, and the text drawn for the first one would be too old.
    ASSERT_TRUE(waitUntil([=] { return time(nullptr) > start + 1; }));
    expectTimeAndWord(firstPicture(), start + 2);

    OSD_CHN_PARAM other = {};
    other.lines[5] = lineOf(wordPlace, 2, {'7', 'r'});
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, SUB_STREAM_CHN, other), 0);
    test::DecodedPicture picture = firstPicture();
    EXPECT_EQ(readText(picture, wordPlace, 2, 2), "7r");
    // 0 means that no time can be read at its old place.
    EXPECT_EQ(timeIn(readText(picture, timePlace, 1, timeLength)), 0);
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENC_OSD, SUB_STREAM_CHN), 0);
    EXPECT_NE(readText(firstPicture(), wordPlace, 2, 2), "7r");
}

TEST_P(FirstText, FitsAPictureOfAnotherSize)
{
    // One start for three sizes: 640 from the fixture, then 1280 by a change of parameters, then
    // 800 by the host's picture. At each change at least one frame is awaited, so each size is in
    // the stream.
    const time_t start = time(nullptr);
    auto waitForPicture = [&] { return host.waitForMoreFrames(0, SUB_STREAM_CHN, 1); };
    ASSERT_EQ(host.send(HOST_CMD_START_SUB_ENCODE, 0), 0);
    ASSERT_TRUE(waitForPicture());
    ASSERT_EQ(host.configure(0, SUB_STREAM_CHN, sharpStream(ENCODER_RES_1280X720)), 0);
    ASSERT_TRUE(waitForPicture());
    constexpr u32 width = 800, height = 600;
    // Bright everywhere, so the word, which was white on dark bars, has to be black here.
    std::vector<u8> bright(width * height * 3 / 2, 200);
    VENC_USER_PIC own = {1, 0, width, height, bright.data(), u32(bright.size())};
    ASSERT_EQ(host.send(HOST_CMD_INSERT_SUB_USER_PIC, 0, own), 0);
    ASSERT_TRUE(waitForPicture());
    ASSERT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
    const auto pictures = host.pictures(0, SUB_STREAM_CHN);
    for (u32 size : {640U, 1280U, width}) {
        SCOPED_TRACE(size);
        // The first picture of each width is the critical one: text made for the previous size
        // would stand at the wrong place or scale.
        auto first = std::ranges::find(pictures, size, &test::DecodedPicture::width);
        ASSERT_NE(first, pictures.end());
        expectTimeAndWord(*first, start);
    }
}

TEST(TextColour, FollowsThePartThatTheStreamShows)
{
    EncoderHost host(131, 10);
    bringFont(host.para.fontAscLib);
    for (u32 stream : {MAIN_STREAM_CHN, SUB_STREAM_CHN, THIRD_STREAM_CHN}) // it is for all of them
        ASSERT_EQ(host.configure(0, stream, sharpStream(ENCODER_RES_640X480)), 0);
    ASSERT_TRUE(showText(0, timeAndWord()));
    time_t start = time(nullptr);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    // The right half of the camera's picture holds bars 5 to 8, with luma 84 and less. Cut out and
    // enlarged, they bring dark ground under the time, which was on bright bars before, so its ink
    // must turn from black to white.
    VENC_ROI_RECT darkBars = {1, 0.5, 0.25, 0.5, 0.5};
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    ASSERT_EQ(host.send(HOST_CMD_SET_ENCODE_REGION, 0, darkBars), 0);
    // The colour is chosen anew with a refresh, so one must follow the change of region.
    ASSERT_TRUE(waitForRefresh());
    ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    expectTimeAndWord(host.pictures(0, MAIN_STREAM_CHN).back(), start);
}

TEST(TextColour, FollowsAPictureOfTheHost)
{
    EncoderHost host(131, 10);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, sharpStream(ENCODER_RES_1280X720)), 0);
    ASSERT_TRUE(showText(0, timeAndWord()));
    time_t start = time(nullptr);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));

    // A width that is not a multiple of 4, and luma 200 throughout. The word needed white ink on
    // the camera's dark bars and now needs black.
    constexpr u32 width = 802, height = 600;
    std::vector<u8> bright(width * height * 3 / 2, 128);
    std::fill_n(bright.begin(), width * height, 200);
    VENC_USER_PIC picture = {1, 0, width, height, bright.data(), u32(bright.size())};
    u32 from = host.live(0, MAIN_STREAM_CHN).size();
    ASSERT_EQ(host.send(HOST_CMD_INSERT_USER_PIC, 0, picture), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, timeAndWord()), 0); // makes the stamps anew
    ASSERT_TRUE(waitForRefresh());
    ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    expectTimeAndWord(host.pictures(0, MAIN_STREAM_CHN, from).back(), start);
}

// The newest pictures are upright, while those of the other camera come as captured.
TEST(TextColour, FollowsAPictureThatTheEncoderTurns)
{
    // The board is chosen and its sensors are turned before the host exists. The host is then made
    // without a board number, so that these settings stay.
    board::chooseBoard(125);
    for (CPLD_HW_INFO::Sensor &sensor : board::hardware().sensors)
        sensor.rotation = 3;
    EncoderHost host(10);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.configure(0, SUB_STREAM_CHN, sharpStream(ENCODER_RES_720X1280)), 0);
    // Channel 1 of the text belongs to the sub stream.
    ASSERT_TRUE(showText(1, timeAndWord()));
    time_t start = time(nullptr);
    // The stream takes its pictures from the other camera.
    VENC_PRIV_PRM infrared = {VENC_PRIV_SOURCE, 0, 0, 0, 1};
    ASSERT_EQ(host.send(HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM, 0, infrared), 0);
    // The colour depends on a newest picture, so one must be there before the refresh below. The
    // lambda keeps ref between polls, and mutable lets the call write into it.
    ASSERT_TRUE(waitUntil(
        [ref = LATEST_FRAME_REF()]() mutable { return FrameOut_drvGetFrame(0, &ref) == 0; }));
    ASSERT_TRUE(waitForRefresh(1));
    ASSERT_TRUE(host.waitForMoreFrames(0, SUB_STREAM_CHN, 4));
    ASSERT_EQ(host.send(HOST_CMD_STOP_SUB_ENCODE, 0), 0);
    expectTimeAndWord(host.pictures(0, SUB_STREAM_CHN).back(), start);
}

TEST(FaceText, StandsInSnapshotsButNotInPicturesForModels)
{
    TestHost host(108);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_FR_JPEG_OSD, 0, timeAndWord()), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_FR_JPEG_OSD, 0), 0);
    time_t start = time(nullptr);
    // One frame for each ink, and of different shape, so that the second also needs its text at
    // other places.
    TestFrame bright(640, 480, {200, 128, 128}), dark(400, 720, {40, 128, 128});
    // Codes the same frame on either of two ways, with the text of faces or without.
    auto code = [](const TestFrame &frame, bool hasText = true) {
        SAL_FRAME_BUF source = frame.buf, destination = {};
        source.virAddr[0] = source.virAddr[1] = nullptr; // faces know only the SoC's addresses
        destination.quality = 90;
        EXPECT_EQ(hasText ? Jpeg_drvEncDev(JPEG_DEV_FACE, &source, &destination)
                          : dsp::encodeWithoutText(JPEG_DEV_FACE, source, destination),
                  0);
        return decodeJpeg({destination.virAddr[0], destination.bufLen});
    };
    for (const TestFrame *frame : {&bright, &dark}) {
        expectTimeAndWord(code(*frame), start);
        auto plain = code(*frame, false);
        auto [least, most] = std::ranges::minmax(plain.luma);
        // A flat picture stays flat within the coding's error; any glyph would add ink far from
        // its luma.
        EXPECT_LE(most - least, 4);
    }
    // What has no room in a small picture does not show what it had in the last one.
    TestFrame small(64, 64, {200, 128, 128});
    auto picture = code(small);
    // The word's place in 64 x 64 is row 240 * 64 / 576 = 26 and column 440 * 64 / 704 = 40. The
    // ground's luma must be there and no remains of the larger picture's stamp.
    EXPECT_NEAR(picture.luma[wordPlace.y * 64 / 576 * 64 + wordPlace.x * 64 / 704], 200, 6);
}

TEST(FaceText, ShowsAllLinesThatHaveRoomBesideEachOther)
{
    TestHost host(108);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.start(), 0);
    constexpr Place places[] = {{32, 500}, {32, 100}, {400, 100}, {410, 104}, {32, 112}};
    OSD_CHN_PARAM text = {};
    for (u32 i = 0; i < std::size(places); i++)
        text.lines[i] = lineOf(places[i], 0, {word, word + wordLength});
    ASSERT_EQ(host.send(HOST_CMD_SET_FR_JPEG_OSD, 0, text), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_FR_JPEG_OSD, 0), 0);
    ASSERT_EQ(Jpeg_drvExtraCreate(JPEG_DEV_FACE), 0);
    TestFrame bright(704, 576, {200, 128, 128});
    SAL_FRAME_BUF jpeg = {};
    jpeg.quality = 95;
    ASSERT_EQ(Jpeg_drvEncDev(JPEG_DEV_FACE, &bright.buf, &jpeg), 0);
    auto picture = decodeJpeg({jpeg.virAddr[0], jpeg.bufLen});
    for (u32 i : {0, 1, 2}) // the others would lie over them
        EXPECT_EQ(readText(picture, places[i], 1, wordLength), word) << i;
}

TEST(StreamText, IsStampedAnewOnlyWhereItHasChanged)
{
    EncoderHost host(103, 10);
    // Lines may be set before there is a font; only starting needs the glyphs.
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, timeAndWord()), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENC_OSD, 0), -1) << "without a font";
    bringFont(host.para.fontAscLib);
    ASSERT_TRUE(showText(0, timeAndWord()));
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    // The complete first drawing must be over before the calls are cleared, or the word's stamp
    // would be counted as well.
    ASSERT_TRUE(waitForRefresh());
    board::clearCalls();
    // Two new stamps mean that the shown second has changed at least twice.
    ASSERT_TRUE(waitUntil([] { return board::callCount("hd_videoenc_set 18") >= 2; }));
    // Not one call since then may be for anything but a stamp. The time is 8 * 19 = 152 wide and
    // the word 16 * 5 = 80, so the width shows that only the time was sent again.
    for (const board::Call &call : board::calls("hd_videoenc_set")) { // parameter, path, record
        EXPECT_EQ(call.word(), SOC_STAMP_PICTURE_PARAM);
        EXPECT_EQ(call.word(8 + offsetof(SOC_STAMP_PICTURE, width)), 8 * timeLength) << "the time";
    }
}

TEST(StreamText, StaysUntilTheNextIsDrawn)
{
    EncoderHost host(108, 10);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, sharpStream(ENCODER_RES_640X480)), 0);
    constexpr Place digitPlace = {440, 320};
    OSD_CHN_PARAM text = {};
    text.lines[0] = lineOf(wordPlace, 2, {word, word + wordLength});
    text.lines[5] = lineOf(digitPlace, 2, {'1'});
    ASSERT_TRUE(showText(0, text));
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    ASSERT_TRUE(waitForRefresh());

    board::clearCalls();
    for (u32 digit : {'2', '3'}) {
        text.lines[5].chars[0] = digit;
        ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, text), 0);
        ASSERT_TRUE(waitForRefresh());
    }
    // New text must not cost a restart of the encoder, neither a stop nor a close; each of the two
    // digits reaches it as a new stamp instead.
    EXPECT_EQ(board::callCount("hd_videoenc_stop") + board::callCount("hd_videoenc_close"), 0U);
    EXPECT_GE(board::callCount("hd_videoenc_set 18"), 2U);

    // A line without characters takes its text out of the picture. This comes after the count, as
    // only the new digits are to be counted above.
    text.lines[0] = {};
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, text), 0);
    ASSERT_TRUE(waitForRefresh());
    ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    auto picture = host.pictures(0, MAIN_STREAM_CHN).back();
    EXPECT_EQ(readText(picture, digitPlace, 2, 1), "3");
    EXPECT_NE(readText(picture, wordPlace, 2, wordLength), word) << "the host has taken it away";
}

TEST(StreamText, ShowsTheTimeInAHostsPictureWithoutCamera)
{
    EncoderHost host(108, 10);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.configure(0, MAIN_STREAM_CHN, sharpStream(ENCODER_RES_640X480)), 0);
    ASSERT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    // From here on the camera brings nothing, so neither the pictures nor the clock of the text
    // may depend on it.
    board::setSignal(0, board::Signal::Lost);
    constexpr u32 width = 640, height = 480;
    std::vector<u8> bright(width * height * 3 / 2, 128);
    std::fill_n(bright.begin(), width * height, 200);
    VENC_USER_PIC picture = {1, 0, width, height, bright.data(), u32(bright.size())};
    ASSERT_EQ(host.send(HOST_CMD_INSERT_USER_PIC, 0, picture), 0);
    ASSERT_TRUE(showText(0, timeAndWord()));
    ASSERT_TRUE(waitForRefresh());
    // Taken after the text was first drawn. At least start + 2 is reached before the last refresh,
    // and start + 1 is demanded, so a time that stood still since the first drawing fails.
    time_t start = time(nullptr);
    ASSERT_TRUE(waitUntil([&] { return time(nullptr) > start + 1; }));
    ASSERT_TRUE(waitForRefresh());
    ASSERT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 4));
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
    expectTimeAndWord(host.pictures(0, MAIN_STREAM_CHN).back(), start + 1);
}

// --- Lines and their characters ----------------------------------------------------------------

namespace {

std::string charactersOf(const OSD_LINE_INFO &line)
{
    // Takes the characters as stored, with fields already filled in, whether or not they would fit
    // into a picture.
    std::string text;
    for (u32 i = 0; i < line.charCount; i++)
        text += line.chars[i].code;
    return text;
}

OSD_CHN_PARAM oneLine(const std::vector<u32> &codes, Place place = {0, 0}, u32 size = 0)
{
    OSD_CHN_PARAM text = {};
    text.lines[0] = lineOf(place, size, codes);
    return text;
}

/** The library with its text channels, which nothing draws. */
class TextLines : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(host.start(), 0);
        ASSERT_EQ(host.send(HOST_CMD_STOP_ENC_OSD, 0), -1) << "nothing was started";
    }

    // Tests read and write the lines without osdCtrl.lock, which holds only as long as nothing
    // else draws them.
    OSD_LINE_INFO &line(u32 chan) { return osdCtrl.channels[chan].lines[0]; }

    TestHost host{108};
};

} // namespace

TEST_F(TextLines, ShowTheClock)
{
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0,
                        oneLine({OSD_TAG_YEAR, OSD_TAG_SHORT_YEAR, OSD_TAG_MONTH_NAME,
                                 OSD_TAG_MONTH, OSD_TAG_DAY, OSD_TAG_WEEKDAY_NAME, OSD_TAG_HOUR,
                                 OSD_TAG_HOUR_12, OSD_TAG_MINUTE, OSD_TAG_SECOND, OSD_TAG_AM_PM})),
              0);
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 1, oneLine({OSD_TAG_SECOND})), 0);
    // Sets the clock by hand and runs each field's refresh for channel 0 alone.
    auto refresh = [&](DATE_TIME now) {
        osdCtrl.time = now;
        for (auto field : {RefreshYear, RefreshMonth, RefreshWeek, RefreshDay, RefreshHour,
                           RefreshAMPM, RefreshMinute, RefreshSecond})
            field(0);
        return charactersOf(line(0));
    };
    // The record runs year, month, weekday, day, hour, minute, second. The weekday is taken as
    // given, not worked out from the date. Hour 0 becomes 12 AM, 12 stays 12 PM, and 13 becomes 01
    // PM, as the three cases show.
    EXPECT_EQ(refresh({2026, 1, 0, 9, 0, 5, 7, 0}), "202626Jan0109Sun00120507AM");
    EXPECT_EQ(refresh({2026, 12, 6, 31, 12, 59, 59, 0}), "202626Dec1231Sat12125959PM");
    EXPECT_EQ(refresh({2026, 2, 3, 1, 13, 0, 0, 0}), "202626Feb0201Wed13010000PM");
    EXPECT_EQ(line(1).chars[0].code, 0U) << "another channel's";

    // Glyphs for weekdays: of the ASCII font and a Chinese one.
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0,
                        oneLine({OSD_TAG_WEEKDAY_GLYPH, OSD_TAG_WEEKDAY_CHINESE,
                                 OSD_TAG_WEEKDAY_GLYPH, 'x'})),
              0);
    refresh({2026, 2, 3, 1, 13, 0, 0, 0});
    const OSD_CHAR_INFO *chars = line(0).chars;
    ASSERT_EQ(line(0).charCount, 4U);
    // Weekday 3 fills two characters with the codes 6 and 7. The Chinese field is a single
    // character, 0xC8FD, the sign for three.
    EXPECT_EQ(chars[0].code, 6U);
    EXPECT_EQ(chars[1].code, 7U);
    EXPECT_EQ(chars[2].code, 0xC8FDU);
    // Two narrow glyphs take 16, the Chinese one 16, and the second weekday field stores no
    // character but still keeps its 16, so x stands at 48.
    EXPECT_EQ(chars[3].gridX, 48U) << "behind the gap that a repeated field leaves";
}

TEST_F(TextLines, EndWherePictureOrBitmapEnds)
{
    struct Case {
        Place place;
        u32 size;
        std::vector<u32> codes;
        u32 width, height;
        // What is expected: the line's place in pixels, how many characters are shown, and the
        // size of its bitmap.
        u32 x, y, shown, lineWidth, lineHeight;
    };
    const std::vector<u32> hundred(100, 'x');
    // In the second case a ends at 688, the blanks reach 704, and b would end at 712. So only a is
    // left, without the blanks behind it. In the third a character is 32 wide and 60 would fit
    // into the picture, but the bitmap ends after 44: 44 * 32 = 1408. In the fifth, 570 + 16 is
    // below the picture's end, so nothing is shown. The last one shows that large places are
    // scaled without being cut to 16 bits.
    const Case cases[] = {
        {{352, 288}, 0, {'a', 'b'}, 1280, 720, 640, 360, 2, 16, 16},
        {{680, 288}, 0, {'a', ' ', ' ', 'b', 'c'}, 704, 576, 680, 288, 1, 8, 16}, // b needs 712
        {{0, 0}, 2, hundred, 1920, 1080, 0, 0, 44, 1408, 64},                     // the bitmap
        {{0, 0}, 1, hundred, 1280, 720, 0, 0, 80, 1280, 32},
        {{0, 570}, 0, {'a'}, 704, 576, 0, 570, 0, 0, 0},
        {{65535, 65535}, 0, {'a'}, 1920, 1080, 178732, 122878, 0, 0, 0},
    };
    for (const Case &each : cases) {
        SCOPED_TRACE(&each - cases);
        ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine(each.codes, each.place, each.size)),
                  0);
        OSD_LINE_INFO &info = line(0);
        Osd_drvCharLocationUpdate(0, &info, each.width, each.height);
        EXPECT_EQ(info.x, each.x);
        EXPECT_EQ(info.y, each.y);
        EXPECT_EQ(info.shownCount, each.shown);
        EXPECT_EQ(info.width, each.lineWidth);
        EXPECT_EQ(info.height, each.lineHeight);
        // Drawing must also work with no characters and a width of 0, as the last two cases have
        // it.
        EXPECT_EQ(
            DrawCharToBmp(info.shownCount, info.chars, info.width, info.drawFunc, info.bitmap), 0);
    }
}

TEST_F(TextLines, HaveOnlyCharactersOfTheFont)
{
    // The bounds of the Chinese characters in GB2312. The two codes below have a first byte
    // outside the font.
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 0xB0A1, 0xF7FE})), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 0xA0A1})), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 0xFFA1})), -1);
    // The refused line ends before the bad character; the three characters of the previous line
    // are not kept.
    EXPECT_EQ(line(0).charCount, 1U);
    OSD_CHN_PARAM tooLong = oneLine({'a'});
    tooLong.lines[7].charCount = OSD_CHAR_MAX + 1;
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, tooLong), -1);
    // The number of codes is just OSD_CHAR_MAX and thus allowed, but the year grows to four
    // characters, three more than there is room for.
    std::vector<u32> full(OSD_CHAR_MAX - 1, 'a');
    full.push_back(OSD_TAG_YEAR);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine(full)), -1) << "no room for four digits";

    // The lengths end right at a glyph. ASCII reaches to 'b', and 191 Chinese glyphs reach from
    // 0x8140 to 0x8240, because one first byte has 190 codes. So 0x8240 is the last that can be
    // set and 0x8241 lies behind the end. 0x8130 fails for its second byte, which is below 0x40.
    std::vector<u8> ascii(16 * 'c', 1), chinese(32 * 191, 2); // without 'c'
    FONT_LIB_INFO_ST_V2 fonts = {ascii.data(), chinese.data(), u32(ascii.size()), 0};
    // A font with an address but length 0 is refused as a whole.
    EXPECT_EQ(host.send(HOST_CMD_UPDATE_FONT_LIB, 0, fonts), -1);
    fonts.GbkLen = chinese.size();
    ASSERT_EQ(host.send(HOST_CMD_UPDATE_FONT_LIB, 0, fonts), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 'b', 0x8240})), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 'c'})), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 0x8241})), -1);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a', 0x8130})), -1);
}

TEST(Glyphs, LieWhereTheirCodesSay)
{
    std::vector<u8> font(300'000);
    // The fonts share one memory, so a glyph's offset is simply its distance from the start. gbk
    // differs from hzk only by having the larger Chinese font.
    OSD_FONTS hzk = {font.data(), 4096, font.data(), 267616, nullptr, 0}, gbk = hzk;
    gbk.gbk = font.data();
    gbk.gbkLength = font.size();
    const struct {
        const OSD_FONTS &fonts;
        u32 code;
        u32 offset;
    } cases[] = {{hzk, 'a', 'a' * 16},    {hzk, 0xA1A1, 0},       {hzk, 0xB0A1, 1410 * 32},
                 {gbk, 0x8140, 0},        {gbk, 0x817E, 62 * 32}, {gbk, 0x8180, 63 * 32},
                 {gbk, 0x8240, 190 * 32}, {gbk, 254, 254 * 16}};
    for (const auto &[fonts, code, offset] : cases)
        EXPECT_EQ(dsp::findGlyph(fonts, code), font.data() + offset) << code;
    EXPECT_EQ(GET_CHAR_TYPE(' '), OSD_CHAR_ASCII);
    // 254 is still found in the ASCII font above, while 255 counts as Chinese. Tags end at 0x900C.
    EXPECT_EQ(GET_CHAR_TYPE(255), OSD_CHAR_CHINESE);
    EXPECT_EQ(GET_CHAR_TYPE(0x900C), OSD_CHAR_TAG);
    EXPECT_EQ(GET_CHAR_TYPE(0x900D), OSD_CHAR_CHINESE);

    // The largest scalers of both kinds write nothing outside.
    const u8 glyph[16] = {0x81};
    // Both bitmaps are 40 wide, wider than the glyph, and filled with 7, so a pixel written beside
    // it shows up.
    std::vector<u16> small(40 * 64, 7);
    DrawCharH4V4(glyph, small.data(), 32, 64, 40, 0xFFFF);
    std::vector<u32> large(40 * 48, 7);
    DrawARGBCharH3V3(glyph, large.data(), 24, 48, 40, ~0U);
    for (u32 x = 0; x < 40; x++) {
        EXPECT_EQ(small[3 * 40 + x], x >= 32 ? 7 : x < 4 || x >= 28 ? 0xFFFF : 0) << x;
        EXPECT_EQ(small[4 * 40 + x], x >= 32 ? 7 : 0) << x;
        EXPECT_EQ(large[2 * 40 + x], x >= 24 ? 7 : x < 3 || x >= 21 ? ~0U : 0) << x;
    }
}

// --- Commands and regions ----------------------------------------------------------------------

TEST(TextCommands, ReachTheChannelsThatABoardHas)
{
    TestHost host(129);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.start(), 0);
    OSD_CHN_PARAM text = oneLine({'a'});
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0), -1) << "without record";
    // Channels count from 0, so the number of channels is itself the first one that doesn't exist:
    // three streams, two cameras' snapshots and one for faces.
    for (auto [set, count] : {std::pair{HOST_CMD_SET_ENC_OSD, 3},
                              {HOST_CMD_SET_JPEG_OSD, 2},
                              {HOST_CMD_SET_FR_JPEG_OSD, 1}})
        EXPECT_EQ(host.send(set, count, text), -1) << "one too many";
    // Stream 0 stands for all three, any other for itself.
    ASSERT_TRUE(showText(0, text));
    // One bit for each stream: 7 is all three. Stopping stream 1 takes out bit 1 and leaves 5, and
    // stopping stream 0 clears the rest.
    EXPECT_EQ(osdCtrl.startedMask, 7U);
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENC_OSD, 1), 0);
    EXPECT_EQ(osdCtrl.startedMask, 5U);
    ASSERT_EQ(host.send(HOST_CMD_STOP_ENC_OSD, 0), 0);
    EXPECT_EQ(osdCtrl.startedMask, 0U);

    board::clearCalls();
    u32 errors = test::logged("is ERROR !!!");
    EXPECT_EQ(host.send(0x80060002), -1);
    // Both unknown commands fail, but the first leaves no error in the log and the second exactly
    // one.
    EXPECT_EQ(test::logged("is ERROR !!!"), errors);
    EXPECT_EQ(host.send(0x80060006), -1);
    EXPECT_EQ(test::logged("is ERROR !!!"), errors + 1);
}

TEST(TextCommands, AreMeantForAllStreamsAtOnce)
{
    TestHost host(129);
    bringFont(host.para.fontAscLib);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a'})), 0);
    // Start and stop race for many rounds. Whichever comes last must win for all three streams; a
    // mask such as 3 would mean that one command cut into the other. The mask is read after join,
    // when neither runs any more.
    for (u32 i = 0; i < 500; i++) {
        std::thread starting([&] { EXPECT_EQ(host.send(HOST_CMD_START_ENC_OSD), 0); });
        host.send(HOST_CMD_STOP_ENC_OSD); // may come first
        starting.join();
        ASSERT_TRUE(osdCtrl.startedMask == 0 || osdCtrl.startedMask == 7) << osdCtrl.startedMask;
    }
}

TEST(TextCommands, FailOnBoardsWithoutText)
{
    TestHost host(124);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_ENC_OSD, 0, oneLine({'a'})), -1);
    EXPECT_EQ(host.send(HOST_CMD_START_JPEG_OSD, 0), -1);
    // The font itself is acceptable, with one glyph of each kind in its right length, so it is the
    // board that makes the command fail.
    const u8 glyph[32] = {};
    EXPECT_EQ(host.send(HOST_CMD_UPDATE_FONT_LIB, 0, FONT_LIB_INFO_ST_V2{glyph, glyph, 16, 32}),
              -1);
}

TEST(TextRegions, GiveBackTheirOwnStamp)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(OSD_halCreat(OSD_CHN_MAX), 0);
    constexpr u32 port = 0x22000100, chan = 1;
    // Creating a region first lacks memory and then an encoder path. What a failed attempt had
    // already taken must be returned, or the loop below could not create all the lines.
    for (const char *call : {"hd_common_mem_alloc", "hd_videoenc_open"}) {
        board::failNext(call, 100); // more often than it is tried
        EXPECT_EQ(OSD_halRgnCreate(chan, port, 0, OSD_RGN_TEXT), -1);
        // The failure was set for far more calls than are made; the rest must not hit what
        // follows.
        board::failNext(call, 0);
    }
    for (u32 line = 0; line < OSD_LINE_MAX; line++)
        ASSERT_EQ(OSD_halRgnCreate(chan, port, line, OSD_RGN_TEXT), 0);
    u32 id = 0;
    // With each line created, no handle is left.
    EXPECT_EQ(GetFreeRgnHandle(chan, OSD_RGN_TEXT, &id), -1);
    ASSERT_EQ(OSD_halRgnDestroy(chan, 3), 0);
    EXPECT_EQ(GetFreeRgnHandle(chan, OSD_RGN_TEXT, &id), 0);
    EXPECT_EQ(id, 140U);
    EXPECT_EQ(GetFreeRgnHandle(chan, OSD_RGN_TEXT, &id), -1);

    // A region moves only when its place has changed, and a failed move is tried again.
    const u16 pixels[64] = {};
    // Returns the result along with how many moves reached the encoder. The calls are cleared
    // first, so that only this attempt counts.
    auto place = [&](u32 x) {
        board::clearCalls();
        i32 result = OSD_halLocateAdjust(chan, 0, OSD_RGN_TEXT, x, 2, 8, 8, pixels);
        return std::pair(result, board::callCount("hd_videoenc_set 19"));
    };
    EXPECT_EQ(place(4), std::pair(0, 1U));
    EXPECT_EQ(place(4), std::pair(0, 0U));
    // A place may be remembered only after the encoder has accepted it. Otherwise the second call
    // with 8 would count as unchanged and the region would stay at 4.
    board::failNext("hd_videoenc_set 19");
    EXPECT_EQ(place(8).first, -1);
    EXPECT_EQ(place(8), std::pair(0, 1U));
}
