// The console, and what goes on to the log service.
#include "board/device/control.h"
#include "board/memory/control.h"
#include "platform/log.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <thread>

#include "platform/clock.h"
#include "platform/log4j.h"
#include "platform/thread.h"
#include "tests/support/log.h"

LOG_SOURCE("DSP_TEST", "log_test");

namespace {

std::string consoleText(const std::function<void()> &work)
{
    testing::internal::CaptureStdout();
    work();
    return testing::internal::GetCapturedStdout();
}

u32 count(const std::string &text, const std::string &part)
{
    u32 found = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        found++;
    return found;
}

TEST(Log, BothLinesCarryTheirHeads)
{
    int line = 0;
    std::string console = consoleText([&] {
        LOG_WARN("lamp %d is dim", 2);
        line = __LINE__ + 1;
        LOG_ERROR("lamp %d failed", 3);
    });
    std::string place = "operator()|" + std::to_string(line);
    EXPECT_NE(console.find("\033[m\033[0;31m[DSP_TEST] ERROR|log_test|" + place +
                           ": lamp 3 failed\n\033[m"),
              std::string::npos)
        << console;
    EXPECT_EQ(count(console, "\033[1;33m[DSP_TEST] WARN|"), 1U);
    // The record level is at errors.
    EXPECT_EQ(board::logLines(), std::vector<std::string>{"4 |" + place + "|lamp 3 failed"});
}

TEST(Log, ALineThatNobodyTakesEvaluatesNothing)
{
    u32 evaluated = 0;
    SAL_logLevel(LOG_LEVEL_ERROR);
    EXPECT_EQ(consoleText([&] { LOG_INFO("%d", ++evaluated); }), "");
    EXPECT_EQ(evaluated, 0U);

    Log4j_setRecordLevel(LOG_LEVEL_DEBUG);
    EXPECT_EQ(consoleText([&] { LOG_DEBUG("value %d", ++evaluated); }), "");
    EXPECT_EQ(evaluated, 1U);
    EXPECT_EQ(test::logged("|value 1"), 1U);
}

TEST(Log, ARepeatedLineLeavesRoomForOthers)
{
    constexpr u32 threadCount = 4, linesEach = 500;
    constexpr const char *texts[] = {"noise %u", "of another kind %u"}; // from the same place
    const auto repeat = [&](u32 text, u32 count) {
        for (u32 i = 0; i < count; i++)
            LOG_ERROR(texts[text], i);
    };
    const u64 start = SAL_getTimeOfJiffies();
    std::vector<std::thread> threads;
    for (u32 i = 0; i < threadCount; i++)
        threads.emplace_back(repeat, 0, linesEach);
    for (std::thread &thread : threads)
        thread.join();
    const u64 lasted = SAL_getTimeOfJiffies() - start;
    EXPECT_GE(test::logged("noise"), 20U);
    EXPECT_LE(test::logged("noise"), 20 + lasted / 200 + 1);
    repeat(1, 20);
    EXPECT_EQ(test::logged("of another kind"), 20U);

    board::advanceClock(5000);
    repeat(0, 20);
    u32 leftOut = 0;
    for (const std::string &line : board::logLines())
        if (const size_t note = line.find(" ("); note != std::string::npos)
            leftOut += std::stoul(line.substr(note + 2));
    EXPECT_EQ(test::logged("noise") + leftOut, threadCount * linesEach + 20);

    const auto warn = [] {
        for (u32 i = 0; i < 100; i++)
            LOG_WARN("each picture");
    };
    warn();
    repeat(0, 100);
    board::advanceClock(500);
    EXPECT_GE(count(consoleText(warn), "each picture"), 14U);
    EXPECT_LT(count(consoleText([&] { repeat(0, 100); }), "noise"), 14U);

    const auto printTable = [] {
        for (u32 i = 0; i < 100; i++)
            LOG_TABLE("row\n");
    };
    EXPECT_EQ(count(consoleText(printTable), "row"), 100U);
}

TEST(Log, RedirectedLinesAppearTwiceAndAFailureIsReportedOnce)
{
    std::ofstream(board::machinePath("/dev/tty9")) << "";
    EXPECT_EQ(SAL_logRedirect(std::string(21, 'x').c_str()), -1);
    EXPECT_EQ(SAL_logRedirect(nullptr), -1);
    EXPECT_EQ(SAL_logRedirect("/dev/tty9"), 0);
    EXPECT_EQ(count(consoleText([] { LOG_ERROR("twice"); }), "twice"), 2U);

    board::failNext(board::nodeRequest("/dev/console", 0x541D));
    std::string text = consoleText([] { LOG_ERROR("still twice"); });
    EXPECT_EQ(count(text, "still twice"), 2U);
    EXPECT_EQ(count(text, "ioctl error"), 1U) << text;

    // A terminal that does not open ends it.
    EXPECT_EQ(SAL_logRedirect("/dev/tty"), 0);
    EXPECT_EQ(count(consoleText([] { LOG_ERROR("once"); }), "once"), 1U);
}

TEST(Log, AThreadThatIsCancelledLeavesTheConsoleToTheOthers)
{
    // A console that nobody reads holds the thread up in the middle of a line.
    int console[2];
    ASSERT_EQ(pipe2(console, O_NONBLOCK), 0);
    fcntl(console[1], F_SETFL, 0);
    const int terminal = dup(STDOUT_FILENO);
    fflush(stdout);
    dup2(console[1], STDOUT_FILENO);
    auto logForever = [](void *) -> void * {
        while (true) {
            LOG_TABLE("%4000s\n", "a long line");
            pthread_testcancel();
        }
    };
    pthread_t thread;
    ASSERT_EQ(SAL_thrCreate(&thread, logForever, dsp::middlePriority(), 0, nullptr), 0);
    pollfd room = {console[1], POLLOUT, 0};
    while (poll(&room, 1, 0) == 1)
        SAL_msleep(1);
    pthread_cancel(thread);
    char text[4096];
    while (pthread_tryjoin_np(thread, nullptr) != 0)
        if (read(console[0], text, sizeof(text)) < 0)
            SAL_msleep(1);

    dup2(terminal, STDOUT_FILENO);
    if (ftrylockfile(stdout) != 0)
        abort(); // a failed test could not print either
    funlockfile(stdout);
}

TEST(Log4j, StartsOnceWithItsControlLine)
{
    Log4j_init();
    Log4j_init();
    EXPECT_EQ(test::logged("5 dsp_init 1048576 16384 1"), 1U);
    EXPECT_EQ(Log4j_getSyncStatus(), 0U);
    LOG_ERROR("something");
    EXPECT_EQ(Log4j_getSyncStatus(), 1U);
}

} // namespace
