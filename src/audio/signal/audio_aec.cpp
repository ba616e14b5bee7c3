/*
 * Runs echo cancellation and noise reduction on captured sound through the ZOR_AECSP and ZOR_ANR
 * libraries. A table holds an instance of both for every slot, and the slot's number alone settles
 * rate and frame length. The two init functions have to open the instances before the process
 * functions hand samples to them. Noise reduction can also be opened into an instance that the
 * caller keeps, outside the table.
 */
#include "audio/signal/audio_aec.h"

#include "audio/signal/stage_library.h"
#include "platform/log.h"
#include "speech/noise_reduction.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "audio_aec");

namespace {

constexpr dsp::StageLibrary echoCancellation = {ZOR_AECSP_GetMemSize, ZOR_AECSP_Create,
                                                ZOR_AECSP_SetConfig, ZOR_AECSP_Process};
constexpr dsp::StageLibrary noiseReduction = {ZOR_ANR_GetMemSize, ZOR_ANR_Create, ZOR_ANR_SetConfig,
                                              ZOR_ANR_Process};

struct Slot {
    dsp::LibraryInstance aec;
    dsp::LibraryInstance anr;
};
Slot slots[AUDIO_AEC_SLOTS];

constexpr bool isTalkRate(u32 slot)
{
    return slot < 2;
}

constexpr i32 frameSamples(u32 slot)
{
    // 8,000 Hz * 0.016 s gives 128 samples, 16,000 Hz * 0.016 s gives 256. The stages are opened
    // with this length, so the process functions must cut their input by the same one.
    return isTalkRate(slot) ? 128 : 256; // 16 ms
}

ZOR_AUDIO_PARAMETERS parametersOf(u32 slot)
{
    return {.channels = 1,
            .sampleRate = isTalkRate(slot) ? 8000 : 16000,
            .bitWidth = 16,
            .frameSamples = frameSamples(slot)};
}

// Gives the canceller of an 8,000 Hz slot a further setting if tunesTalkCanceller() asks for it.
// Where it does not apply the answer is still ZOR_AUDIO_OK, so that createAec takes it as success.
i32 tuneTalk(u32 slot)
{
    constexpr i32 words[] = {1, 20, 0, 0, 60, 65};
    if (!isTalkRate(slot) || !dsp::tunesTalkCanceller())
        return ZOR_AUDIO_OK;
    return ZOR_AECSP_SetConfig(slots[slot].aec.handle, ZOR_AECSP_SIX_WORDS, words,
                               std::size(words));
}

i32 createAec(u32 slot)
{
    dsp::LibraryInstance &aec = slots[slot].aec;
    // Becomes 1 only for slots 2 to 4, and only if hasLongEchoReference() holds; slots 0 and 1 get
    // 0.
    i32 referenceLength = dsp::hasLongEchoReference() && !isTalkRate(slot);
    dsp::LibraryResult result =
        dsp::openStage(echoCancellation, aec, "AudAec", parametersOf(slot),
                       {{1, 1}, {2, 1}, {3, 0}, {4, 1}, {7, referenceLength}});
    if (!result.failed) {
        result.answer = tuneTalk(slot);
        if (result.answer == ZOR_AUDIO_OK)
            return 0;
        // The stage itself was opened, so it is closed again before the refusal is reported like
        // any other failed setting.
        dsp::closeInstance(aec);
        result.failed = dsp::LibraryResult::SETTING;
    }
    switch (result.failed) {
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("--------- ZOR_AECSP_GetMemSize err:%x---------", result.answer);
        break;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("--------- SAL_memAlign err---------");
        break;
    case dsp::LibraryResult::CREATION:
        LOG_ERROR("--------- ZOR_AECSP_Create err:%x---------", result.answer);
        break;
    default:
        LOG_ERROR("------ ZOR_AECSP_SetConfig err:%x ----------!!!", result.answer);
    }
    return -1;
}

i32 openNoiseReduction(dsp::LibraryInstance &anr, const char *tag,
                       const ZOR_AUDIO_PARAMETERS &parameters)
{
    const dsp::LibraryResult result =
        dsp::openStage(noiseReduction, anr, tag, parameters, {{0, 3}});
    switch (result.failed) {
    case dsp::LibraryResult::DONE:
        LOG_INFO("addr:%p------------ size :%d ---------------", anr.memory, result.size);
        return 0;
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("ZOR_ANR_GetMemSize err:%x ", result.answer);
        break;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("memory calloc failed!");
        break;
    case dsp::LibraryResult::CREATION:
        LOG_ERROR("ZOR_ANR_Create err:%x ", result.answer);
        break;
    case dsp::LibraryResult::SETTING:
        LOG_ERROR("ZOR_ANR_SetConfig err:%x ", result.answer);
        break;
    }
    return -1;
}

} // namespace

i32 Audio_drvAecInit()
{
    // The first slot that fails ends the loop, and the later ones stay unopened.
    for (u32 slot = 0; slot < AUDIO_AEC_SLOTS; slot++)
        if (createAec(slot) != 0)
            return -1;
    return 0;
}

i32 Audio_drvAnrInit()
{
    for (u32 slot = 0; slot < AUDIO_AEC_SLOTS; slot++)
        if (openNoiseReduction(slots[slot].anr, "AudAnr", parametersOf(slot)) != 0)
            return -1;
    return 0;
}

// Tests the number alone, not whether an init function has opened the slot.
i32 Audio_drvHandleJudgMent(u32 slot)
{
    return slot < AUDIO_AEC_SLOTS ? 0 : -1;
}

i32 Audio_drvAecProcess(u32 slot, const i16 *mic, const i16 *reference, i16 *aecOut, i16 *asrOut,
                        u32 samples)
{
    if (Audio_drvHandleJudgMent(slot) != 0) {
        LOG_ERROR("Audio Anr Handle Failed !!!");
        return -1;
    }
    if (!mic || !reference || !aecOut || !asrOut) {
        LOG_ERROR("input pointer is NULL, echo %p, ref %p, Aec_clean %p , Asr_Clean %p !!!",
                  static_cast<const void *>(mic), static_cast<const void *>(reference),
                  static_cast<void *>(aecOut), static_cast<void *>(asrOut));
        return -1;
    }
    const u32 frame = frameSamples(slot);
    // Only whole frames are processed. With 640 samples in slot 2 the loop runs at 0 and 256, then
    // stops because 512 + 256 exceeds 640, and the last 128 samples of both outputs stay as they
    // were.
    for (u32 done = 0; done + frame <= samples; done += frame) {
        ZOR_AECSP_IN in = {mic + done, reference + done, {}};
        ZOR_AECSP_OUT out = {aecOut + done, asrOut + done, {}};
        i32 answer = ZOR_AECSP_Process(slots[slot].aec.handle, &in, sizeof(in), &out, sizeof(out));
        // Frames before the failing one are already written to both outputs.
        if (answer != ZOR_AUDIO_OK) {
            LOG_ERROR("ZOR_AECSP_Process err:%x !!!", answer);
            return -1;
        }
    }
    return 0;
}

i32 Audio_drvAnrProcess(u32 slot, const i16 *in, i16 *out, u32 samples)
{
    if (Audio_drvHandleJudgMent(slot) != 0) {
        LOG_ERROR("Audio Anr Handle Failed !!!");
        return -1;
    }
    if (!in || !out) {
        LOG_ERROR("input pointer is NULL !!!");
        return -1;
    }
    i32 answer = dsp::processStage(noiseReduction, slots[slot].anr.handle, frameSamples(slot), in,
                                   out, samples);
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("ZOR_ANR_Process err:%x !!!", answer);
        return -1;
    }
    return 0;
}

bool dsp::makeNoiseReduction(LibraryInstance &instance, const char *tag)
{
    // 640 samples at 16,000 Hz are 40 ms, a longer frame than the 256 samples of the slots at that
    // rate.
    return openNoiseReduction(instance, tag, {1, 16000, 16, 640}) == 0;
}
