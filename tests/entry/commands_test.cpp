// The host's entry points, the groups' own answers, and the histories of commands and events.
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>

#include "board/device/control.h"
#include "dsp/audio.h"
#include "dsp/display.h"
#include "dsp/encode.h"
#include "dsp/face.h"
#include "dsp/system.h"
#include "entry/shared_memory.h"
#include "system/callback.h"
#include "system/history.h"
#include "system/init_para.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

/** The texts of the error lines since the call before. */
std::string newErrors()
{
    static size_t seen;
    std::vector<std::string> lines = board::logLines();
    std::string texts;
    for (; seen < lines.size(); seen++)
        if (size_t text = lines[seen].find('|', lines[seen].find('|', 4) + 1);
            text != std::string::npos)
            texts += lines[seen].substr(text + 1) + "\n";
    return texts;
}

} // namespace

TEST(InitDspSys, AdoptsTheHostsBlockAsItIs)
{
    auto block = std::make_unique<DSP_INIT_PARA>();
    memset(block.get(), 0x55, sizeof(*block));
    board::chooseBoard(107); // takes neither cameras nor displays from the hardware record
    DSP_INIT_PARA *para = block.get();
    ASSERT_EQ(InitDspSys(&para, nullptr), 0);
    EXPECT_EQ(para, block.get());
    EXPECT_EQ(SystemPrm_getDevBoardType(), 107U);

    const u32 written[][2] = {{0, 0},         {4, 0},      {8, 0},        {12, 107},
                              {16, 0},        {272520, 5}, {272524, 4},   {272532, 1},
                              {272536, 8000}, {272556, 1}, {272560, 8000}};
    auto *words = reinterpret_cast<const u32 *>(para);
    for (u32 offset = 0; offset < sizeof(*para); offset += 4) {
        u32 expected = offset >= 272512 && offset < 272588 ? 0 : 0x55555555;
        for (const auto &[at, value] : written)
            if (offset == at)
                expected = value;
        ASSERT_EQ(words[offset / 4], expected) << offset;
    }
}

TEST(InitDspSys, NeedsTheHardwareRecord)
{
    EXPECT_EQ(SystemPrm_getDevBoardType(), 0xFFFFFFFF);
    EXPECT_EQ(InitDspSys(nullptr, nullptr), -1);
    board::setNodeThere("/dev/DDM/pcp", false);
    DSP_INIT_PARA *para = nullptr;
    EXPECT_EQ(InitDspSys(&para, nullptr), -1);
    EXPECT_NE(para, nullptr);
    EXPECT_EQ(TestHost::send(HOST_CMD_DSP_INIT), -1) << "an unknown board";

    board::setNodeThere("/dev/DDM/pcp", true);
    ASSERT_EQ(InitDspSys(&para, nullptr), 0);
    EXPECT_EQ(TestHost::send(HOST_CMD_DSP_INIT), 0);
    EXPECT_EQ(board::callCount("hd_common_mem_init"), 2U) << "the pools of this board";
}

TEST(Parameters, VideoFormatOfTheCameras)
{
    EXPECT_EQ(SystemPrm_getSysVideoFormat(), -1);
    DSP_INIT_PARA &para = TestHost().para;
    EXPECT_EQ(SystemPrm_getSysVideoFormat(), 0);
    para.viChnPrm[1].videoStandard = 1;
    EXPECT_EQ(SystemPrm_getSysVideoFormat(), -1);
    para.uiViChn = 0;
    EXPECT_EQ(SystemPrm_getSysVideoFormat(), 0);
    para.uiViChn = 5;
    EXPECT_EQ(SystemPrm_getSysVideoFormat(), -1);
}

TEST(Commands, VersionRecord)
{
    TestHost host;
    DSP_VERSION_INFO version = {};
    EXPECT_EQ(host.send(HOST_CMD_DSP_GET_VERSION, 0, version), 0);
    EXPECT_EQ(version.majorVersion, 2U);
    EXPECT_EQ(version.buildNumber, 530786U);
    EXPECT_STREQ(version.platform, "J3pro");
    EXPECT_STREQ(version.commonVersion, "1.7.1.530786");
    u32 year, month, day, hour, minute, second;
    EXPECT_EQ(sscanf(version.buildDate, "%4u-%2u-%2u", &year, &month, &day), 3);
    EXPECT_EQ(sscanf(version.buildTime, "%2u:%2u:%2u", &hour, &minute, &second), 3);
    EXPECT_GE(year, 2020U);
    EXPECT_EQ(strlen(version.buildDate), 10U);
    EXPECT_EQ(host.send(HOST_CMD_DSP_GET_VERSION), -1);
}

TEST(Commands, AnswersOfTheGroupsThemselves)
{
    const struct {
        u32 board;
        u32 cmd;
        i32 result;
        const char *error;
    } cases[] = {
        {108, 0x80000004, -1, "CMD <80000004> is ERROR !!!\n"},
        {108, 0x800B0001, 255, ""},
        {108, 0x800D0000, -1, "CMD <800d0000> is NOT SUPPORT !!!\n"},
        {108, 0x800F0001, -1, "CMD <800f0001> is NOT SUPPORT !!!\n"},
        {108, 0x80050016, -1, ""},
        {108, 0x80050002, -1, "CMD <80050002> is ERROR !!!\n"},
        {107, 0x80050016, -1, "sensor num is 0!\n"},
        {108, 0x80010000, -1, ""},
        {108, 0x80010005, -1, "Chn 0 Host Cmd 80010005 Failed !!!\n"}, // no record
        {108, 0x800A0002, 0, ""},
        {108, 0x800A0003, -1, "CMD <800a0003> is ERROR !!!\n"},
        {108, HOST_CMD_FLD_SET_PARAM, -1, "Chn 0 Host Cmd 800a0001 Failed !!!\n"}, // no parameter
        {127, 0x800A0002, -1, "sensor num is 0!\n"},
        {123, 0x80080002, -1, "sensor num is 0!\n"},
        {108, 0x80090005, -1, ""},
        {107, 0x80090001, -1, "sensor num is 0!\n"},
        {108, 0x80090008, -1, "CMD <80090008> is ERROR !!!\n"},
        {108, 0x80030003, -1, "CMD <80030003> is ERROR !!!\n"},
        {127, 0x80020001, -1, "sensor num is 0!\n"},
        {123, HOST_CMD_START_ENCODE, 0, ""},
        {108, 0x80022005, -1, "MODULE_VENC: <0x80022005> is nonsupport !!!\n"},
        {123, HOST_CMD_DISP_START, -1, "This device NO LCD!\n"},
        {107, HOST_CMD_DISP_FB_MMAP, -1, "chn 0 cmd: 0x8004000a not support!\n"},
        {127, HOST_CMD_DISP_START, -1, "chn 0 cmd: 0x80040001 not support!\n"},
        {127, HOST_CMD_DISP_SET_NOSIGNAL, -1, "chn 0 cmd: 0x8004000f not support!\n"},
        {127, 0x8004000E, -1, ""},
        {108, 0x80040000, -1, ""},
        {108, 0x80040014, -1, "CMD <80040014> is ERROR !!!\n"},
        {118, HOST_CMD_DISP_SET_VDEC_DISP, -1, "This device shows no films!\n"},
        {108, HOST_CMD_DISP_SET_USB_DISP, -1, "USB Disp have not been enabled!!\n"},
    };
    for (const auto &c : cases) {
        TestHost host(c.board);
        newErrors();
        EXPECT_EQ(host.send(c.cmd), c.result) << std::hex << c.cmd;
        EXPECT_EQ(newErrors(), c.error) << std::hex << c.cmd;
    }
}

TEST(History, CommandsInARowShareAnEntry)
{
    TestHost host;
    EXPECT_EQ(SystemPrm_getAppHostCmd(), nullptr);
    for (u32 i = 0; i < 3; i++)
        host.send(HOST_CMD_DSP_GET_VERSION, i);
    const APP_HOST_CMD_INFO &history = *SystemPrm_getAppHostCmd();
    EXPECT_EQ(history.wIdx, 1U);
    EXPECT_EQ(history.entries[0].repeatCount, 2U);
    EXPECT_EQ(history.entries[0].channel, 2U);
    EXPECT_EQ(history.entries[0].result, 0xFFFFFFFF);
    EXPECT_GE(history.entries[0].endTime.year, 2020);

    for (u32 i = 0; i < 19; i++)
        host.send(0x800D0000 + i);
    EXPECT_EQ(history.wIdx, 20U);
    EXPECT_EQ(history.wrapped, 0U);
    host.send(HOST_CMD_DSP_GET_VERSION);
    EXPECT_EQ(history.wIdx, 1U);
    EXPECT_EQ(history.wrapped, 1U);
    EXPECT_EQ(history.entries[0].repeatCount, 0U);
}

TEST(History, CommandsAtOnceKeepTheirResults)
{
    SystemPrm_saveAppHostCmd(1, 0, HOST_CMD_RUNNING);
    SystemPrm_saveAppHostCmd(2, 0, HOST_CMD_RUNNING);
    SystemPrm_saveAppHostCmd(2, 1, HOST_CMD_RUNNING);
    SystemPrm_saveAppHostCmd(1, 0, 10);
    SystemPrm_saveAppHostCmd(2, 0, 20);
    SystemPrm_saveAppHostCmd(2, 1, 21);
    const APP_HOST_CMD_INFO &history = *SystemPrm_getAppHostCmd();
    ASSERT_EQ(history.wIdx, 3U);
    EXPECT_EQ(history.entries[0].result, 10U);
    EXPECT_EQ(history.entries[1].result, 20U);
    EXPECT_EQ(history.entries[2].result, 21U);
}

namespace {

u32 statusDuringCall;

void onEvent(HostEvent &)
{
    if (SystemPrm_getAppCbFunc())
        statusDuringCall = SystemPrm_getAppCbFunc()->entries[0].status;
    EXPECT_EQ(TestHost::send(0x800B0001), 255) << "commands are served during an event";
}

} // namespace

TEST(History, EventsReachTheHostAndAreRecorded)
{
    DSP_CB_INFO info = {};
    EXPECT_EQ(SystemPrm_cbFunProc(&info, nullptr, 0), -1) << "no callback";

    TestHost host(123, onEvent);
    info.type = STREAM_ELEMENT_REC_IFRAME_INFO;
    EXPECT_EQ(SystemPrm_cbFunProc(&info, nullptr, 28), 0);
    HostEvent event = host.waitFor(STREAM_ELEMENT_REC_IFRAME_INFO);
    EXPECT_EQ(event.info.magic, 0xDB1BD987);
    EXPECT_EQ(event.info.size, 28U);
    EXPECT_EQ(SystemPrm_getAppCbFunc(), nullptr) << "not recorded on this board";

    info = {}; // the watchdog's alarm has type 0
    info.channel = 3;
    for (u32 i = 0; i < 2; i++)
        EXPECT_EQ(SystemPrm_cbFunProc(&info, nullptr, 0), 0);
    EXPECT_EQ(statusDuringCall, 0xFFFFFFFF);
    const APP_CB_FUNC_INFO &history = *SystemPrm_getAppCbFunc();
    EXPECT_EQ(history.wIdx, 1U);
    EXPECT_EQ(history.entries[0].channel, 3U);
    EXPECT_EQ(history.entries[0].repeatCount, 1U);
    EXPECT_EQ(history.entries[0].status, 0U);

    EXPECT_EQ(SystemPrm_cbCacheError(0), 0);
    host.waitFor(STREAM_ELEMENT_SYS_ERROR);
    EXPECT_EQ(board::logLines().back(), "5 sync");
}

TEST(Events, ASystemErrorWaitsForNoAnswerToAnother)
{
    static std::atomic<bool> hasFailed, isAnswered;
    TestHost host(123, [](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_SYS_ERROR)
            hasFailed = true;
        else
            isAnswered = waitUntil([] { return hasFailed.load(); });
    });
    dsp::PostedEvent keyFrame = {};
    keyFrame.info.type = STREAM_ELEMENT_REC_IFRAME_INFO;
    for (u32 i = 0; i < 100; i++)
        dsp::postEvent(keyFrame);
    SystemPrm_cbCacheError(0);
    EXPECT_TRUE(waitUntil([] { return isAnswered.load(); }));
}
