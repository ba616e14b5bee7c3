// The display output. It has no thread: a pushed picture is copied and counts as shown.
#include "soc/video_output.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <mutex>
#include <span>

#include "board/device/calls.h"
#include "board/device/scene_file.h"
#include "board/display/framebuffer.h"
#include "board/display/panel.h"
#include "board/memory/blocks.h"
#include "board/memory/clock.h"
#include "board/memory/paths.h"
#include "board/memory/settings.h"
#include "board/processing/processed.h"

namespace board {
namespace {

// Keeps two displays, each with its settings, masks, flags and last picture behind a lock of its
// own. The C functions at the end note the call, find the display that a path belongs to and hand
// the work to it. A push copies the picture in the caller's thread and may save the panel to a
// file. Pictures from a bound processing output are fetched only when shown or panel is called.
// The path must be started before a picture is accepted.
constexpr i32 refused = -1;
constexpr u32 displayCount = 2;
constexpr SOC_OUTPUT_SIZE largestSize = {1920, 1080};

// Ties a parameter to the one kind of path that carries it and to the exact size of its record.
struct Parameter {
    u32 number;
    PathKind path;
    u32 size;
};

constexpr Parameter parameters[] = {
    {SOC_OUTPUT_COUNT_PARAM, PathKind::Control, sizeof(u32)},
    {SOC_OUTPUT_LARGEST_PARAM, PathKind::Control, sizeof(SOC_OUTPUT_SIZE)},
    {SOC_OUTPUT_MODE_PARAM, PathKind::Control, sizeof(SOC_OUTPUT_MODE)},
    {SOC_OUTPUT_INPUT_PARAM, PathKind::Output, sizeof(SOC_OUTPUT_INPUT)},
    {SOC_OUTPUT_WINDOW_PARAM, PathKind::Output, sizeof(SOC_OUTPUT_WINDOW)},
    {SOC_FRAMEBUFFER_FORMAT_PARAM, PathKind::Control, sizeof(SOC_FRAMEBUFFER_FORMAT)},
    {SOC_FRAMEBUFFER_BLENDING_PARAM, PathKind::Control, sizeof(SOC_FRAMEBUFFER_BLENDING)},
    {SOC_FRAMEBUFFER_ENABLE_PARAM, PathKind::Control, sizeof(SOC_FRAMEBUFFER_ENABLE)},
};

/** The size of a parameter's record; 0 for one that this path does not have. */
u32 recordSize(const std::optional<PathPlace> &place, u32 number)
{
    auto parameter = std::ranges::find(parameters, number, &Parameter::number);
    // The place is tested first, as an empty one has no kind to compare.
    bool isThere = place && parameter != std::end(parameters) && parameter->path == place->kind;
    return isThere ? parameter->size : 0;
}

// Public methods take the lock and private ones expect it to be held, since the mutex must not be
// locked twice by one thread. Only number does without, as it reads no state that changes.
class Display {
public:
    Display()
    {
        // Set here because hd_videoout_set refuses both, while hd_videoout_get must have an answer
        // from the start.
        settings_.set(SOC_OUTPUT_COUNT_PARAM, &displayCount, sizeof(displayCount));
        settings_.set(SOC_OUTPUT_LARGEST_PARAM, &largestSize, sizeof(largestSize));
    }

    void open(u32 input)
    {
        std::lock_guard guard(lock_);
        // The source that fetchBound asks for pictures.
        input_ = input;
    }

    void set(u32 parameter, const void *record, u32 size)
    {
        std::lock_guard guard(lock_);
        settings_.set(parameter, record, size);
    }

    void get(u32 parameter, void *record, u32 size)
    {
        std::lock_guard guard(lock_);
        settings_.get(parameter, record, size);
    }

    void run(bool isRunning)
    {
        std::lock_guard guard(lock_);
        state_.isRunning = isRunning;
    }

    void setAsleep(bool isAsleep)
    {
        std::lock_guard guard(lock_);
        state_.isAsleep = isAsleep;
    }

    void showMask(u32 index, bool isShown)
    {
        std::lock_guard guard(lock_);
        // The index counts from 0: callers take SOC_FIRST_MASK off the path's output. Box and
        // visibility are independent, so either may be set first.
        state_.masks[index].isShown = isShown;
    }

    void setMask(u32 index, const SOC_MASK &box)
    {
        std::lock_guard guard(lock_);
        state_.masks[index].box = box;
    }

    i32 push(const SOC_VIDEO_FRAME &frame);
    DisplayState state();
    PanelPicture shown();
    PanelPicture panel();

private:
    u32 number() const;
    i32 show(const SOC_VIDEO_FRAME &frame);
    void fetchBound();
    DisplayState wholeState() const;
    bool isSaveDue();

    std::mutex lock_;
    u32 input_ = 0;
    Settings settings_;
    DisplayState state_ = {}; // without the settings
    PanelPicture shown_;
    PicturePosition position_; // of a bound source
    u64 savedSecond_ = 0;
};

// Threads outlive main: the unit is never destroyed.
auto &displays = *new std::array<Display, displayCount>;

u32 Display::number() const
{
    // The place within the array is the number, so this works only for elements of displays.
    return this - displays.data();
}

i32 Display::show(const SOC_VIDEO_FRAME &frame)
{
    constexpr u32 pairBytes = 2;
    auto picture = openPicture(frame);
    // Only pictures whose second plane holds two bytes per element are taken, as the copy is NV12.
    // A stopped path refuses pictures.
    if (!state_.isRunning || !picture || picture->planes[1].pixelBytes != pairBytes)
        return refused;
    // A sleeping display accepts the picture but neither keeps nor counts it. A wrong frame is
    // still refused, because that check comes before.
    if (state_.isAsleep)
        return 0;
    shown_.width = picture->width;
    shown_.height = picture->height;
    shown_.pixels.resize(size_t(picture->width) * picture->height * 3 / 2);
    // After this copy the frame's memory is no longer needed, which lets fetchBound drop the block
    // at once.
    PictureMap(picture->width, picture->height).draw(*picture, planesOf(shown_));
    state_.shownCount++;
    state_.timeUs = nowUs();
    return 0;
}

/** The first picture of every second is saved, but not the black one before a display goes off. */
bool Display::isSaveDue()
{
    // Whole seconds of the clock, not a distance from the last save: 2999999 us lies in second 2
    // and 3000000 us in second 3, so both may be saved.
    const u64 second = state_.timeUs / 1'000'000;
    // Asked before the pixels are looked at, so runs without a folder do not pay for the scan.
    if (sceneFile().panelFolder.empty() || second == savedSecond_)
        return false;
    const std::span luma(shown_.pixels.data(), size_t(shown_.width) * shown_.height);
    // Returns without marking the second, so that a later picture in it can still be saved. An
    // empty picture counts as black too.
    if (std::ranges::all_of(luma, [](u8 pixel) { return pixel == 0; }))
        return false;
    savedSecond_ = second;
    return true;
}

i32 Display::push(const SOC_VIDEO_FRAME &frame)
{
    PanelPicture panel;
    {
        std::lock_guard guard(lock_);
        if (i32 result = show(frame))
            return result;
        if (!isSaveDue())
            return 0;
        // Drawn under the lock, so that picture, masks and settings belong together. The file is
        // written after the lock is released and does not hold up other calls.
        panel = drawPanel(wholeState(), shown_);
    }
    savePanel(number(), panel);
    return 0;
}

/** A display that is bound to a processing output shows its newest picture when it is looked at. */
void Display::fetchBound()
{
    SOC_VIDEO_FRAME frame = {};
    // Takes pictures until there are no more: each one shown is counted, and the last stays. They
    // are not saved to the folder, which only push does.
    while (state_.isRunning && nextProcessed(input_, position_, {}, frame)) {
        show(frame);
        // Each fetched frame brings a block that must be given back, even when show refused the
        // picture.
        dropBlock(frame.block);
    }
}

DisplayState Display::wholeState() const
{
    // Mode, input and window are not kept up to date in state_; they are filled into the copy from
    // the settings.
    DisplayState state = state_;
    state.mode = settings_.get<SOC_OUTPUT_MODE>(SOC_OUTPUT_MODE_PARAM);
    state.input = settings_.get<SOC_OUTPUT_INPUT>(SOC_OUTPUT_INPUT_PARAM);
    state.window = settings_.get<SOC_OUTPUT_WINDOW>(SOC_OUTPUT_WINDOW_PARAM);
    return state;
}

DisplayState Display::state()
{
    std::lock_guard guard(lock_);
    // Does not fetch from a bound source: count and time are those of the last push or of the last
    // call to shown or panel.
    return wholeState();
}

PanelPicture Display::shown()
{
    std::lock_guard guard(lock_);
    fetchBound();
    return shown_;
}

PanelPicture Display::panel()
{
    std::lock_guard guard(lock_);
    fetchBound();
    return drawPanel(wholeState(), shown_);
}

/** Starts or stops a video path or a mask. */
i32 run(const char *function, u32 path, bool isRunning)
{
    // Noted before the path is looked up, so calls with a wrong path are recorded as well.
    if (auto ordered = noteCall(function, path))
        return *ordered;
    auto place = findPath(Unit::Display, path);
    if (!place)
        return refused;
    Display &display = displays[place->device];
    if (place->kind == PathKind::Output)
        display.run(isRunning);
    else if (place->kind == PathKind::Overlay)
        display.showMask(place->output - SOC_FIRST_MASK, isRunning);
    else
        return refused;
    return 0;
}

// The size only tells how much of the record to note. It is 0 for standby and wake, whose record
// is not read.
u32 itemSize(u32 item)
{
    return item == SOC_MASK_ITEM                 ? sizeof(SOC_MASK)
           : item == SOC_FRAMEBUFFER_MEMORY_ITEM ? sizeof(SOC_FRAMEBUFFER_MEMORY)
                                                 : 0;
}

i32 setMask(u32 path, const SOC_MASK &box)
{
    auto place = findPath(Unit::Display, path);
    if (!place || place->kind != PathKind::Overlay)
        return refused;
    displays[place->device].setMask(place->output - SOC_FIRST_MASK, box);
    return 0;
}

/** Only display 0 has a node for its memory. */
i32 setFramebuffer(u32 display, const SOC_FRAMEBUFFER_MEMORY &memory)
{
    // For display 0 the memory also becomes the file behind /dev/fb0; for the other it is enough
    // that the range can be found in media memory.
    bool isTaken = display == 0 ? registerFramebuffer(memory.phyAddr, memory.size)
                                : memoryAt(memory.phyAddr, memory.size) != nullptr;
    return isTaken ? 0 : refused;
}

} // namespace

DisplayState displayState(u32 display)
{
    // The number must be 0 or 1, as the array does not check it. The same holds for the two
    // functions below.
    return displays[display].state();
}

PanelPicture shownPicture(u32 display)
{
    return displays[display].shown();
}

PanelPicture panel(u32 display)
{
    return displays[display].panel();
}

} // namespace board

using namespace board;

i32 hd_videoout_open(u32 in, u32 out, u32 *path)
{
    if (auto ordered = noteCall("hd_videoout_open", std::to_array({in, out})))
        return *ordered;
    auto place = requestedPath(Unit::Display, in, out);
    if (!place)
        return refused;
    *path = place->path;
    // Only an output path has a source to remember; opening a control or mask path leaves the
    // earlier one in place.
    if (place->kind == PathKind::Output)
        displays[place->device].open(in);
    return 0;
}

i32 hd_videoout_set(u32 path, u32 parameter, const void *record)
{
    auto place = findPath(Unit::Display, path);
    // Worked out before the call is noted, because the note needs to know how many bytes the
    // record has.
    const u32 size = recordSize(place, parameter);
    if (auto ordered = noteSetting("hd_videoout_set", path, parameter, record, size))
        return *ordered;
    // Size 0 stands for a missing path, an unknown parameter or the wrong kind of path, so the
    // place is there afterwards. Parameters numbered below the mode can only be read.
    if (size == 0 || parameter < SOC_OUTPUT_MODE_PARAM)
        return refused;
    displays[place->device].set(parameter, record, size);
    return 0;
}

i32 hd_videoout_get(u32 path, u32 parameter, void *record)
{
    // Noted without a record, since the caller's memory holds no answer yet.
    if (auto ordered = noteSetting("hd_videoout_get", path, parameter, nullptr, 0))
        return *ordered;
    auto place = findPath(Unit::Display, path);
    const u32 size = recordSize(place, parameter);
    if (size == 0)
        return refused;
    displays[place->device].get(parameter, record, size);
    return 0;
}

i32 hd_videoout_start(u32 path)
{
    return run("hd_videoout_start", path, true);
}

i32 hd_videoout_stop(u32 path)
{
    return run("hd_videoout_stop", path, false);
}

i32 hd_videoout_push_in_buf(u32 path, const SOC_VIDEO_FRAME *frame, void *, i32)
{
    if (auto ordered = countCall("hd_videoout_push_in_buf"))
        return *ordered;
    auto place = findOutput(Unit::Display, path);
    return place ? displays[place->device].push(*frame) : refused;
}

i32 vendor_videoout_set(u32 target, u32 item, const void *record)
{
    if (auto ordered = noteSetting("vendor_videoout_set", target, item, record, itemSize(item)))
        return *ordered;
    // For a mask the target is a path, for the other items it is the number of a display. The
    // range check therefore has to come after this.
    if (item == SOC_MASK_ITEM)
        return setMask(target, *static_cast<const SOC_MASK *>(record));
    if (target >= displayCount)
        return refused;
    switch (item) {
    case SOC_FRAMEBUFFER_MEMORY_ITEM:
        return setFramebuffer(target, *static_cast<const SOC_FRAMEBUFFER_MEMORY *>(record));
    case SOC_STANDBY_ITEM:
    case SOC_WAKE_ITEM:
        // Sleep is separate from start and stop: waking does not start a stopped path.
        displays[target].setAsleep(item == SOC_STANDBY_ITEM);
        return 0;
    }
    return refused;
}
