#include "face/pictures/compressed_head.h"

#include <algorithm>

#include "pack/byte_writer.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u32 currentVersion = 0;
constexpr u32 currentMarker = 4;

void writeFraction(dsp::ByteWriter &out, float value)
{
    out.bits(14, value > 0 ? std::min(value, 1.0F) * 10000 : 0);
}

} // namespace

i32 Dfr_ImageGetCompressHead(const u8 *data, u32 length, ImgCompHead *head)
{
    if (!data || length <= BM_COMPRESSED_HEAD || !head) {
        LOG_ERROR("JPG(COMP) Prm is Null,  %p, %d, pImgCompHd %p!!!", data, length, head);
        return -1;
    }
    *head = {data[0], data[1], u32(data[2] << 8 | data[3]), u32(data[4] << 4 | data[5] >> 4),
             u32((data[5] & 15) << 8 | data[6])};
    if (const u32 marker = data[7] >> 4; marker != currentMarker) {
        LOG_ERROR("Compress head zero length error %d hdlen %d", marker, head->headLength);
        return -1;
    }
    if (head->version != currentVersion) {
        LOG_ERROR("Compress version %d error (now %d version) ", head->version, currentVersion);
        return -1;
    }
    if (head->headLength != BM_COMPRESSED_HEAD) {
        LOG_ERROR("Compress head length %d error, should be %d ", head->headLength,
                  BM_COMPRESSED_HEAD);
        return -1;
    }
    return 0;
}

void Dfr_ImagePutCompressHead(u8 *out, const ImgCompHead *head, const DfrFaceRec *face)
{
    dsp::ByteWriter writer(out);
    writer.byte(head->version);
    writer.byte(head->headLength);
    writer.half(head->totalLength);
    writer.bits(12, head->width);
    writer.bits(12, head->height);
    writer.bits(4, currentMarker);
    const auto &[x, y, w, h] = face->rect;
    for (float value : {x, y, w, h})
        writeFraction(writer, value);
    for (const SAL_VideoPoint &point : face->points) {
        writeFraction(writer, point.x);
        writeFraction(writer, point.y);
    }
}
