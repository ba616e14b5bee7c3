#include "face/stages/helmet.h"

#include <algorithm>

#include "face/dfr_hal.h"
#include "face/stages/visible_face.h"
#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

constexpr u32 shortestSide = 16; // that the graphics engine scales

/** What is cut out in one direction. */
struct Range {
    u32 start;
    u32 length;
};

/** How much of a face's size is cut out before its start, and how much from there on. */
struct Margin {
    float before;
    float after;
};
constexpr Margin acrossFace = {0.1F, 1.1F};
constexpr Margin alongFace = {0.7F, 1.05F};

Range rangeOf(u32 size, float faceStart, float faceLength, const Margin &margin, u32 multiple)
{
    const u32 start = size * std::clamp(faceStart, 0.0F, 1.0F);
    const u32 length = size * faceLength;
    const float end = start + margin.after * length;
    Range range = {0, std::min<u32>(size, end)};
    if (start > margin.before * length) {
        range.start = start - margin.before * length;
        range.length = size < end ? size - range.start : (margin.before + margin.after) * length;
    }
    range.start = dsp::alignDown(range.start, 2);
    range.length = dsp::alignDown(range.length, multiple);
    if (range.length < shortestSide) {
        range.length = shortestSide;
        range.start = std::min(range.start, size - shortestSide);
    }
    return range;
}

} // namespace

i32 Dfr_drvCopyHelmetFace(const SAL_FRAME_BUF *source, const SAL_FRAME_BUF *helmet,
                          const NORM_RECT *face)
{
    if (!source || !helmet || !face) {
        LOG_ERROR("Input pstVSrcFrm %p, pstVDstFrm %p, pstFacePosPrm %p ", source, helmet, face);
        return -1;
    }
    const Range x = rangeOf(source->width, face->x, face->w, acrossFace, 4);
    const Range y = rangeOf(source->height, face->y, face->h, alongFace, 2);
    SAL_FRAME_BUF from = *source, to = *helmet;
    from.crop = {x.start, y.start, x.length, y.length};
    to.crop = {0, 0, to.width, to.height};
    const i32 status = HAL_bufQuickCropScale(&from, &to);
    if (status != 0)
        LOG_ERROR("status %d", status);
    return status;
}

u32 Dfr_drvHelmetDetect(DfrBuffer *buf, u32 person)
{
    SAL_FRAME_BUF(&frames)[DFR_FRAME_NUM] = buf->stBufPrms;
    const DfrFaceRec face = dsp::visibleFace(buf->moment, person);
    if (i32 status = Dfr_drvCopyHelmetFace(&frames[VIS_BASE], &frames[VIS_HELMET], &face.rect)) {
        LOG_ERROR("ret 0x%x", status);
        return 0;
    }
    const DfrHalProcPrm prm = {0, 0, DFR_PROC_HELMET, buf};
    u32 isWorn = 0;
    if (DfrHal_HelmetProc(&prm, &isWorn) != 0)
        LOG_INFO("helmet send frame failed!");
    return isWorn;
}
