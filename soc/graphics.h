// The SoC's graphics engine.
#pragma once

#include "dsp/types.h"

// Requests for the graphics engine, each naming its source and destination picture by physical
// address, so a pointer of the process cannot stand in for one. Scaling, copying, turning and
// conversion embed this descriptor twice by value; the curve request has a smaller plane record of
// its own.
struct SOC_GFX_IMAGE {
    struct {
        u32 w;
        u32 h;
    } dim;
    u32 format;
    u32 p_phy_addr[3];
    u32 lineoffset[3]; // bytes
};
static_assert(sizeof(SOC_GFX_IMAGE) == 36);

struct SOC_GFX_REGION {
    u32 x;
    u32 y;
    u32 w;
    u32 h;
};

// Both regions carry a size, so the ratio follows from them: 200 wide to 100 wide halves the
// width.
struct SOC_GFX_SCALE {
    SOC_GFX_IMAGE src_img;
    SOC_GFX_IMAGE dst_img;
    SOC_GFX_REGION src_region;
    SOC_GFX_REGION dst_region;
    u32 quality; // 0
};
static_assert(sizeof(SOC_GFX_SCALE) == 108);

// The destination has only a position; the size is given once, in src_region.
struct SOC_GFX_COPY {
    SOC_GFX_IMAGE src_img;
    SOC_GFX_IMAGE dst_img;
    SOC_GFX_REGION src_region;
    u32 dstX;
    u32 dstY;
    u32 colourKey; // 0 copies every pixel
    u32 alpha;     // 255 and 256 are opaque
};
static_assert(sizeof(SOC_GFX_COPY) == 104);

struct SOC_GFX_TURN {
    SOC_GFX_IMAGE src_img;
    SOC_GFX_IMAGE dst_img;
    SOC_GFX_REGION src_region;
    u32 dstX;
    u32 dstY;
    u32 direction; // SocDirection
};
static_assert(sizeof(SOC_GFX_TURN) == 100);

// Has no regions, unlike the requests above.
struct SOC_GFX_CONVERT {
    SOC_GFX_IMAGE src_img;
    SOC_GFX_IMAGE dst_img;
};
static_assert(sizeof(SOC_GFX_CONVERT) == 72);

/** Passes every byte of a luma plane through a curve. */
struct SOC_GFX_CURVE {
    struct Plane {
        u32 phyAddr;
        u32 lineOffset;
        u32 width;
        u32 height;
    };
    u32 command; // SOC_GFX_CURVE_COMMAND
    u32 format;  // 2
    Plane source;
    Plane destination;
    u32 property[2]; // 1, 13
    // One entry for each value of a byte: luma 16 becomes the byte at offset 16.
    u32 curve;       // physical address of 256 bytes
};
static_assert(sizeof(SOC_GFX_CURVE) == 52);

constexpr u32 SOC_GFX_CURVE_COMMAND = 0x10016;

extern "C" {
i32 hd_gfx_scale(const SOC_GFX_SCALE *scale);
i32 vendor_gfx_scale_dma_flush(const SOC_GFX_SCALE *scale, u32 flag);
i32 hd_gfx_copy(const SOC_GFX_COPY *copy);
i32 vendor_gfx_copy_no_flush(const SOC_GFX_COPY *copy);
i32 hd_gfx_rotate(const SOC_GFX_TURN *turn);
i32 hd_gfx_color_transform(const SOC_GFX_CONVERT *convert);
i32 vendor_gfx_grph_trigger(const SOC_GFX_CURVE *curve);
}
