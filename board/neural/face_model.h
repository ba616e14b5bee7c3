// The models of simulated faces, and the search for them in a face pool.
#pragma once

#include "dsp/types.h"

namespace board {

struct FaceModel {
    char header[16]; // the same for every face
    u8 feature[256];
};
static_assert(sizeof(FaceModel) == 272);

FaceModel modelOf(u16 identity);
bool isModel(const FaceModel &model);

/** 1 for the same face, less than 0.25 for two. */
float similarityOf(const FaceModel &first, const FaceModel &second);

struct FaceMatch {
    float similarity = 0; // 0: nobody
    u32 slot = 0;
};

/** Searches a pool in place, laid out as FACE_FEAT_REPO says; whoever calls has locked it. */
FaceMatch searchPool(const FaceModel &model, const void *pool, u32 slots);

} // namespace board
