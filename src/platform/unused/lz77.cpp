// Expands data of a simple LZ77 scheme.
#include "platform/unused/lz77.h"

#include <optional>

namespace {

/** Takes a number in groups of seven bits, highest first, from the front of the input. */
std::optional<u32> readNumber(std::span<const u8> &in)
{
    u64 value = 0;
    while (!in.empty() && value <= UINT32_MAX >> 7) {
        u8 group = in.front();
        in = in.subspan(1);
        value = value << 7 | (group & 0x7F);
        if (group < 0x80)
            return value;
    }
    return {};
}

} // namespace

u32 LZ_Uncompress(const u8 *in, u8 *out, u32 inSize)
{
    return dsp::expandLz({in, inSize}, {out, UINT32_MAX});
}

u32 dsp::expandLz(std::span<const u8> in, std::span<u8> out)
{
    if (in.empty())
        return 0;
    const u8 marker = in.front();
    in = in.subspan(1);
    size_t count = 0;
    while (!in.empty() && count < out.size()) {
        u8 symbol = in.front();
        in = in.subspan(1);
        if (symbol != marker) {
            out[count++] = symbol;
            continue;
        }
        std::optional<u32> length = readNumber(in);
        if (length == 0) {
            out[count++] = marker;
            continue;
        }
        std::optional<u32> offset = readNumber(in);
        if (!length || !offset || *offset == 0 || *offset > count || *length > out.size() - count)
            break;
        // Byte by byte: a copy may repeat what it has just written.
        for (u32 i = 0; i < *length; i++, count++)
            out[count] = out[count - *offset];
    }
    return count;
}
