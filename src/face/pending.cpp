// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "face/dfr_depth.h"
#include "face/dfr_drv.h"
#include "face/dfr_hal.h"
#include "face/dfr_match.h"
#include "face/dfr_shell.h"
#include "face/library/face_compare.h"
#include "face/library/face_pool.h"
#include "face/library/jpeg_face_data.h"
#include "face/pictures/conversion.h"
#include "face/pictures/modelling.h"
#include "face/stages/detection.h"
#include "face/stages/engine_output.h"
#include "face/stages/liveness.h"
#include "face/stages/recognition.h"
#include "face/stages/snapshot.h"

LOG_SOURCE("DSP", "pending");

#define HAS_NO_THREAD(entry)                                                                       \
    void *entry(void *)                                                                            \
    {                                                                                              \
        return nullptr;                                                                            \
    }

// --- Face library and JPEG segments --------------------------------------------------------------

REFUSES(DfrHal_BaseCnt, FACE_POOL_ACCESS *)
REFUSES(DfrHal_FaceAddModel, const FACE_POOL_MODEL_REQ *)
REFUSES(DfrHal_FaceDelModel, const FACE_POOL_MODEL_REQ *)
REFUSES(DfrHal_FaceQueModel, const FACE_POOL_MODEL_REQ *)
REFUSES(DfrHal_CheckModel, const void *, u32, u32 *)
REFUSES(DfrHal_Compare, const void *, const void *, u32, float *)
REFUSES(DfrHal_Compare1VN, FACE_POOL_1VN_REQ *)
ACCEPTS(dsp::registerFlushedPool)
ACCEPTS(Dfr_addDevInfo, const void *, const void *, u16, u16)

u32 DfrHal_ModelCapacity()
{
    return 0;
}

bool dsp::isPoolEnabled()
{
    return false;
}

u32 dsp::flushedPoolLength(u32)
{
    return 0;
}

u32 Dfr_addCOM2JPEG(const DFR_FD_INFO *, const DFR_BM_INFO *, const void *, DFR_COM_PICTURE *)
{
    return DFR_COM_INVALID;
}

u32 Dfr_getJPEGCOMdata(const u8 *, const u32 *, DFR_FD_INFO *, DFR_BM_INFO *, void *)
{
    return DFR_COM_NONE;
}

// --- Pairing of visible and infrared faces -------------------------------------------------------

ACCEPTS(Dfr_CablicCreate)
ACCEPTS(Dfr_CablicInit, u32)
REFUSES(Dfr_CablicParam, const DFR_CALIB_PARAM *)
ACCEPTS(Dfr_CablicResolution, u32, u32)
FINDS_NOTHING(Dfr_CablicJudge, u32 *)
REFUSES(Dfr_CablicGetVersion, DfrFrVersion *)
ACCEPTS(Dfr_CablicParamSave)
FINDS_NOTHING(Dfr_CablicMatch, const DfrFaceRec *, const DfrFaceRec *, i32 *)
FINDS_NOTHING(Dfr_CablicRectReserve, const NORM_RECT *, NORM_RECT *, i32)
FINDS_NOTHING(Dfr_CablicReserve, const DfrFaceRec *, DfrFaceRec *, i32)
FINDS_NOTHING(Dfr_CablicEngProcess, FACE_PROJ_INPUT *, FACE_PROJ_OUTPUT *)
ACCEPTS(Dfr_CablicEngControl, u32)

// --- Stages --------------------------------------------------------------------------------------

HAS_NO_THREAD(Dfr_drvMainFdThread)
HAS_NO_THREAD(Dfr_drvCallBackFdThread)
HAS_NO_THREAD(Dfr_drvBmThread)
HAS_NO_THREAD(Dfr_drvCallBack1vNThread)
HAS_NO_THREAD(Dfr_drvParallelThread)
HAS_NO_THREAD(Dfr_drvEncThread)
REFUSES(Dfr_drvCbMainOutput, u32, DfrEngBuffer *, const DFR_ENG_RESULT *)
REFUSES(Dfr_drvImageEnc, const SAL_FRAME_BUF *, u8 *, u32 *)

i32 Dfr_askGetFacePrm(DFR_FACE_PRM *prm)
{
    if (prm)
        *prm = {};
    return 0;
}

// --- Debug commands for live faces ---------------------------------------------------------------

REFUSES(Dfr_drvProcProcess, char *)
void Dfr_drvHelpInfo()
{
}
void Dfr_drvBuffStatusTofile(FILE *)
{
}

// --- Pictures ------------------------------------------------------------------------------------

REFUSES(Dfr_ImageBuildModel, BmRequest *)
ACCEPTS(Dfr_drvImageBmDeInit)
REFUSES(Dfr_ImageCallBackProc, u32, u8 *, u32 *)
ACCEPTS(Dfr_imageBmInfo)
REFUSES(Dfr_ImageJpegScale, JPG_SCALE_PRM *)
REFUSES(Dfr_ImageGetBMP24ToJpeg, BMP_TO_JPEG_PRM *)
REFUSES(Dfr_imageProcProcess, char *)
void Dfr_imageHelpInfo()
{
}

// --- Depth ---------------------------------------------------------------------------------------

ACCEPTS(Dfr_DepthCreate)
REFUSES(Dfr_DepthParam, const DFR_CALIB_PARAM *)
ACCEPTS(Dfr_DepthResolution, u32, u32)
FINDS_NOTHING(Dfr_DepthProc, const NORM_RECT *, const SAL_VideoPoint *, const NORM_RECT *,
              const SAL_VideoPoint *, float *)
