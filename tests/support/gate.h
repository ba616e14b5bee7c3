// A place where a test holds whoever comes first. pass() stands in a function of the board, which
// the test replaces:
//
//     gate.close();
//     std::thread starting(start);
//     ASSERT_TRUE(gate.awaitCaller()); // the start is on its way
//     ...
//     gate.open();
#pragma once

#include <atomic>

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

} // namespace test
