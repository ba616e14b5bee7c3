// Answers for what the simulated board does not have yet: every call fails. Whoever builds a
// library deletes its lines here.
#include "board/soc/face_library.h"
#include "board/soc/liveness_library.h"
#include "board/soc/neural.h"
#include "board/soc/stereo_library.h"

#define FAILS(function, ...)                                                                       \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return -1;                                                                                 \
    }

// --- Graph framework -----------------------------------------------------------------------------

FAILS(QRN_Init_V2, const QRN_INIT_PARAM *, u32, QRN_HANDLE_BLOCK *, u32)
FAILS(QRN_Finit_V2, QRN_HANDLE_BLOCK *, u32)
FAILS(QRN_LoadModel_V2, const QRN_LOAD_MODEL_PARAM *, u32, QRN_MODEL_BLOCK *, u32)
FAILS(QRN_UnloadModel_V2, QRN_MODEL_BLOCK *, u32)
FAILS(QRN_Create_V2, const QRN_CREATE_PARAM *, u32, QRN_MODEL_BLOCK *, u32)
FAILS(QRN_Destroy_V2, QRN_MODEL_BLOCK *, u32)
FAILS(QRN_SetCallback_V2, u32, const QRN_CALLBACK_PARAM *, u32)
FAILS(QRN_SetConfig_V2, u32, const QRN_CONFIG_PARAM *, u32)
FAILS(QRN_GetConfig_V2, u32, const QRN_CONFIG_PARAM *, u32)
FAILS(QRN_System_SetConfig_V2, u32, u32, const QRN_LOG_CFG *, u32)
FAILS(QRN_System_GetConfig_V2, u32, u32, QRN_LOG_CFG *, u32)
FAILS(QRN_InputData_V2, u32, QRN_INPUT_PACKAGE *, u32)
FAILS(QRN_SubFunction_V2, u32, QRN_INPUT_PACKAGE *, u32, void **, void **)
FAILS(QRN_package_ReleasePackage_V2, void *)
void *QRN_GetDataPtrFromPkg_V2(void *, u32)
{
    return nullptr;
}
FAILS(QRN_Package_GetState_V2, void *)
FAILS(QRN_ZVA_GetDeserialData_V2, void *, const void *, u32, void *, u32)
FAILS(MemPoolObjInit_V2, u32, u32, u32, void **)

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
