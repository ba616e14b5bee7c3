// The "sys:" commands of the debug shell, and the status dump.
#include "board/device/control.h"
#include "entry/system_shell.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "entry/status_dump.h"
#include "system/callback.h"
#include "system/history.h"
#include "tests/support/test_host.h"

namespace {

// Takes the command by value because the shell gets a writable text. The flush hands on what stdio
// still buffers, so that the capture holds all of it.
std::string consoleOf(std::string command)
{
    testing::internal::CaptureStdout();
    Sys_drvProcProcess(command.data());
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

// Gives an empty string when the file is missing or empty, so that the checks on its text fail
// instead of the reading.
std::string contentOf(const std::string &devicePath)
{
    std::stringstream text;
    text << std::ifstream(board::machinePath(devicePath)).rdbuf();
    return text.str();
}

} // namespace

TEST(SystemReport, HistoriesRunFromOldToNew)
{
    // Each command is saved twice, first as running and then with its result. Both must end in one
    // row, so command 5 is in row 4.
    for (u32 cmd = 1; cmd <= 5; cmd++) {
        SystemPrm_saveAppHostCmd(0x80010000 + cmd, cmd, HOST_CMD_RUNNING);
        SystemPrm_saveAppHostCmd(0x80010000 + cmd, cmd, 0);
    }
    std::string table = consoleOf("cmd");
    EXPECT_NE(table.find("|    0|  0x80010001|    1|    0|    1|"), std::string::npos) << table;
    EXPECT_NE(table.find("|    4|  0x80010005|    5|    0|    1|"), std::string::npos) << table;

    // With these, 23 commands have gone into a table of 20 rows. The oldest three drop out: row 0
    // now shows command 4, and row 19 shows command 23, which is 0x17.
    for (u32 cmd = 6; cmd <= 23; cmd++) {
        SystemPrm_saveAppHostCmd(0x80010000 + cmd, cmd, HOST_CMD_RUNNING);
        SystemPrm_saveAppHostCmd(0x80010000 + cmd, cmd, u32(-1));
    }
    table = consoleOf("CMD");
    EXPECT_NE(table.find("|    0|  0x80010004|    4|    0|"), std::string::npos) << table;
    EXPECT_NE(table.find("|   19|  0x80010017|   23|   -1|"), std::string::npos) << table;

    TestHost host;
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_MD_RESULT;
    info.channel = 1;
    // Three equal callbacks share one row, whose last column counts them.
    for (u32 i = 0; i < 3; i++)
        SystemPrm_cbFunProc(&info, &info, 7);
    table = consoleOf("cbfunc");
    EXPECT_NE(table.find("|    0|     1|  0x90020035|        7|    0|    3|"), std::string::npos)
        << table;
}

TEST(SystemReport, MemoryChecksNeedTheirThreeWords)
{
    std::ofstream(board::machinePath("/home/config/dspdata/dspMemCheckFile")) << "1";
    TestHost host; // takes memory that the list then shows
    std::string listFile = board::machinePath("/home/config/dspdata/memList.txt");
    // The first two commands have too few and too many words; the third has the right number but
    // ends in 0. None of them may write the list.
    consoleOf("memcheck 1");
    consoleOf("memcheck 1 1 1");
    consoleOf("memcheck 1 0");
    EXPECT_FALSE(std::ifstream(listFile).good());
    consoleOf("memcheck 1 1");
    EXPECT_TRUE(std::ifstream(listFile).good());
    EXPECT_EQ(Sys_drvProcProcess(nullptr), -1);
    char blanks[] = "   ";
    EXPECT_EQ(Sys_drvProcProcess(blanks), -1);
}

TEST(SystemReport, StatusDumpCollectsAllModulesAndTheSoc)
{
    TestHost host;
    ASSERT_EQ(Proc_handleSignal(), 0);
    ASSERT_EQ(Proc_handleSignal(), 0);
    std::string dump = contentOf("/home/config/dspdata/dspstatus");
    EXPECT_TRUE(dump.starts_with("\n[ Segmentation fault ] TIME : 20")) << dump;
    // The first and the last place of the heading differ only if it is there twice, once for each
    // signal. Without any heading both would be npos, and the check would fail as well.
    EXPECT_NE(dump.find("| viType | aiType |"), dump.rfind("| viType | aiType |")) << "appended";
    std::string soc = contentOf("/home/config/dspdata/nt_dump.txt");
    EXPECT_TRUE(soc.starts_with("DDR1 : base")) << soc;
    EXPECT_NE(soc.find("OUT WORK STATUS"), std::string::npos) << soc;
}
