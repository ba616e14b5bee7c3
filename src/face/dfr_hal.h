// The face engine: graphs for live faces, features, pictures, helmets and 2D codes. Called by the
// pipeline, picture modelling, the face library and the ID-card reader's 2D codes.
//
// A request names its proc type; each has one caller at a time. While DfrHal_Process works, the
// engine's callbacks fill in the caller's buffer and call the consumer of the proc type. When it
// returns, the engine has let go of buffer and pictures.
#pragma once

#include "face/dfr_buffer.h"

enum DfrHalProcType : u32 {
    DFR_PROC_LIVE,    // DfrBuffer: faces of a moment
    DFR_PROC_FEATURE, // DfrBuffer: features of its persons, and the search for them
    DFR_PROC_PICTURE, // BmBufInfo
    DFR_PROC_SPARE,
    DFR_PROC_HELMET, // DfrBuffer: VIS_HELMET
    DFR_PROC_PICTURE_HELMET,
    DFR_PROC_CODE, // QR_IDR_BUFFER
    DFR_PROC_NUM = 9,
};

struct DfrHalProcPrm {
    u32 width; // of pictures to be modelled, and codes
    u32 height;
    u32 procType; // DfrHalProcType
    DfrEngBuffer *buffer;
};

constexpr u32 DFR_HAL_TRY_FOREVER = 0xFFFFFFFF; // until the graph has ended

// --- Results -------------------------------------------------------------------------------------

enum DFR_ENG_KIND : u32 {
    DFR_ENG_FD = 1, // faces found; the buffer's lists have their rectangles
    DFR_ENG_LMS,    // points, quality, attributes and liveness, too; persons are chosen
    DFR_ENG_FEAT,   // a person's feature; comes once for each that was asked for, also refused ones
    DFR_ENG_HELMET,
};

constexpr i32 DFR_ENG_CACHE_ERROR = -35; // status: only a restart helps

/** What is not in the buffer. Fields of other kinds are 0. */
struct DFR_ENG_RESULT {
    i32 status; // of the framework, 0 good

    // DFR_ENG_FEAT: the best match in each searched part of the library. A person's second feature
    // comes with that of the first.
    float similarity[2];
    u32 id[2];

    // DFR_ENG_HELMET
    float helmet;
    float noHelmet;

    // Pictures, with DFR_ENG_LMS and DFR_ENG_FEAT.
    u32 faceNum;
    DfrFaceRec face;
    float pitch;
    float yaw;
    float roll;
    float faceScore;
    u32 featureLen; // 0: none
    u8 feature[DFR_FEATURE_MAX];
};

/** Runs on the engine's thread, or on the caller's for a refused feature. Its answer is not used.
 */
using DfrHalEngCb = i32 (*)(u32 kind, DfrEngBuffer *buffer, const DFR_ENG_RESULT *result);

// --- 2D codes of the ID-card reader --------------------------------------------------------------

/** Its log switch is prop.halLog[DFR_HAL_LOG_CODE]. Clear the result before each request. */
struct QR_IDR_BUFFER : DfrEngBuffer {
    SAL_FRAME_BUF frame;
    struct {
        SAL_VideoPoint centres[10];    // pixels, of regions
        SAL_VideoPoint corners[2][10]; // always 0
        float angles[10];              // of codes, as the texts
        char texts[10][4096];          // without end mark
        u32 lengths[10];
        u32 isFound;
    } result;
};

// --- Functions -----------------------------------------------------------------------------------

constexpr u32 DFR_MODEL_COMPARISON = 8; // of g_engineBinFile

extern "C" {
/** Paths of the models, which a host can change before the engine exists. */
extern char g_engineBinFile[10][1024];

i32 DfrHal_SetInitPrm(const u32 *camNum);
i32 DfrHal_CreateHandle(u32 width, u32 height); // all that live faces and pictures need; repeatable
i32 DfrHal_InitEngAndPhyMem();                  // framework and face graphs only, likewise
i32 DfrHal_CreateIdrHandle();                   // the 2D-code graph of board 40
i32 DfrHal_RegisterCallback(DfrHalEngCb consumer, u32 procType);
i32 DfrHal_DeinitEng();

/** After a refusal it tries so many times more. -1 when nothing was done. */
i32 DfrHal_Process(const DfrHalProcPrm *prcPrm, u32 retries);
/** Works at once and also within a consumer; 1 or 0 comes back in `isWorn`. */
i32 DfrHal_HelmetProc(const DfrHalProcPrm *prcPrm, u32 *isWorn);

/** An NV12 picture that the engine can read. */
i32 DfrHal_PhyAllocBuf(SAL_FRAME_BUF *frame, const DFR_SIZE *size, u32 allocType);

i32 DfrHal_Set1vNSimThreshold(const Dfr1vNSimThreshold *threshold, u32 isNight);
i32 DfrHal_GetFrVersion(DfrFrVersion *version); // all but pairing and liveness library
i32 DfrHal_drvSetQrnLog(u32 level, u32 isOn, u32 type, u32 module);
i32 DfrHal_statusInfo();
}

enum DFR_ALLOC_TYPE : u32 {
    DFR_ALLOC_NONE,
    DFR_ALLOC_BLOCK,  // a block of the SoC's pools
    DFR_ALLOC_MEDIA,  // media memory
    DFR_ALLOC_REGION, // of the engine; never there
    DFR_ALLOC_LENT,   // none: describes the luma plane that the frame has
};

namespace dsp {

// For the face library. 0 as long as there is none.
u32 engineFramework();
u32 engineGraph(u32 procType);

} // namespace dsp
