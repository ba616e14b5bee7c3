// Window 0 is the live picture. Window 1 is for a smaller one over it.
#include "display.h"

#include <cstdio>

#include "boards.h"
#include "dsp/display.h"

namespace {

constexpr u32 brightness = 70;

bool isOn; // until stopDisplay

struct Size {
    u32 width;
    u32 height;
};

/** The display as people see it. */
Size seenSize(const DSP_INIT_PARA &para)
{
    const DISP_DEV_PRM &display = para.dispDevPrm[0];
    return hasTurnedPanel(para) ? Size{display.height, display.width}
                                : Size{display.width, display.height};
}

/**
 * A small window below on the right, as people see it. The stream in it is 640 x 480: the middle of
 * a high picture, or the whole of a wide one, squeezed.
 */
void placeSmall(const DSP_INIT_PARA &para, DISP_START_PRM::Entry &window)
{
    const DISP_DEV_PRM &display = para.dispDevPrm[0];
    const bool isTurned = hasTurnedPanel(para);
    const u32 width = seenSize(para).width / 12 * 4; // windows come in fours
    const u32 height = (hasHighPictures(para) ? width * 3 / 4 : width * 9 / 16) / 4 * 4;
    window.chnW = isTurned ? height : width;
    window.chnH = isTurned ? width : height;
    window.leftTopX = display.width - window.chnW;
    window.leftTopY = isTurned ? 0 : display.height - window.chnH;
}

/** Shows the first windows of the display: the whole of it, and a small one over it. */
bool showWindows(const DSP_INIT_PARA &para, u32 count)
{
    const DISP_DEV_PRM &display = para.dispDevPrm[0];
    DISP_START_PRM windows = {};
    windows.uiCnt = count;
    windows.entries[0].chnW = display.width;
    windows.entries[0].chnH = display.height;
    windows.entries[0].layer = 1;
    windows.entries[1].uiChan = 1;
    placeSmall(para, windows.entries[1]);
    const bool areShown = SendCmdToDsp(HOST_CMD_DISP_START, 0, 0, &windows) == 0;
    isOn |= areShown;
    return areShown;
}

/** Of a wide picture, 1920 x 1080, a panel that is higher than wide shows the middle. */
bool cutPictures(const DSP_INIT_PARA &para)
{
    const Size seen = seenSize(para);
    if (seen.width > seen.height || hasHighPictures(para))
        return true;
    DISP_CROP_PRM middle = {};
    middle.uiCnt = 1;
    middle.enable = 1;
    middle.w = 1080 * seen.width / seen.height / 8 * 8;
    middle.h = 1080;
    middle.x = (1920 - middle.w) / 2;
    return SendCmdToDsp(HOST_CMD_DISP_SET_REGION, 0, 0, &middle) == 0;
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
    HAL_backLight(brightness); // the first one also gives the panel its power
    DISP_SRC_PRM camera = {};
    camera.uiCnt = 1;
    camera.alg[0] = 1;
    if (SendCmdToDsp(HOST_CMD_DISP_SET_VI_DISP, 0, 0, &camera) != 0 || !cutPictures(para) ||
        !showWindows(para, 1))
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
