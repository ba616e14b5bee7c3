// The tagged heap: ordinary memory of the library's modules, with guard words and a running total.
#pragma once

#include <cstring>

#include "dsp/types.h"

/** Guard record before and after the caller's bytes of each block. */
struct SAL_MEM_HEAD {
    u32 magic;
    u32 allocSize;
    void *raw;
};
static_assert(sizeof(SAL_MEM_HEAD) == 12);

extern "C" {
void *SAL_memAlloc(u32 size, const char *name);
void *SAL_memCalloc(u32 size); // kept for its name
void *SAL_memAlign(u32 size, u32 align, const char *name);
i32 SAL_allocMemFree(void *block);
u32 SAL_memTotalLen();
u32 SAL_memPageSize();                    // kept for its name
u32 **SAL_memArray2D(u32 rows, u32 cols); // kept for its name

/** Inlined where it is called, so that a small copy costs no more than memcpy does. */
inline __attribute__((gnu_inline)) void *SAL_memCpy(void *destination, const void *source,
                                                    u32 length)
{
    return memcpy(destination, source, length);
}
}

namespace dsp {

/** Whether this run keeps lists of its allocations; decided for good by the first question. */
bool keepsMemoryLists();

/** A zeroed record of type T from the tagged heap, or nullptr. */
template <typename T>
T *allocRecord(const char *name)
{
    return static_cast<T *>(SAL_memAlloc(sizeof(T), name));
}

/** Gives a place its block, unless a start that has failed later left it there. */
template <typename T>
bool allocOnce(T *&block, u32 size, const char *name)
{
    if (!block)
        block = static_cast<T *>(SAL_memAlloc(size, name));
    return block;
}

} // namespace dsp
