// Turns the infrared camera's main stream into one of merged pictures, then only changes them.
#include "encode/sources/venc_fusion.h"

#include "encode/sources/venc_pic.h"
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

/** Puts merged pictures in place of the live ones, whose parameters stay as the host set them. */
i32 replaceLiveStream(VENC_TSK_STREAM &stream)
{
    if (stream.isStarted) {
        if (Venc_tskStopEncode(&stream) != 0) {
            LOG_ERROR("Enc Dev %d Chn %d stop Failed !!!", fusionDev, fusionSub);
            return -1;
        }
        LOG_INFO("Venc Dev %d Chn %d Stop Success!", fusionDev, fusionSub);
    }
    if (Venc_drvFusionCreate(stream.chn, &fusionPrm) != 0) {
        LOG_ERROR("Venc startVenc fail!");
        return -1;
    }
    return 0;
}

/** A picture as Jdec_drvParse knows it. */
struct ParsedPicture {
    u32 width;
    u32 height;
    u32 type;
};

i32 merge(VENC_TSK_STREAM &stream, const VENC_FUSION_PIC &pic, const ParsedPicture &parsed)
{
    if (Venc_drvDecPicAndFusion(stream.chn, &pic, parsed.width, parsed.height, parsed.type) == 0)
        return 0;
    LOG_ERROR("Venc_drvDecPicAndFusion  fail!");
    return -1;
}

/** The first picture also starts the stream. When that fails, what it has shown comes back. */
i32 mergeFirst(VENC_TSK_STREAM &stream, const VENC_FUSION_PIC &pic, const ParsedPicture &parsed)
{
    const bool wasStarted = stream.isStarted;
    const u32 lastMode = stream.chn->DataRecvMode;
    if (replaceLiveStream(stream) == 0 && merge(stream, pic, parsed) == 0) {
        LOG_INFO("Venc Dev %d Chn %d Start Success!", fusionDev, fusionSub);
        return 0;
    }
    Venc_drvDelete(stream.chn);
    stream.chn->DataRecvMode = lastMode;
    if (wasStarted)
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
    ParsedPicture parsed;
    Jdec_drvParse(&file, &parsed.width, &parsed.height, &parsed.type);
    if (parsed.type == JDEC_PIC_RAW) {
        LOG_ERROR("no picture, len = %d ", pic->size);
        return -1;
    }

    VENC_TSK_STREAM &stream = gstVencTskCtrl.streams[fusionDev][fusionSub];
    dsp::MutexGuard guard(stream.lock);
    if (dsp::claimVencChannel(fusionDev, fusionSub, stream) != 0)
        return -1;
    if (Venc_drvInitMem(stream.chn, parsed.width, parsed.height) != 0) {
        LOG_ERROR("Venc_drvInitMem fail!");
        return -1;
    }
    if (pic->size > stream.chn->fusion.bufSize) {
        LOG_ERROR("pic len = %d, buf size = %d", pic->size, stream.chn->fusion.bufSize);
        return -1;
    }
    bool isShown = stream.chn->DataRecvMode == VENC_MODE_FUSION;
    return isShown ? merge(stream, *pic, parsed) : mergeFirst(stream, *pic, parsed);
}

i32 Venc_CmdStopFusionPic(u32)
{
    return 0;
}
