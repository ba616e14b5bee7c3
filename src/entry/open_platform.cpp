// Pictures for open-platform clients, which are outside the library's log: errors go to standard
// output.
#include <cstdio>

#include "dsp/dsp.h"
#include "vproc/zorflow_tsk.h"

i32 duzadavo_video_getFrame(DUZADAVO_VIDEO_FRAME *pFrame)
{
    if (!pFrame) {
        printf("input args error! pFrame is null!");
        return -1;
    }
    i32 result = FUN_HOST_CMD_ZORFLOW_GET_YUV(0, 0, pFrame);
    if (result != 0)
        printf("duzadavo get video frame failed!\n");
    return result;
}

i32 duzadavo_video_release(DUZADAVO_VIDEO_FRAME *pFrame)
{
    if (!pFrame) {
        printf("input args error! pFrame is null!");
        return -1;
    }
    i32 result = FUN_HOST_CMD_ZORFLOW_PUT_YUV(0, 0, pFrame);
    if (result != 0)
        printf("duzadavo release video frame failed!\n");
    return result;
}
