// The layout of text lines.
#include "encode/text/osd_layout.h"

#include <algorithm>
#include <span>

#include "platform/align.h"
#include "platform/log.h"
#include "system/init_para.h"

// Places the characters of a line in a picture of a given size and draws them into a bitmap.
// Osd_drvCharLocationUpdate goes from the host's grid to pixels, takes the scale and the drawing
// function from GetDrawFuncType, and keeps the result in the line until the picture's size or the
// text changes. DrawCharToBmp then draws only the characters marked as changed.
LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 gridWidth = 704;
constexpr u32 gridHeight = 576;
constexpr u32 ntscGridHeight = 480;

constexpr OSD_SCALER<u16> drawFuncs[] = {DrawCharH1V1, DrawCharH2V2, DrawCharH3V3, DrawCharH4V4};

/** The scales of the three font sizes. */
struct PictureScales {
    u32 pixels;
    u32 scales[3];
};

// The product of the sides is compared, so 1080 by 1920 counts like 1920 by 1080; any other size,
// even a larger one, takes otherPictures.
constexpr PictureScales largePictures[] = {{1920 * 1080, {2, 3, 4}}, {1280 * 720, {1, 2, 3}}};
constexpr PictureScales otherPictures = {0, {1, 1, 2}};

} // namespace

void GetDrawFuncType(OSD_LINE_INFO *line, u32 width, u32 height, u32 *hscale, u32 *vscale)
{
    auto row = std::ranges::find(largePictures, width * height, &PictureScales::pixels);
    const PictureScales &sizes = row != std::end(largePictures) ? *row : otherPictures;
    u32 scale = sizes.scales[line->fontSize];
    line->drawFunc = drawFuncs[scale - 1];
    *hscale = *vscale = scale;
}

void Osd_drvCharLocationUpdate(u32, OSD_LINE_INFO *line, u32 width, u32 height)
{
    if (line->pictureWidth == width && line->pictureHeight == height)
        return;
    u32 hscale, vscale;
    GetDrawFuncType(line, width, height, &hscale, &vscale);
    // Glyphs of the former layout would otherwise remain where no new one covers them.
    std::fill_n(line->bitmap, OSD_BITMAP_SIZE / sizeof(u16), 0);
    line->pictureWidth = width;
    line->pictureHeight = height;
    line->shownCount = line->width = line->height = 0;

    // The SoC places stamps at multiples of 4 and 2.
    u32 rows = SystemPrm_getSysVideoFormat() == 0 ? gridHeight : ntscGridHeight;
    u32 start = line->chars[0].gridX;
    line->x = dsp::alignUp(start * width / gridWidth, 4);
    line->y = dsp::alignDown(line->gridY * height / rows, 2);
    for (OSD_CHAR_INFO &character : std::span(line->chars, line->charCount)) {
        // Distances grow with the scale of the glyphs, not with the picture, so characters stay
        // side by side: 16 on the grid is 32 pixels at scale 2.
        u32 offset = hscale * (character.gridX - start);
        u32 charWidth = hscale * character.unitWidth;
        u32 charHeight = vscale * OSD_GLYPH_HEIGHT;
        // The line ends at the right edge, the bottom edge or the size of its bitmap; breaking off
        // keeps the shown characters one run from the first.
        if (line->x + offset + charWidth > width || line->y + charHeight > height ||
            (offset + charWidth) * charHeight * sizeof(u16) > OSD_BITMAP_SIZE) {
            LOG_WARN("== beyond the img resolution, some char won't be showed == x:%d y:%d w:%d "
                     "h:%d ,W:%d H:%d",
                     character.gridX, line->gridY, charWidth, charHeight, width, height);
            break;
        }
        character.x = line->x + offset;
        character.width = charWidth;
        character.height = charHeight;
        character.isChanged = true;
        if (const u8 *glyph = dsp::findGlyph(osdCtrl.fonts, character.code))
            character.glyph = glyph; // the host may have brought other fonts
        line->width = offset + charWidth;
        line->height = charHeight;
        line->shownCount++;
    }
}

i32 DrawCharToBmp(u32 count, const OSD_CHAR_INFO *chars, u32 pitch, OSD_SCALER<u16> drawFunc,
                  u16 *bitmap)
{
    if (!chars || !bitmap) {
        LOG_ERROR(" input NULL ptr !!!!");
        return -1;
    }
    // Positions count from the first character passed in, so that has to be the first of the line.
    // The flags stay set here.
    for (const OSD_CHAR_INFO &character : std::span(chars, count))
        if (character.isChanged && character.glyph)
            drawFunc(character.glyph, bitmap + (character.x - chars->x), character.width,
                     character.height, pitch, character.colour);
    return 0;
}

u32 GetCharFontCode(const u8 *glyph)
{
    const OSD_FONTS &fonts = osdCtrl.fonts;
    // A glyph 65 * OSD_GLYPH_HEIGHT bytes into the present ASCII font gives 65; one from another
    // font gives 0.
    bool isAscii = glyph >= fonts.ascii && glyph < fonts.ascii + fonts.asciiLength;
    return isAscii ? (glyph - fonts.ascii) / OSD_GLYPH_HEIGHT : 0;
}
