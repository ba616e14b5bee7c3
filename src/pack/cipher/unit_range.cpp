#include "pack/cipher/unit_range.h"

#include <algorithm>

#include "pack/start_code.h"

namespace dsp {
namespace {

constexpr u32 blockSize = 16;
constexpr size_t largestRange = 4096;

/** Behind the start code, of which units without one get the shorter length, too. */
size_t headerPosition(std::span<const u8> unit)
{
    return std::min<size_t>(std::max(startCodeLength(unit), 3U), unit.size());
}

/** Header of an H.264 slice, of one of a key frame, or of a parameter set. */
bool isEnciphered(u8 header)
{
    const u8 type = header & 0x1F;
    return type == 1 || type == 5 || type == 7 || type == 8;
}

std::span<u8> wholeBlocks(std::span<u8> data)
{
    return data.first(std::min(data.size() / blockSize * blockSize, largestRange));
}

} // namespace

std::span<u8> rangeToEncipher(std::span<u8> unit)
{
    const std::span<u8> data = unit.subspan(headerPosition(unit));
    if (!data.empty() && isEnciphered(data[0]))
        return wholeBlocks(data);
    // Further on, 0x01 may be the end of another start code.
    auto start = std::ranges::find_if(data, [](u8 b) { return b != 1 && isEnciphered(b); });
    return wholeBlocks({start, data.end()});
}

std::span<u8> rangeToDecipher(std::span<u8> unit)
{
    return wholeBlocks(unit.subspan(headerPosition(unit)));
}

} // namespace dsp
