// Converts analysis results.
#include "pack/analysis_result.h"

#include <algorithm>
#include <cstring>

#include "platform/log.h"

LOG_SOURCE("DSP", "vca_privInfo_conver");

namespace {

constexpr u8 targetType = 4;
constexpr u8 colourMark = 0xDB; // the colour follows

/** The last two bytes of `attr` stay the caller's. */
void fillTarget(VCA_TARGET &target, u32 kind, u32 alarmFlag, u32 colour, const NORM_RECT &rect)
{
    target.id = kind;
    target.type = targetType;
    target.alarmFlag = static_cast<u8>(alarmFlag);
    target.attr[0] = colourMark;
    target.attr[1] = static_cast<u8>(colour >> 16);
    target.attr[2] = static_cast<u8>(colour >> 8);
    target.attr[3] = static_cast<u8>(colour);
    target.rect = rect;
}

u32 colourOf(const VCA_TARGET &target)
{
    return target.attr[1] << 16 | target.attr[2] << 8 | target.attr[3];
}

i32 copyStream(const IVS_PARAM *src, IVS_PARAM *dst)
{
    if (!dsp::hasBuffer(src) || !dsp::hasBuffer(dst)) {
        LOG_ERROR("param is NULL!");
        return -1;
    }
    if (dst->bufferSize < src->dataLength) {
        LOG_ERROR("dst buf not enough!");
        return -1;
    }
    dst->width = src->width;
    dst->height = src->height;
    memcpy(dst->buffer, src->buffer, src->dataLength);
    dst->dataLength = src->dataLength;
    return 0;
}

} // namespace

i32 Priv_HalCpyPrivResult(const PRIV_PROCESS_OUT *src, PRIV_PROCESS_OUT *dst)
{
    if (!src) {
        LOG_ERROR("pstSrc is NULL!");
        return -1;
    }
    if (!dst) {
        LOG_ERROR("pstDst is NULL!");
        return -1;
    }
    dst->reserved = src->reserved;
    dst->time = src->time;
    dst->faceNum = std::min(src->faceNum, PRIV_FACE_MAX);
    std::copy_n(src->face, dst->faceNum, dst->face);
    dst->mdKind = src->mdKind;
    dst->mdColor = src->mdColor;
    std::ranges::copy(src->mdHead, dst->mdHead);
    std::ranges::copy(src->mdType, dst->mdType);
    dst->mdNum = std::min(src->mdNum, PRIV_MD_MAX);
    std::copy_n(src->mdRect, dst->mdNum, dst->mdRect);
    return 0;
}

i32 Priv_ConvertToVcaTargetList(const PRIV_PROCESS_OUT *in, IVS_META_DATA *meta)
{
    if (!in || !meta || !meta->targets) {
        LOG_ERROR("param is NULL!");
        return -1;
    }
    const u32 faces = std::min({meta->targetNum, in->faceNum, PRIV_FACE_MAX});
    const u32 boxes = std::min({meta->targetNum - faces, in->mdNum, PRIV_MD_MAX});
    VCA_TARGET *target = meta->targets;
    for (const PRIV_FACE_ENTRY &face : std::span(in->face, faces))
        fillTarget(*target++, face.kind, face.alarmFlag, face.color, face.rect);
    for (const NORM_RECT &rect : std::span(in->mdRect, boxes))
        fillTarget(*target++, in->mdKind, 0, in->mdColor, rect);
    meta->time = 0;
    meta->targetNum = faces + boxes;
    return 0;
}

i32 Priv_ConvertToPrivProcessOut(const IVS_META_DATA *meta, PRIV_PROCESS_OUT *out)
{
    if (!meta || !meta->targets || !out) {
        LOG_ERROR("param is NULL!");
        return -1;
    }
    u32 faces = 0;
    out->mdNum = 0;
    for (const VCA_TARGET &target : std::span(meta->targets, meta->targetNum)) {
        if (target.id == PRIV_KIND_FACE && faces < PRIV_FACE_MAX) {
            out->face[faces++] = {.kind = PRIV_KIND_FACE,
                                  .alarmFlag = target.alarmFlag,
                                  .color = colourOf(target),
                                  .rect = target.rect,
                                  .text = ""};
        } else if (target.id == PRIV_KIND_MOTION && out->mdNum < PRIV_MD_MAX) {
            out->mdKind = PRIV_KIND_MOTION;
            out->mdColor = colourOf(target);
            out->mdRect[out->mdNum++] = target.rect;
        }
    }
    // Motion boxes are counted among the faces, too, with nothing but their kind.
    out->faceNum = std::min(faces + out->mdNum, PRIV_FACE_MAX);
    for (PRIV_FACE_ENTRY &box : std::span(out->face + faces, out->faceNum - faces)) {
        box = {};
        box.kind = PRIV_KIND_MOTION;
    }
    return 0;
}

i32 Priv_ConvertToIVSParam(const IVS_PARAM *src, IVS_PARAM *dst)
{
    return copyStream(src, dst);
}

i32 Priv_ConvertToPrivIVSParam(const IVS_PARAM *src, IVS_PARAM *dst)
{
    return copyStream(src, dst);
}
