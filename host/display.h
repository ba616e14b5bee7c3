// What the terminal shows.
#pragma once

#include "dsp/dsp.h"

/** Asks for two windows on the display, before HOST_CMD_DSP_INIT. */
void askForWindows(DSP_INIT_PARA &para);

/** Camera 0 on the whole display, with frames around the faces; a board without one does without.
 */
void showCamera(const DSP_INIT_PARA &para);

/** The stream of decode channel 0 in a small window over the camera; false when it can't be shown.
 */
bool showPlayback(const DSP_INIT_PARA &para);

void stopDisplay();
