// Events of metadata streams: what analysis has noticed. The library's own streams carry none.
#pragma once

#include <cstddef>

#include "pack/metadata/ivs_stream.h"

struct IVS_EVENT {
    u8 enable; // 1: is written
    u8 eventId;
    u8 reserved2[6];
    u32 eventType; // one bit
    u32 words[8];  // whole numbers or floats, as the type says
};
static_assert(sizeof(IVS_EVENT) == 44);

constexpr u32 IVS_EVENT_MAX = 8;

struct IVS_EVENT_LIST {
    u8 eventNum; // of enabled ones
    u8 reserved1[7];
    IVS_EVENT events[IVS_EVENT_MAX];
};

/** Behind a prefix. */
struct IVS_LONG_EVENT_LIST {
    u8 eventNum;
    u8 reserved1[7];
    IVS_EVENT events[64];
};

/** An event with the rule that it has met. */
struct IVS_EVENT_DATA {
    u8 valid;   // 1: is written
    u8 eventId; // 0 to 7
    u8 reserved2[6];
    u8 info0;
    u8 ruleMode;
    u8 info[6];
    u32 ruleType;
    u32 words[6]; // the first of an IVS_RULE_PARAM
    IVS_POINT_LIST region;
    u16 extra16; // 15 bits
    u8 reserved130;
    u8 extra8a;
    u8 extra8b;
    u8 reserved133[7];
    NORM_RECT rect;
};
static_assert(offsetof(IVS_EVENT_DATA, extra16) == 128 && sizeof(IVS_EVENT_DATA) == 156);

struct IVS_DATA;

extern "C" {
u32 IVS_EVENT_LIST_to_system(const IVS_EVENT_LIST *list, IVS_PARAM *param); // kept for its name
u32 IVS_EVENT_LIST_to_systemEx(const IVS_DATA *data, IVS_PARAM *param); // an IVS_LONG_EVENT_LIST
u32 IVS_EVENT_DATA_to_system(const IVS_EVENT_DATA *event, IVS_PARAM *param);
void IVS_EVENT_to_system(IVS_BIT_WRITER *out, const IVS_EVENT *event);

u32 IVS_EVENT_LIST_sys_parse(IVS_EVENT_LIST *list, const IVS_PARAM *param);
u32 IVS_EVENT_LIST_sys_parseEx(IVS_DATA *data, const IVS_PARAM *param);
u32 IVS_EVENT_DATA_sys_parse(IVS_EVENT_DATA *event, const IVS_PARAM *param);
/** Without `hasFourFloats` the types with four have only one. */
void IVS_EVENT_sys_parse(IVS_BIT_READER *in, IVS_EVENT *event, u32 skippedBytes,
                         bool hasFourFloats);
}
