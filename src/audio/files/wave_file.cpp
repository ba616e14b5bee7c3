/*
 * Finds the samples in a wave file and turns them into 16-bit mono. findSamples() walks through
 * the file's parts and notes the format on its way to the data. isPlayable() then looks for a
 * matching row in the table of sample kinds, and readSamples() uses that row's function for each
 * sample. This order matters, because readSamples() does not check the format again.
 */
#include "audio/files/wave_file.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

#include "audio/codec/g711.h"
#include "audio/signal/audio_resample.h"
#include "dsp/codec.h"
#include "pack/byte_reader.h"

namespace dsp {
namespace {

using Bytes = std::span<const u8>;

/** The part "fmt ", which can be shorter. */
struct WaveFormat {
    u16 coding;
    u16 channels;
    u32 sampleRate;
    u32 bytesPerSecond;
    u16 blockBytes;
    u16 bits;
    u16 extensionLength;
    u16 usedBits;
    u32 speakers;
    u16 extendedCoding;
};
// The struct is filled by copying bytes from the file, so its layout has to match the file's.
static_assert(offsetof(WaveFormat, extendedCoding) == 24);

i16 readByte(const u8 *sample)
{
    // Bytes are unsigned with silence at 128: 0 becomes -32768 and 255 becomes 32512.
    return (*sample - 128) * 256;
}

/** The upper 16 bits. */
template <u32 bytes>
i16 readWhole(const u8 *sample)
{
    // The lowest byte comes first: 12 34 56 in hexadecimal gives 0x5634.
    return sample[bytes - 1] << 8 | sample[bytes - 2];
}

template <typename Float>
i16 readFloat(const u8 *sample)
{
    Float value;
    memcpy(&value, sample, sizeof(value));
    // 0.5 gives 16384, and 1.0 is held at 32767, as 32768 does not fit.
    return std::fmax(-32768, std::fmin(32767, 32768 * value)); // also when it is no number
}

template <u32 enType>
i16 readG711(const u8 *sample)
{
    i16 value;
    G711DEC_Decode(enType, 1, &value, sample);
    return value;
}

struct SampleKind {
    u32 coding;
    u32 bytes;
    i16 (*read)(const u8 *sample);
};
constexpr SampleKind kinds[] = {
    {1, 1, readByte},
    {1, 2, readWhole<2>},
    {1, 3, readWhole<3>},
    {1, 4, readWhole<4>},
    {3, 4, readFloat<float>},
    {3, 8, readFloat<double>},
    {6, 1, readG711<AUDIO_ENC_TYPE_G711A>},
    {7, 1, readG711<AUDIO_ENC_TYPE_G711U>},
};

const SampleKind *findKind(const SampleFormat &format)
{
    const auto *kind = std::ranges::find_if(kinds, [&](const SampleKind &row) {
        // Bits are rounded up to whole bytes, so 20 bits are read as 3 bytes.
        return row.coding == format.coding && row.bytes == (format.bits + 7) / 8;
    });
    return kind == std::end(kinds) ? nullptr : kind;
}

SampleFormat readFormat(Bytes part)
{
    constexpr u32 extended = 0xFFFE;
    // Fields that a short part lacks stay 0. An extended format without its coding thus gets 0,
    // which no row has.
    WaveFormat format = {};
    memcpy(&format, part.data(), std::min(part.size(), sizeof(format)));
    const u32 coding = format.coding == extended ? format.extendedCoding : format.coding;
    return {coding, format.bits, format.channels, format.sampleRate};
}

} // namespace

bool isPlayable(const SampleFormat &format)
{
    return findKind(format) && format.channels > 0 && canResample(format.sampleRate);
}

Bytes findSamples(Bytes file, SampleFormat &format)
{
    constexpr u32 wave = 0x57415645;        // "WAVE"
    constexpr u32 description = 0x666D7420; // "fmt "
    constexpr u32 samples = 0x64617461;     // "data"
    constexpr size_t usualHeader = 44;
    ByteReader in(file);
    in.skip(8);
    // Without this mark the usual header length is skipped and `format` stays as the caller set
    // it.
    if (in.word() != wave)
        return file.subspan(std::min(usualHeader, file.size()));
    while (in.isWhole()) {
        const u32 name = in.word();
        const u32 length = in.wordLittleEndian();
        if (name == samples) // whoever writes to a pipe doesn't know how many there will be
            return length ? in.take(length) : in.rest();
        const Bytes part = in.take(length);
        // Parts begin at even places: one of 5 bytes is followed by a filler byte.
        in.skip(length % 2);
        if (name == description)
            format = readFormat(part);
    }
    return {};
}

void readSamples(Bytes samples, const SampleFormat &format, i16 *out)
{
    // Null for an unknown format, hence isPlayable() has to come first.
    const SampleKind &kind = *findKind(format);
    const u8 *sample = samples.data();
    // An incomplete last moment is left out: 7 bytes of 16-bit stereo give one sample.
    for (u32 count = samples.size() / blockBytes(format); count > 0; count--) {
        i32 sum = 0;
        for (u32 channel = 0; channel < format.channels; channel++, sample += kind.bytes)
            sum += kind.read(sample);
        *out++ = sum / i32(format.channels);
    }
}

} // namespace dsp
