// Writes and reads the blocks about faces.
#include "pack/metadata/face_blocks.h"

#include <algorithm>

namespace {

constexpr u32 isStuffed = 0x80;

} // namespace

u32 IVS_FACE_IDENTIFICATION_to_system(const IVS_FACE_IDENTIFICATION *face, IVS_PARAM *param)
{
    if (!face || !face->payload || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    IVS_BIT_WRITER out(*param);
    out.word(0); // the length, once it is known
    out.byte(0); // flags
    out.copy(face->info);
    out.copy({face->payload, face->payloadLength});
    const u32 status = dsp::endStream(out, *param, 4, isStuffed);
    out.putWord(0, param->dataLength & 0xFFFFFF);
    return status;
}

u32 IVS_FACE_DETECT_RULE_to_system(const IVS_FACE_DETECT_RULE *rule, IVS_PARAM *param)
{
    if (!rule || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (!rule->enable) {
        param->dataLength = 0;
        return IVS_OK;
    }
    IVS_BIT_WRITER out(*param);
    out.byte(0); // flags
    out.byte(rule->ruleId);
    out.word(rule->value32);
    out.byte(rule->rectEnable);
    if (rule->rectEnable) {
        out.byte(rule->rectInfo);
        IVS_RECT_to_system(&out, &rule->rect1);
        IVS_RECT_to_system(&out, &rule->rect2);
    }
    out.byte(std::min(rule->region.pointNum, IVS_POINT_MAX));
    IVS_POINT_LIST_to_system(&out, &rule->region);
    return dsp::endStream(out, *param, 0, isStuffed);
}

u32 IVS_FACE_IDENTIFICATION_sys_parse(IVS_FACE_IDENTIFICATION *face, const IVS_PARAM *param)
{
    if (!face || !face->payload || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (param->dataLength < 4)
        return IVS_NOT_TAKEN;
    dsp::ByteReader in(dsp::bytesOf(*param));
    const size_t available = in.rest().size();
    const u32 length = in.word();
    const u32 flags = in.byte();
    in.skip(flags & 0x7F);
    std::ranges::copy(in.take(sizeof(face->info)), face->info);

    // The length counts from the stream's first byte, and the last byte tells how many fill it up.
    std::span<const u8> payload = in.rest();
    const size_t read = available - payload.size();
    payload = payload.first(std::min<size_t>(payload.size(), length > read ? length - read : 0));
    if (flags & isStuffed && !payload.empty())
        payload = payload.first(payload.size() - std::min<size_t>(payload.back(), payload.size()));
    payload = payload.first(std::min<size_t>(payload.size(), face->payloadLength));
    std::ranges::copy(payload, face->payload);
    face->payloadLength = static_cast<u32>(payload.size());
    return in.isWhole() && length <= available ? IVS_OK : IVS_ERR_LENGTH;
}

u32 IVS_FACE_DETECT_RULE_sys_parse(IVS_FACE_DETECT_RULE *rule, const IVS_PARAM *param)
{
    if (!rule || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (param->dataLength < 4)
        return IVS_OK; // what the writer makes of a rule that is off
    IVS_BIT_READER in = {};
    IVS_SYS_init_bitstream(&in, param->buffer, std::min(param->bufferSize, param->dataLength));
    in.byte(); // flags
    rule->enable = 1;
    rule->ruleId = static_cast<u8>(in.byte());
    rule->value32 = in.word();
    rule->rectEnable = static_cast<u8>(in.byte());
    if (rule->rectEnable) {
        rule->rectInfo = static_cast<u8>(in.byte());
        IVS_RECT_sys_parse(&in, &rule->rect1);
        IVS_RECT_sys_parse(&in, &rule->rect2);
    }
    rule->region.pointNum = in.byte();
    IVS_POINT_LIST_sys_parse(&in, &rule->region);
    return dsp::statusOf(in);
}
