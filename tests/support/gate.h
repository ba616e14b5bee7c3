// A place where a test holds whoever comes first. pass() stands in a function of the board, which
// the test replaces:
//
//     gate.close();
//     std::thread starting(start);
//     ASSERT_TRUE(gate.awaitCaller()); // the start is on its way
//     ...
//     gate.open();
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>

#include "tests/support/wait.h"

namespace test {

class Gate {
public:
    void close() { state_ = Closed; }
    bool awaitCaller()
    {
        return waitUntil([this] { return state_ == Held; });
    }
    void open()
    {
        state_ = Open;
        state_.notify_all();
    }

    void pass()
    {
        State expected = Closed;
        if (state_.compare_exchange_strong(expected, Held))
            state_.wait(Held);
    }

private:
    enum State { Open, Closed, Held };
    std::atomic<State> state_ = Open;
};

/** Calls the second command while the first one is held: it waits until that is whole. */
template <typename First, typename Second>
void expectInTurn(Gate &gate, First first, Second second)
{
    gate.close();
    auto held = std::async(std::launch::async, first);
    EXPECT_TRUE(gate.awaitCaller());
    auto waiting = std::async(std::launch::async, second);
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    gate.open();
    EXPECT_EQ(held.get(), 0);
    EXPECT_EQ(waiting.get(), 0);
}

} // namespace test
