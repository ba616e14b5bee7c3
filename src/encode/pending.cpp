// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "encode/fb_osd.h"
#include "encode/jpeg_tsk.h"
#include "encode/osd_tsk.h"
#include "encode/venc_pic.h"
#include "encode/venc_shell.h"
#include "encode/venc_usb.h"

LOG_SOURCE("DSP", "pending");

REFUSES(Venc_drvSetInsertPic, VENC_CHN *, const VENC_USER_PIC *)
REFUSES(Venc_drvInsertUserPic, u32, u32, VENC_CHN *, u32)
REFUSES(Venc_drvFusionCreate, VENC_CHN *, const VENC_CHN_PRM *)
REFUSES(Venc_drvDecPicAndFusion, VENC_CHN *, const VENC_FUSION_PIC *, u32, u32, u32)
REFUSES(Venc_CmdStartUsb, u32, u32, USB_ENC_POOL_PARA *)
REFUSES(Venc_CmdStopUsb, u32, u32, USB_ENC_POOL_PARA *)
REFUSES(Venc_drvProcProcess, char *)
void Venc_drvHelpInfo()
{
}
void Venc_drvStatusInfoToFile(FILE *)
{
}
USB_ENC_POOL_PARA *Venc_GetUsbInitPara()
{
    return nullptr;
}

ACCEPTS(Jpeg_tskInit)
ACCEPTS(Jpeg_tskDeInit)
REFUSES(JPEG_CmdStart, u32, void *)
REFUSES(JPEG_CmdStop, u32)
REFUSES(JPEG_CmdSetPrm, u32, void *)
HAS_NO_SHELL(Jpeg_drvProcProcess, Jpeg_drvHelpInfo, Jenc_tskGetFuncitonList)

ACCEPTS(InitOsd)
REFUSES(CmdProc_osdCmdProc, u32, u32, void *)
void FbOsdGetCbFuncInfo(void *, u32)
{
}
