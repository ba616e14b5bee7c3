// Writes small picture files with known colours, for tests that decode pictures.
#pragma once

#include <functional>
#include <vector>

#include "dsp/types.h"

namespace test {

using Bytes = std::vector<u8>;

/** The samples of a tile, one for each component: {Y, U, V}, {grey}, {C, M, Y, K}, {R, G, B}. */
using Tiles = std::function<std::vector<u8>(u32 column, u32 row)>;

struct JpegLayout {
    u32 width;
    u32 height;
    std::vector<u8>
        sampling; // horizontal << 4 | vertical for each component, such as {0x22, 0x11, 0x11}
    bool isProgressive = false;
};

/**
 * A JPEG of flat tiles. Each tile is one MCU: 8 x 8 pixels times the largest sampling factors. The
 * samples come out exactly as they are given.
 */
Bytes makeJpeg(const JpegLayout &layout, const Tiles &tiles);

/** One of 320 x 240 pixels that is too long for one packet. */
Bytes makeLongJpeg();

struct Colour {
    u8 red;
    u8 green;
    u8 blue;
};
using Pixels = std::function<Colour(u32 x, u32 y)>;

/** A bottom-up BMP of 24 or 32 bits a pixel, or of 8 with the red value as grey level. */
Bytes makeBmp(u32 width, u32 height, u32 bitCount, const Pixels &pixels);

/** A PNG of 24 bits a pixel, or of 1 to 8 with the top bits of the red value as grey level. */
Bytes makePng(u32 width, u32 height, const Pixels &pixels, u32 bitCount = 24);

} // namespace test
