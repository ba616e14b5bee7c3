// What the library sees before the door beside faces: 2D codes, motion, a covered camera.
#pragma once

#include "dsp/dsp.h"

/** Watches with the visible camera; a board that lacks something does without. */
void startWatching();
void stopWatching();

/** Takes an event that belongs here; false for any other. */
bool takeWatchEvent(const DSP_CB_INFO &info, const void *data);

void printWatched();
