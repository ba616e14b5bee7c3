// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "encode/fb_osd.h"
#include "encode/osd_drv.h"
#include "encode/osd_tsk.h"
#include "encode/overlay/osd_hal.h"
#include "encode/venc_pic.h"
#include "encode/venc_shell.h"
#include "encode/venc_usb.h"

LOG_SOURCE("DSP", "pending");

// --- Pictures of the host ----------------------------------------------------------------------

REFUSES(Venc_drvSetInsertPic, VENC_CHN *, const VENC_USER_PIC *)
REFUSES(Venc_drvInsertUserPic, u32, u32, VENC_CHN *, u32)
REFUSES(Venc_drvFusionCreate, VENC_CHN *, const VENC_CHN_PRM *)
REFUSES(Venc_drvDecPicAndFusion, VENC_CHN *, const VENC_FUSION_PIC *, u32, u32, u32)

// --- The USB camera's stream -------------------------------------------------------------------

REFUSES(Venc_CmdStartUsb, u32, u32, USB_ENC_POOL_PARA *)
REFUSES(Venc_CmdStopUsb, u32, u32, USB_ENC_POOL_PARA *)
USB_ENC_POOL_PARA *Venc_GetUsbInitPara()
{
    return nullptr;
}

// --- Debug commands ----------------------------------------------------------------------------

REFUSES(Venc_drvProcProcess, char *)
void Venc_drvHelpInfo()
{
}
void Venc_drvStatusInfoToFile(FILE *)
{
}

// --- Text in the picture -----------------------------------------------------------------------

ACCEPTS(InitOsd)
REFUSES(CmdProc_osdCmdProc, u32, u32, void *)
REFUSES(Osd_drvCheckChan, u32, u32, u32 *)
REFUSES(Osd_drvParamSet, u32, u32, const OSD_CHN_PARAM *)
REFUSES(Osd_drvStart, u32)
REFUSES(Osd_drvStop, u32)
REFUSES(Osd_drvUpdateFontLib, const FONT_LIB_INFO_ST_V2 *)
FINDS_NOTHING(JpegOsdRefresh, u32, const SAL_FRAME_BUF *)

ACCEPTS(OSD_halCreat, u32)
FINDS_NOTHING(GetFreeRgnHandle, u32, u32, u32 *)
REFUSES(OSD_halRgnCreate, u32, u32, u32, u32)
FINDS_NOTHING(OSD_halCheckRgnState, u32, u32, u32)
ACCEPTS(OSD_halRgnStop, u32, u32)
ACCEPTS(OSD_halRgnDestroy, u32, u32)
ACCEPTS(OSD_halRgnDeAttach)
REFUSES(OSD_halLocateAdjust, u32, u32, u32, u32, u32, u32, u32, const u16 *)
REFUSES(OSD_halUpdateBmpToRgn, u32, u32, const u16 *, u32, u32)
REFUSES(OSD_halGetRefImg, SAL_FRAME_BUF *)
REFUSES(OSD_halReleaseRefImg, SAL_FRAME_BUF *)

// --- The debug overlay -------------------------------------------------------------------------

REFUSES(FbOsd_tskCreat)
REFUSES(FbOsd_tskSetAttribute, const FBOSD_ATTR *)
ACCEPTS(FbOsd_tskDelete)
void FbOsdGetCbFuncInfo(void *, u32)
{
}
void FbOsdGetFaceNumInfo(u32)
{
}
void FbOsdGetFacePosInfo(const NORM_RECT *)
{
}
