/*
 * Keeps a frame's memory for as long as its size stays, and copies packed NV12 into it line by
 * line, since its lines may be longer than their pixels.
 */
#include "display/own_frame.h"

#include <cstring>

#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP_DISP", "disp_drv");

i32 dsp::resizeFrame(SAL_FRAME_BUF &frame, u32 width, u32 height, const char *name, u32 ddr)
{
    // The size alone proves nothing: it is set below before memory is asked for.
    if (frame.pVideoFrame && frame.width == width && frame.height == height)
        return 0;
    if (frame.pVideoFrame && HAL_putVideotFrameBuff(&frame) != 0) {
        LOG_ERROR("HAL_putVideotFrameBuff error !");
        return -1;
    }
    frame = {};
    frame.width = width;
    frame.height = height;
    frame.poolId = ddr;
    copyText(frame.name, name);
    if (HAL_getVdLnOff16FrameBuff(&frame) != 0) {
        LOG_ERROR("HAL_getVideotFrameBuff error !!!");
        return -1;
    }
    return 0;
}

void dsp::fillFrame(const SAL_FRAME_BUF &frame, const u8 *nv12, u32 width, u32 height)
{
    // Chroma starts after width * height bytes and has half as many lines of the same length.
    const u8 *const planes[] = {nv12, nv12 + width * height};
    for (u32 plane : {0, 1})
        for (u32 y = 0; y < frame.height / (plane + 1); y++)
            memcpy(frame.virAddr[plane] + y * frame.stride[plane], planes[plane] + y * width,
                   frame.width);
}
