// What a unit of the SoC has lent and refused to take back. It lends only a few records: whoever
// borrows offers the refused ones again before each next one, and goes on whatever the answer,
// since the unit also refuses what it has back already.
#pragma once

#include <algorithm>
#include <span>
#include <type_traits>

#include "dsp/types.h"

namespace dsp {

/**
 * Zero at first use. The unit lends `mostLent` records at once. Where `key` tells them apart, one
 * that it refuses again and again is kept once.
 */
template <typename Record, u32 mostLent, auto key = nullptr>
struct RefusedRecords {
    Record records[mostLent];
    u32 count;

    /** Answers the result of the release. */
    template <typename Release>
    i32 giveBack(const Record &record, Release release)
    {
        const i32 result = release(record);
        if (result != 0 && !isKept(record) && count < mostLent)
            records[count++] = record;
        return result;
    }

    template <typename Release>
    void offerAgain(Release release)
    {
        const auto taken = [&](const Record &record) { return release(record) == 0; };
        count = std::remove_if(records, records + count, taken) - records;
    }

    bool isKept([[maybe_unused]] const Record &record) const
    {
        if constexpr (std::is_null_pointer_v<decltype(key)>)
            return false;
        else
            return std::ranges::count(std::span(records, count), key(record), key) > 0;
    }
};

} // namespace dsp
