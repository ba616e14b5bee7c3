// Turns the infrared camera's main stream into one of merged pictures, then only changes them.
#include "encode/venc_fusion.h"

#include "encode/venc_pic.h"
#include "encode/venc_tsk.h"
#include "picture/jdec_drv.h"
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

/** Puts merged pictures in place of the live ones, which go on when that fails. */
i32 replaceLiveStream(VENC_TSK_STREAM &stream)
{
    bool wasLive = stream.isStarted;
    if (wasLive && Venc_tskStopEncode(&stream) != 0) {
        LOG_ERROR("Enc Dev %d Chn %d stop Failed !!!", fusionDev, fusionSub);
        return -1;
    }
    if (wasLive)
        LOG_INFO("Venc Dev %d Chn %d Stop Success!", fusionDev, fusionSub);
    VENC_CHN_PRM livePrm = stream.prm;
    Venc_drvSavePrm(&stream.prm, &fusionPrm);
    if (Venc_drvFusionCreate(stream.chn, &stream.prm) == 0)
        return 0;
    LOG_ERROR("Venc startVenc fail!");
    Venc_drvSavePrm(&stream.prm, &livePrm);
    if (wasLive)
        Venc_tskStartEncode(fusionDev, fusionSub, &stream);
    return -1;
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
    u32 width, height, type;
    Jdec_drvParse(&file, &width, &height, &type);

    VENC_TSK_STREAM &stream = gstVencTskCtrl.streams[fusionDev][fusionSub];
    dsp::MutexGuard guard(stream.lock);
    if (dsp::claimVencChannel(fusionDev, fusionSub, stream) != 0)
        return -1;
    if (Venc_drvInitMem(stream.chn, width, height) != 0) {
        LOG_ERROR("Venc_drvInitMem fail!");
        return -1;
    }
    if (!stream.isFusionStarted && replaceLiveStream(stream) != 0)
        return -1;
    if (Venc_drvDecPicAndFusion(stream.chn, pic, width, height, type) != 0) {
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
