// Ends the analysis engines and with them the process.
#pragma once

#include "dsp/types.h"

/**
 * Returns when the SoC is not released. While another thread ends the process it waits for that,
 * but within an event it returns at once.
 */
extern "C" void Dfr_drvMessage(i32 sig);

namespace dsp {

/**
 * Lets SIGINT and SIGALRM end the process. They only wake a thread for it, since a signal can come
 * while any lock is held.
 */
i32 listenToSignals();

/** For a start that finds no memory: without the pipeline the device is of no use. */
[[noreturn]] void endInFailure();

} // namespace dsp
