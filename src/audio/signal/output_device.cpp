#include "audio/signal/output_device.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <mutex>

#include "audio/audio_status.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/audio.h"
#include "soc/memory.h"
#include "system/board_driver.h"
#include "system/hardware_record.h"
#include "system/init_para.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "audio_hal");

namespace {

constexpr u32 bufferSize = 0x80000;
constexpr i32 roomTimeout = 1000; // milliseconds
constexpr u32 startGains[AUDIO_CHN_MAX] = {70, 0};

struct Output {
    std::mutex lock; // one starts, stops or sends at a time
    u32 dev;         // this and the paths are 0 until they are taken or open
    u32 inId;
    u32 outId;
    u32 control;
    u32 path;
    std::atomic<bool> isStarted;
    u32 bufferPhyAddr; // of the frame that is sent
    void *buffer;
};
Output outputs[AUDIO_CHN_MAX];
u32 outputCount;

/** It serves all outputs, and is on while one of them runs. */
struct Amplifier {
    std::mutex lock;
    u32 users; // a bit for each output
};
Amplifier amplifier;

// --- Creation ------------------------------------------------------------------------------------
// A start after a failed one goes on with the ids, paths and memory that it finds.

bool isDeviceSet(const char *parameter, const Output &output, i32 result)
{
    if (result != 0)
        LOG_ERROR("set %s fail %d ,aoutctrl 0x%x \r", parameter, result, output.control);
    return result == 0;
}

i32 checkPath(const char *parameter, u32 path, i32 result)
{
    if (result != 0)
        LOG_ERROR("set %s fail %d,%x \r", parameter, result, path);
    return result;
}

/** Takes the ids of an output device. */
bool takeDevice(Output &output)
{
    if (output.dev)
        return true;
    RESOURCE_PRM unit = {};
    i32 result = resourceGet(RESOURCE_AUDIO_OUT_DEVICE, &unit);
    RESOURCE_PRM path = {.val1 = 0, .val2 = 0, .dev = unit.val1};
    if (result == 0)
        result = resourceGet(RESOURCE_AUDIO_OUT_PATH, &path);
    if (result != 0) {
        LOG_ERROR("get resource fail, ret 0x%x \r", result);
        return false;
    }
    output.inId = path.val1;
    output.outId = path.val2;
    output.dev = unit.dev;
    return true;
}

bool openControl(Output &output)
{
    i32 result = output.control ? 0 : hd_audioout_open(0, output.dev, &output.control);
    if (result != 0)
        LOG_ERROR("open aoutctrl fail %d ,aoutdev 0x%x \r", result, output.dev);
    return result == 0;
}

bool configureDevice(const Output &output)
{
    constexpr SOC_AUDIO_DEVICE settings = {AUDIO_DEVICE_RATE, 16, 1, 1024, 5,
                                           AUDIO_DEVICE_RATE, {}};
    constexpr SOC_AUDIO_DRIVER driver = {0, 1, {}};
    constexpr u32 on = 1;
    if (!isDeviceSet("HD_AUDIOOUT_PARAM_DEV_CONFIG", output,
                     hd_audioout_set(output.control, HD_AUDIOOUT_PARAM_DEV_CONFIG, &settings)) ||
        !isDeviceSet("HD_AUDIOOUT_PARAM_DRV_CONFIG", output,
                     hd_audioout_set(output.control, HD_AUDIOOUT_PARAM_DRV_CONFIG, &driver)))
        return false;
    vendor_audioout_set(output.control, SOC_AUDIOOUT_ITEM_1, &on); // may be refused
    return isDeviceSet(
        "VENDOR_AUDIOOUT_ITEM_PREPWR_ENABLE", output,
        vendor_audioout_set(output.control, VENDOR_AUDIOOUT_ITEM_PREPWR_ENABLE, &on));
}

bool openPath(Output &output)
{
    i32 result = output.path ? 0 : hd_audioout_open(output.inId, output.outId, &output.path);
    if (result != 0) {
        LOG_ERROR("open aoutpath failed %d ,in 0x%x ,out 0x%x,path 0x%x", result, output.inId,
                  output.outId, output.path);
        return false;
    }
    u32 ddr = dsp::largeDdr();
    if (!output.buffer &&
        HAL_memAlloc("Audio_NT", &output.bufferPhyAddr, &output.buffer, bufferSize, ddr) != 0) {
        LOG_ERROR("HAL_memAlloc failed !!!");
        return false;
    }
    return true;
}

/** Semi-digital devices have the gain in another place. */
i32 writeGain(const Output &output, u32 gain)
{
    if (SystemPrm_getDspInitPara()->audioAttr.workMode == 1)
        return checkPath("vendor_audioout_set", output.path,
                         vendor_audioout_set(output.path, SOC_AUDIOOUT_ITEM_GAIN, &gain));
    return checkPath("HD_AUDIOOUT_PARAM_VOLUME", output.control,
                     hd_audioout_set(output.control, HD_AUDIOOUT_PARAM_VOLUME, &gain));
}

i32 writeInputRate(const Output &output, u32 sampleRate)
{
    return checkPath("HD_AUDIOOUT_PARAM_IN", output.path,
                     hd_audioout_set(output.path, HD_AUDIOOUT_PARAM_IN, &sampleRate));
}

bool createOutput(u32 chan, const AUDIO_HAL_PRM &prm)
{
    Output &output = outputs[chan];
    if (!takeDevice(output) || !openControl(output) || !configureDevice(output) ||
        !openPath(output))
        return false;
    const SOC_AUDIO_FORMAT format = {.sampleRate = dsp::socSampleRate(prm.sampleRate),
                                     .bitWidth = prm.bitWidth == 16 ? 16U : 8U,
                                     .channels = 1,
                                     .samples = 0};
    return checkPath("HD_AUDIOOUT_PARAM_OUT", output.path,
                     hd_audioout_set(output.path, HD_AUDIOOUT_PARAM_OUT, &format)) == 0 &&
           writeGain(output, startGains[chan]) == 0 && writeInputRate(output, 0) == 0;
}

// --- Start and stop ------------------------------------------------------------------------------

Output *findOutput(u32 chan)
{
    if (chan < outputCount)
        return &outputs[chan];
    LOG_ERROR("chan(%d) error!", chan);
    return nullptr;
}

i32 startPath(Output &output)
{
    i32 result = hd_audioout_start(output.path);
    if (result != 0)
        LOG_ERROR("hd_audioout_start fail %d,%x \r", result, output.path);
    else
        output.isStarted = true;
    return result;
}

i32 stopPath(Output &output)
{
    i32 result = hd_audioout_stop(output.path);
    if (result != 0)
        LOG_ERROR("hd_audioout_stop fail %d,%x \r", result, output.path);
    else
        output.isStarted = false;
    return result;
}

/** Tells the amplifier whether an output needs it. */
i32 useAmplifier(u32 chan, bool isUsed)
{
    std::lock_guard guard(amplifier.lock);
    u32 others = amplifier.users & ~(1U << chan);
    if (others == 0)
        if (i32 result = Audio_halSetAmpOnOrOff(isUsed))
            return result;
    amplifier.users = others | u32(isUsed) << chan;
    return 0;
}

} // namespace

bool dsp::createOutputDevices(const AUDIO_HAL_PRM &prm, u32 count)
{
    if (Audio_halSetAmpOnOrOff(0) != 0) {
        LOG_ERROR("Audio_halSetAmpOnOrOff \r");
        return false;
    }
    LOG_WARN("pAIOAttr->Channel:%d", count);
    for (; outputCount < count; outputCount++)
        if (!createOutput(outputCount, prm))
            return false;
    LOG_INFO(" Nt Ao init finished !!!!!!");
    return true;
}

i32 Audio_halSetAmpOnOrOff(u32 on)
{
    int node = open("/dev/DDM/sound", O_RDWR);
    if (node < 0) {
        LOG_ERROR("open /dev/DDM/sound  error");
        return -1;
    }
    dsp::Cleanup closeNode([&] { close(node); });
    DDM_SOUND argument = {};
    if (ioctl(node, on == 1 ? DDM_IOC_SOUND_AMP_POWON : DDM_IOC_SOUND_AMP_POWOFF, &argument) != 0) {
        LOG_ERROR("ioctl /dev/DDM/sound DDM_IOC_SOUND_AMP_POWOFF error");
        return -1;
    }
    LOG_INFO("Enanle Amp bOpen:%d", on);
    return 0;
}

i32 Audio_halAoStartChn(u32 chan)
{
    Output *output = findOutput(chan);
    if (!output)
        return -1;
    std::lock_guard guard(output->lock);
    if (i32 result = startPath(*output))
        return result;
    if (i32 result = useAmplifier(chan, true)) {
        LOG_ERROR("Audio_halSetAmpOnOrOff ret:%d ", result);
        return result;
    }
    LOG_INFO("<chan %d> Audio Out Start \r", chan);
    return 0;
}

i32 Audio_halAoStopChn(u32 chan)
{
    Output *output = findOutput(chan);
    if (!output)
        return -1;
    std::lock_guard guard(output->lock);
    if (i32 result = useAmplifier(chan, false)) { // before the path, whose end would be heard
        LOG_ERROR("Audio_halSetAmpOnOrOff iret:%d", result);
        return result;
    }
    if (i32 result = stopPath(*output))
        return result;
    LOG_INFO("<chan %d> Audio Out Stop \r", chan);
    return 0;
}

i32 Audio_halAoReset(u32 chan)
{
    Output *output = findOutput(chan);
    if (!output)
        return -1;
    if (output->isStarted && hd_audioout_start(output->path) != 0) {
        LOG_ERROR("HAL_AIx_AoStart Err!!!");
        return -1;
    }
    return 0;
}

i32 Audio_halAoSetInputSampleRate(u32 chan, u32 sampleRate)
{
    Output *output = findOutput(chan);
    if (!output)
        return -1;
    u32 rate = dsp::socSampleRate(sampleRate);
    std::lock_guard guard(output->lock);
    bool wasStarted = output->isStarted;
    if (wasStarted)
        if (i32 result = stopPath(*output))
            return result;
    i32 result = writeInputRate(*output, rate);
    if (wasStarted) // also when the rate was refused: the output goes on
        if (i32 startResult = startPath(*output))
            return startResult;
    if (result == 0)
        LOG_WARN("Audio setAoInputSampleRate %d, <Chan %d> OK!!!", rate, chan);
    return result;
}

i32 Audio_halAoSendFrame(u32 chan, const void *data, u32 len)
{
    Output *output = findOutput(chan);
    if (!output)
        return -1;
    if (len > bufferSize) {
        LOG_ERROR("pAudioFrame FrameLen too long,%d,%d ", len, bufferSize);
        return -1;
    }
    std::lock_guard guard(output->lock);
    if (!output->isStarted) {
        LOG_WARN("<chan %d> audio out path status %d", chan, output->isStarted.load());
        return -1;
    }
    memcpy(output->buffer, data, len);
    const SOC_AUDIO_FRAME frame = {.signature = SOC_AUDIO_SIGNATURE,
                                   .bitWidth = 16,
                                   .channels = 1,
                                   .length = len,
                                   .phyAddr = output->bufferPhyAddr,
                                   .reserved20 = 0,
                                   .timeUs = hd_gettime_us()};
    if (i32 result = hd_audioout_push_in_buf(output->path, &frame, nullptr, roomTimeout)) {
        LOG_WARN("hd_audioout_push_in_buf fail, ret(%d)", result);
        return -1;
    }
    return 0;
}

bool dsp::isOutputOpen(u32 chan)
{
    return outputs[chan].isStarted;
}

i32 dsp::setOutputGain(u32 chan, u32 gain)
{
    Output *output = findOutput(chan);
    if (!output || writeGain(*output, gain) != 0)
        return -1;
    if (Audio_halAoReset(chan) != 0) {
        LOG_ERROR("Audio_halAoReset Err!\r");
        return -1;
    }
    return 0;
}
