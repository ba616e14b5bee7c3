// When each simulated camera gives a picture, and what its sensor measures.
#include "board/capture/camera.h"

#include <atomic>
#include <mutex>

#include "board/capture/control.h"
#include "board/capture/scene.h"
#include "board/device/control.h"
#include "board/memory/clock.h"
#include "board/memory/picture.h"
#include "soc/memory.h"

namespace board {
namespace {

constexpr u64 usPerSecond = 1'000'000;
constexpr u32 sensorWidth = 1920;
constexpr u32 sensorHeight = 1080;

struct Frame {
    u64 number;
    // 0 until the camera has given its first picture; takeNewestFrame relies on this.
    u64 timeUs;
};

struct Camera {
    bool isRunning = false;
    bool isAwake = true;
    Signal signal = Signal::Present;
    u32 framesPerSecond = 25;

    // These three do not influence the frame count, so they are atomic and are read and written
    // without the lock, and changing them wakes nobody.
    std::atomic<u32> gain = 5;
    std::atomic<u32> fusionStatus = 0;
    std::atomic<bool> isInfrared = false;

    // The newest frame at a moment of the clock, from which the count goes on.
    Frame counted = {1, 0};
    // Can be later than `counted.timeUs`: a change moves this moment to the present, while the
    // newest frame keeps its own time.
    u64 countedAt = 0;

    bool givesFrames() const { return isRunning && isAwake && signal == Signal::Present; }

    // Works out the newest frame without changing anything; the caller holds the lock. At 25
    // frames per second and 100000 us after `countedAt`, 2 frames have passed, and the newest one
    // has the time `countedAt` + 80000.
    Frame frameAt(u64 now) const
    {
        if (!givesFrames())
            return counted;
        u64 passed = (now - countedAt) * framesPerSecond / usPerSecond;
        // Until a whole frame interval is over, the counted frame stays the newest. A rate of 0
        // also ends here, before the division by it below.
        if (passed == 0)
            return counted;
        return {counted.number + passed, countedAt + passed * usPerSecond / framesPerSecond};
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
        u64 now = nowUs();
        // Must come before the change, so that the time so far is counted at the old rate and
        // state. After 10 seconds at 25 frames per second, a switch to 10 would otherwise turn 250
        // passed frames into 100, and the number would run backwards.
        changed.counted = changed.frameAt(now);
        changed.countedAt = now;
        const bool gaveFrames = changed.givesFrames();
        apply(changed);
        // A time of 0 is left alone, as it means that there was no picture yet.
        if (!gaveFrames && changed.counted.timeUs) // what is painted from now on shows this time
            changed.counted.timeUs = now;
    }
    // Comes after the lock is released, because the condition in waitForFrame takes the same lock.
    wakeWaits();
}

} // namespace

void runCamera(u32 camera, bool running)
{
    change(camera, [running](Camera &changed) {
        // Only a start from standstill brings a lost signal back; starting a camera that already
        // runs does not.
        if (running && !changed.isRunning && changed.signal == Signal::LostUntilRestart)
            changed.signal = Signal::Present;
        changed.isRunning = running;
    });
}

void setFrameRate(u32 camera, u32 framesPerSecond)
{
    change(camera, [=](Camera &changed) { changed.framesPerSecond = framesPerSecond; });
}

void setInfrared(u32 camera, bool isInfrared)
{
    cameras.camera[camera].isInfrared = isInfrared;
}

void wakeCamera(u32 camera, bool awake)
{
    change(camera, [awake](Camera &changed) { changed.isAwake = awake; });
}

void setSignal(u32 camera, Signal signal)
{
    change(camera, [signal](Camera &changed) { changed.signal = signal; });
}

bool givesFrames(u32 camera)
{
    std::lock_guard guard(cameras.lock);
    return cameras.camera[camera].givesFrames();
}

u64 frameNumber(u32 camera)
{
    std::lock_guard guard(cameras.lock);
    return cameras.camera[camera].frameAt(nowUs()).number;
}

bool waitForFrame(u32 camera, u64 seen, u32 milliseconds)
{
    // The lock is held only within frameNumber, not during the wait, so changes can get in
    // between.
    return waitFor(milliseconds, [=] { return frameNumber(camera) > seen; });
}

bool takeNewestFrame(u32 camera, SOC_VIDEO_FRAME &frame)
{
    const Camera &taken = cameras.camera[camera];
    Frame newest;
    {
        // The lock covers only the choice of the frame. Painting goes on without it, so other
        // users of the cameras need not wait for it.
        std::lock_guard guard(cameras.lock);
        if (!taken.givesFrames())
            return false;
        newest = taken.frameAt(nowUs());
        if (newest.timeUs == 0) // the count's start, before there was a picture
            return false;
    }
    auto picture = makeFrame(frame, {.width = sensorWidth,
                                     .height = sensorHeight,
                                     .frameCount = newest.number,
                                     .timeUs = newest.timeUs,
                                     .format = SOC_FORMAT_NV12_CAPTURE});
    if (picture)
        paintScene(*picture, newest.number, newest.timeUs,
                   {hardware().sensors[camera].rotation, taken.isInfrared});
    return picture.has_value();
}

void setSensorGain(u32 camera, u32 gain)
{
    cameras.camera[camera].gain = gain;
}

u32 sensorGain(u32 camera)
{
    return cameras.camera[camera].gain;
}

void setFusionStatus(u32 camera, u32 status)
{
    cameras.camera[camera].fusionStatus = status;
}

u32 fusionStatus(u32 camera)
{
    return cameras.camera[camera].fusionStatus;
}

} // namespace board
