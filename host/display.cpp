// Window 0 is the live picture. Window 1 is for a smaller one over it.
#include "display.h"

#include <cstdio>

#include "dsp/display.h"

namespace {

bool isOn; // until stopDisplay

/** Shows the first windows of the display: the whole of it, and a small one below on the right. */
bool showWindows(const DSP_INIT_PARA &para, u32 count)
{
    const DISP_DEV_PRM &display = para.dispDevPrm[0];
    DISP_START_PRM windows = {};
    windows.uiCnt = count;
    windows.entries[0].chnW = display.width;
    windows.entries[0].chnH = display.height;
    windows.entries[0].layer = 1;
    windows.entries[1].uiChan = 1;
    windows.entries[1].chnW = display.width / 3;
    windows.entries[1].chnH = windows.entries[1].chnW * 3 / 4; // as the stream is
    windows.entries[1].leftTopX = display.width - windows.entries[1].chnW;
    windows.entries[1].leftTopY = display.height - windows.entries[1].chnH;
    const bool areShown = SendCmdToDsp(HOST_CMD_DISP_START, 0, 0, &windows) == 0;
    isOn |= areShown;
    return areShown;
}

} // namespace

void askForWindows(DSP_INIT_PARA &para)
{
    para.dispDevPrm[0].chnCnt = 2;
}

void showCamera(const DSP_INIT_PARA &para)
{
    if (para.dispDevCnt == 0 || para.uiViChn == 0)
        return;
    DISP_SRC_PRM camera = {};
    camera.uiCnt = 1;
    camera.alg[0] = 1;
    if (SendCmdToDsp(HOST_CMD_DISP_SET_VI_DISP, 0, 0, &camera) != 0 || !showWindows(para, 1))
        fprintf(stderr, "the display does not show the camera\n");
}

bool showPlayback(const DSP_INIT_PARA &para)
{
    DISP_SRC_PRM stream = {};
    stream.uiCnt = 1;
    stream.voChn[0] = 1;
    return SendCmdToDsp(HOST_CMD_DISP_SET_VDEC_DISP, 0, 0, &stream) == 0 && showWindows(para, 2);
}

void stopDisplay()
{
    if (!isOn)
        return;
    u32 sleeps = 1; // dark at once, not window by window
    SendCmdToDsp(HOST_CMD_DISP_SET_VIDEO_OUT, 0, 0, &sleeps);
    DISP_STOP_PRM both = {2, {0, 1}};
    SendCmdToDsp(HOST_CMD_DISP_STOP, 0, 0, &both);
}
