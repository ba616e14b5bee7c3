/*
 * Fits the coders to the one signature that Audio_drvProcess calls through its tables. Init
 * functions put an instance into ctx->coders, and the others run it on the block in ctx. Encoders
 * write from the start of the output, while decoders write behind the pcmLeft unplayed bytes and
 * count these in outLen. AAC encoding gathers its input in workBuf first, because blocks and
 * frames differ in length.
 */
#include "audio/codec/codec_operations.h"

#include <algorithm>
#include <cstring>

#include "audio/audio_status.h"
#include "audio/codec/closed_coders.h"
#include "audio/codec/g711.h"
#include "platform/closed_library.h"
#include "platform/log.h"
#include "soc/audio_coders.h"

LOG_SOURCE("DSP_VDEC", "audio_hal");

namespace {

// Encoders go by upRate, decoders by dnRate. Both are read at each call, so a change shows with
// the next block; chan must be a valid index, as it is not checked.
u32 upRate(u32 chan)
{
    return g_stAudioDrvStatus.procPrm[chan].upRate;
}

u32 dnRate(u32 chan)
{
    return g_stAudioDrvStatus.procPrm[chan].dnRate;
}

/** Coders of speech know one rate. */
bool isRate(u32 sampleRate, const char *codec, u32 kilohertz)
{
    // 16 stands for 16,000 Hz, so a channel at 8,000 is refused for G.722 and its block fails with
    // -1.
    if (sampleRate == kilohertz * 1000)
        return true;
    LOG_ERROR("%s only support %dK sample rate! sample rate %d", codec, kilohertz, sampleRate);
    return false;
}

i32 tellInit(i32 result, const char *creation, const char *coder)
{
    if (result != 0)
        LOG_ERROR(" %s failed!", creation);
    else
        LOG_INFO("%s init success!", coder);
    return result;
}

using RunCoder = i32(AUDIO_CODER *coder, u32 len, const void *in, void *out, u32 *outLen);

// Finds the instance by enType, while the init functions name their codec. The two agree because
// Audio_drvProcess chooses both functions by enType.
i32 encode(AUDIO_CODEC_HNDL &ctx, RunCoder run)
{
    return run(&ctx.coders[ctx.enType], ctx.inLen, ctx.inAddr, ctx.outAddr, &ctx.outLen);
}

/** Samples come behind those that were not played. */
i32 decode(AUDIO_CODEC_HNDL &ctx, RunCoder run)
{
    u32 decoded;
    i32 result =
        run(&ctx.coders[ctx.enType], ctx.inLen, ctx.inAddr, ctx.outAddr + ctx.pcmLeft, &decoded);
    // 640 unplayed bytes and 1,280 new ones give 1,920. After a failure runCoder has set the new
    // length to 0, so only the unplayed bytes count.
    ctx.outLen = ctx.pcmLeft + decoded;
    return result;
}

} // namespace

// Empties the buffers by their counts and leaves the instances alone. It is needed at a change of
// codec because AAC and MP3 share workBuf: bytes of one would reach the other.
i32 Audio_halEncClear(AUDIO_CODEC_HNDL *ctx)
{
    ctx->workFill = 0;
    ctx->pcmLeft = 0;
    ctx->hasMore = 0;
    return 0;
}

void dsp::collectInput(AUDIO_CODEC_HNDL &ctx)
{
    // With 3,000 of 4,096 bytes filled, a block of 1,500 does not fit into the remaining 1,096:
    // the old bytes go and the block starts at 0.
    if (ctx.inLen > ctx.workSize - ctx.workFill)
        ctx.workFill = 0; // the coder has got stuck in it
    // A block longer than the whole buffer is cut to its first workSize bytes.
    u32 length = std::min(ctx.inLen, ctx.workSize);
    memcpy(ctx.workBuf + ctx.workFill, ctx.inAddr, length);
    ctx.workFill += length;
}

void dsp::dropInput(AUDIO_CODEC_HNDL &ctx, u32 length)
{
    // The length must not exceed workFill, which is unsigned and would wrap around. Taking 2,048
    // from 3,000 moves the last 952 to the front.
    ctx.workFill -= length;
    memmove(ctx.workBuf, ctx.workBuf + length, ctx.workFill);
}

// --- G.711 --------------------------------------------------------------------------------------

i32 Audio_HalG711Enc(u32, AUDIO_CODEC_HNDL *ctx)
{
    // Two bytes of a sample become one: 640 bytes in give 320 out. The same number tells the coder
    // how many samples to read.
    ctx->outLen = ctx->inLen / sizeof(i16);
    return G711ENC_Encode(ctx->enType, ctx->outLen, ctx->inAddr, ctx->outAddr);
}

i32 Audio_HalG711Dec(u32, AUDIO_CODEC_HNDL *ctx)
{
    // Each byte becomes a sample of two: 160 bytes add 320 to the unplayed ones. The output is
    // passed before the input here, the other way round than in the encoder.
    ctx->outLen = ctx->pcmLeft + ctx->inLen * sizeof(i16);
    return G711DEC_Decode(ctx->enType, ctx->inLen, ctx->outAddr + ctx->pcmLeft, ctx->inAddr);
}

// --- G.722: 16,000 Hz ---------------------------------------------------------------------------

i32 Audio_HalG722EncInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    return tellInit(G722ENCODE_Create_16K(&ctx->coders[AUDIO_ENC_TYPE_G722]),
                    "G722ENCODE_Create_16K", "G722 encode");
}

i32 Audio_HalG722Enc(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    return isRate(upRate(chan), "G722", 16) ? encode(*ctx, G722DEC_Encode_16K) : -1;
}

i32 Audio_HalG722DecInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    return tellInit(G722DECODE_Create_16K(&ctx->coders[AUDIO_ENC_TYPE_G722]),
                    "G722DECODE_Create_16K", "G722 Decode");
}

i32 Audio_HalG722Dec(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    return isRate(dnRate(chan), "G722", 16) ? decode(*ctx, G722DEC_Decode_16K) : -1;
}

// --- G.726: 8,000 Hz ----------------------------------------------------------------------------

i32 Audio_HalG726EncInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    return tellInit(G726ENCODE_Create_8K(&ctx->coders[AUDIO_ENC_TYPE_G726]), "G726ENCODE_Create_8K",
                    "G726 encode");
}

i32 Audio_HalG726Enc(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    return isRate(upRate(chan), "G726", 8) ? encode(*ctx, G726DEC_Encode_8K) : -1;
}

i32 Audio_HalG726DecInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    return tellInit(G726DECODE_Create_8K(&ctx->coders[AUDIO_ENC_TYPE_G726]), "G726DECODE_Create_8K",
                    "G726 decode");
}

i32 Audio_HalG726Dec(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    return isRate(dnRate(chan), "G726", 8) ? decode(*ctx, G726DEC_Decode_8K) : -1;
}

// --- AAC: 1,024 samples at a time ---------------------------------------------------------------

i32 Audio_HalAACEncodeInit(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    u32 sampleRate = upRate(chan);
    return tellInit(AACENCODE_Create(&ctx->coders[AUDIO_ENC_TYPE_AAC], sampleRate),
                    sampleRate == 16000 ? "AACENCODE_Create_16K" : "AACENCODE_Create_8K",
                    "AAC encode");
}

i32 Audio_HalAACEnc(u32 chan, AUDIO_CODEC_HNDL *ctx)
{
    constexpr u32 frameBytes = 1024 * sizeof(i16);

    AUDIO_CODER &coder = ctx->coders[AUDIO_ENC_TYPE_AAC];
    // Audio_drvProcess makes an instance only where there is none, so a new rate on a running
    // stream has to be noticed here.
    if (coder.sampleRate != upRate(chan) && Audio_HalAACEncodeInit(chan, ctx) != 0)
        return -1;
    dsp::collectInput(*ctx);
    // Blocks of 640 bytes return 1 three times; the fourth makes 2,560, one frame of 2,048 is
    // encoded and 512 stay. Only one frame leaves per call, so longer blocks than that would pile
    // up.
    if (ctx->workFill < frameBytes)
        return 1;
    i32 result = AACDEC_Encode(&coder, frameBytes, ctx->workBuf, ctx->outAddr, &ctx->outLen);
    if (result != 0)
        LOG_ERROR(" ZOR_AACENC_Encode failed , err:0x%x !!!!", result);
    // Dropped after a failure too, or the same frame would be tried again with every block.
    dsp::dropInput(*ctx, frameBytes);
    return result;
}

i32 Audio_HalAACDecodeInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    return tellInit(AACDECODE_Create(&ctx->coders[AUDIO_ENC_TYPE_AAC]), "AACDECODE_Create",
                    "AAC decode");
}

i32 Audio_HalAACDec(u32, AUDIO_CODEC_HNDL *ctx)
{
    // The largest remainder that keepPcmLeft lets through and the decoder's largest output must
    // fit together, since one is written behind the other.
    static_assert(AUDIO_DEC_LEFT_MAX + ZOR_AACDEC_OUT_MAX <= AUDIO_DEC_OUT_SIZE);
    i32 result = decode(*ctx, AACDEC_Decode);
    if (result != 0)
        LOG_WARN("AACDEC inLen=%d, outLen=%d", ctx->inLen, ctx->outLen);
    return result;
}

i32 Audio_HalAACDecodeDeInit(AUDIO_CODEC_HNDL *ctx)
{
    // Works outside Audio_drvProcess, so it has to clear the counts itself after ending the
    // instance.
    dsp::closeInstance(ctx->coders[AUDIO_ENC_TYPE_AAC]);
    Audio_halEncClear(ctx);
    LOG_INFO("DeInit AAC Decode Success !!!\r");
    return 0;
}

i32 Audio_HalAACEncInit()
{
    return 0;
}

i32 Audio_HalAACEncProc()
{
    return 0;
}

i32 Audio_HalAACDecInit()
{
    return 0;
}

i32 Audio_HalAACDecProc()
{
    return 0;
}
