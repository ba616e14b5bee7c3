// What both speech graphs do with a package.
#pragma once

#include "board/neural/graph.h"

namespace board {

void hearSpeech(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);

} // namespace board
