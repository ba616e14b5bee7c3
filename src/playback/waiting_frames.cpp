#include "playback/waiting_frames.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <span>
#include <utility>

#include "playback/ring_readers.h"

namespace dsp {
namespace {

constexpr u32 mostBytes = 2 << 20; // with the records: frames can be tiny
constexpr i32 longestMs = 12'000;  // that a film without sound is read ahead

/** How much later the second one is; clocks can wrap. */
i32 timeBetween(const WaitingFrame &first, const WaitingFrame &second)
{
    return static_cast<i32>(second.frame.timeMs - first.frame.timeMs);
}

bool isPicture(const DEM_BUF &frame)
{
    return frame.bufType == DEM_BUF_VIDEO;
}

/** What a frame takes while it waits. */
u32 sizeOf(u32 length)
{
    return length + sizeof(WaitingFrame);
}

/**
 * Whether a frame goes in front of one that waits. Those of a kind keep their order, also pictures
 * that are shown in another one. Sound goes ahead of its time, but a film begins with a picture.
 */
bool overtakes(const WaitingFrame &late, const WaitingFrame &waiting)
{
    const bool isLatePicture = isPicture(late.frame);
    if (isLatePicture == isPicture(waiting.frame) || late.film != waiting.film)
        return false;
    const WaitingFrame &picture = isLatePicture ? late : waiting;
    const WaitingFrame &sound = isLatePicture ? waiting : late;
    const i32 wait = timeBetween(sound, picture);
    const bool isSoundFirst = wait > (picture.isFirst ? 0 : -soundLeadMs);
    return isSoundFirst != isLatePicture && std::abs(wait) <= longestSlideMs;
}

} // namespace

bool WaitingFrames::hasRoom(u32 length) const
{
    return isEmpty() || size_ + sizeOf(length) <= mostBytes;
}

void WaitingFrames::add(const DEM_BUF &frame, u32 readIdx)
{
    if (std::exchange(film_, frame.film) != frame.film) { // the one before can lack a medium
        pictures_.film = sounds_.film = std::max(pictures_.film, sounds_.film);
        pictures_.hasBegun = sounds_.hasBegun = false;
    }
    Medium &own = isPicture(frame) ? pictures_ : sounds_;
    const Medium &other = isPicture(frame) ? sounds_ : pictures_;
    const bool isFirst =
        !own.hasBegun || static_cast<i32>(own.timeMs - frame.timeMs) > longestIntervalMs;
    if (isFirst)
        own.film = std::max(own.film + 1, other.film);
    own.hasBegun = true;
    own.timeMs = frame.timeMs;

    const std::span<const u8> data(frame.addr, frame.dataLen);
    WaitingFrame copy = {frame, {data.begin(), data.end()}, readIdx, count_++, own.film, isFirst};
    for (u8 *DEM_BUF::*part : {&DEM_BUF::addr, &DEM_BUF::vpsAddr, &DEM_BUF::spsAddr,
                               &DEM_BUF::ppsAddr, &DEM_BUF::bodyAddr})
        if (frame.*part)
            copy.frame.*part = copy.data.data() + (frame.*part - frame.addr);
    size_ += sizeOf(frame.dataLen);
    own.count++;

    auto place = frames_.end();
    while (place != frames_.begin() && overtakes(copy, *std::prev(place)))
        --place;
    frames_.insert(place, std::move(copy));
}

bool WaitingFrames::isFirstDue() const
{
    if (pictures_.count == 0)
        return false; // of slides, minutes of sound can lie in front
    return sounds_.count != 0 ||
           std::abs(timeBetween(frames_.front(), frames_.back())) >= longestMs;
}

WaitingFrame WaitingFrames::takeFirst()
{
    WaitingFrame first = std::move(frames_.front());
    frames_.pop_front();
    size_ -= sizeOf(first.frame.dataLen);
    (isPicture(first.frame) ? pictures_ : sounds_).count--;
    return first;
}

u32 WaitingFrames::readIdx() const
{
    if (pictures_.count == 0 || sounds_.count == 0)
        return frames_.front().readIdx;
    return std::ranges::min_element(frames_, {}, &WaitingFrame::number)->readIdx;
}

} // namespace dsp
