// Date and time in the visible camera's streams and in the snapshots.
#pragma once

#include "dsp/dsp.h"

/** The library draws with the host's font. This one has digits, '-' and ':'. */
void bringFont(DSP_INIT_PARA &para);

/** Lets date and time run; a board without text in its pictures does without. */
void showTime();
