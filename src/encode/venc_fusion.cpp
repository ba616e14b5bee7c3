// Turns the infrared camera's main stream into one of merged pictures, then only changes them.
#include "encode/venc_fusion.h"

#include "capture/jdec_drv.h"
#include "encode/venc_pic.h"
#include "encode/venc_tsk.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VENC", "venc_tsk");

namespace {

constexpr u32 fusionDev = 1;
constexpr u32 fusionSub = MAIN_STREAM_CHN;

constexpr VENC_CHN_PRM fusionPrm = {
    .width = 640,
    .height = 480,
    .reserved8 = {},
    .quality = 90,
    .fps = 25,
    .gop = 50,
    .profile = 0,
    .standard = 0,
    .bpsType = 1,
    .bps = 0x200000,
    .videoType = VIDEO_ENC_TYPE_H264,
};

struct PictureInfo {
    u32 width;
    u32 height;
    u32 type;
};

i32 stopLiveStream(VENC_TSK_STREAM &stream)
{
    if (!stream.isStarted)
        return 0;
    if (Venc_tskStopEncode(&stream) != 0) {
        LOG_ERROR("Enc Dev %d Chn %d stop Failed !!!", fusionDev, fusionSub);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chn %d Stop Success!", fusionDev, fusionSub);
    return 0;
}

i32 startFusionStream(VENC_TSK_STREAM &stream, const PictureInfo &info)
{
    if (!stream.isAdded) {
        if (Venc_drvAddChan(fusionDev, fusionSub, &stream.prm, &stream.chn) != 0) {
            LOG_ERROR("Venc_drvAddChan fail!");
            return -1;
        }
        stream.isAdded = 1;
    }
    if (Venc_drvSetPrm(stream.chn, &fusionPrm, 0) != 0) {
        LOG_ERROR("Venc_drvSetPrm Failed !!!");
        return -1;
    }
    if (Venc_drvSavePrm(&stream.prm, &fusionPrm) != 0) {
        LOG_ERROR("Venc_drvSavePrm fail!");
        return -1;
    }
    if (Venc_drvInitMem(stream.chn, info.width, info.height) != 0) {
        LOG_ERROR("Venc_drvInitMem fail!");
        return -1;
    }
    if (Venc_drvFusionCreate(stream.chn, &stream.prm) != 0) {
        LOG_ERROR("Venc startVenc fail!");
        return -1;
    }
    return 0;
}

} // namespace

i32 Venc_CmdStartFusionPic(u32, u32, const VENC_FUSION_PIC *pic)
{
    if (!pic) {
        LOG_ERROR("input empty");
        return -1;
    }
    if (pic->size == 0) {
        LOG_ERROR("pic len = %d ", pic->size);
        return -1;
    }
    if (gstVencTskCtrl.devCnt <= fusionDev) {
        LOG_ERROR("Not enough Chan !!!");
        return -1;
    }
    SAL_FRAME_BUF file = {};
    file.virAddr[0] = const_cast<u8 *>(pic->data);
    file.bufLen = pic->size;
    PictureInfo info = {};
    Jdec_drvParse(&file, &info.width, &info.height, &info.type);

    VENC_TSK_STREAM &stream = gstVencTskCtrl.streams[fusionDev][fusionSub];
    dsp::MutexGuard guard(stream.lock);
    if (!stream.isFusionStarted &&
        (stopLiveStream(stream) != 0 || startFusionStream(stream, info) != 0))
        return -1;
    if (Venc_drvDecPicAndFusion(stream.chn, pic, info.width, info.height, info.type) != 0) {
        LOG_ERROR("Venc_drvDecPicAndFusion  fail!");
        return -1;
    }
    if (!stream.isFusionStarted)
        LOG_INFO("Venc Dev %d Chn %d Start Success!", fusionDev, fusionSub);
    stream.isFusionStarted = 1;
    return 0;
}

i32 Venc_CmdStopFusionPic(u32)
{
    return 0;
}
