// The memory of a closed library that fills in a table of what it needs.
//
//     LibraryMemory memory("Md");
//     MTD_GetMemSize(&size, memory.table);
//     if (memory.allocate() && MTD_Create(&size, memory.table, &handle) == MTD_OK)
//         memory.keep();
#pragma once

#include "platform/heap.h"
#include "soc/analytics.h"

namespace dsp {

/** Given back at the end of the scope, unless the library keeps it. */
class LibraryMemory {
public:
    explicit LibraryMemory(const char *name) : name_(name) {}
    ~LibraryMemory()
    {
        for (SOC_ANALYSIS_MEMORY &entry : table)
            if (entry.base && !isKept_)
                SAL_allocMemFree(entry.base);
    }
    LibraryMemory(const LibraryMemory &) = delete;
    LibraryMemory &operator=(const LibraryMemory &) = delete;

    bool allocate()
    {
        for (SOC_ANALYSIS_MEMORY &entry : table) {
            if (entry.size == 0)
                continue;
            entry.base = SAL_memAlign(entry.size, entry.alignment, name_);
            if (!entry.base)
                return false;
        }
        return true;
    }
    void keep() { isKept_ = true; }

    SOC_ANALYSIS_MEMORY table[SOC_ANALYSIS_MEMORIES] = {};

private:
    const char *const name_;
    bool isKept_ = false;
};

} // namespace dsp
