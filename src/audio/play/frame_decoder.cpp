#include "audio/play/frame_decoder.h"

#include <cstring>

#include "audio/audio_status.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace dsp {

bool createDecoder(AUDIO_CODEC_HNDL &decoder, const char *memoryTag, AUDIO_DEC_OWNER owner,
                   bool takesMp3)
{
    Audio_DrvDecReister(&decoder, owner);
    decoder.outSize = AUDIO_DEC_OUT_SIZE;
    if (takesMp3)
        decoder.workSize = AUDIO_MP3_WORK_SIZE;
    if (allocOnce(decoder.outAddr, AUDIO_DEC_OUT_SIZE, memoryTag) &&
        (!takesMp3 || allocOnce(decoder.workBuf, AUDIO_MP3_WORK_SIZE, memoryTag)))
        return true;
    LOG_ERROR("SAL_memAlloc err !");
    return false;
}

bool FrameDecoder::create(const char *memoryTag, bool takesMp3)
{
    return createDecoder(codec, memoryTag, AUDIO_DEC_OTHER, takesMp3);
}

bool FrameDecoder::decode(u32 chan, u32 enType, const void *data, u32 length, u32 sampleRate)
{
    g_stAudioDrvStatus.procPrm[chan].dnRate = sampleRate; // the coders of speech ask for it
    codec.enType = enType;
    codec.inAddr = static_cast<const u8 *>(data);
    codec.inLen = length;
    codec.pcmLeft = left();
    codec.outLen = codec.pcmLeft;
    taken_ = 0;
    i32 result = Audio_drvProcess(chan, &codec);
    if (result == 1)
        LOG_DEBUG("---- ENC_NEED_MORE_DATA!!! ----");
    else if (result != 0)
        LOG_ERROR("==== DEC failed !!!! =====");
    if (result != 0)
        codec.outLen = codec.pcmLeft;
    return result == 0;
}

void *FrameDecoder::take(u32 length)
{
    if (length == 0 || left() < length) // 0: MP3 that has told no format yet
        return nullptr;
    taken_ += length;
    return codec.outAddr + taken_ - length;
}

void FrameDecoder::fillUp(u32 length)
{
    const u32 rest = left();
    if (rest == 0 || rest >= length)
        return;
    memmove(codec.outAddr, codec.outAddr + taken_, rest);
    memset(codec.outAddr + rest, 0, length - rest);
    codec.outLen = length;
    taken_ = 0;
}

void FrameDecoder::restart()
{
    codec.clearReq = 1;
    codec.hasMore = 0;
    codec.outLen = taken_ = 0;
}

} // namespace dsp
