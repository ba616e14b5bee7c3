// The simulated capture unit: settings of its paths, and the frames of the cameras behind them.
#include "soc/capture.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>

#include "board/capture/camera.h"
#include "board/device/calls.h"
#include "board/memory/blocks.h"
#include "board/memory/clock.h"
#include "board/memory/settings.h"
#include "board/processing/binding.h"

namespace {

using board::PathKind;
using board::Unit;

constexpr SOC_CAPTURE_LIMITS limits = {1920, 1080};

struct Setting {
    u32 parameter;
    PathKind kind;
    u32 size;
    bool isReadOnly;
};

// Both hd_videocap_set and hd_videocap_get go by this table: a parameter that is not listed, or is
// listed for the other kind of path, is refused. The size is the number of bytes that is read from
// or written to the caller's record, so it must match the record's type.
constexpr Setting settings[] = {
    {SOC_CAPTURE_LIMITS_PARAM, PathKind::Control, sizeof(SOC_CAPTURE_LIMITS), true},
    {SOC_CAPTURE_STATUS_PARAM, PathKind::Control, sizeof(SOC_CAPTURE_STATUS), true},
    {HD_VIDEOCAP_PARAM_DRV_CONFIG, PathKind::Control, sizeof(SOC_CAPTURE_DRIVER), false},
    {HD_VIDEOCAP_PARAM_CTRL, PathKind::Control, sizeof(SOC_CAPTURE_CTRL), false},
    {SOC_CAPTURE_EXTRA_PARAM, PathKind::Output, sizeof(SOC_CAPTURE_EXTRA), false},
    {HD_VIDEOCAP_PARAM_OUT, PathKind::Output, sizeof(SOC_CAPTURE_OUT), false},
    {HD_VIDEOCAP_PARAM_IN, PathKind::Output, sizeof(SOC_CAPTURE_IN), false},
};

/** What a path has been told; it outlives close and open. */
struct Path {
    bool isOpen = false;
    board::Settings settings;

    // How many pulled frames may be out at once. It is 0 until HD_VIDEOCAP_PARAM_OUT is set, and
    // until then no pull succeeds.
    u32 depth = 0;
    // Frames pulled and not yet released. A pull raises it before the picture is made and lowers
    // it again if that fails.
    u32 lentFrames = 0;
    u64 pulledFrame = 1; // the last one's number; a camera's first is older than any pull
};

struct CaptureUnit {
    std::mutex lock;
    std::map<u32, Path> paths;
};

// Threads outlive main: the unit is never destroyed.
CaptureUnit &unit = *new CaptureUnit;

/** The setting, when it exists and belongs to this kind of path. */
const Setting *findSetting(u32 path, u32 parameter)
{
    auto place = board::findPath(Unit::Capture, path);
    auto setting = std::ranges::find(settings, parameter, &Setting::parameter);
    if (!place || setting == std::end(settings) || setting->kind != place->kind)
        return nullptr;
    return setting;
}

/** Runs an action on an open path under the lock; -1 when it is not open. */
template <typename Action>
i32 withOpenPath(u32 path, Action action)
{
    // The mutex is not recursive, so an action must not call anything that takes it again. Actions
    // may call into the cameras, which have a lock of their own: the order is this lock first,
    // then theirs.
    std::lock_guard guard(unit.lock);
    // find() instead of [] keeps a mere question from creating an entry for an unknown path.
    auto found = unit.paths.find(path);
    if (found == unit.paths.end() || !found->second.isOpen)
        return -1;
    return action(found->second);
}

/** Starts or stops the camera of an open capture path. */
i32 run(u32 path, bool running)
{
    auto place = board::findOutput(Unit::Capture, path);
    if (!place)
        return -1;
    // The empty action only asks whether the path is open.
    if (i32 result = withOpenPath(path, [](Path &) { return 0; }))
        return result;
    board::runCamera(place->device, running);
    return 0;
}

/** The few settings that change what the camera does. */
void apply(u32 camera, Path &path, u32 parameter, const void *record)
{
    if (parameter == HD_VIDEOCAP_PARAM_OUT) {
        path.depth = static_cast<const SOC_CAPTURE_OUT *>(record)->depth;
    } else if (parameter == HD_VIDEOCAP_PARAM_CTRL) {
        u32 function = static_cast<const SOC_CAPTURE_CTRL *>(record)->function;
        // The SHDR bit is masked out, so infrared counts with and without it. Any other value, or
        // another bit beside it, switches the camera back from infrared.
        board::setInfrared(camera, (function & ~SOC_CAPTURE_SHDR) == SOC_CAPTURE_INFRARED);
    } else if (parameter == HD_VIDEOCAP_PARAM_IN) {
        auto *in = static_cast<const SOC_CAPTURE_IN *>(record);
        // A 0 in either field leaves the rate as it was, and a divisor of 0 is never used.
        if (in->frameRate && in->frameRateDivisor)
            board::setFrameRate(camera, in->frameRate / in->frameRateDivisor);
    }
}

} // namespace

i32 hd_videocap_open(u32 in, u32 out, u32 *path)
{
    if (auto refused = board::noteCall("hd_videocap_open", std::to_array({in, out})))
        return *refused;
    auto place = board::requestedPath(Unit::Capture, in, out);
    if (!place)
        return -1;
    std::lock_guard guard(unit.lock);
    // The first open creates the entry; a later one finds the settings, depth and lent frames of
    // before. Opening a path that is already open succeeds and changes nothing.
    unit.paths[place->path].isOpen = true;
    *path = place->path;
    return 0;
}

i32 hd_videocap_close(u32 path)
{
    if (auto refused = board::noteCall("hd_videocap_close", path))
        return *refused;
    auto place = board::findOutput(Unit::Capture, path);
    if (!place)
        return -1;
    // Also done when the path was not open: closing any known output succeeds and leaves its
    // camera stopped.
    board::runCamera(place->device, false);
    std::lock_guard guard(unit.lock);
    unit.paths[place->path].isOpen = false;
    return 0;
}

i32 hd_videocap_start(u32 path)
{
    if (auto refused = board::noteCall("hd_videocap_start", path))
        return *refused;
    return run(path, true);
}

i32 hd_videocap_stop(u32 path)
{
    if (auto refused = board::noteCall("hd_videocap_stop", path))
        return *refused;
    return run(path, false);
}

i32 hd_videocap_set(u32 path, u32 parameter, const void *record)
{
    const Setting *setting = findSetting(path, parameter);
    // Checked before the call is noted, because `setting->size` tells how many bytes of the record
    // to note.
    if (!setting || setting->isReadOnly)
        return -1;
    if (auto refused =
            board::noteSetting("hd_videocap_set", path, parameter, record, setting->size))
        return *refused;
    return withOpenPath(path, [&](Path &opened) {
        opened.settings.set(parameter, record, setting->size);
        // findPath has a result here, since findSetting has already found this path.
        apply(board::findPath(path)->device, opened, parameter, record);
        return 0;
    });
}

i32 hd_videocap_get(u32 path, u32 parameter, void *record)
{
    const Setting *setting = findSetting(path, parameter);
    if (!setting)
        return -1;
    // The status gets a counter under a name of its own, apart from other parameters. Those are
    // noted without a value, as the record is yet to be filled.
    auto refused = parameter == SOC_CAPTURE_STATUS_PARAM // asked for all the time
                       ? board::countCall("hd_videocap_get 2")
                       : board::noteSetting("hd_videocap_get", path, parameter, nullptr, 0);
    if (refused)
        return *refused;
    return withOpenPath(path, [&](Path &opened) {
        if (parameter == SOC_CAPTURE_LIMITS_PARAM) {
            *static_cast<SOC_CAPTURE_LIMITS *>(record) = limits;
        } else if (parameter == SOC_CAPTURE_STATUS_PARAM) {
            u32 camera = board::findPath(path)->device;
            *static_cast<SOC_CAPTURE_STATUS *>(record) = {board::frameNumber(camera)};
        } else {
            opened.settings.get(parameter, record, setting->size);
        }
        return 0;
    });
}

// Works in two steps: takeNext waits for and reserves a place under the lock, then the picture is
// made without it. Every successful pull must be matched by hd_videocap_release_out_buf, or its
// place stays taken.
i32 hd_videocap_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 milliseconds)
{
    if (auto refused = board::countCall("hd_videocap_pull_out_buf"))
        return *refused;
    auto place = board::findOutput(Unit::Capture, path);
    if (!place)
        return -1;
    u32 camera = place->device;
    auto takeNext = [&](Path &opened) {
        u64 newest = board::frameNumber(camera);
        // With a depth of 2 and two frames out, a pull waits until one is released. The number
        // alone is not enough: a stopped camera may have counted on since the last pull, yet gives
        // no picture.
        if (opened.lentFrames >= opened.depth || newest <= opened.pulledFrame ||
            !board::givesFrames(camera))
            return -1;
        // Claimed under the same lock as the check, so two threads can neither take the same
        // number nor exceed the depth together.
        opened.pulledFrame = newest;
        opened.lentFrames++;
        return 0;
    };
    // The condition has an effect: once it holds, a place is reserved, so it must not be run again
    // after that. A path that is not open looks the same as one without a new frame.
    if (!board::waitFor(milliseconds, [&] { return withOpenPath(path, takeNext) == 0; }))
        return -1;
    // The camera can stop between the reservation and this call, so it may still fail.
    bool isTaken = board::takeNewestFrame(camera, *frame);
    std::lock_guard guard(unit.lock);
    Path &pulled = unit.paths[path];
    // If 7 was reserved and 8 was delivered, the next pull has to wait for 9. max() keeps a higher
    // number that another thread may have stored meanwhile. On failure the place is given back,
    // but the reserved number stays used.
    if (isTaken) // by now it may be a newer one
        pulled.pulledFrame = std::max(pulled.pulledFrame, frame->frameCount);
    else
        pulled.lentFrames--;
    return isTaken ? 0 : -1;
}

i32 hd_videocap_release_out_buf(u32 path, const SOC_VIDEO_FRAME *frame)
{
    if (auto refused = board::countCall("hd_videocap_release_out_buf"))
        return *refused;
    // Only a block that was really dropped gives a place back.
    if (!board::dropBlock(frame->block))
        return -1;
    {
        // Also while the path is closed: its restart must not cost a place for good.
        std::lock_guard guard(unit.lock);
        u32 &lent = unit.paths[path].lentFrames;
        // Subtracts 1, or 0 when nothing is lent, so the unsigned count cannot wrap round to
        // 4294967295.
        lent -= lent > 0;
    }
    // A pull may be waiting for just this place. The lock is free again by now, as its condition
    // needs it.
    board::wakeWaits();
    return 0;
}

i32 hd_videocap_bind(u32 output, u32 input)
{
    if (auto refused = board::noteCall("hd_videocap_bind", std::to_array({output, input})))
        return *refused;
    return board::bindOutput(Unit::Capture, output, input);
}

i32 hd_videocap_unbind(u32 output)
{
    if (auto refused = board::noteCall("hd_videocap_unbind", output))
        return *refused;
    return board::unbindOutput(Unit::Capture, output);
}

i32 vendor_videocap_set(u32 path, u32 item, const u32 *value)
{
    // The item is only noted and no path is looked up. Without an ordered result the call
    // succeeds. `value` must point to a readable u32, as it is read here.
    return board::noteCall("vendor_videocap_set", std::to_array({path, item, *value})).value_or(0);
}
