// Writes and reads target lists. A target's place is coded in pixels, which makes it short.
#include "pack/metadata/target_list.h"

#include <algorithm>

namespace dsp {
namespace {

constexpr u32 sizeLimit = 8192;
constexpr float longestCode = 8190;
constexpr u32 shortListMax = 30;

/** How many of its six `attr` bytes a target has in a stream. */
u32 attrCount(u32 version)
{
    return version == IVS_VERSION_2325 ? 6 : version == IVS_VERSION_2324 ? 4 : 0;
}

// --- Writing -----------------------------------------------------------------------------------

u32 checkTask(const void *list, const IVS_PARAM *param)
{
    if (!list || !hasBuffer(param))
        return IVS_ERR_NULL;
    return std::max(param->width, param->height) < sizeLimit ? IVS_OK : IVS_ERR_PICTURE_SIZE;
}

void writeLength(IVS_BIT_WRITER &out, u32 pixels, float fraction)
{
    const float length = static_cast<float>(pixels) * fraction;
    // In this order also what is no number becomes 0.
    IVS_SYS_write_linfo(&out, length > 0 ? static_cast<u32>(std::min(length, longestCode)) : 0);
}

/** Everything behind version, time and count. */
void writeTargets(IVS_BIT_WRITER &out, std::span<const VCA_TARGET> targets, u32 version)
{
    out.byte(1); // flags: each target begins with one byte of them
    writeNumber(out, u32{out.width});
    writeNumber(out, u32{out.height});
    for (const VCA_TARGET &target : targets)
        IVS_TARGET_to_system(&out, &target, version);
}

u32 writeArray(const IVS_META_DATA_ARRAY *list, IVS_PARAM *param, u32 version)
{
    if (const u32 status = checkTask(list, param); status != IVS_OK)
        return status;
    IVS_BIT_WRITER out(*param);
    const u32 count = std::min<u32>(list->targetNum, IVS_TARGET_MAX);
    writeVersion(out, version);
    out.byte(count);
    writeTargets(out, {list->targets, count}, version);
    return endStream(out, *param, 5);
}

// --- Reading -----------------------------------------------------------------------------------

/** Everything behind version, time and count. */
u32 readTargets(IVS_BIT_READER &in, std::span<VCA_TARGET> targets)
{
    const u32 flags = in.byte();
    in.skip(flags >> 4 & 7);
    in.width = readNumber(in);
    in.height = readNumber(in);
    for (VCA_TARGET &target : targets)
        IVS_TARGET_sys_parse(&in, &target, flags & 15, in.version);
    return statusOf(in);
}

u32 readArray(IVS_META_DATA_ARRAY &list, u32 count, IVS_BIT_READER &in)
{
    list.targetNum = static_cast<u8>(count);
    return readTargets(in, {list.targets, list.targetNum});
}

/** Streams without a sync word also have an outline of each target, which nobody needs. */
void passOutline(IVS_BIT_READER &in)
{
    u32 points = in.bits(5);
    if (points > IVS_POINT_MAX)
        points = 1;
    in.bits(13);
    in.bits(13);
    constexpr u32 speedAndSize = 4;
    for (u32 steps = points > 1 ? 2 * (points - 1) : 0, i = 0; i < steps + speedAndSize; i++)
        in.signedGolomb();
}

} // namespace
} // namespace dsp

void IVS_TARGET_to_system(IVS_BIT_WRITER *out, const VCA_TARGET *target, u32 version)
{
    out->byte((target->alarmFlag & 1) << 7);
    out->bits(4, target->type);
    out->bits(8, target->id >> 24);
    out->bits(15, target->id);
    dsp::writeLength(*out, out->width, target->rect.x);
    dsp::writeLength(*out, out->height, target->rect.y);
    dsp::writeLength(*out, out->width, target->rect.w);
    dsp::writeLength(*out, out->height, target->rect.h);
    for (u8 value : std::span(target->attr, dsp::attrCount(version)))
        out->bits(8, value);
    out->align();
}

u32 IVS_META_DATA_to_system_com(const IVS_META_DATA *meta, IVS_PARAM *param)
{
    if (const u32 status = dsp::checkTask(meta, param); status != IVS_OK)
        return status;
    if (!meta->targets && meta->targetNum)
        return IVS_ERR_NULL;
    IVS_BIT_WRITER out(*param);
    dsp::writeVersion(out, IVS_VERSION_2325);
    out.word(meta->time);
    out.bits(24, meta->targetNum);
    dsp::writeTargets(out, {meta->targets, meta->targetNum}, IVS_VERSION_2325);
    return dsp::endStream(out, *param, 11);
}

u32 IVS_META_DATA_to_system(const IVS_META_DATA_ARRAY *list, IVS_PARAM *param)
{
    return dsp::writeArray(list, param, IVS_VERSION_401);
}

u32 IVS_META_DATA_to_system_v2(const IVS_META_DATA_ARRAY *list, IVS_PARAM *param)
{
    return dsp::writeArray(list, param, IVS_VERSION_2424);
}

void IVS_TARGET_sys_parse(IVS_BIT_READER *in, VCA_TARGET *target, u32 flagBytes, u32 version)
{
    in->align();
    if (flagBytes > 0) {
        target->alarmFlag = static_cast<u8>(in->byte() >> 7);
        in->skip(flagBytes - 1);
    }
    target->type = static_cast<u8>(in->bits(4));
    target->id = version < 0x400 ? 0 : in->bits(8) << 24;
    target->id |= in->bits(15);
    float pixels[4];
    for (float &value : pixels)
        value = static_cast<float>(IVS_SYS_read_linfo(in));
    if (in->width && in->height) {
        const float width = static_cast<float>(in->width);
        const float height = static_cast<float>(in->height);
        target->rect = {pixels[0] / width, pixels[1] / height, pixels[2] / width,
                        pixels[3] / height};
    }
    if (version == IVS_VERSION_NONE)
        dsp::passOutline(*in);
    for (u8 &value : std::span(target->attr, dsp::attrCount(version)))
        value = static_cast<u8>(in->bits(8));
}

u32 IVS_META_DATA_sys_parse_com(IVS_META_DATA *meta, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, meta ? meta->targets : nullptr, param);
        status != IVS_OK)
        return status;
    const u32 version = in.version;
    const bool isTimed = version >= IVS_VERSION_2323 && version <= IVS_VERSION_2325;
    if (!isTimed && version != IVS_VERSION_2424 && version > IVS_VERSION_401)
        return IVS_NOT_TAKEN;

    const u32 room = meta->targetNum;
    if (isTimed) {
        meta->time = in.word();
        in.skip(2); // the count's high bytes
    } else if (version != IVS_VERSION_NONE) {
        meta->time = IVS_UNTIMED;
    }
    const u32 most = version > IVS_VERSION_401 ? IVS_TARGET_MAX : dsp::shortListMax;
    meta->targetNum = std::min(dsp::checkedCount(in.byte(), most), room);
    const std::span<VCA_TARGET> targets(meta->targets, meta->targetNum);
    if (!isTimed)
        std::ranges::fill(targets, VCA_TARGET{}); // the stream does not have all fields
    return dsp::readTargets(in, targets);
}

u32 IVS_META_DATA_sys_parse(IVS_META_DATA_ARRAY *list, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, list, param); status != IVS_OK)
        return status;
    const u32 count = in.byte();
    if (in.version == IVS_VERSION_2424 && count > dsp::shortListMax)
        return IVS_ERR_COUNT;
    return dsp::readArray(*list, dsp::checkedCount(count, dsp::shortListMax), in);
}

u32 IVS_META_DATA_sys_parse_v2(IVS_META_DATA_ARRAY *list, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, list, param); status != IVS_OK)
        return status;
    if (in.version != IVS_VERSION_2424 && in.version != IVS_VERSION_NONE)
        return IVS_NOT_TAKEN;
    const u32 count = dsp::checkedCount(in.byte(), IVS_TARGET_MAX);
    return dsp::readArray(*list, count, in);
}
