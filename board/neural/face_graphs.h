// What the face graphs do with a package.
#pragma once

#include "board/neural/graph.h"

namespace board {

void findLiveFaces(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);
void extractFeature(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);
void modelPicture(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);
void lookForHelmet(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report);

} // namespace board
