// The board's clock for its own units: waits that end with an event, a time, or the process.
#pragma once

#include <functional>
#include <mutex>

#include "dsp/types.h"

namespace board {

/** Microseconds on the board's clock. It begins at day 26, and is never 0, "no clock". */
u64 nowUs();

/**
 * Waits until the condition holds; false when the time has passed on the board's clock. A
 * negative time never passes, but ends with the process. The condition is called without any lock,
 * again after each wakeWaits() and every few milliseconds.
 */
bool waitFor(i32 milliseconds, const std::function<bool()> &condition);

/** Lets all waits look again: called by a unit after a change that somebody may wait for. */
void wakeWaits();

/** From now on no condition holds any more: the process ends (hd_videoproc_uninit). */
void endWaits();

/** Held while a library works whose objects `exit` destroys, and for good once the process ends. */
extern std::mutex exitLock;

} // namespace board
