// A picture's face and model inside its JPEG, in a comment segment that other devices read, too.
#pragma once

#include "dsp/face.h"

struct DFR_FD_INFO {
    NORM_RECT rect;
    SAL_VideoPoint points[5]; // eyes first
    u32 engineWord;
    u32 eyeDist; // pixels
    struct {
        u32 pts_num; // may be more than there are
        SAL_VideoPoint pts[68];
    } subPoint; // this and all that follows: only from other devices
    float subPointExt;
    u32 attrA;
    float attrB;
    u32 attrC;
    float attrD[4];
};

struct DFR_BM_INFO {
    u8 model[DFR_FEATURE_MAX];
    u32 modelLen;
    u32 valid; // 1
};

/** A JPEG in a buffer with room for the segment. */
struct DFR_COM_PICTURE {
    u32 length;
    u8 *buffer;
};

/** Results of both functions. */
enum DFR_COM_STATUS : u32 {
    DFR_COM_OK = 0,
    DFR_COM_UNSUPPORTED = 1, // of another kind, or a model that is too long or cut
    DFR_COM_NO_ARGUMENT = 0x80000000,
    DFR_COM_INVALID = 0x80000002,
    DFR_COM_NONE = 0x80000003,
    DFR_COM_OTHER_PLATFORM = 0x80000004, // only the face's place is read
    DFR_COM_NO_TIME = 0xFFFFFFFF,
};

extern "C" {
/**
 * What this device writes and recognises; platform has 4 and version 16 bytes. Before that no
 * picture can be read.
 */
i32 Dfr_addDevInfo(const void *platform, const void *version, u16 reserved, u16 devType);

/** Adds one face: any of `fd` and `bm`; of `qs` only whether it is NULL counts. */
u32 Dfr_addCOM2JPEG(const DFR_FD_INFO *fd, const DFR_BM_INFO *bm, const void *qs,
                    DFR_COM_PICTURE *pic);
/** Each output may be NULL, but then a picture that has it is an error. */
u32 Dfr_getJPEGCOMdata(const u8 *pic, const u32 *len, DFR_FD_INFO *fd, DFR_BM_INFO *bm, void *qs);
}
