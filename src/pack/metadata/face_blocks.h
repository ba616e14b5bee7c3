// Blocks about faces in metadata streams: who was recognised, and where to look for faces. They
// begin without a sync word. The library's own streams carry none.
#pragma once

#include <cstddef>

#include "pack/metadata/ivs_stream.h"

struct IVS_FACE_IDENTIFICATION {
    u8 *payload;
    u8 info[12];
    u32 payloadLength; // before reading: the room for it
};

struct IVS_FACE_DETECT_RULE {
    u8 enable; // 0: is not written
    u8 reserved1[3];
    u8 ruleId;
    u8 reserved5[19];
    u32 value32;
    u8 reserved28[20];
    u8 rectEnable; // 0: the next three are not written
    u8 reserved49[3];
    u8 rectInfo;
    u8 reserved53[3];
    NORM_RECT rect1;
    NORM_RECT rect2;
    IVS_POINT_LIST region;
};
static_assert(offsetof(IVS_FACE_DETECT_RULE, rect1) == 56 && sizeof(IVS_FACE_DETECT_RULE) == 172);

extern "C" {
/** Kept for its name. */
u32 IVS_FACE_IDENTIFICATION_to_system(const IVS_FACE_IDENTIFICATION *face, IVS_PARAM *param);
/** Kept for its name. */
u32 IVS_FACE_DETECT_RULE_to_system(const IVS_FACE_DETECT_RULE *rule, IVS_PARAM *param);

u32 IVS_FACE_IDENTIFICATION_sys_parse(IVS_FACE_IDENTIFICATION *face, const IVS_PARAM *param);
u32 IVS_FACE_DETECT_RULE_sys_parse(IVS_FACE_DETECT_RULE *rule, const IVS_PARAM *param);
}
