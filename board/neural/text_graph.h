// What the text-recognition graph does with a package.
#pragma once

#include "board/neural/graph.h"

namespace board {

void readText(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);

} // namespace board
