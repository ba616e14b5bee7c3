// The closed library of voiceprints. A model is opaque to everybody else. 0 is success. It works
// before any graph of the neural engine exists.
#pragma once

#include "dsp/types.h"

constexpr u32 SVRE_MODEL_SIZE = 1052;

struct SVRE_VERSION {
    u32 major;
    u32 minor;
    u32 revision;
    u32 year;
    u32 month;
    u32 day;
    u32 reserved24[16];
};
static_assert(sizeof(SVRE_VERSION) == 88);

extern "C" {
i32 SVRE_GetVersion(SVRE_VERSION *version);
i32 SVRE_CheckFeature(const void *model, u32 length); // 0 for a model that the engine can use

/** 1: equal, 0: nothing in common. */
i32 SVRE_Compare1v1(const void *model, u32 length, const void *other, u32 otherLength,
                    float *similarity);
}
