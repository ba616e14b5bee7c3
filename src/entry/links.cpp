// Passes on what folders tell and ask those above them, whose headers they don't include. Each call
// is declared in the links.h of its folder, or beside the only source that makes it.
#include "capture/links.h"
#include "analytics/md_drv.h"
#include "audio/audio_tips.h"
#include "audio/audio_tsk.h"
#include "dsp/face.h"
#include "encode/links.h"
#include "face/dfr_depth.h"
#include "face/dfr_drv.h"
#include "face/dfr_match.h"
#include "pack/links.h"
#include "platform/media_memory.h"
#include "playback/vdec_tsk.h"
#include "system/callback.h"
#include "vproc/dup_hal.h"
#include "vproc/dup_tsk.h"
#include "vproc/links.h"

// --- Encoder -------------------------------------------------------------------------------------

void dsp::startStreamSound(u32 dev, u32 stream)
{
    Audio_drvStreamStart(dev, stream);
}

void dsp::stopStreamSound(u32 dev, u32 stream)
{
    Audio_drvStreamStop(dev, stream);
}

i32 dsp::packStreamSound(u32 dev, u32 stream, const ENCODER_PARAM *prm)
{
    return Audio_CmdSetPrm(dev, stream, prm);
}

// --- Image fusion --------------------------------------------------------------------------------

bool dsp::isLivenessByLibrary()
{
    return Dfr_drvGetSolidType() == DFR_LD_LIBRARY;
}

// --- Cameras -------------------------------------------------------------------------------------

i32 dsp::mirrorPictures(u32 chan, u32 mirror)
{
    return DUP_setInMirror(chan, mirror);
}

i32 dsp::tellWdrMode(u32 chan, u32 wdrMode)
{
    return Dup_halSetWdrMode(chan, wdrMode);
}

i32 dsp::holdMotionDetection(u32 chan)
{
    return ZorMd_drvFrmDemuxLock(chan);
}

i32 dsp::releaseMotionDetection(u32 chan)
{
    return ZorMd_drvFrmDemuxUnlock(chan);
}

void dsp::prepareFacePairing()
{
    Dfr_CablicCreate();
    Dfr_DepthCreate();
}

i32 dsp::calibrateFacePairs(const DFR_CALIB_PARAM *calib)
{
    return Dfr_CablicParam(calib);
}

i32 dsp::calibrateFaceDistance(const DFR_CALIB_PARAM *calib)
{
    return Dfr_DepthParam(calib);
}

void dsp::tellLensType(u32 afType)
{
    Dfr_CablicInit(afType);
}

i32 dsp::tellRotation(u32 rotation)
{
    return Dfr_drvSetRotation(rotation);
}

// --- Encryption ----------------------------------------------------------------------------------

i32 dsp::openHostStream(u32 chan, CIPHER_DEC_START_PRM *prm)
{
    return Vdec_tskModuleCreate(chan, prm);
}

i32 dsp::encipherHostStream(u32 chan, u32 on)
{
    return Vdec_tskEncryptCtrl(chan, on);
}

i32 dsp::runHostStream(u32 chan, u32 run)
{
    return Vdec_tskDemuxCtrl(chan, run);
}

i32 dsp::resetHostStream(u32 chan)
{
    return Vdec_tskDemuxreset(chan);
}

// --- Events and errors ---------------------------------------------------------------------------

void dsp::countForPrompts(const DSP_CB_INFO &info)
{
    Audio_drvProcTipsGetCbInfo(&info);
}

void dsp::reportMemoryError()
{
    SystemPrm_cbCacheError(0);
}
