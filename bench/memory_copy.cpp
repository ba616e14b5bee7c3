// SAL_memCpy against memcpy: a small record, a stream packet and a 1920 x 1080 picture.
#include <cstdio>
#include <cstring>
#include <vector>

#include "bench/bench.h"
#include "platform/heap.h"

/** The compiler must take a copy for read, else it may leave it out. */
static void keep()
{
    asm volatile("" ::: "memory");
}

BENCH(MemoryCopy)
{
    for (u32 size : {64U, 1400U, 1920U * 1080 * 3 / 2}) {
        std::vector<u8> source(size, 1);
        std::vector<u8> destination(size);
        char subject[64];
        snprintf(subject, sizeof(subject), "SAL_memCpy, %u bytes", size);
        bench::compare(
            subject,
            [&] {
                SAL_memCpy(destination.data(), source.data(), size);
                keep();
            },
            "memcpy",
            [&] {
                memcpy(destination.data(), source.data(), size);
                keep();
            });
    }
}
