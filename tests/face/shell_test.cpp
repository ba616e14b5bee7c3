// The debug shell's commands for faces.
#include "face/dfr_shell.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "dsp/face.h"
#include "dsp/system.h"
#include "face/dfr_buffer.h"
#include "face/dfr_settings.h"
#include "platform/file.h"
#include "platform/status.h"
#include "tests/support/log.h"
#include "tests/support/picture_files.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

/** What a command prints on the library's console. */
std::string run(std::string command)
{
    testing::internal::CaptureStdout();
    Dfr_drvProcProcess(command.data());
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

bool has(const std::string &text, std::string_view part)
{
    return text.find(part) != std::string::npos;
}

DFR_IN_PROP settings()
{
    DFR_IN_PROP prop;
    EXPECT_EQ(Dfr_drvCurInPropCopy(&prop), 0);
    return prop;
}

i32 detect(u32 runStatus)
{
    DfrFdStartParam param = {};
    param.runStatus = runStatus;
    return TestHost::send(HOST_CMD_DFR_FACE_DETECT, 0, param);
}

} // namespace

TEST(FaceShell, ShowsThePipelineBeforeAndAfterItsStart)
{
    TestHost host(108);
    for (const char *command : {"INFO", "info all", "liveness", "version"})
        EXPECT_FALSE(run(command).empty()) << command;
    EXPECT_FALSE(has(run("info"), "em0"));
    EXPECT_EQ(host.send(HOST_CMD_DSP_HANDLE_SIGNAL), 0) << "the status dump has them, too";

    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.startCameras(), 0);
    board::setFaces({{.x = 300, .y = 500, .size = 320, .identity = 71}});
    ASSERT_EQ(detect(DFR_RUN_ALL), 0);
    host.waitFor(STREAM_ELEMENT_FR_RESULT);
    EXPECT_FALSE(has(run("info"), "em 0x")) << "nobody disturbs the pipeline";
    ASSERT_EQ(detect(DFR_RUN_STOPPED), 0);
    ASSERT_TRUE(waitUntil(
        [] { return SAL_queGetCount(Dfr_drvGetDrvInfo()->pstEmptyQue) == DFR_BUFFER_NUM; }));
    const std::string table = run("info");
    for (const char *part : {"| cablicOwn | cabEnable |", "(sendCnt ", "1080 x 1920| 432 x  768|",
                             "MainThr    : mainTryToGetDfrBuffer", "em5 main0 enc0", "vdcount1\t"})
        EXPECT_TRUE(has(table, part)) << part << table;
    size_t free = 0;
    for (size_t at = 0; (at = table.find("em 0x", at)) != std::string::npos; at++)
        free++;
    EXPECT_EQ(free, DFR_BUFFER_NUM);
    EXPECT_TRUE(has(run("version"), "20240101"));
}

TEST(FaceShell, SwitchesWhatItNames)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    struct {
        const char *command;
        const char *error; // NULL: done
    } cases[] = {
        {"inf", "cmd not support"},
        {"save", "param error Cmd[1]"},
        {"save 3", nullptr},
        {"saveqox 2", "param error Cmd[1]"},
        {"saveqox 2 500000", nullptr},
        {"isNight 1", nullptr},
        {"isNight 2", "set value error value = 2"},
        {"log 0 6 1", nullptr},
        {"log 0 9 1", "idx(9) wrong"},
        {"log 1 9 4", nullptr},
        {"log 1 10 1", "idx(10) wrong"},
        {"encqs 1", "please input encQS Cmd[2]!"},
        {"encqs 1 10", nullptr},
        {"encqs 1 9", "please input (10~100)"},
        {"encqs 1 101", "please input (10~100)"},
        {"cablic 0", nullptr},
        {"cablic 2", "set value error value = 2"},
        {"qrn 0 1 0", "param error Cmd[1]"},
    };
    for (const auto &[command, error] : cases) {
        const u32 errors = test::logged("");
        run(command);
        EXPECT_EQ(test::logged("") - errors, u32(error != nullptr)) << command;
        EXPECT_TRUE(!error || test::logged(error) > 0) << command;
    }
    const DFR_IN_PROP prop = settings();
    EXPECT_EQ(prop.isNight, 1U);
    EXPECT_EQ(prop.halLog[6], 1U);
    EXPECT_EQ(prop.drvLog[9], 4U);
    EXPECT_EQ(prop.encQuality, 10U);
    EXPECT_EQ(prop.cablicUse, 0U);
    EXPECT_EQ(g_stDspStatus.saveSwitch, 3U);
    EXPECT_EQ(g_stDspStatus.sQoxNv12, 2U);
    EXPECT_FLOAT_EQ(g_stDspStatus.lvthresh, 0.5F);
    run("encqs 0");
    EXPECT_EQ(settings().encQuality, 0U);
}

TEST(FaceShell, ReadsAndWritesFiles)
{
    TestHost host(108);
    host.para.modleCnt = 10;
    ASSERT_EQ(host.start(), 0);
    FACE_POOL_ACCESS access = {};
    ASSERT_EQ(host.send(HOST_CMD_DFR_BASE_CNT, 0, access), 0);
    FACE_MODEL model = {};
    memcpy(model.header, "FACEMODEL", 9);
    model.feature[5] = 55;
    const FACE_POOL_MODEL_REQ add = {5, 1, access.pool, &model, sizeof(model)};
    ASSERT_EQ(host.send(HOST_CMD_DFR_ADD_FACE_POOL, 0, add), 0);
    std::filesystem::create_directories(board::machinePath("/home/config/compare"));
    run("que 5");
    run("que 5");
    FACE_MODEL saved[3] = {};
    EXPECT_EQ(SAL_ReadFile("/home/config/que5.data", saved, sizeof(saved)), i32(2 * sizeof(model)));
    EXPECT_EQ(memcmp(&saved[1], &model, sizeof(model)), 0);
    run("que 99999");
    EXPECT_EQ(test::logged("que model error Cmd[1] 99999"), 1U);

    // The pictures of the files take the cameras' place.
    ASSERT_EQ(host.startCameras(), 0);
    run("insert 1");
    EXPECT_EQ(settings().insertFrm, 1U) << "files that are not there are left out";
    EXPECT_EQ(Dfr_drvGetDrvInfo()->insertType, u32(DFR_INSERT_BOTH));
    run("insert 0");
    EXPECT_EQ(settings().insertFrm, 0U);
    ASSERT_EQ(detect(DFR_RUN_ALL), 0);
    constexpr u32 width = 1080, height = 1920;
    std::vector<u8> picture(width * height * 3 / 2, 128);
    board::paintFace({.x = 300, .y = 500, .size = 320, .identity = 72},
                     {picture.data(), width, height, width, 1});
    std::filesystem::create_directories(board::machinePath("/mnt/sd"));
    for (const char *path : {"/mnt/sd/wl1080p.yuv", "/mnt/sd/ir1080p.yuv"})
        std::ofstream(board::machinePath(path), std::ios::binary)
            .write(reinterpret_cast<char *>(picture.data()), picture.size());
    run("insert 1");
    EXPECT_EQ(host.waitFor(STREAM_ELEMENT_FR_RESULT).as<DFR_1VN_RESULT>().trackId, 72U);
    ASSERT_EQ(detect(DFR_RUN_STOPPED), 0);

    std::ofstream(board::machinePath("/mnt/sd/wl1080p.yuv"), std::ios::app) << "more";
    run("insert 0");
    run("insert 1");
    EXPECT_EQ(settings().insertFrm, 0U) << "too long";
}

TEST(FaceShell, ComparesPicturesWithTheFirstOne)
{
    TestHost host(108);
    ASSERT_EQ(host.start(), 0);
    const std::filesystem::path folder = board::machinePath("/home/config/compare");
    std::filesystem::create_directories(folder);
    EXPECT_FALSE(has(run("jpgcmp"), "vs base.jpg")) << "there is none";
    const auto write = [](const std::filesystem::path &path, u16 identity) {
        constexpr u32 size = 240;
        std::vector<u8> luma(size * size, 128);
        if (identity)
            board::paintFace({.x = 40, .y = 40, .size = 160, .identity = identity},
                             {luma.data(), size, size, size, 1});
        const auto pixels = [&](u32 x, u32 y) {
            const u8 grey = luma[y * size + x];
            return test::Colour{grey, grey, grey};
        };
        const test::Bytes file = test::makePng(size, size, pixels, 8);
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char *>(file.data()), file.size());
    };
    write(folder.parent_path() / "base.jpg", 81);
    write(folder / "b_same.jpg", 81);
    write(folder / "a_other.jpg", 82);
    write(folder / "c_nobody.jpg", 0);
    const std::string output = run("jpgcmp");
    const size_t other = output.find("a_other.jpg vs base.jpg sim 0.");
    const size_t same = output.find("b_same.jpg vs base.jpg sim 1.0");
    const size_t nobody = output.find("c_nobody.jpg vs base.jpg sim 0.000000");
    EXPECT_NE(nobody, std::string::npos) << output;
    EXPECT_TRUE(other < same && same < nobody) << output;
    std::ofstream(folder / "d_large.jpg") << std::string(204'801, 'x');
    run("jpgcmp");
    EXPECT_EQ(test::logged("d_large.jpg datlen 204801 > buflen 204800"), 1U);
}
