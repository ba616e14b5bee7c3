// BT.601 studio-range colour arithmetic by look-up: each table holds one factor's rounded products.
#pragma once

#include <array>

#include "dsp/types.h"

using ColourTable = std::array<i16, 256>;
using HsvTable = std::array<i32, 256>;

namespace dsp {

/** factor x (i - origin), rounded, with the factor in thousandths; halves below 0 go up. */
constexpr ColourTable colourTable(i32 factor, i32 origin = 0)
{
    ColourTable table = {};
    for (i32 i = 0; i < 256; i++)
        table[i] = static_cast<i16>((factor * (i - origin) + 500) / 1000);
    return table;
}

constexpr ColourTable lumaOfBlue()
{
    ColourTable table = colourTable(98);
    table[250] = 24; // an exact half that the device's pictures have always had rounded down
    return table;
}

constexpr HsvTable hsvTable(i32 factor)
{
    HsvTable table = {};
    for (i32 i = 1; i < 256; i++)
        table[i] = (2 * factor + i) / (2 * i);
    return table;
}

} // namespace dsp

extern "C" {
// Y = Y_R[R] + 16 + Y_G[G] + Y_B[B]
inline constexpr ColourTable Y_R = dsp::colourTable(257);
inline constexpr ColourTable Y_G = dsp::colourTable(504);
inline constexpr ColourTable Y_B = dsp::lumaOfBlue();
// U = 128 - U_R[R] - U_G[G] + U_B[B]
inline constexpr ColourTable U_R = dsp::colourTable(148);
inline constexpr ColourTable U_G = dsp::colourTable(291);
inline constexpr ColourTable U_B = dsp::colourTable(439);
// V = V_R[R] + 128 - V_G[G] - V_B[B]
inline constexpr ColourTable V_R = dsp::colourTable(439);
inline constexpr ColourTable V_G = dsp::colourTable(368);
inline constexpr ColourTable V_B = dsp::colourTable(71);
// R = R_Y[Y] + R_V[V]
// G = R_Y[Y] - G_U[U] - G_V[V]
// B = R_Y[Y] + B_U[U]
inline constexpr ColourTable R_Y = dsp::colourTable(1164, 16);
inline constexpr ColourTable R_V = dsp::colourTable(1596, 128);
inline constexpr ColourTable G_V = dsp::colourTable(813, 128);
inline constexpr ColourTable G_U = dsp::colourTable(392, 128);
inline constexpr ColourTable B_U = dsp::colourTable(2017, 128);

// 4096 times 255 / i and 180 / (6 * i), for saturation and hue
inline constexpr HsvTable div_table = dsp::hsvTable(255 * 4096);
inline constexpr HsvTable hdiv_table180 = dsp::hsvTable(30 * 4096);
}
