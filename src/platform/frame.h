// The frame descriptor in which every picture moves between modules, and its memory.
#pragma once

#include <cstddef>

#include "dsp/types.h"
#include "soc/memory.h"

/** Data formats of descriptors; the SoC's own pixel-format codes stand there as well. */
enum SalDataFormat : u32 {
    SAL_FORMAT_NV12 = 7,
    SAL_FORMAT_GREY = 10,
    SAL_FORMAT_ARGB = 0x105,
};

constexpr u32 SAL_FRAME_TAG = 0x53564944; // "DIVS"

struct SAL_CROP {
    u32 left;
    u32 top;
    u32 width;
    u32 height;
};

/** Plain data: a copy refers to the same pixels and the same SoC record. */
struct SAL_FRAME_BUF {
    u32 tag;
    u32 width;
    u32 height;
    u32 dataFormat;
    u32 word16;
    u32 rotate; // of a destination: 0 none, 1, 2, 3
    u32 word24;
    SAL_CROP crop;
    u32 quality; // of the JPEG that the picture becomes, up to 100
    u32 words48[6];
    u32 outType;
    u32 decMode;
    u32 noFlush;
    u32 words84[6];
    u32 poolId;
    u8 *virAddr[4];
    u32 phyAddr[4];
    u32 stride[4]; // bytes
    u32 bufLen;
    u32 bmpBufSize;
    u64 pts; // microseconds
    u64 frameCount;
    u32 words184[3];
    u32 frameNum;
    u32 refCnt;
    u32 word204;
    SOC_VIDEO_FRAME *pVideoFrame;
    char name[16];
    u8 align;
    u8 bytes229[3];
    u32 words232[4];
};
static_assert(sizeof(SAL_FRAME_BUF) == 248);
static_assert(offsetof(SAL_FRAME_BUF, poolId) == 108);
static_assert(offsetof(SAL_FRAME_BUF, pts) == 168);
static_assert(offsetof(SAL_FRAME_BUF, pVideoFrame) == 208);

extern "C" {
/** Attaches a cleared SoC record; its opposite frees it. */
i32 HAL_getVideotFrameStructure(SAL_FRAME_BUF *buf);
i32 HAL_putVideotFrameStructure(SAL_FRAME_BUF *buf);
/** Allocates an NV12 picture of the descriptor's size, in the memory chip that poolId chooses. */
i32 HAL_getVideotFrameBuff(SAL_FRAME_BUF *buf);
/** The same with strides that are multiples of 16. */
i32 HAL_getVdLnOff16FrameBuff(SAL_FRAME_BUF *buf);
i32 HAL_putVideotFrameBuff(SAL_FRAME_BUF *buf);
/** From the SoC record of src to the descriptor, after a unit has filled the record. */
i32 HAL_frameBuffToSalBuff(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst);
/** From the descriptor to the SoC record of dst, before a unit reads the record. */
i32 HAL_salBuffToFrameBuff(const SAL_FRAME_BUF *src, SAL_FRAME_BUF *dst);
/** The frame's memory becomes an NV12 picture of another size; strides align to 16 at most. */
void HAL_salBuffUpdateStruct(SAL_FRAME_BUF *buf, u32 width, u32 height, u32 align);
/** Appends the NV12 picture to a file. */
i32 HAL_saveOneFrame(const SAL_FRAME_BUF *buf, const char *path);
/** What the pools reserve for an NV12 picture. */
u32 HAL_calcYuvBufSize(u32 width, u32 height);
}

namespace dsp {

/** Whether there are frames of this size, as far as memory is left. */
bool hasFrameOf(u32 width, u32 height);

/** Sizes, strides and the place of the chroma plane, right behind the luma plane. */
void layOutNv12(SAL_FRAME_BUF &buf, u32 width, u32 height, u32 stride);

} // namespace dsp
