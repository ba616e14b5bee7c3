// Media memory, start-up, clocks and the frame record of the SoC's media interface.
#pragma once

#include "dsp/types.h"

/** The SoC's video frame record: every unit that takes or gives a picture uses it. */
struct SOC_VIDEO_FRAME {
    u32 signature; // SOC_FRAME_SIGNATURE
    SOC_VIDEO_FRAME *next;
    u32 ddrId;
    u32 pixelFormat;
    u32 width;
    u32 height;
    u64 frameCount;
    u64 timeUs;
    u32 planeWidth[4];
    u32 planeHeight[4];
    u32 lineOffset[4]; // bytes
    u32 phyAddr[4];
    u32 callerWords[8];
    u32 block; // handle of the media block that holds the pixels
    u32 bufferSize;
};
static_assert(sizeof(SOC_VIDEO_FRAME) == 144);

constexpr u32 SOC_FRAME_SIGNATURE = 0x4D524656; // "VFRM"

enum SocPixelFormat : u32 {
    SOC_FORMAT_NV12 = 0x520C0420,
    SOC_FORMAT_NV12_CAPTURE = 0x410C0000, // the same layout, as the capture unit gives it
    SOC_FORMAT_GREY = 0x51080400,
    SOC_FORMAT_ARGB = 0x21208888,
    SOC_FORMAT_ARGB4444 = 0x21104444,
    SOC_FORMAT_I420 = 0x530C0420,
    SOC_FORMAT_YUV422 = 0x52100422, // luma plane, then interleaved chroma
    SOC_FORMAT_RAW = 0xF10C0000,
    SOC_FORMAT_RAW_SHDR = 0xF20C0000,
};

/** Direction words: turns are clockwise; a word with both is mirrored first, then turned. */
enum SocDirection : u32 {
    SOC_TURN_90 = 0x5A0000,
    SOC_TURN_180 = 0xB40000,
    SOC_TURN_270 = 0x10E0000,
    SOC_MIRROR_X = 0x10000000, // left and right
    SOC_MIRROR_Y = 0x20000000, // top and bottom
    SOC_MIRROR_XY = 0x30000000,
};

/** One common pool of the start-up plan; an entry of zeros declares nothing. */
struct SOC_POOL {
    u32 ddr; // 0 or 1
    u32 type;
    u32 blockSize;
    u32 blockCount;
    u32 reserved[2];
};
static_assert(sizeof(SOC_POOL) == 24);

constexpr u32 SOC_POOL_COUNT = 128;
constexpr u32 SOC_NO_BLOCK = 0xFFFFFFFF;

extern "C" {
i32 hd_common_init(u32 mode);
i32 hd_common_sysconfig(u32 a, u32 b, u32 c, u32 d);
i32 hd_common_uninit();

i32 hd_common_mem_init(const SOC_POOL plan[SOC_POOL_COUNT]);
i32 hd_common_mem_uninit();
u32 hd_common_mem_get_block(u32 poolType, u32 size, u32 ddr); // SOC_NO_BLOCK when refused
i32 hd_common_mem_release_block(u32 block);
u32 hd_common_mem_blk2pa(u32 block);
void *hd_common_mem_mmap(u32 type, u32 phyAddr, u32 size);
i32 hd_common_mem_munmap(void *address, u32 size);
i32 hd_common_mem_flush_cache(void *address, u32 size);
i32 hd_common_mem_alloc(const char *name, u32 *phyAddr, void **address, u32 size, u32 ddr);
i32 hd_common_mem_free(u32 phyAddr, void *address);
i32 hd_common_mem_get(u32 query, u32 record[3]);

u32 hd_gettime_ms();
u64 hd_gettime_us();
}
