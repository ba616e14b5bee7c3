// The simulated cameras, one for each capture device, as capture unit, sensors and image
// processors see them. Nothing runs by itself: the frame number is worked out from the clock.
#pragma once

#include "dsp/types.h"
#include "soc/memory.h"

namespace board {

constexpr u32 cameraCount = 3;

/** The capture unit's part: frames come only while the path is started. */
void runCamera(u32 camera, bool running);
void setFrameRate(u32 camera, u32 framesPerSecond);
void setInfrared(u32 camera, bool isInfrared);

/** The sensor's part: no frames while it is asleep. */
void wakeCamera(u32 camera, bool awake);

/** Whether frames come at present. */
bool givesFrames(u32 camera);

/** The number of the newest frame, from 1; stands still while no frames come. */
u64 frameNumber(u32 camera);

/** Waits until a frame newer than `seen` is there; false when none comes in time. */
bool waitForFrame(u32 camera, u64 seen, u32 milliseconds);

/**
 * The newest frame, painted into a new block that the caller drops; false while no frames come, and
 * when memory is full. Frame count and time are the same for everybody who takes this frame.
 *
 *     if (waitForFrame(camera, last.frameCount, milliseconds) && takeNewestFrame(camera, frame))
 */
bool takeNewestFrame(u32 camera, SOC_VIDEO_FRAME &frame);

u32 sensorGain(u32 camera);
u32 fusionStatus(u32 camera);

} // namespace board
