#include "speech/voiceprints/voice_recording.h"

#include <algorithm>
#include <cstring>

#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace dsp {
namespace {

constexpr u32 blockNum = 2000;
static_assert(blockNum % VoiceRecording::PIECE_BLOCKS == 0); // no piece crosses the end

u64 nextPiece(u64 place)
{
    constexpr u32 length = VoiceRecording::PIECE_BLOCKS;
    return (place + length - 1) / length * length;
}

} // namespace

i32 VoiceRecording::create()
{
    if (allocOnce(memory_, blockNum * SPEECH_BLOCK_BYTES, "vpr"))
        return 0;
    LOG_ERROR("SAL_memAlloc ERR!!");
    return -1;
}

void VoiceRecording::clear()
{
    begin_ = end_ = nextPiece(end_);
}

void VoiceRecording::add(const u8 (&block)[SPEECH_BLOCK_BYTES])
{
    memcpy(memory_ + end_ % blockNum * SPEECH_BLOCK_BYTES, block, SPEECH_BLOCK_BYTES);
    end_++;
}

u64 VoiceRecording::begin() const
{
    return std::max(begin_, end_ > blockNum ? nextPiece(end_ - blockNum) : 0);
}

std::span<const i16> VoiceRecording::piece(u64 begin) const
{
    const u8 *start = memory_ + begin % blockNum * SPEECH_BLOCK_BYTES;
    return {reinterpret_cast<const i16 *>(start), PIECE_BLOCKS * SPEECH_BLOCK_BYTES / sizeof(i16)};
}

std::array<std::span<const u8>, 2> VoiceRecording::sound(u64 begin, u64 end) const
{
    const u32 first = begin % blockNum;
    const u32 count = end - begin;
    const u32 beforeEnd = std::min(count, blockNum - first);
    return {std::span(memory_ + first * SPEECH_BLOCK_BYTES, beforeEnd * SPEECH_BLOCK_BYTES),
            std::span(memory_, (count - beforeEnd) * SPEECH_BLOCK_BYTES)};
}

} // namespace dsp
