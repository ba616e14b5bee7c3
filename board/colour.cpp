// BT.601 with limited luma.
#include "board/colour.h"

#include <algorithm>
#include <array>

namespace board {
namespace {

using Table = std::array<i16, 256>;

constexpr Table makeTable(double factor, int zero)
{
    Table table = {};
    // The cut makes negative entries differ from true rounding: redOfV[0] is -204.288 + 0.5 =
    // -203.788, stored as -203.
    for (int i = 0; i < 256; i++)
        table[i] = i16(factor * (i - zero) + 0.5); // cut toward zero
    return table;
}

constexpr Table luma = makeTable(1.164, 16);
constexpr Table redOfV = makeTable(1.596, 128);
constexpr Table greenOfU = makeTable(0.392, 128);
constexpr Table greenOfV = makeTable(0.813, 128);
constexpr Table blueOfU = makeTable(2.017, 128);

u8 limit(int value)
{
    return std::clamp(value, 0, 255);
}

} // namespace

// Luma 235 with both chroma values at 128 gives 255 for each colour. Luma 255 gives 278, which is
// why the sums are limited.
Rgb toRgb(const Yuv &colour)
{
    int y = luma[colour.y];
    return {limit(y + redOfV[colour.v]), limit(y - greenOfU[colour.u] - greenOfV[colour.v]),
            limit(y + blueOfU[colour.u])};
}

Yuv toYuv(const Rgb &colour)
{
    // In 65536ths, rounded; the sums never leave 16 to 240.
    int red = colour.red, green = colour.green, blue = colour.blue;
    // 32768 is the half for rounding, and 16 and 128 are the zero points. Pure red gives 82 for y
    // and 240 for v. The chroma factors add up to 0, so any grey gives exactly 128.
    return {u8((16843 * red + 33030 * green + 6423 * blue + (16 << 16) + 32768) >> 16),
            u8((-9699 * red - 19071 * green + 28770 * blue + (128 << 16) + 32768) >> 16),
            u8((28770 * red - 24117 * green - 4653 * blue + (128 << 16) + 32768) >> 16)};
}

} // namespace board
