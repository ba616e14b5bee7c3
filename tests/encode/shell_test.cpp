// The debug shell's "enc:" commands.
#include <filesystem>

#include "board/device/control.h"
#include "encode/venc_drv.h"
#include "encode/venc_shell.h"
#include "platform/file.h"
#include "tests/encode/encoder_host.h"
#include "tests/support/log.h"
#include "tests/support/wait.h"

namespace {

// Types commands into the encoder's debug shell and looks at what they leave behind: results, log
// lines, the status table and files in the data folder. Each command goes to Venc_drvProcProcess()
// as a writable copy of the text, while EncoderHost supplies the running cameras and the live
// streams to compare with. Streams are stopped before their files are measured.
i32 type(std::string text)
{
    return Venc_drvProcProcess(text.data());
}

// A missing file counts as empty, so a size above 0 also proves that it exists.
u64 sizeOf(const std::string &name)
{
    std::filesystem::path file = board::machinePath(dsp::dataFolder + name);
    return std::filesystem::exists(file) ? std::filesystem::file_size(file) : 0;
}

// The position is taken for the length, so the file must stand at its end, as it does right after
// writing.
std::string contentOf(FILE *file)
{
    std::string text(ftell(file), ' ');
    rewind(file);
    EXPECT_EQ(fread(text.data(), 1, text.size(), file), text.size());
    return text;
}

} // namespace

class EncoderShell : public testing::Test {
protected:
    EncoderHost host{100, 25};
};

TEST_F(EncoderShell, AnswersWhatItCannotDo)
{
    constexpr struct {
        const char *text;
        i32 result;
        const char *log;
    } cases[] = {
        {"", -1, "Input Cmd error!"},
        {"infos", -1, "Input ERROR !"},
        {"fusion 1", -1, "Input ERROR !"},
        {"stream 0 0", -1, "Cmd error! Please input \"stream:devchan subchan enable\" "},
        {"stream 5 0 1", 0, ""},
        {"yuv 7 0 1", -1, "Enc Save YUV FAIL!"},
        {"res 7 0 1", -1, "Enc Switch Res  dev:7,chn:0,res:1 FAIL!"},
        {"start 7 0", -1, "Enc Start FAIL!"},
        {"setVencFpsTime 0", -1, "Timeout value = 0 err! Please input vlaue 1~3600"},
        {"setVencFpsTime 3601", -1, "Timeout value = 3601 err!"},
        {"SETVENCFPSTIME 3600", 0, ""},
    };
    for (const auto &[text, result, log] : cases) {
        EXPECT_EQ(type(text), result) << text;
        EXPECT_GE(test::logged(log), 1U) << text;
    }
    // The refused 0 and 3601 have left no trace; the last case has set it, though typed in
    // capitals.
    EXPECT_EQ(gstVencDrvCtrl.FpsTime, 3600U);
}

TEST_F(EncoderShell, RunsStreamsAndKeepsThemAsFiles)
{
    EXPECT_EQ(type("start 1 0"), 0);
    EXPECT_EQ(type("res 1 0 2"), 0);
    ASSERT_TRUE(host.waitForFrames(1, MAIN_STREAM_CHN, 2));
    EXPECT_EQ(host.pictures(1, MAIN_STREAM_CHN).back().width, 1280U);
    for (const char *what : {"stream", "rtp", "ps"})
        EXPECT_EQ(type(std::string(what) + " 1 0 1"), 0);
    // Frames have to pass while the three files are being written, or there would be nothing in
    // them.
    EXPECT_TRUE(host.waitForMoreFrames(1, MAIN_STREAM_CHN, 3));
    EXPECT_EQ(type("setPrivPrm 0"), 0);
    EXPECT_EQ(dsp::findVencChannel(1, MAIN_STREAM_CHN)->privValue, 0U);

    FILE *file = tmpfile();
    Venc_drvStatusInfoToFile(file);
    std::string status = contentOf(file);
    fclose(file);
    EXPECT_NE(status.find("|              9|              1|"), std::string::npos) << status;
    EXPECT_NE(status.find("|  0  |        1|        0|          1|          BIND|   1280|     720|"
                          "   25|       S264|     4M|        0|"),
              std::string::npos)
        << status;
    EXPECT_EQ(type("info"), 0);

    EXPECT_EQ(type("stop 1 0"), 0);
    EXPECT_GT(sizeOf("Venc_stream_chn_1_0.h264"), 0U);
    EXPECT_GT(sizeOf("venc_stream_1_0.rtp"), 0U);
    EXPECT_GT(sizeOf("venc_stream_1_0.ps"), 0U);

    EXPECT_TRUE(waitUntil([] { return type("yuv 0 0 3") == 0; })) << "there is no picture at first";
    // An NV12 picture has one and a half bytes for each pixel: 1088 x 1920 makes 3,133,440 bytes,
    // and three of them 9,400,320.
    EXPECT_EQ(sizeOf("Venc_yuv_chn0_1088x1920.nv12"), 3 * 1088 * 1920 * 3 / 2);
}

TEST_F(EncoderShell, FollowsTheNetworkRingUntilItIsToldAgain)
{
    EXPECT_EQ(type("start 0 0"), 0);
    ASSERT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, 1));
    // The first shareData starts the copy to the file, the second one ends it.
    EXPECT_EQ(type("shareData"), 0);
    EXPECT_TRUE(host.waitForMoreFrames(0, MAIN_STREAM_CHN, 3));
    // The stream stops before the copy does, so the copy can catch up with the last byte.
    EXPECT_EQ(type("stop 0 0"), 0);
    EXPECT_EQ(type("shareData"), 0);
    auto live = host.live(0, MAIN_STREAM_CHN);
    std::vector<u8> shared(sizeOf("VencShareData.rtp"));
    ASSERT_GT(shared.size(), 0U);
    ASSERT_LE(shared.size(), live.size());
    SAL_ReadFile((std::string(dsp::dataFolder) + "VencShareData.rtp").c_str(), shared.data(),
                 shared.size());
    // The copy began after the stream but ends with it, so it has to equal the tail of the live
    // data.
    EXPECT_TRUE(std::ranges::equal(shared, live.last(shared.size())));
}
