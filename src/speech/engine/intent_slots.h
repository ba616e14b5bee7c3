// The words for which sentences have places, such as "lift" in "call the lift".
#pragma once

#include "dsp/types.h"

constexpr u32 INTENT_SLOT_NUM = 17;

extern "C" {
/** For each class of words all of them, with commas between. */
extern const char solt[INTENT_SLOT_NUM][128];

/** The class of a word, or -1. */
i32 Audio_LasrIsfResultProc(const char *text); // kept for its name
}
