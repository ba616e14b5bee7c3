// Turns frame descriptors into requests for the graphics engine. Called for nearly every frame, by
// the distribution, encoder, display, face and overlay modules.
#include "platform/frame_transform.h"

#include <iterator>

#include "platform/align.h"
#include "platform/graphics.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "hal_bufTransform");

namespace {

/** One side of a request to the engine. */
struct Side {
    SAL_FRAME_BUF buf = {};
    GFX_FRAME_PRM prm = {};

    /** The whole picture of a descriptor. */
    Side(const SAL_FRAME_BUF &frame, u32 format, u32 planes = 2)
        : Side(frame.width, frame.height, format, frame.noFlush)
    {
        for (u32 i = 0; i < planes; i++)
            setPlane(i, frame.phyAddr[i], frame.stride[i]);
    }

    /** The picture of a SoC record, always as NV12. */
    Side(const SOC_VIDEO_FRAME &record, u32 noFlush)
        : Side(record.planeWidth[0], record.planeHeight[0], SOC_FORMAT_NV12, noFlush)
    {
        for (u32 i = 0; i < 2; i++)
            setPlane(i, record.phyAddr[i], record.lineOffset[i]);
    }

    Side(u32 width, u32 height, u32 format, u32 noFlush)
    {
        prm.width = width;
        prm.height = height;
        prm.format = format;
        prm.crop = {0, 0, width, height};
        prm.noFlush = noFlush;
    }

    void setPlane(u32 plane, u32 phyAddr, u32 stride)
    {
        buf.phyAddr[plane] = phyAddr;
        buf.stride[plane] = stride;
    }
};

bool areGiven(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (src && dst)
        return true;
    LOG_ERROR("failed pSrcFrame %p pDstFrame %p ", src, dst);
    return false;
}

i32 runEngine(GFX_OP op, const Side &src, const Side &dst)
{
    i32 result = GfxControl(op, &src.buf, &src.prm, &dst.buf, &dst.prm);
    if (result != 0) {
        LOG_ERROR("failed ret =%d ", result);
        return -1;
    }
    return 0;
}

/** The engine copies faster than it scales. */
i32 copyOrScale(const Side &src, const Side &dst)
{
    bool isCopy = src.prm.width == dst.prm.width && src.prm.height == dst.prm.height;
    return runEngine(isCopy ? GFX_OP_COPY : GFX_OP_SCALE, src, dst);
}

SocPixelFormat socFormatOf(u32 dataFormat)
{
    switch (dataFormat) {
    case SAL_FORMAT_NV12:
    case SOC_FORMAT_NV12:
    case SOC_FORMAT_NV12_CAPTURE:
        return SOC_FORMAT_NV12;
    case SAL_FORMAT_GREY:
    case SOC_FORMAT_GREY:
        return SOC_FORMAT_GREY;
    case SAL_FORMAT_ARGB:
    case SOC_FORMAT_ARGB:
        return SOC_FORMAT_ARGB;
    }
    return SOC_FORMAT_RAW;
}

/** The format of both sides of an operation; each knows one more besides NV12. */
u32 formatOf(const SAL_FRAME_BUF &frame, SocPixelFormat other)
{
    SocPixelFormat format = socFormatOf(frame.dataFormat);
    if (format == SOC_FORMAT_NV12 || format == other)
        return format;
    LOG_WARN("dataFormat error %d,use default NV12!!!", frame.dataFormat);
    return SOC_FORMAT_NV12;
}

/** Turns or mirrors by the destination's rotate; 0 gives no direction, which the engine refuses. */
i32 turn(GFX_OP op, const u32 (&directions)[4], const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    if (src->phyAddr[0] == 0 || dst->phyAddr[0] == 0) {
        LOG_ERROR("phy is null ");
        return -1;
    }
    u32 format = formatOf(*src, SOC_FORMAT_ARGB);
    Side to(*dst, format);
    to.prm.direction = dst->rotate < std::size(directions) ? directions[dst->rotate] : 0;
    return runEngine(op, Side(*src, format), to);
}

} // namespace

SAL_FRAME_BUF dsp::partOf(const SAL_FRAME_BUF &frame, const SAL_CROP &part)
{
    const u32 pixelBytes = socFormatOf(frame.dataFormat) == SOC_FORMAT_ARGB ? 4 : 1;
    // A chroma row serves two rows, a chroma pair two columns.
    const u32 offsets[] = {part.top * frame.stride[0] + part.left * pixelBytes,
                           part.top / 2 * frame.stride[1] + alignDown(part.left, 2)};
    SAL_FRAME_BUF picture = frame;
    picture.width = part.width;
    picture.height = part.height;
    picture.crop = {};
    for (u32 plane : {0, 1}) {
        picture.phyAddr[plane] += offsets[plane];
        if (picture.virAddr[plane])
            picture.virAddr[plane] += offsets[plane];
    }
    return picture;
}

i32 HAL_bufQuickCopy(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    if (src->phyAddr[0] == 0 || dst->phyAddr[0] == 0) {
        LOG_ERROR("phy is null %p %p", reinterpret_cast<void *>(src->phyAddr[0]),
                  reinterpret_cast<void *>(dst->phyAddr[0]));
        return -1;
    }
    u32 format = formatOf(*src, SOC_FORMAT_ARGB);
    const SAL_CROP &crop = src->crop;
    const SAL_CROP part = {crop.left, crop.top, crop.width ? crop.width : src->width,
                           crop.height ? crop.height : src->height};
    return copyOrScale(Side(dsp::partOf(*src, part), format), Side(*dst, format));
}

i32 HAL_bufQuickCopyNT(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    const SOC_VIDEO_FRAME *srcRecord = src->pVideoFrame;
    const SOC_VIDEO_FRAME *dstRecord = dst->pVideoFrame;
    if (!srcRecord || !dstRecord) {
        LOG_ERROR("pstSrcVideoFrame is null ");
        return -1;
    }
    if (srcRecord->phyAddr[0] == 0 || srcRecord->phyAddr[1] == 0 || dstRecord->phyAddr[0] == 0 ||
        dstRecord->phyAddr[1] == 0) {
        LOG_ERROR("phy is null ");
        return -1;
    }
    if (srcRecord->pixelFormat != SOC_FORMAT_NV12 &&
        srcRecord->pixelFormat != SOC_FORMAT_NV12_CAPTURE) {
        LOG_ERROR("not implement yet ret = %d!!!", 0);
        return -1;
    }
    Side from(*srcRecord, src->noFlush);
    Side to(*dstRecord, 0);
    return copyOrScale(from, to);
}

i32 Dup_halRawBufCopy(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    if (!src->pVideoFrame || !dst->pVideoFrame) {
        LOG_ERROR("pstSrcVideoFrame is null ");
        return -1;
    }
    constexpr u32 rawStride = 320;
    Side from(*src->pVideoFrame, 0);
    Side to(*dst->pVideoFrame, 0);
    from.buf.phyAddr[1] = from.buf.phyAddr[0] + from.prm.width * from.prm.height;
    from.buf.stride[0] = rawStride;
    from.buf.stride[1] = rawStride;
    to.buf.phyAddr[1] = to.buf.phyAddr[0] + to.prm.width * to.prm.height;
    return runEngine(GFX_OP_COPY, from, to);
}

i32 HAL_bufQuickScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    return runEngine(GFX_OP_SCALE, Side(*src, SOC_FORMAT_NV12), Side(*dst, SOC_FORMAT_NV12));
}

i32 HAL_bufQuickScaleI420(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    Side from(*src, SOC_FORMAT_I420, 3);
    from.prm.noFlush = 0;
    return runEngine(GFX_OP_SCALE, from, Side(*dst, SOC_FORMAT_I420, 3));
}

i32 HAL_bufQuickCropScale(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    if (!areGiven(src, dst))
        return -1;
    u32 format = formatOf(*src, SOC_FORMAT_GREY);
    Side from(*src, format);
    Side to(*dst, format);
    from.prm.crop = src->crop;
    to.prm.crop = dst->crop;
    LOG_DEBUG("srcPrm.width :%d,srcPrm.height:%d,srcBuf.stride[0]:%d,srcBuf.stride[1]:%d",
              from.prm.width, from.prm.height, from.buf.stride[0], from.buf.stride[1]);
    LOG_DEBUG("dstPrm.width:%d,dstPrm.height:%d,dstBuf.stride[0]:%d,dstBuf.stride[1]:%d",
              to.prm.width, to.prm.height, to.buf.stride[0], to.buf.stride[1]);
    LOG_DEBUG("srcPrm.crop.left :%d,srcPrm.crop.top:%d,srcPrm.crop.width:%d,srcPrm.crop.height:%d",
              src->crop.left, src->crop.top, src->crop.width, src->crop.height);
    LOG_DEBUG("dstPrm.crop.left:%d,dstPrm.crop.top:%d,dstPrm.crop.width:%d,dstPrm.crop.height:%d",
              dst->crop.left, dst->crop.top, dst->crop.width, dst->crop.height);
    LOG_DEBUG("dstBuf.phyAddr[0]:0x%x,dstBuf.phyAddr[1]:0x%x", to.buf.phyAddr[0],
              to.buf.phyAddr[1]);
    return runEngine(GFX_OP_SCALE, from, to);
}

i32 HAL_bufQuickRotate(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    return turn(GFX_OP_ROTATE, {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270}, src, dst);
}

i32 HAL_bufQuickMirror(const SAL_FRAME_BUF *src, const SAL_FRAME_BUF *dst)
{
    return turn(GFX_OP_MIRROR, {0, SOC_MIRROR_X, SOC_MIRROR_Y, SOC_MIRROR_XY}, src, dst);
}

i32 HAL_bufFrameMap(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst)
{
    if (!src || !dst || !src->pVideoFrame) {
        LOG_ERROR("failed pSrcFrame %p pDstFrame %p ", src, dst);
        return -1;
    }
    dst->phyAddr[0] = src->phyAddr[0];
    void *pixels = HAL_memMmap(0, src->phyAddr[0], src->width * src->height * 3 / 2);
    dst->virAddr[0] = static_cast<u8 *>(pixels);
    const SOC_VIDEO_FRAME &record = *src->pVideoFrame;
    LOG_INFO("%u_%u_%u | %u_%u_%u | 0x%x 0x%x", record.planeWidth[0], record.planeHeight[0],
             record.lineOffset[0], record.planeWidth[1], record.planeHeight[1],
             record.lineOffset[1], dst->phyAddr[0], reinterpret_cast<u32>(pixels));
    return pixels ? 0 : -1;
}
