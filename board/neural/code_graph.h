// What the 2D-code graph does with a package.
#pragma once

#include "board/neural/graph.h"

namespace board {

void readCodes(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);

} // namespace board
