// Answers for modules that the library does not have yet, so that the others start and run:
// start-up succeeds, host commands fail, look-ups find nothing. A module that arrives deletes its
// lines here.
#include "analytics/cd_drv.h"
#include "analytics/md_drv.h"
#include "analytics/md_tsk.h"
#include "analytics/qr_drv.h"
#include "audio/audio_proc.h"
#include "audio/audio_tips.h"
#include "audio/audio_tsk.h"
#include "display/disp_drv.h"
#include "display/disp_proc.h"
#include "display/disp_tsk.h"
#include "display/fb_drv.h"
#include "encode/fb_osd.h"
#include "encode/jpeg_tsk.h"
#include "encode/osd_tsk.h"
#include "encode/venc_pic.h"
#include "encode/venc_proc.h"
#include "encode/venc_usb.h"
#include "face/dfr_depth.h"
#include "face/dfr_drv.h"
#include "face/dfr_match.h"
#include "face/dfr_proc.h"
#include "face/dfr_tsk.h"
#include "pack/cipher_drv.h"
#include "pack/cipher_tsk.h"
#include "pack/mp4_muxer.h"
#include "pack/vca_venc.h"
#include "platform/log.h"
#include "playback/vdec_tsk.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_kws.h"
#include "speech/audio_lasr.h"
#include "vproc/eif_drv.h"
#include "vproc/eif_tsk.h"
#include "vproc/zorflow_tsk.h"

LOG_SOURCE("DSP", "pending");

// Initialisers, locks and their opposites, and settings that a module passes on on its own account.
#define ACCEPTS(function, ...)                                                                     \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return 0;                                                                                  \
    }

// Commands: nothing is reported as done that was not.
#define REFUSES(function, ...)                                                                     \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        LOG_ERROR("not available");                                                                \
        return -1;                                                                                 \
    }

#define FINDS_NOTHING(function, ...)                                                               \
    i32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return -1;                                                                                 \
    }

#define HAS_NO_SHELL(process, help, keywords)                                                      \
    REFUSES(process, char *)                                                                       \
    void help()                                                                                    \
    {                                                                                              \
    }                                                                                              \
    const char *keywords()                                                                         \
    {                                                                                              \
        return nullptr;                                                                            \
    }

// --- Fusion, frame lending -----------------------------------------------------------------------

ACCEPTS(Eif_tskInit)
REFUSES(CmdProc_eifCmdProc, u32, u32, void *)
FINDS_NOTHING(Eif_drvGetFrame, u32, LATEST_FRAME_REF *)
ACCEPTS(Eif_drvPutFrame, u32, const LATEST_FRAME_REF *)
ACCEPTS(Eif_drvVencSetDupHandle, DUP_CHAN_HANDLE *)
HAS_NO_SHELL(Eif_drvProcProcess, Eif_drvHelpInfo, Eif_tskGetFuncitonList)

ACCEPTS(ZorFlow_tskInit)
REFUSES(FUN_HOST_CMD_ZORFLOW_GET_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
REFUSES(FUN_HOST_CMD_ZORFLOW_PUT_YUV, u32, u32, DUZADAVO_VIDEO_FRAME *)
HAS_NO_SHELL(Zorflow_drvProcProcess, Zorflow_drvHelpInfo, Zorflow_tskGetFuncitonList)

// --- Faces ---------------------------------------------------------------------------------------

ACCEPTS(Dfr_tskInit)
ACCEPTS(Dfr_tskDeInit)
ACCEPTS(Dfr_CablicCreate)
ACCEPTS(Dfr_CablicInit, u32)
ACCEPTS(Dfr_DepthCreate)
ACCEPTS(Dfr_drvSetRotation, u32)
REFUSES(Dfr_CablicParam, const DFR_CALIB_PARAM *)
REFUSES(Dfr_DepthParam, const DFR_CALIB_PARAM *)
REFUSES(Dfr_drvSolidSetPrm, u32, u32, u32)
REFUSES(Dfr_tskCmdProc, u32, u32, void *)
HAS_NO_SHELL(Dfr_drvProcProcess, Dfr_drvHelpInfo, Dfr_tskGetFuncitonList)
HAS_NO_SHELL(Dfr_imageProcProcess, Dfr_imageHelpInfo, Dfr_tskGetBmFuncitonList)
void Dfr_drvBuffStatusTofile(FILE *)
{
}

// --- Display -------------------------------------------------------------------------------------

ACCEPTS(Disp_tskModuleInit)
FINDS_NOTHING(Disp_tskCheckDevIllegal, u32)
FINDS_NOTHING(Fb_drvCheckFbIllegal, u32)
REFUSES(Disp_tskInit, u32)
REFUSES(Disp_tskSetViDisp, u32, DISP_SRC_PRM *)
REFUSES(Disp_tskSetVdecDisp, u32, DISP_SRC_PRM *)
REFUSES(Disp_tskSetNosignalDisp, u32, void *)
REFUSES(Disp_drvStart, u32, void *)
REFUSES(Disp_drvStop, u32, void *)
REFUSES(Disp_drvSetVideoRoi, u32, DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRegion, u32, DISP_CROP_PRM *)
REFUSES(Disp_drvSetVideoRotate, u32, void *)
REFUSES(Disp_drvSetVideoMirror, u32, DISP_MIRROR_PRM *)
REFUSES(Disp_drvDrawCorner, u32, void *)
REFUSES(Disp_drvSetVideoOutCsc, u32, void *)
REFUSES(Disp_drvSetVideoOut, u32, void *)
REFUSES(Disp_drvSetDispPtz, u32, void *)
REFUSES(Disp_drvSetFbe, u32, void *)
REFUSES(Disp_drvSetThermoPrm, u32, void *)
REFUSES(Fb_drvMmap, u32, void *)
REFUSES(Fb_drvUmap, u32)
REFUSES(Fb_drvFresh, u32, void *)
REFUSES(Fb_drvSnap, u32)
HAS_NO_SHELL(Disp_drvProcProcess, Disp_drvHelpInfo, Disp_tskGetFuncitonList)
HAS_NO_SHELL(Fb_hal_drvProcProcess, Fb_hal_drvHelpInfo, Fb_hal_drvGetFuncitonList)
void Disp_drvStatusInfoToFile(FILE *)
{
}

// --- Stream encryption ---------------------------------------------------------------------------

ACCEPTS(Cipher_tskInit)
REFUSES(CmdProc_cipherCmdProc, u32, u32, void *)
ACCEPTS(Cipher_drvGetState, u32)
FINDS_NOTHING(Cipher_drvGetEmptyStreamData, u32, CIPHER_STREAM_SLOT **)
FINDS_NOTHING(Cipher_drvPutFullStreamData, u32, CIPHER_STREAM_SLOT *)
HAS_NO_SHELL(Cipher_drvProcProcess, Cipher_drvHelpInfo, Cipher_tskGetFuncitonList)

ACCEPTS(Vca_vencMakeAlgPackInit)
ACCEPTS(Vca_vencMakeAlgPack, VENC_CHN *)

// --- Encoder, snapshots, overlays ----------------------------------------------------------------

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

// --- Audio, speech, voiceprint -------------------------------------------------------------------

ACCEPTS(Audio_tskInit)
ACCEPTS(Audio_CmdSetPrm, u32, u32, void *)
ACCEPTS(Audio_drvProcTipsGetCbInfo, const DSP_CB_INFO *)
ACCEPTS(Audio_kwsSetSupport)
ACCEPTS(Audio_lasrSetSupport)
ACCEPTS(Audio_DvprSetSupport)
REFUSES(FUN_HOST_CMD_TEST, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AUDIO_LOOPBACK, u32, void *)
REFUSES(FUN_HOST_CMD_SET_TALKBACK, u32, void *)
REFUSES(FUN_HOST_CMD_START_AUDIO_PLAY_BACK, u32, void *)
REFUSES(FUN_HOST_CMD_STOP_AUDIO_PLAY_BACK, u32, void *)
REFUSES(FUN_HOST_CMD_START_AUDIO_RECORD, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AI_VOLUME, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AO_VOLUME, u32, void *)
REFUSES(FUN_HOST_CMD_SET_MANAGE_TALKTO_RESIDENT, u32, void *)
REFUSES(FUN_HOST_CMD_SET_DOOR_TALKTO_RESIDENT, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AI_VOLUMETEST, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AO_VOLUMETEST, u32, void *)
REFUSES(FUN_HOST_CMD_SET_TTS_PARAM, u32, void *)
REFUSES(FUN_HOST_CMD_START_SPEECH_RECOG)
REFUSES(FUN_HOST_CMD_SET_SPEECH_RECOG_PARAM, void *)
REFUSES(FUN_HOST_CMD_STOP_SPEECH_RECOG)
REFUSES(FUN_HOST_CMD_START_DVPR_REGIST, void *)
REFUSES(FUN_HOST_CMD_STOP_DVPR_REGIST)
REFUSES(FUN_HOST_CMD_START_DVPR_RECOG, void *)
REFUSES(FUN_HOST_CMD_SET_DVPR_REGISTER_PRM, void *)
REFUSES(FUN_HOST_CMD_STOP_DVPR_RECOG)
REFUSES(FUN_HOST_CMD_DVPR_MODEL_COMPARE, void *)
REFUSES(FUN_HOST_CMD_SET_DVPR_KEYWORD, void *)
REFUSES(FUN_HOST_CMD_START_DVPR_DATA_IMPORT_REGIST, void *)
REFUSES(FUN_HOST_CMD_DVPR_MODEL_CHECK, void *)
REFUSES(FUN_HOST_CMD_DVPR_GET_VERSION, void *)
REFUSES(FUN_HOST_CMD_SET_DVPR_REGIST_REST)
REFUSES(FUN_HOST_CMD_START_AUDIO_MIX, u32, void *)
REFUSES(FUN_HOST_CMD_STOP_AUDIO_MIX, u32, void *)
REFUSES(FUN_HOST_CMD_START_AUDIO_BROADCAST, u32, void *)
REFUSES(FUN_HOST_CMD_STOP_AUDIO_BROADCAST, u32, void *)
REFUSES(FUN_HOST_CMD_SET_AMER_PARAM, u32, void *)
HAS_NO_SHELL(Audio_drvProcProcess, Audio_drvHelpInfo, Audio_tskGetFuncitonList)
HAS_NO_SHELL(Audio_DvprProcProcess, Audio_DvprHelpInfo, Audio_DvprGetFuncitonList)
HAS_NO_SHELL(Audio_SpeehRecProcProcess, Audio_SpeehRecHelpInfo, Audio_SpeehRecGetFuncitonList)
void Audio_drvStatusInfoToFile(FILE *)
{
}

// --- Playback of host streams --------------------------------------------------------------------

ACCEPTS(Vdec_tskModuleInit)
REFUSES(Vdec_tskHostDecStart, u32, u32, void *)
REFUSES(Vdec_tskHostDecStop, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransPack, u32, u32, void *)
REFUSES(Vdec_tskHostDecAttri, u32, u32, void *)
REFUSES(Vdec_tskHostDecJpeg, u32, u32, void *)
REFUSES(Vdec_tskHostDecTransToEnc, u32, u32, void *)
REFUSES(Vdec_tskHostDecStreamType, u32, u32, void *)
HAS_NO_SHELL(Vdec_drvProcProcess, Vdec_drvHelpInfo, Vdec_tskGetFuncitonList)

// --- Frame analytics -----------------------------------------------------------------------------

ACCEPTS(Md_tskInit)
ACCEPTS(ZorMd_drvFrmDemuxLock, u32)
ACCEPTS(ZorMd_drvFrmDemuxUnlock, u32)
REFUSES(Md_CmdStart, u32, u32)
REFUSES(Md_CmdStop, u32, u32)
REFUSES(Md_CmdSetPrm, u32, void *)
HAS_NO_SHELL(Md_drvProcProcess, Md_drvHelpInfo, Md_tskGetFuncitonList)
REFUSES(Cd_drvCtrl, u32, void *)

ACCEPTS(Qr_tskInit)
REFUSES(Qr_CmdStart, u32, void *)
REFUSES(Qr_CmdStop, u32, void *)
REFUSES(Qr_CmdStartSaveYUV, u32)
REFUSES(Qr_CmdStoptSaveYUV)
HAS_NO_SHELL(Qr_drvProcProcess, Qr_drvHelpInfo, Qr_tskGetFuncitonList)

// --- MP4 recordings ------------------------------------------------------------------------------

#define RECORDS_NOTHING(function, ...)                                                             \
    u32 function(__VA_ARGS__)                                                                      \
    {                                                                                              \
        return MP4MUX_ERR_UNSUPPORTED;                                                             \
    }

RECORDS_NOTHING(MP4MUX_GetMemSize, MP4MUX_PARAM *)
RECORDS_NOTHING(MP4MUX_Create, MP4MUX_PARAM *, void **)
RECORDS_NOTHING(MP4MUX_Process, void *, MP4MUX_PROC_PARAM *)
RECORDS_NOTHING(MP4MUX_BuildIndex, void *, MP4MUX_INDEX_PARAM *)
RECORDS_NOTHING(MP4MUX_Detroy, void *)
