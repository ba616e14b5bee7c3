/*
 * Takes decoded pictures from a decoder's handle and hands them to dsp::sendReadable.
 * Disp_drvAskHandleVdec has to come first, since the handle's createFlags choose the way in
 * Disp_drvModeProcessVdec: lent pictures, which have to go back to the decoder, or copies in the
 * channel's cpyFrame. Of the lent ones the channel keeps the last it has shown in decodedFrame,
 * until the next takes its place or Disp_drvForgetVdec gives it back.
 */
#include "display/sources/disp_dec_drv.h"

#include <utility>

#include "display/disp_dump.h"
#include "display/disp_thread.h"
#include "display/output/readable.h"
#include "display/own_frame.h"
#include "platform/log.h"
#include "platform/status.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP_DISP", "disp_dec_drv");

namespace {

i32 Disp_drvGetDecFrame(VDEC_CHAN_HANDLE &handle, SAL_FRAME_BUF &frame)
{
    // Nothing to fetch is no error: the caller passes this on without a log entry.
    if (handle.GetBlit(&handle, &frame) != 0)
        return DUP_NOTHING_YET;
    if (HAL_frameBuffToSalBuff(&frame, &frame) == 0)
        return 0;
    LOG_ERROR("HAL_frameBuffToSalBuff error ");
    // The caller returns at once on an error, so the picture has to go back here.
    handle.PutBlit(&handle, &frame);
    return -1;
}

i32 giveBack(const DISP_CHN &chn, SAL_FRAME_BUF &frame)
{
    VDEC_CHAN_HANDLE &handle = *chn.stInModule.pVdecHandle;
    // An empty frame owes the decoder nothing. That is the case after the first picture shown, and
    // in Disp_drvForgetVdec when none is kept.
    if (!frame.pVideoFrame || handle.PutBlit(&handle, &frame) == 0)
        return 0;
    LOG_ERROR("voDev %d voChn %d OpVdecPutBlit error ", chn.voDev, chn.uiChan);
    return -1;
}

/** The channel keeps the picture that it shows, and leaves the one before in `frame`. */
i32 show(DISP_CHN &chn, SAL_FRAME_BUF &frame)
{
    if (Disp_drvSaveFrame(&frame, chn.voDev) != 0) {
        LOG_ERROR("voDev %d voChn %d Disp_drvSaveFrame warning !", chn.voDev, chn.uiChan);
        return -1;
    }
    Disp_drvCalFps(&chn);
    const VDEC_DEMUX_OBJ &stream = g_stVdecObjCommon.demux[chn.stInModule.pVdecHandle->obj->chan];
    const bool isHidden =
        stream.uiDecMode == VDEC_DEC_MODE_FILE && stream.streamType == DEC_STREAM_SOUND_ONLY;
    if (isHidden)
        return 0;
    // First picture A: decodedFrame was empty, so frame ends empty and nothing goes back. Then B:
    // A ends in frame and goes back, B stays. On the returns above, frame still holds the new
    // picture and that one goes back.
    std::swap(frame, chn.stInModule.decodedFrame);
    return dsp::sendReadable(chn, chn.stInModule.decodedFrame);
}

i32 Disp_drvNormalQueueProcessVdec(DISP_CHN &chn)
{
    VDEC_CHAN_HANDLE &handle = *chn.stInModule.pVdecHandle;
    SAL_FRAME_BUF frame = {};
    if (i32 result = Disp_drvGetDecFrame(handle, frame))
        return result;
    // With a stopped channel, or a picture older than since, the picture is still fetched and
    // given back, just not shown.
    i32 shown = chn.enable && frame.pts >= chn.stInModule.since ? show(chn, frame) : 0;
    return giveBack(chn, frame) == 0 ? shown : -1;
}

i32 Disp_drvNormalCpyProcessVdec(DISP_CHN &chn)
{
    VDEC_CHAN_HANDLE &handle = *chn.stInModule.pVdecHandle;
    SAL_FRAME_BUF &copy = chn.cpyFrame;
    if (dsp::resizeFrame(copy, chn.stVoRegion.width, chn.stVoRegion.height, "Disp") != 0) {
        LOG_ERROR("Disp_halGetCropVideoBuf warning !");
        return -1;
    }
    // A failed copy ends as success without sending anything. Nothing has to go back, as the
    // pixels are in the channel's own frame.
    if (handle.CopyBlit(&handle, &copy) != 0 || !chn.enable)
        return 0;
    Disp_drvCalFps(&chn);
    if (Disp_drvSaveFrame(&copy, chn.voDev) != 0) {
        LOG_ERROR("voDev %d voChn %d Disp_drvSaveFrame warning !", chn.voDev, chn.uiChan);
        return -1;
    }
    return dsp::sendReadable(chn, copy);
}

} // namespace

i32 Disp_drvAskHandleVdec(DISP_CHN *chn, u32 vdecIdx)
{
    const DUP_ASK_PRM ask = {.createFlags = DUP_OPS_FLAG_QUE};
    VDEC_CHAN_HANDLE *handle = nullptr;
    if (Vdec_drvAskCreateChn(vdecIdx, &handle, &ask) != 0) {
        LOG_ERROR("Vdec_drvAskCreateChn error !vdecDev:%d", vdecIdx);
        return -1;
    }
    chn->stInModule.pVdecHandle = handle;
    chn->stInModule.createFlags = handle->createFlags;
    g_stDspStatus.dec_cnt++;
    LOG_WARN("<dec_cnt:%d>get dec handle, stVdecAskPrm.enCreatFlag %x !!!", g_stDspStatus.dec_cnt,
             ask.createFlags);
    return 0;
}

i32 Disp_drvPutVdec(DISP_CHN *chn)
{
    VDEC_CHAN_HANDLE *&handle = chn->stInModule.pVdecHandle;
    if (!handle) {
        LOG_ERROR("pHandle is NULL ");
        return -1;
    }
    // The kept picture goes back through the handle, so this comes before the handle is deleted.
    Disp_drvForgetVdec(chn);
    if (Vdec_drvAskDeleteChn(handle) != 0) {
        LOG_ERROR("Vdec_drvAskDeleteChn error");
        return -1;
    }
    handle = nullptr;
    g_stDspStatus.dec_cnt--;
    LOG_WARN("<dec_cnt:%d>put dec handle!!!", g_stDspStatus.dec_cnt);
    return 0;
}

i32 Disp_drvForgetVdec(DISP_CHN *chn)
{
    // The record is emptied first, so a second call finds nothing and the same picture cannot go
    // back twice.
    SAL_FRAME_BUF frame = std::exchange(chn->stInModule.decodedFrame, {});
    return giveBack(*chn, frame);
}

i32 Disp_drvSetChnVdec(DISP_CHN *chn)
{
    VDEC_CHAN_HANDLE *handle = chn->stInModule.pVdecHandle;
    if (!handle) {
        LOG_ERROR("pHandle is NULL !");
        return -1;
    }
    const DUP_OUT_RES size = {chn->stVoRegion.width, chn->stVoRegion.height};
    const DUP_CMD_PRM set = {VDEC_CMD_SET_OUT_SIZE, &size};
    if (handle->SetBlitPrm(handle, &set) != 0) {
        LOG_ERROR("Disp_drvSetDecChnParam error !");
        return -1;
    }
    LOG_INFO("dup set param success !");
    return 0;
}

// Decoders only lend their pictures.

i32 Disp_halBindVdec(DISP_CHN *)
{
    LOG_ERROR("OpVdecBindBlit is NULL !!!");
    return -1;
}

i32 Disp_halUnBindVdec(DISP_CHN *)
{
    LOG_ERROR("OpVdecBindBlit is NULL !!!");
    return -1;
}

i32 Disp_drvModeProcessVdec(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("input error! %p", chn);
        return -1;
    }
    const VDEC_CHAN_HANDLE *handle = chn->stInModule.pVdecHandle;
    if (!handle) {
        LOG_ERROR("vvoDev %d voChn %d WARN", chn->voDev, chn->uiChan);
        return -1;
    }
    switch (handle->createFlags) {
    case DUP_OPS_FLAG_QUE:
        return Disp_drvNormalQueueProcessVdec(*chn);
    case DUP_OPS_FLAG_COPY:
        // Errors of this way end here, in the log: the caller gets 0.
        if (Disp_drvNormalCpyProcessVdec(*chn) != 0)
            LOG_ERROR("face track voDev %d voChn %d Disp_drvNormalCpyProcessVdec warning !",
                      chn->voDev, chn->uiChan);
        chn->fps = -1; // not measured
        return 0;
    }
    return 0;
}
