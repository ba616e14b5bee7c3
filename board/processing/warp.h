// The scaling engine's warp of pushed pictures.
#pragma once

#include "board/memory/picture.h"
#include "soc/processing.h"

namespace board {

/**
 * Draws a picture as the table of the device's ISP channel says, into one of the same size and
 * layout. False, and nothing drawn, when this device does not warp.
 */
bool warp(const SOC_PROCESSING_CONFIG &device, const Picture &source, const Picture &destination);

} // namespace board
