// The lock of commands that start and stop the same thing, which hosts send from several threads.
#pragma once

#include <atomic>

#include "dsp/types.h"

namespace dsp {

/**
 * Lets commands in as they have come. Past a std::mutex that is just being given back a stop could
 * slip in, and then the start that has waited for it longer would undo the stop.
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
