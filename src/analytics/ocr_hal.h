// The engine that reads text in pictures.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 OcrHal_DeinitEng();
}
