// A worker's thread under orders that come at any time, from outside and from its own turns.
#include "platform/worker.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "tests/support/wait.h"

namespace {

// Drives dsp::Worker through a small Module whose thread asks turn() before each piece of work and
// leaves its loop when turn() says no. The tests give orders to start, park, wake and stop, from
// outside and from within the work itself. They judge by the counters in Module: turns done,
// devices open, and whether two threads ever overlapped. The pause of an hour is so long that a
// turn seen during a test must come from a wake.
constexpr u32 anHour = 3'600'000;

/** A module with a thread, as the library's modules have one. */
struct Module {
    dsp::Worker thread;
    u32 pauseMs = 0;
    // Not protected against the running thread, so the tests set it only before a start or after a
    // stop.
    std::function<void()> work = [] {};
    std::atomic<u32> turns = 0;
    std::atomic<i32> open = 0; // what a start has got and the thread gives back
    std::atomic<bool> isMixed = false;

    i32 start(const dsp::WorkerPlan &plan = {}) { return thread.start(run, this, plan); }

    i32 startWithDevice()
    {
        // prepare runs within start(), before the new thread, and 0 lets the start go on. If open
        // isn't 0 yet, the previous thread hasn't given its device back; isMixed then stays true
        // for the rest of the test.
        return start({.prepare = [this] {
            isMixed = isMixed || open++ != 0;
            return 0;
        }});
    }

    static void *run(void *arg)
    {
        auto &module = *static_cast<Module *>(arg);
        while (module.thread.turn(module.pauseMs)) {
            module.work();
            // Counted after the work, so a test that sees the new number knows that this turn's
            // work is over.
            module.turns++;
        }
        // Balances the open++ of startWithDevice(). After a plain start() it goes below zero, so
        // tests that look at open use only the former.
        module.open--;
        return nullptr;
    }
};

// Linux lists one entry in this directory for each thread of the process.
u32 threadCount()
{
    std::filesystem::directory_iterator threads("/proc/self/task");
    return std::distance(begin(threads), end(threads));
}

} // namespace

TEST(Worker, TakesATurnForEachWakeAndNoneWhileParked)
{
    for (u32 pauseMs : {anHour, SAL_WAIT_FOREVER}) {
        Module module;
        module.pauseMs = pauseMs;
        // Parking before the start is kept, so the new thread waits for the first wake.
        module.thread.park();
        ASSERT_EQ(module.start(), 0);
        for (u32 i = 1; i <= 200; i++) {
            module.thread.wake();
            // Each turn is awaited before the next wake, so that two wakes can't fall together
            // into one turn.
            ASSERT_TRUE(waitUntil([&] { return module.turns == i; }));
        }
        module.thread.park();
        EXPECT_TRUE(module.thread.isStarted() && module.thread.isParked());
        EXPECT_EQ(module.start(), 0) << "there is one already";
        module.thread.stop();
        // Neither the second start, the park nor the stop may have added a turn.
        EXPECT_EQ(module.turns, 200U);
        EXPECT_FALSE(module.thread.isStarted() || module.thread.isParked());
    }
}

TEST(Worker, KeepsItsPause)
{
    Module module;
    module.pauseMs = 20;
    auto begin = std::chrono::steady_clock::now();
    ASSERT_EQ(module.start(), 0);
    ASSERT_TRUE(waitUntil([&] { return module.turns == 5; }));
    // The pause comes before a turn, the first included, so five turns take at least 100 ms.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(5 * 20));
    module.thread.stop();
}

TEST(Worker, LeavesItsRecordAloneOnceParked)
{
    std::atomic<bool> isBusy = false;
    Module module;
    module.work = [&] {
        isBusy = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        isBusy = false;
    };
    ASSERT_EQ(module.start(), 0);
    for (u32 i = 0; i < 100; i++) {
        u32 turns = module.turns;
        // Waits for a fresh turn in each round. With no pause the next piece of work follows at
        // once, so park() often arrives in the middle of it and must not return before it ends.
        ASSERT_TRUE(waitUntil([&] { return module.turns > turns; }));
        module.thread.park();
        EXPECT_FALSE(isBusy);
        module.thread.wake();
    }
    module.thread.stop();
}

TEST(Worker, StopEndsAStartThatStillPrepares)
{
    Module module;
    std::atomic<bool> isSearching = false;
    // A preparation that lasts until it is told to stop: turn() works here before there is a
    // thread, and returns false after stop(). The -1 then becomes the result of start().
    auto search = [&] {
        isSearching = true;
        while (module.thread.turn(anHour)) {
        }
        return -1;
    };
    u32 threads = threadCount();
    i32 result = 0;
    // start() prepares on the thread that calls it, so it needs one of its own here while this one
    // gives the orders. result may be read only after the join.
    std::thread command([&] { result = module.start({.prepare = search}); });
    ASSERT_TRUE(waitUntil([&] { return isSearching.load(); }));
    EXPECT_EQ(module.start(), 0) << "one is under way";
    EXPECT_FALSE(module.thread.isStarted());
    module.thread.stop();
    command.join();
    EXPECT_EQ(result, -1);
    EXPECT_EQ(module.turns, 0U);
    // Waits instead of comparing once, since a thread may stay listed for a moment after its end.
    EXPECT_TRUE(waitUntil([&] { return threadCount() == threads; }));
}

TEST(Worker, StartDuringAStopFollowsIt)
{
    Module module;
    // Makes the old thread take a little time to end, so the new start falls into a stop still
    // under way.
    module.work = [] { std::this_thread::sleep_for(std::chrono::milliseconds(1)); };
    ASSERT_EQ(module.startWithDevice(), 0);
    for (u32 i = 0; i < 100; i++) {
        std::atomic<bool> isStopped = false;
        std::thread command([&] {
            module.thread.stop();
            isStopped = true;
        });
        // Once this is false the stop has taken effect, though the old thread may still be
        // working.
        ASSERT_TRUE(waitUntil([&] { return !module.thread.isStarted(); }));
        ASSERT_EQ(module.startWithDevice(), 0);
        // The stop must end with the old thread, although a new one is running by then.
        ASSERT_TRUE(waitUntil([&] { return isStopped.load(); })) << "it waits for the new thread";
        command.join();
        ASSERT_TRUE(module.thread.isStarted());
    }
    module.thread.stop();
    EXPECT_FALSE(module.isMixed) << "the new thread has begun before the old one's end";
}

TEST(Worker, StartsAfterFailures)
{
    Module module;
    auto refuse = [](pthread_t *, SAL_THR_ENTRY, u32, u32, void *) { return i32(EAGAIN); };
    for (u32 i = 0; i < 3; i++) {
        EXPECT_EQ(module.start({.create = refuse}), -1);
        // Whatever a failing step returns, EAGAIN or 1, start() answers -1.
        EXPECT_EQ(module.start({.prepare = [] { return 1; }}), -1);
    }
    // Six failed starts must leave nothing behind that blocks this one.
    ASSERT_EQ(module.start({.create = SAL_thrInheritCreate}), 0);
    EXPECT_TRUE(waitUntil([&] { return module.turns > 0; }));
    module.thread.stop();
}

TEST(Worker, ObeysItsOwnTurns)
{
    Module module;
    module.work = [&] { module.thread.park(); }; // one turn for each wake
    ASSERT_EQ(module.startWithDevice(), 0);
    for (u32 i = 1; i <= 3; i++) {
        // Both are awaited because the work parks before the turn is counted, so isParked() alone
        // could be true too early.
        ASSERT_TRUE(waitUntil([&] { return module.turns == i && module.thread.isParked(); }));
        module.thread.wake();
    }
    module.thread.stop();

    i32 restarted = 0;
    module.work = [&] {
        module.thread.stop();
        // Runs on the thread that was just told to stop. A start has to wait for the old thread's
        // end, so from here it is refused with -1.
        restarted = module.start(); // it can't wait for its own end
    };
    ASSERT_EQ(module.startWithDevice(), 0);
    // open was 1 when the start returned, so 0 means that the thread has left its loop. restarted
    // was written before that and can now be read.
    ASSERT_TRUE(waitUntil([&] { return module.open == 0; }));
    EXPECT_EQ(restarted, -1);
    ASSERT_EQ(module.startWithDevice(), 0) << "from outside it follows the stop";
    module.thread.stop();
    EXPECT_EQ(module.open, 0);
    EXPECT_FALSE(module.isMixed);
}

TEST(Worker, NeverRunsTwiceWhateverComesAtOnce)
{
    Module module;
    // Used only by the worker's thread. It stops itself in about one turn of 64 and parks in one
    // of 8.
    std::minstd_rand own(7);
    module.work = [&] { // a host that answers events with commands
        if (own() % 64 == 0)
            module.thread.stop();
        if (own() % 8 == 0)
            module.thread.park();
    };
    u32 threads = threadCount();
    auto command = [&](u32 seed) {
        std::minstd_rand random(seed);
        auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        while (std::chrono::steady_clock::now() < end) {
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 500));
            // Of ten choices three start, two park, four wake and one stops, so the worker is
            // running often enough to be disturbed.
            u32 choice = random() % 10;
            if (choice < 3)
                EXPECT_EQ(module.startWithDevice(), 0);
            else if (choice < 5)
                module.thread.park();
            else if (choice < 9)
                module.thread.wake();
            else
                module.thread.stop();
        }
    };
    std::vector<std::thread> hosts;
    for (u32 seed = 1; seed <= 6; seed++)
        hosts.emplace_back(command, seed);
    for (std::thread &host : hosts)
        host.join();
    // The last order from a host may have been a start, so the counters are final only after this
    // stop.
    module.thread.stop();
    EXPECT_FALSE(module.isMixed) << "a start has begun before the end of a stop";
    EXPECT_EQ(module.open, 0);
    EXPECT_GT(module.turns, 0U);
    EXPECT_TRUE(waitUntil([&] { return threadCount() == threads; }));
}
