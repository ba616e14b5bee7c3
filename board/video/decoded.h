// Pictures of a bound decoder output, for the processing device behind it. The decoder keeps the
// newest four; each path of the device takes them one by one.
#pragma once

#include <optional>

#include "dsp/types.h"
#include "soc/memory.h"

namespace board {

/**
 * The oldest waiting picture whose number (frameCount, from 1) is above `after`. The caller drops
 * its block after use; the picture itself stays for the other paths.
 */
std::optional<SOC_VIDEO_FRAME> nextDecoded(u32 decoder, u64 after);

} // namespace board
