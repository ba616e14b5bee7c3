// The picture decoder: pictures of every kind, through the software and through the hardware.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/video/control.h"
#include "picture/jdec_drv.h"
#include "picture/jdec_hal.h"
#include "picture/jdec_soft.h"
#include "platform/media_memory.h"
#include "soc/start.h"
#include "tests/support/picture_files.h"

using test::Bytes;
using test::Colour;

namespace {

struct Yuv {
    i32 y;
    i32 u;
    i32 v;
};

using Expected = std::function<Yuv(u32 x, u32 y)>;

// A file with all that its decoding must give. The expected colour is a function of the decoded
// position, so cut rows and columns are already allowed for.
struct PictureCase {
    const char *name;
    Bytes file;
    u32 type;
    u32 width; // as decoded
    u32 height;
    // Differs from width for an 8-bit BMP: 10 as parsed, 12 as decoded.
    u32 parsedWidth;
    u32 tile; // colours are compared in the middle of tiles of this size
    Expected expected;
};

// As large as the largest MCU used here, that of 4:2:0, so a tile is made of whole MCUs in each
// sampling.
constexpr u32 tileSize = 16;

/** The samples of a tile of the test JPEGs: neighbours differ in every component. */
std::vector<u8> tileSamples(u32 column, u32 row)
{
    // A picture of 101 x 51 has columns 0 to 6 and rows 0 to 3, so luma ends at 40 + 90 + 90 = 220
    // and no sample wraps. The fourth value matters for four components alone.
    return {u8(40 + 15 * column + 30 * row), u8(100 + 10 * row), u8(150 - 8 * column), 200};
}

constexpr auto tileColour = [](u32 x, u32 y) {
    auto samples = tileSamples(x / tileSize, y / tileSize);
    return Yuv{samples[0], samples[1], samples[2]};
};

PictureCase jpeg(const char *name, std::vector<u8> sampling, bool isProgressive = false)
{
    // Each component's tile covers as many MCUs as make 16 pixels.
    u32 across = 8 * (sampling[0] >> 4), down = 8 * (sampling[0] & 15);
    if (sampling.size() == 1)
        across = down = 8;
    // Turns MCU positions into tile positions. In 4:2:2, MCU row 3 starts at pixel row 24 and
    // therefore lies in tile row 1.
    auto samples = [=](u32 column, u32 row) {
        return tileSamples(column * across / tileSize, row * down / tileSize);
    };
    Expected expected = tileColour;
    if (sampling.size() == 1)
        expected = [](u32 x, u32 y) { return Yuv{tileColour(x, y).y, 128, 128}; };
    if (sampling.size() == 4)
        expected = [](u32 x, u32 y) { // ink is stored as the light that it leaves
            // In the first tile red is 40 * 200 / 255, about 31, green 78 and blue 118. That makes
            // a luma of 69, here with the full-range weights of JPEG.
            auto s = tileSamples(x / tileSize, y / tileSize);
            double red = s[0] * s[3] / 255., green = s[1] * s[3] / 255., blue = s[2] * s[3] / 255.;
            double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
            return Yuv{i32(luma + 0.5), i32(128.5 + 0.564 * (blue - luma)),
                       i32(128.5 + 0.713 * (red - luma))};
        };
    // The file has 101 x 51 pixels, and the decoder is expected to cut both sides to even numbers.
    return {name,
            test::makeJpeg({101, 51, sampling, isProgressive}, samples),
            JDEC_PIC_JPEG,
            100,
            50,
            100,
            tileSize,
            expected};
}

// Blocks of 4 x 4 pixels in one colour. At the sizes used here, up to 32 x 27, no component leaves
// its range.
constexpr auto pixelColour = [](u32 x, u32 y) {
    return Colour{u8(20 + 10 * (x / 4)), u8(200 - 12 * (y / 4)), u8(90 + 3 * (x / 4))};
};

/** Limited luma and chroma, as in all pictures that come from red, green and blue. */
Yuv toYuv(Colour colour)
{
    auto [red, green, blue] = colour;
    // The half added to each offset turns the cut of the cast into rounding; the sums stay
    // positive, so this holds for chroma too.
    return {i32(16.5 + 0.257 * red + 0.504 * green + 0.098 * blue),
            i32(128.5 - 0.148 * red - 0.291 * green + 0.439 * blue),
            i32(128.5 + 0.439 * red - 0.368 * green - 0.071 * blue)};
}

std::vector<PictureCase> pictures()
{
    auto colours = [](u32 x, u32 y) { return toYuv(pixelColour(x, y)); };
    // BMP rows are stored from the bottom up. An odd height loses the row stored last, which is
    // the top one, so everything moves up by a row.
    auto belowTop = [=](u32 x, u32 y) { return colours(x, y + 1); };
    auto grey = [](u32 x, u32 y) {
        // Rows of 10 bytes are padded to 12, and the padding is decoded as pixels. With tiles of 4
        // the third sample lies at x = 10, so the padding is compared as well.
        u8 level = x < 10 ? pixelColour(x, y).red : 99; // the stored row has two more bytes
        return toYuv({level, level, level});
    };
    // Black and white alone, so that one bit per pixel can hold the picture exactly.
    auto check = [](u32 x, u32 y) {
        u8 level = (x / 4 + y / 4) % 2 ? 255 : 0;
        return Colour{level, level, level};
    };
    auto checkColours = [=](u32 x, u32 y) { return toYuv(check(x, y)); };
    // Keep the 4:2:0 JPEG first: the test of the USB camera frame takes element 0 and relies on
    // its 100 x 50 pixels.
    return {
        jpeg("Jpeg420", {0x22, 0x11, 0x11}),
        jpeg("Jpeg422", {0x21, 0x11, 0x11}),
        jpeg("Jpeg444", {0x11, 0x11, 0x11}),
        jpeg("JpegGrey", {0x11}),
        jpeg("JpegCmyk", {0x11, 0x11, 0x11, 0x11}),
        jpeg("JpegProgressive", {0x22, 0x11, 0x11}, true),
        jpeg("JpegProgressive444", {0x11, 0x11, 0x11}, true),
        {"Bmp24Odd", test::makeBmp(31, 27, 24, pixelColour), JDEC_PIC_BMP, 30, 26, 30, 4, belowTop},
        {"Bmp32Odd", test::makeBmp(31, 27, 32, pixelColour), JDEC_PIC_BMP, 30, 26, 30, 4, belowTop},
        {"Bmp8", test::makeBmp(10, 20, 8, pixelColour), JDEC_PIC_BMP, 12, 20, 10, 4, grey},
        {"PngEven", test::makePng(32, 24, pixelColour), JDEC_PIC_PNG, 32, 24, 32, 4, colours},
        {"PngOdd", test::makePng(31, 27, pixelColour), JDEC_PIC_PNG, 30, 26, 30, 4, colours},
        {"PngGrey", test::makePng(32, 24, check, 8), JDEC_PIC_PNG, 32, 24, 32, 4, checkColours},
        {"PngOneBit", test::makePng(32, 24, check, 1), JDEC_PIC_PNG, 32, 24, 32, 4, checkColours},
    };
}

/** A picture and the buffer that it is decoded into, in ordinary memory of exactly this size. */
struct Decode {
    // in and out point into the vectors of the same object. A move keeps their storage, so a
    // Decode can be returned from a function, but a copy would still point into the first object.
    Decode(const Bytes &picture, u32 capacity, u32 align = 2) : file(picture), buffer(capacity)
    {
        in.virAddr[0] = file.data();
        in.bufLen = file.size();
        out.virAddr[0] = buffer.data();
        out.bufLen = capacity;
        out.align = align;
        out.dataFormat = SAL_FORMAT_NV12;
    }

    i32 run() { return Jdec_drvDecOnePic(&in, &out); }

    Yuv at(u32 x, u32 y) const
    {
        // One pair serves 2 x 2 pixels, so x is rounded down to the even byte where U lies, with V
        // behind it. Addresses and strides are read as the decoder left them.
        const u8 *chroma = out.virAddr[1] + out.stride[1] * (y / 2) + x / 2 * 2;
        return {out.virAddr[0][out.stride[0] * y + x], chroma[0], chroma[1]};
    }

    Bytes file;
    Bytes buffer;
    SAL_FRAME_BUF in = {};
    SAL_FRAME_BUF out = {};
};

void expectColours(const Decode &decode, const PictureCase &picture)
{
    constexpr i32 rounding = 2;
    // Starts half a tile in, away from the edges, where neighbouring colours may mix.
    for (u32 y = picture.tile / 2; y < picture.height; y += picture.tile)
        for (u32 x = picture.tile / 2; x < picture.width; x += picture.tile) {
            SCOPED_TRACE(testing::Message() << "at " << x << ", " << y);
            Yuv seen = decode.at(x, y), expected = picture.expected(x, y);
            EXPECT_NEAR(seen.y, expected.y, rounding);
            EXPECT_NEAR(seen.u, expected.u, rounding);
            EXPECT_NEAR(seen.v, expected.v, rounding);
        }
}

} // namespace

TEST(PictureDecoder, GivesTheKnownColoursAtTwoAlignments)
{
    for (const PictureCase &picture : pictures()) {
        // No picture is wider than 100, so the second alignment gives a stride of 128 throughout
        // and the first one none beyond the width.
        for (u32 align : {2, 128}) {
            SCOPED_TRACE(testing::Message() << picture.name << ", lines of " << align);
            Decode decode(picture.file, 64 * 1024, align);
            u32 width = 0, height = 0, type = 0;
            Jdec_drvParse(&decode.in, &width, &height, &type);
            EXPECT_EQ(type, picture.type);
            EXPECT_EQ(width, picture.parsedWidth);
            EXPECT_EQ(height, picture.height);

            ASSERT_EQ(decode.run(), 0);
            const SAL_FRAME_BUF &out = decode.out;
            EXPECT_EQ(out.width, picture.width);
            EXPECT_EQ(out.height, picture.height);
            EXPECT_EQ(out.stride[0], align == 2 ? picture.width : 128);
            // The decoder replaces the capacity by the bytes used, padding included: 128 * 50 * 3
            // / 2 = 9600 for the JPEGs.
            EXPECT_EQ(out.bufLen, out.stride[0] * out.height * 3 / 2);
            expectColours(decode, picture);
            // The decoder must not write to its input.
            EXPECT_EQ(decode.file, picture.file);
        }
    }
}

// --- What does not fit, or is not whole ---------------------------------------------------------

namespace {

Bytes flatJpeg(std::vector<u8> sampling, u8 luma, bool isProgressive = false)
{
    // One colour throughout, so any decoded pixel can stand for the picture. The fourth component
    // is 255, which leaves the others as they are.
    return test::makeJpeg({64, 32, sampling, isProgressive}, [=](u32, u32) {
        return std::vector<u8>{luma, 90, 170, 255};
    });
}

constexpr auto grey = [](u32, u32) { return Colour{99, 99, 99}; };

Bytes patched(Bytes file, u32 offset, const Bytes &bytes)
{
    // Overwrites in place, so the file keeps its length; offset and bytes must lie within it.
    std::ranges::copy(bytes, file.begin() + offset);
    return file;
}

/** A JPEG with another picture's frame header in front of its own. */
Bytes withHeaderOf(const Bytes &other, Bytes jpeg)
{
    auto headerOf = [](const Bytes &file) {
        const u8 marker[] = {0xFF, 0xC0};
        return std::ranges::search(file, marker).begin();
    };
    auto header = headerOf(other);
    // The length field counts itself but not the two marker bytes, hence the 2 added. Its low byte
    // is enough for these short headers: three components make 17, so 19 bytes are copied.
    jpeg.insert(jpeg.begin() + (headerOf(jpeg) - jpeg.begin()), header, header + 2 + header[3]);
    return jpeg;
}

/** The part of a JPEG with this share of its coded data. */
Bytes cutShort(const Bytes &file, u32 percent)
{
    const u8 scanMarker[] = {0xFF, 0xDA};
    // All headers in front of the scan stay whole, so only the picture data is cut, not the
    // announced size.
    size_t start = std::ranges::search(file, scanMarker).begin() - file.begin();
    return {file.begin(), file.begin() + start + (file.size() - start) * percent / 100};
}

} // namespace

TEST(PictureDecoder, KeepsToTheRoomToTheByte)
{
    constexpr i32 tooSmall = JDEC_BUFFER_TOO_SMALL;
    const struct {
        const char *name;
        Bytes file;
        u32 align;
        // The smallest capacity that works. Some kinds need more than the finished picture: four
        // components take 4 * 2048 bytes for their planes and 3072 for the result, 11264 together.
        u32 need;
        i32 refusal;
    } cases[] = {
        {"4:2:0", flatJpeg({0x22, 0x11, 0x11}, 50), 2, 64 * 32 * 3 / 2, tooSmall},
        {"4:2:0 with a stride", flatJpeg({0x22, 0x11, 0x11}, 50), 128, 128 * 32 * 3 / 2, tooSmall},
        {"4:2:2", flatJpeg({0x21, 0x11, 0x11}, 50), 2, 3 * 64 * 32, tooSmall},
        {"grey", flatJpeg({0x11}, 50), 2, 64 * 32 * 3 / 2, tooSmall},
        {"four components", flatJpeg({0x11, 0x11, 0x11, 0x11}, 50), 2,
         4 * 64 * 32 + 64 * 32 * 3 / 2, tooSmall},
        {"progressive", flatJpeg({0x22, 0x11, 0x11}, 50, true), 2,
         3 * 16 * 128 + 128 + 48 * 128 + 1, tooSmall},
        {"BMP", test::makeBmp(33, 24, 24, grey), 64, 64 * 24 * 3 / 2, -1},
        {"PNG", test::makePng(32, 24, grey), 2, 32 * 24 * 3 / 2, -1},
        {"raw", Bytes(100, 7), 2, 100, -1},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        // Only a JPEG is refused with the special code, and only for a JPEG does jpegRoom name a
        // size; for the rest it returns 0.
        const bool isJpeg = one.refusal == tooSmall;
        // The capacity of 0 shows that the need is known from the file alone. The temporary lives
        // until the whole expression ends, so in stays valid during the call.
        EXPECT_EQ(dsp::jpegRoom(Decode(one.file, 0).in, one.align), isJpeg ? one.need : 0);
        EXPECT_EQ(Decode(one.file, one.need, one.align).run(), 0);
        // One byte less has to be refused, and the heap buffer of exactly that size exposes a
        // write that comes first.
        EXPECT_EQ(Decode(one.file, one.need - 1, one.align).run(), one.refusal);
    }
}

TEST(PictureDecoder, RefusesHeadersThatAreCutOrOverflow)
{
    Bytes bmp = test::makeBmp(36, 24, 24, grey), png = test::makePng(32, 24, grey);
    Bytes jpeg = flatJpeg({0x22, 0x11, 0x11}, 50);
    const u8 frameMarker[] = {0xFF, 0xC0};
    // Behind the marker come two length bytes and one for the precision, so height and width start
    // 5 bytes in.
    u32 sides = std::ranges::search(jpeg, frameMarker).begin() - jpeg.begin() + 5;
    const struct {
        const char *name;
        // The patches hit fixed header fields: in a BMP the width at 18, the height at 22 and the
        // bits per pixel at 28; in a PNG the chunk name at 12 and the width at 16. A BMP 2^30 wide
        // and 4 high with 3 bytes per pixel has 3 * 2^32 bytes, which is 0 in 32 bits. The one of
        // 2^72 bytes does the same to 64 bits.
        Bytes file;
        u32 type; // as parsed
    } cases[] = {
        {"nothing", {}, JDEC_PIC_RAW},
        {"start of a JPEG", {jpeg.begin(), jpeg.begin() + 30}, JDEC_PIC_RAW},
        {"start of a BMP", {'B', 'M'}, JDEC_PIC_RAW},
        {"start of a PNG", {png.begin(), png.begin() + 23}, JDEC_PIC_RAW},
        {"BMP without its last pixel", {bmp.begin(), bmp.end() - 1}, JDEC_PIC_RAW},
        {"BMP from top to bottom", patched(bmp, 22, {0xE8, 0xFF, 0xFF, 0xFF}), JDEC_PIC_RAW},
        {"BMP of 2^31 bytes and more", patched(bmp, 18, {0, 0, 0, 0x40, 4}), JDEC_PIC_RAW},
        {"BMP of 2^72 bytes", patched(bmp, 18, {0, 0, 0, 0x40, 0, 0, 0, 0x40, 1, 0, 0, 0x80}),
         JDEC_PIC_RAW},
        {"BMP of 16 bits", patched(bmp, 28, {16}), JDEC_PIC_BMP},
        {"PNG of one column", test::makePng(1, 24, grey), JDEC_PIC_PNG},
        {"PNG of 16,000 x 16,000", patched(png, 16, {0, 0, 0x3E, 0x80, 0, 0, 0x3E, 0x80}),
         JDEC_PIC_PNG},
        {"PNG of 65,568 x 24", patched(png, 17, {1}), JDEC_PIC_PNG},
        {"PNG that begins with another chunk", patched(png, 12, {'t', 'E', 'X', 't'}),
         JDEC_PIC_PNG},
        {"JPEG of 65535 x 65535", patched(jpeg, sides, {0xFF, 0xFF, 0xFF, 0xFF}), JDEC_PIC_JPEG},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.name);
        Decode decode(one.file, 32 * 1024);
        u32 width = 0, height = 0, type = 0;
        EXPECT_EQ(Jdec_drvParse(&decode.in, &width, &height, &type), 0);
        EXPECT_EQ(type, one.type);
        // What is not recognised is reported as raw with 32 x 32. None of the files has that size
        // itself, so the two sides of the comparison must agree.
        EXPECT_EQ(width == 32 && height == 32, type == JDEC_PIC_RAW);
        EXPECT_NE(decode.run(), 0);
    }
    // The refusals have to come from the checks, before the converter is called at all.
    EXPECT_EQ(board::callCount("PICCONV_ConvertOnePicture"), 0U) << "too late";
}

TEST(PictureDecoder, RefusesAPictureThatIsNotTheAnnouncedOne)
{
    const Bytes colour = flatJpeg({0x22, 0x11, 0x11}, 50), grey = flatJpeg({0x11}, 50);
    const Bytes small = test::makeJpeg({16, 16, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return std::vector<u8>{50, 90, 170};
    });
    // The decoder meets the foreign header first: a smaller picture than the coded one, then too
    // few components, then too many.
    const Bytes files[] = {withHeaderOf(small, colour), withHeaderOf(grey, colour),
                           withHeaderOf(colour, grey)};
    for (const Bytes &file : files) {
        // There is room for the whole coded picture, so the refusal must come from the mismatch
        // and not from a full buffer.
        Decode decode(file, 64 * 32 * 3);
        EXPECT_EQ(decode.run(), -1) << &file - files;
    }
    // Now the room fits just the announced 16 x 16, so decoding the real 64 x 32 would run out of
    // the buffer.
    EXPECT_EQ(Decode(withHeaderOf(small, colour), 16 * 16 * 3 / 2).run(), -1) << "no more room";
}

TEST(PictureDecoder, RefusesManyScansWhichTakeMinutes)
{
    const Bytes file = flatJpeg({0x22, 0x11, 0x11}, 50, true);
    // A scan header for one component and coefficients 1 to 63, with no data behind it: ten bytes
    // that can still cost a pass over the whole picture.
    const Bytes emptyScan = {0xFF, 0xDA, 0, 8, 1, 1, 0, 1, 63, 0};
    for (u32 scans : {50, 250}) {
        // The end mark is taken off, so that the added scans still belong to the picture, and is
        // put back after them.
        Bytes longer(file.begin(), file.end() - 2); // without the end mark
        for (u32 i = 0; i < scans; i++)
            longer.insert(longer.end(), emptyScan.begin(), emptyScan.end());
        longer.insert(longer.end(), {0xFF, 0xD9});
        EXPECT_EQ(Decode(longer, 64 * 1024).run(), scans == 50 ? 0 : -1);
    }
}

TEST(PictureDecoder, AcceptsWhatIsMostlyThere)
{
    // Rows of blocks alternate between dark and light, so the coded data is spread over the full
    // height and a cut loses rows at the bottom.
    Bytes whole = test::makeJpeg({64, 160, {0x11}}, [](u32 column, u32 row) {
        return std::vector<u8>{u8(row % 2 ? 60 + column : 160 + column)};
    });
    EXPECT_EQ(Decode(cutShort(whole, 93), 64 * 1024).run(), 0);
    EXPECT_EQ(Decode(cutShort(whole, 75), 64 * 1024).run(), -1);
    // The same cut file passes once the decoder's result is QJAJPGD_PARTLY, so that result counts
    // as success.
    board::failNext("QJAJPGD_Process", 1, QJAJPGD_PARTLY);
    EXPECT_EQ(Decode(cutShort(whole, 75), 64 * 1024).run(), 0);
}

TEST(PictureDecoder, MakesTheSameBmpOfAUsbCameraFrame)
{
    // The frame gets lines of 128 bytes and the picture lines of 100, yet the BMP made from them
    // must not differ.
    Decode picture(pictures()[0].file, 64 * 1024), frame(picture.file, 64 * 1024, 128);
    for (Decode *decode : {&picture, &frame}) {
        decode->out.outType = JDEC_OUT_BMP24;
        decode->out.bmpBufSize = decode->out.bufLen;
    }
    EXPECT_EQ(Jdec_drvJpgProcExt(&picture.in, &picture.out), 0);
    EXPECT_EQ(Jdec_drvUsbCamProcExt(&frame.in, &frame.out), 0);
    // 54 bytes of header and rows of 300 bytes, which need no padding as 300 is a multiple of 4.
    ASSERT_EQ(frame.out.bufLen, 54U + 100 * 50 * 3);
    EXPECT_TRUE(std::equal(&frame.buffer[0], &frame.buffer[frame.out.bufLen], &picture.buffer[0]));
}

// --- Hardware -----------------------------------------------------------------------------------

namespace {

// The video decoder library is started for each test, but Jdec_drvInit is left to the tests, since
// one of them makes it fail.
class HardwareDecoder : public testing::Test {
protected:
    void SetUp() override { hd_videodec_init(); }

    static Decode hardwareDecode(const Bytes &file)
    {
        Decode decode(file, 64 * 1024);
        u32 type;
        // The parsed size goes into the input itself, so the hardware is asked for the size that
        // the header announces.
        Jdec_drvParse(&decode.in, &decode.in.width, &decode.in.height, &type);
        decode.in.decMode = JDEC_MODE_HARD;
        decode.out.bmpBufSize = decode.out.bufLen;
        return decode;
    }
};

} // namespace

TEST_F(HardwareDecoder, GivesEachThreadItsOwnPictureWhateverFails)
{
    ASSERT_EQ(Jdec_drvInit(), 0);
    ASSERT_EQ(Jdec_drvInit(), 0);
    // The second start must find the decoder running and open nothing.
    EXPECT_EQ(board::callCount("hd_videodec_open"), 1U);
    // Taken after the start, so what the decoder keeps for good is not mistaken for a leak.
    board::MemoryUse before = board::memoryUse();

    constexpr u32 threadCount = 4, pictures = 60;
    std::atomic<u32> right = 0;
    std::vector<std::thread> threads;
    // The number is captured by value, because the loop goes on changing it while the threads run.
    for (u32 thread = 0; thread < threadCount; thread++)
        threads.emplace_back([&, thread] {
            for (u32 i = 0; i < pictures; i++) {
                // The values run from 10 to 10 + 3 * 60 + 59 = 249: each picture has its own, and
                // one that reaches the wrong thread is noticed.
                u8 luma = 10 + thread * pictures + i;
                Decode decode = hardwareDecode(flatJpeg({0x22, 0x11, 0x11}, luma));
                right += Jdec_drvJpgProc(&decode.in, &decode.out) == 0 && decode.buffer[0] == luma;
                const char *const steps[] = {
                    "hd_common_mem_get_block", "hd_common_mem_blk2pa",     "hd_common_mem_mmap",
                    "hd_videodec_push_in_buf", "hd_videodec_pull_out_buf",
                };
                // Every fourth picture arms one failure, and i / 4 walks through the five steps
                // three times per thread. The failure strikes whichever thread makes that call
                // next.
                if (i % 4 == 0)
                    board::failNext(steps[i / 4 % std::size(steps)]);
            }
        });
    for (std::thread &thread : threads)
        thread.join();

    // Failed steps must not cost a picture: each one still has to arrive with its own luma.
    EXPECT_EQ(right, threadCount * pictures);
    // Guards against a test that passes without the hardware having done its share.
    EXPECT_GT(board::callCount("hd_videodec_pull_out_buf"), 10U);
    // Blocks taken before a failed step have to be given back too.
    EXPECT_EQ(board::memoryUse(), before);
}

TEST_F(HardwareDecoder, MakesABmpOfEitherHardwareFormat)
{
    ASSERT_EQ(Jdec_drvInit(), 0);
    // 32 rows are two rows of MCUs, so the upper half is red and the lower half green.
    Bytes file = test::makeJpeg({64, 32, {0x22, 0x11, 0x11}}, [](u32, u32 row) {
        return row == 0 ? std::vector<u8>{82, 90, 240} : std::vector<u8>{145, 54, 34};
    });
    for (bool is422 : {false, true}) {
        board::decodeAsYuv422(is422);
        Decode decode = hardwareDecode(file);
        decode.out.outType = JDEC_OUT_BMP32_HALF;
        ASSERT_EQ(Jdec_drvJpgProcExt(&decode.in, &decode.out), 0);
        EXPECT_EQ(decode.out.bufLen, 54U + 32 * 16 * 4);
        // The halved picture has 16 rows of 32 pixels with 4 bytes each, so row 15 is the last.
        // Pixels are stored blue, green, red.
        const u8 *top = decode.buffer.data() + 54, *bottom = top + 32 * 15 * 4;
        EXPECT_TRUE(top[2] > 250 && top[1] < 5 && top[0] < 5) << "red on top";
        EXPECT_TRUE(bottom[2] < 5 && bottom[1] > 250 && bottom[0] < 5) << "green below";
    }
    // Without this check, decoding in software could hide a failure of the hardware way.
    EXPECT_EQ(board::callCount("QJAJPGD_Process"), 0U);
}

TEST_F(HardwareDecoder, RefusesAPictureThatIsNotTheAnnouncedOne)
{
    ASSERT_EQ(Jdec_drvInit(), 0);
    const Bytes large = test::makeJpeg({2048, 1600, {0x22, 0x11, 0x11}}, [](u32, u32) {
        return std::vector<u8>{50, 90, 170};
    });
    // The header promises 64 x 32, while 2048 x 1600 pixels are coded behind it, far more than the
    // 64 KB of the output.
    Decode decode = hardwareDecode(withHeaderOf(flatJpeg({0x22, 0x11, 0x11}, 50), large));
    EXPECT_EQ(Jdec_drvJpgProc(&decode.in, &decode.out), -1);
    EXPECT_EQ(board::callCount("hd_videodec_push_in_buf"), 1U);
    // The file is handed in once, but no decoded frame may be fetched for it.
    EXPECT_EQ(board::callCount("hd_videodec_pull_out_buf"), 0U);
}

TEST_F(HardwareDecoder, TakesTheSamePortsAfterAFailedStart)
{
    board::failNext("hd_videodec_start");
    EXPECT_EQ(Jdec_drvInit(), -1);
    EXPECT_EQ(Jdec_drvInit(), 0);
    auto opened = board::calls("hd_videodec_open");
    ASSERT_EQ(opened.size(), 2U);
    // Equal arguments show that the failed start gave its ports back; otherwise the second one
    // would have had to open others.
    EXPECT_EQ(opened[0].argument, opened[1].argument);
}

TEST_F(HardwareDecoder, RefusesMissingBuffers)
{
    ASSERT_EQ(Jdec_drvInit(), 0);
    Decode decode = hardwareDecode(flatJpeg({0x22, 0x11, 0x11}, 50));
    decode.out.virAddr[0] = nullptr;
    EXPECT_EQ(Jdec_drvJpgProc(&decode.in, &decode.out), -1);
    // The output is restored first, so that the second refusal can come from the missing input
    // alone.
    decode.out.virAddr[0] = decode.buffer.data();
    decode.in.virAddr[0] = nullptr;
    EXPECT_EQ(Jdec_drvJpgProc(&decode.in, &decode.out), -1);
}

TEST_F(HardwareDecoder, PreparesAFrameOnceAndAgain)
{
    // Both calls share this request and must end at the same block, so preparing a frame again
    // takes no new memory.
    JDEC_FRAME_REQ request = {0, HAL_DDR_FIRST, 0, nullptr, 0, 64 * 32 * 2, 64, 32};
    SOC_VIDEO_FRAME first = {}, second = {};
    ASSERT_EQ(Jdec_halAllocFrameBuf(&request, &first), 0);
    ASSERT_EQ(Jdec_halAllocFrameBuf(&request, &second), 0);
    EXPECT_EQ(first.ddrId, 0U);
    EXPECT_EQ(second.ddrId, 0U);
    EXPECT_EQ(second.block, first.block);
}
