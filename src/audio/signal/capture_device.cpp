#include "audio/signal/capture_device.h"

#include <atomic>
#include <cstring>
#include <mutex>

#include "audio/audio_status.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "platform/refused.h"
#include "soc/audio.h"
#include "system/capabilities.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "audio_hal");

namespace {

constexpr i32 blockTimeout = 300; // milliseconds
constexpr u32 lentBlocks = 8;     // the SoC has no more

constexpr u32 addressOf(const SOC_AUDIOCAP_BLOCK &block)
{
    return block.sound.phyAddr;
}

struct Input {
    u32 outId;
    u32 path;
    std::atomic<bool> isStarted;
};

struct CaptureDevice {
    std::mutex lock; // one starts, stops or fetches at a time
    u32 dev;         // this and the paths are 0 until they are taken or open
    u32 control;
    u32 inId;
    Input inputs[AUDIO_CHN_MAX];
    u32 bufferPhyAddr; // where the SoC leaves captured blocks
    const u8 *buffer;
    u64 lastTime; // of a block
    dsp::RefusedRecords<SOC_AUDIOCAP_BLOCK, lentBlocks, addressOf> refused;
};
CaptureDevice device;

// --- Creation ------------------------------------------------------------------------------------
// A start after a failed one goes on with the ids and paths that it finds: the SoC has no others.

bool isDeviceSet(const char *parameter, i32 result)
{
    if (result != 0)
        LOG_ERROR("set %s fail %d ,acapctrl 0x%x \r", parameter, result, device.control);
    return result == 0;
}

bool isInputSet(const char *parameter, const Input &input, i32 result)
{
    if (result != 0)
        LOG_ERROR("set %s failed %d,%x", parameter, result, input.path);
    return result == 0;
}

/** Takes the ids of the device and its inputs. */
bool takeDevice()
{
    for (Input &input : device.inputs) { // the device is listed once for each
        if (input.outId)
            continue;
        RESOURCE_PRM unit = {};
        i32 result = resourceGet(RESOURCE_AUDIO_IN_DEVICE, &unit);
        RESOURCE_PRM path = {.val1 = 0, .val2 = 0, .dev = unit.val1};
        if (result == 0)
            result = resourceGet(RESOURCE_AUDIO_IN_PATH, &path);
        if (result != 0) {
            LOG_ERROR("get resource fail, ret 0x%x \r", result);
            return false;
        }
        device.dev = unit.dev;
        device.inId = path.val1;
        input.outId = path.val2;
    }
    return true;
}

bool openControl()
{
    i32 result = device.control ? 0 : hd_audiocap_open(0, device.dev, &device.control);
    if (result != 0)
        LOG_ERROR("open acapctrl fail %d ,acapdev 0x%x \r", result, device.dev);
    return result == 0;
}

bool configureDevice()
{
    constexpr SOC_AUDIO_DEVICE settings = {AUDIO_DEVICE_RATE, 16, 3, 1024, 5, 0, {}};
    constexpr SOC_AUDIO_DRIVER driver = {};
    if (!isDeviceSet("HD_AUDIOCAP_PARAM_DEV_CONFIG",
                     hd_audiocap_set(device.control, HD_AUDIOCAP_PARAM_DEV_CONFIG, &settings)) ||
        !isDeviceSet("HD_AUDIOCAP_PARAM_DRV_CONFIG",
                     hd_audiocap_set(device.control, HD_AUDIOCAP_PARAM_DRV_CONFIG, &driver)))
        return false;
    constexpr u32 item8[] = {1, 0}, item10 = 16; // a refusal of these does not matter
    vendor_audiocap_set(device.control, SOC_AUDIOCAP_ITEM_8, item8);
    vendor_audiocap_set(device.control, SOC_AUDIOCAP_ITEM_10, &item10);
    return true;
}

/** The SoC's own setting for the board's microphone. */
u32 microphoneSetting()
{
    if (u32 own = dsp::ownMicrophoneSetting())
        return own;
    u32 micType = BoardTypeParse_MicType();
    return micType == 2 ? 15 : micType == 1 ? 0 : 5;
}

bool openInput(Input &input, const AUDIO_HAL_PRM &prm)
{
    i32 result = input.path ? 0 : hd_audiocap_open(device.inId, input.outId, &input.path);
    if (result != 0) {
        LOG_ERROR("open acappath failed %d ,in 0x%x ,out 0x%x,path 0x%x", result, device.inId,
                  input.outId, input.path);
        return false;
    }
    const SOC_AUDIO_FORMAT format = {.sampleRate = dsp::socSampleRate(prm.sampleRate),
                                     .bitWidth = prm.bitWidth == 16 ? 16U : 8U,
                                     .channels = prm.soundMode == 2 ? 2U : 1U,
                                     .samples = AUDIO_CAPT_PAIRS};
    constexpr u32 out = 0;
    const u32 setting = microphoneSetting();
    return isInputSet("HD_AUDIOCAP_PARAM_IN", input,
                      hd_audiocap_set(input.path, HD_AUDIOCAP_PARAM_IN, &format)) &&
           isInputSet("HD_AUDIOCAP_PARAM_OUT", input,
                      hd_audiocap_set(input.path, HD_AUDIOCAP_PARAM_OUT, &out)) &&
           isInputSet(
               "VENDOR_AUDIOCAP_ITEM_DEFAULT_SETTING", input,
               vendor_audiocap_set(input.path, VENDOR_AUDIOCAP_ITEM_DEFAULT_SETTING, &setting));
}

/** Makes captured blocks readable. */
bool mapBuffer()
{
    constexpr u32 item4 = 0;
    vendor_audiocap_set(device.control, SOC_AUDIOCAP_ITEM_4, &item4);
    SOC_AUDIOCAP_BUFFER buffer = {};
    i32 result = hd_audiocap_get(device.control, SOC_AUDIOCAP_BUFFER_PARAM, &buffer);
    if (result == 0)
        device.buffer = static_cast<u8 *>(HAL_memMmap(0, buffer.phyAddr, buffer.size));
    if (!device.buffer) {
        LOG_ERROR("hd_common_mem_mmap error\r");
        return false;
    }
    device.bufferPhyAddr = buffer.phyAddr;
    return true;
}

// --- Blocks --------------------------------------------------------------------------------------

/** Copies a part of a captured block into the caller's record. */
template <u32 size>
bool copyPart(const SOC_AUDIOCAP_BLOCK::Part &part, i16 (&samples)[size], u32 &len)
{
    if (part.length > sizeof(samples)) {
        LOG_ERROR("pAudioFrame->FrameLen is not enough !! %d > %d \r", part.length,
                  sizeof(samples));
        return false;
    }
    memcpy(samples, device.buffer + (part.phyAddr - device.bufferPhyAddr), part.length);
    len = part.length;
    return true;
}

/** Hands a block back to the SoC. */
auto releaseOn(u32 path)
{
    return [path](const SOC_AUDIOCAP_BLOCK &block) {
        return hd_audiocap_release_out_buf(path, &block);
    };
}

Input *findInput(u32 chan)
{
    if (chan < AUDIO_CHN_MAX)
        return &device.inputs[chan];
    LOG_ERROR("chan(%d) error!", chan);
    return nullptr;
}

} // namespace

bool dsp::createCaptureDevice(const AUDIO_HAL_PRM &prm)
{
    if (device.buffer) // it stands since a start that has failed later
        return true;
    if (!takeDevice() || !openControl() || !configureDevice())
        return false;
    for (Input &input : device.inputs)
        if (!openInput(input, prm))
            return false;
    if (!mapBuffer())
        return false;
    LOG_INFO(" Nt Ai init finished !!!!!!");
    return true;
}

i32 Audio_halAiStartChn(u32 chan)
{
    Input *input = findInput(chan);
    if (!input)
        return -1;
    std::lock_guard guard(device.lock);
    if (i32 result = hd_audiocap_start(input->path)) {
        LOG_ERROR("hd_audiocap_start fail %d,%x \r", result, input->path);
        return result;
    }
    input->isStarted = true;
    LOG_INFO("<chan %d> Audio In Start \r", chan);
    return 0;
}

i32 Audio_halAiStopChn(u32 chan)
{
    Input *input = findInput(chan);
    if (!input)
        return -1;
    std::lock_guard guard(device.lock);
    if (i32 result = hd_audiocap_stop(input->path)) {
        LOG_ERROR("hd_audiocap_stop fail %d,%x \r", result, input->path);
        return result;
    }
    input->isStarted = false;
    LOG_INFO("<chan %d> Audio In Stop \r", chan);
    return 0;
}

i32 Audio_halAiReset(u32 chan)
{
    Input *input = findInput(chan);
    if (!input)
        return -1;
    if (input->isStarted && hd_audiocap_start(input->path) != 0) {
        LOG_ERROR("HAL_AIx_AiStart Err!!!");
        return -1;
    }
    return 0;
}

i32 Audio_halAiGetFrame(u32 chan, AUDIO_HAL_FRAME *frame)
{
    Input *input = findInput(chan);
    if (!input)
        return -1;
    std::lock_guard guard(device.lock);
    if (!input->isStarted) {
        LOG_WARN("audio in path status %d", input->isStarted.load());
        return -1;
    }
    const u32 path = device.inputs[0].path; // gives the blocks of both inputs
    device.refused.offerAgain(releaseOn(path));
    SOC_AUDIOCAP_BLOCK block = {};
    if (i32 result = vendor_audiocap_get(path, SOC_AUDIOCAP_ITEM_BLOCK, &block, blockTimeout)) {
        LOG_ERROR("audio cap get buffer failed. ret=%d\r", result);
        return -1;
    }
    bool isCopied = copyPart(block.sound, frame->samples, frame->len) &&
                    copyPart(block.reference, frame->reference, frame->referenceLen);
    if (i32 result = device.refused.giveBack(block, releaseOn(path)))
        LOG_ERROR("release buffer failed. ret=%x\r", result);
    frame->time = block.sound.timeUs / 1000;
    LOG_DEBUG("<chan: %d> Audio get frame Interval time: %llu", chan,
              frame->time - device.lastTime);
    device.lastTime = frame->time;
    return isCopied ? 0 : -1;
}

i32 dsp::setInputGain(u32 chan, u32 gain)
{
    Input &input = device.inputs[chan];
    if (!isInputSet("vendor_audiocap_set", input,
                    vendor_audiocap_set(input.path, SOC_AUDIOCAP_ITEM_GAIN, &gain)))
        return -1;
    if (Audio_halAiReset(chan) != 0) {
        LOG_ERROR("Audio_halAiReset Err!\r");
        return -1;
    }
    return 0;
}
