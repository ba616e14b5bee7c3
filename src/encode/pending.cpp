// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"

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
