// Configures, starts and drains the paths of the SoC's encoder.
#include "encode/venc_hal.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <span>

#include "capture/capt_geometry.h"
#include "encode/venc_records.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/minute_report.h"
#include "platform/mutex.h"
#include "system/resource.h"

LOG_SOURCE("DSP", "venc_hal");

namespace {

constexpr u32 halChannelCount = 8;
constexpr u32 pullWaitMs = 100;
constexpr u32 longestSilence = 5000; // milliseconds without a frame, also before a camera's first
constexpr u32 fusionWaitMs = 200;
constexpr i32 configFailed = -10;

struct VENC_HAL_CHN {
    std::atomic<u32> isStarted; // and its buffer is mapped; read by feeders
    u32 hasPorts;               // ids never come back: they are asked for once
    u32 isOpened;
    u32 width;
    u32 height;
    u32 fps;
    const dsp::VideoCodec *codec;
    u8 *streamAddr; // the encoder's buffer of coded frames
    u32 streamPhyAddr;
    u32 streamSize;
    SOC_ENCODED pulled;
    u32 isPulled;  // until the encoder has taken it back
    u64 frameTime; // of the last one, in milliseconds
    u32 inPort;
    u32 outPort;
    u32 path;
};

VENC_HAL_CHN channels[halChannelCount];
SAL_MUTEX *groupLock;
u32 groupMask;

/** The record of a channel; a refusal is logged. */
VENC_HAL_CHN *findChannel(u32 chn)
{
    if (chn < halChannelCount)
        return &channels[chn];
    LOG_ERROR("HAL Not Support too much Venc Chn, Chn %d Create Failed !!!", chn);
    return nullptr;
}

// --- Configuration -----------------------------------------------------------------------------

/** The codec that a stream is to have; an unknown one is logged. */
const dsp::VideoCodec *codecOf(const VENC_CHN_PRM &prm)
{
    const dsp::VideoCodec *codec = dsp::findVideoCodec(prm.videoType);
    if (!codec)
        LOG_ERROR("error videotype = %d", prm.videoType);
    return codec;
}

i32 openPath(VENC_HAL_CHN &hal, const dsp::VideoCodec &codec, const VIDEO_MATRIX_INFO &source)
{
    if (hal.isOpened)
        return 0;
    if (i32 result = hd_videoenc_open(hal.inPort, hal.outPort, &hal.path)) {
        LOG_ERROR("vdoenc open failed ret %d", result);
        return -1;
    }
    hal.isOpened = 1;

    SOC_ENCODER_CONFIG config = dsp::encoderConfig(codec, source);
    if (i32 result = hd_videoenc_set(hal.path, SOC_ENCODER_CONFIG_PARAM, &config)) {
        LOG_ERROR("set_enc_path_config0 = %d vencPath %x", result, hal.path);
        return configFailed;
    }
    LOG_INFO("%s encode inprot 0x%x outport 0x%x encpath 0x%x", codec.isFilm() ? "h26x" : "mjpeg",
             hal.inPort, hal.outPort, hal.path);
    return 0;
}

i32 setFilmFlags(u32 path)
{
    SOC_ENCODER_VUI vui = {};
    if (i32 result = hd_videoenc_get(path, HD_VIDEOENC_PARAM_OUT_VUI, &vui)) {
        LOG_ERROR("hd_videoenc_get HD_VIDEOENC_PARAM_OUT_VUI = %d", result);
        return result;
    }
    vui.first = vui.last = 1;
    i32 result = hd_videoenc_set(path, HD_VIDEOENC_PARAM_OUT_VUI, &vui);
    if (result != 0)
        LOG_ERROR("hd_videoenc_set HD_VIDEOENC_PARAM_OUT_VUI = %d", result);
    return result;
}

/** What the log says of the steps of configure(). */
struct ConfigureTexts {
    const char *quality;
    const char *pictureFailure;
    const char *filmFailure;
    const char *rateFailure;
};

constexpr ConfigureTexts creationTexts = {
    .quality = "MJPEG  image_quality %d  ",
    .pictureFailure = "set_jenc_set failed = %d",
    .filmFailure = "set_enc_param_out0 = %d",
    .rateFailure = "set_enc_rate_control0 = %d",
};

constexpr ConfigureTexts changeTexts = {
    .quality = "MJPEG image_quality = %d",
    .pictureFailure = "hd_videoenc_set HD_VIDEOENC_PARAM_OUT_ENC_PARAM failed! %d",
    .filmFailure = "hd_videoenc_set HD_VIDEOENC_PARAM_OUT_ENC_PARAM failed! %d",
    .rateFailure = "hd_videoenc_set  HD_VIDEOENC_PARAM_OUT_RATE_CONTROL = %d",
};

/** All that follows from a stream's parameters; a running path has it with its next key frame. */
i32 configure(VENC_HAL_CHN &hal, const dsp::VideoCodec &codec, const VENC_CHN_PRM &prm,
              u32 dataMode, u32 rotation, const ConfigureTexts &texts)
{
    SOC_ENCODER_INPUT input = dsp::encoderInput(codec, prm, dataMode, rotation);
    if (i32 result = hd_videoenc_set(hal.path, SOC_ENCODER_INPUT_PARAM, &input)) {
        LOG_ERROR("set_enc_param_in0 = %d", result);
        return result;
    }
    hal.width = prm.width;
    hal.height = prm.height;
    hal.fps = prm.fps;
    hal.codec = &codec;

    SOC_ENCODER_CODEC output = dsp::encoderCodec(codec, prm);
    if (i32 result = hd_videoenc_set(hal.path, HD_VIDEOENC_PARAM_OUT_ENC_PARAM, &output)) {
        LOG_ERROR(codec.isFilm() ? texts.filmFailure : texts.pictureFailure, result);
        return result;
    }
    if (!codec.isFilm()) {
        LOG_INFO(texts.quality, prm.quality);
        return 0;
    }
    SOC_ENCODER_RATE rate = dsp::encoderRate(prm);
    i32 result = hd_videoenc_set(hal.path, HD_VIDEOENC_PARAM_OUT_RATE_CONTROL, &rate);
    if (result != 0)
        LOG_ERROR(texts.rateFailure, result);
    return result;
}

// --- Coded frames ------------------------------------------------------------------------------

/** Makes the encoder's buffer readable. */
i32 mapStream(VENC_HAL_CHN &hal)
{
    SOC_ENCODER_BUFFER buffer = {};
    if (i32 result = hd_videoenc_get(hal.path, SOC_ENCODER_BUFFER_PARAM, &buffer)) {
        LOG_ERROR("set_jenc_buf info failed = %d", result);
        return -1;
    }
    hal.streamPhyAddr = buffer.phyAddr;
    hal.streamSize = buffer.size;
    hal.streamAddr = static_cast<u8 *>(hd_common_mem_mmap(0, buffer.phyAddr, buffer.size));
    if (!hal.streamAddr) {
        LOG_ERROR("mapping of 0x%x failed, size %d", buffer.phyAddr, buffer.size);
        return -1;
    }
    LOG_WARN("pa %#x,va %p,size %d", buffer.phyAddr, hal.streamAddr, buffer.size);
    return 0;
}

i32 release(VENC_HAL_CHN &hal)
{
    i32 result = hd_videoenc_release_out_buf(hal.path, &hal.pulled);
    hal.isPulled = result != 0;
    return result;
}

/** Puts the units where their kind belongs: a key frame begins with its parameter sets. */
void describe(VENC_FRAME_INFO &info, const VENC_HAL_CHN &hal)
{
    const SOC_ENCODED &frame = hal.pulled;
    const dsp::VideoCodec &codec = *hal.codec;
    auto unit = [&](u32 i) {
        u32 offset = frame.units[i].phyAddr - hal.streamPhyAddr;
        return VENC_UNIT{hal.streamAddr + offset, frame.units[i].size};
    };
    info.sps = info.pps = info.vps = info.data = info.jpeg = {};
    bool isKey = frame.unitCount >= codec.keyFrameUnits;
    info.frameType = isKey ? codec.keyFrame : codec.otherFrame;
    if (!codec.isFilm()) {
        info.uiNaluNum = frame.unitCount;
        if (frame.unitCount == 1)
            info.jpeg = unit(0);
        else
            for (u32 i = 0; i < frame.unitCount; i++)
                LOG_ERROR("pstFrameInfo->uiNaluNum %u,num %u,len %d", info.uiNaluNum, i,
                          frame.units[i].size);
        return;
    }
    VENC_UNIT *const allPlaces[] = {&info.vps, &info.sps, &info.pps, &info.data};
    auto places = std::span(allPlaces).last(codec.keyFrameUnits); // not every codec has a VPS
    info.uiNaluNum = std::min(frame.unitCount, codec.keyFrameUnits);
    if (frame.unitCount == 1)
        info.data = unit(0);
    else
        for (u32 i = 0; i < info.uiNaluNum; i++)
            *places[i] = unit(i);
}

// --- Pictures on their way in ------------------------------------------------------------------

i32 push(const VENC_HAL_CHN &hal, const SOC_VIDEO_FRAME &frame, i32 waitMs)
{
    i32 result = hd_videoenc_push_in_buf(hal.path, &frame, nullptr, waitMs);
    if (result != 0)
        LOG_ERROR("push_in error %d!!", result);
    return result != 0 ? -1 : 0;
}

} // namespace

i32 Venc_halInit()
{
    return groupLock ? 0 : SAL_mutexCreate(SAL_MUTEX_NORMAL, &groupLock);
}

i32 Venc_halCreateChn(u32 chn, u32 dataMode, const VENC_CHN_PRM *prm, u32 useRotation)
{
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (!prm) {
        LOG_ERROR("Prm is NULL, Chn %d Create Failed !!!", chn);
        return -1;
    }
    if (!hal->hasPorts) {
        RESOURCE_PRM ports = {};
        if (i32 result = resourceGet(RESOURCE_ENCODER_PATH, &ports)) {
            LOG_ERROR("get resource failed, ret: %#x", result);
            return result;
        }
        hal->inPort = ports.val1;
        hal->outPort = ports.val2;
        hal->hasPorts = 1;
    }
    const dsp::VideoCodec *codec = codecOf(*prm);
    if (!codec)
        return -1;
    if (i32 result = openPath(*hal, *codec, source))
        return result;
    if (codec->isFilm())
        if (i32 result = setFilmFlags(hal->path))
            return result;
    return configure(*hal, *codec, *prm, dataMode, useRotation ? source.rotation : 0,
                     creationTexts);
}

i32 Venc_halSetEncPrm(u32 chn, u32 dataMode, const VENC_CHN_PRM *prm)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (!prm) {
        LOG_ERROR("Prm is NULL, Chn %d Create Failed !!!", chn);
        return -1;
    }
    const dsp::VideoCodec *codec = codecOf(*prm);
    if (!codec)
        return -1;
    VIDEO_MATRIX_INFO source;
    if (!dsp::readSource(source))
        return -1;
    SOC_ENCODER_INPUT last;
    if (i32 result = hd_videoenc_get(hal->path, SOC_ENCODER_INPUT_PARAM, &last)) {
        LOG_ERROR("get_enc_param_in0 get = %d", result);
        return result;
    }
    LOG_INFO("encwxench get dim %dx%d dir %x", last.width, last.height, last.direction);
    LOG_INFO("encwxench set %dx%d fps %d !!!", prm->width, prm->height, prm->fps);
    return configure(*hal, *codec, *prm, dataMode, source.rotation, changeTexts);
}

i32 Venc_halStartChn(u32 chn)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (hal->isStarted)
        return 0;
    if (i32 result = hd_videoenc_start(hal->path)) {
        LOG_ERROR("Venc Chn %d Start Chn 0x%x faild with %d! ", chn, hal->path, result);
        return -1;
    }
    if (mapStream(*hal) != 0) {
        hd_videoenc_stop(hal->path);
        return -1;
    }
    hal->frameTime = SAL_getTimeOfJiffies();
    hal->isStarted = 1;
    LOG_WARN("VencHal_drvStart path 0x%x!", hal->path);
    return 0;
}

i32 Venc_halStopChn(u32 chn)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (!hal->isStarted)
        return 0;
    if (i32 result = hd_videoenc_stop(hal->path)) {
        LOG_ERROR("Venc Chn %d hd_videoenc_stop Chn %d faild with %#x! encpath 0x%x", chn, chn,
                  result, hal->path);
        return -1;
    }
    hal->isStarted = 0;
    hal->isPulled = 0; // the stop has taken it back
    if (i32 result = hd_common_mem_munmap(hal->streamAddr, hal->streamSize))
        LOG_ERROR("hd_common_mem_munmap fail = %d", result);
    LOG_WARN("VencHal_drvStop path 0x%x!", hal->path);
    return 0;
}

i32 Venc_halDestroy(u32 chn)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (hal->isOpened) {
        if (i32 result = hd_videoenc_close(hal->path)) {
            LOG_ERROR("Venc Chn %d hd_videoenc_close Chn %d faild with %#x! encpath 0x%x", chn, chn,
                      result, hal->path);
            return -1;
        }
        hal->isOpened = 0;
        LOG_INFO("venc close path 0x%x!", hal->path);
    }
    hal->isStarted = 0;
    LOG_INFO("VENC Chn %d HalChn %d Destroy success.", chn, chn);
    return 0;
}

i32 Venc_halDeleteChn(u32 chn)
{
    if (Venc_halStopChn(chn) != 0) {
        LOG_ERROR("StopRecvPic chan=%d!!!", chn);
        return -1;
    }
    if (Venc_halDestroy(chn) != 0) {
        LOG_ERROR("DestroyChn chan=%d!!!", chn);
        return -1;
    }
    return 0;
}

i32 Venc_halGetFrame(u32 chn, VENC_FRAME_INFO *info)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (!info) {
        LOG_ERROR("Prm is NULL !!!");
        return -1;
    }
    if (hal->isPulled) // there is no next frame before this one is back
        release(*hal);
    SOC_ENCODED frame = {};
    i32 result = hd_videoenc_pull_out_buf(hal->path, &frame, pullWaitMs);
    u64 now = SAL_getTimeOfJiffies();
    if (result != 0) {
        static dsp::MinuteReport silence; // of the camera, for all its streams
        if (now - hal->frameTime >= longestSilence && silence.isDue())
            LOG_ERROR("hd_videoenc_pull_out_buf encpath 0x%x ret %d", hal->path, result);
        return VENC_NO_FRAME_YET;
    }
    hal->frameTime = now;
    hal->pulled = frame;
    hal->isPulled = 1;
    if (hal->pulled.unitCount == 0) {
        LOG_ERROR("frame without data, encpath 0x%x", hal->path);
        Venc_halPutFrame(chn);
        return -1;
    }
    describe(*info, *hal);
    info->width = hal->width;
    info->height = hal->height;
    info->fps = hal->fps;
    info->valid = 1;
    return 0;
}

i32 Venc_halPutFrame(u32 chn)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    if (i32 result = release(*hal)) {
        LOG_ERROR("hd venc release outbuf failed %d,path 0x%x", result, hal->path);
        return -1;
    }
    return 0;
}

i32 Venc_halRequestIDR(u32 chn)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    u32 request = 1;
    if (hd_videoenc_set(hal->path, SOC_ENCODER_KEY_PARAM, &request) != 0) {
        LOG_ERROR("i force set fail");
        return -1;
    }
    if (hd_videoenc_start(hal->path) != 0) {
        LOG_ERROR("i force start fail");
        return -1;
    }
    return 0;
}

i32 Venc_halGetChan(u32 chn, u32 *inPort)
{
    if (chn >= halChannelCount || !inPort || !channels[chn].hasPorts)
        return -1;
    *inPort = channels[chn].inPort;
    return 0;
}

// --- Pictures on their way in ------------------------------------------------------------------

i32 Venc_halSendFrame(u32 chn, const SAL_FRAME_BUF *frame)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    return hal->isStarted ? push(*hal, *frame->pVideoFrame, 0) : 0;
}

i32 Venc_halInsertPic(u32 chn, const SAL_FRAME_BUF *frame)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    if (!hal)
        return -1;
    return push(*hal, dsp::describeNv12(frame->width, frame->height, frame->phyAddr[0]), 0);
}

i32 VencHal_PushInFrame(u32 chn, const VENC_FUSION_BUF *fusion)
{
    VENC_HAL_CHN *hal = findChannel(chn);
    return hal ? push(*hal, fusion->inputFrame, fusionWaitMs) : -1;
}

// --- Groups ------------------------------------------------------------------------------------

i32 Hal_getFreeVencGroup(u32 *group)
{
    constexpr u32 noGroup = 0xFF;
    dsp::MutexGuard guard(groupLock);
    u32 free = std::countr_one(groupMask);
    bool isFound = free < halChannelCount;
    *group = isFound ? free : noGroup;
    if (isFound)
        groupMask |= 1 << free;
    return isFound ? 0 : -1;
}

i32 Hal_setFreeVencGroup(u32 group)
{
    if (group >= halChannelCount)
        return -1;
    dsp::MutexGuard guard(groupLock);
    groupMask &= ~(1 << group);
    return 0;
}
