// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "face/dfr_depth.h"
#include "face/dfr_drv.h"
#include "face/dfr_hal.h"
#include "face/dfr_shell.h"
#include "face/pictures/conversion.h"
#include "face/pictures/modelling.h"

LOG_SOURCE("DSP", "pending");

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
