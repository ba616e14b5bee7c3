// Rules of metadata streams: what analysis watches for, and where in the picture. The library's own
// streams carry none.
#pragma once

#include <cstddef>

#include "pack/metadata/ivs_stream.h"

/** Sixteen numbers, whole ones or floats as the type of the rule says. */
struct IVS_RULE_PARAM {
    u32 words[16];
};

struct IVS_RULE {
    u8 ruleId;
    u8 enable;   // 1: is written
    u8 ruleMode; // 0 to 3
    u8 reserved3;
    u32 ruleType; // one bit
    u8 reserved8[3];
    u8 ruleAttr[4]; // in version 2324; not read back
    u8 reserved15[21];
    IVS_RULE_PARAM param;
    IVS_POINT_LIST region;
};
static_assert(offsetof(IVS_RULE, param) == 36 && sizeof(IVS_RULE) == 184);

constexpr u32 IVS_RULE_MAX = 8;

/** Version 401. */
struct IVS_RULE_DATA {
    u32 ruleNum;
    IVS_RULE rules[IVS_RULE_MAX];
};

/** Version 2324. */
struct IVS_RULE_DATA_COM {
    u32 time;
    u32 ruleNum; // before reading: how many there is room for
    IVS_RULE *rules;
};

constexpr u32 IVS_LONG_LIST_MAX = 64;

/** Behind a prefix. */
struct IVS_RULE_LIST {
    u32 ruleNum; // 8 bits, and 8 more at the upper end
    IVS_RULE rules[IVS_LONG_LIST_MAX];
};

struct IVS_DATA;

extern "C" {
u32 IVS_RULE_DATA_to_system(const IVS_RULE_DATA *data, IVS_PARAM *param); // kept for its name
/** Kept for its name. */
u32 IVS_RULE_DATA_to_system_com(const IVS_RULE_DATA_COM *data, IVS_PARAM *param);
u32 IVS_RULE_DATA_to_systemEx(const IVS_DATA *data, IVS_PARAM *param); // an IVS_RULE_LIST
void IVS_RULE_to_system(IVS_BIT_WRITER *out, const IVS_RULE *rule);
void IVS_RULE_PARAM_to_system(IVS_BIT_WRITER *out, const u32 *words, u32 ruleType);

u32 IVS_RULE_DATA_sys_parse(IVS_RULE_DATA *data, const IVS_PARAM *param);
/** Kept for its name. */
u32 IVS_RULE_DATA_sys_parse_com(IVS_RULE_DATA_COM *data, const IVS_PARAM *param); // all versions
u32 IVS_RULE_DATA_sys_parseEx(IVS_DATA *data, const IVS_PARAM *param); // into an IVS_RULE_LIST
u32 IVS_RULE_sys_parse(IVS_BIT_READER *in, IVS_RULE *rule, u32 skippedBytes, u32 version);
void IVS_RULE_PARAM_sys_parse(IVS_BIT_READER *in, u32 *words, u32 ruleType, u32 wordNum,
                              u32 version);
}

namespace dsp {

/** How a rule begins, also the one that comes with an event. */
void writeRuleHead(IVS_BIT_WRITER &out, u32 mode, u32 type, const u32 *words,
                   const IVS_POINT_LIST &region);
struct RuleHead {
    u32 mode;
    u32 type;
};
RuleHead readRuleHead(IVS_BIT_READER &in, u32 *words, IVS_POINT_LIST &region, u32 version);

} // namespace dsp
