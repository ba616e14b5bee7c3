// Queues and mutexes between threads.
#include "platform/queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/mutex.h"
#include "platform/thread.h"
#include "tests/support/log.h"

namespace {

using Clock = std::chrono::steady_clock;

// Checks the queue and the mutex of the platform layer, first from one thread and then with
// several competing. Queue tests cover order, the answers at full and empty, the refusal of
// duplicates, timeouts, and wake-ups among many waiters. Mutex tests cover recursive locking and
// waiting for a signal. Results are told apart by code: 0 for success, -1 for a refusal and -2 for
// a wait that ran out. Elapsed times come from a steady clock, so changes of the system time don't
// disturb them.
u32 millisecondsSince(Clock::time_point start)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

// A failed creation is reported but doesn't end the calling test, which then goes on with the null
// pointer set here.
SAL_QUE *makeQueue(u32 places)
{
    SAL_QUE *queue = nullptr;
    EXPECT_EQ(SAL_queCreate(&queue, places), 0);
    return queue;
}

TEST(Queue, KeepsTheOrderAndAnswersAtItsEnds)
{
    for (u32 places : {1U, 4U, 5U}) {
        SAL_QUE *queue = makeQueue(places);
        u32 value = 0;
        // Each round starts one higher, so a value left over from the round before would be
        // noticed. Four places in round 2 take 2, 3, 4, 5: the values in the queue must differ,
        // since a repeated one isn't stored.
        for (u32 round = 0; round < 7; round++) {
            EXPECT_EQ(SAL_queIsEmpty(queue), 1U);
            EXPECT_EQ(SAL_queGet(queue, &value, SAL_NO_WAIT), -1);
            for (u32 i = 0; i < places; i++)
                EXPECT_EQ(SAL_quePut(queue, round + i, SAL_NO_WAIT), 0);
            // 100 is above the highest value used, 6 + 4 = 10, so it is refused because the queue
            // is full.
            EXPECT_EQ(SAL_quePut(queue, 100, SAL_NO_WAIT), -1);
            // Without a place for the result nothing may be taken; the count on the next line
            // shows that the queue is still full.
            EXPECT_EQ(SAL_queGet(queue, nullptr, SAL_NO_WAIT), -1);
            EXPECT_EQ(SAL_queGetCount(queue), places);
            for (u32 i = 0; i < places; i++) {
                EXPECT_EQ(SAL_queGet(queue, &value, SAL_NO_WAIT), 0);
                EXPECT_EQ(value, round + i);
            }
        }
        EXPECT_EQ(SAL_queDelete(queue), 0);
    }
    SAL_QUE *queue = nullptr;
    EXPECT_EQ(SAL_queCreate(&queue, 0), -1);
    // 0x40000000 values of four bytes are 2^32 bytes, which a 32-bit size can't express.
    EXPECT_EQ(SAL_queCreate(&queue, 0x40000000), -1);
    EXPECT_EQ(SAL_queDelete(nullptr), -1);
}

TEST(Queue, HoldsNoValueTwice)
{
    SAL_QUE *queue = makeQueue(3);
    EXPECT_EQ(SAL_quePut(queue, 7, SAL_NO_WAIT), 0);
    // A repeated value counts as success but isn't stored, so a caller can't tell from the result.
    EXPECT_EQ(SAL_quePut(queue, 7, SAL_NO_WAIT), 0);
    EXPECT_EQ(SAL_queGetCount(queue), 1U);
    EXPECT_EQ(test::logged("queue elemet already exist! element:0x7,count:1,curRd:0, curWr:1!!"),
              1U);
}

TEST(Queue, TimeOutsEndInTime)
{
    SAL_QUE *queue = makeQueue(1);
    u32 value = 0;
    auto start = Clock::now();
    EXPECT_EQ(SAL_queGet(queue, &value, 60), -2);
    EXPECT_GE(millisecondsSince(start), 60U);
    SAL_quePut(queue, 1, SAL_NO_WAIT);
    // Has to be another value than the 1 in the queue: a duplicate returns 0 at once instead of
    // waiting for room.
    EXPECT_EQ(SAL_quePut(queue, 2, 60), -2);
    // Both waits are measured from the same start, so 60 + 60 must have passed. The upper limit is
    // loose, to bear a busy machine.
    EXPECT_GE(millisecondsSince(start), 120U);
    EXPECT_LT(millisecondsSince(start), 5000U);
}

TEST(Queue, EachValueArrivesOnce)
{
    constexpr u32 workers = 4;
    constexpr u32 valuesEach = 500;
    // Five places for eight threads make both putters and getters wait often.
    SAL_QUE *queue = makeQueue(5);
    std::vector<std::atomic<u32>> arrivals(workers * valuesEach);
    std::vector<std::thread> threads;
    for (u32 worker = 0; worker < workers; worker++) {
        // Copies its captures because worker changes with the next round of the loop. The values
        // run from 0 to 1999 without repeats, so none is dropped as a duplicate and each is a
        // valid index into arrivals.
        threads.emplace_back([=] {
            for (u32 i = 0; i < valuesEach; i++)
                EXPECT_EQ(SAL_quePut(queue, worker * valuesEach + i, SAL_WAIT_FOREVER), 0);
        });
        threads.emplace_back([&] {
            // Four getters take 500 each, exactly the 2000 that are put, so no wait is left
            // without a value.
            for (u32 i = 0; i < valuesEach; i++) {
                u32 value = 0;
                EXPECT_EQ(SAL_queGet(queue, &value, SAL_WAIT_FOREVER), 0);
                arrivals[value]++;
            }
        });
    }
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_TRUE(
        std::all_of(arrivals.begin(), arrivals.end(), [](u32 count) { return count == 1; }));
}

TEST(Queue, AWaiterThatTakesNothingWakesTheNextOne)
{
    SAL_QUE *queue = makeQueue(2);
    std::vector<std::thread> threads;
    // With no place for a value a getter returns -1 and leaves the value there. One put must
    // therefore reach all three, each passing the wake-up on; a getter left asleep would return -2
    // after ten seconds.
    for (u32 i = 0; i < 3; i++)
        threads.emplace_back([queue] { EXPECT_EQ(SAL_queGet(queue, nullptr, 10'000), -1); });
    SAL_quePut(queue, 1, SAL_NO_WAIT);
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(SAL_queGetCount(queue), 1U);
}

TEST(Queue, IsFreeAfterAWaitingThreadWasCancelled)
{
    SAL_QUE *queue = makeQueue(2);
    pthread_t thread;
    // Captures nothing, since a thread's entry is a plain function; the queue comes in through the
    // argument.
    auto wait = [](void *queue) -> void * {
        u32 value = 0;
        SAL_queGet(static_cast<SAL_QUE *>(queue), &value, SAL_WAIT_FOREVER);
        return nullptr;
    };
    ASSERT_EQ(SAL_thrCreate(&thread, wait, dsp::middlePriority(), 0, queue), 0);
    SAL_thrDelete(&thread);
    // Would hang or fail if the cancelled thread had kept the queue's lock.
    EXPECT_EQ(SAL_quePut(queue, 1, SAL_NO_WAIT), 0);
}

TEST(Mutex, CountsTheLocksOfItsOwner)
{
    SAL_MUTEX *mutex = nullptr;
    ASSERT_EQ(SAL_mutexCreate(SAL_MUTEX_RECURSIVE, &mutex), 0);
    SAL_mutexLock(mutex);
    SAL_mutexLock(mutex);
    SAL_mutexUnlock(mutex);
    std::atomic<bool> isOwner = false;
    std::thread other([&] {
        dsp::MutexGuard guard(mutex);
        isOwner = true;
    });
    // Once more through the owner: the other thread cannot come in between.
    SAL_mutexLock(mutex);
    EXPECT_FALSE(isOwner);
    // The count went 2, 1 and back to 2, so this unlock and the next are both needed before the
    // other thread gets in.
    SAL_mutexUnlock(mutex);
    SAL_mutexUnlock(mutex);
    other.join();
    EXPECT_TRUE(isOwner);
    EXPECT_EQ(SAL_mutexDelete(mutex), 0);
}

TEST(Mutex, WakesOnASignalAndNotOnAnEarlierOne)
{
    SAL_MUTEX *mutex = nullptr;
    ASSERT_EQ(SAL_mutexCreate(SAL_MUTEX_NORMAL, &mutex), 0);
    SAL_mutexSignal(mutex);
    bool isReady = false;
    std::thread other;
    {
        dsp::MutexGuard guard(mutex);
        auto start = Clock::now();
        // The signal sent before nobody waited is not remembered. A limit of 0 ends at once with
        // -2.
        EXPECT_EQ(SAL_mutexTimeOutWait(mutex, 0), -2);
        EXPECT_EQ(SAL_mutexTimeOutWait(mutex, 40), -2);
        EXPECT_GE(millisecondsSince(start), 40U);
        // Starts while this thread holds the mutex, so it can't signal before the wait below,
        // which gives the mutex up while it sleeps. That same mutex protects isReady.
        other = std::thread([&] {
            dsp::MutexGuard guard(mutex);
            isReady = true;
            SAL_mutexSignal(mutex);
        });
        // Tests the flag again after each wake-up, because a condition may wake without a signal.
        while (!isReady)
            EXPECT_EQ(SAL_mutexTimeOutWait(mutex, 60'000), 0);
    }
    other.join();

    EXPECT_EQ(SAL_mutexCreate(SAL_MUTEX_NORMAL, nullptr), -1);
    for (auto operation :
         {SAL_mutexLock, SAL_mutexUnlock, SAL_mutexWait, SAL_mutexSignal, SAL_mutexDelete})
        EXPECT_EQ(operation(nullptr), -1);
    // One line for each of the five operations; the refused creation above adds none.
    EXPECT_EQ(test::logged("NULL handle"), 5U);
}

} // namespace
