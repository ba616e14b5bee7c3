// What the simulated cameras see: colour bars, a moving square, the frame's time along the top
// edge, and what a test adds. A picture depends on nothing but the frame, the camera and these
// settings.
#pragma once

#include "board/memory/picture.h"
#include "dsp/types.h"

namespace board {

/** How a camera looks at the scene. */
struct CameraView {
    u32 turn;        // quarter turns clockwise that set its picture upright
    bool isInfrared; // grey, and moved to the right
};

/** Paints a whole NV12 picture. */
void paintScene(const Picture &picture, u64 frame, u64 timeUs, const CameraView &view);

} // namespace board
