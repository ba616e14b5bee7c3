// The command that starts everything, on boards with different units.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <ostream>
#include <thread>
#include <utility>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "capture/capt_drv.h"
#include "dsp/audio.h"
#include "dsp/capture.h"
#include "dsp/encode.h"
#include "dsp/face.h"
#include "dsp/system.h"
#include "platform/clock.h"
#include "system/callback.h"
#include "tests/support/start_failures.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using Names = std::vector<std::string>;

struct BoardUnits {
    u32 boardType;
    Names units; // with an init of their own, in their order
};

/** For the name of the test. */
void PrintTo(const BoardUnits &board, std::ostream *out)
{
    *out << "board " << board.boardType;
}

class DspInit : public testing::TestWithParam<BoardUnits> {};

/** The calls that start the media interface, among all that the modules make. */
Names startCalls()
{
    Names names;
    for (const board::Call &call : board::calls())
        if (call.function == "hd_common_sysconfig" ||
            (call.function.starts_with("hd_") && call.function.ends_with("_init")))
            names.push_back(call.function);
    return names;
}

TestHost *host; // of a process whose start fails

/** Whether cameras give streams, the microphone sound, and a visitor's face is found. */
bool givesAll()
{
    board::setFaces({{.x = 200, .y = 300, .size = 320, .identity = 4711}});
    constexpr AUDIO_ENABLE_PRM talk = {1};
    DfrFdStartParam faces = {};
    faces.runStatus = DFR_RUN_ALL;
    if (host->startCameras() != 0 || host->send(HOST_CMD_SET_TALKBACK, 0, talk) != 0 ||
        host->send(HOST_CMD_DFR_FACE_DETECT, 0, faces) != 0)
        return false;
    for (u32 camera : {0, 1})
        if (host->send(HOST_CMD_START_SUB_ENCODE, camera) != 0 ||
            !waitUntil([&] { return host->para.netPool[SUB_STREAM_CHN][camera].FrmCnt > 0; }))
            return false;
    return waitUntil([] { return host->para.talkBackPool.DspWIdx > 0; }) &&
           waitUntil([] { return !host->takeEvents(STREAM_ELEMENT_FD_RESULT).empty(); });
}

} // namespace

TEST_P(DspInit, StartsTheUnitsOfTheBoard)
{
    TestHost host(GetParam().boardType);
    EXPECT_EQ(startCalls(), Names()) << "nothing before the command";
    ASSERT_EQ(host.start(), 0);

    Names expected = {"hd_common_init", "hd_common_sysconfig", "hd_common_mem_init"};
    for (const std::string &unit : GetParam().units)
        expected.push_back("hd_" + unit + "_init");
    EXPECT_EQ(startCalls(), expected);
}

INSTANTIATE_TEST_SUITE_P(
    Boards, DspInit,
    testing::Values(BoardUnits{108,
                               {"videocap", "videoproc", "videoenc", "videoout", "gfx", "videodec",
                                "audioout", "audiocap"}},
                    BoardUnits{124,
                               {"videocap", "videoproc", "videoenc", "gfx", "videodec", "audioout",
                                "audiocap"}},
                    BoardUnits{127, {"videoout", "gfx", "videodec", "audioout", "audiocap"}},
                    BoardUnits{107,
                               {"videocap", "videoproc", "videoenc", "gfx", "videodec", "audioout",
                                "audiocap"}}));

TEST(SecondDspInit, GoesOnWhereTheFirstHasFailed)
{
    test::failEachStep(
        {"hd_videocap_open", "hd_videoproc_open", "hd_audiocap_open", "hd_videoout_open",
         "pthread_create", "calloc"},
        [] {
            host = new TestHost(108);
            host->addPools();
        },
        [] { return host->start(); }, {.most = 3, .works = givesAll, .moreHeap = 10000});
}

TEST(SecondDspInit, LeavesRunningCamerasAlone)
{
    TestHost host(121);
    ASSERT_EQ(host.start(), 0);
    ASSERT_EQ(host.send(HOST_CMD_CAPT_START), 0);
    board::clearCalls();
    EXPECT_EQ(host.start(), -1);
    EXPECT_EQ(startCalls(), Names());
    EXPECT_TRUE(g_stCaptDrvCtrl.chn[0].started);
}

TEST(SecondDspInit, DoesNothingOnABoardWithoutCameras)
{
    TestHost host(123);
    ASSERT_EQ(host.start(), 0);
    host.para.decChnCnt = 1;
    SHARE_RING_INFO &ring = host.para.decShareBuf[0];
    ring.bufLen = 100;
    EXPECT_EQ(host.start(), 0);
    EXPECT_EQ(ring.pVirtAddr, nullptr);
}

TEST(SecondDspInit, WaitsForOneOfAnotherThread)
{
    TestHost host(123);
    i32 other = -1;
    {
        std::jthread thread([&] { other = host.start(); });
        EXPECT_EQ(host.start(), 0);
    }
    EXPECT_EQ(other, 0);
    EXPECT_EQ(board::callCount("hd_common_init"), 1U);
}

namespace {

/** A host's thread that reads a live stream all the time. */
void *readStream(void *arg)
{
    const NET_POOL_INFO &pool = *static_cast<NET_POOL_INFO *>(arg);
    for (;;)
        for (u32 i = 0; i < pool.wIdx; i += 4096)
            static_cast<void>(*static_cast<const volatile u8 *>(pool.vAddr + i));
    return nullptr;
}

} // namespace

TEST(DspDeinit, EndsTheProcessWhileStreamsRunAndAreRead)
{
    board::machinePath("/var"); // the root is the test's
    EXPECT_EXIT(
        {
            TestHost running(108);
            running.addPools();
            if (running.start() != 0 || running.startCameras() != 0 ||
                running.send(HOST_CMD_START_ENCODE) != 0 ||
                running.send(HOST_CMD_START_SUB_ENCODE) != 0)
                _exit(1);
            NET_POOL_INFO &pool = running.para.netPool[MAIN_STREAM_CHN][0];
            pthread_t reader;
            if (!waitUntil([&] { return pool.wIdx > 0; }) ||
                pthread_create(&reader, nullptr, readStream, &pool) != 0)
                _exit(1);
            running.send(HOST_CMD_DSP_DEINIT);
            _exit(2);
        },
        testing::ExitedWithCode(0), "");
}

namespace {

enum class Answer : u32 { Short, EndsTheProcess, NeverReturns };

std::atomic<u32> answering; // on so many threads

void answer(HostEvent &event)
{
    answering++;
    if (Answer(event.info.channel) == Answer::EndsTheProcess)
        TestHost::send(HOST_CMD_DSP_DEINIT);
    while (Answer(event.info.channel) == Answer::NeverReturns)
        pause();
    SAL_msleep(2);
    answering--;
}

[[noreturn]] void raiseEvents(Answer answer)
{
    for (;;) {
        DSP_CB_INFO info = {};
        info.channel = u32(answer);
        SystemPrm_cbFunProc(&info, nullptr, 0);
    }
}

} // namespace

TEST(DspDeinit, LetsTheHostFinishItsAnswers)
{
    board::machinePath("/var"); // the root is the test's
    const std::pair<Answer, i32> cases[] = {
        {Answer::Short, 0},
        {Answer::EndsTheProcess, 1},
        {Answer::NeverReturns, 1},
    };
    for (const auto &[last, expected] : cases)
        EXPECT_EXIT(
            {
                TestHost host(108, answer);
                atexit([] { _exit(answering); }); // where a host's objects are destroyed
                for (Answer each : {Answer::Short, Answer::Short, Answer::Short, last})
                    std::thread([each] { raiseEvents(each); }).detach();
                waitUntil([] { return answering == 4; });
                if (last == Answer::EndsTheProcess)
                    pause();
                std::thread([] { TestHost::send(HOST_CMD_DSP_DEINIT); }).detach();
                host.send(HOST_CMD_DSP_DEINIT);
                _exit(100); // would be the end of `main`
            },
            testing::ExitedWithCode(expected), "");
}
