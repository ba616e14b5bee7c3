/*
 * Mixes two inputs of a channel into one sound at 48,000 Hz with the ZOR_AMER library. After
 * Audio_drvAmerInit a turn runs in this order: Audio_drvAmerPutSrcData stores a frame for an
 * input, Audio_drvAmerProcess takes what waits at both inputs and mixes it, and
 * Audio_drvAmerGetDstData hands out the result. The frames pass between these steps in small rings
 * under the mixer's lock.
 */
#include "audio/signal/audio_amer.h"

#include <cstring>
#include <mutex>

#include "audio/audio_status.h"
#include "audio/signal/stage_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_amer");

namespace {

constexpr dsp::StageLibrary mixing = {ZOR_AMER_GetMemSize, ZOR_AMER_Create, ZOR_AMER_SetConfig,
                                      ZOR_AMER_Process};

constexpr u32 inputCount = 2;
constexpr i32 mixerRate = 48000;

using Frame = i16[AUDIO_FRAME_MAX / sizeof(i16)];

/** Equal indexes: none. */
struct FrameRing {
    // As equal indexes mean none, at most one of the two slots holds a waiting frame, and a write
    // has to be followed by a take before the next write. From 0 and 0, a write moves wIdx to 1
    // and the take brings rIdx to 1 as well.
    Frame slots[2];
    u32 wIdx;
    u32 rIdx;

    bool hasFrame() const { return wIdx != rIdx; }
    i16 *writeSlot() { return slots[wIdx]; }
    void endWrite() { wIdx ^= 1; }
    // The frame stays intact behind the returned pointer during the next write, which goes to the
    // other slot.
    const i16 *take()
    {
        const i16 *frame = slots[rIdx];
        rIdx ^= 1;
        return frame;
    }
};

struct Mixer : dsp::LibraryInstance {
    std::mutex lock; // guards all that follows
    FrameRing inputs[inputCount];
    FrameRing mixed;
    Frame work[2]; // the library's own
};
Mixer mixers[AUDIO_CHN_MAX];

constexpr Frame silence = {};

Mixer *findMixer(u32 chan)
{
    // A mixer that was not opened has a null handle from static storage and is refused like a
    // channel out of range.
    if (chan < AUDIO_CHN_MAX && mixers[chan].handle)
        return &mixers[chan];
    LOG_ERROR("Audio Amer not Supported <Chan: %d>!!!", chan);
    return nullptr;
}

} // namespace

i32 Audio_drvAmerInit(u32 chan)
{
    dsp::LibraryResult result =
        dsp::openStage(mixing, mixers[chan], "AudAmer", {inputCount, mixerRate, 16, mixerRate / 25},
                       {{1, 2}, {5, 0}, {6, 1}, {9, 0}, {2, 2}});
    switch (result.failed) {
    case dsp::LibraryResult::DONE:
        g_stAudioDrvStatus.stAmer[chan].amerInited = 1;
        LOG_INFO("Audio Amer Init Success <Chan: %d>!!!", chan);
        return 0;
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("--------- ZOR_AMER_GetMemSize err:%x <Chan: %d>---------", result.answer, chan);
        break;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("--------- SAL_memAlign err <Chan: %d>---------", chan);
        break;
    case dsp::LibraryResult::CREATION:
        LOG_ERROR("Zor Amer Create Failed, %x <Chan: %d>!!!", result.answer, chan);
        break;
    case dsp::LibraryResult::SETTING:
        LOG_ERROR("Zor Amer set Config Failed, %x <Chan: %d>!!!", result.answer, chan);
        break;
    }
    return -1;
}

i32 Audio_drvAmerPutSrcData(u32 chan, u32 input, const void *data, u32 len)
{
    Mixer *mixer = findMixer(chan);
    if (!mixer)
        return -1;
    if (input >= inputCount) {
        LOG_ERROR("Src index is error <Chan: %d>!!!", chan);
        return -1;
    }
    if (len > AUDIO_FRAME_MAX) {
        LOG_ERROR("Amer Src len %d > %d <Chan: %d>!!!", len, AUDIO_FRAME_MAX, chan);
        return -1;
    }
    std::lock_guard guard(mixer->lock);
    FrameRing &ring = mixer->inputs[input];
    u8 *slot = reinterpret_cast<u8 *>(ring.writeSlot());
    memcpy(slot, data, len);
    // Without this, the end of an older frame in the slot would be mixed in behind a short one.
    memset(slot + len, 0, AUDIO_FRAME_MAX - len);
    ring.endWrite();
    return 0;
}

i32 Audio_drvAmerProcess(u32 chan)
{
    Mixer *mixer = findMixer(chan);
    if (!mixer)
        return -1;
    std::lock_guard guard(mixer->lock);
    ZOR_AMER_IN in = {};
    for (u32 input = 0; input < inputCount; input++) {
        FrameRing &ring = mixer->inputs[input];
        // An input without a frame counts as silence, so the other one is still heard.
        in.sources[input] = ring.hasFrame() ? ring.take() : silence;
    }
    ZOR_AMER_OUT out = {};
    out.work[0] = mixer->work[0];
    out.work[1] = mixer->work[1];
    out.mixed = mixer->mixed.writeSlot();
    i32 answer = ZOR_AMER_Process(mixer->handle, &in, sizeof(in), &out, sizeof(out));
    // On failure the mixed ring does not advance and its slot is written again next time, but the
    // input frames are already used up.
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("Zor Amer Process Failed, %x <Chan: %d>!!!", answer, chan);
        return -1;
    }
    mixer->mixed.endWrite();
    return 0;
}

i32 Audio_drvAmerGetDstData(u32 chan, void *out, u32 *len)
{
    Mixer *mixer = findMixer(chan);
    if (!mixer)
        return -1;
    std::lock_guard guard(mixer->lock);
    // Having no mixed frame yet is an ordinary case, so it is answered without a log.
    if (!mixer->mixed.hasFrame())
        return -1;
    // The whole slot is copied, so the caller's buffer needs room for AUDIO_FRAME_MAX bytes.
    memcpy(out, mixer->mixed.take(), AUDIO_FRAME_MAX);
    *len = AUDIO_FRAME_MAX;
    return 0;
}
