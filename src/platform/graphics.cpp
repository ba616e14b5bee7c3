// Builds the SoC's parameter blocks for the graphics engine and measures the engine's time. Called
// by the frame operations, from any thread.
#include "platform/graphics.h"

#include <iterator>

#include "platform/log.h"
#include "platform/status.h"
#include "soc/graphics.h"
#include "soc/memory.h"

// Carries out one picture operation at a time on the SoC's graphics engine. GfxControl tests the
// operation and the four pointers, joins buffer and parameters of each picture to a Side, and
// calls the operation through a table indexed by the GFX_OP value. The operation refuses what does
// not suit it, builds the engine's parameter block on its own stack, checks the plane addresses
// and makes the engine call inside timed. Durations in milliseconds go to g_stDspStatus, which is
// shared state: a later call of the same kind overwrites the earlier value.
LOG_SOURCE("DSP", "nt_gfx");

namespace {

/** Source or destination of an operation. */
struct Side {
    // References, not copies: a Side must not outlive the caller's records. GfxControl forms them
    // after its null test, so the operations use them untested.
    const SAL_FRAME_BUF &buf;
    const GFX_FRAME_PRM &prm;
};

SOC_GFX_IMAGE imageOf(const Side &side)
{
    const auto &[buf, prm] = side;
    // Filled by position: size, format, plane addresses, row strides must stay in the order of the
    // SoC's fields.
    return {{prm.width, prm.height},
            prm.format,
            {buf.phyAddr[0], buf.phyAddr[1], buf.phyAddr[2]},
            {buf.stride[0], buf.stride[1], buf.stride[2]}};
}

/** The first two planes, as an ARGB or NV12 picture. */
SOC_GFX_IMAGE copyImageOf(const Side &side)
{
    SOC_GFX_IMAGE image = imageOf(side);
    // A format other than ARGB is handed over as NV12, whatever the caller wrote. The third plane
    // is cleared to match, as neither format has one.
    image.format = side.prm.format == SOC_FORMAT_ARGB ? SOC_FORMAT_ARGB : SOC_FORMAT_NV12;
    image.p_phy_addr[2] = 0;
    image.lineoffset[2] = 0;
    return image;
}

SOC_GFX_REGION cropOf(const Side &side)
{
    // Passed on as it stands. A caller that wants the whole picture has to fill in 0, 0, width,
    // height.
    const SAL_CROP &crop = side.prm.crop;
    return {crop.left, crop.top, crop.width, crop.height};
}

SOC_GFX_REGION wholeOf(const Side &side)
{
    return {0, 0, side.prm.width, side.prm.height};
}

/** The engine asks for a second plane on both sides, even of one-plane formats. */
bool hasPlanes(const SOC_GFX_IMAGE &src, const SOC_GFX_IMAGE &dst)
{
    // The first zero address in this order is the one reported. The third plane is not tested, so
    // a caller with a one-plane picture still has to set phyAddr[1].
    const char *missing = src.p_phy_addr[0] == 0   ? "param.src_img.p_phy_addr[0]  is NULL"
                          : src.p_phy_addr[1] == 0 ? "param.src_img.p_phy_addr[1]is NULL"
                          : dst.p_phy_addr[0] == 0 ? "param.dst_img.p_phy_addr[0] is NULL"
                          : dst.p_phy_addr[1] == 0 ? "param.dst_img.p_phy_addr[1] is NULL"
                                                   : nullptr;
    if (missing)
        LOG_ERROR("%s", missing);
    return !missing;
}

/** Runs an engine call and leaves its duration in the status record. */
template <typename Call>
i32 timed(u32 &duration, Call call)
{
    u32 start = hd_gettime_ms();
    i32 result = call();
    // Unsigned subtraction survives a wrap of the 32-bit clock: from 0xFFFFFFFE to 3 gives 5. The
    // duration is stored before the result is looked at, so failures are timed too.
    duration = hd_gettime_ms() - start;
    return result;
}

i32 GfxScale(const Side &src, const Side &dst)
{
    // A scale keeps the pixel format; a change of format is the work of GFX_OP_TRANSFORM.
    if (src.prm.format != dst.prm.format) {
        LOG_ERROR("gfxscale format different informat 0x%x outformat 0x%x", src.prm.format,
                  dst.prm.format);
        return -1;
    }
    SOC_GFX_SCALE param = {imageOf(src), imageOf(dst), cropOf(src), cropOf(dst), dst.prm.quality};
    // These names refer to the fields of param itself, so the log and the plane check see what the
    // engine will get.
    const auto &[srcImage, dstImage, srcRegion, dstRegion, quality] = param;
    LOG_DEBUG("param.src_img.dim.w:%d,param.src_img.dim.h:%d,param.src_img.lineoffset[0]:%d,"
              "param.src_img.lineoffset[1]:%d,param.src_img.lineoffset[2]:%d",
              srcImage.dim.w, srcImage.dim.h, srcImage.lineoffset[0], srcImage.lineoffset[1],
              srcImage.lineoffset[2]);
    LOG_DEBUG("param.dst_img.dim.w:%d,param.dst_img.dim.h:%dparam.dst_img.lineoffset[0]:%d,"
              "param.dst_img.lineoffset[1]:%d,param.dst_img.lineoffset[2]:%d",
              dstImage.dim.w, dstImage.dim.h, dstImage.lineoffset[0], dstImage.lineoffset[1],
              dstImage.lineoffset[2]);
    LOG_DEBUG("param.src_region.x :%d,param.src_region.y:%d,param.src_region.w:%d,"
              "param.src_region.h:%d",
              srcRegion.x, srcRegion.y, srcRegion.w, srcRegion.h);
    LOG_DEBUG("param.dst_region.x%d,param.dst_region.y:%d,param.dst_region.w:%d,"
              "param.dst_region.h:%d",
              dstRegion.x, dstRegion.y, dstRegion.w, dstRegion.h);
    if (!hasPlanes(srcImage, dstImage))
        return -1;

    // The source's flag decides for both pictures, and just the value 1 counts; the destination's
    // noFlush is not read.
    bool noFlush = src.prm.noFlush == 1;
    i32 result = timed(g_stDspStatus.gfxTimeScale, [&] {
        return noFlush ? vendor_gfx_scale_dma_flush(&param, 0) : hd_gfx_scale(&param);
    });
    if (result != 0) {
        LOG_ERROR(noFlush ? "vendor_gfx_scale_dma_flush fail=%d" : "hd_gfx_scale fail=%d", result);
        return -1;
    }
    return 0;
}

i32 GfxTransfor(const Side &src, const Side &dst)
{
    // The reverse of the scale's rule: equal formats are refused here.
    if (src.prm.format == dst.prm.format) {
        LOG_ERROR("infrm format is same with outfrm format,in 0x%x out 0x%x!", src.prm.format,
                  dst.prm.format);
        return -1;
    }
    if (src.buf.phyAddr[0] == 0 || dst.buf.phyAddr[0] == 0) {
        LOG_ERROR("infrm addr %u outfrm addr %u!", src.buf.phyAddr[0], dst.buf.phyAddr[0]);
        return -1;
    }
    // No region is passed, so the crops of both sides have no effect on a conversion.
    SOC_GFX_CONVERT param = {imageOf(src), imageOf(dst)};
    if (!hasPlanes(param.src_img, param.dst_img))
        return -1;
    i32 result =
        timed(g_stDspStatus.gfxTimeTransform, [&] { return hd_gfx_color_transform(&param); });
    if (result != 0) {
        LOG_ERROR("hd_gfx_color_transform fail=%d", result);
        return -1;
    }
    return 0;
}

SOC_GFX_TURN turnOf(const Side &src, const Side &dst)
{
    // The region is the whole source and crops are ignored; a part has to come as a picture of its
    // own. The direction is read from the destination alone.
    return {imageOf(src), imageOf(dst), wholeOf(src), 0, 0, dst.prm.direction};
}

/** A failure keeps the engine's own code. */
i32 GfxMirror(const Side &src, const Side &dst)
{
    if (dst.prm.direction == 0) {
        LOG_ERROR("outfrm mirror is null!");
        return -1;
    }
    SOC_GFX_TURN param = turnOf(src, dst);
    if (!hasPlanes(param.src_img, param.dst_img))
        return -1;
    // Mirroring and turning use the same engine call and differ in the direction given. The code
    // is returned unlogged here; GfxControl logs it.
    return timed(g_stDspStatus.gfxTimeRotate, [&] { return hd_gfx_rotate(&param); });
}

/** The duration of a failure is not kept. */
i32 GfxRotation(const Side &src, const Side &dst)
{
    if (dst.prm.direction == 0) {
        LOG_ERROR("outfrm rotation is null!");
        return -1;
    }
    SOC_GFX_TURN param = turnOf(src, dst);
    if (!hasPlanes(param.src_img, param.dst_img))
        return -1;
    // Timed into a local first, so a failed turn leaves gfxTimeRotate, which mirrors write too, as
    // it was.
    u32 duration = 0;
    i32 result = timed(duration, [&] { return hd_gfx_rotate(&param); });
    if (result != 0) {
        LOG_ERROR("hd_gfx_rotate fail=%d", result);
        return -1;
    }
    g_stDspStatus.gfxTimeRotate = duration;
    return 0;
}

i32 GfxCopy(const Side &src, const Side &dst)
{
    constexpr u32 noColourKey = 0;
    constexpr u32 opaque = 255;
    // The copied region has the source's size, not the destination's, and neither crop is read.
    SOC_GFX_COPY param = {
        copyImageOf(src), copyImageOf(dst), wholeOf(src), 0, 0, noColourKey, opaque};
    if (!hasPlanes(param.src_img, param.dst_img))
        return -1;
    bool noFlush = src.prm.noFlush == 1;
    i32 result = timed(g_stDspStatus.gfxTimeCopy, [&] {
        return noFlush ? vendor_gfx_copy_no_flush(&param) : hd_gfx_copy(&param);
    });
    // A failed copy without flush is logged by GfxControl alone, with the -1 made here.
    if (result != 0 && !noFlush)
        LOG_ERROR("hd_gfx_copy fail=%d", result);
    return result == 0 ? 0 : -1;
}

using Operation = i32 (*)(const Side &src, const Side &dst);

/** By GFX_OP. */
constexpr Operation operations[] = {GfxScale, GfxTransfor, GfxMirror, GfxRotation,
                                    nullptr,  nullptr,     GfxCopy};
// The position in the table is the operation's number: 4 and 5 hold nullptr and copy stands at 6,
// which makes seven entries. A new GFX_OP value needs its entry at the same position.
static_assert(std::size(operations) == GFX_OP_COPY + 1);

} // namespace

i32 GfxControl(u32 op, const SAL_FRAME_BUF *srcBuf, const GFX_FRAME_PRM *srcPrm,
               const SAL_FRAME_BUF *dstBuf, const GFX_FRAME_PRM *dstPrm)
{
    // Answered before the pointers are tested, so this operation succeeds even with null
    // arguments.
    if (op == GFX_OP_NONE)
        return 0;
    i32 result = -1;
    // The range test has to come before the lookup: 7 would read behind the table, while 5 is
    // inside it and finds nullptr. Both leave the result at -1.
    if (op < std::size(operations) && operations[op]) {
        if (srcBuf && srcPrm && dstBuf && dstPrm)
            result = operations[op]({*srcBuf, *srcPrm}, {*dstBuf, *dstPrm});
        else
            LOG_ERROR("pstSrcBuf %p, pstSrcPrm %p,pstDstBuf %p, pstDstPrm %p", srcBuf, srcPrm,
                      dstBuf, dstPrm);
    }
    // Reached by failures of the operations as well as by unknown numbers and null arguments.
    if (result != 0)
        LOG_INFO("idx %d s32Ret %d", op, result);
    return result;
}

i32 NtGfx_DownSample()
{
    // Touches no picture and reports success.
    return 0;
}

i32 NtGfx_I420toNV12()
{
    return 0;
}
