// Draws and saves panels.
#include "board/display/panel.h"

#include <algorithm>
#include <cstdio>

#include "board/device/control.h"
#include "board/device/scene_file.h"
#include "picture/bmp.h"
#include "picture/colour_pixel.h"
#include "platform/align.h"

namespace board {
namespace {

// Composes what a display shows as NV12 pictures in memory and writes them out as BMP files.
// drawPanel starts from black, places the pushed picture in the window, draws the masks over it
// and mirrors the whole at the end. savePanel takes such a picture, turns it upright for the way
// the display is mounted, converts it to BGR and replaces the earlier file.
constexpr u8 maskLuma = 255;

PanelPicture blackPicture(u32 width, u32 height)
{
    PanelPicture picture = {width, height, std::vector<u8>(size_t(width) * height * 3 / 2)};
    // The vector starts with zeros, which is black only for luma; chroma of zero would give a
    // strong tint.
    std::fill(picture.pixels.begin() + size_t(width) * height, picture.pixels.end(),
              dsp::neutralChroma);
    return picture;
}

/** Strokes may leave the panel. */
void drawStroke(const Plane &luma, u32 x, u32 y, u32 width, u32 height)
{
    // Added in 64 bits, so that a stroke near the end of the u32 range is cut at the edge instead
    // of wrapping round to the left.
    const u32 right = std::min<u64>(u64(x) + width, luma.width);
    const u32 bottom = std::min<u64>(u64(y) + height, luma.height);
    for (; y < bottom && x < right; y++)
        std::fill(luma.line(y) + x, luma.line(y) + right, maskLuma);
}

void drawMask(const Plane &luma, const SOC_MASK &mask)
{
    // A box is two strokes and the gap between them: x 100, strokes of 40 and a gap of 120 end at
    // 300, so the right strokes start at 260. Each corner gets one horizontal and one vertical
    // stroke, in luma only.
    const u32 right = mask.x + 2 * mask.horizontalStroke + mask.horizontalGap;
    const u32 bottom = mask.y + 2 * mask.verticalStroke + mask.verticalGap;
    for (u32 y : {mask.y, bottom - mask.horizontalThickness})
        for (u32 x : {mask.x, right - mask.horizontalStroke})
            drawStroke(luma, x, y, mask.horizontalStroke, mask.horizontalThickness);
    for (u32 x : {mask.x, right - mask.verticalThickness})
        for (u32 y : {mask.y, bottom - mask.verticalStroke})
            drawStroke(luma, x, y, mask.verticalThickness, mask.verticalStroke);
}

std::vector<u8> bmpOf(PanelPicture &panel)
{
    const Picture picture = planesOf(panel);
    // BMP rows fill up to a multiple of four bytes: 1022 pixels take 3066 bytes and get 3068. The
    // padding stays zero from the vector.
    const u32 rowSize = dsp::alignUp(panel.width * 3, 4);
    dsp::BmpHeader header = {};
    header.type = dsp::bmpType;
    header.imageSize = rowSize * panel.height;
    header.fileSize = sizeof(header) + header.imageSize;
    header.dataOffset = sizeof(header);
    header.infoSize = 40;
    header.width = panel.width;
    header.height = panel.height;
    header.planes = 1;
    header.bitCount = 24;

    std::vector<u8> bmp(header.fileSize);
    auto *start = reinterpret_cast<const u8 *>(&header);
    u8 *row = std::copy_n(start, sizeof(header), bmp.data());
    const Plane &pairs = picture.planes[1];
    const dsp::Chroma chroma(dsp::nv12Chroma(pairs.data, pairs.stride), panel.width, panel.height);
    // BMP stores the bottom row first. The test comes before the decrement, so the body sees
    // height - 1 down to 0 and the unsigned counter ends the loop properly.
    for (u32 y = panel.height; y-- > 0; row += rowSize)
        dsp::convertRow(picture.planes[0].line(y), chroma.row(y), panel.width,
                        dsp::intoBgr<3>(row));
    return bmp;
}

/** A panel that is mounted on its side shows its picture upright. */
PanelPicture asMounted(u32 display, PanelPicture &panel)
{
    // The rotation is the index here, in quarter turns, and must be 0 to 3.
    constexpr u32 turns[] = {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270};
    PictureMap map(panel.width, panel.height);
    map.turn(turns[hardware().displays[display].rotation]);
    PanelPicture upright = blackPicture(map.width(), map.height());
    map.draw(planesOf(panel), planesOf(upright));
    return upright;
}

} // namespace

// The planes point into the picture's own pixels: drawing through them changes it, and they go
// stale when its vector is resized or destroyed.
Picture planesOf(PanelPicture &picture)
{
    return pictureOver(picture.pixels.data(), picture.width, picture.height);
}

PanelPicture drawPanel(const DisplayState &state, PanelPicture &shown)
{
    const SOC_OUTPUT_WINDOW &window = state.window;
    // Just large enough to reach the far corner of the window: x 64 and width 960 make a panel
    // 1024 wide. Without a width or height there is nothing to draw on.
    PanelPicture panel = blackPicture(window.x + window.width, window.y + window.height);
    if (!state.isRunning || state.isAsleep || panel.pixels.empty())
        return panel;

    const Picture canvas = planesOf(panel);
    if (!shown.pixels.empty()) {
        PictureMap map(shown.width, shown.height);
        // Only the turn is done here. Mirroring waits until the masks are drawn, so that it moves
        // them and the window's place as well.
        map.turn(state.input.direction & ~SOC_MIRROR_XY);
        map.scale(window.width, window.height);
        map.draw(planesOf(shown), canvas, window.x, window.y);
    }
    for (const Mask &mask : state.masks)
        if (mask.isShown)
            drawMask(canvas.planes[0], mask.box);

    PanelPicture mirrored = blackPicture(panel.width, panel.height);
    PictureMap map(panel.width, panel.height);
    map.turn(state.input.direction & SOC_MIRROR_XY);
    map.draw(canvas, planesOf(mirrored));
    return mirrored;
}

void savePanel(u32 display, PanelPicture &panel)
{
    const std::string path =
        sceneFile().panelFolder + "/display" + std::to_string(display) + ".bmp";
    const std::string unfinished = path + ".new"; // whoever looks finds a whole picture
    FILE *file = fopen(unfinished.c_str(), "wb");
    if (!file)
        return;
    PanelPicture upright = asMounted(display, panel);
    const std::vector<u8> bmp = bmpOf(upright);
    const bool isWritten = fwrite(bmp.data(), 1, bmp.size(), file) == bmp.size();
    // Closing comes first in the condition, so the file is closed even after a short write, and
    // bytes that fail only when flushed also keep the earlier picture in place.
    if (fclose(file) == 0 && isWritten)
        rename(unfinished.c_str(), path.c_str());
}

} // namespace board
