// The lock of commands that start and stop the same thing, which hosts send from several threads.
#pragma once

#include <atomic>

#include "dsp/types.h"

namespace dsp {

/**
 * Lets commands in as they have come. A std::mutex can go to a stop that has come last, and the
 * start that has waited longer would then undo it.
 */
class CommandLock {
public:
    void lock()
    {
        const u32 place = comers_++;
        for (u32 turn = turn_; turn != place; turn = turn_)
            turn_.wait(turn);
    }

    void unlock()
    {
        turn_++;
        turn_.notify_all();
    }

private:
    std::atomic<u32> comers_ = 0;
    std::atomic<u32> turn_ = 0;
};

} // namespace dsp
