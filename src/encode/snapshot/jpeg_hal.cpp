// Sets up the encoder's JPEG paths, and takes one picture after the other through them.
#include "encode/snapshot/jpeg_hal.h"

#include <bit>
#include <cstring>
#include <iterator>
#include <mutex>
#include <utility>

#include "capture/capt_geometry.h"
#include "platform/log.h"
#include "soc/video_encoder.h"
#include "system/capabilities.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "venc_hal");

namespace {

constexpr u32 halChannelCount = 16;
constexpr i32 pullWaitMs = 300;
constexpr i32 configFailed = -10;
constexpr u32 everyPicture = 0x10001;

struct JPEG_HAL_CHN {
    u32 isStarted;
    RESOURCE_PRM ports; // ids never come back: they are asked for once
    u32 path;
    u8 *streamAddr; // the encoder's buffer of coded pictures
    u32 streamPhyAddr;
    u32 streamSize;
    SOC_ENCODED pulled;
};

JPEG_HAL_CHN channels[halChannelCount];

constexpr const char *tooManyVenc = "HAL Not Support too much Venc Chn, Chn %d Create Failed !!!";
constexpr const char *tooManyJpeg = "HAL Not Support too much JPEG Chn, Chn %d Create Failed !!!";

/** The record of a channel; a refusal is logged. */
JPEG_HAL_CHN *findChannel(u32 chan, const char *refusal = tooManyVenc)
{
    if (chan < halChannelCount)
        return &channels[chan];
    LOG_ERROR(refusal, chan);
    return nullptr;
}

SOC_ENCODER_CONFIG pathConfig()
{
    CAPT_RECT_SIZE largest;
    Capt_drvGetMaxRectInfo(&largest);
    SOC_ENCODER_CONFIG config = {};
    config.codec = SOC_CODEC_JPEG;
    config.maxWidth = largest.width;
    config.maxHeight = largest.height;
    config.maxBitRate = dsp::hasSmallPictures() ? 0x200000 : 0x400000;
    config.bufferMs = 4000;
    config.word28 = 1;
    return config;
}

i32 setQuality(const JPEG_HAL_CHN &hal, u32 quality)
{
    SOC_ENCODER_CODEC output = {};
    output.codec = SOC_CODEC_JPEG;
    output.quality = quality;
    return hd_videoenc_set(hal.path, HD_VIDEOENC_PARAM_OUT_ENC_PARAM, &output);
}

i32 startPath(JPEG_HAL_CHN &hal, const JPEG_ENC_PRM &prm)
{
    SOC_ENCODER_CONFIG config = pathConfig();
    if (i32 result = hd_videoenc_set(hal.path, SOC_ENCODER_CONFIG_PARAM, &config)) {
        LOG_ERROR("set_jenc_path_config = %d jencpath 0x%x ", result, hal.path);
        return configFailed;
    }
    constexpr u32 directions[] = {0, SOC_TURN_90, SOC_TURN_180, SOC_TURN_270};
    u32 direction = prm.direction < std::size(directions) ? directions[prm.direction] : 0;
    SOC_ENCODER_INPUT input = {prm.width, prm.height, SOC_FORMAT_NV12, direction, everyPicture};
    if (i32 result = hd_videoenc_set(hal.path, SOC_ENCODER_INPUT_PARAM, &input)) {
        LOG_ERROR("set_jenc_param_in failed = %d", result);
        return result;
    }
    i32 result = setQuality(hal, prm.quality);
    if (result == 0)
        result = hd_videoenc_start(hal.path);
    if (result != 0) {
        LOG_ERROR("set_jenc_set failed = %d", result);
        return result;
    }

    SOC_ENCODER_BUFFER buffer = {};
    result = hd_videoenc_get(hal.path, SOC_ENCODER_BUFFER_PARAM, &buffer);
    void *mapped = result == 0 ? hd_common_mem_mmap(0, buffer.phyAddr, buffer.size) : nullptr;
    if (!mapped) {
        LOG_ERROR("set_jenc_buf info failed = %d", result);
        return result != 0 ? result : -1;
    }
    hal.streamAddr = static_cast<u8 *>(mapped);
    hal.streamPhyAddr = buffer.phyAddr;
    hal.streamSize = buffer.size;
    LOG_INFO("jenc vir_addr_main %x %#x %p %d", hal.path, buffer.phyAddr, mapped, buffer.size);
    return 0;
}

/** Starts a path anew: it takes back what it has given, and drops what it still has. */
void restart(const JPEG_HAL_CHN &hal)
{
    if (i32 stopped = hd_videoenc_stop(hal.path))
        LOG_ERROR("hd_videoenc_stop error  %d ", stopped);
    if (i32 started = hd_videoenc_start(hal.path))
        LOG_ERROR("hd_videoenc_start error  %d ", started);
}

/** Takes the path's next picture. */
i32 pull(JPEG_HAL_CHN &hal)
{
    hal.pulled = {};
    i32 result = hd_videoenc_pull_out_buf(hal.path, &hal.pulled, pullWaitMs);
    if (result == 0)
        return 0;
    hd_videoenc_pull_out_buf(hal.path, &hal.pulled, pullWaitMs);
    LOG_ERROR("enc_pull error %d !!", result);
    restart(hal);
    return result;
}

} // namespace

i32 Jpeg_halInit()
{
    return 0;
}

i32 Jpeg_halCreateChn(u32 chan, const JPEG_ENC_PRM *prm)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (!prm) {
        LOG_ERROR("Prm is NULL, Chn %d Create Failed !!!", chan);
        return -1;
    }
    RESOURCE_PRM &ports = hal->ports;
    i32 found = ports.val1 ? 0 : resourceGet(RESOURCE_ENCODER_PATH, &ports);
    if (found != 0) {
        LOG_ERROR("get resource failed, ret: %#x", found);
        return found;
    }
    if (i32 result = hd_videoenc_open(ports.val1, ports.val2, &hal->path)) {
        LOG_ERROR("vid_enc_open %d", result);
        return result;
    }
    i32 result = startPath(*hal, *prm);
    if (result != 0)
        Jpeg_halDeleteChn(chan);
    return result;
}

i32 Jpeg_halDeleteChn(u32 chan)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (u8 *mapped = std::exchange(hal->streamAddr, nullptr))
        hd_common_mem_munmap(mapped, hal->streamSize);
    if (i32 result = hd_videoenc_stop(hal->path))
        LOG_ERROR("set_jenc_stop failed = %d", result);
    i32 result = hd_videoenc_close(hal->path);
    if (result != 0)
        LOG_ERROR("vid_enc_close %d", result);
    return result;
}

i32 Jpeg_halSetEncPrm(u32 chan, const JPEG_ENC_PRM *prm)
{
    JPEG_HAL_CHN *hal = findChannel(chan, tooManyJpeg);
    if (!hal)
        return -1;
    hal->isStarted = 0;
    if (Hal_setEncPrm(chan, prm) != 0) {
        LOG_ERROR("!!!");
        return -1;
    }
    hal->isStarted = 1;
    return 0;
}

i32 Hal_setEncPrm(u32 chan, const JPEG_ENC_PRM *prm)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (!prm) {
        LOG_ERROR("Prm is NULL, Chn %d setprm Failed !!!", chan);
        return -1;
    }
    if (i32 result = hd_videoenc_stop(hal->path)) {
        LOG_ERROR("vid_enc_stop failed %d", result);
        return result;
    }
    SOC_ENCODER_INPUT input = {};
    if (i32 result = hd_videoenc_get(hal->path, SOC_ENCODER_INPUT_PARAM, &input)) {
        LOG_ERROR("vid_enc_get failed %d path 0x%x", result, hal->path);
        return result;
    }
    input.width = prm->width;
    input.height = prm->height;
    input.ratio = everyPicture;
    i32 result = hd_videoenc_set(hal->path, SOC_ENCODER_INPUT_PARAM, &input);
    if (result == 0)
        result = setQuality(*hal, prm->quality);
    if (result != 0) {
        LOG_ERROR("vid_enc_set failed %d path 0x%x", result, hal->path);
        return result;
    }
    result = hd_videoenc_start(hal->path);
    if (result != 0)
        LOG_ERROR("vid_enc_start failed %d", result);
    return result;
}

i32 Jpeg_halGetChan(u32 chan, u32 *inPort)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (!inPort) {
        LOG_ERROR("outChan is NULL !!!");
        return -1;
    }
    *inPort = hal->ports.val1;
    return 0;
}

i32 Jpeg_halEncOnePic(u32 chan, const SAL_FRAME_BUF *frame, u8 *buffer, u32 *length)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (!frame || !length) {
        LOG_ERROR("!!!");
        return -1;
    }
    u32 capacity = std::exchange(*length, 0);
    if (i32 result = hd_videoenc_push_in_buf(hal->path, frame->pVideoFrame, nullptr, 0)) {
        LOG_ERROR("enc_push error  %d ", result);
        return result;
    }
    if (pull(*hal) != 0)
        return -1;
    i32 copied = Jpeg_halGetPic(chan, buffer, length, capacity);
    if (copied != 0)
        LOG_ERROR("enc_pull error  %d !!", copied);
    i32 released = hd_videoenc_release_out_buf(hal->path, &hal->pulled);
    if (copied == 0 && released == 0 && *length > 0)
        return 0;
    LOG_ERROR("enc_release error  %d !!", released);
    if (released != 0)
        restart(*hal);
    *length = 0;
    return -1;
}

i32 Jpeg_halGetPic(u32 chan, u8 *buffer, u32 *length, u32 capacity)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    if (!buffer || !length) {
        LOG_ERROR("pcJpeg %p pJpegSize %p", buffer, length);
        return -1;
    }
    if (capacity == 0) {
        LOG_ERROR("pcJpeg buf size %d", capacity);
        return -1;
    }
    *length = 0;
    for (u32 i = 0; i < hal->pulled.unitCount; i++) {
        const auto &[phyAddr, size] = hal->pulled.units[i];
        if (size > capacity - *length) {
            LOG_ERROR("pcJpeg size larger than buffsize %d", capacity);
            *length = 0;
            return -1;
        }
        memcpy(buffer + *length, hal->streamAddr + (phyAddr - hal->streamPhyAddr), size);
        *length += size;
    }
    return 0;
}

// --- Without callers ---------------------------------------------------------------------------

i32 Jpeg_halStart(u32 chan)
{
    JPEG_HAL_CHN *hal = findChannel(chan);
    if (!hal)
        return -1;
    hal->isStarted = 1;
    return 0;
}

i32 Jpeg_halStop(u32 chan)
{
    JPEG_HAL_CHN *hal = findChannel(chan, tooManyJpeg);
    if (!hal)
        return -1;
    hal->isStarted = 0;
    return 0;
}

i32 Jpeg_halGetFrame()
{
    return 0;
}

namespace {

constexpr u32 firstGroup = 8;
constexpr u32 groupCount = 16;
constexpr u32 noGroup = 0xFF;

std::mutex groupLock;
u32 groupMask;

} // namespace

i32 Jpeg_halGetFreeGroup(u32 *group)
{
    std::lock_guard guard(groupLock);
    u32 free = std::countr_one(groupMask);
    if (free == groupCount) {
        *group = noGroup;
        return -1;
    }
    groupMask |= 1 << free;
    *group = firstGroup + free;
    return 0;
}

i32 Jpeg_halPutFreeGroup(u32 group)
{
    if (group - firstGroup >= groupCount)
        return -1;
    std::lock_guard guard(groupLock);
    groupMask &= ~(1 << (group - firstGroup));
    return 0;
}

i32 Dfr_drvSetJpegEncPrm(u32 chan, const JPEG_ENC_PRM *prm)
{
    if (!findChannel(chan, tooManyJpeg))
        return -1;
    if (Hal_setEncPrm(chan, prm) != 0) {
        LOG_ERROR("Hal_setEncPrm fail!");
        return -1;
    }
    return 0;
}
