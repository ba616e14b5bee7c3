// The distance between the eyes, by which faces are judged too small or good enough.
#include <algorithm>
#include <cmath>

#include "face/pictures/modelling.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_image");

namespace {

/** The whole pixel at a fraction of a side; places outside the picture count as its edge. */
i32 pixelAt(float fraction, u32 side)
{
    return fraction > 0 ? std::min(fraction, 1.0F) * side : 0;
}

} // namespace

i32 Dfr_ImageEyeDist(const SAL_VideoPoint *points, u32 width, u32 height, u32 *distance)
{
    if (!points || !distance) {
        LOG_ERROR("pstLMPointPrm %p", points);
        return -1;
    }
    const i32 x = pixelAt(points[0].x, width) - pixelAt(points[1].x, width);
    const i32 y = pixelAt(points[0].y, height) - pixelAt(points[1].y, height);
    *distance = std::sqrt(float(x * x + y * y));
    return 0;
}
