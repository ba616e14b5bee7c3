// What tests see of the two displays.
#pragma once

#include <array>
#include <vector>

#include "soc/video_output.h"

namespace board {

/** A picture in NV12, without gaps between its lines. */
struct PanelPicture {
    u32 width = 0;
    u32 height = 0;
    std::vector<u8> pixels;
};

struct Mask {
    bool isShown;
    SOC_MASK box; // as it was sent last
};

struct DisplayState {
    u32 shownCount; // pushes that were shown
    u64 timeUs;     // of the last one
    bool isRunning; // the video path
    bool isAsleep;
    SOC_OUTPUT_MODE mode;
    SOC_OUTPUT_INPUT input;
    SOC_OUTPUT_WINDOW window;
    std::array<Mask, SOC_MASK_COUNT> masks;
};
DisplayState displayState(u32 display);

/** The last picture that was pushed and shown, as it came. */
PanelPicture shownPicture(u32 display);

/**
 * What somebody in front of the display sees of pictures and masks: black while the path stands or
 * the display sleeps. A panel that is mounted on its side lies on its side here too.
 */
PanelPicture panel(u32 display);

} // namespace board
