// Shrinks pictures by taking the mean of two pixels for each new one. Called for every picture that
// the face module is given.
#include "picture/down_sample.h"

#include <cstring>
#include <initializer_list>

#include "platform/align.h"

namespace {

constexpr u8 bandLuma = 251;
constexpr u8 bandChroma = 128;

/** Where the picture lies in the destination, in even numbers; the rest becomes bands. */
struct Window {
    u32 left;
    u32 top;
    u32 width;
    u32 height;
    float ratio; // of source to picture, in both directions
};

struct Plane {
    const u8 *src;
    u32 srcPitch;
    u8 *dst;
    u32 dstPitch;
    u32 rows;
    u32 subsampling; // luma rows and columns for each of this plane's
    u32 pixelBytes;  // 2 for chroma pairs
    u8 band;
};

/** The picture fills the width. */
Window ZORDS_downsmp_frame_horpad(const ZORDS_FRAME_PRM &prm)
{
    Window window = {0, 0, prm.dstWidth, prm.dstHeight,
                     static_cast<float>(prm.srcWidth) / prm.dstWidth};
    if (prm.dstWidth * prm.srcHeight != prm.dstHeight * prm.srcWidth) {
        float aspect = static_cast<float>(prm.srcWidth) / prm.srcHeight;
        u32 height = static_cast<u32>(prm.dstWidth / aspect);
        window.top = dsp::alignDown((prm.dstHeight - height) / 2, 2);
        window.height = dsp::alignDown(height, 2);
    }
    return window;
}

/** The picture fills the height. */
Window ZORDS_downsmp_frame_verpad(const ZORDS_FRAME_PRM &prm)
{
    float aspect = static_cast<float>(prm.srcWidth) / prm.srcHeight;
    u32 width = static_cast<u32>(aspect * prm.dstHeight);
    return {dsp::alignDown((prm.dstWidth - width) / 2, 2), 0, dsp::alignDown(width, 2),
            prm.dstHeight, static_cast<float>(prm.srcHeight) / prm.dstHeight};
}

void draw(const Plane &plane, const Window &window)
{
    const u32 width = window.width / plane.subsampling;
    const u32 height = window.height / plane.subsampling;
    const u32 left = window.left / plane.subsampling * plane.pixelBytes;
    const u32 right = left + width * plane.pixelBytes;
    const u32 top = window.top / plane.subsampling;
    const u32 bottom = top + height;

    memset(plane.dst, plane.band, top * plane.dstPitch);
    for (u32 y = top; y < bottom; y++) {
        u8 *row = plane.dst + y * plane.dstPitch;
        memset(row, plane.band, left);
        memset(row + right, plane.band, plane.dstPitch - right);
    }
    memset(plane.dst + bottom * plane.dstPitch, plane.band, (plane.rows - bottom) * plane.dstPitch);

    auto sample = plane.pixelBytes == 2 ? ZORDS_downsmp_proc_uv_NV12 : ZORDS_downsmp_proc;
    sample(plane.dst + top * plane.dstPitch + left, plane.src, width, height, plane.dstPitch,
           plane.srcPitch, window.ratio);
}

/** Whether all sizes suit; sides of the destination are multiples of `dstMultiple`. */
ZordsResult check(const ZORDS_FRAME_PRM *pPrm, u32 dstMultiple)
{
    if (!pPrm)
        return ZORDS_NO_RECORD;
    const ZORDS_FRAME_PRM &prm = *pPrm;
    bool isValid = prm.srcBuf && prm.dstBuf && prm.dstWidth > 0 && prm.dstHeight > 0 &&
                   prm.dstWidth <= prm.srcWidth && prm.dstHeight <= prm.srcHeight &&
                   prm.srcWidth % 4 == 0 && prm.srcHeight % 4 == 0 &&
                   prm.dstWidth % dstMultiple == 0 && prm.dstHeight % dstMultiple == 0;
    return isValid ? ZORDS_DONE : ZORDS_BAD_SIZE;
}

u32 shrink(const ZORDS_FRAME_PRM &prm, std::initializer_list<Plane> planes)
{
    float across = static_cast<float>(prm.srcWidth) / prm.dstWidth;
    float down = static_cast<float>(prm.srcHeight) / prm.dstHeight;
    Window window =
        across >= down ? ZORDS_downsmp_frame_horpad(prm) : ZORDS_downsmp_frame_verpad(prm);
    for (const Plane &plane : planes)
        draw(plane, window);
    return ZORDS_DONE;
}

Plane lumaPlane(const ZORDS_FRAME_PRM &prm, u32 pitch)
{
    return {prm.srcBuf, pitch, prm.dstBuf, prm.dstWidth, prm.dstHeight, 1, 1, bandLuma};
}

/** U and V follow the luma plane, each a quarter of its size. */
u32 shrinkI420(const ZORDS_FRAME_PRM &prm, u32 pitch, u32 lumaSize)
{
    const u8 *srcU = prm.srcBuf + lumaSize;
    const u8 *srcV = srcU + lumaSize / 4;
    u8 *dstU = prm.dstBuf + prm.dstWidth * prm.dstHeight;
    u8 *dstV = dstU + prm.dstWidth * prm.dstHeight / 4;
    Plane u = {srcU, pitch / 2, dstU, prm.dstWidth / 2, prm.dstHeight / 2, 2, 1, bandChroma};
    Plane v = u;
    v.src = srcV;
    v.dst = dstV;
    return shrink(prm, {lumaPlane(prm, pitch), u, v});
}

/** Rows and columns are counted in 1/1024 of a source pixel. */
template <u32 pixelBytes>
void sample(u8 *dst, const u8 *src, u32 w, u32 h, u32 dstPitch, u32 srcPitch, float ratio)
{
    const u32 half = static_cast<u32>(ratio * 0.5F);
    const u32 step = static_cast<u32>(ratio * 1024);
    for (u32 y = 0; y < h; y++, dst += dstPitch) {
        const u8 *row = src + (half + (y * step >> 10)) * srcPitch;
        u32 position = 0;
        for (u32 x = 0; x < w * pixelBytes; x += pixelBytes, position += step) {
            const u8 *first = row + (position >> 10) * pixelBytes;
            const u8 *second = first + half * pixelBytes;
            for (u32 i = 0; i < pixelBytes; i++)
                dst[x + i] = static_cast<u8>((first[i] + second[i] + 1) >> 1);
        }
    }
}

} // namespace

u32 ZORDS_DownSmpOneFrame_NV12(const ZORDS_FRAME_PRM *pPrm)
{
    if (ZordsResult result = check(pPrm, 2); result != ZORDS_DONE)
        return result;
    const ZORDS_FRAME_PRM &prm = *pPrm;
    Plane chroma = {prm.srcBuf + prm.srcStride * (prm.srcHeight + prm.srcPadRows),
                    prm.srcStride,
                    prm.dstBuf + prm.dstWidth * prm.dstHeight,
                    prm.dstWidth,
                    prm.dstHeight / 2,
                    2,
                    2,
                    bandChroma};
    return shrink(prm, {lumaPlane(prm, prm.srcStride), chroma});
}

u32 ZORDS_DownSmpOneFrame_I420(const ZORDS_FRAME_PRM *pPrm)
{
    if (ZordsResult result = check(pPrm, 2); result != ZORDS_DONE)
        return result;
    return shrinkI420(*pPrm, pPrm->srcStride,
                      pPrm->srcStride * (pPrm->srcHeight + pPrm->srcPadRows));
}

u32 ZORDS_DownSmpOneFrame(const ZORDS_FRAME_PRM *pPrm)
{
    if (ZordsResult result = check(pPrm, 4); result != ZORDS_DONE)
        return result;
    return shrinkI420(*pPrm, pPrm->srcWidth, pPrm->srcWidth * pPrm->srcHeight);
}

u32 ZORDS_DownSmpOneFrame_Y(const ZORDS_FRAME_PRM *pPrm)
{
    if (ZordsResult result = check(pPrm, 2); result != ZORDS_DONE)
        return result;
    return shrink(*pPrm, {lumaPlane(*pPrm, pPrm->srcWidth)});
}

void ZORDS_downsmp_proc(u8 *dst, const u8 *src, u32 w, u32 h, u32 dstPitch, u32 srcPitch,
                        float ratio)
{
    sample<1>(dst, src, w, h, dstPitch, srcPitch, ratio);
}

void ZORDS_downsmp_proc_uv_NV12(u8 *dst, const u8 *src, u32 w, u32 h, u32 dstPitch, u32 srcPitch,
                                float ratio)
{
    sample<2>(dst, src, w, h, dstPitch, srcPitch, ratio);
}

// The other layouts sample their planes alike.
ZORDS_SAMPLER ZORDS_downsmp_proc_I420 __attribute__((alias("ZORDS_downsmp_proc")));
ZORDS_SAMPLER ZORDS_downsmp_proc_uv_I420 __attribute__((alias("ZORDS_downsmp_proc")));
ZORDS_SAMPLER ZORDS_downsmp_proc_NV12 __attribute__((alias("ZORDS_downsmp_proc")));
