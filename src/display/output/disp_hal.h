// The SoC's display output: an output path, a framebuffer and masks for each device.
#pragma once

#include "dsp/display.h"
#include "dsp/dsp.h"
#include "platform/frame.h"
#include "soc/video_output.h"

struct DISP_HAL_DEV_PRM {
    u32 width; // the largest that the output can show
    u32 height;
    u32 fps;
    u32 eVoDev;
    u32 started; // 1 while the path runs
    u32 opened;
    u32 standby;
    u32 voutdev; // ids of the output device and its path
    u32 voutin;
    u32 voutout;
    u32 voutctrl; // control path
    u32 voutpath; // where pictures are pushed
    u32 vendorDev;
    u32 fbPhyAddr; // of the memory behind /dev/fb0; 0 without a framebuffer layer
    u8 *fbVirAddr;
    u32 rotate;
    u32 mirror; // as Disp_halMirrorChn takes it
    u32 voMaskPath[SOC_MASK_COUNT];
    // Of Disp_halSetVoutRegion.
    u32 chnCnt;
    SAL_CROP stRegion[DISP_CHN_NUM_MAX]; // axes exchanged while the picture lies on its side
    SAL_FRAME_BUF stMergeFrame;          // a black picture of the device's size
};

extern "C" {
extern DISP_HAL_DEV_PRM g_stDispHalDev[DSP_MAX_DISP];

/**
 * Of `prm` size, frame rate and type. A device that exists keeps its output and framebuffer, and
 * stops: no channel of it may run.
 */
i32 Disp_halCreateDev(u32 voDev, const DISP_HAL_DEV_PRM *prm);
i32 Disp_halGetVoDevPrm(u32 voDev, DISP_HAL_DEV_PRM *prm);
u32 Disp_halGetVoutPath(u32 voDev); // where pictures are pushed; -1 without an output
/** Kept for its name. */
u32 Disp_halGetVoutIn(u32 voDev); // to what other units are bound; -1 without an output
i32 Disp_halGetFbPhyAddr(u32 voDev, u32 *phyAddr);
i32 Disp_halResetFb(u32 voDev, u32 ctrlPath);
i32 Disp_halSetLogFlag(u32 value); // 1: boxes are logged
u32 Disp_halGetLogFlag();

// With the device's layerMutexHdl held.

/**
 * Stops the output. It stays open for the next creation: the SoC closes none, and the host may be
 * drawing into the framebuffer.
 */
i32 Disp_halDeleteDev(u32 voDev);
/**
 * For whoever pushes pictures past the channels: notes in the device's record where one of `chnCnt`
 * regions lies on the device, and paints the record's black picture, with which an output can be
 * cleared. Without a region it only paints the picture, if there is one.
 * Kept for its name.
 */
i32 Disp_halSetVoutRegion(u32 voDev, u32 chnCnt, u32 uiChan, const SAL_CROP *region);
i32 Disp_halSetPath(u32 voDev, const SAL_CROP *window);
i32 Disp_halEnableChn(u32 voDev); // a stopped path starts with the board's rotation
i32 Disp_halDisableChn(u32 voDev);
i32 Disp_halRotateChn(u32 voDev, u32 rotation); // quarter turns
i32 Disp_halMirrorChn(u32 voDev, u32 mirror);   // 0 to 3
i32 Disp_halPushInFrame(u32 path, const SOC_VIDEO_FRAME *frame);
}
