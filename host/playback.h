// Plays a stream back in a small window, as one that comes from another door.
#pragma once

#include <span>

#include "dsp/dsp.h"

/** Asks for the ring of a decode channel, before HOST_CMD_DSP_INIT. */
void askForPlayback(DSP_INIT_PARA &para);

/** A board that plays no streams does without. */
void startPlayback(const DSP_INIT_PARA &para);
void stopPlayback();

/** Takes what is new of the stream, as a live ring holds it. */
void playBack(std::span<const u8> packets);
