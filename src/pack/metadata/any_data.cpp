// Finds the writer or reader for a stream.
#include "pack/metadata/any_data.h"

#include "pack/metadata/events.h"
#include "pack/metadata/face_blocks.h"
#include "pack/metadata/rules.h"
#include "pack/metadata/target_list.h"

namespace {

void readPrefix(const IVS_PARAM &param, IVS_DATA &data)
{
    dsp::ByteReader in(dsp::bytesOf(param));
    for (u16 *value : {&data.head0, &data.entryNum, &data.dataType, &data.head3})
        *value = static_cast<u16>(in.half());
}

u32 readTargets(IVS_DATA &data, const IVS_PARAM &param)
{
    auto *list = static_cast<IVS_META_DATA_ARRAY *>(data.data);
    const u32 status = IVS_META_DATA_sys_parse(list, &param);
    if (status == IVS_OK && list->targetNum)
        data.mark = list->targets[0].attr[5];
    return status;
}

u32 readEvent(IVS_DATA &data, const IVS_PARAM &param)
{
    auto *event = static_cast<IVS_EVENT_DATA *>(data.data);
    const u32 status = IVS_EVENT_DATA_sys_parse(event, &param);
    if (status == IVS_OK)
        data.mark = event->extra8a;
    return status;
}

} // namespace

bool dsp::isListLength(u32 entryNum)
{
    return entryNum == 8 || entryNum == 16 || entryNum == 64;
}

void dsp::writePrefix(IVS_BIT_WRITER &out, const IVS_DATA &data)
{
    for (u32 value : {data.head0, data.entryNum, data.dataType, data.head3})
        out.half(value);
}

bool dsp::hasPrefix(const IVS_PARAM *param)
{
    if (!hasBuffer(param) || bytesOf(*param).size() < IVS_PREFIX_SIZE)
        return false;
    const u32 head = ByteReader(bytesOf(*param)).half();
    return head == 0x101 || head == 0x102;
}

u32 dsp::startReadingList(IVS_BIT_READER &in, IVS_DATA *data, const IVS_PARAM *param)
{
    const u32 status = startReading(in, data ? data->data : nullptr, param, IVS_PREFIX_SIZE);
    if (status == IVS_OK)
        readPrefix(*param, *data);
    return status;
}

u32 IVS_DATA_to_system(const IVS_DATA *data, IVS_PARAM *param)
{
    if (!data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    switch (data->dataType) {
    case IVS_DATA_TARGETS:
        return IVS_META_DATA_to_system(static_cast<IVS_META_DATA_ARRAY *>(data->data), param);
    case IVS_DATA_EVENT:
        return IVS_EVENT_DATA_to_system(static_cast<IVS_EVENT_DATA *>(data->data), param);
    case IVS_DATA_RULES:
        return IVS_RULE_DATA_to_systemEx(data, param);
    case IVS_DATA_EVENTS:
        return IVS_EVENT_LIST_to_systemEx(data, param);
    default:
        return IVS_NOT_TAKEN;
    }
}

u32 IVS_DATA_sys_parse(IVS_DATA *data, const IVS_PARAM *param)
{
    if (!data || !data->data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    if (!dsp::hasPrefix(param)) {
        data->entryNum = 8;
        return IVS_DATA_sys_parse_old(data, param, data->dataType);
    }
    readPrefix(*param, *data);
    IVS_PARAM behind = *param;
    behind.buffer += IVS_PREFIX_SIZE;
    behind.bufferSize -= IVS_PREFIX_SIZE;
    behind.dataLength -= IVS_PREFIX_SIZE;
    switch (data->dataType) {
    case IVS_DATA_TARGETS:
        return readTargets(*data, behind);
    case IVS_DATA_EVENT:
        return readEvent(*data, behind);
    case IVS_DATA_RULES:
        return IVS_RULE_DATA_sys_parseEx(data, param);
    case IVS_DATA_EVENTS:
        return IVS_EVENT_LIST_sys_parseEx(data, param);
    default:
        return IVS_NOT_TAKEN;
    }
}

u32 IVS_DATA_sys_parse_old(IVS_DATA *data, const IVS_PARAM *param, u32 type)
{
    if (!data || !data->data || !dsp::hasBuffer(param))
        return IVS_ERR_NULL;
    switch (type) {
    case IVS_DATA_TARGETS:
        return readTargets(*data, *param);
    case IVS_DATA_EVENT:
        return readEvent(*data, *param);
    case IVS_DATA_RULES:
        return IVS_RULE_DATA_sys_parse(static_cast<IVS_RULE_DATA *>(data->data), param);
    case IVS_DATA_EVENTS:
        return IVS_EVENT_LIST_sys_parse(static_cast<IVS_EVENT_LIST *>(data->data), param);
    case IVS_DATA_FACE_IDENTIFICATION:
        return IVS_FACE_IDENTIFICATION_sys_parse(static_cast<IVS_FACE_IDENTIFICATION *>(data->data),
                                                 param);
    case IVS_DATA_FACE_DETECT_RULE:
        return IVS_FACE_DETECT_RULE_sys_parse(static_cast<IVS_FACE_DETECT_RULE *>(data->data),
                                              param);
    default:
        return IVS_NOT_TAKEN;
    }
}
