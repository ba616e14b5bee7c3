#include "display/upright.h"

#include <algorithm>

#include "platform/log.h"

LOG_SOURCE("DSP_DISP", "disp_dup_drv");

SAL_CROP dsp::turnWindow(const SAL_CROP &window, const CAPT_RECT_SIZE &size, u32 turns)
{
    const u32 x = std::min(window.left, size.width), w = std::min(window.width, size.width - x);
    const u32 y = std::min(window.top, size.height), h = std::min(window.height, size.height - y);
    const u32 right = size.width - x - w;
    const u32 bottom = size.height - y - h;
    switch (turns) {
    case 1:
        return {bottom, x, h, w};
    case 2:
        return {right, bottom, w, h};
    case 3:
        return {y, right, h, w};
    default:
        return {x, y, w, h};
    }
}

i32 dsp::setUprightOutput(DUP_CHAN_HANDLE *handle, u32 width, u32 height)
{
    VIDEO_MATRIX_INFO source;
    if (!readSource(source))
        return -1;
    // In this order, since the size ends a rotation.
    const DUP_OUT_RES size = {width, height};
    const u32 turns = turnsToUpright(source);
    for (const DUP_CMD_PRM &set :
         {DUP_CMD_PRM{DUP_CMD_SET_OUTCHN_RES, &size}, {DUP_CMD_SET_OUTCHN_ROTATE, &turns}}) {
        if (DUP_askChanSetParam(handle, &set) != 0) {
            LOG_ERROR("DUP_askChanSetParam error !");
            return -1;
        }
    }
    return 0;
}
