// The pattern of the face tile.
#include "board/capture/face_tile.h"

namespace board {
namespace {

constexpr u32 cells = 10;
constexpr u8 dark = 24;
constexpr u8 light = 216;

/** The left half; the right one mirrors it. '#' dark, '.' light, 'b' one bit, 1 light. */
constexpr char pattern[cells][cells / 2 + 1] = {
    "#####", "#bbbb", "#b.bb", "#.#..", "#b.bb", "#bbbb", "#bbbb", "#bbbb", "#bbbb", "#####",
};

constexpr u32 dataBits = 18;
constexpr u32 checkBits = 8;

/** CRC-8 over the data bits, highest first. */
u32 checkOf(u32 data)
{
    u32 check = 0xA5;
    for (u32 bit = dataBits; bit-- > 0;) {
        bool isFeedback = ((check >> 7) ^ (data >> bit)) & 1;
        check = (check << 1 ^ (isFeedback ? 0x07 : 0)) & 0xFF;
    }
    return check;
}

} // namespace

void paintFace(const FaceTile &face, const std::function<void(const Region &, u8 luma)> &fill)
{
    u32 data = face.identity << 2 | face.isLive << 1 | face.hasMask;
    u32 bits = data << checkBits | checkOf(data);
    u32 bit = dataBits + checkBits;
    auto edge = [&](u32 cell) { return cell * face.size / cells; };

    for (u32 row = 0; row < cells; row++) {
        for (u32 column = 0; column < cells / 2; column++) {
            char kind = pattern[row][column];
            bool isLight = kind == 'b' ? bits >> --bit & 1 : kind == '.';
            for (u32 x : {column, cells - 1 - column})
                fill({face.x + edge(x), face.y + edge(row), edge(x + 1) - edge(x),
                      edge(row + 1) - edge(row)},
                     isLight ? light : dark);
        }
    }
    if (face.hasHelmet) {
        u32 band = face.size / 4;
        fill({face.x, face.y - band, face.size, band}, dark);
        fill({face.x, face.y - 2 * band, face.size, band}, light);
    }
}

} // namespace board
