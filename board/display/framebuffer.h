// /dev/fb0: the framebuffer memory of display 0, which the library maps like any framebuffer.
#pragma once

#include "dsp/types.h"

namespace board {

/**
 * Puts the node there and lays a memory file over these bytes of media memory, which keep their
 * content: the node's mappings show what the SoC's units see. False outside live memory.
 */
bool registerFramebuffer(u32 phyAddr, u32 size);

} // namespace board
