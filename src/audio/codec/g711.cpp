#include "audio/codec/g711.h"

#include <algorithm>
#include <bit>

#include "dsp/codec.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "g711");

namespace {

// A code is a sign, the number of a segment and a place within it. Each segment is twice as long as
// the one below. No branches: the compiler turns the loops into vector operations.

constexpr i32 positive = 0x80; // of both laws, in the code as it is sent

i32 magnitude(i32 sample)
{
    return sample < 0 ? ~sample : sample;
}

/** Halves a value until 16 places are enough: the number of halvings, then the place. */
i32 findSegment(i32 value)
{
    i32 halvings = 27 - std::countl_zero(static_cast<u32>(value | 16));
    return (halvings << 4) + (value >> halvings);
}

u8 encodeMuLaw(i32 sample)
{
    i32 value = std::min((magnitude(sample) >> 2) + 33, 8191);
    i32 code = ~(findSegment(value >> 1) - 16);
    return sample < 0 ? code & ~positive : code;
}

u8 encodeALaw(i32 sample)
{
    i32 code = findSegment(magnitude(sample) >> 4);
    return (sample < 0 ? code : code | positive) ^ 0x55;
}

i16 decodeMuLaw(u8 byte)
{
    i32 code = ~byte;
    i32 value = ((((code & 15) << 3) + 132) << (code >> 4 & 7)) - 132;
    return byte & positive ? value : -value;
}

i16 decodeALaw(u8 byte)
{
    i32 code = byte ^ 0x55;
    i32 segment = code >> 4 & 7;
    i32 value = ((code & 15) << 4) + 8;
    value = segment ? (value + 256) << (segment - 1) : value;
    return byte & positive ? value : -value;
}

bool areGiven(const void *in, const void *out)
{
    if (!in || !out)
        LOG_ERROR("input err!!");
    return in && out;
}

} // namespace

i32 G711ENC_Encode(u32 type, u32 samples, const void *in, void *out)
{
    if (!areGiven(in, out))
        return -1;
    auto *from = static_cast<const i16 *>(in);
    auto *to = static_cast<u8 *>(out);
    if (type == AUDIO_ENC_TYPE_G711U)
        std::transform(from, from + samples, to, encodeMuLaw);
    else if (type == AUDIO_ENC_TYPE_G711A)
        std::transform(from, from + samples, to, encodeALaw);
    return 0;
}

i32 G711DEC_Decode(u32 type, u32 bytes, void *out, const void *in)
{
    if (!areGiven(in, out))
        return -1;
    auto *from = static_cast<const u8 *>(in);
    auto *to = static_cast<i16 *>(out);
    if (type == AUDIO_ENC_TYPE_G711U)
        std::transform(from, from + bytes, to, decodeMuLaw);
    else if (type == AUDIO_ENC_TYPE_G711A)
        std::transform(from, from + bytes, to, decodeALaw);
    return 0;
}
