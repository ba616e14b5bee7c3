/*
 * Works out the size at which a picture fills the modelling frame, and reduces or copies NV12
 * pictures. reducePicture and copyPart work between frames and flush the target's cache.
 * Dfr_ImageDownSample writes to bare memory, so its caller has to set the frame's layout from the
 * size it returns.
 */
#include "face/pictures/picture_size.h"

#include <algorithm>
#include <cstring>

#include "face/pictures/bm_buffer.h"
#include "picture/down_sample.h"
#include "platform/align.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u32 sideMultiple = 4;
constexpr u32 smallestSide = 32;

i32 reduce(const ZORDS_FRAME_PRM &prm)
{
    if (u32 result = ZORDS_DownSmpOneFrame_NV12(&prm); result != ZORDS_DONE) {
        LOG_ERROR("ZORDS_DownSmpOneFrame_NV12 fail! ret:%x", result);
        return -1;
    }
    return 0;
}

} // namespace

DFR_SIZE dsp::fullSize(u32 width, u32 height)
{
    // In whole numbers: with a factor some 960 would become 956.
    const u32 longer = std::max(width, height);
    // With a side of 960, 1920 x 1090 gives 960 x 545, cut to 960 x 544. A smaller picture gets a
    // larger size, and one side at least must not be 0.
    return {alignDown(width * BM_FRAME_SIDE / longer, sideMultiple),
            alignDown(height * BM_FRAME_SIDE / longer, sideMultiple)};
}

i32 Dfr_ImageDownSample(u32 width, u32 height, u32 *outWidth, u32 *outHeight, const u8 *src,
                        u8 *dst)
{
    const DFR_SIZE size = dsp::fullSize(width, height);
    // Refuses long strips: 3200 x 100 would become 960 x 28.
    if (size.width < smallestSide || size.height < smallestSide) {
        LOG_ERROR("Irregular shapes, srcw = %d, srch=%d, downw= %d, downh= %d!", width, height,
                  size.width, size.height);
        return -1;
    }
    *outWidth = size.width;
    *outHeight = size.height;
    // A height of 1082 goes in as 1080 and a remainder of 2, because the chroma begins only after
    // all 1082 rows of luma.
    return reduce({src, dsp::alignDown(width, sideMultiple), dsp::alignDown(height, sideMultiple),
                   width, height % sideMultiple, dst, size.width, size.height});
}

i32 dsp::reducePicture(const SAL_FRAME_BUF &from, SAL_FRAME_BUF &to, DFR_SIZE size)
{
    // The target takes the new size even if the reduction then fails.
    HAL_salBuffUpdateStruct(&to, size.width, size.height, sideMultiple);
    if (reduce({from.virAddr[0], from.width, from.height, from.stride[0], 0, to.virAddr[0],
                size.width, size.height}) != 0)
        return -1;
    HAL_memFlushCache(to.virAddr[0], to.bufLen);
    return 0;
}

void dsp::copyPart(const SAL_FRAME_BUF &from, const SAL_CROP &part, SAL_FRAME_BUF &to)
{
    const u8 *luma = from.virAddr[0] + part.top * from.stride[0] + part.left;
    // Chroma has half the rows, but its U and V bytes alternate, so the column offset stays the
    // same: top 100 and left 40 lead to row 50, byte 40. An even left keeps the pairs whole.
    const u8 *chroma = from.virAddr[1] + part.top / 2 * from.stride[1] + part.left;
    for (u32 y = 0; y < part.height; y++)
        memcpy(to.virAddr[0] + y * to.stride[0], luma + y * from.stride[0], part.width);
    for (u32 y = 0; y < part.height / 2; y++)
        memcpy(to.virAddr[1] + y * to.stride[1], chroma + y * from.stride[1], part.width);
    HAL_memFlushCache(to.virAddr[0], to.bufLen);
}
