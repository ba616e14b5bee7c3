// Text in the middle of the cameras' pictures: what the engine gets, and what comes of its results.
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "analytics/ocr_drv.h"
#include "analytics/ocr_hal.h"
#include "board/neural/control.h"
#include "dsp/capture.h"
#include "soc/neural.h"
#include "tests/analytics/lent.h"
#include "tests/analytics/scene.h"
#include "tests/support/shared_path.h"

namespace {

constexpr u8 dark = 16, grey = 120, bright = 235;

/** A hand-made result: one target, whose first line is no text. */
struct Result {
    explicit Result(u32 lineCount) : lines(lineCount)
    {
        target.lineCount = lineCount;
        for (u32 i = 0; i < lineCount; i++)
            target.lines[i].line = &lines[i];
        record.entries[0].type = 2;
        record.entries[0].list = &list;
        record.entryCount = 1;
    }
    // The pointers lead into this very object, so a copy would still refer to the lines and the
    // target of the first.
    Result(const Result &) = delete;

    SOC_TEXT_RESULT record = {};
    SOC_TEXT_TARGETS list = {&target, 1};
    SOC_TEXT_TARGET target = {};
    std::vector<SOC_TEXT_LINE> lines;
};

// Adds one slot for each string, so that a character of three bytes in UTF-8 counts as one;
// strncpy fills the rest of the slot with zeros.
void write(SOC_TEXT_LINE &line, std::initializer_list<const char *> characters)
{
    for (const char *character : characters)
        strncpy(line.characters[line.characterCount++], character, SOC_TEXT_CHAR_SIZE);
}

std::string resultPath(u32 number)
{
    return board::machinePath("/home/config/ocr/result_" + std::to_string(number) + ".txt");
}

std::string resultFile(u32 number)
{
    std::ifstream file(resultPath(number), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/** Luma of the corners and of the middle of the upper left quarter, as the engine gets them. */
struct Seen {
    u8 corners[4];
    u8 quarter;
    bool operator==(const Seen &) const = default;
};

std::atomic<u64> lastSeen; // a Seen in a word, 0 before the first
// Five bytes go into the word and the other three stay 0, so a test reads all of them from one
// picture in a single atomic step.
static_assert(sizeof(Seen) <= sizeof(u64));

// Hands the result back unchanged on every path, so the work goes on as if nobody had looked.
// Packages of another kind or size are passed over and leave lastSeen as it was.
void *look(u32 id, void *result)
{
    if (id != QRN_DATA_PACKAGE)
        return result;
    const auto &package = *static_cast<QRN_INPUT_PACKAGE *>(result);
    const auto &image = *static_cast<SOC_REQUEST_IMAGE *>(package.request);
    if (image.width != OCR_SIDE || image.height != OCR_SIDE)
        return result;
    auto luma = [&](u32 x, u32 y) { return image.luma[y * image.lumaStride + x]; };
    constexpr u32 last = OCR_SIDE - 1;
    const Seen seen = {{luma(0, 0), luma(last, 0), luma(0, last), luma(last, last)},
                       luma(OCR_SIDE / 4, OCR_SIDE / 4)};
    u64 word = 0;
    memcpy(&word, &seen, sizeof(seen));
    lastSeen = word;
    return result;
}

bool awaitSeen(const Seen &expected)
{
    return waitUntil([&] {
        const u64 word = lastSeen;
        return memcmp(&word, &expected, sizeof(expected)) == 0;
    });
}

class Text : public testing::TestWithParam<u32> {};

} // namespace

TEST_P(Text, TheEngineGetsTheMiddleOfThePictureUpright)
{
    TestHost host(GetParam());
    ASSERT_EQ(host.start(), 0);
    board::setTimeShown(false);
    const u32 width = GetParam() == 103 ? 1920 : 1080, height = 3000 - width;
    // With a side of 1024, a picture of 1920 by 1080 gives 448 and 28.
    const u32 x = (width - OCR_SIDE) / 2, y = (height - OCR_SIDE) / 2;
    // Painted at full size, so that the edges are exact: a cut that is off by a pixel shows dark
    // in a corner. The grey square covers 128 to 383 of the cut both ways and so lies around the
    // sample at 256, in one quarter only, which tells a turned or mirrored picture from an upright
    // one.
    Scene(width, height, dark)
        .paint(x, y, OCR_SIDE, OCR_SIDE, bright)
        .paint(x + 128, y + 128, 256, 256, grey)
        .show();
    ASSERT_EQ(host.startCameras(), 0);
    board::setResultFilter(&look);
    ASSERT_EQ(Ocr_tskInit(), 0);
    ASSERT_EQ(Ocr_CmdStart(0, nullptr), 0);
    EXPECT_TRUE(awaitSeen({{bright, bright, bright, bright}, grey})) << std::hex << lastSeen;
    EXPECT_EQ(Ocr_CmdStart(0, nullptr), 0) << "it runs already";

    // The framework's end neither keeps the thread nor a picture.
    EXPECT_EQ(OcrHal_DeinitEng(), 0);
    EXPECT_EQ(Ocr_CmdStop(0, nullptr), 0);
    EXPECT_TRUE(waitUntil([] { return !sharedPath(); })) << "all pictures are back";
    EXPECT_FALSE(std::filesystem::exists(resultPath(0))) << "there was no text";
}

INSTANTIATE_TEST_SUITE_P(Boards, Text, testing::Values(108, 119, 103));

TEST(TextRecognition, ReadsThePicturesOfTheUsbCameraToo)
{
    TestHost host(40);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_USB_CAPT_START), 0);
    board::setResultFilter(&look);
    ASSERT_EQ(Ocr_tskInit(), 0);
    OCR_PARAM usb = {OCR_SRC_USB};
    ASSERT_EQ(Ocr_CmdStart(0, &usb), 0);
    EXPECT_TRUE(waitUntil([] { return lastSeen != 0; }));
}

TEST(TextRecognition, AResultBecomesAFileWithALineForEachOfItsOwn)
{
    // Static, since the filter below has no captures and could not reach a local one.
    static Result result(4);
    SOC_TEXT_LINE &polygon = result.lines[1], &rect = result.lines[2], &empty = result.lines[3];
    polygon.shape = SOC_TEXT_POLYGON;
    // Shares of the picture's side: 0.5 of 1024 is 512, and 0.2501 gives 256.1, which the file
    // shows as 256.
    polygon.polygon = {4, {{0, 0}, {0.5F, 0}, {0.5F, 0.25F}, {0, 0.2501F}}};
    polygon.word16 = 7;
    write(polygon, {"门", "牌", "8", "A"});
    rect.shape = SOC_TEXT_RECT;
    rect.rect = {0.25F, 0.5F, 0.125F, 0.0625F};
    write(rect, {"x"});
    // No characters at all: the file has ^0^ in place of the text.
    empty.shape = SOC_TEXT_RECT;

    TestHost host(103);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    board::setResultFilter(
        [](u32 id, void *data) -> void * { return id == SOC_DATA_TEXT ? &result.record : data; });
    ASSERT_EQ(Ocr_tskInit(), 0);
    char command[] = "save 1";
    EXPECT_EQ(Ocr_drvProcProcess(command), 0);
    ASSERT_EQ(Ocr_CmdStart(0, nullptr), 0);
    // The second file is awaited so that the first is complete when it is read.
    EXPECT_TRUE(waitUntil([] { return std::filesystem::exists(resultPath(1)); }));
    EXPECT_EQ(
        std::filesystem::file_size(board::machinePath("/home/config/ocr_1024x1024_0_nv12.yuv")),
        OCR_SIDE * OCR_SIDE * 3 / 2);
    // The head counts all four lines, although the first is no text and only three follow. The
    // number before the text is word16, 7 for the polygon and 0 for the others.
    EXPECT_EQ(resultFile(0), "/home/config/ocr/result_0.txt 4\r\n"
                             " 0 0 512 0 512 256 0 256 7 门牌8A\r\n"
                             " 256 512 128 64 0 x\r\n"
                             " 0 0 0 0 0  ^0^\r\n");
}

TEST(TextRecognition, ResultsAreCutToTheirArrays)
{
    EXPECT_EQ(OcrHal_save(nullptr), i32(0x89000002));
    Result result(2);
    // The counts promise far more than there is. The head shows a cut to 31 lines, and those after
    // the second have no line behind them, since target starts zeroed.
    result.record.entryCount = result.target.lineCount = 1'000'000;
    SOC_TEXT_LINE &line = result.lines[1];
    line.shape = SOC_TEXT_POLYGON;
    line.polygon.count = 1'000'000;
    // Fills every slot to its last byte, so no zero ends the text and only the array's size can.
    std::fill_n(&line.characters[0][0], sizeof(line.characters), 'x');
    line.characterCount = 255;
    std::string points;
    for (u32 i = 0; i < std::size(line.polygon.points); i++)
        points += " 0 0";
    EXPECT_EQ(OcrHal_save(&result.record), 0);
    EXPECT_EQ(resultFile(0), "/home/config/ocr/result_0.txt 31\r\n" + points + " 0 " +
                                 std::string(sizeof(line.characters), 'x') + "\r\n");

    // None of these has a text.
    result.target.lineCount = 1;
    EXPECT_EQ(OcrHal_save(&result.record), 0);
    result.target.lineCount = 2;
    for (u32 type : {1, 11}) {
        result.record.entries[0].type = type;
        EXPECT_EQ(OcrHal_save(&result.record), 0);
    }
    // Numbers are given only to results with text, or a second file would be here.
    EXPECT_FALSE(std::filesystem::exists(resultPath(1)));
}

TEST(TextRecognition, AStartThatFailsTakesNothingAndTheNextOneGoesOn)
{
    TestHost host(103);
    EXPECT_EQ(Ocr_drvStart(nullptr), -1) << "before the module's own start";
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(Ocr_tskInit(), 0);
    EXPECT_EQ(OcrHal_DeinitEng(), -1);
    EXPECT_EQ(board::callCount("QRN_UnloadModel_V2"), 0U);

    const u32 channels = lentChannels();
    struct {
        const char *function;
        u32 count;
    } failures[] = {{"vendor_ai_drv_nue_init", 1}, {"QRN_Init_V2", 1},
                    {"QRN_LoadModel_V2 21", 1},    {"QRN_Create_V2 21", 1},
                    {"QRN_SetCallback_V2", 1},     {"hd_common_mem_alloc", 3},
                    {"hd_videoproc_start", 2}};
    for (auto [function, count] : failures) {
        board::failNext(function, count);
        EXPECT_EQ(Ocr_drvStart(nullptr), -1) << function;
        EXPECT_EQ(lentChannels(), channels) << function;
    }
    // Neither source can be had here: no USB camera was started, and OCR_SRC_MAX lies past the
    // last one.
    for (u32 source : {OCR_SRC_USB, OCR_SRC_MAX}) {
        OCR_PARAM param = {source};
        EXPECT_EQ(Ocr_drvStart(&param), -1) << source;
        EXPECT_EQ(Ocr_CmdStop(0, &param), 0) << source;
    }
    EXPECT_EQ(Ocr_drvStart(nullptr), 0);
    EXPECT_EQ(lentChannels(), channels + 1);
    // The framework is initialised twice over all these attempts, so what one start has set up
    // stays for the next, even if a later step of it failed.
    EXPECT_EQ(board::callCount("QRN_Init_V2"), 2U);
    EXPECT_EQ(board::callCount("QRN_Create_V2"), 2U);
}
