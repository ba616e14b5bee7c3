// Decoded pictures: the thread that gets them from the SoC, and the handles through which displays
// take them.
#include <algorithm>

#include "platform/clock.h"
#include "platform/frame_transform.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "playback/vdec_decoder.h"
#include "system/init_para.h"

// Picture descriptors circulate between two queues, emptyQue and fullQue. The decoder thread takes
// an empty one, has the HAL fill it, and either queues it as full or gives it straight back when
// the stream runs too fast. Displays work through a channel handle: GetBlit takes the oldest full
// picture, PutBlit returns it, and CopyBlit does both around a copy. isTaken marks the descriptors
// that displays hold. Vdec_drvPlatCreateFrames has to come before the thread and the handles are
// used, since it makes the queues.
LOG_SOURCE("DSP_VDEC", "vdec_drv");

namespace {

// Over wireless networks so many pictures come at once. More of them would only make a call late.
constexpr u32 mostWaiting = 4;
constexpr u32 fullPauseMs = 10;
constexpr u32 emptyPauseMs = 20;

// --- Queues --------------------------------------------------------------------------------------

void put(SAL_QUE *queue, SAL_FRAME_BUF &desc)
{
    // A descriptor travels as its address in a 32-bit queue entry, so this needs a platform with
    // 32-bit pointers.
    if (SAL_quePut(queue, reinterpret_cast<u32>(&desc), SAL_NO_WAIT) != 0)
        LOG_ERROR("SAL Que Put Buffer Failed !!!");
}

SAL_FRAME_BUF *take(SAL_QUE *queue)
{
    u32 desc = 0;
    return SAL_queGet(queue, &desc, SAL_NO_WAIT) == 0 ? reinterpret_cast<SAL_FRAME_BUF *>(desc)
                                                      : nullptr;
}

// The picture goes back to the HAL before its descriptor is queued. In the other order the decoder
// thread could take the descriptor for a new picture while the old one is still being released.
void giveBack(VDEC_PLAT_DEC &plat, SAL_FRAME_BUF &desc)
{
    Vdec_halPutVdecFrame(plat.halChn, &desc);
    put(plat.emptyQue, desc);
}

/** Drops the oldest picture that no display has taken. */
bool dropOldest(VDEC_PLAT_DEC &plat)
{
    SAL_FRAME_BUF *oldest = take(plat.fullQue);
    if (oldest)
        giveBack(plat, *oldest);
    return oldest != nullptr;
}

// --- Thread --------------------------------------------------------------------------------------

void measure(VDEC_PLAT_DEC &plat)
{
    u64 now = 0;
    SAL_getCurrentTimeUs(&now);
    if (plat.rate.update(now, dsp::cameraFrameRate()))
        LOG_INFO("Dec Chn %d Video Cnt:[%d][%d]  Video Type:[Plat H264] W:[%d] H:[%d]!!!",
                 plat.chan, plat.rate.takeDelivered(), plat.rate.measured(), plat.width.load(),
                 plat.height.load());
}

/** Whether displays get the picture that has just come. */
bool isKept(VDEC_PLAT_DEC &plat)
{
    // With a camera rate of 25, a measured 30 permits dropping and 25 does not. In frame control
    // mode FrmCtrl_drvCtrlProc can replace this first answer through the pointer.
    u32 mayDrop = plat.rate.measured() > dsp::cameraFrameRate();
    if (plat.decodeMode == VDEC_DECODE_FRAME_CONTROL &&
        FrmCtrl_drvCtrlProc(&plat.frmCtrl, 0, plat.rate.measured(), &mayDrop) != 0) {
        LOG_ERROR("Frm Ctrl Failed !!!");
        return true;
    }
    return !mayDrop || plat.rate.keepsNext();
}

/** Passes on one picture; answers how long to pause. */
u32 passPicture(VDEC_PLAT_DEC &plat)
{
    measure(plat);
    // The check runs before a new picture is added, so five can wait for a while: at four nothing
    // is dropped, the put below makes five, and the next turn drops one. When no descriptor is
    // empty, the oldest waiting picture gives up its own so that a newer one can come in.
    if (SAL_queGetCount(plat.fullQue) > mostWaiting || SAL_queGetCount(plat.emptyQue) == 0)
        dropOldest(plat);
    SAL_FRAME_BUF *desc = take(plat.emptyQue);
    // Even after the drop this can be null, when displays hold the descriptors and none waits in
    // fullQue.
    if (!desc) {
        LOG_WARN("Vdec EmptQue Cnt is 0 !!!");
        return fullPauseMs;
    }
    if (Vdec_halGetVdecFrame(plat.halChn, desc) != 0) {
        put(plat.emptyQue, *desc);
        return emptyPauseMs;
    }
    if (desc->pVideoFrame->timeUs == 0) { // as frames of VDEC_HIDDEN_PTS have it
        // Returned before plat.rate.count(), so hidden frames do not raise the measured rate and
        // cause visible ones to be dropped.
        giveBack(plat, *desc);
        return 0;
    }
    plat.rate.count();
    if (isKept(plat)) {
        plat.rate.countKept();
        // Saving comes before the put: once in fullQue, the picture can be taken by a display at
        // any moment.
        Vdec_drvSavePicture(plat.chan, desc);
        put(plat.fullQue, *desc);
    } else {
        giveBack(plat, *desc);
    }
    return 0;
}

// --- Handles -------------------------------------------------------------------------------------

/** The decoder behind a handle, for an operation that also needs this record. */
VDEC_PLAT_DEC *decoderOf(const VDEC_CHAN_HANDLE *handle, const void *record)
{
    if (handle && handle->obj && record)
        return &dsp::decoders[handle->obj->chan];
    LOG_ERROR("Chn Handle has no Obj!!!");
    return nullptr;
}

i32 Vdec_drvGetBlit(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    VDEC_PLAT_DEC *plat = decoderOf(handle, frame);
    if (!plat)
        return -1;
    SAL_FRAME_BUF *desc = plat->started ? take(plat->fullQue) : nullptr;
    // The caller gets only the frame pointer, null on failure. PutBlit finds the descriptor by it,
    // so it must come back unchanged.
    frame->pVideoFrame = desc ? desc->pVideoFrame : nullptr;
    if (!desc)
        return -1;
    plat->isTaken[desc - plat->frames] = true;
    return 0;
}

/** Displays give their pictures back in any order. */
i32 Vdec_drvPutBlit(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    VDEC_PLAT_DEC *plat = decoderOf(handle, frame);
    if (!plat)
        return -1;
    auto desc = std::ranges::find(plat->frames, frame->pVideoFrame, &SAL_FRAME_BUF::pVideoFrame);
    // exchange() lets just one of two returns of the same picture through; a second would put the
    // descriptor into emptyQue twice. A frame that is unknown or already back still gets 0, with a
    // warning only while some picture is out.
    if (desc != std::end(plat->frames) && plat->isTaken[desc - plat->frames].exchange(false))
        giveBack(*plat, *desc);
    else if (std::ranges::any_of(plat->isTaken, [](const auto &taken) { return taken.load(); }))
        LOG_WARN("There is Some Error !!!");
    return 0;
}

i32 Vdec_drvCopyBlit(VDEC_CHAN_HANDLE *handle, SAL_FRAME_BUF *frame)
{
    SAL_FRAME_BUF picture = {};
    if (!frame || Vdec_drvGetBlit(handle, &picture) != 0)
        return -1;
    i32 copied = HAL_frameBuffToSalBuff(&picture, &picture);
    if (copied == 0)
        copied = HAL_bufQuickCopy(&picture, frame);
    // Runs whether or not the copy worked, or each failed copy would cost the channel a
    // descriptor.
    i32 returned = Vdec_drvPutBlit(handle, &picture);
    return copied == 0 && returned == 0 ? 0 : -1;
}

i32 Vdec_drvSetBlitPrm(VDEC_CHAN_HANDLE *handle, const DUP_CMD_PRM *prm)
{
    if (!handle || !prm) {
        LOG_ERROR(handle ? "Cmd Info is NULL !!!" : "ChanHandle is NULL !!!");
        return -1;
    }
    if (prm->cmd != VDEC_CMD_SET_OUT_SIZE)
        return 0;
    auto size = static_cast<const DUP_OUT_RES *>(prm->pData);
    VDEC_PLAT_DEC *plat = decoderOf(handle, size);
    if (!plat)
        return -1;
    if (Vdec_halSetOutChnAttr(plat->halChn, size->width, size->height) != 0) {
        LOG_ERROR("set OutChnAttr error!!!");
        return -1;
    }
    return 0;
}

} // namespace

i32 Vdec_drvPlatCreateFrames(VDEC_PLAT_DEC *plat)
{
    if (plat->emptyQue) // of an earlier decoder
        return 0;
    SAL_QUE *full = nullptr, *empty = nullptr;
    if (SAL_queCreate(&full, VDEC_HAL_FRAME_CNT) != 0 ||
        SAL_queCreate(&empty, VDEC_HAL_FRAME_CNT) != 0) {
        LOG_ERROR("SAL_queCreate Failed!!!");
        SAL_queDelete(full);
        return -1;
    }
    plat->fullQue = full;
    plat->emptyQue = empty;
    // A descriptor that gets no frame record stays out of circulation. The channel then runs with
    // fewer pictures, and the call still returns 0.
    for (SAL_FRAME_BUF &desc : plat->frames)
        if (Vdec_halGetFrameBuf(plat->halChn, &desc) == 0)
            put(empty, desc);
    return 0;
}

void Vdec_drvPlatClearBuff(VDEC_PLAT_DEC *plat)
{
    while (dropOldest(*plat)) {
    }
    LOG_INFO("Dec chn empt:%d full :%d !!!", SAL_queGetCount(plat->emptyQue),
             SAL_queGetCount(plat->fullQue));
}

void *Vdec_drvPlatDecThrMain(void *arg)
{
    auto &plat = *static_cast<VDEC_PLAT_DEC *>(arg);
    ENTER_THREAD("Vdec_drvPlatDecThrMain");
    u32 pauseMs = 0;
    while (plat.thread.turn(pauseMs))
        pauseMs = passPicture(plat);
    return nullptr;
}

i32 Vdec_drvAskCreateChn(u32 chan, VDEC_CHAN_HANDLE **out, const DUP_ASK_PRM *ask)
{
    if (chan >= VDEC_DRV_MAX_CHN) {
        LOG_ERROR("Vdec obj index(%u) error !!!", chan);
        return -1;
    }
    if (!out) {
        LOG_WARN("!!!Vdec input ppHandle is null ");
        return -1;
    }
    if (!ask) {
        LOG_ERROR("pstDupAskPrm (%u) error !!!", chan);
        return -1;
    }
    if (!dsp::findDecoder(chan)) {
        LOG_ERROR("Vdec obj(%u) not create !!!", chan);
        return -1;
    }
    auto handle = dsp::allocRecord<VDEC_CHAN_HANDLE>("VdecModuleInit");
    if (!handle) {
        LOG_ERROR("!!!Vdec create outchn handle error ");
        return -1;
    }
    *handle = {.createFlags = ask->createFlags,
               .GetBlit = Vdec_drvGetBlit,
               .PutBlit = Vdec_drvPutBlit,
               .CopyBlit = Vdec_drvCopyBlit,
               .SetBlitPrm = Vdec_drvSetBlitPrm,
               .obj = &g_stVdecDrvStatus.obj[chan]};
    *out = handle;
    return 0;
}

i32 Vdec_drvAskDeleteChn(VDEC_CHAN_HANDLE *handle)
{
    if (!handle || !handle->obj) {
        LOG_ERROR(handle ? "!!!Vdec input vdecOutHnd not private data "
                         : "!!!Vdec input vdecOutHnd is null ");
        return -1;
    }
    // Frees the handle alone. The decoder goes on, and a picture taken through this handle stays
    // marked in isTaken until it is put back through another handle of the channel.
    return SAL_allocMemFree(handle);
}

i32 Vdec_drvBindBlit(VDEC_CHAN_HANDLE *handle, const VDEC_BIND_PRM *prm, u32 mode)
{
    VDEC_PLAT_DEC *plat = decoderOf(handle, prm);
    if (!plat)
        return -1;
    if (i32 result = Vdec_halIsBindDest(plat->halChn, prm, mode)) {
        LOG_ERROR("Vdec_halIsBindDest cmd %d, ret %d", mode, result);
        return -1;
    }
    return 0;
}
