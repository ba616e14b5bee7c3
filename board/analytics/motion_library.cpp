// The motion library: how much each block of a picture differs from the picture before.
#include <algorithm>
#include <cstdlib>
#include <new>

#include "board/analytics/analysis_memory.h"
#include "board/device/calls.h"

namespace {

// Answers the MTD calls by comparing two pictures block by block. MTD_Create builds a Motion in
// the caller's memory, and MTD_Process writes one byte per block, row by row. The caller passes
// the previous picture along each time; the state only remembers whether there has been one.
constexpr i32 failure = 0;

struct Motion {
    MTD_SIZE size;
    bool hasPrevious;
};

/** Four times the mean difference of a block; the bytes hold no more than 255. */
u8 measure(const MTD_PICTURES &pictures, u32 x, u32 y)
{
    u32 sum = 0;
    for (u32 row = y; row < y + MTD_BLOCK; row++)
        for (u32 column = x; column < x + MTD_BLOCK; column++) {
            size_t place = size_t(row) * pictures.stride + column;
            sum += abs(pictures.luma[place] - pictures.previous[place]);
        }
    // Multiplying before dividing keeps quarters of a step: a mean of 2.5 gives 10. From a mean of
    // 64 on, 4 * 64 = 256 is capped at 255.
    return std::min(4 * sum / (MTD_BLOCK * MTD_BLOCK), 255U);
}

} // namespace

i32 MTD_GetMemSize(const MTD_SIZE *, SOC_ANALYSIS_MEMORY table[])
{
    if (auto ordered = board::noteCall("MTD_GetMemSize"))
        return *ordered;
    board::askForMemory<Motion>(table);
    return MTD_OK;
}

i32 MTD_Create(const MTD_SIZE *size, SOC_ANALYSIS_MEMORY table[], void **handle)
{
    if (auto ordered = board::noteCall("MTD_Create", *size))
        return *ordered;
    if (!table[0].base)
        return failure;
    *handle = new (table[0].base) Motion{*size, false};
    return MTD_OK;
}

i32 MTD_Process(void *handle, MTD_PICTURES *pictures)
{
    if (auto ordered = board::countCall("MTD_Process"))
        return *ordered;
    auto *motion = static_cast<Motion *>(handle);
    if (!motion)
        return failure;
    u8 *block = pictures->blocks;
    // Only whole blocks count; a remainder at the right or lower edge gets no byte.
    for (u32 y = 0; y + MTD_BLOCK <= motion->size.height; y += MTD_BLOCK)
        for (u32 x = 0; x + MTD_BLOCK <= motion->size.width; x += MTD_BLOCK)
            *block++ = motion->hasPrevious ? measure(*pictures, x, y) : 0;
    // The first picture has nothing to be compared with, so its blocks are all 0.
    motion->hasPrevious = true;
    return MTD_OK;
}
