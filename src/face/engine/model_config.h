// Which models the graphs load, and with what settings.
#pragma once

#include "soc/code_graph.h"
#include "soc/face_graphs.h"

namespace dsp {

/** For engine pictures of this size; working memory is to be added. */
DFR_ENGINE_MODEL_CFG faceModelConfig(u32 width, u32 height);
DFR_IDR_MODEL_CFG codeModelConfig();

} // namespace dsp
