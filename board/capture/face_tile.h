// The simulated face: a tile that tells who it is. Painted into camera scenes and test pictures,
// and found again by the engine and the libraries that look at faces.
#pragma once

#include <functional>
#include <optional>
#include <vector>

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

/** Paints a tile into the luma of a picture, where it must fit. */
void paintFace(const FaceTile &face, const Plane &luma);

struct FoundFace {
    NORM_RECT rect; // of the tile
    u16 identity;
    bool isLive;
    bool hasMask;
};

/** All tiles of a picture; the one whose eyes are higher, or farther to the left, comes first. */
std::vector<FoundFace> findFaces(const Plane &luma);

/** The tile nearest to a place, if there is one around it. */
std::optional<FoundFace> findFaceAt(const Plane &luma, const NORM_RECT &place);

} // namespace board
