// Host commands for encoder and snapshots.
#include <mutex>

#include "dsp/dsp.h"
#include "dsp/encode.h"
#include "encode/jpeg_tsk.h"
#include "encode/links.h"
#include "encode/sources/venc_fusion.h"
#include "encode/venc_tsk.h"
#include "encode/venc_usb.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_groups.h"
#include "system/command_lock.h"
#include "system/command_table.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP", "venc_hostcmd");

namespace {

using dsp::call;

/** Held until a command is whole: a stop that comes meanwhile would find half a stream. */
dsp::CommandLock &lockOf(u32 chan, STREAM_CHN stream)
{
    static dsp::CommandLock locks[VENC_DEV_MAX][DSP_STREAM_CNT];
    return locks[chan % VENC_DEV_MAX][stream];
}

// The audio of a stream comes and goes with its video, and is packed as that is. A stream that does
// not start has none either: its host takes it for silent.

template <STREAM_CHN stream>
i32 start(u32 chan, void *)
{
    std::lock_guard guard(lockOf(chan, stream));
    const i32 result = VENC_CmdStart(chan, stream);
    (result == 0 ? dsp::startStreamSound : dsp::stopStreamSound)(chan, stream);
    return result;
}

i32 startMain(u32 chan, void *param)
{
    if (dsp::streamsVideo())
        return start<MAIN_STREAM_CHN>(chan, param);
    std::lock_guard guard(lockOf(chan, MAIN_STREAM_CHN));
    LOG_WARN("KX9 no need HOST_CMD_START_ENCODE");
    dsp::startStreamSound(chan, MAIN_STREAM_CHN);
    return 0;
}

template <STREAM_CHN stream>
i32 stop(u32 chan, void *)
{
    std::lock_guard guard(lockOf(chan, stream));
    dsp::stopStreamSound(chan, stream);
    return VENC_CmdStop(chan, stream);
}

/** The visible camera's sub stream also starts when its camera is chosen. */
template <STREAM_CHN stream>
i32 setPrivate(u32 chan, void *param)
{
    auto *prm = static_cast<const VENC_PRIV_PRM *>(param);
    if (!prm || prm->type != VENC_PRIV_SOURCE)
        return VENC_CmdSetPrivPrm(chan, stream, prm);
    std::lock_guard guard(lockOf(0, SUB_STREAM_CHN));
    const i32 result = VENC_CmdSetPrivPrm(chan, stream, prm);
    if (result == 0)
        dsp::startStreamSound(0, SUB_STREAM_CHN);
    return result;
}

template <STREAM_CHN stream>
i32 setParameters(u32 chan, void *param)
{
    std::lock_guard guard(lockOf(chan, stream)); // a stream of sound alone starts with them
    bool hasVideo = stream == THIRD_STREAM_CHN || dsp::streamsVideo();
    if (hasVideo) {
        i32 result = call<VENC_CmdSetPrm, stream>(chan, param);
        if (result != 0) {
            LOG_ERROR("Enc Set Main Encode Chn %d Param Failed !!!", chan);
            return result;
        }
    }
    i32 result = call<dsp::packStreamSound, stream>(chan, param);
    if (result != 0)
        LOG_ERROR("Audio_CmdSetPrm Failed !!!");
    return result;
}

/** The USB camera has an encoder channel of its own. */
template <auto handler>
i32 callForUsb(u32, void *param)
{
    std::lock_guard guard(lockOf(VENC_USB_DEV, MAIN_STREAM_CHN));
    return call<handler, MAIN_STREAM_CHN>(VENC_USB_DEV, param);
}

constexpr const char *privateFailure = "Enc Set Main Encode Chn %d PrivParam Failed !!!";
constexpr const char *otherFailure = "Enc Set Encode Chn %d Prm Failed !!!";

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_START_ENCODE, startMain, "Enc Start Main Encode Chn %d Failed !!!"},
    {HOST_CMD_STOP_ENCODE, stop<MAIN_STREAM_CHN>, "Enc Stop Main Encode Chn %d Failed !!!"},
    {HOST_CMD_FORCE_IFRAME, call<VENC_CmdForceIFrame, MAIN_STREAM_CHN>,
     "Enc Force Main Encode Chn %d I Frame Failed !!!"},
    {HOST_CMD_SET_ENCODE_PARAM, setParameters<MAIN_STREAM_CHN>},
    {HOST_CMD_INSERT_USER_PIC, call<VENC_CmdInsertUserPic, MAIN_STREAM_CHN>,
     "Enc Insert Main User Pic Prm Chn %d Param Failed !!!"},
    {HOST_CMD_SET_ENCODE_PRIV_PARAM, setPrivate<MAIN_STREAM_CHN>, privateFailure},

    {HOST_CMD_START_SUB_ENCODE, start<SUB_STREAM_CHN>, "Enc Start Sub Encode Chn %d Failed !!!"},
    {HOST_CMD_STOP_SUB_ENCODE, stop<SUB_STREAM_CHN>, "Enc Stop Sub Encode Chn %d Failed !!!"},
    {HOST_CMD_FORCE_SUB_IFRAME, call<VENC_CmdForceIFrame, SUB_STREAM_CHN>,
     "Enc Force Sub Encode Chn %d I Frame Failed !!!"},
    {HOST_CMD_SET_SUB_ENCODE_PARAM, setParameters<SUB_STREAM_CHN>},
    {HOST_CMD_INSERT_SUB_USER_PIC, call<VENC_CmdInsertUserPic, SUB_STREAM_CHN>,
     "Enc Insert Sub User Pic Prm Chn %d Param Failed !!!"},
    {HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM, setPrivate<SUB_STREAM_CHN>, privateFailure},

    {HOST_CMD_START_THIRD_ENCODE, start<THIRD_STREAM_CHN>,
     "Enc Start Sub Encode Chn %d Failed !!!"},
    {HOST_CMD_STOP_THIRD_ENCODE, stop<THIRD_STREAM_CHN>, "Enc Stop Sub Encode Chn %d Failed !!!"},
    {HOST_CMD_FORCE_THIRD_IFRAME, call<VENC_CmdForceIFrame, THIRD_STREAM_CHN>,
     "Enc Force Sub Encode Chn %d I Frame Failed !!!"},
    {HOST_CMD_SET_THIRD_ENCODE_PARAM, setParameters<THIRD_STREAM_CHN>},
    {HOST_CMD_SET_THIRD_ENCODE_PRIV_PARAM, setPrivate<THIRD_STREAM_CHN>, privateFailure},

    {HOST_CMD_START_FUSION_PIC, call<Venc_CmdStartFusionPic>, otherFailure},
    {HOST_CMD_STOP_FUSION_PIC, call<Venc_CmdStopFusionPic>, otherFailure},
    {HOST_CMD_START_USB_ENCODE, callForUsb<Venc_CmdStartUsb>, "Enc Start USB Encode Failed !!!"},
    {HOST_CMD_STOP_USB_ENCODE, callForUsb<Venc_CmdStopUsb>, "Enc Stop USB Encode Failed !!!"},
    {HOST_CMD_SET_ENCODE_REGION, call<VENC_CmdSetRegion>, "Enc Set Region Chn %d Failed !!!"},

    {HOST_CMD_JPEG_START, call<JPEG_CmdStart>, "Enc Start Encode Chn %d Failed !!!"},
    {HOST_CMD_JPEG_STOP, call<JPEG_CmdStop>, "Enc Stop Encode Chn %d Failed !!!"},
    {HOST_CMD_JPEG_SET_PARAM, call<JPEG_CmdSetPrm>, otherFailure},
};

constexpr dsp::CommandSwitch encoding = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: 0x%x !!!",
    .refusedBoards = {107, 127},
    .unknown = "MODULE_VENC: <0x%x> is nonsupport !!!",
};

} // namespace

i32 CmdProc_encCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(encoding, cmd, chan, param);
}
