// The simulated face: a tile that tells who it is. Painted into camera scenes and test pictures.
#pragma once

#include <functional>

#include "board/memory/picture.h"
#include "dsp/types.h"

namespace board {

struct FaceTile {
    u32 x; // left top corner of the tile, in pixels
    u32 y;
    u32 size;
    u16 identity; // not 0
    bool isLive = true;
    bool hasMask = false;
    bool hasHelmet = false;
};

/** Hands out the flat regions of a tile, each with its luma; chroma is 128. */
void paintFace(const FaceTile &face, const std::function<void(const Region &, u8 luma)> &fill);

} // namespace board
