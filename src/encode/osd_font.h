// Characters of overlays: what a code means, where its glyph lies, and how it becomes pixels. Used
// by the text in streams and snapshots, and by the debug overlay.
#pragma once

#include "dsp/osd.h"

enum OSD_CHAR_TYPE : u32 {
    OSD_CHAR_ASCII = 0,
    OSD_CHAR_CHINESE = 2, // two bytes, twice as wide
    OSD_CHAR_TAG = 3,     // a field of date and time
};

constexpr u32 OSD_GLYPH_HEIGHT = 16;

/**
 * One bit for each pixel, the leftmost in the top bit: 16 bytes for an ASCII code, 32 for a Chinese
 * one. With a GBK font the HZK16 font is not used.
 */
struct OSD_FONTS {
    const u8 *ascii;
    u32 asciiLength; // bytes
    const u8 *hzk;
    u32 hzkLength;
    const u8 *gbk;
    u32 gbkLength;
};

/**
 * Draws a glyph with each of its pixels as a square of 1 to 4 pixels; the ground becomes 0, which
 * is transparent. Width and height are those of the result, `pitch` is in pixels.
 */
template <typename Pixel>
using OSD_SCALER = void (*)(const u8 *glyph, Pixel *dst, u32 width, u32 height, u32 pitch,
                            u32 colour);

extern "C" {
u32 GET_CHAR_TYPE(u32 code);

void DrawCharH1V1(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawCharH2V2(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawCharH3V3(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawCharH4V4(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawARGBCharH1V1(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawARGBCharH2V2(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour);
void DrawARGBCharH3V3(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour);

// The first two halve a drawn picture, whose lines are `pitch`
// pixels apart; the second one keeps thin strokes.
/** Kept for its name. */
void DrawCharH0V0(const u16 *src, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
/** Kept for its name. */
void DrawCharH0V0Colon(const u16 *src, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour);
/** Doubles the lines of a glyph, which stays one; `pitch` in bytes. */
void DrawCharH1V2(const u8 *glyph, u8 *dst, u32 width, u32 height, u32 pitch); // kept for its name
}

namespace dsp {

/** Those that the host has put into the parameter block. */
OSD_FONTS hostFonts();

/** Whether there is anything to draw: a host may have brought no font. */
bool hasGlyphs(const OSD_FONTS &fonts);

/** The glyph of an ASCII or Chinese code; nullptr when the fonts have none. */
const u8 *findGlyph(const OSD_FONTS &fonts, u32 code);

/** The width of a glyph's pixels before it is scaled. */
constexpr u32 glyphWidth(u32 type)
{
    return type == OSD_CHAR_CHINESE ? 16 : 8;
}

} // namespace dsp
