// Answers for what this folder does not have yet. A function that arrives deletes its lines here.
#include "system/pending.h"
#include "audio/talk/up_line.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Audio_drvInitUpLine, u32)
