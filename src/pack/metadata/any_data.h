// A metadata stream of any kind, with or without the prefix that tells which.
#pragma once

#include "pack/metadata/ivs_stream.h"

enum IVS_DATA_TYPE : u32 {
    IVS_DATA_TARGETS = 1,             // IVS_META_DATA_ARRAY
    IVS_DATA_EVENT = 2,               // IVS_EVENT_DATA
    IVS_DATA_RULES = 3,               // IVS_RULE_LIST; without a prefix IVS_RULE_DATA
    IVS_DATA_EVENTS = 4,              // IVS_LONG_EVENT_LIST; without a prefix IVS_EVENT_LIST
    IVS_DATA_FACE_IDENTIFICATION = 5, // only without a prefix, as the next one
    IVS_DATA_FACE_DETECT_RULE = 6,
};

struct IVS_DATA {
    u16 head0;    // 0x101 or 0x102: a stream begins with a prefix
    u16 dataType; // IVS_DATA_TYPE
    u16 entryNum; // of a list: 8, 16 or 64
    u16 head3;
    void *data; // before reading a stream that may have a prefix: room for each record of the types
    u8 mark;    // after reading: of the first target, or of the event
};

constexpr u32 IVS_PREFIX_SIZE = 8;

extern "C" {
u32 IVS_DATA_to_system(const IVS_DATA *data, IVS_PARAM *param);               // kept for its name
u32 IVS_DATA_sys_parse(IVS_DATA *data, const IVS_PARAM *param);               // kept for its name
u32 IVS_DATA_sys_parse_old(IVS_DATA *data, const IVS_PARAM *param, u32 type); // without a prefix
}

namespace dsp {

void writePrefix(IVS_BIT_WRITER &out, const IVS_DATA &data);
bool hasPrefix(const IVS_PARAM *param);

/** As startReading, for a list behind its prefix, which `data` gets. */
u32 startReadingList(IVS_BIT_READER &in, IVS_DATA *data, const IVS_PARAM *param);

/** Whether a list behind a prefix can have so many entries. */
bool isListLength(u32 entryNum);

} // namespace dsp
