// Which models the speech engine loads.
#pragma once

#include "soc/speech_graphs.h"

namespace dsp {

/** For what this board recognises, with the size of the memory to work in, which is to be added. */
SOC_SPEECH_MODELS speechModels();

} // namespace dsp
