// When each simulated camera gives a picture, and what its sensor measures.
#include "board/camera.h"

#include <mutex>

#include "board/clock.h"
#include "board/control.h"
#include "board/memory.h"

namespace board {
namespace {

constexpr u64 microseconds = 1000000;

struct Camera {
    bool isRunning = false;
    bool isAwake = true;
    Signal signal = Signal::Present;
    u32 framesPerSecond = 25;
    u32 gain = 5;
    u32 fusionStatus = 0;

    // The frame number at a moment of the clock, from which it goes on.
    u64 countedFrames = 1;
    u64 countedAt = 0;

    u64 framesAt(u64 now) const
    {
        if (!isRunning || !isAwake || signal != Signal::Present)
            return countedFrames;
        return countedFrames + (now - countedAt) * framesPerSecond / microseconds;
    }
};

struct Cameras {
    std::mutex lock;
    Camera camera[cameraCount];
};

// Threads outlive main: the cameras are never destroyed.
Cameras &cameras = *new Cameras;

/** Changes something that frames depend on; the count goes on from where it stands. */
template <typename Change>
void change(u32 camera, Change apply)
{
    {
        std::lock_guard guard(cameras.lock);
        Camera &changed = cameras.camera[camera];
        u64 now = hd_gettime_us();
        changed.countedFrames = changed.framesAt(now);
        changed.countedAt = now;
        apply(changed);
    }
    wakeWaits();
}

} // namespace

void runCamera(u32 camera, bool running)
{
    change(camera, [running](Camera &changed) {
        if (running && !changed.isRunning && changed.signal == Signal::LostUntilRestart)
            changed.signal = Signal::Present;
        changed.isRunning = running;
    });
}

void setFrameRate(u32 camera, u32 framesPerSecond)
{
    change(camera, [=](Camera &changed) { changed.framesPerSecond = framesPerSecond; });
}

void wakeCamera(u32 camera, bool awake)
{
    change(camera, [awake](Camera &changed) { changed.isAwake = awake; });
}

void setSignal(u32 camera, Signal signal)
{
    change(camera, [signal](Camera &changed) { changed.signal = signal; });
}

u64 frameNumber(u32 camera)
{
    std::lock_guard guard(cameras.lock);
    return cameras.camera[camera].framesAt(hd_gettime_us());
}

bool waitForFrame(u32 camera, u64 seen, u32 milliseconds)
{
    return waitFor(milliseconds, [=] { return frameNumber(camera) > seen; });
}

void setSensorGain(u32 camera, u32 gain)
{
    std::lock_guard guard(cameras.lock);
    cameras.camera[camera].gain = gain;
}

u32 sensorGain(u32 camera)
{
    std::lock_guard guard(cameras.lock);
    return cameras.camera[camera].gain;
}

void setFusionStatus(u32 camera, u32 status)
{
    std::lock_guard guard(cameras.lock);
    cameras.camera[camera].fusionStatus = status;
}

u32 fusionStatus(u32 camera)
{
    std::lock_guard guard(cameras.lock);
    return cameras.camera[camera].fusionStatus;
}

} // namespace board
