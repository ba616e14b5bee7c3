// BT.601 studio-range colour arithmetic: what each sample adds to a colour, and tables of it.
#pragma once

#include <array>

#include "dsp/types.h"

using ColourTable = std::array<i16, 256>;
using HsvTable = std::array<i32, 256>;

namespace dsp {

/**
 * What a sample adds to a colour: thousandths x (sample - origin), rounded; halves below 0 go up.
 * Whole pictures are computed with it and not looked up, since the compiler makes vector code of
 * arithmetic, and the fastest of arithmetic in 16 bits.
 */
struct ColourFactor {
    i32 thousandths;
    i32 origin = 0;

    constexpr i16 operator()(u8 sample) const
    {
        // 15 fraction bits give every product exactly: the upper 7, and a rest of 8.
        const i32 factor = (thousandths * 32768 + 500) / 1000;
        const i32 whole = factor / 32768;
        const i32 upper = (factor % 32768 + 128) / 256;
        const i32 rest = factor % 32768 - upper * 256;

        const i16 offset = sample - origin;
        const i16 restProduct = rest * offset;
        const i16 product = whole * offset + ((upper * offset + (restProduct >> 8) + 64) >> 7);
        return origin == 0 ? product : product + (product < 0);
    }
};

// Y = yOfRed(R) + 16 + yOfGreen(G) + yOfBlue(B)
inline constexpr ColourFactor yOfRed = {257};
inline constexpr ColourFactor yOfGreen = {504};
inline constexpr ColourFactor yOfBlue = {98};
// U = 128 - uOfRed(R) - uOfGreen(G) + uOfBlue(B)
inline constexpr ColourFactor uOfRed = {148};
inline constexpr ColourFactor uOfGreen = {291};
inline constexpr ColourFactor uOfBlue = {439};
// V = vOfRed(R) + 128 - vOfGreen(G) - vOfBlue(B)
inline constexpr ColourFactor vOfRed = {439};
inline constexpr ColourFactor vOfGreen = {368};
inline constexpr ColourFactor vOfBlue = {71};
// R = levelOf(Y) + redOfV(V)
// G = levelOf(Y) - greenOfU(U) - greenOfV(V)
// B = levelOf(Y) + blueOfU(U)
inline constexpr ColourFactor levelOf = {1164, 16};
inline constexpr ColourFactor redOfV = {1596, 128};
inline constexpr ColourFactor greenOfV = {813, 128};
inline constexpr ColourFactor greenOfU = {392, 128};
inline constexpr ColourFactor blueOfU = {2017, 128};

constexpr ColourTable colourTable(ColourFactor factor)
{
    ColourTable table = {};
    for (u32 i = 0; i < table.size(); i++)
        table[i] = factor(i);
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
inline constexpr ColourTable Y_R = dsp::colourTable(dsp::yOfRed);
inline constexpr ColourTable Y_G = dsp::colourTable(dsp::yOfGreen);
inline constexpr ColourTable Y_B = dsp::colourTable(dsp::yOfBlue);
inline constexpr ColourTable U_R = dsp::colourTable(dsp::uOfRed);
inline constexpr ColourTable U_G = dsp::colourTable(dsp::uOfGreen);
inline constexpr ColourTable U_B = dsp::colourTable(dsp::uOfBlue);
inline constexpr ColourTable V_R = dsp::colourTable(dsp::vOfRed);
inline constexpr ColourTable V_G = dsp::colourTable(dsp::vOfGreen);
inline constexpr ColourTable V_B = dsp::colourTable(dsp::vOfBlue);
inline constexpr ColourTable R_Y = dsp::colourTable(dsp::levelOf);
inline constexpr ColourTable R_V = dsp::colourTable(dsp::redOfV);
inline constexpr ColourTable G_V = dsp::colourTable(dsp::greenOfV);
inline constexpr ColourTable G_U = dsp::colourTable(dsp::greenOfU);
inline constexpr ColourTable B_U = dsp::colourTable(dsp::blueOfU);

// 4096 times 255 / i and 180 / (6 * i), for saturation and hue
inline constexpr HsvTable div_table = dsp::hsvTable(255 * 4096);
inline constexpr HsvTable hdiv_table180 = dsp::hsvTable(30 * 4096);
}
