// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "analytics/ocr_hal.h"

ACCEPTS(OcrHal_DeinitEng)
