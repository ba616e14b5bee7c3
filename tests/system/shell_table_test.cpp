// Debug commands through a module's table.
#include "system/shell_table.h"

#include <gtest/gtest.h>

#include <string>

#include "entry/log_shell.h"
#include "platform/log4j.h"
#include "tests/support/log.h"

// Runs text commands through a shell table and checks which words the handler gets and what is
// logged and returned. The handlers leave what they got in the string received, which the tests
// compare after a run. A row holds the name, the least number of words counting the name, the
// handler, and the texts for wrong use, help and failure. The last test drives the log module's
// own command in the same way.
LOG_SOURCE("DSP_TEST", "shell_table_test");

namespace {

std::string received; // by the handlers

i32 setChannel(u32 chan, const char *name, i32 value)
{
    received = std::to_string(chan) + name + std::to_string(value);
    return value;
}

void clear()
{
    received.clear();
}

void list()
{
    for (u32 i = 0; i < 100; i++)
        LOG_ERROR("entry %u", i);
}

// Takes the words themselves, where withWords turns them into arguments. Indexes far past the end
// have to work too: they add 0, so "poke ff 1" gives 255 + 1 = 256.
i32 poke(const dsp::ShellWords &words)
{
    received = words.text(2, "none");
    return words.number(1, 16) + words.number(2) + words.number(1000) + words.text(1000)[0];
}

// The row without a name just adds a line to the help.
constexpr dsp::ShellRow commands[] = {
    {"set", 4, dsp::withWords<setChannel>, PLEASE_INPUT("set:chan name value"), "set help\n",
     "chan %d failed"},
    {"clear", 1, dsp::withWords<clear>, nullptr, nullptr},
    {"list", 1, dsp::withWords<list>, nullptr, nullptr},
    {"poke", 2, poke, "param error %p %p", "poke help\n"},
    {"", 0, nullptr, nullptr, "more help\n"},
};

constexpr dsp::ShellTable shell = {.source = logSource, .rows = commands};

// Taken by value, so that the library gets a writable buffer and not the literal.
i32 run(std::string command, const dsp::ShellTable &table = shell)
{
    return dsp::runShellCommand(table, command.data());
}

TEST(ShellTable, PassesTheWordsAndAnswersWhatTheFunctionAnswers)
{
    EXPECT_EQ(run("SET 1 a 0"), 0);
    EXPECT_EQ(received, "1a0");
    // The double space and the eight surplus words do no harm. The channel arrives unsigned, but
    // the failure text prints it with %d, as -1.
    EXPECT_EQ(run("set  4294967295 b -7 x x x x x x x x"), -7);
    EXPECT_EQ(received, "4294967295b-7");
    EXPECT_EQ(test::logged("chan -1 failed"), 1U);
    EXPECT_EQ(run("clear"), 0);
    EXPECT_EQ(received, "");
    EXPECT_EQ(run("list"), 0);
    EXPECT_EQ(test::logged("entry"), 100U) << "a long list stays whole";
    EXPECT_EQ(run("poke ff 1"), 256);
    EXPECT_EQ(run("poke ff"), 255) << "a missing word is 0";
    EXPECT_EQ(received, "none");
}

TEST(ShellTable, RefusesWhatItCannotRun)
{
    // Three words where the row asks for four.
    EXPECT_EQ(run("set 1 a"), -1);
    EXPECT_EQ(test::logged("Cmd error! Please input \"set:chan name value\" "), 1U);
    EXPECT_EQ(run("poke"), -1);
    EXPECT_EQ(test::logged("param error (nil) (nil)"), 1U);
    EXPECT_EQ(received, "");

    EXPECT_EQ(dsp::runShellCommand(shell, nullptr), -1);
    EXPECT_EQ(run("  "), -1);
    EXPECT_EQ(test::logged("Input Cmd error!"), 2U);
    // A name has to match as a whole, so this isn't "set".
    EXPECT_EQ(run("sets 1 a 0"), 0) << "ignored";

    dsp::ShellTable strict = shell;
    strict.unknown = "cmd not support";
    // Without a text of its own, an empty line gets the one for unknown commands, which is why it
    // is logged twice.
    strict.noWords = nullptr;
    EXPECT_EQ(run("sets 1 a 0", strict), -1);
    EXPECT_EQ(run("", strict), -1);
    EXPECT_EQ(test::logged("cmd not support"), 2U);
}

TEST(ShellTable, PrintsTheHelpLinesInTheirOrder)
{
    testing::internal::CaptureStdout();
    dsp::printShellHelp(shell);
    std::string help = testing::internal::GetCapturedStdout();
    size_t first = help.find("set help\n"), second = help.find("poke help\n");
    EXPECT_LT(first, second);
    EXPECT_LT(second, help.find("more help\n"));
}

TEST(LogShell, SetsTheRecordLevel)
{
    auto run = [](std::string command) { return Log4j_procProcess(command.data()); };
    EXPECT_EQ(run("LEVEL 3"), 0);
    EXPECT_EQ(test::logged("Set debug level 3 success!"), 1U);
    EXPECT_EQ(run("level 4"), -1);
    EXPECT_EQ(test::logged("Set Log4j level 4 fail!"), 1U);
    EXPECT_EQ(run("level"), -1);
    EXPECT_EQ(test::logged("Input cmd error!"), 2U);
    EXPECT_EQ(run("levels 1"), -1);
    EXPECT_EQ(run(""), -1);
    EXPECT_EQ(test::logged("Input cmd nou suport !"), 2U);
    EXPECT_EQ(run("level 0 and more words than fit"), 0);
    // At level 0 errors pass and warnings don't.
    EXPECT_EQ(Log4j_recordLevel(LOG_LEVEL_ERROR), 0);
    EXPECT_EQ(Log4j_recordLevel(LOG_LEVEL_WARN), -1);
}

} // namespace
