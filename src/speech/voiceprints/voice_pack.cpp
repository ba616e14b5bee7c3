#include "speech/voiceprints/voice_pack.h"

#include "pack/byte_reader.h"
#include "pack/byte_writer.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace dsp {
namespace {

constexpr u32 soundMark = 0xAAFF, soundStart = 0xBBFF, modelMark = 0xCCFF;
constexpr u32 soundHeadBytes = 8, modelRecordBytes = 2 + DVPR_MODEL_SIZE;

constexpr u32 packBytes = UTTERANCES_OF_PACK * (soundHeadBytes + UTTERANCE_MAX) + modelRecordBytes;

} // namespace

// --- For the host --------------------------------------------------------------------------------

i32 VoicePack::create()
{
    if (allocOnce(memory_, packBytes, "vpr"))
        return 0;
    LOG_ERROR("SAL_memAlloc ERR!!");
    return -1;
}

void VoicePack::add(const std::array<std::span<const u8>, 2> &sound)
{
    const u32 bytes = sound[0].size() + sound[1].size();
    if (utteranceNum_ == UTTERANCES_OF_PACK ||
        length_ + soundHeadBytes + bytes + modelRecordBytes > packBytes) {
        LOG_WARN("no room for an utterance of %d bytes", bytes);
        return;
    }
    ByteWriter out(memory_ + length_);
    out.half(soundMark);
    out.wordLittleEndian(bytes);
    out.half(soundStart);
    for (std::span<const u8> part : sound)
        out.copy(part.data(), part.size());
    length_ += out.length();
    utteranceNum_++;
}

std::span<const u8> VoicePack::finish(const u8 (&model)[DVPR_MODEL_SIZE])
{
    ByteWriter out(memory_ + length_);
    out.half(modelMark);
    out.copy(model, sizeof(model));
    const u32 length = length_ + out.length();
    clear();
    return {memory_, length};
}

// --- From the host -------------------------------------------------------------------------------

VoicePackContent readVoicePack(std::span<u8> pack)
{
    VoicePackContent content = {};
    ByteReader in(pack);
    while (!in.rest().empty()) {
        const u32 place = pack.size() - in.rest().size();
        const u32 mark = in.half();
        if (mark == modelMark) {
            if (in.rest().size() >= DVPR_MODEL_SIZE)
                content.model = pack.subspan(place + 2, DVPR_MODEL_SIZE);
            break;
        }
        if (mark != soundMark || content.utteranceNum == content.utterances.size()) {
            LOG_WARN("i= %d srcFilePath[i] 0x%x srcFilePath[i+1]0x%x!", place, mark >> 8,
                     mark & 0xFF);
            break;
        }
        const u32 length = in.wordLittleEndian();
        in.skip(2); // hosts may have anything before the sound
        if (length > UTTERANCE_MAX) {
            LOG_WARN("Import data is illegal. idx= %d, dataLen %d is bigger than the Largest range "
                     "of engine requirements %d!",
                     content.utteranceNum, length, UTTERANCE_MAX);
            content.isTooLong = true;
            break;
        }
        const std::span<const u8> sound = in.take(length);
        if (!in.isWhole()) {
            LOG_WARN("the pack ends within utterance %d", content.utteranceNum);
            break;
        }
        content.utterances[content.utteranceNum++] = sound;
    }
    return content;
}

} // namespace dsp
