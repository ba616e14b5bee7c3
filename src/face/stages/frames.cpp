#include "face/stages/frames.h"

#include <algorithm>

#include "capture/vi_isp_control.h"
#include "face/dfr_buffer.h"
#include "face/engine/frame_dumps.h"
#include "face/stages/inserted_pictures.h"
#include "face/stages/pacing.h"
#include "platform/cleanup.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "system/capabilities.h"
#include "vproc/dup_hal.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 frameRate = 30;
constexpr u32 lineAlign = 4;
constexpr u32 pairingSteps = 3;

constexpr struct {
    DFR_FRAME base;
    DFR_FRAME live;
    const char *noBase;
    const char *noLive;
    const char *noOther;
    const char *unpaired;
    const char *notReturned;
} cameras[DFR_CAMERA_NUM] = {
    {VIS_BASE, VIS_LIVE, "WL small get frame err 0x%x", "WL get frame err 0x%x",
     "WL get frame err 0x%x", "wlframe count %lld-%lld pts %llu-%llu !", "put wl error"},
    {NIR_BASE, NIR_LIVE, "ir small get frame err 0x%x", "ir get frame err 0x%x",
     "IR get frame err 0x%x", "irframe count %lld-%lld pts %llu-%llu !", "put ir error"},
};

DFR_DRV &driver()
{
    return *Dfr_drvGetDrvInfo();
}

// --- Channels ------------------------------------------------------------------------------------

i32 createChannel(DUP_CHAN_HANDLE *&chn, u32 chan, u32 pathType)
{
    if (chn)
        return 0;
    const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DFR, DUP_OPS_FLAG_QUE, pathType};
    if (i32 status = DUP_askCreateChan(chan, &chn, &ask)) {
        LOG_ERROR("error, return %d !", status);
        return -1;
    }
    return 0;
}

/** For each camera a channel with recognition pictures and one in which faces are sought. */
i32 Dfr_drvGetDupHandle(DFR_DRV &drv)
{
    const bool isBound = dsp::bindsCapture();
    u32 pathType = DUP_CHN_PHYSICAL_PATH;
    for (u32 camera = 0; camera < drv.pstCurInProp.camNum; camera++) {
        const u32 chan = drv.camChn[camera];
        if (dsp::infraredUsesReferencePath() && chan == 1)
            pathType = DUP_CHN_3DNR_PATH;
        if (drv.pstCurInProp.isPortrait)
            pathType = DUP_CHN_EXTENDED_PATH;
        if (isBound)
            pathType = DUP_CHN_PHYSICAL_PATH;
        if (createChannel(drv.liveChn[camera], chan, pathType) != 0)
            return -1;
        if (pathType == DUP_CHN_3DNR_PATH) {
            constexpr u32 depth = 1;
            const DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN_DEPTH, &depth};
            if (DUP_askChanSetParam(drv.liveChn[camera], &set) != 0)
                LOG_ERROR("Set Prm Chan err !!!");
        }
        pathType = isBound ? DUP_CHN_PHYSICAL_PATH : DUP_CHN_EXTENDED_PATH;
        if (createChannel(drv.baseChn[camera], chan, pathType) != 0)
            return -1;
    }
    return 0;
}

i32 startChannel(DUP_CHAN_HANDLE *chn, const DFR_SIZE &size)
{
    // Bound channels bring the pictures upright.
    const u32 turn = dsp::bindsCapture() ? 0 : driver().rotation.load();
    const DUP_OUT_ATTR attr = {size.width, size.height, frameRate, frameRate, turn, 0, lineAlign};
    const DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &attr};
    if (DUP_askChanSetParam(chn, &set) == 0)
        return 0;
    LOG_ERROR("DUP_askChanSetParam err!");
    return -1;
}

/** One that can't be deleted stays for the next start. */
i32 Dfr_drvDelDupChan()
{
    for (auto &channels : {std::ref(driver().liveChn), std::ref(driver().baseChn)}) {
        for (DUP_CHAN_HANDLE *&chn : channels.get()) {
            if (chn && DUP_askDeleteChan(chn) != 0)
                return -1;
            chn = nullptr;
        }
    }
    return 0;
}

// --- Borrowed pictures ---------------------------------------------------------------------------

/** A picture of a channel in a buffer. */
struct Loan {
    DUP_CHAN_HANDLE *chn;
    SAL_FRAME_BUF &frame;
    bool &isHeld;

    i32 take()
    {
        frame = {};
        const i32 status = DUP_askChanGetFrame(chn, &frame);
        isHeld = status == 0;
        return status;
    }

    u32 size() const { return frame.width * frame.height * 3 / 2; }

    i32 map()
    {
        void *pixels = HAL_memMmap(0, frame.phyAddr[0], size());
        frame.virAddr[0] = static_cast<u8 *>(pixels);
        frame.virAddr[1] = frame.virAddr[0] + frame.width * frame.height;
        return pixels ? 0 : -1;
    }

    void giveBack(const char *failure)
    {
        if (!isHeld)
            return;
        if (frame.virAddr[0])
            HAL_memUmap(frame.virAddr[0], size());
        if (DUP_askChanPutFrame(chn, &frame) != 0)
            LOG_ERROR("%s", failure);
        isHeld = false;
    }
};

Loan baseLoan(DfrBuffer &buf, u32 camera)
{
    return {driver().baseChn[camera], buf.lentBase[camera], buf.hasBase[camera]};
}

Loan liveLoan(DfrBuffer &buf, u32 camera)
{
    return {driver().liveChn[camera], buf.lentLive[camera], buf.hasLive[camera]};
}

/** Takes the next picture in place of the older one. */
i32 Dfr_drvFrameGet(u32 camIdx, DfrBuffer &buf)
{
    Loan base = baseLoan(buf, camIdx), live = liveLoan(buf, camIdx);
    Loan &older = base.frame.frameCount < live.frame.frameCount ? base : live;
    older.giveBack(cameras[camIdx].notReturned);
    if (older.take() == 0)
        return 0;
    LOG_DEBUG("get dupIdx %d err!", camIdx);
    return -1;
}

/** Both channels lend the pictures of one capture. */
i32 pair(DfrBuffer &buf, u32 camera)
{
    const SAL_FRAME_BUF &base = buf.lentBase[camera], &live = buf.lentLive[camera];
    for (u32 i = 0; base.frameCount != live.frameCount && i < pairingSteps && buf.prop.twortion;
         i++) {
        if (i32 status = Dfr_drvFrameGet(camera, buf)) {
            LOG_DEBUG(cameras[camera].noOther, status);
            return -1;
        }
    }
    if (base.frameCount == live.frameCount)
        return 0;
    LOG_WARN(cameras[camera].unpaired, live.frameCount, base.frameCount, live.pts, base.pts);
    return -1;
}

void noteState(DFR_CAMERA_STATE &state, u32 chan)
{
    SAL_getCurrentTime(state.time);
    state.gain = std::max(VI_ISP_GetGain(chan), 0);
    state.sharp = std::max(VI_ISP_GetSharp(chan), 0);
    Dup_halGetWdrStatus(chan, &state.wdr);
}

/** Shows the pixels of a picture. */
void point(SAL_FRAME_BUF &slot, const SAL_FRAME_BUF &lent)
{
    for (u32 plane : {0, 1}) {
        slot.virAddr[plane] = lent.virAddr[plane];
        slot.phyAddr[plane] = lent.phyAddr[plane];
        slot.stride[plane] = lent.stride[plane];
    }
}

i32 borrow(DfrBuffer &buf, u32 camera)
{
    const auto &names = cameras[camera];
    Loan base = baseLoan(buf, camera), live = liveLoan(buf, camera);
    if (i32 status = base.take()) {
        LOG_DEBUG(names.noBase, status);
        return -1;
    }
    if (buf.moment.needBm) {
        if (i32 status = live.take()) {
            LOG_DEBUG(names.noLive, status);
            return -1;
        }
        if (pair(buf, camera) != 0 || live.map() != 0)
            return -1;
        noteState(buf.moment.camera[camera], driver().camChn[camera]);
        point(buf.stBufPrms[names.live], live.frame);
    }
    if (base.map() != 0)
        return -1;
    point(buf.stBufPrms[names.base], base.frame);
    return 0;
}

/** Puts the host's pictures over those of the cameras. */
i32 insertPictures(DfrBuffer &buf)
{
    for (u32 camera = 0; camera < buf.prop.camNum; camera++) {
        const SAL_FRAME_BUF &picture = driver().insertFrames[camera];
        if (!dsp::isReplaced(camera, driver().insertType) || !picture.virAddr[0])
            continue;
        SAL_FRAME_BUF(&frames)[DFR_FRAME_NUM] = buf.stBufPrms;
        if (HAL_bufQuickCopy(&picture, &frames[cameras[camera].base]) != 0 ||
            (buf.moment.needBm && HAL_bufQuickCopy(&picture, &frames[cameras[camera].live]) != 0))
            return -1;
        SAL_getCurrentTime(buf.moment.camera[camera].time);
        buf.moment.pictureId = driver().insertId;
    }
    return 0;
}

/** The pictures from which features are taken. */
i32 fillMid(DfrBuffer &buf)
{
    SAL_FRAME_BUF(&frames)[DFR_FRAME_NUM] = buf.stBufPrms;
    point(frames[VIS_MID], frames[VIS_LIVE]);
    if (buf.prop.camNum < DFR_CAMERA_NUM)
        return 0;
    if (!dsp::recognisesInFullSize())
        return HAL_bufQuickCopy(&frames[NIR_LIVE], &frames[NIR_MID]);
    point(frames[NIR_MID], frames[NIR_LIVE]);
    return 0;
}

bool isRecognitionDue()
{
    std::lock_guard guard(driver().lock);
    const DFR_PACING &pacing = driver().pacing;
    return SAL_getTimeOfJiffies() >= pacing.base + pacing.bmCount * pacing.bmInterval;
}

} // namespace

i32 Dfr_drvSetDupParam()
{
    static bool isSet;
    if (isSet)
        return 0;
    DFR_DRV &drv = driver();
    if (Dfr_drvGetDupHandle(drv) != 0) {
        Dfr_drvDelDupChan();
        LOG_ERROR("Dfr_drvGetDupHandle err!");
        return -1;
    }
    const DFR_SIZE liveSizes[DFR_CAMERA_NUM] = {drv.visibleSize, drv.infraredSize};
    for (u32 camera = 0; camera < drv.pstCurInProp.camNum; camera++)
        if (startChannel(drv.liveChn[camera], liveSizes[camera]) != 0 ||
            startChannel(drv.baseChn[camera], drv.baseSize) != 0)
            return -1; // the next start tries again
    isSet = true;
    return 0;
}

i32 Dfr_drvFrameCopy(DfrBuffer &buf)
{
    static u32 frameId;
    DFR_MOMENT &moment = buf.moment;
    dsp::Cleanup giveBack([&] { Dfr_drvFramePut(buf); });
    const bool isDue = isRecognitionDue();
    moment.needBm = (isDue || buf.prop.insertFrm) && !dsp::onlyDetectsFaces();
    for (u32 camera = 0; camera < buf.prop.camNum; camera++) {
        if (borrow(buf, camera) != 0)
            return -1;
        if (camera == DFR_VISIBLE) {
            SAL_getCurrentTimeUs(&moment.captureTime);
            moment.captureTime /= 1000;
        }
        buf.times[DFR_TIME_GET] = dsp::elapsed(buf);
    }
    if (buf.prop.insertFrm && insertPictures(buf) != 0)
        return -1;
    if (moment.needBm && fillMid(buf) != 0)
        return -1;
    giveBack.dismiss();
    if (isDue)
        Dfr_drvBmCntIncrease(); // pictures that can't be had take nobody's turn
    buf.frameId = frameId++;
    if (buf.prop.drvLog[DFR_DRV_LOG_FRAMES] == 1)
        dsp::saveSearchedFrames(buf, "", "_dup");
    return 0;
}

void Dfr_drvFramePut(DfrBuffer &buf)
{
    for (u32 camera : {DFR_VISIBLE, DFR_INFRARED}) {
        liveLoan(buf, camera).giveBack(cameras[camera].notReturned);
        baseLoan(buf, camera).giveBack(cameras[camera].notReturned);
    }
}
