// The face-algorithm library: versions and comparisons of face models. A model has 272 bytes: a
// header of 16, the same for every face, then the feature.
#pragma once

#include <cstddef>

#include "dsp/types.h"

/** A picture of the colour conversion that the library calls. */
struct SOC_FACE_IMAGE {
    u32 format; // SOC_FACE_IMAGE_NV12
    u32 reserved4[3];
    u32 width;
    u32 height;
    u32 reserved24[10];
    u8 *virAddr;
    u32 reserved68[15];
};
static_assert(sizeof(SOC_FACE_IMAGE) == 128);
static_assert(offsetof(SOC_FACE_IMAGE, virAddr) == 64);

constexpr u32 SOC_FACE_IMAGE_NV12 = 102;

struct KOJ_VERSION_T {
    u32 version[3];
    u32 date[3]; // year, month, day
    char package[64];
    u32 packageVersion[3];
    u32 reserved100[16];
    char systemInfo[32];
    u32 reserved196[8];
    char accuracy[32];
    char encryption[32];
    char buildTime[32];
    char properties[32];
    u32 reserved356[249];
};
static_assert(sizeof(KOJ_VERSION_T) == 1352);
static_assert(offsetof(KOJ_VERSION_T, package) == 24);
static_assert(offsetof(KOJ_VERSION_T, systemInfo) == 164);
static_assert(offsetof(KOJ_VERSION_T, accuracy) == 228);
static_assert(offsetof(KOJ_VERSION_T, properties) == 324);

struct SOC_FACE_PAIR {
    const void *first;
    const void *second;
    u32 length; // of each, at most 272
    u32 reserved12[18];
};
static_assert(sizeof(SOC_FACE_PAIR) == 84);

/** A search outside the graphs, as it is created. */
struct SOC_FACE_SEARCH_CREATE {
    u32 maxFeatures; // 350000
    u32 modelSize;   // 272
    u32 headerSize;  // 16
    u32 word12;      // 3
    u32 word16;      // 1
    u32 word20;      // 1
    const char *modelPath;
    void *scratch; // until the call returns
    u32 scratchSize;
};
static_assert(sizeof(SOC_FACE_SEARCH_CREATE) == 36);

struct SOC_FACE_SEARCH {
    const void *model; // 128-byte aligned
    u32 slots;
    const void *pool; // as in FACE_FEAT_REPO
    u32 featureSize;  // 256
};
static_assert(sizeof(SOC_FACE_SEARCH) == 16);

struct SOC_FACE_MATCH {
    u32 reserved0;
    float similarity;
    u32 reserved8[9];
    u32 slot;
    u32 reserved48[10];
};
static_assert(sizeof(SOC_FACE_MATCH) == 88);
static_assert(offsetof(SOC_FACE_MATCH, slot) == 44);

extern "C" {
i32 KOJ_GetVersion(KOJ_VERSION_T *version, u32 size);
/** 0 for a valid model, the same in `result`. */
i32 KOJ_FACE_CheckFeature(const void *model, u32 length, u32 *result);
i32 KOJ_FACE_FeatCmp1v1(const SOC_FACE_PAIR *pair, u32 size, float *similarity);
/** `pool` comes from MemPoolObjInit_V2. */
i32 KOJ_FACE_DFR_Compare_Extern_Create(u32 framework, void *pool,
                                       const SOC_FACE_SEARCH_CREATE *create, void **handle);
i32 KOJ_FACE_DFR_Compare_Extern_1vN(void *handle, const SOC_FACE_SEARCH *search,
                                    SOC_FACE_MATCH *match);
}
