#include "pack/start_code.h"

#include <arm_neon.h>

#include <algorithm>
#include <iterator>

namespace dsp {
namespace {

constexpr u8 startCode[] = {0, 0, 1};
constexpr i32 blockSize = 128;

/**
 * Whether a start code may begin in the block or one byte before it: two neighbours of its bytes
 * share an aligned pair, which is then 00 00 or 00 01.
 */
bool isSuspect(const u8 *block)
{
    constexpr u32 lanes = 4;                    // minima that don't wait for each other
    const uint16x4_t mask = vdup_n_u16(0xFEFF); // all but the last bit of a pair's second byte
    uint16x4_t least[lanes];
    std::fill_n(least, lanes, mask);
    for (i32 i = 0; i < blockSize; i += 8 * lanes)
        for (u32 lane = 0; lane < lanes; lane++) {
            const uint16x4_t pairs = vreinterpret_u16_u8(vld1_u8(block + i + 8 * lane));
            least[lane] = vmin_u16(least[lane], vand_u16(pairs, mask));
        }
    const uint16x4_t all = vmin_u16(vmin_u16(least[0], least[1]), vmin_u16(least[2], least[3]));
    const uint16x4_t isZero = vceq_u16(all, vdup_n_u16(0));
    return vget_lane_u64(vreinterpret_u64_u16(isZero), 0) != 0;
}

} // namespace

const u8 *findStartCode(std::span<const u8> data)
{
    const u8 *begin = data.data();
    const u8 *end = begin + data.size();
    auto searchFrom = [&](const u8 *block, const u8 *blockEnd) {
        const u8 *found = std::search(block - (block != begin), blockEnd, std::begin(startCode),
                                      std::end(startCode));
        return found == blockEnd ? end : found;
    };
    const u8 *block = begin;
    for (; end - block > blockSize; block += blockSize)
        if (isSuspect(block))
            if (const u8 *found = searchFrom(block, block + blockSize + 1); found != end)
                return found;
    return searchFrom(block, end);
}

u32 startCodeLength(std::span<const u8> data)
{
    for (u32 length : {3U, 4U})
        if (data.size() >= length && data[length - 1] == 1 &&
            std::all_of(data.begin(), data.begin() + length - 1, [](u8 byte) { return byte == 0; }))
            return length;
    return 0;
}

} // namespace dsp
