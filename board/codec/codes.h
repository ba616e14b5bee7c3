// Reading and drawing 2D codes with ZXing.
#pragma once

#include "board/analytics/code.h"
#include "board/memory/picture.h"

namespace board {

std::vector<FoundCode> findCodes(const Plane &luma);
CodeSquares drawCode(const std::string &text);

} // namespace board
