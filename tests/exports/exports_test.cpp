// What the process of a host sees of the library. This program links it as it is delivered, beside
// a library with functions of the same names; all other tests link its twin.
#include <dlfcn.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "platform/frame.h"
#include "tests/support/test_host.h"

extern "C" int useNeighbour(int value);

namespace {

u32 callsOfTheHostsOwn;

/** The name in "i32 name(" or "extern type name;" at the left edge of a header; else nothing. */
std::string declaredName(const std::string &line)
{
    size_t end = line.find_first_of("([;={");
    size_t start = line.find_last_of(" *", end) + 1;
    if (end == line.npos || start == 0 || !isalpha(line[0]))
        return "";
    bool isVariable = line.starts_with("extern ") && (line[end] == ';' || line[end] == '[');
    return line[end] == '(' || isVariable ? line.substr(start, end - start) : "";
}

} // namespace

/** A host's function of a name that the library shows and calls. */
extern "C" u32 SystemPrm_getDevBoardType()
{
    return callsOfTheHostsOwn++;
}

TEST(Exports, EverybodyCallsTheirOwnFunctions)
{
    EXPECT_EQ(useNeighbour(7), 8);
    TestHost host(108);
    EXPECT_EQ(host.start(), 0);
    EXPECT_EQ(callsOfTheHostsOwn, 0U);
}

TEST(Exports, StackTracesNameFunctions)
{
    SAL_FRAME_BUF frame = {};
    frame.width = 640;
    frame.height = 360;
    testing::internal::CaptureStdout();
    EXPECT_EQ(HAL_getVideotFrameBuff(&frame), 0); // the console shows who takes memory
    std::string console = testing::internal::GetCapturedStdout();
    for (const char *name : {"(HAL_blkMemAlloc+", "(HAL_getVideotFrameBuff+"})
        EXPECT_NE(console.find(name), std::string::npos) << name << console;
}

TEST(Exports, HaveEveryNameOfThePublicHeaders)
{
    u32 count = 0;
    for (const auto &header : std::filesystem::directory_iterator(PUBLIC_HEADERS)) {
        std::ifstream file(header.path());
        for (std::string line; std::getline(file, line);) {
            std::string name = declaredName(line);
            if (name.empty())
                continue;
            EXPECT_NE(dlsym(RTLD_DEFAULT, name.c_str()), nullptr) << name;
            count++;
        }
    }
    EXPECT_GE(count, 38U);
}
