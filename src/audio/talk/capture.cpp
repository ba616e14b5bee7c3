// Both inputs come in common blocks of 32 ms. While channel 0 captures, channel 1 gets its samples
// from there, else it captures by itself.
#include "audio/talk/capture.h"

#include <cstdlib>

#include "audio/check/audio_test_mode.h"
#include "audio/signal/audio_hal.h"
#include "audio/signal/audio_resample.h"
#include "audio/signal/audio_volume.h"
#include "audio/stereo.h"
#include "audio/talk/dup_queue.h"
#include "audio/talk/microphone.h"
#include "pack/frame_time.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "system/callback.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

constexpr u32 microphone = 0; // channels
constexpr u32 lineInput = 1;

// Milliseconds.
constexpr u32 turnPause = 5; // in which others get at the device
constexpr u32 refusedPause = 100;

constexpr u32 missesMax = 70;
std::atomic<u32> missCnt; // in a row, of both threads

std::atomic<bool> captByChn0;

/** Samples of the line input on their way to channel 1, while somebody listens to that. */
class LineInFifo {
public:
    bool isActive() const { return isActive_; }

    void begin()
    {
        std::lock_guard guard(lock_);
        fifo_.fill = 0;
        isActive_ = true;
    }

    void end() { isActive_ = false; }

    /** Drops the oldest samples when channel 1 is too slow. */
    void add(const dsp::Microphone::Block &block)
    {
        std::lock_guard guard(lock_);
        if (!isActive_)
            return;
        if (fifo_.fill + std::size(block) > std::size(fifo_.samples))
            fifo_.drop(std::size(block));
        memcpy(fifo_.end(), block, sizeof(block));
        fifo_.fill += std::size(block);
    }

    template <u32 count>
    bool take(i16 (&samples)[count])
    {
        std::lock_guard guard(lock_);
        if (fifo_.fill < count)
            return false;
        memcpy(samples, fifo_.samples, sizeof(samples));
        fifo_.drop(count);
        return true;
    }

private:
    static constexpr u32 capacity = 5 * AUDIO_CAPT_PAIRS;

    std::atomic<bool> isActive_ = false;
    std::mutex lock_;
    dsp::SampleFifo<capacity> fifo_ = {};
};
LineInFifo lineInFifo;

/** What a thread works with. */
struct Capture {
    explicit Capture(u32 channel) : chan(channel), up(g_stAudioDrvStatus.upLine[channel]) {}

    const u32 chan;
    AUDIO_UPLINE_CHN &up;
    AUDIO_HAL_FRAME frame = {};
    dsp::Microphone::Block micBuf = {};
    dsp::Microphone::Block refBuf = {}; // line input; some boards add the speaker's part
    dsp::Microphone voice = {};         // of channel 0
    AUDIO_DUP_FRAME stDupFrame = {};
    dsp::FrameTime frameTime;
    dsp::MeanTime fetchTime;
    dsp::MeanTime turnTime;
};

// --- The device ----------------------------------------------------------------------------------

/** Counts a turn without sound. After too many in a row only a restart of the device helps. */
void countMiss()
{
    u32 misses = ++missCnt;
    if (misses <= missesMax)
        return;
    LOG_ERROR("audio capture fail times: %d, need reboot sys!!!", misses);
    [[maybe_unused]] int ignored = system("dmesg");
    SystemPrm_cbCacheError(0);
}

bool openInput(Capture &capture)
{
    if (!capture.up.aiStopped)
        return true;
    if (Audio_halAiStartChn(capture.chan) != 0) {
        LOG_ERROR("Audio_halAiStartChn Err!!");
        countMiss();
        return false;
    }
    capture.up.aiStopped = 0;
    return true;
}

bool closeInput(Capture &capture)
{
    if (capture.up.aiStopped)
        return true;
    if (Audio_halAiStopChn(capture.chan) != 0) {
        LOG_ERROR("Audio_halAiStopChn Err!!");
        return false;
    }
    capture.up.aiStopped = 1;
    return true;
}

/** Takes the next block apart. When there is none, the input starts anew. */
bool Audio_drvAiCaptFrame(Capture &capture)
{
    const u32 start = SysHal_drvGettime();
    if (Audio_halAiGetFrame(capture.chan, &capture.frame) != 0) {
        LOG_ERROR("========== <chan: %d> Get audio frame failed =======", capture.chan);
        Audio_halAiStopChn(capture.chan);
        SAL_msleep(turnPause);
        capture.up.aiStopped = Audio_halAiStartChn(capture.chan) != 0;
        countMiss();
        return false;
    }
    missCnt = 0;
    capture.up.getAudFrmTime = capture.fetchTime.add(SysHal_drvGettime() - start);
    Audio_drvDoub2Sign(capture.frame.samples, capture.micBuf, capture.refBuf, AUDIO_CAPT_PAIRS);
    lineInFifo.add(capture.refBuf);
    return true;
}

/** The speaker's part in the last block. */
const dsp::Microphone::Block &echoOf(const Capture &capture)
{
    return capture.frame.referenceLen ? capture.frame.reference : capture.refBuf;
}

void dumpBlock(const Capture &capture)
{
    const dsp::Microphone::Block &echo = echoOf(capture);
    const AUDIO_DUMP &dump = capture.up.dumpPcm;
    dsp::dumpAudio(dump, capture.micBuf, sizeof(capture.micBuf), "Audio_UpLine_Capt_Echo_chn%d.pcm",
                   capture.chan);
    dsp::dumpAudio(dump, echo, sizeof(echo), "Audio_UpLine_Capt_Ref_chn%d.pcm", capture.chan);
}

// --- Frames --------------------------------------------------------------------------------------

/** Hands 40 ms to the distribution thread. */
void sendFrame(Capture &capture, u32 rate, const i16 *samples)
{
    const u32 chan = capture.chan;
    AUDIO_UPLINE_CHN &up = capture.up;
    AUDIO_DUP_FRAME &frame = capture.stDupFrame;
    frame.dataLen = dsp::audioFrameBytes(rate);
    const u32 adjustType = (rate == AUDIO_TALK_RATE ? AUDIO_IN_8K : AUDIO_IN_16K) + chan;
    if (Audio_drvVolControl(adjustType, up.aiVolume, samples, frame.dataLen, frame.data) != 0) {
        LOG_ERROR("Audio_drvVolControl failed!");
        return;
    }
    frame.pts = capture.frameTime.next(AUDIO_FRAMES_PER_SECOND, SAL_getTimeOfJiffies());
    dsp::dumpAudio(up.dumpPcm, frame.data, frame.dataLen, "Audio_UpLine_chn%d.pcm", chan);
    up.dumpPcm.count += up.dumpPcm.enable != 0;
    if (up.hasTalkListener())
        Audio_drvSendDataToDupMod(chan, &frame);
}

void hearMicrophone(Capture &capture, u32 rate)
{
    if (!Audio_drvAiCaptFrame(capture))
        return;
    dumpBlock(capture);
    if (Audio_drvTestIsAiTestMode() == 0) {
        i16 samples[AUDIO_CAPT_PAIRS / 2];
        if (Audio_resampleProc(capture.micBuf, samples, AUDIO_RESAMPLE_TEST) == 0)
            Audio_drvTestAiSaveData(microphone, samples, sizeof(samples));
    }
    capture.voice.hear(capture.micBuf, echoOf(capture), rate, lineInFifo.isActive());
    auto &aecTalkBuf = capture.voice.aecTalkBuf;
    const u32 frameSamples = dsp::audioFrameBytes(rate) / sizeof(i16);
    if (aecTalkBuf.fill < frameSamples)
        return;
    sendFrame(capture, rate, aecTalkBuf.samples);
    aecTalkBuf.drop(frameSamples);
}

void hearLine(Capture &capture, u32 rate)
{
    if (!captByChn0) {
        if (!Audio_drvAiCaptFrame(capture))
            return;
        dumpBlock(capture);
    }
    i16 samples[dsp::audioFrameBytes(AUDIO_DEVICE_RATE) / sizeof(i16)];
    i16 lineIn8kBuf[dsp::audioFrameBytes(AUDIO_TALK_RATE) / sizeof(i16)];
    if (!lineInFifo.take(samples))
        return;
    const bool isTested = Audio_drvTestIsAiTestMode() == 0, isNarrow = rate == AUDIO_TALK_RATE;
    if ((isTested || isNarrow) &&
        Audio_resampleProc(samples, lineIn8kBuf, AUDIO_RESAMPLE_LINE_IN) != 0) {
        LOG_ERROR("<chan %d> Audio_resampleProc failed!", lineInput);
        return;
    }
    if (isTested)
        Audio_drvTestAiSaveData(lineInput, lineIn8kBuf, sizeof(lineIn8kBuf));
    sendFrame(capture, rate, isNarrow ? lineIn8kBuf : samples);
}

// --- Turns ---------------------------------------------------------------------------------------

/** The host's recording and the factory's test also need sound when nobody else listens. */
bool isWanted(const AUDIO_UPLINE_CHN &up)
{
    return up.isListenedTo() || up.dumpPcm.enable || Audio_drvTestIsAiTestMode() == 0;
}

/** False when the input refuses to stop. */
bool rest(Capture &capture)
{
    if (capture.chan == microphone) {
        captByChn0 = false;
        capture.voice.forget();
    } else {
        lineInFifo.end();
    }
    capture.turnTime = {};
    return closeInput(capture);
}

/** False when the input refuses to start. */
bool work(Capture &capture)
{
    const u32 start = SysHal_drvGettime();
    const bool isOpen = openInput(capture);
    if (capture.chan == microphone)
        captByChn0 = isOpen;
    else if (!lineInFifo.isActive())
        lineInFifo.begin();
    if (!isOpen)
        return false;

    const bool isWide = g_stAudioDrvStatus.procPrm[capture.chan].upRate == AUDIO_DEVICE_RATE;
    const u32 rate = isWide ? AUDIO_DEVICE_RATE : AUDIO_TALK_RATE;
    if (capture.chan == microphone)
        hearMicrophone(capture, rate);
    else
        hearLine(capture, rate);
    const u32 used = SysHal_drvGettime() - start;
    capture.up.captAudThrTime = capture.turnTime.add(used);
    LOG_DEBUG("<chan %d> audio capture use time %dms, average %dms", capture.chan, used,
              capture.up.captAudThrTime.load());
    return true;
}

} // namespace

void *Audio_drvGetAudioThrMain(void *arg)
{
    const u32 chan = reinterpret_cast<uintptr_t>(arg);
    LOG_INFO("-----chan:%d-----", chan);
    ENTER_THREAD("Audio_drvGetAudioThrMain");
    Capture capture(chan);
    for (u32 pause = 0; capture.up.captureThread.turn(pause);)
        if (isWanted(capture.up))
            pause = work(capture) ? turnPause : refusedPause;
        else
            pause = rest(capture) ? SAL_WAIT_FOREVER : refusedPause;
    return nullptr;
}
