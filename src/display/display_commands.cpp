// Host commands for displays and framebuffers.
#include <algorithm>
#include <iterator>

#include "display/disp_drv.h"
#include "display/disp_tsk.h"
#include "display/fb_drv.h"
#include "dsp/display.h"
#include "platform/log.h"
#include "system/board_set.h"
#include "system/command_groups.h"
#include "system/command_table.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "disp_hostcmd");

namespace {

using dsp::call;

enum class Needs { Nothing, Device, StartedDevice, Framebuffer };

struct DisplayCommand {
    u32 cmd;
    Needs needs;
    i32 (*run)(u32 chan, void *param);
    const char *name = nullptr; // of commands that the log shows with their start and end
};

i32 setRegion(u32 chan, void *param)
{
    i32 result = call<Disp_drvSetVideoRoi>(chan, param);
    return result == 0 ? call<Disp_drvSetVideoRegion>(chan, param) : result;
}

i32 drawCorner(u32, void *)
{
    return Disp_drvDrawCorner(0, nullptr);
}

/** A framebuffer may belong to no display device; if it does, the device is started first. */
i32 mapFramebuffer(u32 chan, void *param)
{
    if (Disp_tskCheckDevIllegal(chan) == 0 && Disp_tskInit(chan) != 0)
        return -1;
    return Fb_drvCheckFbIllegal(chan) == 0 ? call<Fb_drvMmap>(chan, param) : -1;
}

/** Shows the USB camera, mirrored and whole, on the device's first channel. */
i32 showUsbCamera(u32 dev, void *)
{
    DISP_SRC_PRM source = {};
    source.uiCnt = 1;
    source.addr[0] = 2;
    source.alg[0] = 1;
    DISP_MIRROR_PRM mirror = {.uiChan = 0, .eMirror = 3};
    if (Disp_tskSetViDisp(dev, &source) != 0 || Disp_drvSetVideoMirror(dev, &mirror) != 0)
        return -1;

    DISP_CROP_PRM crop = {
        .uiCnt = 1, .enable = 1, .uiChan = 0, .x = 0, .y = 0, .w = 1600, .h = 1200};
    LOG_INFO("setted Imag Crop region -> x:%d y:%d w:%d h:%d", crop.x, crop.y, crop.w, crop.h);
    return Disp_drvSetVideoRegion(dev, &crop);
}

constexpr DisplayCommand commands[] = {
    {HOST_CMD_DISP_START, Needs::StartedDevice, call<Disp_drvStart>},
    {HOST_CMD_DISP_STOP, Needs::Device, call<Disp_drvStop>},
    {HOST_CMD_DISP_SET_REGION, Needs::Device, setRegion},
    {HOST_CMD_DISP_SET_ROTATE, Needs::Device, call<Disp_drvSetVideoRotate>},
    {HOST_CMD_DISP_SET_MIRROR, Needs::Device, call<Disp_drvSetVideoMirror>},
    {HOST_CMD_DISP_SET_VI_DISP, Needs::StartedDevice, call<Disp_tskSetViDisp>},
    {HOST_CMD_DISP_SET_VDEC_DISP, Needs::StartedDevice, call<Disp_tskSetVdecDisp>},
    {HOST_CMD_DISP_DRAW_CORNER, Needs::Nothing, drawCorner},
    {HOST_CMD_DISP_SET_CSC, Needs::Nothing, call<Disp_drvSetVideoOutCsc>},
    {HOST_CMD_DISP_FB_MMAP, Needs::Nothing, mapFramebuffer, "HOST_CMD_DISP_FB_MMAP"},
    {HOST_CMD_DISP_FB_UMAP, Needs::Framebuffer, call<Fb_drvUmap>, "HOST_CMD_DISP_FB_UMAP"},
    {HOST_CMD_DISP_FB_FRESH, Needs::Framebuffer, call<Fb_drvFresh>},
    {HOST_CMD_DISP_FB_SNAP, Needs::Framebuffer, call<Fb_drvSnap>},
    {HOST_CMD_DISP_SET_NOSIGNAL, Needs::StartedDevice, call<Disp_tskSetNosignalDisp>},
    {HOST_CMD_DISP_SET_VIDEO_OUT, Needs::Device, call<Disp_drvSetVideoOut>},
    {HOST_CMD_DISP_SET_PTZ, Needs::Nothing, call<Disp_drvSetDispPtz>},
    {HOST_CMD_DISP_SET_FBE, Needs::Device, call<Disp_drvSetFbe>},
    {HOST_CMD_DISP_SET_THERMO_PARAM, Needs::Nothing, call<Disp_drvSetThermoPrm>},
    {HOST_CMD_DISP_SET_USB_DISP, Needs::StartedDevice, showUsbCamera},
};

bool isReady(Needs needs, u32 chan)
{
    switch (needs) {
    case Needs::Nothing:
        return true;
    case Needs::Device:
        return Disp_tskCheckDevIllegal(chan) == 0;
    case Needs::StartedDevice:
        return Disp_tskCheckDevIllegal(chan) == 0 && Disp_tskInit(chan) == 0;
    case Needs::Framebuffer:
        return Fb_drvCheckFbIllegal(chan) == 0;
    }
    return false;
}

constexpr dsp::BoardSet boardsWithoutDisplay = {123, 124};

/** Board 107 has no use for the group, board 127 only for framebuffers and standby. */
bool isServed(u32 board, u32 cmd)
{
    if (board == 127)
        return cmd >= HOST_CMD_DISP_FB_MMAP && cmd <= HOST_CMD_DISP_SET_VIDEO_OUT &&
               cmd != HOST_CMD_DISP_SET_NOSIGNAL;
    return board != 107;
}

} // namespace

i32 CmdProc_dispCmdProc(u32 cmd, u32 chan, void *param)
{
    u32 board = SystemPrm_getDevBoardType();
    if (boardsWithoutDisplay.contains(board)) {
        LOG_ERROR("This device NO LCD!");
        return -1;
    }
    LOG_AT(cmd == HOST_CMD_DISP_FB_FRESH ? LOG_LEVEL_DEBUG : LOG_LEVEL_INFO,
           "Chn: %d cmd: 0x%x !!!", chan, cmd);
    if (!isServed(board, cmd)) {
        LOG_ERROR("chn %d cmd: %#x not support!", chan, cmd);
        return -1;
    }
    if (cmd == 0x80040000 || cmd == 0x8004000E)
        return -1;
    auto row = std::ranges::find(commands, cmd, &DisplayCommand::cmd);
    if (row == std::end(commands)) {
        LOG_ERROR("CMD <%x> is ERROR !!!", cmd);
        return -1;
    }
    if (cmd == HOST_CMD_DISP_SET_USB_DISP) {
        if (!param || *static_cast<const u32 *>(param) == 0) {
            LOG_ERROR("USB Disp have not been enabled!!");
            return -1;
        }
        chan = 0;
    }

    if (row->name)
        LOG_INFO("chan %d %s start \n", chan, row->name);
    if (!isReady(row->needs, chan) || row->run(chan, param) != 0) {
        LOG_ERROR("Chn %d Host Cmd %x Failed !!!", chan, cmd);
        return -1;
    }
    if (row->name)
        LOG_INFO("chan %d %s End \n", chan, row->name);
    return 0;
}
