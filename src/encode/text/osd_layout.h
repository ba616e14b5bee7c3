// Places the characters of a line in pictures of one size, and draws them.
#pragma once

#include "encode/text/osd_ctrl.h"

constexpr u32 OSD_BITMAP_SIZE = 0x2C000; // bytes of a line: the largest stamp

extern "C" {
/** Does nothing for the size that the line is laid out for already. */
void Osd_drvCharLocationUpdate(u32 osdChan, OSD_LINE_INFO *line, u32 width, u32 height);

/** Chooses how large a line's glyphs become, by the picture's size and the font size. */
void GetDrawFuncType(OSD_LINE_INFO *line, u32 width, u32 height, u32 *hscale, u32 *vscale);

/** Draws the changed characters with their own colours; `pitch` is in pixels. */
i32 DrawCharToBmp(u32 count, const OSD_CHAR_INFO *chars, u32 pitch, OSD_SCALER<u16> drawFunc,
                  u16 *bitmap);

/** The code of an ASCII glyph, or 0. */
u32 GetCharFontCode(const u8 *glyph); // kept for its name
}
