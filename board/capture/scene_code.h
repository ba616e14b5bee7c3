// A 2D code in the scene, as flat regions: worked out once, painted into each picture.
#pragma once

#include <vector>

#include "board/capture/control.h"
#include "board/memory/picture.h"

namespace board {

struct CodePatch {
    Region region;
    u8 luma;
};
using PaintedCode = std::vector<CodePatch>;

/** What lies left of the scene or above it is cut off. */
PaintedCode paintCode(const SceneCode &code);

/** The code of the scene file, where every board looks for codes; nothing without one. */
PaintedCode paintFileCode(u32 sceneWidth, u32 sceneHeight);

} // namespace board
