// Ids and paths of the units: what their `..._open` accepts, and what a call's path or id names.
#pragma once

#include <optional>

#include "dsp/types.h"

namespace board {

enum class Unit { Capture, Processing, Display, Encoder, Decoder, AudioCapture, AudioOutput };

enum class PathKind {
    Control,
    Input,
    Output,
    Overlay, // mask of a display, stamp of an encoder
};

/** What an id or a path names. */
struct PathPlace {
    Unit unit;
    PathKind kind;
    u32 device; // counts from 0
    u32 output; // outputs count from 0; an overlay has its own number; else 0
    u32 path;   // the value that open answers for it; 0 for an input
};

/** Whether the unit's init has run. */
bool isStarted(Unit unit);

/**
 * What a unit's `..._open` is asked for: (0, control id), (input id, output id) or (input id,
 * overlay number). Nothing for any other pair, and as long as the unit's init has not run.
 */
std::optional<PathPlace> requestedPath(Unit unit, u32 in, u32 out);

/** What a path, control id, input id or output id of any unit names. */
std::optional<PathPlace> findPath(u32 idOrPath);

/** The same, only for ids and paths of this unit. */
std::optional<PathPlace> findPath(Unit unit, u32 idOrPath);

/** The same, only for an output. */
std::optional<PathPlace> findOutput(Unit unit, u32 idOrPath);

} // namespace board
