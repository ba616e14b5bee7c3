// The devices of the simulated video-processing unit.
#include "board/processing/processing_device.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "board/capture/camera.h"
#include "board/memory/blocks.h"
#include "board/memory/clock.h"
#include "board/processing/binding.h"
#include "board/processing/warp.h"
#include "board/video/decoded.h"

namespace board {
namespace {

constexpr u32 deviceCount = 10;
constexpr u32 mostLentFrames = 8;
constexpr size_t waitingPictures = 4;
constexpr u64 freshUs = 200'000;

constexpr i32 refused = -1;

// Threads outlive main: the devices are never destroyed.
auto &devices = *new std::array<ProcessingDevice, deviceCount>;

/** How many of the first so many pictures a ratio leaves. */
u64 countGiven(u32 ratio, u64 pictures)
{
    u32 given = ratio >> 16;
    u32 of = ratio & 0xFFFF;
    return given < of ? pictures * given / of : pictures;
}

/** Drops the frame's block with the last reference. */
std::shared_ptr<const SOC_VIDEO_FRAME> share(const SOC_VIDEO_FRAME &frame)
{
    return {new SOC_VIDEO_FRAME(frame), [](const SOC_VIDEO_FRAME *last) {
                dropBlock(last->block);
                delete last;
            }};
}

/** A window is limited to its picture; one without area counts as off. What is left of the map. */
Region cut(PictureMap &map, const SOC_PROCESSING_CROP &crop)
{
    u32 x = std::min(crop.x, map.width());
    u32 y = std::min(crop.y, map.height());
    Region region = {x, y, std::min(crop.width, map.width() - x),
                     std::min(crop.height, map.height() - y)};
    if (!crop.mode || !region.width || !region.height)
        return {0, 0, map.width(), map.height()};
    map.crop(region);
    return region;
}

void scale(PictureMap &map, const SOC_PROCESSING_OUTPUT &attributes)
{
    if (attributes.width && attributes.height)
        map.scale(attributes.width, attributes.height);
}

/** One thread for all devices, until the process ends. */
void startWorkingAhead()
{
    static std::once_flag isStarted;
    std::call_once(isStarted, [] {
        std::thread([] {
            waitFor(-1, [] {
                for (ProcessingDevice &device : devices)
                    device.workAhead();
                return false;
            });
        }).detach();
    });
}

} // namespace

ProcessingDevice &processingDevice(u32 device)
{
    return devices[device];
}

i32 ProcessingDevice::open(u32 input, const PathPlace &place)
{
    std::lock_guard guard(lock_);
    bool isControl = place.kind == PathKind::Control;
    if (!isControl)
        input_ = input;
    bool &isOpen = isControl ? isControlOpen_ : outputs_[place.output].isOpen;
    return std::exchange(isOpen, true) ? SOC_PROCESSING_IS_OPEN : 0;
}

i32 ProcessingDevice::run(u32 output, bool isRunning)
{
    Output &started = outputs_[output];
    std::scoped_lock guard(started.pulling, lock_);
    if (!started.isOpen)
        return refused;
    bool wasRunning = std::exchange(started.isRunning, isRunning);
    if (!isRunning) {
        started.worksAhead = false;
        if (auto ready = std::exchange(started.madeAhead, std::nullopt))
            dropBlock(ready->block);
    }
    if (isRunning && !wasRunning)
        started.startedAfter = pushed_;
    return isRunning || wasRunning ? 0 : SOC_PROCESSING_NOT_STARTED;
}

void ProcessingDevice::set(u32 holder, u32 parameter, const void *record, u32 size)
{
    std::lock_guard guard(lock_);
    settings_[holder].set(parameter, record, size);
}

void ProcessingDevice::get(u32 holder, u32 parameter, void *record, u32 size)
{
    std::lock_guard guard(lock_);
    settings_[holder].get(parameter, record, size);
}

void ProcessingDevice::setAlignment(u32 output, u32 pixels)
{
    std::lock_guard guard(lock_);
    outputs_[output].alignment = pixels;
}

SOC_PROCESSING_OUTPUT ProcessingDevice::attributes(u32 output) const
{
    return setting<SOC_PROCESSING_OUTPUT>(output, output < SOC_PROCESSING_EXTENDED
                                                      ? SOC_PROCESSING_OUTPUT_PARAM
                                                      : SOC_PROCESSING_EXTENDED_PARAM);
}

/** The input picture as outputs 0 to 4 scale it. */
PictureMap ProcessingDevice::mapUnscaled(u32 output, u32 width, u32 height) const
{
    using Crop = SOC_PROCESSING_CROP;
    PictureMap map(width, height);
    map.turn(setting<SOC_PROCESSING_INPUT>(WHOLE_DEVICE, SOC_PROCESSING_INPUT_PARAM).direction);
    cut(map, setting<Crop>(WHOLE_DEVICE, SOC_PROCESSING_INPUT_CROP_PARAM));
    cut(map, setting<Crop>(output, SOC_PROCESSING_PATH_CROP_PARAM));
    map.turn(attributes(output).direction);
    return map;
}

PictureMap ProcessingDevice::mapTo(u32 output, const SOC_VIDEO_FRAME &input) const
{
    bool isExtended = output >= SOC_PROCESSING_EXTENDED;
    u32 scaled = isExtended ? 0 : output;
    PictureMap map = mapUnscaled(scaled, input.width, input.height);
    scale(map, attributes(scaled));
    cut(map, setting<SOC_PROCESSING_CROP>(scaled, SOC_PROCESSING_OUTPUT_CROP_PARAM));
    if (isExtended) {
        cut(map, setting<SOC_PROCESSING_CROP>(output, SOC_PROCESSING_EXTENDED_CROP_PARAM));
        map.turn(attributes(output).direction);
        scale(map, attributes(output));
    }
    return map;
}

ProcessingDevice::InputPicture ProcessingDevice::nextPushed(u64 after, const Filter &isDue)
{
    std::lock_guard guard(lock_);
    for (const InputPicture &picture : waiting_)
        if (picture.number > after && isDue(picture.number))
            return picture;
    return {};
}

ProcessingDevice::InputPicture ProcessingDevice::newestInput(const PathPlace &source,
                                                             const Filter &isDue)
{
    std::lock_guard guard(newestLock_);
    bool isFresh = newestSource_ == source.path && nowUs() - newestSince_ <= freshUs;
    if (isFresh && isDue(newest_.number))
        return newest_;

    SOC_VIDEO_FRAME frame = {};
    u64 number;
    if (source.unit == Unit::Capture) {
        if (!isDue(frameNumber(source.device)) || !takeNewestFrame(source.device, frame))
            return {};
        number = frame.frameCount;
    } else {
        if (!devices[source.device].give(source.output, newestPosition_, {}, frame))
            return {};
        number = newestPosition_.given;
    }
    newest_ = {number, share(frame)};
    newestSource_ = source.path;
    newestSince_ = nowUs(); // painting takes its time on a busy machine
    return isDue(number) ? newest_ : InputPicture();
}

ProcessingDevice::InputPicture ProcessingDevice::nextInput(const std::optional<PathPlace> &source,
                                                           u64 after, const Filter &isDue)
{
    if (!source)
        return nextPushed(after, isDue);
    if (source->unit != Unit::Decoder)
        return newestInput(*source, isDue);
    while (auto decoded = nextDecoded(source->device, after)) {
        InputPicture picture = {decoded->frameCount, share(*decoded)};
        if (isDue(picture.number))
            return picture;
        after = picture.number;
    }
    return {};
}

bool ProcessingDevice::give(u32 output, PicturePosition &position, const PictureWish &wish,
                            SOC_VIDEO_FRAME &frame)
{
    SOC_PROCESSING_OUTPUT shown;
    u32 alignment;
    u64 startedAfter;
    {
        std::lock_guard guard(lock_);
        if (!outputs_[output].isRunning)
            return false;
        shown = attributes(output);
        alignment = outputs_[output].alignment;
        startedAfter = outputs_[output].startedAfter;
    }

    auto source = sourceOf(input_);
    u32 sourcePath = source ? source->path : 0;
    if (position.source != sourcePath)
        position = {sourcePath, 0, position.given};
    if (!source)
        position.number = std::max(position.number, startedAfter);
    u64 given = countGiven(shown.ratio, position.number);
    InputPicture input = nextInput(source, position.number, [&](u64 number) {
        return countGiven(wish.ratio, countGiven(shown.ratio, number)) >
               countGiven(wish.ratio, given);
    });
    if (!input.frame)
        return false;
    position.number = input.number;
    position.given += countGiven(shown.ratio, input.number) - given;

    auto from = openPicture(*input.frame);
    if (!from)
        return false;
    std::unique_lock guard(lock_);
    PictureMap map = mapTo(output, *input.frame);
    guard.unlock();
    if (wish.width && wish.height)
        map.scale(wish.width, wish.height);
    FrameInfo info = {map.width(), map.height(), input.frame->frameCount, input.frame->timeUs};
    if (shown.pixelFormat == SOC_FORMAT_GREY)
        info.format = SOC_FORMAT_GREY;
    info.alignment = alignment;
    auto to = makeFrame(frame, info);
    if (to)
        map.draw(*from, *to);
    return to.has_value();
}

/** Through any number of devices. */
bool ProcessingDevice::showsCamera() const
{
    auto source = sourceOf(input_);
    return source && (source->unit == Unit::Capture ||
                      (source->unit == Unit::Processing && devices[source->device].showsCamera()));
}

bool ProcessingDevice::makeForPull(u32 output, SOC_VIDEO_FRAME &frame)
{
    std::unique_lock guard(lock_);
    SOC_PROCESSING_OUTPUT shown = attributes(output);
    guard.unlock();
    return shown.depth && shown.width && shown.height &&
           give(output, outputs_[output].position, {shown.width, shown.height}, frame);
}

i32 ProcessingDevice::pull(u32 output, SOC_VIDEO_FRAME &frame, i32 milliseconds)
{
    Output &pulled = outputs_[output];
    {
        std::lock_guard guard(lock_);
        if (!pulled.isOpen || pulled.lentFrames >= mostLentFrames)
            return refused;
        if (pulled.drawn) {
            frame = *std::exchange(pulled.drawn, std::nullopt);
            pulled.lentFrames += holdBlock(frame.block);
            return 0;
        }
    }
    bool isMade = waitFor(milliseconds, [&] {
        std::lock_guard guard(pulled.pulling);
        if (pulled.madeAhead)
            frame = *std::exchange(pulled.madeAhead, std::nullopt);
        else if (!makeForPull(output, frame))
            return false;
        pulled.worksAhead = showsCamera();
        return true;
    });
    startWorkingAhead();
    if (!isMade) {
        auto source = sourceOf(input_);
        return source && source->unit == Unit::Decoder ? SOC_PROCESSING_NO_DECODED_PICTURE
                                                       : SOC_PROCESSING_NO_PICTURE;
    }
    std::lock_guard guard(lock_);
    pulled.lentFrames++;
    return 0;
}

void ProcessingDevice::release(u32 output, const SOC_VIDEO_FRAME &frame)
{
    if (!dropBlock(frame.block))
        return;
    std::lock_guard guard(lock_);
    u32 &lent = outputs_[output].lentFrames;
    lent -= lent > 0;
}

bool ProcessingDevice::push(const SOC_VIDEO_FRAME &frame)
{
    auto from = openPicture(frame);
    SOC_VIDEO_FRAME copy = {};
    auto to = from ? makeFrame(copy, {from->width, from->height, frame.frameCount, frame.timeUs})
                   : std::nullopt;
    if (!to)
        return false;
    std::unique_lock guard(lock_);
    auto config = setting<SOC_PROCESSING_CONFIG>(WHOLE_DEVICE, HD_VIDEOPROC_PARAM_DEV_CONFIG);
    guard.unlock();
    if (!warp(config, *from, *to))
        PictureMap(from->width, from->height).draw(*from, *to);
    guard.lock();
    waiting_.push_back({++pushed_, share(copy)});
    if (waiting_.size() > waitingPictures)
        waiting_.pop_front();
    return true;
}

bool ProcessingDevice::drawOutput(u32 output, const SOC_VIDEO_FRAME &frame,
                                  const SOC_VIDEO_FRAME &target)
{
    auto from = openPicture(frame);
    auto to = target.phyAddr[0] ? openPicture(target) : std::nullopt;
    if (!from || !to)
        return false;
    const SOC_PROCESSING_OUTPUT shown = attributes(output);
    const auto [x, y, windowWidth, windowHeight] = shown.window;
    const bool isScaled = shown.width && shown.height;
    const Region window = {x, y, isScaled ? shown.width : windowWidth,
                           isScaled ? shown.height : windowHeight};
    if (!window.isInside(to->width, to->height))
        return false;
    if (window.width && window.height) {
        PictureMap map = mapUnscaled(output, from->width, from->height);
        map.scale(window.width, window.height);
        const Region part =
            cut(map, setting<SOC_PROCESSING_CROP>(output, SOC_PROCESSING_OUTPUT_CROP_PARAM));
        map.draw(*from, *to, x + part.x, y + part.y);
    }

    const auto [backWidth, backHeight] = shown.background;
    SOC_VIDEO_FRAME &drawn = outputs_[output].drawn.emplace(target);
    drawn.next = nullptr;
    drawn.width = std::min(backWidth ? backWidth : shown.width, to->width);
    drawn.height = std::min(backHeight ? backHeight : shown.height, to->height);
    drawn.frameCount = frame.frameCount;
    drawn.timeUs = frame.timeUs;
    return true;
}

bool ProcessingDevice::draw(const SOC_VIDEO_FRAME &frame, const SOC_VIDEO_FRAME *targets)
{
    std::lock_guard guard(lock_);
    for (Output &output : outputs_)
        output.drawn.reset();
    for (u32 output = 0; targets && output < SOC_PROCESSING_EXTENDED; output++) {
        if (outputs_[output].isRunning && !drawOutput(output, frame, *targets))
            return false;
        targets = targets->next;
    }
    return true;
}

bool ProcessingDevice::makeAhead(u32 output)
{
    Output &pulled = outputs_[output];
    std::lock_guard guard(pulled.pulling);
    SOC_VIDEO_FRAME frame = {};
    if (!pulled.madeAhead && makeForPull(output, frame))
        pulled.madeAhead = frame;
    return pulled.madeAhead.has_value();
}

void ProcessingDevice::workAhead()
{
    for (u32 output = 0; output < outputs_.size(); output++)
        if (outputs_[output].worksAhead)
            makeAhead(output);
}

bool nextProcessed(u32 input, PicturePosition &position, const PictureWish &wish,
                   SOC_VIDEO_FRAME &frame)
{
    auto source = sourceOf(input);
    return source && source->unit == Unit::Processing &&
           devices[source->device].give(source->output, position, wish, frame);
}

} // namespace board
