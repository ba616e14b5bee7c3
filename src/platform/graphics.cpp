// Builds the SoC's parameter blocks for the graphics engine and measures the engine's time. Called
// by the frame operations and the display, from any thread.
#include "platform/graphics.h"

#include "board/graphics.h"
#include "board/memory.h"
#include "platform/log.h"
#include "system/status.h"

LOG_SOURCE("DSP", "nt_gfx");

namespace {

SOC_GFX_IMAGE imageOf(const SAL_FRAME_BUF &buf, const GFX_FRAME_PRM &prm)
{
    return {{prm.width, prm.height},
            prm.format,
            {buf.phyAddr[0], buf.phyAddr[1], buf.phyAddr[2]},
            {buf.stride[0], buf.stride[1], buf.stride[2]}};
}

/** The first two planes, as an ARGB or NV12 picture. */
SOC_GFX_IMAGE copyImageOf(const SAL_FRAME_BUF &buf, const GFX_FRAME_PRM &prm)
{
    SOC_GFX_IMAGE image = imageOf(buf, prm);
    image.format = prm.format == SOC_FORMAT_ARGB ? SOC_FORMAT_ARGB : SOC_FORMAT_NV12;
    image.p_phy_addr[2] = 0;
    image.lineoffset[2] = 0;
    return image;
}

SOC_GFX_REGION regionOf(const SAL_CROP &crop)
{
    return {crop.left, crop.top, crop.width, crop.height};
}

SOC_GFX_REGION wholeOf(const GFX_FRAME_PRM &prm)
{
    return {0, 0, prm.width, prm.height};
}

/** The engine asks for a second plane on both sides, even of one-plane formats. */
const char *missingPlane(const SOC_GFX_IMAGE &src, const SOC_GFX_IMAGE &dst)
{
    if (src.p_phy_addr[0] == 0)
        return "param.src_img.p_phy_addr[0]  is NULL";
    if (src.p_phy_addr[1] == 0)
        return "param.src_img.p_phy_addr[1]is NULL";
    if (dst.p_phy_addr[0] == 0)
        return "param.dst_img.p_phy_addr[0] is NULL";
    if (dst.p_phy_addr[1] == 0)
        return "param.dst_img.p_phy_addr[1] is NULL";
    return nullptr;
}

/** Runs an engine call and leaves its duration in the status record. */
template <typename Call>
i32 timed(u32 &duration, Call call)
{
    u32 start = hd_gettime_ms();
    i32 result = call();
    duration = hd_gettime_ms() - start;
    return result;
}

i32 GfxScale(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm, const SAL_FRAME_BUF &dstBuf,
             const GFX_FRAME_PRM &dstPrm)
{
    if (srcPrm.format != dstPrm.format) {
        LOG_ERROR("gfxscale format different informat 0x%x outformat 0x%x", srcPrm.format,
                  dstPrm.format);
        return -1;
    }
    SOC_GFX_SCALE param = {imageOf(srcBuf, srcPrm), imageOf(dstBuf, dstPrm), regionOf(srcPrm.crop),
                           regionOf(dstPrm.crop), dstPrm.quality};
    const SOC_GFX_IMAGE &src = param.src_img;
    const SOC_GFX_IMAGE &dst = param.dst_img;
    LOG_DEBUG("param.src_img.dim.w:%d,param.src_img.dim.h:%d,param.src_img.lineoffset[0]:%d,"
              "param.src_img.lineoffset[1]:%d,param.src_img.lineoffset[2]:%d",
              src.dim.w, src.dim.h, src.lineoffset[0], src.lineoffset[1], src.lineoffset[2]);
    LOG_DEBUG("param.dst_img.dim.w:%d,param.dst_img.dim.h:%dparam.dst_img.lineoffset[0]:%d,"
              "param.dst_img.lineoffset[1]:%d,param.dst_img.lineoffset[2]:%d",
              dst.dim.w, dst.dim.h, dst.lineoffset[0], dst.lineoffset[1], dst.lineoffset[2]);
    LOG_DEBUG("param.src_region.x :%d,param.src_region.y:%d,param.src_region.w:%d,"
              "param.src_region.h:%d",
              param.src_region.x, param.src_region.y, param.src_region.w, param.src_region.h);
    LOG_DEBUG("param.dst_region.x%d,param.dst_region.y:%d,param.dst_region.w:%d,"
              "param.dst_region.h:%d",
              param.dst_region.x, param.dst_region.y, param.dst_region.w, param.dst_region.h);
    if (const char *missing = missingPlane(src, dst)) {
        LOG_ERROR("%s", missing);
        return -1;
    }

    bool noFlush = srcPrm.noFlush == 1;
    i32 result = timed(g_stDspStatus.gfxTimeScale, [&] {
        return noFlush ? vendor_gfx_scale_dma_flush(&param, 0) : hd_gfx_scale(&param);
    });
    if (result != 0) {
        LOG_ERROR(noFlush ? "vendor_gfx_scale_dma_flush fail=%d" : "hd_gfx_scale fail=%d", result);
        return -1;
    }
    return 0;
}

i32 GfxTransfor(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm,
                const SAL_FRAME_BUF &dstBuf, const GFX_FRAME_PRM &dstPrm)
{
    if (srcPrm.format == dstPrm.format) {
        LOG_ERROR("infrm format is same with outfrm format,in 0x%x out 0x%x!", srcPrm.format,
                  dstPrm.format);
        return -1;
    }
    if (srcBuf.phyAddr[0] == 0 || dstBuf.phyAddr[0] == 0) {
        LOG_ERROR("infrm addr %u outfrm addr %u!", srcBuf.phyAddr[0], dstBuf.phyAddr[0]);
        return -1;
    }
    SOC_GFX_CONVERT param = {imageOf(srcBuf, srcPrm), imageOf(dstBuf, dstPrm)};
    if (const char *missing = missingPlane(param.src_img, param.dst_img)) {
        LOG_ERROR("%s", missing);
        return -1;
    }
    i32 result =
        timed(g_stDspStatus.gfxTimeTransform, [&] { return hd_gfx_color_transform(&param); });
    if (result != 0) {
        LOG_ERROR("hd_gfx_color_transform fail=%d", result);
        return -1;
    }
    return 0;
}

SOC_GFX_TURN turnOf(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm,
                    const SAL_FRAME_BUF &dstBuf, const GFX_FRAME_PRM &dstPrm)
{
    return {imageOf(srcBuf, srcPrm), imageOf(dstBuf, dstPrm), wholeOf(srcPrm), 0, 0,
            dstPrm.direction};
}

/** A failure keeps the engine's own code. */
i32 GfxMirror(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm, const SAL_FRAME_BUF &dstBuf,
              const GFX_FRAME_PRM &dstPrm)
{
    if (dstPrm.direction == 0) {
        LOG_ERROR("outfrm mirror is null!");
        return -1;
    }
    SOC_GFX_TURN param = turnOf(srcBuf, srcPrm, dstBuf, dstPrm);
    if (const char *missing = missingPlane(param.src_img, param.dst_img)) {
        LOG_ERROR("%s", missing);
        return -1;
    }
    return timed(g_stDspStatus.gfxTimeRotate, [&] { return hd_gfx_rotate(&param); });
}

i32 GfxRotation(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm,
                const SAL_FRAME_BUF &dstBuf, const GFX_FRAME_PRM &dstPrm)
{
    if (dstPrm.direction == 0) {
        LOG_ERROR("outfrm rotation is null!");
        return -1;
    }
    SOC_GFX_TURN param = turnOf(srcBuf, srcPrm, dstBuf, dstPrm);
    if (const char *missing = missingPlane(param.src_img, param.dst_img)) {
        LOG_ERROR("%s", missing);
        return -1;
    }
    u32 duration = 0;
    i32 result = timed(duration, [&] { return hd_gfx_rotate(&param); });
    if (result != 0) {
        LOG_ERROR("hd_gfx_rotate fail=%d", result);
        return -1;
    }
    g_stDspStatus.gfxTimeRotate = duration;
    return 0;
}

i32 GfxCopy(const SAL_FRAME_BUF &srcBuf, const GFX_FRAME_PRM &srcPrm, const SAL_FRAME_BUF &dstBuf,
            const GFX_FRAME_PRM &dstPrm)
{
    constexpr u32 noColourKey = 0;
    constexpr u32 opaque = 255;
    SOC_GFX_COPY param = {copyImageOf(srcBuf, srcPrm),
                          copyImageOf(dstBuf, dstPrm),
                          wholeOf(srcPrm),
                          0,
                          0,
                          noColourKey,
                          opaque};
    if (const char *missing = missingPlane(param.src_img, param.dst_img)) {
        LOG_ERROR("%s", missing);
        return -1;
    }
    bool noFlush = srcPrm.noFlush == 1;
    i32 result = timed(g_stDspStatus.gfxTimeCopy, [&] {
        return noFlush ? vendor_gfx_copy_no_flush(&param) : hd_gfx_copy(&param);
    });
    if (result != 0) {
        LOG_ERROR(noFlush ? "vendor_gfx_copy_no_flush fail=%d" : "hd_gfx_copy fail=%d", result);
        return -1;
    }
    return 0;
}

using Operation = i32 (*)(const SAL_FRAME_BUF &, const GFX_FRAME_PRM &, const SAL_FRAME_BUF &,
                          const GFX_FRAME_PRM &);

Operation operationOf(u32 op)
{
    switch (op) {
    case GFX_OP_SCALE:
        return GfxScale;
    case GFX_OP_TRANSFORM:
        return GfxTransfor;
    case GFX_OP_MIRROR:
        return GfxMirror;
    case GFX_OP_ROTATE:
        return GfxRotation;
    case GFX_OP_COPY:
        return GfxCopy;
    default:
        return nullptr;
    }
}

} // namespace

i32 GfxControl(u32 op, const SAL_FRAME_BUF *srcBuf, const GFX_FRAME_PRM *srcPrm,
               const SAL_FRAME_BUF *dstBuf, const GFX_FRAME_PRM *dstPrm)
{
    if (op == GFX_OP_NONE)
        return 0;
    i32 result = -1;
    if (Operation operation = operationOf(op)) {
        if (srcBuf && srcPrm && dstBuf && dstPrm)
            result = operation(*srcBuf, *srcPrm, *dstBuf, *dstPrm);
        else
            LOG_ERROR("pstSrcBuf %p, pstSrcPrm %p,pstDstBuf %p, pstDstPrm %p", srcBuf, srcPrm,
                      dstBuf, dstPrm);
    }
    if (result != 0)
        LOG_INFO("idx %d s32Ret %d", op, result);
    return result;
}

i32 NtGfx_DownSample()
{
    return 0;
}

i32 NtGfx_I420toNV12()
{
    return 0;
}
