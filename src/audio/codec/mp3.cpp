#include "audio/codec/mp3.h"

#include <algorithm>
#include <cstdlib>

#include "audio/codec/codec_operations.h"
#include "platform/closed_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_hal");

namespace {

constexpr u32 frameBytesMax = 4608; // 1,152 samples of two channels
static_assert(AUDIO_DEC_LEFT_MAX + frameBytesMax <= AUDIO_DEC_OUT_SIZE);

/** Decodes one frame to the end of the output; false when there was none, or a damaged one. */
bool decodeFrame(AUDIO_CODEC_HNDL &ctx, ZOR_MPAUDDEC_CALL &call)
{
    i32 answer = ZOR_MPAUDDEC_Decode(ctx.coders[AUDIO_ENC_TYPE_MP3].handle, &call);
    if (answer == ZOR_MPAUDDEC_MORE_DATA) {
        LOG_DEBUG("MP3 dec need more data!!! proc_data_size:%d", call.consumedBytes);
        return false;
    }
    if (answer != ZOR_CODER_OK) {
        LOG_ERROR("MP3 dec err, %x !!!\r", answer);
        return false;
    }

    MPAUDDEC_INFO info = {};
    answer = MPAUDDEC_GetParam(&info, call.in, call.inBytes);
    if (answer != ZOR_CODER_OK)
        LOG_ERROR("MPAUDDEC_GetParam MP3 dec err, %x !!!\r", answer);
    if (Audio_HalCheckMP3Dec(&info, &call) != 0)
        return false;
    ctx.mp3SampleRate = info.sampleRate;
    ctx.mp3Channels = info.channels;
    ctx.coders[AUDIO_ENC_TYPE_MP3].isNew = 0;
    ctx.outLen += call.outBytes;
    return true;
}

/**
 * Decodes what has come, as far as the output has room. Of a file, a step's worth stays back until
 * the end, so that the decoder sees what follows a frame; live sound only waits until the next
 * frame may be whole.
 */
i32 decodeFrames(AUDIO_CODEC_HNDL &ctx, bool isLive)
{
    dsp::collectInput(ctx);
    if (ctx.inLen > 0)
        ctx.stepLen = ctx.inLen;
    ctx.hasMore = 0;
    u32 frames = 0, taken = 0, needed, consumed;
    do {
        if (ctx.outLen + frameBytesMax > ctx.outSize) {
            ctx.hasMore = 1;
            break;
        }
        ZOR_MPAUDDEC_CALL call = {ctx.workBuf + taken,
                                  reinterpret_cast<i16 *>(ctx.outAddr + ctx.outLen),
                                  ctx.workFill - taken, 0, 0};
        frames += decodeFrame(ctx, call);
        consumed = std::min(call.consumedBytes, call.inBytes);
        taken += consumed;
        needed = isLive ? consumed : ctx.lastData ? 1 : ctx.stepLen;
    } while (consumed > 0 && ctx.workFill - taken >= needed);
    dsp::dropInput(ctx, taken);
    LOG_DEBUG("MP3 dec %u frames, outLen:%u", frames, ctx.outLen);
    if (frames > 0)
        return 0;
    return ctx.lastData && ctx.coders[AUDIO_ENC_TYPE_MP3].isNew ? -1 : 1;
}

} // namespace

i32 Audio_HalMP3DecInit(u32, AUDIO_CODEC_HNDL *ctx)
{
    if (!ctx->workBuf) {
        LOG_ERROR("MP3 is no codec of talk!");
        return -1;
    }
    const ZOR_MPAUDDEC_PARAMETERS parameters = {};
    dsp::LibraryResult result =
        dsp::openInstance(ctx->coders[AUDIO_ENC_TYPE_MP3], "AudMp3", parameters,
                          ZOR_MPAUDDEC_GetMemSize, ZOR_MPAUDDEC_Create);
    switch (result.failed) {
    case dsp::LibraryResult::DONE:
        ctx->coders[AUDIO_ENC_TYPE_MP3].isNew = 1;
        return 0;
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("--------- ZOR_MPAUDDEC_GetMemSize err:%x---------", result.answer);
        return -1;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("--------- SAL_memAlign err---------");
        return -1;
    default:
        LOG_ERROR("Zor MP3Dec Create Failed, %x !!!", result.answer);
        return -1;
    }
}

i32 Audio_HalMP3DecProc(u32, AUDIO_CODEC_HNDL *ctx)
{
    return decodeFrames(*ctx, false);
}

i32 Audio_HalMP3RTBDecProc(u32, AUDIO_CODEC_HNDL *ctx)
{
    return decodeFrames(*ctx, true);
}

i32 Audio_HalCheckMP3Dec(const MPAUDDEC_INFO *info, const ZOR_MPAUDDEC_CALL *record)
{
    if (info->bitRate <= 0 || info->sampleRate <= 0 || info->channels <= 0)
        return -1;
    i32 consumed = record->consumedBytes;
    i32 encRatio = info->channels * info->sampleRate * 160 / (1000 * info->bitRate);
    i32 decRatio = consumed > 0 ? i32(record->outBytes) * 10 / consumed : 0;
    i32 deviation = std::abs(encRatio - decRatio);
    LOG_DEBUG("checkMp3info : samplerate=%d, bitrate=%d, channel=%d, proc_data_size=%d, "
              "out_size=%d, encRatio=%d, decRatio=%d, deviation= %d",
              info->sampleRate, info->bitRate, info->channels, consumed, record->outBytes, encRatio,
              decRatio, deviation);
    // One byte of padding changes the ratio of a small frame by more than 2.
    i32 ofOneByte = consumed > 0 ? decRatio / consumed + 1 : 0;
    return deviation <= std::max(2, ofOneByte) ? 0 : -1;
}

i32 Audio_HalMP3DecDeInit(AUDIO_CODEC_HNDL *ctx)
{
    dsp::closeInstance(ctx->coders[AUDIO_ENC_TYPE_MP3]);
    Audio_halEncClear(ctx);
    LOG_INFO("DeInit MP3 Decode Success !!!\r");
    return 0;
}
