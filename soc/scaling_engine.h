// The scaling engine of the video-processing unit: the table through which it warps the pictures of
// an ISP channel.
#pragma once

#include <cstddef>

#include "dsp/types.h"

constexpr u32 SOC_WARP_SIDE = 65; // entries of a row, and rows

enum SOC_SCALING_ENGINE_CMD : u32 {
    VPET_ITEM_VERSION = 0,       // read: u32
    VPET_ITEM_2DLUT_SWITCH = 11, // SOC_WARP_SWITCH
    VPET_ITEM_2DLUT_PARAM = 13,  // VPE_2DLUT_PRM
};

struct SOC_WARP_SWITCH {
    u32 ispChannel;
    u32 enable;
    u32 word8; // 1
    u32 word12;
};
static_assert(sizeof(SOC_WARP_SWITCH) == 16);

constexpr u32 SOC_WARP_65 = 3; // size code

struct VPE_2DLUT_PRM {
    u32 ispChannel;
    u32 sizeCode;
    struct {
        u32 entries[SOC_WARP_SIDE]; // where the pixel comes from: x, and y << 16, in quarter pixels
        u32 reserved[3];
    } rows[SOC_WARP_SIDE];
    u32 reserved[62400];
};
static_assert(sizeof(VPE_2DLUT_PRM) == 267288);
static_assert(offsetof(VPE_2DLUT_PRM, rows[1]) == 8 + 272);

constexpr u32 SOC_WARP_PIPE = 0xF2; // SOC_PROCESSING_CONFIG::pipe of devices that warp

extern "C" {
i32 vendor_vpe_get_cmd(u32 item, u32 *value);
i32 vendor_vpe_init();
i32 vendor_vpe_set_cmd(u32 item, const void *record);
}
