// A prompt is due when enough events of its type have come since the last one.
#include "audio/audio_tips.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "audio/files/clip_file.h"
#include "audio/files/wave_file.h"
#include "audio/play/audio_ring.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/worker.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct TipsKind {
    DSP_CB_TYPE event;
    u32 eventsPerPrompt;
    const char *file;
};
constexpr TipsKind kinds[] = {
    {STREAM_ELEMENT_MD_RESULT, 4, "Tips_MD.wav"},
    {STREAM_ELEMENT_FD_RESULT, 11, "Tips_FR.wav"},
    {STREAM_ELEMENT_FR_RESULT, 6, "Tips_1VN.wav"},
};
constexpr u32 everyType = std::size(kinds);

struct Tips {
    std::atomic<u32> tipsEnable;
    std::atomic<u32> InterCnt; // events since the last prompt, also while it is off

    // Of the thread.
    u32 tipsLastPlayTime;
    u32 length; // 0: the file is not read yet
    u8 stTipsWav[3072];
};
Tips stTips[std::size(kinds)];
std::atomic<bool> tipsOn; // for any type
dsp::Worker thread;

i32 Audio_drvCbTipsPlay(u32 tipsType)
{
    Tips &tips = stTips[tipsType];
    if (tips.length == 0) {
        char path[128];
        snprintf(path, sizeof(path), "/home/zor/dsp/AI/audio/tips/%s", kinds[tipsType].file);
        i32 length = dsp::readClip(path, tips.stTipsWav, sizeof(tips.stTipsWav));
        if (length <= i32(dsp::CLIP_HEADER)) {
            LOG_ERROR("OPEN FILE ERR!");
            return -1;
        }
        tips.length = length;
    }
    AUDIO_PLAY_PRM prm = {};
    prm.audioBuf = tips.stTipsWav;
    prm.audioDataLen = tips.length;
    prm.sampleRate = 8000;
    prm.audioPlayType = 0xA2;
    prm.priority = 5;
    Audio_drvSetPlayParam(0, &prm); // refused while something more important sounds: not now
    return 0;
}

bool isDue(u32 tipsType)
{
    return stTips[tipsType].tipsEnable &&
           stTips[tipsType].InterCnt >= kinds[tipsType].eventsPerPrompt;
}

void *Audio_drvPlayTipsThrMain(void *)
{
    ENTER_THREAD("Audio_drvPlayTipsThrMain");
    while (thread.turn(SAL_WAIT_FOREVER))
        for (u32 tipsType = 0; tipsType < std::size(kinds); tipsType++) {
            if (!isDue(tipsType))
                continue;
            Tips &tips = stTips[tipsType];
            const u32 now = SysHal_drvGettime();
            LOG_WARN("<TipsMode %d> InterCnt: %d, InterTime: %u", tipsType, tips.InterCnt.load(),
                     now - tips.tipsLastPlayTime);
            if (Audio_drvCbTipsPlay(tipsType) != 0) { // the next event tries again
                LOG_ERROR("Audio_drvCbTipsPlay Err!!!");
                continue;
            }
            tips.InterCnt = 0;
            tips.tipsLastPlayTime = now;
        }
    return nullptr;
}

} // namespace

i32 Audio_drvProcSetTips(u32 tipsType, u32 enable)
{
    if (tipsType > everyType) {
        LOG_ERROR("tipsType<%d> err! Max: %d", tipsType, everyType);
        return -1;
    }
    if (thread.start(Audio_drvPlayTipsThrMain, nullptr) != 0) {
        LOG_ERROR("Audio_drvProcTipsInit err!");
        return -1;
    }
    for (u32 i = 0; i < std::size(stTips); i++)
        if (tipsType == everyType || tipsType == i)
            stTips[i].tipsEnable = enable;
    tipsOn = std::ranges::any_of(stTips, [](const Tips &tips) { return tips.tipsEnable != 0; });
    return 0;
}

i32 Audio_drvProcTipsGetCbInfo(const DSP_CB_INFO *info)
{
    if (!info) {
        LOG_ERROR("pEle: %p!!!", static_cast<const void *>(info));
        return -1;
    }
    if (!tipsOn)
        return 0;
    auto kind = std::ranges::find(kinds, info->type, &TipsKind::event);
    if (kind == std::end(kinds))
        return 0;
    const u32 tipsType = kind - std::begin(kinds);
    stTips[tipsType].InterCnt++;
    if (isDue(tipsType))
        thread.wake();
    return 0;
}

i32 Audio_drvAlarmTipsPlay()
{
    constexpr u32 size = 1024 * 1024, pause = 120;
    static void *tipsAlarm;
    static u32 startTime, interval; // milliseconds
    if (!tipsAlarm)
        tipsAlarm = SAL_memAlloc(size, "AudTips");
    if (!tipsAlarm) {
        LOG_ERROR("tipsAlarm->vAddr failed!");
        return -1;
    }
    const u32 now = SysHal_drvGettime();
    if (now - startTime < interval) // it still plays
        return 0;
    i32 length = dsp::readClip("/home/zor/audio/prompt_alarm_ringtone.wav", tipsAlarm, size);
    if (length < 0) {
        LOG_ERROR("OPEN FILE[/home/zor/audio/prompt_alarm_ringtone.wav] ERR!");
        return -1;
    }
    AUDIO_PLAY_PRM prm = {};
    prm.audioBuf = tipsAlarm;
    prm.audioDataLen = length;
    prm.sampleRate = 8000;
    prm.audioPlayType = 0xA3;
    prm.priority = 5;
    if (Audio_drvSetPlayParam(0, &prm) != 0) // which tells why
        return -1;
    dsp::SampleFormat format = dsp::plainSamples;
    const auto samples = dsp::findSamples({static_cast<u8 *>(tipsAlarm), u32(length)}, format);
    const u32 sampleRate = format.sampleRate ? format.sampleRate : prm.sampleRate;
    startTime = now;
    interval = samples.size() / blockBytes(format) * 1000 / sampleRate + pause;
    return 0;
}
