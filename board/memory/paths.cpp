// Ids and paths of the units.
#include "board/memory/paths.h"

#include <algorithm>
#include <iterator>

namespace board {
namespace {

constexpr u32 pathBase = 0x40000000; // a path is this and the output id
constexpr u32 inputBase = 0x100;
constexpr u32 controlLow = 0xFFFF;

/** The ids of one unit: `base` has the unit's number in its top byte. */
struct UnitIds {
    Unit unit;
    u32 base;
    u32 devices;
    bool hasControl;
    u32 inputShift;  // bits that an input id moves with each device
    // With 0 the devices' output ids follow each other directly: output 0 of encoder device 2 is
    // 0x22000003, while its input, moved by 8 bits, is 0x22000300.
    u32 outputShift; // the same for its output ids
    u32 outputs;     // of each device
    // Overlay numbers count from the input id. A first number above the last, as in 1 and 0, is an
    // empty range: the unit has no overlays.
    u32 firstOverlay;
    u32 lastOverlay;
};

constexpr UnitIds unitIds[] = {
    {Unit::Capture, 0x20000000, 3, true, 16, 16, 4, 1, 0},
    {Unit::Processing, 0x24000000, 10, true, 16, 16, 10, 1, 0},
    {Unit::Display, 0x21000000, 2, true, 16, 16, 1, 225, 229},
    {Unit::Encoder, 0x22000000, 8, false, 8, 0, 1, 129, 176},
    {Unit::Decoder, 0x23000000, 5, false, 8, 0, 1, 1, 0},
    {Unit::AudioCapture, 0x10000000, 1, true, 16, 16, 2, 1, 0},
    {Unit::AudioOutput, 0x11000000, 2, true, 16, 16, 1, 1, 0},
};

constexpr u32 inputId(const UnitIds &ids, u32 device)
{
    return ids.base + inputBase + (device << ids.inputShift);
}

constexpr u32 outputId(const UnitIds &ids, u32 device, u32 output)
{
    return ids.base + 1 + (device << ids.outputShift) + output;
}

} // namespace

std::optional<PathPlace> requestedPath(Unit unit, u32 in, u32 out)
{
    if (!isStarted(unit))
        return {};
    // An input of 0 asks for the control path, so `out` must then be a control id; an input or
    // output id is refused.
    if (in == 0) {
        auto place = findPath(unit, out);
        return place && place->kind == PathKind::Control ? place : std::nullopt;
    }
    auto input = findPath(unit, in);
    if (!input || input->kind != PathKind::Input)
        return {};
    // A value below 0x100 is an overlay number and becomes a path: input 0x21000100 with 225
    // (0xE1) gives 0x610001E1. Larger values are looked up as they are.
    auto place = findPath(unit, out < inputBase ? pathBase + in + out : out);
    // Both ids must belong to the same device. For an output, the path differs from its id by
    // pathBase, so `place->path != out` refuses a caller that passes a finished path where an id
    // belongs.
    bool isPair = place && place->device == input->device && place->path != out &&
                  (place->kind == PathKind::Output || place->kind == PathKind::Overlay);
    return isPair ? place : std::nullopt;
}

std::optional<PathPlace> findPath(u32 idOrPath)
{
    bool isPath = idOrPath >= pathBase;
    u32 id = isPath ? idOrPath - pathBase : idOrPath;
    // The top byte alone picks the unit, after pathBase is taken off a path.
    auto ids = std::ranges::find(unitIds, id & 0xFF000000, &UnitIds::base);
    if (ids == std::end(unitIds))
        return {};
    for (u32 device = 0; device < ids->devices; device++) {
        u32 input = inputId(*ids, device);
        // Unsigned on purpose: an id below the first output wraps to a huge number, so the one
        // comparison with `outputs` tests both ends. The overlay difference wraps in the same way.
        u32 output = id - outputId(*ids, device, 0);
        u32 overlay = id - input;
        if (output < ids->outputs)
            return {{ids->unit, PathKind::Output, device, output, pathBase + id}};
        if (isPath && overlay >= ids->firstOverlay && overlay <= ids->lastOverlay)
            return {{ids->unit, PathKind::Overlay, device, overlay, idOrPath}};
        if (!isPath && id == input)
            return {{ids->unit, PathKind::Input, device, 0, 0}};
        // Control ids lie 0x10000 apart: device 1 of the capture unit has 0x2001FFFF. The id is
        // its own path, without pathBase.
        if (!isPath && ids->hasControl && id == ids->base + controlLow + (device << 16))
            return {{ids->unit, PathKind::Control, device, 0, id}};
    }
    return {};
}

std::optional<PathPlace> findPath(Unit unit, u32 idOrPath)
{
    auto place = findPath(idOrPath);
    return place && place->unit == unit ? place : std::nullopt;
}

std::optional<PathPlace> findOutput(Unit unit, u32 idOrPath)
{
    auto place = findPath(unit, idOrPath);
    return place && place->kind == PathKind::Output ? place : std::nullopt;
}

} // namespace board
