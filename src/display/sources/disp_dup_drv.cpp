/*
 * Brings camera pictures to the display. A channel asks for a dup handle, Disp_drvSetChnDup tells
 * it which size to deliver, and then one of three ways runs: the queue way borrows a picture,
 * shows it and gives it back, the copy way fills the channel's cpyFrame, and the bound way handles
 * no pictures itself. The request and the queue way's check for outdated pictures both go by
 * wantedSize, so after a change of window or gain the queue way asks again by itself.
 */
#include "display/sources/disp_dup_drv.h"

#include "display/disp_dump.h"
#include "display/disp_eif_drv.h"
#include "display/disp_thread.h"
#include "display/output/disp_hal.h"
#include "display/output/disp_merge.h"
#include "display/output/disp_standby.h"
#include "display/own_frame.h"
#include "display/sources/disp_fbe.h"
#include "display/sources/ptz_drv.h"
#include "display/sources/upright.h"
#include "platform/align.h"
#include "platform/log.h"
#include "platform/status.h"
#include "soc/memory.h"
#include "vproc/dup_drv.h"

LOG_SOURCE("DSP_VDEC", "disp_dup_drv");

namespace {

/**
 * The picture that the channel's window needs, larger when a face in it is brightened. Whoever
 * follows the face cuts the window out of the whole picture.
 */
DUP_OUT_RES wantedSize(const DISP_CHN &chn)
{
    VIDEO_MATRIX_INFO source;
    if (chn.dispPtz && dsp::readSource(source))
        return {source.width, source.height};
    // Without a face the gain is 1. A window of 1080 x 1920 with a gain of 1.5 asks for 1620 x
    // 2880; fractions are cut off.
    const float gain = chn.fbeEnable && chn.faceNum ? chn.fbeGain : 1;
    return {u32(chn.stVoRegion.width * gain), u32(chn.stVoRegion.height * gain)};
}

/** Made before the window, or its enlargement, has changed. */
bool isOutdated(const DISP_CHN &chn, const SAL_FRAME_BUF &frame)
{
    const DUP_OUT_RES size = wantedSize(chn);
    // Both widths are rounded up before they are compared: 1620 and 1632 both give 1632 and count
    // as equal.
    const bool isWide = dsp::alignUp(size.width, 16) == dsp::alignUp(frame.width, 16);
    const bool isHigh = dsp::alignUp(size.height, 2) == frame.height;
    // Following the face needs both sides right. Otherwise one fitting side is enough for the
    // picture to be shown.
    return chn.dispPtz ? !isWide || !isHigh : !isWide && !isHigh;
}

// One body for both directions, 1 to bind and 0 to part, since both name the same input of the
// device, dev.voutin.
i32 setBinding(DISP_CHN *chn, u32 bind)
{
    if (!chn) {
        LOG_ERROR("pDispChn error !");
        return -1;
    }
    DUP_CHAN_HANDLE *handle = chn->camera.handle;
    if (!handle) {
        LOG_ERROR("pHandle error !");
        return -1;
    }
    DISP_HAL_DEV_PRM dev = {};
    if (Disp_halGetVoDevPrm(chn->voDev, &dev) != 0) {
        LOG_ERROR("%s error !voDev:%d", bind ? "status" : "Disp_halGetVoDevPrm", chn->voDev);
        return -1;
    }
    const DUP_BIND_PRM prm = {
        .modId = SYSTEM_MOD_ID_DISP, .chnIdx = dev.voutin, .bindType = DUP_BIND_OUTPUT};
    if (handle->BindBlit(handle, &prm, bind) != 0) {
        LOG_ERROR("Bind Hal Chn err !!!");
        return -1;
    }
    return 0;
}

/** Whatever comes of it, the picture is shown. */
void brightenFace(DISP_CHN &chn, SAL_FRAME_BUF &frame)
{
    const DISP_DEV &dev = *Disp_drvGetDev(chn.voDev);
    // After a quarter turn the sides are swapped: a device of 1920 x 1080 is checked with 1080 x
    // 1920.
    const bool isTurned = chn.rotate % 2 == 1;
    if (Disp_drvFbeCheck(chn.voDev, isTurned ? dev.height : dev.width,
                         isTurned ? dev.width : dev.height) != 0) {
        LOG_ERROR("fbe not init");
        return;
    }
    if (chn.fbePrmNew && Disp_drvFbeSetPrm(chn.voDev, chn.fbeWhite, chn.fbeFil) != 0)
        LOG_ERROR("set prm wrong!, dev = %d, white = %d, fil = %d", chn.voDev, chn.fbeWhite,
                  chn.fbeFil);
    // Cleared even when setting failed: the same values are not tried again with each picture.
    chn.fbePrmNew = 0;
    const u64 start = hd_gettime_us();
    if (Disp_drvFbeProcess(chn.voDev, &frame, &chn.stFbeRoi) != 0)
        LOG_ERROR("Disp_drvFbeProcess wrong!, dev = %d", chn.voDev);
    chn.dispTimeFbeProcess = hd_gettime_us() - start;
}

/** Shows a picture; in the thermal view, beside the thermal one. */
i32 show(DISP_CHN &chn, const SAL_FRAME_BUF &frame)
{
    Disp_drvCalFps(&chn);
    if (Disp_drvSaveFrame(&frame, chn.voDev) != 0) {
        LOG_ERROR("Disp_drvSaveFrame is error !");
        return -1;
    }
    // thermoEnable is read three times below and has to say the same each time, or an empty merged
    // picture would be sent, or a real one not given back. So the lock is held over sending too,
    // and whoever changes the thermal view needs it.
    std::lock_guard guard(chn.mMrgMutexHdl);
    DISP_THERMO &thermo = chn.thermo;
    VPE_MERGE_PRM &merge = thermo.stVideoMergePrm;
    SAL_FRAME_BUF merged = {};
    if (thermo.thermoEnable) {
        merge.source[0] = &thermo.stThermoFrameBuf;
        merge.source[1] = &frame;
        if (i32 result = vpe_getMergeOutFrame(&merge, &merged)) {
            LOG_ERROR("vpe_getMergeOutFrame err ret = %d", result);
            return -1;
        }
    }
    const u64 start = hd_gettime_us();
    i32 sent = Disp_halSendFrame(chn.voDev, chn.uiChan, thermo.thermoEnable ? &merged : &frame);
    if (sent != 0)
        LOG_ERROR("Disp_halSendFrame is error !!!!");
    // Disp_halSendFrame is done with the picture when it returns, so it can go back here, also
    // after a failed send.
    if (thermo.thermoEnable && vpe_putMergeOutFrame(&merge, &merged) != 0) {
        LOG_ERROR("vpe_putMergeOutFrame is error!!!!");
        return -1;
    }
    chn.dispTimeSendFrame = hd_gettime_us() - start;
    return sent == 0 ? 0 : -1;
}

i32 showFused(DISP_CHN &chn)
{
    SAL_FRAME_BUF frame = {};
    return Disp_drvGetEifData(&chn, &frame) == 0 ? show(chn, frame) : 0;
}

/** Shows a picture of the camera. */
i32 showLive(DISP_CHN &chn, SAL_FRAME_BUF &frame)
{
    // With the flag 0 the first line becomes black. This comes before brightening, and a failure
    // is logged without keeping the picture back.
    if (Disp_drvGetDev(chn.voDev)->eVoDev == DISP_OUT_HDMI &&
        Disp_halHdmiDaulOutputProtocol(&frame, 0) != 0)
        LOG_ERROR("Disp_halHdmiDaulOutputProtocol is error!!! !");
    if (chn.fbeEnable)
        brightenFace(chn, frame);
    return show(chn, frame);
}

i32 Disp_drvNormalQueueProcess(DISP_CHN &chn)
{
    DUP_CHAN_HANDLE *handle = chn.camera.handle;
    if (!handle) {
        LOG_ERROR("pstDupHandle is NULL");
        return -1;
    }
    // Following the face goes first: with dispPtz set, fused pictures are not asked for. An answer
    // of 0 means that fusion runs.
    if (!chn.dispPtz && Disp_drvEifIsStarted(&chn) == 0)
        return showFused(chn);

    const u64 start = hd_gettime_us();
    SAL_FRAME_BUF frame = {};
    if (i32 result = DUP_askChanGetFrame(handle, &frame)) {
        if (result < 0)
            LOG_ERROR("DUP_askChanGetFrame is error !");
        return result;
    }
    chn.dispTimeGetFrame = hd_gettime_us() - start;
    const bool isOld = isOutdated(chn, frame);
    i32 shown = 0;
    if (!isOld && frame.pts >= chn.stInModule.since)
        shown = chn.dispPtz ? PTZ_drvProcess(&chn, &frame) : showLive(chn, frame);

    const u64 end = hd_gettime_us();
    if (DUP_askChanPutFrame(handle, &frame) != 0) {
        LOG_ERROR("DUP_askChanPutFrame is error!!! !");
        return -1;
    }
    chn.dispTimePutFrame = hd_gettime_us() - end;
    // An outdated picture was not shown. Once it has gone back, the channel asks for the size that
    // it needs now.
    if (isOld && Disp_drvSetChnDup(&chn) != 0) {
        LOG_ERROR("Disp_drvSetChnDup is error !");
        return -1;
    }
    return shown;
}

} // namespace

i32 Disp_drvAskHandleDup(DISP_CHN *chn, u32 dupIdx)
{
    DISP_CAMERA &camera = chn->camera;
    if (!camera.handle || camera.addr != dupIdx) {
        // The old one is given up when the new one is there, since others may take its place.
        const DUP_ASK_PRM ask = {SYSTEM_MOD_ID_DISP, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
        DUP_CHAN_HANDLE *handle = nullptr;
        if (DUP_askCreateChan(dupIdx, &handle, &ask) != 0) {
            LOG_ERROR("DUP_askCreateChan error !viDev:%d", dupIdx);
            return -1;
        }
        // If the old handle cannot be given up, the new one is dropped and the record stays as it
        // was. When it works, dupcnt goes down by one there and up by one below, so a change of
        // camera leaves it unchanged.
        if (camera.handle && Disp_drvPutDup(chn) != 0) {
            dsp::dropChannel(handle);
            return -1;
        }
        camera = {handle, dupIdx};
        g_stDspStatus.dupcnt++;
        LOG_WARN("<dupcnt:%d>get dup handle!!!", g_stDspStatus.dupcnt);
    }
    chn->stInModule.createFlags = camera.handle->createFlags;
    return 0;
}

i32 Disp_drvPutDup(DISP_CHN *chn)
{
    DUP_CHAN_HANDLE *&handle = chn->camera.handle;
    if (!handle) {
        LOG_ERROR("pHandle is NULL ");
        return -1;
    }
    if (DUP_askDeleteChan(handle) != 0) {
        LOG_ERROR("DUP_askDeleteChan error");
        return -1;
    }
    handle = nullptr;
    g_stDspStatus.dupcnt--;
    LOG_WARN("<dupcnt:%d>put dup handle!!!", g_stDspStatus.dupcnt);
    return 0;
}

i32 Disp_drvSetChnDup(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn is NULL !");
        return -1;
    }
    auto [width, height] = wantedSize(*chn);
    // Enlarged sizes are rounded up as isOutdated rounds them: 1620 x 2880 becomes 1632 x 2880.
    if (!chn->dispPtz && chn->fbeEnable && chn->faceNum) {
        width = dsp::alignUp(width, 16);
        height = dsp::alignUp(height, 2);
    }
    return dsp::setUprightOutput(chn->camera.handle, width, height);
}

i32 Disp_drvRestDup(DISP_CHN *chn)
{
    // The handle stays with the channel; Disp_drvPutDup is what gives it up.
    const DUP_CMD_PRM stop = {DUP_CMD_SET_OUTCHN_STOP};
    return DUP_askChanSetParam(chn->camera.handle, &stop);
}

i32 Disp_halBindDup(DISP_CHN *chn)
{
    return setBinding(chn, 1);
}

i32 Disp_halUnBindDup(DISP_CHN *chn)
{
    return setBinding(chn, 0);
}

i32 Disp_drvNormalQueueProcessDup(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn is NULL!!!");
        return -1;
    }
    i32 result = Disp_drvNormalQueueProcess(*chn);
    if (result < 0)
        LOG_ERROR("Disp_drvNormalQueueProcess error !");
    return result;
}

i32 Disp_drvNormalBindProcessDup(DISP_CHN *chn)
{
    if (!chn) {
        LOG_ERROR("pDispChn is NULL!!!");
        return -1;
    }
    chn->fps = -1; // the pictures pass by
    // No picture is at hand in this way, hence the null.
    if (chn->dispPtz && PTZ_drvProcess(chn, nullptr) != 0) {
        LOG_ERROR("PTZ_drvProcess warning !");
        return -1;
    }
    return 0;
}

i32 Disp_drvNormalCpyProcessDup(DISP_CHN *chn)
{
    if (!chn || !chn->camera.handle) {
        LOG_ERROR("%s", chn ? "pstDupHandle is NULL" : "pDispChn is NULL!!!");
        return -1;
    }
    SAL_FRAME_BUF &copy = chn->cpyFrame;
    if (dsp::resizeFrame(copy, chn->stVoRegion.width, chn->stVoRegion.height, "Disp") != 0) {
        LOG_ERROR("Disp_halGetCropVideoBuf warning !");
        return -1;
    }
    // The copy is in the channel's own frame, so nothing goes back. A failed copy, like a stopped
    // channel, gives 0 and sends nothing.
    const bool hasCopy = DUP_askChanCopyFrame(chn->camera.handle, &copy) == 0;
    return hasCopy && chn->enable ? show(*chn, copy) : 0;
}
