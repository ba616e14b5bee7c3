// Writes and reads rules.
#include "pack/metadata/rules.h"

#include <algorithm>
#include <bit>

#include "pack/metadata/any_data.h"

namespace dsp {
namespace {

/** Which of its parameters a rule has in a stream. */
struct RuleForm {
    u32 types;
    u32 first;
    u32 count;
    u32 floats; // of the count, the first ones
};

constexpr RuleForm ruleForms[] = {
    {0xE0003479, 0, 1, 0}, {0x80, 0, 3, 1},   {0x100, 0, 2, 1},
    {0x200, 0, 4, 4},      {0x4000, 0, 2, 0}, {0x20000, 1, 2, 0},
};

RuleForm formOf(u32 ruleType)
{
    if (std::has_single_bit(ruleType))
        for (const RuleForm &form : ruleForms)
            if (form.types & ruleType)
                return form;
    return {};
}

// --- Writing -----------------------------------------------------------------------------------

/** Enabled rules, until `most` are written. */
void writeRules(IVS_BIT_WRITER &out, std::span<const IVS_RULE> rules, u32 most, u32 version)
{
    for (const IVS_RULE &rule : rules) {
        if (rule.enable != 1)
            continue;
        if (most-- == 0)
            return;
        IVS_RULE_to_system(&out, &rule);
        if (version == IVS_VERSION_2324)
            out.copy(rule.ruleAttr);
    }
}

// --- Reading -----------------------------------------------------------------------------------

u32 readRules(IVS_BIT_READER &in, std::span<IVS_RULE> rules)
{
    const u32 flags = in.byte();
    const u32 attrBytes = in.version == IVS_VERSION_2324 ? sizeof(IVS_RULE::ruleAttr) : 0;
    for (IVS_RULE &rule : rules)
        IVS_RULE_sys_parse(&in, &rule, (flags & 7) + attrBytes, in.version);
    return statusOf(in);
}

/** The count in streams behind a prefix: of a word only the outer bytes. */
u32 readSplitCount(IVS_BIT_READER &in)
{
    const u32 upper = in.byte();
    return upper << 24 | in.byte();
}

constexpr u32 splitCountMask = 0xFFFFFF;

} // namespace

void writeRuleHead(IVS_BIT_WRITER &out, u32 mode, u32 type, const u32 *words,
                   const IVS_POINT_LIST &region)
{
    out.bits(2, mode);
    out.bits(6, std::bit_width(type));
    out.bits(5, std::min(region.pointNum, IVS_POINT_MAX));
    IVS_RULE_PARAM_to_system(&out, words, type);
}

RuleHead readRuleHead(IVS_BIT_READER &in, u32 *words, IVS_POINT_LIST &region, u32 version)
{
    RuleHead head = {};
    head.mode = in.bits(2);
    const u32 typeLength = in.bits(6);
    head.type = typeLength >= 1 && typeLength <= 32 ? 1U << (typeLength - 1) : 0;
    region.pointNum = in.bits(5);
    const u32 wordNum = in.bits(3);
    IVS_RULE_PARAM_sys_parse(&in, words, head.type, wordNum, version);
    return head;
}

} // namespace dsp

void IVS_RULE_PARAM_to_system(IVS_BIT_WRITER *out, const u32 *words, u32 ruleType)
{
    const dsp::RuleForm form = dsp::formOf(ruleType);
    out->bits(3, form.count);
    for (u32 i = 0; i < form.count; i++) {
        const u32 word = words[form.first + i];
        if (i < form.floats)
            dsp::writeFraction(*out, std::bit_cast<float>(word));
        else
            dsp::writeNumber(*out, word);
    }
}

void IVS_RULE_to_system(IVS_BIT_WRITER *out, const IVS_RULE *rule)
{
    dsp::writeRuleHead(*out, rule->ruleMode, rule->ruleType, rule->param.words, rule->region);
    out->byte(rule->ruleId);
    IVS_POINT_LIST_to_system(out, &rule->region);
}

u32 IVS_RULE_DATA_to_system(const IVS_RULE_DATA *data, IVS_PARAM *param)
{
    if (!data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    IVS_BIT_WRITER out(*param);
    dsp::writeVersion(out, IVS_VERSION_401);
    out.byte(data->ruleNum);
    out.byte(0); // flags
    dsp::writeRules(out, data->rules, IVS_RULE_MAX, IVS_VERSION_401);
    return dsp::endStream(out, *param, 5);
}

u32 IVS_RULE_DATA_to_system_com(const IVS_RULE_DATA_COM *data, IVS_PARAM *param)
{
    if (!data || !dsp::hasBuffer(param) || (!data->rules && data->ruleNum))
        return IVS_ERR_NULL;
    IVS_BIT_WRITER out(*param);
    dsp::writeVersion(out, IVS_VERSION_2324);
    out.word(data->time);
    out.bits(24, data->ruleNum);
    out.byte(0); // flags
    dsp::writeRules(out, {data->rules, data->ruleNum}, data->ruleNum, IVS_VERSION_2324);
    return dsp::endStream(out, *param, 11);
}

u32 IVS_RULE_DATA_to_systemEx(const IVS_DATA *data, IVS_PARAM *param)
{
    if (!data || !data->data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (!dsp::isListLength(data->entryNum))
        return IVS_NOT_TAKEN;
    const auto &list = *static_cast<const IVS_RULE_LIST *>(data->data);
    IVS_BIT_WRITER out(*param);
    dsp::writePrefix(out, *data);
    dsp::writeVersion(out, IVS_VERSION_401);
    out.byte(list.ruleNum >> 24);
    out.byte(list.ruleNum);
    out.byte(0); // flags
    dsp::writeRules(out, {list.rules, data->entryNum}, list.ruleNum & dsp::splitCountMask,
                    IVS_VERSION_401);
    return dsp::endStream(out, *param, 14);
}

void IVS_RULE_PARAM_sys_parse(IVS_BIT_READER *in, u32 *words, u32 ruleType, u32 wordNum,
                              u32 version)
{
    const dsp::RuleForm form = dsp::formOf(ruleType);
    for (u32 i = 0; i < wordNum; i++) {
        u32 place = i;
        // Only version 202 has all parameters of these two types.
        if (version != IVS_VERSION_202 && i > 0)
            place = ruleType == 0x80 ? i + 1 : ruleType == 0x4000 ? form.count : i;
        if (place < form.floats)
            words[place] = std::bit_cast<u32>(dsp::readFraction(*in));
        else if (const u32 value = dsp::readNumber(*in); place < form.count)
            words[form.first + place] = value;
    }
}

u32 IVS_RULE_sys_parse(IVS_BIT_READER *in, IVS_RULE *rule, u32 skippedBytes, u32 version)
{
    if (!in || !rule)
        return IVS_ERR_NULL;
    const dsp::RuleHead head = dsp::readRuleHead(*in, rule->param.words, rule->region, version);
    rule->ruleMode = static_cast<u8>(head.mode);
    rule->ruleType = head.type;
    rule->ruleId = static_cast<u8>(in->byte());
    IVS_POINT_LIST_sys_parse(in, &rule->region);
    in->skip(skippedBytes);
    return IVS_OK;
}

u32 IVS_RULE_DATA_sys_parse(IVS_RULE_DATA *data, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, data, param); status != IVS_OK)
        return status;
    if (!dsp::isVersion401(in))
        return IVS_NOT_TAKEN;
    data->ruleNum = dsp::checkedCount(in.byte(), IVS_RULE_MAX);
    return dsp::readRules(in, {data->rules, data->ruleNum});
}

u32 IVS_RULE_DATA_sys_parse_com(IVS_RULE_DATA_COM *data, const IVS_PARAM *param)
{
    const bool hasPrefix = dsp::hasPrefix(param);
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, data ? data->rules : nullptr, param,
                                             hasPrefix ? IVS_PREFIX_SIZE : 0);
        status != IVS_OK)
        return status;
    const bool isTimed = in.version == IVS_VERSION_2323 || in.version == IVS_VERSION_2324;
    if (!isTimed && in.version > IVS_VERSION_401)
        return IVS_NOT_TAKEN;

    const u32 room = data->ruleNum;
    u32 count;
    if (isTimed) {
        data->time = in.word();
        count = dsp::checkedCount(in.bits(24), IVS_LONG_LIST_MAX);
    } else {
        data->time = IVS_UNTIMED;
        count = hasPrefix ? dsp::checkedCount(dsp::readSplitCount(in) & dsp::splitCountMask,
                                              IVS_LONG_LIST_MAX)
                          : dsp::checkedCount(in.byte(), IVS_RULE_MAX);
    }
    data->ruleNum = std::min(count, room);
    return dsp::readRules(in, {data->rules, data->ruleNum});
}

u32 IVS_RULE_DATA_sys_parseEx(IVS_DATA *data, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReadingList(in, data, param); status != IVS_OK)
        return status;
    auto &list = *static_cast<IVS_RULE_LIST *>(data->data);
    list.ruleNum = dsp::readSplitCount(in);
    const u32 most = std::min<u32>(data->entryNum, IVS_LONG_LIST_MAX);
    const u32 count = dsp::checkedCount(list.ruleNum & dsp::splitCountMask, most);
    if (count == 0)
        list.ruleNum = 0;
    return dsp::readRules(in, {list.rules, count});
}
