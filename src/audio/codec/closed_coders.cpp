/*
 * Wraps the closed libraries of three codecs behind two shared helpers: createCoder makes an
 * instance, runCoder passes one block through it. The public functions add only the library's
 * entry points, its parameters and the names for the log. Both helpers reduce the library's
 * answers to 0 or -1. An instance must have been created before it is run, since its handle is
 * passed on without a check.
 */
#include "audio/codec/closed_coders.h"

#include <utility>

#include "platform/closed_library.h"
#include "platform/log.h"
#include "soc/audio_coders.h"

LOG_SOURCE("DSP", "closed_coders");

namespace {

using GetMemSize = i32(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory);

/** What makes an instance. */
struct Creation {
    // Stands in front of the log messages only; it does not choose the functions that are called.
    const char *library;
    const char *memoryTag;
    ZOR_CODER_PARAMETERS parameters;
    GetMemSize *getMemSize;
    i32 (*create)(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory, void **handle);
    // Decoders leave it out, and createCoder then skips the query.
    i32 (*getInfoParam)(i32 info[4]) = nullptr; // of an encoder
};

/** G.722 gets 32 bytes more than it asks for. */
template <GetMemSize getMemSize>
i32 withMargin(const ZOR_CODER_PARAMETERS *parameters, ZOR_CODER_MEMORY *memory)
{
    // The size is raised after the library has filled it in: 1,000 bytes become 1,032. As a
    // template on the function, it still has the plain signature that Creation stores.
    i32 answer = getMemSize(parameters, memory);
    memory->size += 32;
    return answer;
}

i32 createCoder(AUDIO_CODER &coder, const Creation &creation)
{
    // Asked before anything is opened, so a failure here returns with the coder untouched.
    if (creation.getInfoParam) {
        i32 info[4] = {};
        if (i32 answer = creation.getInfoParam(info); answer != ZOR_CODER_OK) {
            LOG_ERROR("%s_GetInfoParam err! ret %#x", creation.library, answer);
            return -1;
        }
        // The frame size is only logged. Whoever calls the encoder has to know the length of its
        // frame.
        LOG_DEBUG("in_frame_size %d", info[0]);
    }
    dsp::LibraryResult result = dsp::openInstance(coder, creation.memoryTag, creation.parameters,
                                                  creation.getMemSize, creation.create);
    // Lack of memory has its own message; every other failure is logged as one of _Create, with
    // the library's answer.
    if (result.failed == dsp::LibraryResult::MEMORY)
        LOG_ERROR("memory calloc failed!");
    else if (result.failed)
        LOG_ERROR("%s_Create err! ret %#x", creation.library, result.answer);
    // Audio_HalAACEnc compares this rate with the channel's to notice a change, and isNew makes
    // the first G.726 call a reset.
    coder.sampleRate = creation.parameters.sampleRate;
    coder.isNew = 1;
    return result.failed ? -1 : 0;
}

// The call is taken by value: callers build it in braces, and the library writes outBytes into
// this copy. The length reaches the caller only after success.
i32 runCoder(const char *failure, i32 (*code)(void *handle, ZOR_CODER_CALL *call),
             AUDIO_CODER &coder, ZOR_CODER_CALL call, u32 *outLen)
{
    *outLen = 0;
    // Refuses a missing buffer before the library sees it, even when the length is 0.
    if (!call.in || !call.out) {
        LOG_ERROR("input err!!");
        return -1;
    }
    i32 answer = code(coder.handle, &call);
    if (answer != ZOR_CODER_OK) {
        LOG_ERROR("%s ret %#x", failure, answer);
        return -1;
    }
    *outLen = call.outBytes;
    return 0;
}

} // namespace

i32 G722ENCODE_Create_16K(AUDIO_CODER *coder)
{
    return createCoder(*coder, {"ZOR_G722ENC",
                                "AudG722",
                                {16000, 1, 16000, 0, 0, 0},
                                withMargin<ZOR_G722ENC_GetMemSize>,
                                ZOR_G722ENC_Create,
                                ZOR_G722ENC_GetInfoParam});
}

i32 G722DECODE_Create_16K(AUDIO_CODER *coder)
{
    return createCoder(*coder, {"ZOR_G722DEC",
                                "AudG722",
                                {16000, 0, 0, 0, 0, 0},
                                withMargin<ZOR_G722DEC_GetMemSize>,
                                ZOR_G722DEC_Create});
}

i32 G726ENCODE_Create_8K(AUDIO_CODER *coder)
{
    return createCoder(*coder, {"ZOR_G726ENC",
                                "AudG726",
                                {8000, 1, 16000, 0, 0, 1},
                                ZOR_G726ENC_GetMemSize,
                                ZOR_G726ENC_Create,
                                ZOR_G726ENC_GetInfoParam});
}

i32 G726DECODE_Create_8K(AUDIO_CODER *coder)
{
    return createCoder(*coder, {"ZOR_G726DEC",
                                "AudG726",
                                {16000, 1, 0, 0, 0, 0},
                                ZOR_G726DEC_GetMemSize,
                                ZOR_G726DEC_Create});
}

// The only creation here whose rate the caller chooses. An instance keeps its rate, so another
// rate needs another instance.
i32 AACENCODE_Create(AUDIO_CODER *coder, u32 sampleRate)
{
    return createCoder(*coder, {"ZOR_AACENC",
                                "AudAac",
                                {i32(sampleRate), 1, 16000, 0, 2, 0},
                                ZOR_AACENC_GetMemSize,
                                ZOR_AACENC_Create,
                                ZOR_AACENC_GetInfoParam});
}

// All parameters are zero, so the instance also records a sample rate of 0.
i32 AACDECODE_Create(AUDIO_CODER *coder)
{
    return createCoder(*coder,
                       {"ZOR_AACDEC", "AudAac", {}, ZOR_AACDEC_GetMemSize, ZOR_AACDEC_Create});
}

// DEC stands in the names of encoding functions too; the word behind it tells the direction.
i32 G722DEC_Encode_16K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    i32 result = runCoder("ZOR_G722ENC_Encode error!", ZOR_G722ENC_Encode, *coder,
                          {in, out, len, 0, 0}, outLen);
    LOG_DEBUG("sample_num %d", *outLen);
    return result;
}

i32 G722DEC_Decode_16K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    i32 result = runCoder("ZOR_G722DEC_Decode err!", ZOR_G722DEC_Decode, *coder,
                          {in, out, len, 0, 0}, outLen);
    LOG_DEBUG("outLen %d", *outLen);
    return result;
}

i32 G726DEC_Encode_8K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    // Reads the mark and clears it in one step: over three calls reset is 1, 0, 0. It is cleared
    // before the library runs, so a failed first call uses it up as well.
    u32 reset = std::exchange(coder->isNew, 0);
    i32 result = runCoder("ZOR_G726ENC_Encode error!", ZOR_G726ENC_Encode, *coder,
                          {in, out, len, 0, reset}, outLen);
    LOG_DEBUG("sample_num %d", *outLen);
    return result;
}

i32 G726DEC_Decode_8K(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    // As in the encoder, only the first call after a creation asks the library to reset.
    u32 reset = std::exchange(coder->isNew, 0);
    i32 result = runCoder("ZOR_G726DEC_Decode err!", ZOR_G726DEC_Decode, *coder,
                          {in, out, len, 0, reset}, outLen);
    LOG_DEBUG("outLen %d", *outLen);
    return result;
}

// Expects exactly one frame. Audio_HalAACEnc collects the input until it has that much.
i32 AACDEC_Encode(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    return runCoder("ZOR_AACENC_Encode error!", ZOR_AACENC_Encode, *coder, {in, out, len, 0, 0},
                    outLen);
}

// Does not log the length itself; Audio_HalAACDec reports failures together with both lengths.
i32 AACDEC_Decode(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen)
{
    return runCoder("ZOR_AACDEC_Decode err!", ZOR_AACDEC_Decode, *coder, {in, out, len, 0, 0},
                    outLen);
}
