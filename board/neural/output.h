// What a node of a graph gives out: numbered results, and how the request has ended.
#pragma once

#include <memory>
#include <type_traits>
#include <vector>

#include "dsp/types.h"
#include "soc/neural.h"

namespace board {

class Output {
public:
    explicit Output(QRN_INPUT_PACKAGE &package, i32 state = 0) : state(state), package_(package) {}

    /** Adds a result, all zero. */
    template <typename Record>
    Record &add(u32 id)
    {
        static_assert(std::is_trivially_copyable_v<Record>);
        auto record = std::make_shared<Record>();
        results_.push_back({id, record});
        return *record;
    }

    /** NULL when there is no such result. */
    void *find(u32 id) const
    {
        if (id == QRN_DATA_PACKAGE)
            return &package_;
        for (const Result &result : results_)
            if (result.id == id)
                return result.record.get();
        return nullptr;
    }

    i32 state;

private:
    struct Result {
        u32 id;
        std::shared_ptr<void> record;
    };

    QRN_INPUT_PACKAGE &package_;
    std::vector<Result> results_;
};

} // namespace board
