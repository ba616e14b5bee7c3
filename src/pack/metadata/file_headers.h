// Headers of files that keep metadata streams: one for the file, then groups of blocks.
#pragma once

#include <cstddef>
#include <cstdio>

#include "dsp/types.h"

/** What the three builders are asked. */
struct IVS_HDR_PARAM {
    u32 value0; // the group's rate is a fraction of it
    u16 width;
    u16 height;
    u32 value8;
    u32 streamType;
    u32 subType; // of the stream types 3001, 5001 and 6001
    u32 blockType;
    u32 blockLength;
    u16 blockInfo;
    u8 *buffer;
    u32 bufferSize;
    u32 headerLength; // result
};

extern "C" {
// 1, or an IVS_STATUS.
u32 IVS_ZOR_FILE_HDR_Create(IVS_HDR_PARAM *param);  // kept for its name
u32 IVS_ZOR_GROUP_HDR_Create(IVS_HDR_PARAM *param); // kept for its name
u32 IVS_ZOR_BLOCK_HDR_Create(IVS_HDR_PARAM *param); // kept for its name

u32 ZOR_IVS_SKIP_FILE_Header(FILE *file); // kept for its name

// Nothing is read yet.
u32 ZOR_IVS_GROUP_HDR_Parse(); // kept for its name
u32 ZOR_IVS_GET_BLOCK_Data();  // kept for its name
}
