// Answers for what the simulated board does not have yet: every call fails. Whoever builds a
// library deletes its lines here.
#include "board/soc/face_library.h"
#include "board/soc/liveness_library.h"
#include "board/soc/stereo_library.h"

#define FAILS(function, ...)                                                                       \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return -1;                                                                                 \
    }

// --- Face-algorithm library ----------------------------------------------------------------------

FAILS(KOJ_GetVersion, KOJ_VERSION_T *, u32)
FAILS(KOJ_FACE_CheckFeature, const void *, u32, u32 *)
FAILS(KOJ_FACE_FeatCmp1v1, const SOC_FACE_PAIR *, u32, float *)
FAILS(KOJ_FACE_DFR_Compare_Extern_Create, u32, void *, const SOC_FACE_SEARCH_CREATE *, void **)
FAILS(KOJ_FACE_DFR_Compare_Extern_1vN, void *, const SOC_FACE_SEARCH *, SOC_FACE_MATCH *)

// --- Liveness library ----------------------------------------------------------------------------

FAILS(FLD_SetKeyParam, u32, u32, const void *)
FAILS(FLD_GetKeyParam, u32, u32, char *)
FAILS(FaceLD_Init, const char *, const char *)
FAILS(FaceLD_DeInit)
i32 FaceLD_EFZ(const FLD_ISP *, const FLD_FACE *, i32)
{
    return 2;
}

// --- Stereo libraries ----------------------------------------------------------------------------

FAILS(ZORFACE_RECT_PROJ_GetMemSize, SOC_STEREO_MEMORY *)
FAILS(ZORFACE_RECT_PROJ_Create, SOC_STEREO_MEMORY *, void **)
FAILS(ZORFACE_RECT_PROJ_SetConfig, void *, u32, const void *, u32)
FAILS(ZORFACE_RECT_PROJ_GetConfig, void *, u32, void *, u32)
FAILS(ZORFACE_RECT_PROJ_Process, void *, const FACE_PROJ_INPUT *, u32, FACE_PROJ_OUTPUT *, u32)
FAILS(ZORFACE_DEPTH_GetMemSize, SOC_STEREO_MEMORY *)
FAILS(ZORFACE_DEPTH_Create, SOC_STEREO_MEMORY *, void **)
FAILS(ZORFACE_DEPTH_SetConfig, void *, u32, const void *, u32)
FAILS(ZORFACE_DEPTH_GetConfig, void *, u32, void *, u32)
FAILS(ZORFACE_DEPTH_Process, void *, const FACE_DEPTH_INPUT *, u32, FACE_DEPTH_OUTPUT *, u32)
