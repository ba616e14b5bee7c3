// Writes and reads events.
#include "pack/metadata/events.h"

#include <algorithm>
#include <bit>

#include "pack/metadata/any_data.h"
#include "pack/metadata/rules.h"

namespace dsp {
namespace {

/** Event types by what they carry. */
enum EventType : u32 {
    fourFractions = 0x80 | 0x400,
    oneFraction = 0x100,
    twoWords = 0x200,
    oneNumber = 0x100000,
    oneByte = 0x10000000,
};

bool isOf(u32 types, u32 eventType)
{
    return std::has_single_bit(eventType) && types & eventType;
}

// --- Writing -----------------------------------------------------------------------------------

bool isCountRight(u32 count, std::span<const IVS_EVENT> events)
{
    return std::ranges::count(events, 1, &IVS_EVENT::enable) == static_cast<i32>(count);
}

/** A bit for each event that follows, eight to a byte. */
void writeMask(IVS_BIT_WRITER &out, std::span<const IVS_EVENT> events, u32 bytes)
{
    for (u32 i = 0; i < bytes; i++) {
        u32 mask = 0;
        for (u32 k = 0; k < 8 && 8 * i + k < events.size(); k++)
            mask |= (events[8 * i + k].enable == 1) << k;
        out.byte(mask);
    }
}

void writeEvents(IVS_BIT_WRITER &out, std::span<const IVS_EVENT> events)
{
    for (const IVS_EVENT &event : events)
        if (event.enable == 1)
            IVS_EVENT_to_system(&out, &event);
}

// --- Reading -----------------------------------------------------------------------------------

/** Everything behind the count; each event comes into the slot that the mask names. */
u32 readEvents(IVS_BIT_READER &in, std::span<IVS_EVENT> events, u32 count, u32 maskBytes)
{
    const u32 flags = in.byte();
    const std::span<const u8> mask = in.take(maskBytes);
    for (u32 i = 0; i < events.size() && i < 8 * mask.size() && count > 0; i++) {
        if (!(mask[i / 8] >> i % 8 & 1))
            continue;
        events[i].enable = 1;
        IVS_EVENT_sys_parse(&in, &events[i], flags & 7, in.version != IVS_VERSION_NONE);
        count--;
    }
    return statusOf(in);
}

} // namespace
} // namespace dsp

void IVS_EVENT_to_system(IVS_BIT_WRITER *out, const IVS_EVENT *event)
{
    const u32 type = event->eventType;
    const u32 *words = event->words;
    out->byte(event->eventId);
    out->word(type);
    if (dsp::isOf(dsp::fourFractions, type)) {
        for (u32 i = 0; i < 4; i++)
            dsp::writeFraction(*out, std::bit_cast<float>(words[i]));
    } else if (type == dsp::oneFraction) {
        dsp::writeFraction(*out, std::bit_cast<float>(words[0]));
    } else if (type == dsp::twoWords) {
        out->word(words[1]);
        out->word(words[0]);
    } else if (type == dsp::oneNumber) {
        dsp::writeNumber(*out, std::bit_cast<float>(words[0]));
    } else if (type == dsp::oneByte) {
        out->byte(words[0]);
    }
}

u32 IVS_EVENT_LIST_to_system(const IVS_EVENT_LIST *list, IVS_PARAM *param)
{
    if (!list || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (list->eventNum == 0) {
        param->dataLength = 0;
        return IVS_OK;
    }
    if (!dsp::isCountRight(list->eventNum, list->events))
        return IVS_NOT_TAKEN;
    IVS_BIT_WRITER out(*param);
    dsp::writeVersion(out, IVS_VERSION_401);
    out.byte(list->eventNum);
    out.byte(0); // flags
    dsp::writeMask(out, list->events, 1);
    dsp::writeEvents(out, list->events);
    return dsp::endStream(out, *param, 5);
}

u32 IVS_EVENT_LIST_to_systemEx(const IVS_DATA *data, IVS_PARAM *param)
{
    if (!data || !data->data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (!dsp::isListLength(data->entryNum))
        return IVS_NOT_TAKEN;
    const auto &list = *static_cast<const IVS_LONG_EVENT_LIST *>(data->data);
    const std::span<const IVS_EVENT> events(list.events, data->entryNum);
    if (!dsp::isCountRight(list.eventNum, events))
        return IVS_NOT_TAKEN;
    IVS_BIT_WRITER out(*param);
    dsp::writePrefix(out, *data);
    dsp::writeVersion(out, IVS_VERSION_401);
    out.byte(list.eventNum);
    out.byte(0); // flags
    dsp::writeMask(out, events, 8);
    dsp::writeEvents(out, events);
    return dsp::endStream(out, *param, 13);
}

u32 IVS_EVENT_DATA_to_system(const IVS_EVENT_DATA *event, IVS_PARAM *param)
{
    if (!event || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (event->valid != 1) {
        param->dataLength = 0;
        return IVS_OK;
    }
    IVS_BIT_WRITER out(*param);
    dsp::writeVersion(out, IVS_VERSION_401);
    out.bits(3, event->eventId);
    out.bits(5, 0); // flags
    dsp::writeRuleHead(out, event->ruleMode, event->ruleType, event->words, event->region);
    IVS_POINT_LIST_to_system(&out, &event->region);
    out.byte(event->info0);
    out.copy(event->info);
    out.byte(event->extra8a);
    dsp::writeNumber(out, u32{event->extra16});
    out.byte(event->extra8b);
    IVS_RECT_to_system(&out, &event->rect);
    return dsp::endStream(out, *param, 4, 0x10);
}

void IVS_EVENT_sys_parse(IVS_BIT_READER *in, IVS_EVENT *event, u32 skippedBytes, bool hasFourFloats)
{
    event->eventId = static_cast<u8>(in->byte());
    const u32 type = event->eventType = in->word();
    u32 *words = event->words;
    in->skip(skippedBytes);
    if (dsp::isOf(dsp::fourFractions | dsp::oneFraction, type)) {
        const u32 count = type != dsp::oneFraction && hasFourFloats ? 4 : 1;
        for (u32 i = 0; i < count; i++)
            words[i] = std::bit_cast<u32>(dsp::readFraction(*in));
    } else if (type == dsp::twoWords) {
        words[1] = in->word();
        words[0] = in->word();
    } else if (type == dsp::oneNumber) {
        words[0] = std::bit_cast<u32>(static_cast<float>(dsp::readNumber(*in)));
    } else if (type == dsp::oneByte) {
        words[0] = in->byte();
    }
}

u32 IVS_EVENT_LIST_sys_parse(IVS_EVENT_LIST *list, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, list, param); status != IVS_OK)
        return status;
    if (!dsp::isVersion401(in))
        return IVS_NOT_TAKEN;
    list->eventNum = static_cast<u8>(dsp::checkedCount(in.byte(), IVS_EVENT_MAX));
    return dsp::readEvents(in, list->events, list->eventNum, 1);
}

u32 IVS_EVENT_LIST_sys_parseEx(IVS_DATA *data, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReadingList(in, data, param); status != IVS_OK)
        return status;
    auto &list = *static_cast<IVS_LONG_EVENT_LIST *>(data->data);
    const u32 most = std::min<u32>(data->entryNum, std::size(list.events));
    list.eventNum = static_cast<u8>(dsp::checkedCount(in.byte(), most));
    return dsp::readEvents(in, {list.events, most}, list.eventNum, 8);
}

u32 IVS_EVENT_DATA_sys_parse(IVS_EVENT_DATA *event, const IVS_PARAM *param)
{
    IVS_BIT_READER in;
    if (const u32 status = dsp::startReading(in, event, param); status != IVS_OK)
        return status;
    if (!dsp::isVersion401(in))
        return IVS_NOT_TAKEN;
    event->valid = 1;
    event->eventId = static_cast<u8>(in.bits(3));
    in.bits(5); // flags
    const dsp::RuleHead rule = dsp::readRuleHead(in, event->words, event->region, in.version);
    event->ruleMode = static_cast<u8>(rule.mode);
    event->ruleType = rule.type;
    IVS_POINT_LIST_sys_parse(&in, &event->region);
    event->info0 = static_cast<u8>(in.byte());
    for (u8 &value : event->info)
        value = static_cast<u8>(in.byte());
    event->extra8a = static_cast<u8>(in.byte());
    event->extra16 = static_cast<u16>(dsp::readNumber(in));
    event->extra8b = static_cast<u8>(in.byte());
    IVS_RECT_sys_parse(&in, &event->rect);
    return dsp::statusOf(in);
}
