// The decoders of host streams: their life, and the way of a coded frame.
#include "playback/vdec_drv.h"

#include "dsp/codec.h"
#include "dsp/decode.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "playback/vdec_decoder.h"
#include "system/callback.h"

LOG_SOURCE("DSP_VDEC", "vdec_drv");

VDEC_DRV_STATUS g_stVdecDrvStatus;
VDEC_PLAT_DEC dsp::decoders[VDEC_DRV_MAX_CHN];

namespace {

constexpr u32 maxSide = 1920;
constexpr u32 threadPriority = 40; // above the middle
constexpr u32 capSent = 0xFFFFFFFF;

// Raised before use, so the first session is 1 and 0 remains free to mean stopped.
std::atomic<u32> sessions;

/** A created decoder for a command; a refusal is logged. */
VDEC_PLAT_DEC *requireDecoder(u32 chan)
{
    if (chan >= VDEC_DRV_MAX_CHN) {
        LOG_ERROR("!!! uiChn:%d", chan);
        return nullptr;
    }
    VDEC_PLAT_DEC *plat = dsp::findDecoder(chan);
    if (!plat)
        LOG_ERROR("Vdec Chn %d is unUsed !!!", chan);
    return plat;
}

// Builds the decoder in the order of its needs: the channel of the unit, the descriptors for its
// pictures, then the thread that fills them. If one of the later two fails, the channel is deleted
// again.
i32 Vdec_drvPlatCreateDecoder(VDEC_PLAT_DEC &plat)
{
    const VDEC_HAL_PRM prm = {.reserved = 0,
                              .maxWidth = maxSide,
                              .maxHeight = maxSide,
                              .decType = VIDEO_ENC_TYPE_H264,
                              .chan = plat.chan};
    plat.halChn = Vdec_halCreateChn(&prm);
    if (!plat.halChn) {
        LOG_ERROR("Vdec_halCreate Error.");
        return -1;
    }
    if (Vdec_drvPlatCreateFrames(&plat) == 0) {
        // Parked before it starts, so the thread does not run until Vdec_drvPlatStartDecoder wakes
        // it.
        plat.thread.park();
        if (plat.thread.start(Vdec_drvPlatDecThrMain, &plat,
                              {.priority = dsp::middlePriority() + threadPriority}) == 0) {
            LOG_INFO("Vdec Decoder Create SUC !!!");
            return 0;
        }
    }
    Vdec_halDeleteChn(plat.halChn);
    return -1;
}

i32 Vdec_drvPlatStartDecoder(VDEC_PLAT_DEC &plat)
{
    if (plat.started) {
        LOG_INFO("VDEC chn %d Plat Has Been Started, task is End %d !!!", plat.chan, 0);
        return 0;
    }
    LOG_INFO("VDEC chn %d Plat Start ... !!!", plat.chan);
    // The unit runs before the thread is woken. If it refuses, started stays 0 and the next start
    // tries again.
    if (Vdec_halStartChn(plat.halChn) != 0) {
        LOG_ERROR("VDEC chn %d Plat Start Error !!!", plat.chan);
        return -1;
    }
    u64 now = 0;
    SAL_getCurrentTimeUs(&now);
    plat.rate.restart(now);
    plat.started = 1;
    // Lets Vdec_drvRebuildDecoder take this decoder for the first frame as it is, without another
    // stop and start.
    plat.isFresh = 1;
    plat.thread.wake();
    LOG_INFO("VDEC chn %d Plat Start SUC !!!", plat.chan);
    return 0;
}

i32 Vdec_drvPlatStopDecoder(VDEC_PLAT_DEC &plat)
{
    if (!plat.started) {
        LOG_INFO("VDEC chn %d Plat Has Been Stopped !!!", plat.chan);
        return 0;
    }
    plat.started = 0;
    // The thread has to be parked before the pictures are cleared, because it also moves
    // descriptors between the queues.
    plat.thread.park();
    Vdec_halClearVdecFrame(plat.halChn);
    Vdec_drvPlatClearBuff(&plat);
    LOG_INFO("VDEC chn %d Plat Stop ... !!!", plat.chan);
    // The decoder already counts as stopped here, so after a failure a second stop answers 0
    // without asking the unit again.
    if (Vdec_halStopChn(plat.halChn) != 0) {
        LOG_ERROR("VDEC chn %d Plat Stop Error !!!", plat.chan);
        return -1;
    }
    LOG_INFO("VDEC %d Plat Stop SUC !!!", plat.chan);
    return 0;
}

/** Tells the host the size of the pictures, once it is sure. */
void Vdec_drvJpegCallBak(VDEC_PLAT_DEC &plat, const SAL_FRAME_BUF &frame)
{
    constexpr u32 sureFrames = 3;
    if (plat.capEnable != 1 || ++plat.capFrames < sureFrames)
        return;
    plat.capFrames = 0;
    // Set before the event goes out, so that a host which answers with Vdec_drvSetCapEn gets its
    // new request kept. As the value is not 1, the event is not repeated by itself.
    plat.capEnable = capSent;
    LOG_INFO("STREAM_ELEMENT_DEC_CAP_INFO chan %d", plat.chan);
    DSP_CB_INFO info = {};
    info.channel = plat.chan;
    info.type = STREAM_ELEMENT_DEC_CAP_INFO;
    DEC_CAP_INFO size = {frame.width, frame.height};
    SystemPrm_cbFunProc(&info, &size, sizeof(size));
}

/** Another codec or size needs a fresh decoder. */
i32 Vdec_drvRebuildDecoder(VDEC_PLAT_DEC &plat, const SAL_FRAME_BUF &frame, u32 kind)
{
    VDEC_DRV_OBJ &obj = g_stVdecDrvStatus.obj[plat.chan];
    if (plat.started && obj.decKind == kind && plat.width == frame.width &&
        plat.height == frame.height)
        return 0;
    // A second start takes 200 ms, in which the first pictures of a film pile up and are lost.
    const bool isReady = plat.started && plat.isFresh;
    // Uses the inner stop and start, which leave the session alone, so the frame that caused this
    // still belongs to the current one. It also starts a decoder whose last restart failed.
    if (!isReady && (Vdec_drvPlatStopDecoder(plat) != 0 || Vdec_drvPlatStartDecoder(plat) != 0))
        return -1;
    // Noted only after success. A failed restart leaves started at 0, so the next frame comes
    // through here again.
    plat.width = frame.width;
    plat.height = frame.height;
    obj.decKind = kind;
    obj.built = 1;
    LOG_INFO("Vdec Decoder Created<%d>  Suc, Type %x !!!", obj.built, kind);
    return 0;
}

i32 Vdec_drvDecodeBitsData(VDEC_PLAT_DEC &plat, const SAL_FRAME_BUF &frame)
{
    if (!frame.virAddr[0] || frame.bufLen == 0) {
        LOG_ERROR("Data is ERROR, Addr is NULL or Size is ZERO, size %d !!!", frame.bufLen);
        return -1;
    }
    u32 kind = Vdec_halGetDecoderAbility(frame.dataFormat);
    if (kind == 0)
        return -1;
    if (frame.width == 0 || frame.height == 0) {
        LOG_ERROR("input error!!!!");
        return -1;
    }
    // The callback below can stop the channel, and even start it again. A stop and a start turn
    // session 4 into 5, and the frame from before is dropped with 0 rather than decoded into the
    // new session.
    u32 session = plat.session;
    Vdec_drvJpegCallBak(plat, frame);
    if (session == 0 || plat.session != session) // the host has answered with a stop
        return 0;
    if (Vdec_drvRebuildDecoder(plat, frame, kind) != 0) {
        LOG_ERROR("Vdec Rebuild Decoder Chn %d Failed !!!", plat.chan);
        return -1;
    }
    // From the first frame on, another codec or size needs a real restart.
    plat.isFresh = 0;
    if (Vdec_halProc(plat.halChn, &frame) != 0) {
        LOG_ERROR("Vdec Send Bits to Decoder %d Failed !!!", plat.chan);
        return -1;
    }
    return 0;
}

} // namespace

VDEC_PLAT_DEC *dsp::findDecoder(u32 chan)
{
    return chan < VDEC_DRV_MAX_CHN && decoders[chan].created ? &decoders[chan] : nullptr;
}

i32 Vdec_drvCreate(u32 chan)
{
    if (chan >= VDEC_DRV_MAX_CHN) {
        LOG_ERROR("Vdec obj index(%u) error !!!", chan);
        return -1;
    }
    VDEC_PLAT_DEC &plat = dsp::decoders[chan];
    if (plat.created)
        return 0;
    plat.chan = chan;
    if (Vdec_drvPlatCreateDecoder(plat) != 0)
        return -1;
    // The rest of the record is filled in before created is set, because findDecoder gives it out
    // from then on.
    FrmCtrl_drvInit(chan, &plat.frmCtrl);
    g_stVdecDrvStatus.obj[chan] = {.built = 1, .decKind = VDEC_KIND_PLAT_H264, .chan = chan};
    g_stVdecDrvStatus.objCnt++;
    plat.created = 1;
    return 0;
}

i32 Vdec_drvDelete(u32 chan)
{
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    // A decoder that does not stop is not deleted: it stays created, and the call can be repeated.
    if (!plat || Vdec_drvStop(chan) != 0)
        return -1;
    // The thread ends before the channel that it works with is deleted.
    plat->thread.stop();
    if (Vdec_halDeleteChn(plat->halChn) != 0) {
        LOG_ERROR("Vdec_halDelete Error.");
        return -1;
    }
    // Displays may still have pictures: the descriptors stay for the next decoder.
    plat->created = 0;
    // No frame has a size of 0, so the first one for the next decoder never passes for the same
    // film.
    plat->width = plat->height = 0;
    g_stVdecDrvStatus.obj[chan] = {.built = 0, .decKind = 0, .chan = chan};
    g_stVdecDrvStatus.objCnt--;
    LOG_INFO("Vdec Plat Decoder Delete SUC !!!");
    return 0;
}

i32 Vdec_drvStart(u32 chan)
{
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    if (!plat || Vdec_drvPlatStartDecoder(*plat) != 0)
        return -1;
    // Starting a running channel keeps its session, so a frame that is on its way is not dropped
    // as an old one.
    if (plat->session == 0)
        plat->session = ++sessions;
    return 0;
}

i32 Vdec_drvStop(u32 chan)
{
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    if (!plat)
        return -1;
    // With session 0, Vdec_drvDecodeBitsData drops frames until the next start, and notices a stop
    // that came from within its own callback.
    plat->session = 0;
    return Vdec_drvPlatStopDecoder(*plat);
}

i32 Vdec_drvProc(u32 chan, const SAL_FRAME_BUF *frame)
{
    if (!frame) {
        LOG_ERROR("!!!Vdec proc input pFrameIn is null ");
        return -1;
    }
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    if (!plat)
        return -1;
    // The frame is saved before it is decoded, so the file also has frames that the decoder
    // refuses. A failed save ends the call.
    if (Vdec_drvSaveH264Stream(chan, frame) != 0) {
        LOG_ERROR("Save Stream Error.");
        return -1;
    }
    if (Vdec_drvDecodeBitsData(*plat, *frame) != 0) {
        LOG_ERROR("Vdec_drvDecodeBitsData Failed !!!\n");
        return -1;
    }
    return 0;
}

i32 Vdec_drvSetDecodeMode(u32 chan, u32 mode)
{
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    if (!plat)
        return -1;
    plat->decodeMode = mode;
    return 0;
}

i32 Vdec_drvSetFrmInfo(u32 chan, u32 frames, u32 time)
{
    // The pair is made in any case, but without a decoder it is not used and the answer is -1.
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    const u32 pair[] = {frames, time};
    return plat ? FrmCtrl_drvSetFrmInfo(&plat->frmCtrl, pair) : -1;
}

i32 Vdec_drvSetCapEn(u32 chan)
{
    VDEC_PLAT_DEC *plat = requireDecoder(chan);
    if (!plat)
        return -1;
    plat->capEnable = 1;
    return 0;
}
