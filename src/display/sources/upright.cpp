#include "display/sources/upright.h"

#include "platform/log.h"

LOG_SOURCE("DSP_DISP", "disp_dup_drv");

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
