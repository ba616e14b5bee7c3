// Window 0 is the live picture. Window 1 is for a smaller one over it.
#include "display.h"

#include <cstdio>

#include "dsp/display.h"

void askForWindows(DSP_INIT_PARA &para)
{
    para.dispDevPrm[0].chnCnt = 2;
}

void showCamera(const DSP_INIT_PARA &para)
{
    if (para.dispDevCnt == 0)
        return;
    DISP_SRC_PRM camera = {};
    camera.uiCnt = 1;
    camera.alg[0] = 1;
    DISP_START_PRM window = {};
    window.uiCnt = 1;
    window.entries[0].chnW = para.dispDevPrm[0].width;
    window.entries[0].chnH = para.dispDevPrm[0].height;
    window.entries[0].layer = 1;
    if (SendCmdToDsp(HOST_CMD_DISP_SET_VI_DISP, 0, 0, &camera) != 0 ||
        SendCmdToDsp(HOST_CMD_DISP_START, 0, 0, &window) != 0)
        fprintf(stderr, "the display does not show the camera\n");
}

void stopDisplay(const DSP_INIT_PARA &para)
{
    if (para.dispDevCnt == 0)
        return;
    DISP_STOP_PRM both = {2, {0, 1}};
    SendCmdToDsp(HOST_CMD_DISP_STOP, 0, 0, &both);
}
