#include "display/sources/disp_fbe.h"

#include <atomic>

#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/status.h"
#include "soc/face_enhancement.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP", "disp_fbe");

namespace {

constexpr u32 onlyDevice = 0;
constexpr u32 highestLevel = 10;

struct FbeInfo {
    void *handle; // NULL until the first picture; whoever comes here holds the channel's lock
    u32 memoryPhyAddr;
    void *memory;
};
FbeInfo g_stFbe;

/** Set by the debug shell in place of the face; 0: none. */
struct DebugRoi {
    std::atomic<bool> enable;
    std::atomic<float> w;
    std::atomic<float> h;
};
DebugRoi debugRoi;

u32 setLevel(void *handle, FBE_KEY key, u32 level)
{
    const FBE_CONFIG config = {key, level};
    return ZOR_FBE_SetConfig(handle, FBE_SET_KEY, &config, sizeof(config));
}

i32 Disp_drvFbeInit(const FBE_ABILITY &ability)
{
    if (ability.width == 0 || ability.height == 0) {
        LOG_ERROR("stFbeAbilityPrm.img_%s is error!!!", ability.width ? "height" : "width");
        return -1;
    }
    LOG_WARN("stFbeAbilityPrm.img_width:%d,stFbeAbilityPrm.img_height:%d", ability.width,
             ability.height);
    debugRoi.enable = false;
    FBE_MEMORY memory = {};
    if (u32 status = ZOR_FBE_GetMemSize(&ability, &memory); status != FBE_SUCCESS) {
        LOG_ERROR("ZOR_FBE_GetMemSize is error 0x%x!!!", status);
        return -1;
    }
    u32 phyAddr = 0;
    if (HAL_memAlloc("DispfbeInit", &phyAddr, &memory.address, memory.size, dsp::largeDdr()) != 0) {
        LOG_ERROR("HAL_memAlloc is error!!!watsize:%d!", memory.size);
        return -1;
    }
    dsp::Cleanup freeMemory([&] { HAL_memFree(phyAddr, memory.address); });
    void *handle = nullptr;
    if (u32 status = ZOR_FBE_Create(&ability, &memory, &handle, memory.address);
        status != FBE_SUCCESS) {
        LOG_ERROR("status %x", status);
        return -1;
    }
    constexpr u32 firstWhite = 5, firstFill = 0;
    if (u32 status = setLevel(handle, FBE_WHITE_LEVEL, firstWhite); status != FBE_SUCCESS) {
        LOG_ERROR("pstFbeCreatePrm is error!!!");
        return -1;
    }
    if (u32 status = setLevel(handle, FBE_FILL_LEVEL, firstFill); status != FBE_SUCCESS) {
        LOG_ERROR("ZOR_FBE_SetConfig is error!!!");
        return -1;
    }
    freeMemory.dismiss();
    g_stFbe = {handle, phyAddr, memory.address};
    ZOR_FBE_GetConfig(handle, FBE_GET_VERSION, &g_stDspStatus.fbeVersion,
                      sizeof(g_stDspStatus.fbeVersion));
    LOG_INFO("pstFbePrm->pstFbeHndl = %p == %d = %d", handle, onlyDevice, memory.size);
    return 0;
}

} // namespace

i32 Disp_drvFbeCheck(u32 voDev, u32 width, u32 height)
{
    if (voDev != onlyDevice) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (g_stFbe.handle)
        return 0;
    const FBE_ABILITY ability = {dsp::alignUp(width, 16), dsp::alignUp(height, 2)};
    i32 result = Disp_drvFbeInit(ability);
    if (result != 0)
        LOG_ERROR("Disp_drvFbeInit is error!!!chan:%d,height:%d,width:%d", voDev, ability.height,
                  ability.width);
    return result;
}

i32 Disp_drvFbeSetPrm(u32 voDev, u32 white, u32 fill)
{
    if (voDev != onlyDevice || white > highestLevel || fill > highestLevel || !g_stFbe.handle) {
        LOG_ERROR("!!!");
        return -1;
    }
    u32 status = setLevel(g_stFbe.handle, FBE_WHITE_LEVEL, white);
    if (status == FBE_SUCCESS)
        status = setLevel(g_stFbe.handle, FBE_FILL_LEVEL, fill);
    if (status == FBE_SUCCESS)
        return 0;
    LOG_ERROR("!!!");
    return i32(status);
}

i32 Disp_drvFbeDestroy(u32 voDev)
{
    if (voDev != onlyDevice) {
        LOG_ERROR("!!!");
        return -1;
    }
    if (g_stFbe.handle)
        HAL_memFree(g_stFbe.memoryPhyAddr, g_stFbe.memory);
    g_stFbe = {};
    return 0;
}

i32 Disp_drvFbeProcess(u32 voDev, SAL_FRAME_BUF *frame, const NORM_RECT *roi)
{
    if (voDev != onlyDevice || !frame || !roi || !g_stFbe.handle) {
        LOG_ERROR("!!!");
        return -1;
    }
    const NORM_RECT region = debugRoi.enable ? NORM_RECT{0, 0, debugRoi.w, debugRoi.h} : *roi;
    if (region.w <= 0 || region.h <= 0) // there is no face yet
        return 0;
    auto *luma = static_cast<u8 *>(HAL_memMmap(0, frame->phyAddr[0], frame->bufLen));
    if (!luma) {
        LOG_ERROR("memory map error !!");
        return -1;
    }
    const FBE_PICTURE picture = {.channel = 0,
                                 .luma = luma,
                                 .chroma = luma + (frame->phyAddr[1] - frame->phyAddr[0]),
                                 .width = frame->stride[0],
                                 .pitch = frame->stride[0],
                                 .height = frame->height,
                                 .lumaPhyAddr = frame->phyAddr[0],
                                 .chromaPhyAddr = frame->phyAddr[1]};
    FBE_IN in = {};
    in.picture = picture;
    in.region = region;
    in.regionCount = 1;
    in.memoryPhyAddr = g_stFbe.memoryPhyAddr;
    FBE_OUT out = {};
    out.picture = picture;
    u32 status = ZOR_FBE_Process(g_stFbe.handle, &in, sizeof(in), &out, sizeof(out));
    if (status == FBE_CANNOT_USE)
        LOG_ERROR("pstFbePrm->stFbeInBuf.yuv_in.width :%d,pstFbePrm->stFbeInBuf.yuv_in.pitch "
                  ":%d,pstFbePrm->stFbeInBuf.yuv_in.height:%d,pstFbePrm->stFbeInBuf.face_roi[0]."
                  "face_roi_x:%f,pstFbePrm->stFbeInBuf.face_roi[0].face_roi_y:%f,pstFbePrm->"
                  "stFbeInBuf.face_roi[0].face_roi_w:%f,pstFbePrm->stFbeInBuf.face_roi[0]."
                  "face_roi_h:%f",
                  picture.width, picture.pitch, picture.height, in.region.x, in.region.y,
                  in.region.w, in.region.h);
    if (status != FBE_SUCCESS)
        LOG_ERROR("ZOR_FBE_Process error!!!status :0x%x", status);
    if (i32 result = HAL_memUmap(luma, frame->bufLen)) {
        LOG_ERROR("HAL_memUmap(%d) !!", result);
        return -1;
    }
    return 0;
}

i32 Disp_drvFbeSetDebugRoi(u32 enable, float w, float h)
{
    debugRoi.w = w;
    debugRoi.h = h;
    debugRoi.enable = enable != 0;
    return 0;
}
