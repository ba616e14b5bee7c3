// Crops around faces, and rectangles kept inside the picture.
#include "platform/geometry.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/align.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "sal_func");

namespace {

/** Chroma is shared by two pixels: a crop begins at an even one. */
u32 even(float position)
{
    return dsp::alignUp(static_cast<u32>(position), 2);
}

/** Where a stretch begins that reaches `half` to both sides of its centre, inside the picture. */
float place(float centre, float half, u32 length, u32 pictureLength)
{
    if (centre < half)
        return 0;
    if (pictureLength < centre + half)
        return pictureLength - length;
    return centre - half;
}

/** Rounds a stretch to a multiple of four and moves it back into the picture. */
void fit(u32 &position, u32 &length, u32 pictureLength)
{
    u32 whole = dsp::alignUp(length, 4);
    length = whole <= pictureLength ? whole : dsp::alignDown(pictureLength, 4);
    if (position + length > pictureLength)
        position = dsp::alignDown(pictureLength - length, 2);
}

} // namespace

i32 SAL_calMaxComDivisor(u32 a, u32 b)
{
    if (a == 0 || b == 0) {
        LOG_ERROR("input can not be 0");
        return -1;
    }
    return std::gcd(a, b);
}

i32 SAL_calCropRectWithRatio(u32 srcW, u32 srcH, u32 ratioW, u32 ratioH, u32 minMul, u32 align,
                             const NORM_RECT *face, SAL_CROP *crop)
{
    if (!crop || !face) {
        LOG_ERROR("empty input %p %p", static_cast<void *>(crop), static_cast<const void *>(face));
        return -1;
    }
    if (srcW == 0 || srcH == 0 || ratioW == 0 || ratioH == 0) {
        LOG_ERROR("Width and height cannot be %d %d %d %d", srcW, srcH, ratioW, ratioH);
        return -1;
    }
    align = std::max(align, 1U);
    minMul = dsp::alignUp(std::max(minMul, 1U), align);
    const u32 maxMul = dsp::alignDown(std::min(srcH / ratioH, srcW / ratioW), align);
    if (minMul > maxMul || srcW < 4 || srcH < 4) {
        *crop = {0, 0, srcW, srcH};
        LOG_ERROR("crop pic is bigger than src pic");
        return -1;
    }

    // Wanted: one and a half times the face's width and twice its height, around a point a quarter
    // of the face below its top edge.
    const float wantedW = 1.5F * std::trunc(face->w * srcW);
    const float wantedH = 2.0F * std::trunc(face->h * srcH);
    const float centreX = std::trunc((face->x + face->w / 2) * srcW);
    const float centreY = std::trunc((face->y + face->h / 4) * srcH);

    u32 multiple = minMul;
    while (multiple < maxMul && (multiple * ratioW < wantedW || multiple * ratioH < wantedH))
        multiple += align;
    u32 width = multiple * ratioW;
    u32 height = multiple * ratioH;
    const float left = place(centreX, width / 2.0F, width, srcW);
    const float top = place(centreY, height / 2.0F, height, srcH);
    u32 x = even(left);
    u32 y = even(top);

    // Still too small for the face: it grows to the edge that has room.
    if (height < wantedH && srcH > top + height) {
        const u32 grownH = srcH - top;
        const u32 grownW = u64{ratioW} * grownH / ratioH;
        if (height < grownH && grownW <= srcW) {
            width = grownW;
            height = grownH;
            x = even(place(centreX, width / 2, width, srcW));
        }
    } else if (width < wantedW && srcW > left + width) {
        const u32 grownW = srcW - left;
        const u32 grownH = u64{ratioH} * grownW / ratioW;
        if (width < grownW && grownH < srcH) {
            width = grownW;
            height = grownH;
            y = even(place(centreY, height / 2, height, srcH));
        }
    } else if (srcW < wantedW && srcH < wantedH) {
        width = dsp::alignDown(maxMul * ratioW, 4);
        height = dsp::alignDown(maxMul * ratioH, 4);
        x = even(std::max(centreX - width / 2, 0.0F));
        y = even(std::max(centreY - height / 2, 0.0F));
    }
    fit(x, width, srcW);
    fit(y, height, srcH);
    *crop = {x, y, width, height};
    return 0;
}

i32 SAL_checkPosInRect(NORM_RECT *rect)
{
    constexpr float nearZero = 0.000001F;
    constexpr float nearOne = 0.999999F;
    if (!rect) {
        LOG_ERROR("input empty");
        return -1;
    }
    if (rect->x < nearZero) {
        LOG_WARN("x is %f", rect->x);
        rect->x = 0;
    }
    if (rect->x + rect->w > nearOne) {
        LOG_INFO("x is %f, w is %f", rect->x, rect->w);
        rect->x = 1 - rect->w;
    }
    if (rect->y < nearZero) {
        LOG_WARN("y is %f", rect->y);
        rect->y = 0;
    }
    if (rect->y + rect->h > nearOne) {
        LOG_INFO("y is %f, h is %f", rect->y, rect->h);
        rect->y = 1 - rect->h;
    }
    return 0;
}
