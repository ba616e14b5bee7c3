// What a unit of the SoC has lent and refused to take back. It lends only a few records: whoever
// borrows offers the refused ones again before each next one, and goes on whatever the answer,
// since the unit also refuses what it has back already.
#pragma once

#include <algorithm>
#include <functional>
#include <span>

#include "dsp/types.h"

namespace dsp {

/** Zero at first use. The unit lends `mostLent` records at once; `key` tells them apart. */
template <typename Record, u32 mostLent, auto key>
struct RefusedRecords {
    Record records[mostLent];
    u32 count;

    /** Answers the result of the release. */
    template <typename Release>
    i32 giveBack(const Record &record, Release release)
    {
        const i32 result = release(record);
        const std::span kept(records, count);
        const bool isKept = std::ranges::find(kept, std::invoke(key, record), key) != kept.end();
        if (result != 0 && !isKept && count < mostLent)
            records[count++] = record;
        return result;
    }

    template <typename Release>
    void offerAgain(Release release)
    {
        const auto taken = [&](const Record &record) { return release(record) == 0; };
        count = std::remove_if(records, records + count, taken) - records;
    }
};

} // namespace dsp
