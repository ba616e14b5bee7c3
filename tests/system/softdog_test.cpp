// The software watchdog, from the host's side and from a module's.
#include "system/softdog.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tests/support/test_host.h"

namespace {

// Registers tasks with the software watchdog and runs its passes by hand through SoftDog_tskProc,
// which asks the tasks for their status. probe returns the shared answer and notes the id it was
// asked about, and reset counts its calls, so the tests can tell what a pass did.
u32 answer;
u32 resets;
u32 probedId;

u32 probe(SOFTDOG_STATUS *status)
{
    probedId = status->taskId;
    // With the text filled to its last byte, a reader has to go by the length.
    memset(status->text, 'x', sizeof(status->text)); // without an end mark
    status->length = sizeof(status->text);
    return answer;
}

i32 reset()
{
    return resets++;
}

} // namespace

TEST(SoftDog, ReportsAndResetsSickTasks)
{
    TestHost host;
    SOFTDOG_TASK task = {0, {'c', 'a', 'p', 't', 'u', 'r', 'e', '0'}, probe, reset};
    ASSERT_EQ(SoftDog_tskRegister(&task), 0);
    const struct {
        u32 answer;
        u32 newAlarms;
        u32 resets;
    } steps[] = {{0, 0, 0}, {2, 1, 0}, {1, 1, 1}, {3, 0, 1}};
    // Answer 2 raises an alarm, 1 raises an alarm and resets the task, and 0 and 3 do neither.
    // newAlarms counts for one pass, resets is the running total.
    for (const auto &step : steps) {
        answer = step.answer;
        EXPECT_EQ(SoftDog_tskProc(), 0);
        EXPECT_EQ(probedId, task.taskId);
        std::vector<HostEvent> alarms = host.takeEvents(STREAM_ELEMENT_SOFTDOG_ALARM);
        EXPECT_EQ(alarms.size(), step.newAlarms) << "answer " << answer;
        for (const HostEvent &alarm : alarms)
            EXPECT_EQ(alarm.info.size, 0U);
        EXPECT_EQ(resets, step.resets) << "answer " << answer;
    }
    EXPECT_EQ(SoftDog_tskUnRegister(task.taskId), 0);
    // No task has this id, so it stays 0 if probe isn't called.
    probedId = 0;
    SoftDog_tskProc();
    EXPECT_EQ(probedId, 0U);
}

TEST(SoftDog, HasSixteenPlaces)
{
    SOFTDOG_TASK tasks[17];
    for (u32 i = 0; i < 17; i++) {
        tasks[i] = {0, "", probe, reset};
        EXPECT_EQ(SoftDog_tskRegister(&tasks[i]), i < 16 ? 0 : -1);
    }
    // Sixteen ids that end at 251 begin at 236, so 235 and 252 below lie just outside.
    EXPECT_EQ(tasks[15].taskId, 251U);
    EXPECT_EQ(SoftDog_tskUnRegister(240), 0);
    EXPECT_EQ(SoftDog_tskUnRegister(240), -1);
    EXPECT_EQ(SoftDog_tskRegister(&tasks[16]), 0);
    EXPECT_EQ(tasks[16].taskId, 240U);
    for (u32 id : {0U, 235U, 252U})
        EXPECT_EQ(SoftDog_tskUnRegister(id), -1);

    SOFTDOG_TASK incomplete = {0, "x", probe, nullptr};
    EXPECT_EQ(SoftDog_tskRegister(&incomplete), -1);
    EXPECT_EQ(SoftDog_tskRegister(nullptr), -1);
}

TEST(SoftDog, TasksMayComeAndGoDuringAPass)
{
    static SOFTDOG_TASK task = {0, "self", nullptr, reset};
    task.getTskStatus = [](SOFTDOG_STATUS *status) -> u32 {
        // The pass must not hold a lock that unregistering needs, or this call would never return.
        EXPECT_EQ(SoftDog_tskUnRegister(status->taskId), 0);
        return 0;
    };
    ASSERT_EQ(SoftDog_tskRegister(&task), 0);
    EXPECT_EQ(SoftDog_tskProc(), 0);
    EXPECT_EQ(SoftDog_tskUnRegister(task.taskId), -1);
}
