// What image fusion does with the graphics engine.
#include <array>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/graphics.h"
#include "soc/memory.h"
#include "system/hardware_record.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP", "eif_hal");

namespace {

constexpr u32 curveSize = 256;
constexpr u32 timedFrames = 100;

struct CurvePoint {
    u32 luma;
    u32 lifted;
};

constexpr CurvePoint curvePoints[] = {
    {0, 0},   {1, 3},   {2, 6},     {3, 8},     {4, 11},    {5, 14},  {6, 17},
    {7, 20},  {8, 23},  {9, 26},    {10, 28},   {11, 31},   {12, 33}, {22, 48},
    {32, 56}, {64, 90}, {128, 144}, {192, 197}, {255, 255},
};

constexpr auto g_lutTable = [] {
    std::array<u8, curveSize> curve = {};
    for (u32 i = 1; i < std::size(curvePoints); i++) {
        auto [from, low] = curvePoints[i - 1];
        auto [to, high] = curvePoints[i];
        for (u32 luma = from; luma <= to; luma++)
            curve[luma] = low + (high - low) * (luma - from) / (to - from);
    }
    return curve;
}();

/** A plane as a grey picture; its lines end at `width`. */
SOC_GFX_IMAGE planeOf(const SOC_VIDEO_FRAME &frame, u32 plane, u32 width, u32 height)
{
    return {{width, height}, SOC_FORMAT_GREY, {frame.phyAddr[plane]}, {frame.lineOffset[plane]}};
}

i32 copyPlane(const SOC_VIDEO_FRAME &from, const SOC_VIDEO_FRAME &to, u32 plane)
{
    const u32 width = from.planeWidth[0]; // a pair of chroma bytes for two pixels
    const u32 height = plane == 0 ? from.planeHeight[0] : from.planeHeight[0] / 2;
    SOC_GFX_COPY copy = {};
    copy.src_img = planeOf(from, plane, width, height);
    copy.dst_img = planeOf(to, plane, to.lineOffset[plane], to.planeHeight[plane]);
    copy.src_region = {0, 0, width, height};
    copy.alpha = 255;
    if (copy.src_img.p_phy_addr[0] == 0) {
        LOG_ERROR("param.src_img.p_phy_addr[0]  is NULL");
        return -1;
    }
    if (copy.dst_img.p_phy_addr[0] == 0) {
        LOG_ERROR("param.dst_img.p_phy_addr[0] is NULL");
        return -1;
    }
    if (i32 result = vendor_gfx_copy_no_flush(&copy)) {
        LOG_ERROR("vendor_gfx_copy_no_flush fail=%d", result);
        return -1;
    }
    return 0;
}

void reportTime(u64 microseconds)
{
    static u64 sum;
    static u32 count;
    sum += microseconds;
    if (++count < timedFrames)
        return;
    LOG_WARN("Eif Avg Time %llu us", sum / timedFrames);
    sum = count = 0;
}

} // namespace

i32 Eif_halGrphBufInit(EIF_GRPH_BUF *buffer)
{
    const u32 ddr = dsp::largeDdr();
    if (HAL_memAlloc("DispeifInit", &buffer->phyAddr, &buffer->virAddr, curveSize, ddr) != 0) {
        LOG_ERROR("err:alloc size 0x%x, ddr %d\r\n", curveSize, ddr);
        return -1;
    }
    LOG_WARN("grph_phy_buf : %p grph_buf:%p", reinterpret_cast<void *>(buffer->phyAddr),
             buffer->virAddr);
    memcpy(buffer->virAddr, g_lutTable.data(), curveSize);
    return 0;
}

i32 Eif_halGrphBufDeInit(EIF_GRPH_BUF *buffer)
{
    if (HAL_memFree(buffer->phyAddr, buffer->virAddr) != 0) {
        LOG_ERROR("err:alloc size 0x%x, ddr %d\r\n", curveSize, dsp::largeDdr());
        return -1;
    }
    *buffer = {};
    return 0;
}

i32 Eif_halLumaIncrease(const SAL_FRAME_BUF *frame, const EIF_GRPH_BUF *curve)
{
    if (!frame || !curve) {
        LOG_ERROR("Input data NULL!");
        return -1;
    }
    const u32 stride = frame->stride[0];
    const SOC_GFX_CURVE::Plane plane = {frame->phyAddr[0], stride, stride, frame->height};
    SOC_GFX_CURVE record = {SOC_GFX_CURVE_COMMAND, 2, plane, plane, {1, 13}, curve->phyAddr};
    if (i32 result = vendor_gfx_grph_trigger(&record)) {
        LOG_ERROR("vendor_gfx_grph_trigger fail=%d", result);
        return -1;
    }
    return 0;
}

void Eif_neonCopy(void *destination, const void *source, u32 length)
{
    if (!destination || !source)
        printf("Buffer is NULL !!!\n");
    else if (length == 0)
        printf("Len is Zero !!!\n");
    else
        memcpy(destination, source, length); // the C library's own uses the vector unit
}

i32 Eif_drvProcess(EIF_MOD_PRM *mod, const SAL_FRAME_BUF *warped, const SAL_FRAME_BUF *infrared,
                   SAL_FRAME_BUF *out)
{
    const char *missing = !mod                   ? "Mod Prm Is NULL!"
                          : !warped || !infrared ? "input NULL!"
                          : !out                 ? "Dst input NULL!"
                          : !out->pVideoFrame    ? "Frame Data NULL!"
                                                 : nullptr;
    if (missing) {
        LOG_ERROR("%s", missing);
        return -1;
    }
    if (copyPlane(*infrared->pVideoFrame, *out->pVideoFrame, 0) != 0)
        return -1;
    const u64 start = mod->timeStat ? hd_gettime_us() : 0;
    if (copyPlane(*warped->pVideoFrame, *out->pVideoFrame, 1) != 0)
        return -1;
    if (start != 0)
        reportTime(hd_gettime_us() - start);
    return 0;
}
