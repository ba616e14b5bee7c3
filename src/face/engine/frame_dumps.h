// Writes the pictures that the engine has looked at, for the debug shell.
#pragma once

#include "face/dfr_buffer.h"
#include "soc/face_graphs.h"

extern "C" {
/** Every picture of the moment, in files whose names tell where the first face is. */
void DfrHal_saveLandMarkYuvInfo(const DfrBuffer *buf, const SOC_FACE_LANDMARKS *landmarks);
}

namespace dsp {

/** The pictures that the engine gets; `head` and `tail` tell the files of each caller apart. */
void saveSearchedFrames(const DfrBuffer &buf, const char *head, const char *tail);

} // namespace dsp
