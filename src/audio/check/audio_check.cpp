#include "audio/check/audio_check.h"

#include <cstdio>

#include "audio/audio_status.h"
#include "audio/audio_volumes.h"
#include "audio/check/frequency.h"
#include "audio/files/clip_file.h"
#include "audio/play/audio_ring.h"
#include "audio/signal/audio_hal.h"
#include "audio/stereo.h"
#include "platform/cleanup.h"
#include "platform/clock.h"
#include "platform/closed_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

using Block = i16[AUDIO_CAPT_PAIRS];

constexpr u32 microphone = 0; // channel
constexpr u32 fileSize = 1024 * 1024;

/** An input, for as long as a test listens. The capture thread may use it too. */
class Listener {
public:
    explicit Listener(u32 chan) : chan_(chan)
    {
        if (aiStopped())
            isOpen_ = Audio_halAiStartChn(chan) == 0;
    }
    ~Listener()
    {
        if (aiStopped() && Audio_halAiStopChn(chan_) != 0)
            LOG_ERROR("Audio_halAiStopChn Err!!");
    }
    Listener(const Listener &) = delete;
    Listener &operator=(const Listener &) = delete;

    bool isOpen() const { return isOpen_; }

    /** The next 32 ms of microphone and line input. */
    i32 hear(Block &micBuf, Block &refBuf)
    {
        constexpr u32 pause = 10; // milliseconds
        if (Audio_halAiGetFrame(chan_, &frame_) != 0) {
            SAL_msleep(pause);
            LOG_ERROR("========== <chan: %d> Get audio frame failed =======", chan_);
            return -1;
        }
        if (frame_.len == 0) {
            LOG_WARN("audio capt frameLen %d !!!", frame_.len);
            return -1;
        }
        Audio_drvDoub2Sign(frame_.samples, micBuf, refBuf, AUDIO_CAPT_PAIRS);
        return 0;
    }

private:
    bool aiStopped() const { return g_stAudioDrvStatus.upLine[chan_].aiStopped; }

    const u32 chan_;
    bool isOpen_ = true;
    AUDIO_HAL_FRAME frame_ = {};
};

/** Reads a sound file for a test to play. */
bool loadSound(const char *path, void *buffer, u32 sampleRate, AUDIO_PLAY_PRM &request)
{
    i32 length = dsp::readClip(path, buffer, fileSize);
    if (length < 0) {
        LOG_ERROR("OPEN FILE ERR!");
        return false;
    }
    if (length < i32(dsp::CLIP_HEADER)) {
        LOG_ERROR("READ FILE ERR!");
        return false;
    }
    request = {};
    request.audioBuf = static_cast<const u8 *>(buffer) + dsp::CLIP_HEADER;
    request.audioDataLen = length - dsp::CLIP_HEADER;
    request.sampleRate = sampleRate;
    request.audioPlayType = 0xA2;
    request.priority = 5;
    request.enType = AUDIO_CLIP_RAW;
    request.fileID = 99;
    return true;
}

// --- Speaker and microphone ----------------------------------------------------------------------

constexpr u32 checkedBlocks = 187;
constexpr u32 checkedSamples = checkedBlocks * AUDIO_CAPT_PAIRS;

bool openCheck(dsp::LibraryInstance &check)
{
    constexpr ZOR_AUDIO_PARAMETERS parameters = {1, 16000, 0, 16};
    constexpr ZOR_AUDIO_CONFIG settings[] = {{3, 0}, {1, 50}, {2, -45}};
    dsp::LibraryResult result =
        dsp::openInstance(check, "Audio_ald", parameters, ZORALD_GetMemSize, ZORALD_Create);
    if (result.failed) {
        LOG_ERROR("%s", result.failed == dsp::LibraryResult::SIZE ? "ald get memsize err!!!"
                                                                  : "QJALD CREAT err!!!");
        return false;
    }
    for (const ZOR_AUDIO_CONFIG &setting : settings) {
        i32 answer = ZORALD_SetCongfig(check.handle, ZORALD_ONE_KEY, &setting, sizeof(setting));
        if (answer != ZOR_AUDIO_OK) {
            LOG_ERROR("error: 0x%x ", answer);
            return false;
        }
    }
    return true;
}

void printVerdict(u32 verdict)
{
    constexpr const char *texts[] = {
        "Mic and SPK test passed, Mic and SPk are healthy !!!\n",
        "warning : Mic and SPK exist noisy, please check dev manually !!!\n",
        "err: MIC or SPK does not work properly!!!\n",
    };
    printf("======================== Auto Check ======================================\n"
           "Auto check end !!!!!\n"
           "%s"
           "==========================================================================\n",
           verdict < std::size(texts) ? texts[verdict] : "");
}

} // namespace

i32 Audio_drvStartAutoCheck()
{
    void *file = SAL_memAlloc(fileSize, "Audio_ald");
    if (!file) {
        LOG_ERROR("SAL_memAlloc failed!");
        return -1;
    }
    dsp::Cleanup freeFile([&] { SAL_allocMemFree(file); });
    AUDIO_PLAY_PRM request;
    if (!loadSound("/mnt/audio/ref16.wav", file, 16000, request))
        return -1;
    return Audio_drvCheckSpkMic(0, 0, &request);
}

i32 Audio_drvCheckSpkMic(u32 micSel, u32 playChan, const AUDIO_PLAY_PRM *request)
{
    if (!request) {
        LOG_ERROR("pBuf is Null");
        return -1;
    }
    if (request->audioDataLen < checkedSamples * sizeof(i16)) {
        LOG_ERROR("%d bytes are too few to check", request->audioDataLen);
        return -1;
    }
    dsp::LibraryInstance check = {};
    dsp::Cleanup closeCheck([&] { dsp::closeInstance(check); });
    if (!openCheck(check))
        return -1;
    auto *captured = static_cast<Block *>(SAL_memAlloc(checkedBlocks * sizeof(Block), "Audio_ald"));
    if (!captured) {
        LOG_ERROR("test buf malloc err");
        return -1;
    }
    dsp::Cleanup freeCaptured([&] { SAL_allocMemFree(captured); });

    Listener listener(microphone);
    if (!listener.isOpen()) {
        LOG_ERROR("Audio_halAiStartChn Err!!");
        return -1;
    }
    if (Audio_drvSetPlayParam(playChan, request) != 0) {
        LOG_ERROR("Audio_drvSetPlayParam Err!");
        return -1;
    }
    dsp::Cleanup stopPlay([&] { dsp::stopClip(playChan, request->fileID); });
    LOG_DEBUG("loopCount = %d, capSampleNum = %d ", checkedBlocks, checkedSamples);
    for (u32 i = 0; i < checkedBlocks; i++) {
        Block unused;
        if (micSel == 0 ? listener.hear(captured[i], unused) : listener.hear(unused, captured[i]))
            return -1;
    }

    const ZORALD_IN in = {.reference = static_cast<const i16 *>(request->audioBuf),
                          .referenceCount = checkedSamples,
                          .captured = *captured,
                          .capturedCount = checkedSamples,
                          .reserved16 = {}};
    ZORALD_OUT out = {};
    i32 answer = ZORALD_Process(check.handle, &in, sizeof(in), &out, sizeof(out));
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("error: 0x%x ", answer);
        return -1;
    }
    printVerdict(out.verdict);
    return 0;
}

// --- Line input ----------------------------------------------------------------------------------

i32 Audio_drvLineinLoopback(u32 chan)
{
    constexpr u32 attempts = 30;
    constexpr float hertz = 1000, tolerance = 10;
    constexpr AUDIO_AO_VOLUME speakerVolume = {0, 7, AUDIO_RING_VOLUME};
    constexpr AUDIO_AI_VOLUME microphoneVolume = {0, 7};
    if (!dsp::hasAudioChannel(chan))
        return -1;
    if (Audio_drvSetAoVolume(&speakerVolume) != 0)
        LOG_ERROR("Audio_drvSetAoVolume failed!");
    if (Audio_drvSetAiVolume(&microphoneVolume) != 0)
        LOG_ERROR("Audio_drvSetAiVolume failed!");

    void *file = SAL_memAlloc(fileSize, "AudFFT");
    if (!file) {
        LOG_ERROR("SAL_memAlloc failed!");
        return -1;
    }
    dsp::Cleanup freeFile([&] { SAL_allocMemFree(file); });
    Listener listener(chan);
    if (!listener.isOpen()) {
        LOG_ERROR("Audio_halAiStartChn Err!!");
        return -1;
    }
    AUDIO_PLAY_PRM request;
    if (!loadSound("/home/zor/t1/sin_1K.wav", file, 8000, request))
        return -1;
    if (Audio_drvSetPlayParam(chan, &request) != 0) {
        LOG_ERROR("Audio_drvSetPlayParam Err!");
        return -1;
    }
    dsp::Cleanup stopPlay([&] { dsp::stopClip(chan, request.fileID); });
    for (u32 i = 0; i < attempts; i++) {
        Block micBuf, refBuf;
        i32 power[AUDIO_CAPT_PAIRS];
        float frequency;
        if (listener.hear(micBuf, refBuf) != 0)
            return -1;
        FFT(chan == microphone ? micBuf : refBuf, power, AUDIO_CAPT_PAIRS);
        Find_freq(power, AUDIO_CAPT_PAIRS, &frequency);
        LOG_WARN("===== frequency: %f ======", frequency);
        if (comparef(frequency, hertz, tolerance) == 0) {
            LOG_WARN("----- success !!! -----");
            return 0;
        }
        LOG_WARN("---- fail!!! -----");
    }
    return -1;
}
