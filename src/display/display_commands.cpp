// Host commands for displays and framebuffers.
#include <algorithm>
#include <optional>

#include "display/disp_dev.h"
#include "display/disp_drv.h"
#include "display/disp_settings.h"
#include "display/disp_tsk.h"
#include "display/fb_drv.h"
#include "display/output/disp_draw_drv.h"
#include "display/sources/disp_thermo_drv.h"
#include "dsp/display.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_groups.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "disp_hostcmd");

namespace {

using dsp::call;

template <auto handler>
i32 onDevice(u32 chan, void *param)
{
    return Disp_tskCheckDevIllegal(chan) == 0 ? call<handler>(chan, param) : -1;
}

template <auto handler>
i32 onStartedDevice(u32 chan, void *param)
{
    bool isStarted = Disp_tskCheckDevIllegal(chan) == 0 && Disp_tskInit(chan) == 0;
    return isStarted ? call<handler>(chan, param) : -1;
}

template <auto handler>
i32 onFramebuffer(u32 chan, void *param)
{
    return Fb_drvCheckFbIllegal(chan) == 0 ? call<handler>(chan, param) : -1;
}

i32 setRegion(u32 dev, const DISP_CROP_PRM *request)
{
    if (!request)
        return Disp_drvSetVideoRegion(dev, nullptr);
    DISP_CROP_PRM crop = *request; // the host's own stays, since he may send it again
    return Disp_drvSetVideoRoi(dev, &crop) == 0 ? Disp_drvSetVideoRegion(dev, &crop) : -1;
}

i32 drawCorner(u32, void *)
{
    return Disp_drvDrawCorner(0, nullptr);
}

/** A framebuffer may belong to no display device; if it does, the device is started first. */
i32 mapFramebuffer(u32 chan, void *param)
{
    LOG_INFO("chan %d HOST_CMD_DISP_FB_MMAP start \n", chan);
    if (Disp_tskCheckDevIllegal(chan) == 0 && Disp_tskInit(chan) != 0)
        return -1;
    if (onFramebuffer<Fb_drvMmap>(chan, param) != 0)
        return -1;
    LOG_INFO("chan %d HOST_CMD_DISP_FB_MMAP End \n", chan);
    return 0;
}

i32 unmapFramebuffer(u32 chan, void *param)
{
    LOG_INFO("chan %d HOST_CMD_DISP_FB_UMAP start \n", chan);
    if (onFramebuffer<Fb_drvUmap>(chan, param) != 0)
        return -1;
    LOG_INFO("chan %d HOST_CMD_DISP_FB_UMAP End \n", chan);
    return 0;
}

/** Shows the USB camera, mirrored and whole, on the device's first channel. */
i32 showUsbCamera(u32 dev)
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

constexpr const char *failed = "Chn %d Host Cmd %x Failed !!!";

constexpr dsp::CommandRow commands[] = {
    {0x80040000, dsp::refuse},
    {HOST_CMD_DISP_START, onStartedDevice<Disp_drvStart>, failed},
    {HOST_CMD_DISP_STOP, onDevice<Disp_drvStop>, failed},
    {HOST_CMD_DISP_SET_REGION, onDevice<setRegion>, failed},
    {HOST_CMD_DISP_SET_ROTATE, onDevice<Disp_drvSetVideoRotate>, failed},
    {HOST_CMD_DISP_SET_MIRROR, onDevice<Disp_drvSetVideoMirror>, failed},
    {HOST_CMD_DISP_SET_VI_DISP, onStartedDevice<Disp_tskSetViDisp>, failed},
    {HOST_CMD_DISP_SET_VDEC_DISP, onStartedDevice<Disp_tskSetVdecDisp>, failed},
    {HOST_CMD_DISP_DRAW_CORNER, drawCorner, failed},
    {HOST_CMD_DISP_SET_CSC, call<Disp_drvSetVideoOutCsc>, failed},
    {HOST_CMD_DISP_FB_MMAP, mapFramebuffer, failed},
    {HOST_CMD_DISP_FB_UMAP, unmapFramebuffer, failed},
    {HOST_CMD_DISP_FB_FRESH, onFramebuffer<Fb_drvFresh>, failed},
    {HOST_CMD_DISP_FB_SNAP, onFramebuffer<Fb_drvSnap>, failed},
    {0x8004000E, dsp::refuse},
    {HOST_CMD_DISP_SET_NOSIGNAL, onStartedDevice<Disp_tskSetNosignalDisp>, failed},
    {HOST_CMD_DISP_SET_VIDEO_OUT, onDevice<Disp_drvSetVideoOut>, failed},
    {HOST_CMD_DISP_SET_PTZ, call<Disp_drvSetDispPtz>, failed},
    {HOST_CMD_DISP_SET_FBE, onDevice<Disp_drvSetFbe>, failed},
    {HOST_CMD_DISP_SET_THERMO_PARAM, call<Disp_drvSetThermoPrm>, failed},
    {HOST_CMD_DISP_SET_USB_DISP, onStartedDevice<showUsbCamera>, failed},
};

constexpr dsp::CommandSwitch display = {.source = logSource, .rows = commands};

/** Lets one command after the other change channels. */
class CommandTurn {
public:
    CommandTurn()
    {
        g_stDispCommon.commandCnt++;
        g_stDispCommon.commandMutexHdl.lock();
    }
    ~CommandTurn()
    {
        g_stDispCommon.commandMutexHdl.unlock();
        g_stDispCommon.commandCnt--;
    }
    CommandTurn(const CommandTurn &) = delete;
    CommandTurn &operator=(const CommandTurn &) = delete;
};

/** What the host draws goes past the channels, and does not wait for them. */
constexpr u32 drawingCommands[] = {HOST_CMD_DISP_FB_UMAP, HOST_CMD_DISP_FB_FRESH,
                                   HOST_CMD_DISP_FB_SNAP};

bool isServed(u32 cmd)
{
    if (dsp::hasOnlyFramebuffers())
        return cmd >= HOST_CMD_DISP_FB_MMAP && cmd <= HOST_CMD_DISP_SET_VIDEO_OUT &&
               cmd != HOST_CMD_DISP_SET_NOSIGNAL;
    return dsp::hasDisplayChannels();
}

} // namespace

i32 CmdProc_dispCmdProc(u32 cmd, u32 chan, void *param)
{
    if (!dsp::takesDisplayCommands()) {
        LOG_ERROR("This device NO LCD!");
        return -1;
    }
    LOG_AT(cmd == HOST_CMD_DISP_FB_FRESH ? LOG_LEVEL_DEBUG : LOG_LEVEL_INFO,
           "Chn: %d cmd: 0x%x !!!", chan, cmd);
    if (!isServed(cmd)) {
        LOG_ERROR("chn %d cmd: %#x not support!", chan, cmd);
        return -1;
    }
    if (cmd == HOST_CMD_DISP_SET_VDEC_DISP && !dsp::decodesVideo()) {
        LOG_ERROR("This device shows no films!");
        return -1;
    }
    if (cmd == HOST_CMD_DISP_SET_USB_DISP) {
        if (!param || *static_cast<const u32 *>(param) == 0) {
            LOG_ERROR("USB Disp have not been enabled!!");
            return -1;
        }
        chan = 0;
    }
    std::optional<CommandTurn> turn;
    if (!std::ranges::count(drawingCommands, cmd))
        turn.emplace();
    i32 result = dsp::runCommand(display, cmd, chan, param);
    bool isOwnAnswer = cmd == HOST_CMD_DISP_SET_FBE || cmd == HOST_CMD_DISP_SET_THERMO_PARAM;
    return result == 0 || isOwnAnswer ? result : -1;
}
