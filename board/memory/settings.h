// The numbered records that the paths of a unit are set to.
#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include "dsp/types.h"

namespace board {

/** A get gives back the record that was last set; zeros before, and behind a shorter one. */
class Settings {
public:
    void set(u32 parameter, const void *record, u32 size)
    {
        auto *bytes = static_cast<const u8 *>(record);
        records_[parameter].assign(bytes, bytes + size);
    }

    void get(u32 parameter, void *record, u32 size) const
    {
        auto *bytes = static_cast<u8 *>(record);
        std::fill_n(bytes, size, 0);
        if (auto found = records_.find(parameter); found != records_.end())
            std::copy_n(found->second.begin(), std::min<size_t>(size, found->second.size()), bytes);
    }

    template <typename Record>
    Record get(u32 parameter) const
    {
        Record record;
        get(parameter, &record, sizeof(record));
        return record;
    }

private:
    std::map<u32, std::vector<u8>> records_;
};

} // namespace board
