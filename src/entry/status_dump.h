// The status of all modules, written into a file when the host asks for it after a crash.
#pragma once

#include "dsp/types.h"

extern "C" i32 Proc_handleSignal();
