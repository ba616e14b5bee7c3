// How the motion and the code library ask for memory: one block, the second entry stays empty.
#pragma once

#include "soc/analytics.h"

namespace board {

template <typename Instance>
void askForMemory(SOC_ANALYSIS_MEMORY table[])
{
    table[0].size = (sizeof(Instance) + 63) / 64 * 64;
    table[0].alignment = 64;
    table[1].size = 0;
}

} // namespace board
