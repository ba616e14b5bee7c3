// The host's encoder commands and what they have set up for each stream.
#include "encode/venc_tsk.h"

#include <algorithm>
#include <memory>

#include "encode/links.h"
#include "encode/sources/venc_pic.h"
#include "encode/sources/venc_source.h"
#include "encode/venc_check.h"
#include "encode/venc_mp4.h"
#include "picture/jdec_drv.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "system/stream_pools.h"

// Carries out the host's encoder commands on one record per camera and stream. A command finds the
// record, takes its lock and then works on the stream's channel. Settings are kept in the record,
// so they can arrive before the stream starts and are handed over by Venc_tskStartEncode. A
// channel is claimed when first needed and stays claimed: stopping deletes only what
// Venc_drvCreate has set up. VENC_TskInit has to run first, since it makes the locks.
LOG_SOURCE("DSP_VENC", "venc_tsk");

VENC_TSK_CTRL gstVencTskCtrl;

namespace {

constexpr u32 infraredCamera = 1;

/** The record of a stream. A refusal is logged with camera and stream. */
VENC_TSK_STREAM *findStream(u32 dev, u32 sub, const char *refusal = "Not enough Chan !!!")
{
    // The limit is devCnt and not the array's size, because VENC_TskInit makes locks only for the
    // cameras below it.
    if (dev < gstVencTskCtrl.devCnt && sub < DSP_STREAM_CNT)
        return &gstVencTskCtrl.streams[dev][sub];
    LOG_ERROR(refusal, dev, sub);
    return nullptr;
}

bool hasNetPool(u32 dev, u32 sub)
{
    // A stream without pools and a ring without an address are refused alike.
    auto pools = dsp::findStreamPools(dev, sub);
    if (pools && pools->net->vAddr)
        return true;
    LOG_ERROR("netPool vAddr is NULL ( DevChan %d SubChan %d )!!!", dev, sub);
    return false;
}

i32 Venc_tskStopMp4Pack(VENC_TSK_STREAM &stream)
{
    // A stream that stands counts as success, which lets VENC_CmdStop be repeated without harm.
    if (!stream.isStarted) {
        LOG_WARN("Venc hasn't started yet !!!");
        return 0;
    }
    if (Venc_drvBackOut(stream.chn, 1) != 0) {
        LOG_ERROR("mp4 Venc_drvBackOut err !!!");
        return -1;
    }
    return 0;
}

/**
 * Some boards encode only one stream of each camera in full size. A stream that stands counts with
 * the size in which it will start.
 */
bool isSecondFullHd(u32 dev, u32 sub, const VENC_CHN_PRM &prm)
{
    // Only the exact size counts: 1920x1080 does, 1280x720 and 2560x1440 do not.
    auto isFullHd = [](const VENC_CHN_PRM &size) {
        return size.width == 1920 && size.height == 1080;
    };
    if (!dsp::streamsOneFullHd() || !isFullHd(prm))
        return false;
    u32 others = 0;
    for (VENC_TSK_STREAM &stream : gstVencTskCtrl.streams[dev]) {
        // Takes the lock of each stream in turn, the asked one included, so the caller must hold
        // none of them. VENC_CmdSetPrm therefore asks before it locks.
        dsp::MutexGuard guard(stream.lock);
        bool isOwn = &stream == &gstVencTskCtrl.streams[dev][sub];
        if (isOwn && stream.isInfrared)
            return false; // the picture is the other camera's
        // The stream's own old size is left out. If the main stream has 1920x1080 and the sub
        // stream asks for it, others becomes 1 and the sub stream is refused; if the main stream
        // asks for its own size again and the rest are smaller, others stays 0.
        others += !isOwn && !stream.isInfrared && isFullHd(stream.prm);
    }
    return others > 0;
}

i32 Venc_tskForceIFrame(VENC_TSK_STREAM &stream)
{
    // Unlike a stop, this is an error on a standing stream, as there is no picture to ask for.
    if (!stream.isStarted) {
        LOG_ERROR("Your must start venc first !!!");
        return -1;
    }
    if (Venc_drvRequestIDR(stream.chn) != 0) {
        LOG_ERROR("Venc_drvRequestIDR Failed!");
        return -1;
    }
    return 0;
}

i32 Venc_tskSetParam(u32 dev, u32 sub, VENC_TSK_STREAM &stream, const VENC_CHN_PRM &prm)
{
    if (dsp::claimVencChannel(dev, sub, stream) != 0)
        return -1;
    // Stored before the channel is touched, so that a stream which stands gets these values at its
    // next start.
    stream.prm = prm;
    LOG_WARN("Dev %d,Chn %d,set w %d,h %d,standard %d,fps %d,gop %d,bpsType %d,bps %d,videoType "
             "%d,quality %d",
             dev, sub, prm.width, prm.height, prm.standard, prm.fps, prm.gop, prm.bpsType, prm.bps,
             prm.videoType, prm.quality);
    if (!stream.isStarted) {
        LOG_WARN("first time set prm with chn not start");
        return 0;
    }
    // Some changes need the encoder built anew, others are made while it runs. Success returns
    // from within the branches, so whatever comes after them handles a failure.
    if (Venc_drvIsNeedRebuild(stream.chn, &prm)) {
        if (Venc_drvRebuild(stream.chn, &prm) == 0)
            return 0;
        LOG_ERROR("Venc_drvRebuild fail!");
    } else {
        if (Venc_drvSwitchPrm(stream.chn, &prm) == 0)
            return 0;
        LOG_ERROR("Venc_drvSwitchPrm Failed, use last prm!!!");
    }
    stream.isStarted = stream.chn->IsTaskRun(); // as before the change, or not at all
    if (!stream.isStarted) {
        // The stream no longer runs, so it gives back its distribution channels here, as a stop
        // would; a later Venc_tskStopEncode returns early and would not do it.
        dsp::returnDupChannels(*stream.chn);
        dsp::stopStreamSound(dev, sub);
    }
    return -1;
}

i32 Venc_tskSetPrivParam(u32 dev, u32 sub, VENC_TSK_STREAM &stream, const VENC_PRIV_PRM &prm)
{
    // Kept even without a channel: Venc_tskStartEncode passes it on before it creates the encoder.
    stream.privPrm = prm;
    if (!stream.isAdded) {
        LOG_WARN("DevChan(%u) SubChan(%u), Chan is not Added!", dev, sub);
        return 0;
    }
    return Venc_drvSetPrivPrm(stream.chn, &prm);
}

} // namespace

i32 VENC_TskInit()
{
    // Both tables are built anew, which zeroes flags and pointers. This has to come before the
    // locks are created, or their handles would be wiped.
    std::construct_at(&gstVencTskCtrl);
    std::ranges::for_each(gstMuxMp4DrvCtrl, [](auto &packers) { std::construct_at(&packers); });
    // The host's camera count is cut to the size of the table, which the loops and findStream rely
    // on.
    gstVencTskCtrl.devCnt = std::min(SystemPrm_getDspInitPara()->uiViChn, VENC_DEV_MAX);
    for (u32 dev = 0; dev < gstVencTskCtrl.devCnt; dev++) {
        for (u32 sub = 0; sub < DSP_STREAM_CNT; sub++) {
            VENC_TSK_STREAM &stream = gstVencTskCtrl.streams[dev][sub];
            if (SAL_mutexCreate(SAL_MUTEX_NORMAL, &stream.lock) != 0 ||
                SAL_mutexCreate(SAL_MUTEX_NORMAL, &gstMuxMp4DrvCtrl[dev][sub].lock) != 0)
                return -1;
            // With defaults in place a stream can be started without a VENC_CmdSetPrm before it.
            Venc_drvSetDefaultPrm(&stream.prm);
        }
    }
    // Comes after the loop, which would otherwise overwrite this size with the default.
    if (dsp::hasUsbCamera()) {
        VENC_CHN_PRM &usb = gstVencTskCtrl.streams[VENC_USB_DEV][MAIN_STREAM_CHN].prm;
        usb.width = USB_CAMERA_WIDTH;
        usb.height = USB_CAMERA_HEIGHT;
    }
    if (Venc_drvInit() != 0) {
        LOG_ERROR("Venc_drvInit err");
        return -1;
    }
    LOG_INFO("VENC Created SUC !!!");
    return 0;
}

i32 dsp::claimVencChannel(u32 dev, u32 sub, VENC_TSK_STREAM &stream)
{
    if (stream.isAdded)
        return 0;
    if (Venc_drvAddChan(dev, sub, &stream.prm, &stream.chn) != 0) {
        LOG_ERROR("Venc_drvAddChan fail!");
        return -1;
    }
    // Set only on success, so a failed claim is tried again by the next command that needs the
    // channel.
    stream.isAdded = 1;
    return 0;
}

i32 Venc_tskStartEncode(u32 dev, u32 sub, VENC_TSK_STREAM *stream)
{
    // isStarted alone is not enough: after a change the encoder may exist and yet receive no
    // pictures. Such a stream is deleted and created again below.
    if (stream->isStarted && stream->chn->isReceiving()) {
        LOG_WARN("Venc has started !!!");
        return 0;
    }
    if (stream->isStarted) // but a change has left it standing
        Venc_drvDelete(stream->chn);
    if (dsp::claimVencChannel(dev, sub, *stream) != 0)
        return -1;
    // A failure here does not keep the stream from starting.
    if (Venc_drvSetPrivPrm(stream->chn, &stream->privPrm) != 0)
        LOG_ERROR("Venc_drvSetPrivPrm Failed!");
    if (Venc_drvCreate(stream->chn, &stream->prm) != 0) {
        LOG_ERROR("Venc Create fail, please check prm");
        // The claimed channel stays with the stream; only the distribution channels go back, so
        // the start can be repeated.
        dsp::returnDupChannels(*stream->chn);
        return -1;
    }
    stream->isStarted = 1;
    return 0;
}

i32 Venc_tskStopEncode(VENC_TSK_STREAM *stream)
{
    if (!stream->isStarted) {
        LOG_WARN("Venc hasn't started yet !!!");
        return 0;
    }
    // On failure isStarted stays set, and a further stop tries the deletion again.
    if (Venc_drvDelete(stream->chn) != 0) {
        LOG_ERROR("Venc Delete fail!");
        return -1;
    }
    dsp::returnDupChannels(*stream->chn);
    stream->isStarted = 0;
    return 0;
}

i32 VENC_CmdStart(u32 dev, u32 sub)
{
    // Boards that stream no video report success, so the host need not tell them apart.
    if (!dsp::streamsVideo()) {
        LOG_WARN("KX9 no need VENC_CmdStart,DevChan:%d SubChan:%d ", dev, sub);
        return 0;
    }
    VENC_TSK_STREAM *stream = findStream(dev, sub);
    if (!stream || !hasNetPool(dev, sub))
        return -1;
    dsp::MutexGuard guard(stream->lock);
    if (Venc_tskStartEncode(dev, sub, stream) != 0) {
        LOG_WARN("Enc Dev %d Chan %d start fail !!!", dev, sub);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chan %d Start Success!", dev, sub);
    return 0;
}

i32 VENC_CmdStop(u32 dev, u32 sub)
{
    if (!dsp::streamsVideo()) {
        LOG_WARN("KX9 no need VENC_CmdStop,DevChan:%d SubChan:%d ", dev, sub);
        return 0;
    }
    VENC_TSK_STREAM *stream = findStream(dev, sub);
    if (!stream)
        return -1;
    dsp::MutexGuard guard(stream->lock);
    // Done while the encoder still exists. A failure is logged, but the stream is stopped all the
    // same.
    if (Venc_tskStopMp4Pack(*stream) != 0)
        LOG_ERROR("Enc Dev %d Chan %d Venc_tskStopMp4Pack err !!!", dev, sub);
    if (Venc_tskStopEncode(stream) != 0) {
        LOG_ERROR("Enc Dev %d Chan %d stop Failed !!!", dev, sub);
        return -1;
    }
    // A stop may come before the stream ever had a channel; the two helpers then return 0 and chn
    // must not be used.
    if (stream->isAdded)
        stream->chn->hasRecordedKey = 0;
    LOG_INFO("Venc Dev %d Chan %d Stop Success!", dev, sub);
    return 0;
}

i32 VENC_CmdForceIFrame(u32 dev, u32 sub)
{
    VENC_TSK_STREAM *stream = findStream(dev, sub);
    if (!stream)
        return -1;
    dsp::MutexGuard guard(stream->lock);
    if (Venc_tskForceIFrame(*stream) != 0) {
        LOG_ERROR("Enc Dev %d Chan %d force I frame Failed !!!", dev, sub);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chan %d Force I Frame Success!", dev, sub);
    return 0;
}

i32 VENC_CmdSetPrm(u32 dev, u32 sub, const ENCODER_PARAM *param)
{
    VENC_TSK_STREAM *stream = findStream(dev, sub);
    if (!stream || !hasNetPool(dev, sub))
        return -1;
    // Checked into a local copy first, so refused parameters leave the record as it was.
    VENC_CHN_PRM prm;
    if (Venc_tskCheckPrm(param, &prm) != 0) {
        LOG_ERROR("ENCODER_PARAM illegal !!!");
        return -1;
    }
    if (isSecondFullHd(dev, sub, prm)) {
        LOG_ERROR("Two Channels 1080p encoding is not supported!");
        return -1;
    }
    dsp::MutexGuard guard(stream->lock);
    if (Venc_tskSetParam(dev, sub, *stream, prm) != 0) {
        LOG_ERROR("Venc Dev %d Chan %d fail!", dev, sub);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chan %d Set Prm Success!", dev, sub);
    return 0;
}

i32 VENC_CmdSetPrivPrm(u32 dev, u32 sub, const VENC_PRIV_PRM *prm)
{
    VENC_TSK_STREAM *stream = findStream(dev, sub, "Not enough Chan, Dev %u Chn %u");
    if (!stream)
        return -1;
    if (!prm) {
        LOG_ERROR("prm is NULL!");
        return -1;
    }
    i32 result;
    // A change of source acts on camera 0's sub stream, whichever valid stream the command names.
    if (prm->type == VENC_PRIV_SOURCE) {
        result = Venc_tskSwitchVisrc(prm->source); // locks the streams that it changes itself
        if (result != 0)
            LOG_ERROR("Venc_tskSwitchVisrc fail!");
    } else {
        dsp::MutexGuard guard(stream->lock);
        result = Venc_tskSetPrivParam(dev, sub, *stream, *prm);
    }
    if (result != 0)
        LOG_ERROR("Venc Dev %u Chn %u fail!", dev, sub);
    else
        LOG_INFO("Venc Dev %u Chn %u Set PrivPrm Success!", dev, sub);
    return result;
}

// Stops the stream if it runs, changes its source and starts it; a stream that stood before is
// started too. On failure the earlier source and mode come back, and the stream is restarted only
// if it was running.
i32 Venc_tskSwitchVisrc(u32 src)
{
    VENC_TSK_STREAM *stream = findStream(0, SUB_STREAM_CHN);
    VENC_TSK_STREAM *infrared = findStream(infraredCamera, SUB_STREAM_CHN);
    if (!stream || !infrared || !hasNetPool(0, SUB_STREAM_CHN))
        return -1;
    {
        // This lock is released before the other is taken, so the two are not held together and
        // need no fixed order. The infrared channel remains usable afterwards because a claim is
        // permanent.
        dsp::MutexGuard guard(infrared->lock);
        if (dsp::claimVencChannel(infraredCamera, SUB_STREAM_CHN, *infrared) != 0) {
            LOG_ERROR("Venc_drvAddChan  1 1 fail!");
            return -1;
        }
    }

    dsp::MutexGuard guard(stream->lock);
    const u32 wasStarted = stream->isStarted;
    if (wasStarted) {
        Venc_tskStopMp4Pack(*stream);
        if (Venc_tskStopEncode(stream) != 0) {
            LOG_ERROR("VENC_CmdStop  0 1 fail!");
            return -1;
        }
        LOG_WARN("stop venc 0 1 first !!!");
    }
    if (dsp::claimVencChannel(0, SUB_STREAM_CHN, *stream) != 0) {
        LOG_ERROR("Venc_drvAddChan  0 1 fail!");
        return -1;
    }
    // Read after the claim, since the stream may have had no channel until then.
    const u32 lastSource = stream->isInfrared, lastMode = stream->chn->DataRecvMode;
    // Changes channel and record together; isSecondFullHd relies on the record's flag.
    auto choose = [&](u32 source) {
        Venc_drvSetSwitchViSrcPrm(stream->chn, source);
        stream->isInfrared = source;
    };
    i32 result = 0;
    // The source stays as it is and result stays 0, so the stream stopped above is started again.
    if (src > 1 || src == lastSource) {
        LOG_ERROR("Switch sub enc vi src error ,set %d ,current %d!!!", src, lastSource);
    } else {
        result = Venc_drvSwitchVisrc(stream->chn, infrared->chn, src);
        if (result == 0) {
            choose(src);
            LOG_INFO("Switch sub enc vi src success %s %d!!!", src ? "ir" : "wl", src);
        }
    }
    if (result == 0 && Venc_tskStartEncode(0, SUB_STREAM_CHN, stream) == 0) {
        LOG_WARN("start venc 0 1 !!!");
        return 0;
    }
    LOG_ERROR("VENC_CmdStart  0 1 fail!");
    choose(lastSource); // the other camera may have no channel left
    stream->chn->DataRecvMode = lastMode;
    // Even if this restart succeeds the command returns -1, which tells the host that the change
    // was not made. A stream that does not run afterwards has its sound stopped.
    if (!wasStarted || Venc_tskStartEncode(0, SUB_STREAM_CHN, stream) != 0)
        dsp::stopStreamSound(0, SUB_STREAM_CHN);
    return -1;
}

i32 VENC_CmdSetRegion(u32 dev, u32 sub, const VENC_ROI_RECT *roi)
{
    if (!findStream(dev, sub))
        return -1;
    if (!roi) {
        LOG_ERROR("input empty");
        return -1;
    }
    // The given stream only has to be valid; the region goes to each stream of the camera, one
    // lock at a time. A failure ends the loop, and streams already done keep the new region.
    for (VENC_TSK_STREAM &stream : gstVencTskCtrl.streams[dev]) {
        dsp::MutexGuard guard(stream.lock);
        if (Venc_drvSetRegionFromSrc(stream.chn, roi) != 0) {
            LOG_ERROR("Venc_drvSetRegionFromSrc fail!");
            return -1;
        }
    }
    return 0;
}

i32 VENC_CmdInsertUserPic(u32 dev, u32 sub, const VENC_USER_PIC *pic)
{
    VENC_TSK_STREAM *stream = findStream(dev, sub);
    if (!stream)
        return -1;
    if (!pic) {
        LOG_ERROR("input empty");
        return -1;
    }
    dsp::MutexGuard guard(stream->lock);
    const bool isShown = pic->type == 1;
    // Showing a picture needs a running stream; taking it away is also accepted on one that
    // stands.
    if (isShown && !stream->isStarted) {
        LOG_ERROR("please start Dev %d Chan %d  !!!", dev, sub);
        return -1;
    }
    if (!stream->isAdded) // it has never had a picture
        return 0;
    // The picture must be in place before the call below turns it on. For other types there is
    // none to set.
    if (isShown && Venc_drvSetInsertPic(stream->chn, pic) != 0) {
        LOG_WARN("Enc Venc_drvSetInsertPic Dev %d Chan %d start fail !!!", dev, sub);
        return -1;
    }
    if (i32 result = Venc_drvInsertUserPic(dev, sub, stream->chn, pic->type)) {
        LOG_ERROR("Venc_drvInsertUserPic DevChan %d SubChan %d  ret %d fail!", dev, sub, result);
        return -1;
    }
    return 0;
}

i32 Venc_tskGetDupHandle(u32 dev, u32 sub, DUP_CHAN_HANDLE **out)
{
    return findStream(dev, sub) && out ? 0 : -1;
}

const char *Venc_tskGetFuncitonList()
{
    return " enc YUV stream rtp ps mp4 subsrc res shareData start stop setPrivPrm usb "
           "setVencFpsTime";
}
