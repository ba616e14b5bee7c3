// Target lists of metadata streams: where a picture shows faces and what has moved.
#pragma once

#include <cstddef>

#include "pack/metadata/ivs_stream.h"

struct VCA_TARGET {
    u32 id;       // the stream has bits 0 to 14 and 24 to 31
    u8 type;      // 0 to 15
    u8 alarmFlag; // bit 0
    u8 attr[6];   // in versions 2324 (four of them) and 2325
    NORM_RECT rect;
};
static_assert(sizeof(VCA_TARGET) == 28);

/** Version 2325, which the library's own streams have. */
struct IVS_META_DATA {
    u32 time;
    u32 targetNum; // before reading: how many there is room for
    VCA_TARGET *targets;
};

constexpr u32 IVS_TARGET_MAX = 160;

/** Versions 401, where the reader takes 30 targets, and 2424. */
struct IVS_META_DATA_ARRAY {
    u8 targetNum;
    u8 reserved1[7];
    VCA_TARGET targets[IVS_TARGET_MAX];
};
static_assert(offsetof(IVS_META_DATA_ARRAY, targets) == 8);

extern "C" {
u32 IVS_META_DATA_to_system_com(const IVS_META_DATA *meta, IVS_PARAM *param);
u32 IVS_META_DATA_to_system(const IVS_META_DATA_ARRAY *list, IVS_PARAM *param);
/** Kept for its name. */
u32 IVS_META_DATA_to_system_v2(const IVS_META_DATA_ARRAY *list, IVS_PARAM *param);
void IVS_TARGET_to_system(IVS_BIT_WRITER *out, const VCA_TARGET *target, u32 version);

/** Takes every version; targets without room are passed over. */
u32 IVS_META_DATA_sys_parse_com(IVS_META_DATA *meta, const IVS_PARAM *param);
u32 IVS_META_DATA_sys_parse(IVS_META_DATA_ARRAY *list, const IVS_PARAM *param);
/** Kept for its name. */
u32 IVS_META_DATA_sys_parse_v2(IVS_META_DATA_ARRAY *list, const IVS_PARAM *param);
void IVS_TARGET_sys_parse(IVS_BIT_READER *in, VCA_TARGET *target, u32 flagBytes, u32 version);
}
