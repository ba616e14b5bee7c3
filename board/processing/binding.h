// Bindings between the units: once bound, an input takes its pictures from an output by itself.
// There is no thread that carries them: the unit of the input asks the source when it needs one.
//
//     if (auto source = sourceOf(input); source && source->unit == Unit::Capture)
//         takeNewestFrame(source->device, frame);
#pragma once

#include <optional>

#include "board/memory/paths.h"
#include "dsp/types.h"

namespace board {

/**
 * Binds an output of this unit, named by its id or path. An input has one source: a later binding
 * takes the place of an earlier one. 0 or -1.
 */
i32 bindOutput(Unit unit, u32 output, u32 input);

/** Ends all bindings of an output. 0 or -1. */
i32 unbindOutput(Unit unit, u32 output);

/** The output that feeds an input. */
std::optional<PathPlace> sourceOf(u32 input);

/** Whether any input takes its pictures from this path. */
bool isBound(u32 path);

} // namespace board
