// Host commands for text in streams and snapshots.
#include <mutex>

#include "dsp/osd.h"
#include "encode/osd_drv.h"
#include "encode/osd_tsk.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "osd_hostcmd");

namespace {

using dsp::call;
using dsp::NEEDS_RECORD;
using dsp::refuse;

i32 findChannel(u32 chan, u32 mode, u32 *osdChan)
{
    i32 result = Osd_drvCheckChan(chan, mode, osdChan);
    if (result != 0)
        LOG_ERROR("Osd_drvCheckChan err :chan %d,mode:%d", chan, mode);
    return result;
}

template <u32 mode>
i32 setText(u32 chan, OSD_CHN_PARAM *param)
{
    u32 osdChan;
    if (findChannel(chan, mode, &osdChan) != 0)
        return -1;
    i32 result = Osd_drvParamSet(osdChan, mode, param);
    if (result != 0)
        LOG_ERROR("OsdParamSet err i:%d,mode:%d", osdChan, mode);
    return result;
}

template <u32 mode>
i32 startText(u32 chan)
{
    u32 osdChan;
    if (findChannel(chan, mode, &osdChan) != 0)
        return -1;
    i32 result = Osd_drvStart(osdChan);
    if (result != 0)
        LOG_ERROR("Osd_drvStart err :osdChan %d ", osdChan);
    return result;
}

template <u32 mode>
i32 stopText(u32 chan)
{
    u32 osdChan;
    if (findChannel(chan, mode, &osdChan) != 0)
        return -1;
    i32 result = Osd_drvStop(osdChan);
    if (result != 0)
        LOG_ERROR("Osd_drvStop err i:%d,mode:%d", osdChan, mode);
    return result;
}

i32 HostUpdateFontLib(u32 chan, FONT_LIB_INFO_ST_V2 *info)
{
    i32 result = Osd_drvUpdateFontLib(info);
    if (result != 0)
        LOG_ERROR("Osd_drvUpdateFontLib err chan:%d", chan);
    return result;
}

std::mutex streamsLock; // so that a start and a stop do not end with some of the streams each

/** On some boards stream 0 stands for all streams of the camera. The last one's result counts. */
template <auto handler>
i32 callForStreams(u32 chan, void *param)
{
    std::lock_guard guard(streamsLock);
    u32 count = chan == 0 ? dsp::streamsWithSameText() : 1;
    i32 result = 0;
    for (u32 i = 0; i < count; i++)
        result = call<handler>(chan + i, param);
    return result;
}

constexpr auto HostSetEncOsd = setText<OSD_MODE_STREAM>;
constexpr auto HostStartEncOsd = startText<OSD_MODE_STREAM>;
constexpr auto HostStopEncOsd = stopText<OSD_MODE_STREAM>;
constexpr auto HostSetJpegOsd = setText<OSD_MODE_JPEG>;
constexpr auto HostStartJpegOsd = startText<OSD_MODE_JPEG>;
constexpr auto HostStopJpegOsd = stopText<OSD_MODE_JPEG>;
constexpr auto HostSetFrJpegOsd = setText<OSD_MODE_FR_JPEG>;
constexpr auto HostStartFrJpegOsd = startText<OSD_MODE_FR_JPEG>;
constexpr auto HostStopFrJpegOsd = stopText<OSD_MODE_FR_JPEG>;

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_SET_ENC_OSD, callForStreams<HostSetEncOsd>, nullptr, NEEDS_RECORD},
    {HOST_CMD_START_ENC_OSD, callForStreams<HostStartEncOsd>},
    {HOST_CMD_STOP_ENC_OSD, callForStreams<HostStopEncOsd>},
    {HOST_CMD_SET_JPEG_OSD, call<HostSetJpegOsd>, nullptr, NEEDS_RECORD},
    {HOST_CMD_START_JPEG_OSD, call<HostStartJpegOsd>},
    {HOST_CMD_STOP_JPEG_OSD, call<HostStopJpegOsd>},
    {HOST_CMD_SET_FR_JPEG_OSD, call<HostSetFrJpegOsd>, nullptr, NEEDS_RECORD},
    {HOST_CMD_START_FR_JPEG_OSD, call<HostStartFrJpegOsd>},
    {HOST_CMD_STOP_FR_JPEG_OSD, call<HostStopFrJpegOsd>},
    {HOST_CMD_UPDATE_FONT_LIB, call<HostUpdateFontLib>, nullptr, NEEDS_RECORD},
    {0x80060000, refuse},
    {0x80060002, refuse},
    {0x80060100, refuse},
    {0x80060101, refuse},
    {0x80060102, refuse},
    {0x80060200, refuse},
    {0x80060201, refuse},
    {0x80060202, refuse},
    {0x80060300, refuse},
    {0x80060301, refuse},
    {0x80060302, refuse},
};

constexpr dsp::CommandSwitch overlay = {
    .source = logSource,
    .rows = commands,
    .received = "OSD Chn %d Cmd %x !!!",
};

} // namespace

i32 CmdProc_osdCmdProc(u32 cmd, u32 chan, void *prm)
{
    return dsp::runCommand(overlay, cmd, chan, prm);
}
