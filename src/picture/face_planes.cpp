// NV12 pictures as planes of blue, green, red and grey.
#include "picture/face_planes.h"

#include <cstdio>
#include <mutex>

#include "picture/colour_pixel.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "soc/graphics.h"
#include "soc/memory.h"
#include "system/neural_memory.h"

LOG_SOURCE("DSP", "engin_func");

namespace {

/** The planes of the output, in the order of memory. */
enum OutputPlane { BLUE, GREEN, RED, GREY };

/** The SoC has one pre-processor. */
std::mutex preprocessorLock;

i32 runPreprocessor(SOC_PREPROC_PARM &parm)
{
    std::lock_guard guard(preprocessorLock);
    if (vendor_preproc_init() != 0) {
        LOG_ERROR("YUV2RGB parameter init fail");
        return -1;
    }
    if (vendor_preproc_run(&parm, 0) != 0) {
        LOG_ERROR("run YUV2RGB fail");
        vendor_preproc_uninit();
        return -1;
    }
    if (vendor_preproc_uninit() != 0) {
        LOG_ERROR("YUV2RGB uninit fail");
        return -1;
    }
    return 0;
}

/** Luma is the grey plane as it stands. */
i32 copyGrey(u32 srcPhyAddr, u32 dstPhyAddr, u32 width, u32 height)
{
    SOC_GFX_COPY param = {};
    param.src_img = {{width, height}, SOC_FORMAT_GREY, {srcPhyAddr}, {width}};
    param.dst_img = {{width, height}, SOC_FORMAT_GREY, {dstPhyAddr}, {width}};
    param.src_region = {0, 0, width, height};
    param.alpha = 255;
    if (param.src_img.p_phy_addr[0] == 0) {
        LOG_ERROR("param.src_img.p_phy_addr[0]  is NULL");
        return -1;
    }
    if (param.dst_img.p_phy_addr[0] == 0) {
        LOG_ERROR("param.dst_img.p_phy_addr[0] is NULL");
        return -1;
    }
    return vendor_gfx_copy_no_flush(&param) == 0 ? 0 : -1;
}

} // namespace

i32 KOJ_YUV2BGRG_HW_Process(const SOC_FACE_IMAGE *src, const SOC_FACE_IMAGE *dst)
{
    if (!src || !dst)
        return FACE_PLANES_NO_RECORD;
    u32 srcPhyAddr = NT_MEM_GetPhyAddr(src->virAddr);
    u32 dstPhyAddr = NT_MEM_GetPhyAddr(dst->virAddr);
    SOC_PREPROC_PARM parm = {};
    if (preproc_init_parm_dsp(&parm, srcPhyAddr, dstPhyAddr, src->width | src->height << 16,
                              SOC_PREPROC_NV12) != 0) {
        LOG_ERROR("YUV2RGB parameter init fail");
        return -1;
    }
    if (runPreprocessor(parm) != 0)
        return -1;
    u32 planeBytes = src->width * src->height;
    u32 greyPhyAddr = dstPhyAddr ? dstPhyAddr + GREY * planeBytes : 0;
    return copyGrey(srcPhyAddr, greyPhyAddr, src->width, src->height);
}

i32 preproc_init_parm_dsp(SOC_PREPROC_PARM *parm, u32 srcPhyAddr, u32 dstPhyAddr, u32 size,
                          u32 inFormat)
{
    if (!parm) {
        printf("input parameter is NULL\n");
        return -1;
    }
    vendor_preproc_init_parm(parm);

    SOC_PREPROC_IO io = {};
    io.word8 = 1;
    io.width = size;
    io.height = size >> 16;
    io.lineOffset = io.width;
    u32 planeBytes = u32(io.width) * io.height;

    io.format = inFormat;
    for (u32 plane : {0, 1}) {
        io.phyAddr = srcPhyAddr + plane * planeBytes;
        vendor_preproc_set_io_parm(parm, &io, 0, SOC_PREPROC_INPUT, plane);
    }
    io.format = SOC_PREPROC_PLANAR;
    // The pre-processor counts its planes from red, memory begins with blue.
    for (u32 plane : {BLUE, GREEN, RED}) {
        io.phyAddr = dstPhyAddr + plane * planeBytes;
        vendor_preproc_set_io_parm(parm, &io, 3, SOC_PREPROC_OUTPUT, RED - plane);
    }
    u32 function = 0;
    vendor_preproc_set_func_parm(parm, &function, 2);
    return 0;
}

i32 ZOR_NIA_YUV2BGRG_HW98535_Process(const SOC_FACE_IMAGE *src, const SOC_FACE_IMAGE *dst)
{
    if (!src || !dst)
        return FACE_PLANES_NO_RECORD;
    if (src->format != SOC_FACE_IMAGE_NV12)
        return FACE_PLANES_WRONG_FORMAT;
    return TEST_NT_YUV2BGRG(src->virAddr, dst->virAddr, src->width, src->height);
}

i32 TEST_NT_YUV2BGRG(const u8 *yuv, u8 *bgrg, u32 width, u32 height)
{
    u32 planeBytes = width * height;
    i32 result = TEST_NT_Cvt_YUV420MV2RGB_img(yuv, yuv + planeBytes, bgrg + RED * planeBytes,
                                              bgrg + GREEN * planeBytes, bgrg, width, height);
    if (result == 0)
        SAL_memCpy(bgrg + GREY * planeBytes, yuv, planeBytes);
    return result;
}

i32 TEST_NT_Cvt_YUV420MV2RGB_img(const u8 *y, const u8 *uv, u8 *red, u8 *green, u8 *blue, u32 width,
                                 u32 height)
{
    if (width % 2 || height % 2)
        return -1;
    const dsp::Chroma chroma(dsp::nv12Chroma(uv, width), width, height);
    for (u32 row = 0; row < height; row++) {
        u32 start = row * width;
        dsp::convertRow(y + start, chroma.row(row), width,
                        dsp::intoPlanes(red + start, green + start, blue + start));
    }
    return 0;
}
