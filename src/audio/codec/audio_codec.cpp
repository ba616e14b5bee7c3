/*
 * Runs one block of a stream through the coder that its codec selects from a table.
 * Audio_DrvEncReister or Audio_DrvDecReister must have set that table before the first
 * Audio_drvProcess. Each call first drops outdated state, makes an instance if there is none,
 * moves unplayed samples to the front and only then calls the coder.
 */
#include "audio/codec/audio_codec.h"

#include <algorithm>
#include <cstring>

#include "audio/codec/codec_operations.h"
#include "audio/codec/mp3.h"
#include "platform/closed_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

struct AUDIO_CODEC_OPS {
    u32 enType;
    i32 (*init)(u32 chan, AUDIO_CODEC_HNDL *ctx); // NULL: the codec has no instance
    i32 (*proc)(u32 chan, AUDIO_CODEC_HNDL *ctx); // NULL: behind the last
};

namespace {

constexpr AUDIO_CODEC_OPS encoders[] = {
    {AUDIO_ENC_TYPE_G711U, nullptr, Audio_HalG711Enc},
    {AUDIO_ENC_TYPE_G711A, nullptr, Audio_HalG711Enc},
    {AUDIO_ENC_TYPE_G722, Audio_HalG722EncInit, Audio_HalG722Enc},
    {AUDIO_ENC_TYPE_G726, Audio_HalG726EncInit, Audio_HalG726Enc},
    {AUDIO_ENC_TYPE_AAC, Audio_HalAACEncodeInit, Audio_HalAACEnc},
    {},
};

// One table for each way of decoding MP3; the other entries are the same in both.
template <auto decodeMp3>
constexpr AUDIO_CODEC_OPS decoders[] = {
    {AUDIO_ENC_TYPE_G711U, nullptr, Audio_HalG711Dec},
    {AUDIO_ENC_TYPE_G711A, nullptr, Audio_HalG711Dec},
    {AUDIO_ENC_TYPE_G722, Audio_HalG722DecInit, Audio_HalG722Dec},
    {AUDIO_ENC_TYPE_G726, Audio_HalG726DecInit, Audio_HalG726Dec},
    {AUDIO_ENC_TYPE_AAC, Audio_HalAACDecodeInit, Audio_HalAACDec},
    {AUDIO_ENC_TYPE_MP3, Audio_HalMP3DecInit, decodeMp3},
    {},
};

// The end is known by a missing proc, not by a missing init, which G.711 lacks too.
const AUDIO_CODEC_OPS *findCodec(const AUDIO_CODEC_OPS *codec, u32 enType)
{
    for (; codec->proc; codec++)
        if (codec->enType == enType)
            return codec;
    return nullptr;
}

/**
 * Moves what was not played to the front of the output. Where that grows and grows, a stream is
 * faster than the speaker: it is dropped before the next block lacks room.
 */
void keepPcmLeft(AUDIO_CODEC_HNDL &ctx)
{
    // The bound by outTotal also keeps the move below from reading in front of the buffer.
    if (ctx.pcmLeft > std::min(ctx.outTotal, AUDIO_DEC_LEFT_MAX))
        ctx.pcmLeft = 0;
    // With 6,400 bytes in the output and 1,600 unplayed, bytes 4,800 to 6,399 move to the start
    // and outTotal becomes 1,600. The ranges may overlap, hence memmove.
    memmove(ctx.outAddr, ctx.outAddr + ctx.outTotal - ctx.pcmLeft, ctx.pcmLeft);
    ctx.outTotal = ctx.pcmLeft;
}

} // namespace

bool dsp::isTalkCodec(u32 enType)
{
    return findCodec(encoders, enType);
}

void Audio_DrvEncReister(AUDIO_CODEC_HNDL *ctx)
{
    ctx->ops = encoders;
}

void Audio_DrvDecReister(AUDIO_CODEC_HNDL *ctx, u32 owner)
{
    ctx->ops = owner == AUDIO_DEC_REALTIME_BROADCAST ? decoders<Audio_HalMP3RTBDecProc>
                                                     : decoders<Audio_HalMP3DecProc>;
}

i32 Audio_drvProcess(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    // Looked up before enType serves as an index into coders, so that an unknown type is refused
    // first.
    const AUDIO_CODEC_OPS *codec = findCodec(ctx->ops, ctx->enType);
    if (!codec) {
        LOG_ERROR("encType %d is not supported!", ctx->enType);
        return -1;
    }
    AUDIO_CODER &coder = ctx->coders[ctx->enType];
    if (ctx->clearReq)
        dsp::closeInstance(coder);
    // A change of codec alone empties the shared buffers but leaves the old codec's instance,
    // which goes on when the stream returns to it.
    if (ctx->clearReq || ctx->enType != ctx->curType)
        Audio_halEncClear(ctx);
    ctx->clearReq = 0;
    ctx->curType = ctx->enType;

    if (codec->init && !coder.handle) {
        i32 result = codec->init(chan, ctx);
        if (result != 0) {
            LOG_ERROR("Enc Hndl Init failed, err:%x, enEncType: %d!!!!", result, ctx->enType);
            return result;
        }
    }
    keepPcmLeft(*ctx);
    i32 result = codec->proc(chan, ctx);
    if (result == -1)
        LOG_ERROR(" Enc Procesee failed with err:%x !!!!", result);
    // The output now includes the old samples, so nothing counts as left until the owner says so.
    // After 1 or -1 both counts stay, and the old samples wait for the next call.
    if (result == 0) {
        ctx->outTotal = ctx->outLen;
        ctx->pcmLeft = 0;
    }
    return result;
}
