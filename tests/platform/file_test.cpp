// Whole files, dumps, and the index in front of recordings.
#include "board/device/control.h"
#include "platform/file.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "tests/support/log.h"

namespace {

const char *const path = "/home/config/dspdata/test.bin";

std::string content()
{
    std::ifstream file(board::machinePath(path), std::ios::binary | std::ios::ate);
    std::string text(file.tellg(), '\0');
    file.seekg(0);
    file.read(text.data(), text.size());
    return text;
}

std::string pattern(u32 length, u32 seed)
{
    std::string text(length, '\0');
    for (char &byte : text)
        byte = (seed = seed * 1103515245 + 12345) >> 24;
    return text;
}

TEST(File, AppendsReplacesAndReadsWhole)
{
    EXPECT_EQ(SAL_WriteFile(path, "abc", 3), 0);
    EXPECT_EQ(SAL_dumpDataToFile("de", 2, path), 0);
    EXPECT_EQ(content(), "abcde");
    char text[8] = "-------";
    EXPECT_EQ(SAL_ReadFile(path, text, 4), -1);
    EXPECT_STREQ(text, "-------");
    EXPECT_EQ(SAL_ReadFile(path, text, 5), 5);
    EXPECT_STREQ(text, "abcde--");
    EXPECT_EQ(SAL_WriteFileWb(path, "x", 1), 0);
    EXPECT_EQ(content(), "x");

    EXPECT_EQ(SAL_WriteFile(path, "abc", 0), -1);
    EXPECT_EQ(SAL_WriteFile("/home/config/dspdata/none/x", "abc", 3), -1);
    EXPECT_EQ(test::logged("open file fail! /home/config/dspdata/none/x"), 1U);
    EXPECT_EQ(test::logged("errno:2,error:No such file or directory"), 1U);

    // A disk without room.
    const char *fullDisk = "/home/config/dspdata/full";
    ASSERT_EQ(symlink("/dev/full", board::machinePath(fullDisk).c_str()), 0);
    EXPECT_EQ(SAL_WriteFile(fullDisk, "abc", 3), -1);
    EXPECT_EQ(SAL_WriteFileWb(fullDisk, "abc", 3), -1);
    FILE *stream = fopen("/dev/full", "w");
    EXPECT_EQ(SAL_fileWrite("abc", 1, 3, stream), 0);
    fclose(stream);
}

TEST(File, IndexGoesInFrontOfARecording)
{
    struct Case {
        u32 length;
        u32 indexLength;
    };
    const Case cases[] = {
        {0, 10}, {500, 1000}, {1024 * 1024, 1000}, {3'000'000, 1000}, {1'500'000, 1'200'000}};
    for (const Case &one : cases) {
        const std::string recording = pattern(one.length, 1);
        const std::string index = pattern(one.indexLength, 2);
        std::ofstream(board::machinePath(path), std::ios::binary) << recording;
        EXPECT_EQ(SAL_WriteMp4File(path, index.data(), index.size()), 0);
        EXPECT_TRUE(content() == index + recording) << one.length << ", " << one.indexLength;
    }
    EXPECT_EQ(SAL_WriteMp4File("/home/config/dspdata/none", "x", 1), -1);
}

TEST(File, WritesChromaAsTwoPlanes)
{
    // 4 x 2 pixels, in rows of 5 and 6 bytes.
    const u8 picture[] = "0123-4567-UVuv--";
    const u32 strides[] = {5, 6};
    FILE *file = fopen(board::machinePath(path).c_str(), "wb");
    EXPECT_EQ(SAL_fileSaveSP420ToPlanar(picture, 4, 2, strides, file), 0);
    fclose(file);
    EXPECT_EQ(content(), "01234567VvUu");
}

TEST(File, StackTraceNamesItsCaller)
{
    testing::internal::CaptureStdout();
    StackTrace();
    EXPECT_NE(testing::internal::GetCapturedStdout().find("StackTrace"), std::string::npos);
}

} // namespace
