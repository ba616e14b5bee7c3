// Threads: names, schedules and the table of the debug reports.
#include "platform/thread.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "board/device/control.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "tests/support/log.h"

// Checks how threads are created, named, scheduled, cancelled and recorded. Most tests start
// look(), which notes its own name and schedule in a Seen that the test reads after joining. The
// source name given here becomes the front part of the thread's name.
LOG_SOURCE("DSP", "thread_test");

namespace {

struct Seen {
    // The defaults stay in place if the thread never ran. The record belongs to the test, which
    // must join before reading it or letting it go.
    std::string name;
    int policy = -1;
    int priority = -1;
};

void *look(void *seen)
{
    ENTER_THREAD("Log4j_thrMain");
    char name[16];
    pthread_getname_np(pthread_self(), name, sizeof(name));
    sched_param schedule;
    auto &result = *static_cast<Seen *>(seen);
    pthread_getschedparam(pthread_self(), &result.policy, &schedule);
    result.priority = schedule.sched_priority;
    result.name = name;
    return nullptr;
}

TEST(Thread, NamesItselfAndReportsThatItRuns)
{
    Log4j_setRecordLevel(LOG_LEVEL_INFO);
    Seen seen;
    pthread_t thread;
    ASSERT_EQ(SAL_thrCreate(&thread, look, dsp::middlePriority(), 0, &seen), 0);
    EXPECT_EQ(SAL_thrJoin(&thread), 0);
    // "DSP_Log4j_thrMain" has 17 characters, but Linux keeps 15 and a terminator.
    EXPECT_EQ(seen.name, "DSP_Log4j_thrMa");
    EXPECT_EQ(test::logged("Log4j_thrMain tsk is running, pid is "), 1U);
}

TEST(Thread, LeavesNoHandleWhenThereIsNone)
{
    pthread_t thread = {};
    board::failNext("pthread_create");
    // look() would write through its null argument, but with the creation failing it never runs.
    EXPECT_NE(SAL_thrCreate(&thread, look, dsp::middlePriority(), 0, nullptr), 0);
    EXPECT_EQ(thread, pthread_t());
}

TEST(Thread, OnlyTheTopPriorityRunsInRealTime)
{
    struct Case {
        u32 priority;
        int policy;
        int given;
    };
    EXPECT_EQ(dsp::middlePriority(), 50U);
    // 98 still gets the ordinary policy, where the static priority is 0, and 200 is lowered to 99.
    // The ordinary rows stand first, so they are checked before missing rights can skip the rest.
    const Case cases[] = {{0, SCHED_OTHER, 0},
                          {50, SCHED_OTHER, 0},
                          {98, SCHED_OTHER, 0},
                          {99, SCHED_FIFO, 99},
                          {200, SCHED_FIFO, 99}};
    for (const Case &one : cases) {
        Seen seen;
        pthread_t thread;
        i32 result = SAL_thrCreate(&thread, look, one.priority, 0, &seen);
        if (result == EPERM)
            GTEST_SKIP() << "no right to real-time scheduling here";
        ASSERT_EQ(result, 0);
        SAL_thrJoin(&thread);
        EXPECT_EQ(seen.policy, one.policy) << one.priority;
        EXPECT_EQ(seen.priority, one.given) << one.priority;
    }
}

TEST(Thread, CancelledWhileItGivesSomethingBackEndsAlone)
{
    auto giveBackForever = [](void *) -> void * {
        // The callback runs as giveBack leaves its scope, so the cancellation arrives inside a
        // destructor. glibc ends a cancelled thread by unwinding its stack, and an unwinding that
        // escapes a noexcept destructor terminates the process.
        dsp::Cleanup giveBack([] {
            while (true)
                SAL_msleep(1);
        });
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(SAL_thrCreate(&thread, giveBackForever, dsp::middlePriority(), 0, nullptr), 0);
    SAL_thrDelete(&thread); // not the whole process
}

TEST(Thread, TableOfThreadsIsBounded)
{
    // Earlier threads may already be in the table; three calls more than it has places fill it in
    // any case.
    for (u32 i = 0; i < GLOBAL_THREAD_MAX + 3; i++)
        dsp::rememberThread(pthread_self());
    EXPECT_EQ(global_thread_num, GLOBAL_THREAD_MAX);
    EXPECT_EQ(global_thread[GLOBAL_THREAD_MAX - 1], pthread_self());
}

} // namespace
