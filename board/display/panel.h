// What somebody in front of a display sees, drawn from what the output has been given.
#pragma once

#include "board/display/control.h"
#include "board/memory/picture.h"

namespace board {

Picture planesOf(PanelPicture &picture);

PanelPicture drawPanel(const DisplayState &state, PanelPicture &shown);

/** Writes it into the scene's folder for panels, if there is one, in place of an earlier one. */
void savePanel(u32 display, PanelPicture &panel);

} // namespace board
