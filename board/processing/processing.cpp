// The calls of the simulated video-processing unit.
#include "soc/processing.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "board/device/calls.h"
#include "board/memory/clock.h"
#include "board/processing/binding.h"
#include "board/processing/control.h"
#include "board/processing/processing_device.h"

using namespace board;

namespace {

constexpr i32 refused = -1;

/** Which paths have a record. */
enum class Holder {
    Control,
    Device, // one for all paths
    Output,
    Extended,
    Path,
};

struct Parameter {
    u32 number;
    Holder holder;
    u32 size;
};

constexpr Parameter parameters[] = {
    {HD_VIDEOPROC_PARAM_DEV_CONFIG, Holder::Control, sizeof(SOC_PROCESSING_CONFIG)},
    {HD_VIDEOPROC_PARAM_CTRL, Holder::Control, sizeof(SOC_PROCESSING_CTRL)},
    {SOC_PROCESSING_INPUT_PARAM, Holder::Device, sizeof(SOC_PROCESSING_INPUT)},
    {SOC_PROCESSING_INPUT_CROP_PARAM, Holder::Device, sizeof(SOC_PROCESSING_CROP)},
    {SOC_PROCESSING_PATH_CROP_PARAM, Holder::Output, sizeof(SOC_PROCESSING_CROP)},
    {SOC_PROCESSING_OUTPUT_PARAM, Holder::Output, sizeof(SOC_PROCESSING_OUTPUT)},
    {SOC_PROCESSING_OUTPUT_CROP_PARAM, Holder::Output, sizeof(SOC_PROCESSING_CROP)},
    {SOC_PROCESSING_EXTENDED_PARAM, Holder::Extended, SOC_PROCESSING_EXTENDED_SIZE},
    {SOC_PROCESSING_EXTENDED_CROP_PARAM, Holder::Extended, sizeof(SOC_PROCESSING_CROP)},
    {SOC_PROCESSING_BUFFERS_PARAM, Holder::Path, sizeof(SOC_PROCESSING_BUFFERS)},
};

bool hasRecord(const PathPlace &place, Holder holder)
{
    bool isControl = place.kind == PathKind::Control;
    bool isExtended = place.output >= SOC_PROCESSING_EXTENDED;
    switch (holder) {
    case Holder::Control:
        return isControl;
    case Holder::Output:
        return !isControl && !isExtended;
    case Holder::Extended:
        return isExtended;
    default:
        return true;
    }
}

/** A record of a path, and where its device keeps it. */
struct RecordPlace {
    ProcessingDevice *device;
    u32 holder;
    u32 size;
};

std::optional<RecordPlace> findRecord(u32 path, u32 number)
{
    auto place = findPath(Unit::Processing, path);
    auto parameter = std::ranges::find(parameters, number, &Parameter::number);
    if (!place || parameter == std::end(parameters) || !hasRecord(*place, parameter->holder))
        return {};
    bool isShared = place->kind == PathKind::Control || parameter->holder == Holder::Device;
    return {{&processingDevice(place->device),
             isShared ? ProcessingDevice::WHOLE_DEVICE : place->output, parameter->size}};
}

i32 run(u32 path, bool isRunning)
{
    auto place = findOutput(Unit::Processing, path);
    if (!place)
        return refused;
    i32 result = processingDevice(place->device).run(place->output, isRunning);
    wakeWaits();
    return result;
}

} // namespace

i32 hd_videoproc_open(u32 in, u32 out, u32 *path)
{
    if (auto ordered = noteCall("hd_videoproc_open", std::to_array({in, out})))
        return *ordered;
    auto place = requestedPath(Unit::Processing, in, out);
    if (!place)
        return refused;
    *path = place->path;
    return processingDevice(place->device).open(in, *place);
}

i32 hd_videoproc_set(u32 path, u32 parameter, const void *record)
{
    auto place = findRecord(path, parameter);
    if (!place)
        return refused;
    if (auto ordered = noteSetting("hd_videoproc_set", path, parameter, record, place->size))
        return *ordered;
    place->device->set(place->holder, parameter, record, place->size);
    return 0;
}

i32 hd_videoproc_get(u32 path, u32 parameter, void *record)
{
    if (auto ordered = countCall("hd_videoproc_get"))
        return *ordered;
    auto place = findRecord(path, parameter);
    if (!place)
        return refused;
    place->device->get(place->holder, parameter, record, place->size);
    return 0;
}

i32 hd_videoproc_start(u32 path)
{
    if (auto ordered = noteCall("hd_videoproc_start", path))
        return *ordered;
    return run(path, true);
}

i32 hd_videoproc_stop(u32 path)
{
    if (auto ordered = noteCall("hd_videoproc_stop", path))
        return *ordered;
    return run(path, false);
}

i32 hd_videoproc_bind(u32 from, u32 to)
{
    if (auto ordered = noteCall("hd_videoproc_bind", std::to_array({from, to})))
        return *ordered;
    return bindOutput(Unit::Processing, from, to);
}

i32 hd_videoproc_unbind(u32 from)
{
    if (auto ordered = noteCall("hd_videoproc_unbind", from))
        return *ordered;
    return unbindOutput(Unit::Processing, from);
}

i32 hd_videoproc_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 milliseconds)
{
    if (auto ordered = countCall("hd_videoproc_pull_out_buf"))
        return *ordered;
    auto place = findOutput(Unit::Processing, path);
    return place ? processingDevice(place->device).pull(place->output, *frame, milliseconds)
                 : refused;
}

i32 hd_videoproc_release_out_buf(u32 path, const SOC_VIDEO_FRAME *frame)
{
    if (auto ordered = countCall("hd_videoproc_release_out_buf"))
        return *ordered;
    auto place = findOutput(Unit::Processing, path);
    if (!place)
        return refused;
    processingDevice(place->device).release(place->output, *frame);
    return 0;
}

i32 hd_videoproc_push_in_buf(u32 path, const SOC_VIDEO_FRAME *in, SOC_VIDEO_FRAME *out, i32)
{
    if (auto ordered = countCall("hd_videoproc_push_in_buf"))
        return *ordered;
    auto place = findPath(Unit::Processing, path);
    if (!place)
        return refused;
    ProcessingDevice &device = processingDevice(place->device);
    if (!(out ? device.draw(*in, out) : device.push(*in)))
        return refused;
    wakeWaits();
    return 0;
}

i32 vendor_videoproc_set(u32 path, u32 item, const u32 *value)
{
    if (auto ordered = noteCall("vendor_videoproc_set", std::to_array({path, item, *value})))
        return *ordered;
    auto place = findOutput(Unit::Processing, path);
    if (!place || item != SOC_PROCESSING_ALIGNMENT)
        return refused;
    processingDevice(place->device).setAlignment(place->output, *value);
    return 0;
}

bool board::makePictureAhead(u32 path)
{
    auto place = findOutput(Unit::Processing, path);
    return place && processingDevice(place->device).makeAhead(place->output);
}
