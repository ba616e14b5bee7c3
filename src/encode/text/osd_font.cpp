// Fonts and the drawing of their glyphs.
#include "encode/osd_font.h"

#include <algorithm>
#include <cstring>

#include "system/init_para.h"

namespace {

// Finds the bitmap of a character code in one of three fonts and draws it at its own size,
// enlarged or halved. A glyph has one bit per pixel, the leftmost in the highest bit, with one
// byte per row for ASCII and two for Chinese. dsp::findGlyph chooses the font by the code's type
// and returns a pointer into it, which the drawing functions can read. When a GBK font is present
// it serves the Chinese codes, and HZK is not asked.
constexpr u32 asciiEnd = 255;
constexpr u32 asciiBytes = OSD_GLYPH_HEIGHT;
constexpr u32 chineseBytes = 2 * OSD_GLYPH_HEIGHT;

/** The glyph with this number, if the font is long enough. */
const u8 *glyphAt(const u8 *font, u32 length, u32 number, u32 glyphBytes)
{
    // Only whole glyphs count: a font of 100 bytes with 32 for each glyph holds numbers 0 to 2.
    return font && number < length / glyphBytes ? font + number * glyphBytes : nullptr;
}

template <u32 scale, typename Pixel>
void draw(const u8 *glyph, Pixel *dst, u32 width, u32 height, u32 pitch, Pixel colour)
{
    for (u32 row = 0; row < height / scale; row++) {
        Pixel *pixel = dst;
        // Width and height are those of the drawn character: at scale 2 a width of 16 takes one
        // byte of the glyph per row. Unset bits are written as 0, which wipes an older glyph in
        // the same place.
        for (u32 i = 0; i < width / scale / 8; i++, glyph++)
            for (u32 bit = 0x80; bit; bit >>= 1)
                pixel = std::fill_n(pixel, scale, *glyph & bit ? colour : 0);
        for (u32 i = 1; i < scale; i++)
            std::copy(dst, pixel, dst + i * pitch);
        dst += scale * pitch;
    }
}

/** A pixel is set when so many of its four were. */
void halve(const u16 *src, u16 *dst, u32 width, u32 height, u32 pitch, u16 colour, i32 enough)
{
    // The pitch is that of the source in pixels; the halved picture has half of it.
    for (u32 y = 0; y < height; y++, src += 2 * pitch, dst += pitch / 2)
        for (u32 x = 0; x < width; x++) {
            const u16 *first = src + 2 * x, *second = first + pitch;
            auto count =
                std::count(first, first + 2, colour) + std::count(second, second + 2, colour);
            dst[x] = count >= enough ? colour : 0;
        }
}

} // namespace

u32 GET_CHAR_TYPE(u32 code)
{
    if (code >= OSD_TAG_YEAR && code <= OSD_TAG_AM_PM)
        return OSD_CHAR_TAG;
    return code < asciiEnd ? OSD_CHAR_ASCII : OSD_CHAR_CHINESE;
}

OSD_FONTS dsp::hostFonts()
{
    const DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    return {para.fontAscLib, sizeof(para.fontAscLib),
            para.fontGbkLib, sizeof(para.fontGbkLib),
            nullptr,         0};
}

bool dsp::hasGlyphs(const OSD_FONTS &fonts)
{
    // A font of nothing but zero bytes would draw blanks, so it counts as missing.
    auto isDrawn = [](const u8 *font, u32 length) {
        return font && std::any_of(font, font + length, [](u8 row) { return row != 0; });
    };
    return isDrawn(fonts.ascii, fonts.asciiLength) || isDrawn(fonts.hzk, fonts.hzkLength) ||
           isDrawn(fonts.gbk, fonts.gbkLength);
}

const u8 *dsp::findGlyph(const OSD_FONTS &fonts, u32 code)
{
    if (GET_CHAR_TYPE(code) == OSD_CHAR_ASCII)
        return glyphAt(fonts.ascii, fonts.asciiLength, code, asciiBytes);
    u32 high = code >> 8 & 0xFF, low = code & 0xFF;
    if (fonts.gbk) {
        if (high < 0x81 || low < 0x40)
            return nullptr;
        // Each first byte has 190 glyphs, so 0x8140 is number 0, 0x817E is 62, 0x8180 is 63 and
        // 0x8240 is 190.
        u32 number = (high - 0x81) * 190 + (low - 0x40) - (low >= 0x7F); // 0x7F has no glyph
        return glyphAt(fonts.gbk, fonts.gbkLength, number, chineseBytes);
    }
    if (high < 0xA1 || low < 0xA1)
        return nullptr;
    // Each first byte has 94 glyphs, so 0xB0A1 is number 15 * 94 = 1410.
    return glyphAt(fonts.hzk, fonts.hzkLength, (high - 0xA1) * 94 + (low - 0xA1), chineseBytes);
}

void DrawCharH1V1(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<1, u16>(glyph, dst, width, height, pitch, colour);
}

void DrawCharH2V2(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<2, u16>(glyph, dst, width, height, pitch, colour);
}

void DrawCharH3V3(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<3, u16>(glyph, dst, width, height, pitch, colour);
}

void DrawCharH4V4(const u8 *glyph, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<4, u16>(glyph, dst, width, height, pitch, colour);
}

void DrawARGBCharH1V1(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<1, u32>(glyph, dst, width, height, pitch, colour);
}

void DrawARGBCharH2V2(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<2, u32>(glyph, dst, width, height, pitch, colour);
}

void DrawARGBCharH3V3(const u8 *glyph, u32 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    draw<3, u32>(glyph, dst, width, height, pitch, colour);
}

void DrawCharH0V0(const u16 *src, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    // At least two of the four pixels must match, so the source has to be drawn in this same
    // colour.
    halve(src, dst, width, height, pitch, colour, 2);
}

void DrawCharH0V0Colon(const u16 *src, u16 *dst, u32 width, u32 height, u32 pitch, u32 colour)
{
    // One pixel of four is enough here, so thin dots are not lost in halving.
    halve(src, dst, width, height, pitch, colour, 1);
}

void DrawCharH1V2(const u8 *glyph, u8 *dst, u32 width, u32 height, u32 pitch)
{
    u32 bytes = width / 8;
    // The bits are copied as they are, each row twice, so the pitch counts bytes here and not
    // pixels.
    for (u32 row = 0; row < height / 2; row++, glyph += bytes)
        for (u32 i = 0; i < 2; i++, dst += pitch)
            memcpy(dst, glyph, bytes);
}
