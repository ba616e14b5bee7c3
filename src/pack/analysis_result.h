// What the analysis packets of a stream tell: the faces and what has moved. Gathered from the
// modules that find them, and converted to the targets of a metadata stream and back.
#pragma once

#include <cstddef>

#include "pack/metadata/target_list.h"

constexpr u32 PRIV_FACE_MAX = 30;
constexpr u32 PRIV_MD_MAX = 30;

/** What a target shows; in a stream it is the target's id. */
enum PRIV_KIND : u32 { PRIV_KIND_FACE, PRIV_KIND_MOTION };

struct PRIV_FACE_ENTRY {
    u32 kind; // PRIV_KIND
    u32 alarmFlag;
    u32 color; // 0xRRGGBB
    NORM_RECT rect;
    char text[128]; // four parts, each with ';' behind it
};
static_assert(sizeof(PRIV_FACE_ENTRY) == 156);

struct PRIV_PROCESS_OUT {
    u32 reserved;
    u32 time; // of a received packet
    u32 faceNum;
    PRIV_FACE_ENTRY face[PRIV_FACE_MAX];
    u32 mdKind; // PRIV_KIND
    u32 mdColor;
    u32 mdNum;
    NORM_RECT mdRect[PRIV_MD_MAX];
    u32 mdHead[2]; // of the motion result, unchanged
    char mdType[128];
};
static_assert(sizeof(PRIV_PROCESS_OUT) == 5320);

extern "C" {
/** The newest faces and motion, from face/. The device's one list of faces is for both cameras. */
i32 Priv_HalGetPrivOut(u32 chan, PRIV_PROCESS_OUT *out);
i32 Priv_HalCpyPrivResult(const PRIV_PROCESS_OUT *src, PRIV_PROCESS_OUT *dst); // what is in use

/** Faces first. Before the call `targetNum` tells how many there is room for. */
i32 Priv_ConvertToVcaTargetList(const PRIV_PROCESS_OUT *in, IVS_META_DATA *meta);
i32 Priv_ConvertToPrivProcessOut(const IVS_META_DATA *meta, PRIV_PROCESS_OUT *out);

// Copy a finished stream with its picture size into another buffer.
i32 Priv_ConvertToIVSParam(const IVS_PARAM *src, IVS_PARAM *dst);
i32 Priv_ConvertToPrivIVSParam(const IVS_PARAM *src, IVS_PARAM *dst);
}
