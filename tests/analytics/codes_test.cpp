// 2D codes that visitors hold before the cameras, as a host gets them.
#include <dlfcn.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "analytics/qr_dev.h"
#include "analytics/qr_drv.h"
#include "board/processing/control.h"
#include "dsp/capture.h"
#include "soc/analytics.h"
#include "soc/isp.h"
#include "tests/analytics/lent.h"
#include "tests/analytics/scene.h"
#include "tests/support/gate.h"
#include "tests/support/shared_path.h"
#include "tests/support/wait.h"
#include "vproc/shared_channel.h"

namespace {

// Puts codes into the pictures of a simulated board and checks what a host is told of them: text,
// place in the search window, angle and camera. A test starts cameras and search by host commands,
// then takes the result events, whose payload is a CODE_RESULT with the text behind it. The
// counters in g_stQrStatus tell how many pictures were searched, so that a missing result can be
// told from a late one. Searching goes on beside the test, so results of an earlier scene may
// still arrive after a change.
const std::string ascii = "https://door.example/visit?id=4711";
const std::string chinese = "访客通行证：三号楼";
// The parentheses give 255 characters; braces would be read as a list of two.
const std::string longest(255, 'x');

/** The text lies in the library only during the event: it comes behind the record. */
void keepText(HostEvent &event)
{
    if (event.info.type != STREAM_ELEMENT_CODE_RESULT)
        return;
    CODE_RESULT code;
    // The record is copied out first, so code.text stays usable while the insert makes the payload
    // grow and perhaps move.
    memcpy(&code, event.payload.data(), sizeof(code));
    event.payload.insert(event.payload.end(), code.text, code.text + code.length);
}

struct ReadCode {
    u32 source;
    CODE_RESULT code;
    std::string text;
};

// Splits the payload at the size of the record: what follows is the text, 34 bytes for the ascii
// one. A payload too short for a record gives a zeroed code and an empty text.
ReadCode awaitCode()
{
    HostEvent event = TestHost::waitFor(STREAM_ELEMENT_CODE_RESULT);
    ReadCode read = {event.info.channel, {}, {}};
    if (event.payload.size() >= sizeof(read.code)) {
        memcpy(&read.code, event.payload.data(), sizeof(read.code));
        read.text.assign(event.payload.begin() + sizeof(read.code), event.payload.end());
    }
    return read;
}

/** Waits until a further picture has been taken and searched; the next one to come may be old. */
void awaitSearches(u32 source)
{
    // With the counter at 7 it waits for 9, since the picture counted as 8 may have been taken
    // before the call.
    u32 seen = g_stQrStatus.proce[source];
    EXPECT_TRUE(waitUntil([&] { return g_stQrStatus.proce[source] >= seen + 2; }));
}

/** Whether the ISP shows the visible camera's picture as codes need it. */
bool isInCodeMode()
{
    // Starts from 0, so a value that is never filled in does not pass for 70.
    CAPT_ISP_KEY_PRM contrast = {ISP_CONTRAST_I, 0};
    EXPECT_EQ(TestHost::send(HOST_CMD_GET_ISP_PARAM, 0, contrast), 0);
    return contrast.value == 70;
}

struct CodeBoard {
    u32 type;
    u32 x; // the middle of the search window in the upright picture
    u32 y;
    u32 windowX; // and in itself
    u32 windowY;
    u32 besideX; // where a whole code stands outside the window
    u32 besideY;
};

// GoogleTest finds this by the argument's type and names the board in its messages instead of
// printing raw bytes.
void PrintTo(const CodeBoard &board, std::ostream *out)
{
    *out << board.type;
}

class Codes : public testing::TestWithParam<CodeBoard> {};

test::Gate gate; // to the first setting of each mode

} // namespace

/** In place of the board's, as on a device. */
i32 ISP_SetKeyParam(u32 channel, void *handle, u32 key, const void *value)
{
    // RTLD_NEXT looks behind this definition; a plain lookup could find this function again and
    // recurse. Being static, the pointer is fetched once.
    static const auto board =
        reinterpret_cast<decltype(&ISP_SetKeyParam)>(dlsym(RTLD_NEXT, "ISP_SetKeyParam"));
    if (key == ISP_CONTRAST_I)
        gate.pass();
    return board(channel, handle, key, value);
}

TEST_P(Codes, ArriveWithTextPlaceAndAngle)
{
    const CodeBoard &place = GetParam();
    struct {
        std::string text;
        u32 side;
        i32 moved; // away from the middle of the window
        u32 degrees;
    } cases[] = {
        {ascii, 300, 0, 0}, {chinese, 280, 60, 90}, {ascii, 300, -40, 20}, {longest, 400, 0, 0}};
    TestHost host(place.type, keepText);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    for (const auto &[text, side, moved, degrees] : cases) {
        board::setCode({{text, place.x + moved, place.y, side, degrees}});
        // From the second case on the search is running already, and a start must still answer 0.
        ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
        ReadCode read = awaitCode();
        while (read.text != text && !testing::Test::HasFailure()) // still the one before
            read = awaitCode();
        EXPECT_EQ(read.source, QR_SRC_VISIBLE);
        // The window has the scale of the upright picture, so a shift carries over unchanged: on
        // board 108 a code at 600, 818 is expected at 348, 288, give or take 6.
        EXPECT_NEAR(read.code.x, i32(place.windowX) + moved, 6);
        EXPECT_NEAR(read.code.y, place.windowY, 6);
        EXPECT_NEAR(read.code.angle, degrees, 2);
    }

    board::setCode({{ascii, place.besideX, place.besideY, 300}});
    // The order matters: the first wait lets pictures with the last code pass, the emptying drops
    // their results, and only the second wait covers pictures that show nothing but the code
    // outside the window.
    awaitSearches(QR_SRC_VISIBLE);
    TestHost::takeEvents(STREAM_ELEMENT_CODE_RESULT);
    awaitSearches(QR_SRC_VISIBLE);
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_CODE_RESULT).empty());

    EXPECT_EQ(TestHost::send(HOST_CMD_QR_STOP), 0);
    // The pictures may come back after the stop has answered, hence the wait.
    EXPECT_TRUE(waitUntil([] { return !sharedPath(); })) << "all pictures are back";
}

// The code beside the window ends 10 pixels before it. On board 108 the window begins at 818 - 288
// = 530, and a code of side 300 around 370 reaches down to 520.
INSTANTIATE_TEST_SUITE_P(Boards, Codes,
                         testing::Values(CodeBoard{108, 540, 818, 288, 288, 540, 370},
                                         CodeBoard{130, 540, 960, 288, 288, 540, 512},
                                         CodeBoard{100, 540, 960, 288, 288, 540, 512},
                                         CodeBoard{119, 540, 960, 288, 288, 540, 512},
                                         CodeBoard{103, 960, 540, 288, 288, 512, 540},
                                         CodeBoard{40, 960, 540, 640, 512, 160, 540}));

TEST(CodeRecognition, BothCamerasOfTheCardReaderAreSearched)
{
    TestHost host(40, keepText);
    ASSERT_EQ(host.start(), 0);
    // The visible camera's window begins at 960 - 640 = 320 and 540 - 512 = 28, so the code lies
    // at 480, 572 in it; in the USB camera's window it is in the middle, at 640, 512.
    board::setCode({{chinese, 800, 600, 300}}); // in both windows
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_USB_CAPT_START), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START, 0, QR_PARAM{QR_SRC_USB}), 0);
    EXPECT_FALSE(isInCodeMode());
    ReadCode read = awaitCode();
    EXPECT_EQ(read.source, QR_SRC_USB);
    EXPECT_EQ(read.text, chinese);
    EXPECT_NEAR(read.code.x, 640, 6);
    EXPECT_NEAR(read.code.y, 512, 6);

    // Without a QR_PARAM the visible camera is meant. It starts before the other one stops, so
    // both are searched for a moment.
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_STOP, 0, QR_PARAM{QR_SRC_USB}), 0);
    EXPECT_TRUE(isInCodeMode()) << "the visible camera is still searched";
    // read still holds the USB result, so at least one more event is taken; further USB results
    // from before the stop are passed over.
    while (read.source != QR_SRC_VISIBLE && !testing::Test::HasFailure())
        read = awaitCode();
    EXPECT_EQ(read.text, chinese);
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_STOP), 0);
    EXPECT_FALSE(isInCodeMode());
}

TEST(CodeRecognition, AStopAndAStartFollowEachOther)
{
    TestHost host(103);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    for (u32 first : {HOST_CMD_QR_START, HOST_CMD_QR_STOP}) {
        const u32 second = first == HOST_CMD_QR_START ? HOST_CMD_QR_STOP : HOST_CMD_QR_START;
        test::expectInTurn(
            gate, [first] { return TestHost::send(first); },
            [second] { return TestHost::send(second); });
        // The later command decides: a start followed by a stop must leave both the ISP mode and
        // recog off, a stop followed by a start both on.
        EXPECT_EQ(isInCodeMode(), second == HOST_CMD_QR_START);
        EXPECT_EQ(g_stQrStatus.recog[QR_SRC_VISIBLE], second == HOST_CMD_QR_START);
    }
}

TEST(CodeRecognition, ACodeThatIsGoneIsNotFoundAtTheNextStart)
{
    TestHost host(104);
    ASSERT_EQ(host.start(), 0);
    board::setCode({{ascii, 960, 540, 300}});
    ASSERT_EQ(host.startCameras(), 0);
    // With a second user the shared path outlives the stop below, and sharedPath() can be
    // dereferenced there.
    ASSERT_EQ(dsp::openSharedChannel(0, SYSTEM_MOD_ID_JPEG), 0); // stays open for somebody else
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
    TestHost::waitFor(STREAM_ELEMENT_CODE_RESULT);
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_STOP), 0);
    // A picture that still shows the code is made ready before the code is taken away. If the next
    // start searched it, an event would come for a code that is gone.
    EXPECT_TRUE(waitUntil([] { return board::makePictureAhead(*sharedPath()); }));
    board::setCode({});
    const u32 searched = g_stQrStatus.proce[QR_SRC_VISIBLE];
    TestHost::takeEvents(STREAM_ELEMENT_CODE_RESULT);
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
    // Two further searches are needed: from 12 the counter must reach 14, so more than the first
    // picture after the start is covered.
    EXPECT_TRUE(waitUntil([&] { return g_stQrStatus.proce[QR_SRC_VISIBLE] > searched + 1; }));
    EXPECT_TRUE(TestHost::takeEvents(STREAM_ELEMENT_CODE_RESULT).empty());
}

TEST(CodeRecognition, AStartThatFailsTakesNothingAndTheNextOneGoesOn)
{
    TestHost host(103);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    // Taken before the first failure: each failed start must bring the number back to this, or a
    // channel would stay on loan.
    u32 channels = lentChannels();
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_START, 0, QR_PARAM{QR_SRC_USB}), -1) << "there is none";
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_START, 0, QR_PARAM{QR_SRC_MAX}), -1);
    for (const char *function : {"ZORTDCL_GetMemSize", "ZORTDCL_Create", "hd_videoproc_start"}) {
        board::failNext(function, function[0] == 'Z' ? 1 : 2, ZORTDCL_ERROR);
        EXPECT_EQ(TestHost::send(HOST_CMD_QR_START), -1) << function;
        EXPECT_EQ(lentChannels(), channels) << function;
        EXPECT_FALSE(isInCodeMode()) << function;
    }
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_START), 0) << "again";
    // Three failed starts and two good ones come to only two creations, so a start does not always
    // create anew.
    EXPECT_EQ(board::callCount("ZORTDCL_Create"), 2U);

    // One failed copy and one failed search must cost no more than their pictures; the counter has
    // to go on.
    board::failNext("hd_gfx_copy");
    board::failNext("ZORTDCL_Process", 1, ZORTDCL_ERROR);
    awaitSearches(QR_SRC_VISIBLE);
}

TEST(CodeRecognition, BoardsWithoutItRefuseItsCommands)
{
    TestHost host(121);
    ASSERT_EQ(host.start(), 0);
    for (u32 chan : {0, 1}) {
        EXPECT_EQ(TestHost::send(HOST_CMD_QR_START, chan), -1);
        EXPECT_EQ(TestHost::send(HOST_CMD_QR_STOP, chan), -1);
    }
}

TEST(CodeRecognition, ChannelOneOnlyWritesTheSearchedPictures)
{
    TestHost host(103);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START, 1), 0);
    // Channel 1 only switches the writing on: neither the ISP mode nor recog may change, and the
    // file is awaited only after channel 0 has started the search.
    EXPECT_FALSE(isInCodeMode());
    EXPECT_EQ(g_stQrStatus.recog[QR_SRC_VISIBLE], 0U);
    ASSERT_EQ(TestHost::send(HOST_CMD_QR_START), 0);
    std::string file = board::machinePath("/home/config/qr_576x576_0_nv12.yuv");
    // 576 * 576 is 331776 bytes, one for each pixel. The error_code keeps file_size from throwing
    // while the file is not there yet.
    EXPECT_TRUE(waitUntil([&] {
        std::error_code error;
        return std::filesystem::file_size(file, error) == 576 * 576 && !error;
    }));
    EXPECT_EQ(TestHost::send(HOST_CMD_QR_STOP, 1), 0);
}
