// The parts of memoryUse(), each counted where it is kept.
#pragma once

#include "board/control.h"

namespace board {

void countBlocks(MemoryUse &use);

} // namespace board
