#include "speech/spoken_texts/audio_tts_ring.h"

#include <algorithm>
#include <cstring>

#include "platform/align.h"
#include "platform/heap.h"

namespace {

struct WaveHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    u32 riffLength;
    char wave[4] = {'W', 'A', 'V', 'E'};
    char format[4] = {'f', 'm', 't', ' '};
    u32 formatLength = 16;
    u16 coding = 1; // samples
    u16 channels = 1;
    u32 rate;
    u32 bytesPerSecond;
    u16 bytesPerSample = 2;
    u16 bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    u32 dataLength;
};
static_assert(sizeof(WaveHeader) == 44);

constexpr u32 frameMax = 1280;
constexpr u32 capacity = 2'106'880; // whole frames of both rates: none crosses the end
static_assert(capacity % frameMax == 0);

} // namespace

bool dsp::SpeechRing::create()
{
    return allocOnce(memory_, sizeof(WaveHeader) + capacity, "AudTTS");
}

u8 *dsp::SpeechRing::at(u32 count) const
{
    return memory_ + sizeof(WaveHeader) + (first_ + count) % capacity;
}

void dsp::SpeechRing::beginPlay()
{
    first_ = handEnd_;
    size_ = capacity - frameMax;
    written_ = read_ = 0;
}

void dsp::SpeechRing::beginFile()
{
    // Behind the frame in the speaker's hands, with room for the header. From 8 s of speech on the
    // speaker is done with it before the new text gets there.
    const bool isNear = handEnd_ < capacity / 8;
    first_ = isNear ? handEnd_ + frameMax : 0;
    size_ = capacity - frameMax - first_;
    written_ = read_ = 0;
}

bool dsp::SpeechRing::write(const void *data, u32 length)
{
    const u32 taken = std::min(length, size_ - waiting());
    const u32 beforeEnd =
        std::min<u32>(taken, memory_ + sizeof(WaveHeader) + capacity - at(written_));
    memcpy(at(written_), data, beforeEnd);
    memcpy(at(written_ + beforeEnd), static_cast<const u8 *>(data) + beforeEnd, taken - beforeEnd);
    written_ += taken;
    return taken == length;
}

void dsp::SpeechRing::fillFrame(u32 frameBytes)
{
    // There is room: it, too, is a whole number of frames.
    const u32 end = alignUp(written_, frameBytes);
    memset(at(written_), 0, end - written_);
    written_ = end;
}

u8 *dsp::SpeechRing::read(u32 frameBytes)
{
    if (waiting() < frameBytes) {
        handEnd_ = 0;
        return nullptr;
    }
    u8 *frame = at(read_);
    read_ += frameBytes;
    handEnd_ = alignUp(first_ + read_, frameMax) % capacity;
    return frame;
}

u8 *dsp::SpeechRing::finishFile(u32 sampleRate, u32 &size)
{
    WaveHeader header = {};
    header.riffLength = written_ + sizeof(header) - 8;
    header.rate = sampleRate;
    header.bytesPerSecond = sampleRate * 2;
    header.dataLength = written_;
    u8 *file = at(0) - sizeof(header);
    memcpy(file, &header, sizeof(header));
    size = sizeof(header) + written_;
    return file;
}
