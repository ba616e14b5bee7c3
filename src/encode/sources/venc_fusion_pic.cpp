// A JPEG of the host, merged with the visible camera's picture: merged once for each command, then
// given to the encoder again and again by a thread of its own.
#include <cstdio>
#include <cstring>

#include "capture/capt_geometry.h"
#include "encode/sources/venc_pic.h"
#include "encode/venc_thread.h"
#include "picture/jdec_drv.h"
#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/frame_transform.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/picture_fusion.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 visibleCamera = 0;
constexpr u32 jpegAlone = 1; // VENC_FUSION_PIC::mode
constexpr u8 neutralChroma = 0x80;

u32 saveCount; // in the names of the files

// --- The channel -------------------------------------------------------------------------------

i32 startSoc(VENC_CHN &chn, const VENC_CHN_PRM &prm)
{
    if (Venc_halCreateChn(chn.slot, chn.DataRecvMode, &prm, 0) != 0) {
        LOG_ERROR("VencHal_drvCreate fail!!!");
        return -1;
    }
    Venc_drvSavePrm(&chn.prm, &prm);
    if (Venc_halStartChn(chn.slot) != 0) {
        LOG_ERROR("VencHal_drvStart err !!!");
        return -1;
    }
    return 0;
}

void pushPicture(VENC_CHN &chn)
{
    if (VencHal_PushInFrame(chn.slot, &chn.fusion) != 0)
        LOG_ERROR("VencHal_PushInFrame Failed !!!");
}

void *Venc_drvFusionPicThread(void *arg)
{
    auto &chn = *static_cast<VENC_CHN *>(arg);
    ENTER_THREAD("Venc_drvFusionPicThread");
    dsp::feedPicture(chn, chn.fusionThread, VENC_MODE_FUSION, pushPicture);
    return nullptr;
}

// --- One picture -------------------------------------------------------------------------------

i32 decode(const VENC_CHN &chn, u32 size, SAL_FRAME_BUF &decoded)
{
    SAL_FRAME_BUF file = {};
    file.virAddr[0] = chn.fusion.jpegBuf;
    file.bufLen = size;
    decoded.virAddr[0] = chn.fusion.decodeBuf;
    decoded.bufLen = 2 * chn.fusion.bufSize;
    if (Jdec_drvDecOnePic(&file, &decoded) != 0) {
        LOG_ERROR("Dec Failed !!!");
        return -1;
    }
    return 0;
}

void saveJpeg(const VENC_CHN &chn, u32 size)
{
    char path[128];
    snprintf(path, sizeof(path), "%sjpg_%d_%d.jpg", dsp::dataFolder, size, saveCount);
    LOG_WARN("save jpg %d,path :%s", size, path);
    SAL_WriteFile(path, chn.fusion.jpegBuf, size);
}

void saveMerged(const VENC_CHN &chn, const u8 *live, u32 liveWidth, u32 liveHeight, u32 width,
                u32 height)
{
    char path[128];
    u32 liveSize = liveWidth * liveHeight * 3 / 2;
    snprintf(path, sizeof(path), "%svis_%dx%d_%d.yuv", dsp::dataFolder, liveWidth, liveHeight,
             saveCount);
    LOG_WARN("save dup_yuv %d*%d %d,path :%s", liveWidth, liveHeight, liveSize, path);
    SAL_WriteFile(path, live, liveSize);
    snprintf(path, sizeof(path), "%sjpgdec__%dx%d_%d.yuv", dsp::dataFolder, width, height,
             saveCount);
    LOG_WARN("save jpg_dec %d*%d ,path :%s", width, height, path);
    SAL_WriteFile(path, chn.fusion.decodeBuf, width * height * 3 / 2);
    snprintf(path, sizeof(path), "%simage_fusion_%dx%d_%d.yuv", dsp::dataFolder, width, height,
             saveCount);
    LOG_WARN("save image_fusion %d*%d ,path :%s", width, height, path);
    SAL_WriteFile(path, chn.fusion.fusedBuf, width * height * 3 / 2);
    saveCount++;
}

/** Merges the decoded luma with that of a live picture, which may have gaps between its lines. */
void merge(const VENC_CHN &chn, const VENC_FUSION_PIC &pic, u32 width, u32 height,
           const SAL_FRAME_BUF &frame, u8 *live)
{
    if (frame.stride[0] != frame.width)
        for (u32 line = 1; line < frame.height * 3 / 2; line++)
            memmove(live + line * frame.width, live + line * frame.stride[0], frame.width);

    LOG_INFO("[fp]: kx %f, ky %f, z0 %f, delta_x %f, delta_y %f,", pic.kx, pic.ky, pic.z0,
             pic.delta_x, pic.delta_y);
    LOG_INFO("[cam]: f1 %f, dx %f, dy %f, dz %f, pixel %f,", pic.f1, pic.dx, pic.dy, pic.dz,
             pic.pixel);
    const VENC_FUSION_BUF &fusion = chn.fusion;
    i32 result = image_fusion(pic.kx, pic.ky, pic.z0, pic.delta_x, pic.delta_y, pic.f1, pic.dx,
                              pic.dy, pic.dz, pic.pixel, live, frame.width, frame.height,
                              fusion.decodeBuf, width, height, fusion.fusedBuf);
    if (result != 0) {
        LOG_ERROR("image_fusion fail ret  %d", result);
        SAL_memCpy(fusion.fusedBuf, fusion.decodeBuf, width * height);
    }
    memset(fusion.fusedBuf + width * height, neutralChroma, width * height / 2);
    if (chn.saveFusion)
        saveMerged(chn, live, frame.width, frame.height, width, height);
}

i32 mergeWithFrame(const VENC_CHN &chn, const VENC_FUSION_PIC &pic, u32 width, u32 height,
                   const SAL_FRAME_BUF &frame)
{
    if (frame.phyAddr[0] == 0) {
        LOG_ERROR("GetFrame phyAddr NULL!! ");
        return -1;
    }
    u32 size = frame.stride[0] * frame.height * 3 / 2;
    auto live = static_cast<u8 *>(HAL_memMmap(0, frame.phyAddr[0], size));
    if (!live) {
        LOG_ERROR("HAL_memMmap error !!");
        return -1;
    }
    merge(chn, pic, width, height, frame, live);
    if (i32 result = HAL_memUmap(live, size))
        LOG_ERROR("HAL_memUmap(%d) !!", result);
    return 0;
}

/** A channel of the visible camera that gives upright pictures; it goes back behind the merge. */
DUP_CHAN_HANDLE *openInput()
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return nullptr;
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_VENC, DUP_OPS_FLAG_QUE,
                       dsp::isTurnedUpright(source) ? u32(DUP_CHN_EXTENDED_PATH) : 0};
    DUP_CHAN_HANDLE *input = nullptr;
    if (DUP_askCreateChan(visibleCamera, &input, &ask) != 0) {
        LOG_ERROR("DUP_askCreateChan failed");
        return nullptr;
    }
    LOG_INFO("Dup Ask Created Chn, DataRecvMode DUP_OPS_FLAG_QUE !!!");
    DUP_OUT_ATTR attr = {.width = source.width, .height = source.height, .fpsDst = 1, .fpsSrc = 1};
    attr.dir = dsp::turnsToUpright(source);
    DUP_CMD_PRM set = {DUP_CMD_SET_OUTCHN, &attr};
    if (DUP_askChanSetParam(input, &set) != 0) {
        LOG_ERROR("DUP_askChanSetParam failed");
        dsp::dropChannel(input);
        return nullptr;
    }
    return input;
}

i32 mergeWithLive(const VENC_CHN &chn, const VENC_FUSION_PIC &pic, u32 width, u32 height)
{
    DUP_CHAN_HANDLE *input = openInput();
    if (!input)
        return -1;
    dsp::Cleanup closeInput([&] { dsp::dropChannel(input); });
    SAL_FRAME_BUF frame = {};
    if (dsp::askForOne(DUP_askChanGetFrame, input, &frame) != 0) {
        LOG_ERROR("Venc_drvDupGetData Failed !!!");
        return -1;
    }
    i32 merged = mergeWithFrame(chn, pic, width, height, frame);
    if (i32 result = DUP_askChanPutFrame(input, &frame))
        LOG_ERROR("DUP_askChanPutFrame error ret (%d) !!", result);
    return merged;
}

/** Brings the merged picture to the size of the stream, while the encoder gets none. */
i32 show(VENC_CHN &chn, u32 width, u32 height)
{
    VENC_FUSION_BUF &fusion = chn.fusion;
    SAL_FRAME_BUF merged = {}, input = {};
    merged.dataFormat = input.dataFormat = SAL_FORMAT_NV12;
    merged.phyAddr[0] = fusion.fusedPhyAddr;
    input.phyAddr[0] = fusion.input.phyAddr;
    dsp::layOutNv12(merged, width, height, width);
    dsp::layOutNv12(input, fusion.width, fusion.height, fusion.width);
    chn.fusionThread.park();
    i32 result = HAL_bufQuickScale(&merged, &input);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickScale err ret = %d", result);
    chn.fusionThread.wake();
    return result;
}

} // namespace

i32 Venc_drvFusionCreate(VENC_CHN *chn, const VENC_CHN_PRM *prm)
{
    if (!dsp::areGiven({chn, prm}))
        return -1;
    if (chn->IsTaskRun()) {
        LOG_WARN("tsk is running or started");
        return 0;
    }
    chn->fusionThread.park(); // there is no picture yet, or one of the last time
    if (chn->fusionThread.start(Venc_drvFusionPicThread, chn) != 0)
        return -1;
    auto prepare = [&] {
        dsp::chooseMode(*chn, VENC_MODE_FUSION);
        if (startSoc(*chn, *prm) == 0)
            return 0;
        Venc_halDeleteChn(chn->slot);
        chn->DataRecvMode = chn->liveMode;
        return -1;
    };
    if (chn->thread.start(Venc_drvThrMain, chn, {.prepare = prepare}) != 0)
        return -1;
    LOG_WARN("Venc_drvThrMain Venc Dev %d Chan %d Create", chn->DevChan, chn->SubChan);
    return 0;
}

i32 Venc_drvDecPicAndFusion(VENC_CHN *chn, const VENC_FUSION_PIC *pic, u32 width, u32 height,
                            u32 type)
{
    if (!chn || !pic) {
        LOG_ERROR("handle or pstVencUserPic is NULL!!!");
        return -1;
    }
    VENC_FUSION_BUF &fusion = chn->fusion;
    if (!fusion.jpegBuf || !fusion.decodeBuf || !pic->data) {
        LOG_ERROR("vir_addr or byPicBuf is NULL!!!");
        return -1;
    }
    SAL_memCpy(fusion.jpegBuf, pic->data, pic->size);
    if (chn->saveFusion)
        saveJpeg(*chn, pic->size);

    SAL_FRAME_BUF decoded = {};
    if (decode(*chn, pic->size, decoded) != 0)
        return -1;
    if (decoded.width != width || decoded.height != height) { // the host has changed it meanwhile
        LOG_ERROR("jpg is %d*%d, not %d*%d", decoded.width, decoded.height, width, height);
        return -1;
    }
    u32 lumaSize = width * height;
    if (pic->mode != jpegAlone) {
        if (mergeWithLive(*chn, *pic, width, height) != 0)
            return -1;
    } else if (type == JDEC_PIC_RAW) {
        SAL_memCpy(fusion.fusedBuf, fusion.decodeBuf, lumaSize);
        memset(fusion.fusedBuf + lumaSize, neutralChroma, lumaSize / 2);
    } else {
        SAL_memCpy(fusion.fusedBuf, fusion.decodeBuf, lumaSize * 3 / 2);
    }
    return show(*chn, width, height);
}
