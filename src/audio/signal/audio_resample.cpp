#include "audio/signal/audio_resample.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "platform/closed_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_resample");

namespace {

struct FixedRates {
    i32 inRate;
    i32 outRate;
    i32 inSamples;
};

constexpr FixedRates fixedRates[] = {
    {8000, 16000, 320}, // in the order of AUDIO_RESAMPLE
    {8000, 16000, 320}, {16000, 8000, 512}, {16000, 8000, 512},
    {16000, 8000, 640}, {16000, 8000, 512},
};
static_assert(std::size(fixedRates) == AUDIO_RESAMPLE_CNT);

dsp::LibraryInstance instances[AUDIO_RESAMPLE_CNT];

constexpr u32 inRates[] = {8000, 16000, 22050, 32000, 44100, 48000};

bool isRateAccepted(u32 inRate)
{
    if (inRate < 8000 || inRate > 48000)
        LOG_ERROR("Input sampleRate err !!!\r");
    else if (!std::ranges::count(inRates, inRate))
        LOG_ERROR("No support samplerate: %d !!!\r", inRate);
    else
        return true;
    return false;
}

/** Rates of sound files that the library does not take, but these multiples. */
struct MultipliedRate {
    u32 sampleRate;
    u32 factor;
};
constexpr MultipliedRate multipliedRates[] = {{11025, 2}, {12000, 4}, {24000, 2}};

/** Puts samples between the given ones, on straight lines. */
void multiplySamples(std::span<const i16> samples, i32 factor, i16 *out)
{
    for (size_t i = 0; i < samples.size(); i++) {
        const i32 sample = samples[i], next = samples[std::min(i + 1, samples.size() - 1)];
        for (i32 j = 0; j < factor; j++)
            *out++ = sample + (next - sample) * j / factor;
    }
}

/** Makes the record's instance anew for other rates. */
bool rebuild(AUDIO_RESAMPLE_HNDL &hndl, u32 inRate, u32 outRate)
{
    i32 samples = inRate / 25;
    ZOR_RES_PARAMETERS parameters = {1, 16, 2, samples, i32(inRate), i32(outRate), 0, 0};
    dsp::LibraryResult result = dsp::openInstance<ZOR_RES_OK>(hndl, "AudResample", parameters,
                                                              ZOR_RES_GetMemSize, ZOR_RES_Create);
    switch (result.failed) {
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("ERROR: Get mem size!");
        return false;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("ERROR: Malloc!");
        return false;
    case dsp::LibraryResult::CREATION:
        LOG_ERROR("ERROR: Init!");
        return false;
    default:
        hndl.inRate = inRate;
        hndl.outRate = outRate;
        hndl.inLen = samples * sizeof(i16);
        LOG_INFO("Create resample handle (%d->%d) OK!!!\r", inRate, outRate);
        return true;
    }
}

} // namespace

i32 Audio_resampleInit()
{
    for (u32 i = 0; i < AUDIO_RESAMPLE_CNT; i++) {
        const FixedRates &rates = fixedRates[i];
        ZOR_RES_PARAMETERS parameters = {1, 16, 1, rates.inSamples, rates.inRate, rates.outRate,
                                         0, 0};
        dsp::LibraryResult result = dsp::openInstance<ZOR_RES_OK>(
            instances[i], "AudResample", parameters, ZOR_RES_GetMemSize, ZOR_RES_Create);
        switch (result.failed) {
        case dsp::LibraryResult::SIZE:
            LOG_ERROR("ZOR_RES_GetMemSize error %d !", result.answer);
            return result.answer;
        case dsp::LibraryResult::MEMORY: // which the heap has told
            return -1;
        case dsp::LibraryResult::CREATION:
            LOG_ERROR("ZOR_RES_Creat error %d !", result.answer);
            return result.answer;
        default:
            break;
        }
    }
    return 0;
}

i32 Audio_resampleProc(const void *in, void *out, u32 instance)
{
    ZOR_RES_CALL call = {static_cast<const i16 *>(in), static_cast<i16 *>(out), 0};
    i32 answer = ZOR_RES_Process(instances[instance].handle, &call);
    if (answer != ZOR_RES_OK)
        LOG_ERROR("ZOR_Resample_Process error %d!", answer);
    return answer;
}

i32 Audio_drvResampleProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                          u32 outRate, void *out, u32 *outLen)
{
    if (!hndl || !in || !out || !outLen) {
        LOG_ERROR("Input pointer is NULL !!!\r");
        return -1;
    }
    if (!isRateAccepted(inRate))
        return -1;
    bool isReady = hndl->handle && hndl->inRate == inRate && hndl->outRate == outRate;
    if (!isReady && !rebuild(*hndl, inRate, outRate))
        return -1;
    if (inLen > hndl->inLen) {
        LOG_ERROR("Audio resample err!!! inDataLen=%d > in_buf_size=%d", inLen, hndl->inLen);
        return -1;
    }
    // Copied also because samples from the middle of a file may lie at an odd address.
    u8 *frame = reinterpret_cast<u8 *>(hndl->in);
    memcpy(frame, in, inLen);
    memset(frame + inLen, 0, hndl->inLen - inLen);

    ZOR_RES_CALL call = {hndl->in, static_cast<i16 *>(out), 0};
    i32 answer = ZOR_RES_Process(hndl->handle, &call);
    if (answer == ZOR_RES_MORE_INPUT)
        LOG_WARN("Audio resample need more data!!!\r");
    if (answer != ZOR_RES_OK)
        return -1;
    *outLen = call.outSamples * sizeof(i16);
    return 0;
}

i32 Audio_drvResampleTo16KProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                               void *out, u32 *outLen)
{
    return Audio_drvResampleProc(hndl, in, inLen, inRate, 16000, out, outLen);
}

i32 Audio_drvResampleTo48KProc(AUDIO_RESAMPLE_HNDL *hndl, const void *in, u32 inLen, u32 inRate,
                               void *out, u32 *outLen)
{
    if (inRate == 48000) {
        LOG_ERROR("Input sampleRate err !!!\r");
        return -1;
    }
    return Audio_drvResampleProc(hndl, in, inLen, inRate, 48000, out, outLen);
}

bool dsp::canResample(u32 sampleRate)
{
    return std::ranges::count(inRates, sampleRate) ||
           std::ranges::count(multipliedRates, sampleRate, &MultipliedRate::sampleRate);
}

i32 dsp::resampleFrame(AUDIO_RESAMPLE_HNDL &hndl, const void *frame, u32 sampleRate, void *out)
{
    i16 multiplied[AUDIO_FRAME_MAX / sizeof(i16)];
    auto rate = std::ranges::find(multipliedRates, sampleRate, &MultipliedRate::sampleRate);
    if (rate != std::end(multipliedRates)) {
        const size_t count = audioFrameBytes(sampleRate) / sizeof(i16);
        multiplySamples({static_cast<const i16 *>(frame), count}, rate->factor, multiplied);
        frame = multiplied;
        sampleRate *= rate->factor;
    }
    u32 outLen;
    return Audio_drvResampleTo16KProc(&hndl, frame, audioFrameBytes(sampleRate), sampleRate, out,
                                      &outLen);
}
