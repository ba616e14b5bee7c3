// The fields that the forms of metadata streams share.
#include "pack/metadata/ivs_stream.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 syncWord = 0xFFFF;
constexpr u32 numberMask = 0x7FFF;
constexpr u32 numberMark = 0x8000; // so two zero bytes, as in a start code, never meet
constexpr float fractionScale = 32767;

} // namespace

// --- Writing -----------------------------------------------------------------------------------

void IVS_SYS_write_linfo(IVS_BIT_WRITER *out, u32 value)
{
    const u32 code = value + 1;
    out->bits(2 * std::bit_width(code) - 1, code);
}

u32 IVS_SYS_write_stuffing(IVS_BIT_WRITER *out)
{
    const u32 missing = -out->length() % 4;
    if (missing == 0)
        return 0;
    for (u32 i = 1; i < missing; i++)
        out->byte(0xFF);
    out->byte(missing);
    return 1;
}

void IVS_POINT_LIST_to_system(IVS_BIT_WRITER *out, const IVS_POINT_LIST *list)
{
    const u32 count = std::min(list->pointNum, IVS_POINT_MAX);
    for (const SAL_VideoPoint &point : std::span(list->points, count)) {
        dsp::writeFraction(*out, point.x);
        dsp::writeFraction(*out, point.y);
    }
}

void IVS_RECT_to_system(IVS_BIT_WRITER *out, const NORM_RECT *rect)
{
    for (float value : {rect->x, rect->y, rect->w, rect->h})
        dsp::writeFraction(*out, value);
}

void dsp::writeVersion(IVS_BIT_WRITER &out, u32 version)
{
    out.half(syncWord);
    out.half(version);
}

void dsp::writeNumber(IVS_BIT_WRITER &out, u32 value)
{
    out.half(numberMark | (value & numberMask));
}

void dsp::writeNumber(IVS_BIT_WRITER &out, float value)
{
    // In this order also what is no number becomes 0.
    const float inRange = value > 0 ? std::min(value, static_cast<float>(numberMask)) : 0;
    writeNumber(out, static_cast<u32>(inRange));
}

void dsp::writeFraction(IVS_BIT_WRITER &out, float value)
{
    writeNumber(out, value * fractionScale);
}

u32 dsp::endStream(IVS_BIT_WRITER &out, IVS_PARAM &param, u32 flagsAt, u32 stuffedFlag)
{
    if (IVS_SYS_write_stuffing(&out))
        out.setBits(flagsAt, stuffedFlag);
    param.dataLength = out.length();
    return out.isWhole() ? IVS_OK : IVS_ERR_LENGTH;
}

// --- Reading -----------------------------------------------------------------------------------

void IVS_SYS_init_bitstream(IVS_BIT_READER *in, const u8 *data, u32 length)
{
    if (length >= 4)
        static_cast<dsp::ByteReader &>(*in) = dsp::ByteReader({data, length});
}

u32 IVS_SYS_GetVLCN(IVS_BIT_READER *in, u32 count)
{
    return in ? in->bits(count) : IVS_ERR_NULL;
}

u32 IVS_SYS_GetVLCSymbol(IVS_BIT_READER *in, u32 *info)
{
    if (!in || !info)
        return IVS_ERR_NULL;
    const u32 code = in->golomb() + 1;
    if (!in->isWhole() || code == 0) {
        *info = 0;
        return 0;
    }
    *info = code - std::bit_floor(code);
    return 2 * std::bit_width(code) - 1;
}

u32 IVS_SYS_read_linfo(IVS_BIT_READER *in)
{
    if (!in)
        return IVS_ERR_NULL;
    const u32 value = in->golomb();
    return in->isWhole() ? value : 0;
}

i32 IVS_SYS_read_linfo_signed(IVS_BIT_READER *in)
{
    if (!in)
        return static_cast<i32>(IVS_ERR_NULL);
    const i32 value = in->signedGolomb();
    return in->isWhole() ? value : 0;
}

void IVS_POINT_LIST_sys_parse(IVS_BIT_READER *in, IVS_POINT_LIST *list)
{
    list->pointNum = dsp::checkedCount(list->pointNum, IVS_POINT_MAX);
    for (SAL_VideoPoint &point : std::span(list->points, list->pointNum)) {
        point.x = dsp::readFraction(*in);
        point.y = dsp::readFraction(*in);
    }
}

void IVS_RECT_sys_parse(IVS_BIT_READER *in, NORM_RECT *rect)
{
    for (float *value : {&rect->x, &rect->y, &rect->w, &rect->h})
        *value = dsp::readFraction(*in);
}

u32 dsp::startReading(IVS_BIT_READER &in, const void *record, const IVS_PARAM *param,
                      u32 prefixSize)
{
    if (!record || !hasBuffer(param))
        return IVS_ERR_NULL;
    const std::span<const u8> bytes = bytesOf(*param);
    if (bytes.size() < std::max(prefixSize, 4U))
        return IVS_NOT_TAKEN;
    in = {ByteReader(bytes.subspan(prefixSize)), IVS_VERSION_NONE, param->width, param->height};
    ByteReader ahead = in;
    if (ahead.half() == syncWord) {
        in.skip(2);
        in.version = in.half();
    }
    return IVS_OK;
}

u32 dsp::readNumber(IVS_BIT_READER &in)
{
    return in.half() & numberMask;
}

float dsp::readFraction(IVS_BIT_READER &in)
{
    return static_cast<float>(readNumber(in)) / fractionScale;
}
