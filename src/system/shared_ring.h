// What every ring between host and library has in common: bytes first, then the index that tells
// the other side of them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstring>

#include "dsp/types.h"

namespace dsp {

/** Reads an index that the other side moves; the bytes that it tells of are complete. */
inline u32 observe(u32 &index)
{
    return std::atomic_ref(index).load(std::memory_order_acquire);
}

/** Moves an index after the bytes that it tells of were written or read. */
inline void publish(u32 &index, u32 value)
{
    std::atomic_ref(index).store(value, std::memory_order_release);
}

/**
 * Copies data that is shorter than the ring to byte `at` and on, wrapping at the ring's end.
 * Answers the index behind the data.
 */
inline u32 copyIntoRing(u8 *ring, u32 ringLength, u32 at, const void *data, u32 length)
{
    u32 first = std::min(length, ringLength - at);
    memcpy(ring + at, data, first);
    if (first == length)
        return at + length == ringLength ? 0 : at + length;
    memcpy(ring, static_cast<const u8 *>(data) + first, length - first);
    return length - first;
}

} // namespace dsp
