// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "display/disp_dec_drv.h"
#include "display/disp_dev.h"
#include "display/disp_draw_drv.h"
#include "display/disp_dup_drv.h"
#include "display/disp_eif_drv.h"
#include "display/disp_fbe.h"
#include "display/disp_nosignal_drv.h"
#include "display/disp_thermo_drv.h"
#include "display/ptz_drv.h"

LOG_SOURCE("DSP", "pending");

// --- Sources -------------------------------------------------------------------------------------

FINDS_NOTHING(Disp_drvAskHandleVdec, DISP_CHN *, u32)
ACCEPTS(Disp_drvPutVdec, DISP_CHN *)
FINDS_NOTHING(Disp_drvSetChnVdec, DISP_CHN *)
FINDS_NOTHING(Disp_halBindVdec, DISP_CHN *)
ACCEPTS(Disp_halUnBindVdec, DISP_CHN *)
FINDS_NOTHING(Disp_drvGetLastDevNoVdec, const DISP_CHN *)
FINDS_NOTHING(Disp_drvModeProcessVdec, DISP_CHN *)

FINDS_NOTHING(Disp_drvAskHandleDup, DISP_CHN *, u32)
ACCEPTS(Disp_drvPutDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvSetChnDup, DISP_CHN *)
FINDS_NOTHING(Disp_halBindDup, DISP_CHN *)
ACCEPTS(Disp_halUnBindDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvGetLastDevNoDup, const DISP_CHN *)
FINDS_NOTHING(Disp_drvNormalQueueProcessDup, DISP_CHN *)
FINDS_NOTHING(Disp_drvNormalBindProcessDup, DISP_CHN *)

DISP_EIF_INFO gDispEifInfo;
ACCEPTS(Disp_drvStartEifJob)
ACCEPTS(Disp_drvEndEifJob)
ACCEPTS(Disp_drvSetJobPrm, u32)
FINDS_NOTHING(Disp_drvEifIsStarted, const DISP_CHN *)

REFUSES(Disp_drvSetThermoPrm, u32, const DISP_THERMO_PRM *)
REFUSES(Disp_drvSetNoSignalDisp, u32, u32, const DISP_NOSIGNAL_PRM *)
REFUSES(Disp_drvFbeSetDebugRoi, u32, float, float)

// --- Faces ---------------------------------------------------------------------------------------

ACCEPTS(Disp_drvDrawAIContent, DISP_CHN *)
REFUSES(Disp_drvDrawCorner, u32, const void *)
ACCEPTS(dsp::hideFaces, DISP_CHN &)
FINDS_NOTHING(PTZ_drvGetHandle, DISP_CHN *)
FINDS_NOTHING(PTZ_drvProcess, DISP_CHN *)
