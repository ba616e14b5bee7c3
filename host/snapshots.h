// One JPEG of each camera, kept as a file.
#pragma once

#include <string>

#include "dsp/encode.h"

/**
 * Asks for a picture of a camera. It comes with an event, once the camera has one, and goes into
 * the folder; without a folder it is only reported.
 */
void takeSnapshot(const DSP_INIT_PARA &para, u32 chan, const std::string &folder);

/** For the event STREAM_ELEMENT_JPEG_PIC. */
void keepSnapshot(u32 chan, const JPEG_PIC_INFO &picture);
