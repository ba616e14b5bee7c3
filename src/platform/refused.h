// What a unit of the SoC has lent and refused to take back. It lends only a few records: whoever
// borrows offers the refused ones again before each next one, and goes on whatever the answer,
// since the unit also refuses what it has back already.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** Zero at first use. `mostLent` is what the unit lends at once. */
template <typename Record, u32 mostLent>
struct RefusedRecords {
    Record records[mostLent];
    u32 count;

    /** Answers the result of the release. */
    template <typename Release>
    i32 giveBack(const Record &record, Release release)
    {
        i32 result = release(record);
        if (result != 0 && count < mostLent)
            records[count++] = record;
        return result;
    }

    template <typename Release>
    void offerAgain(Release release)
    {
        u32 left = 0;
        for (u32 i = 0; i < count; i++)
            if (release(records[i]) != 0)
                records[left++] = records[i];
        count = left;
    }
};

} // namespace dsp
