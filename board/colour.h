// BT.601 with limited luma, by the integer tables that the library's software converter uses too.
#pragma once

#include "dsp/types.h"

namespace board {

struct Rgb {
    u8 red;
    u8 green;
    u8 blue;
};

struct Yuv {
    u8 y;
    u8 u;
    u8 v;
};

Rgb toRgb(const Yuv &colour);
Yuv toYuv(const Rgb &colour);

} // namespace board
