// Turning over a thermal picture against a plain copy of it.
#include <cstring>
#include <vector>

#include "bench/bench.h"
#include "display/sources/disp_thermo_drv.h"

// Times dsp::mirrorPicture on an NV12 picture of 640 * 512 * 3 / 2 = 491,520 bytes against memcpy
// into the same target. One timed call does the job twenty times, so compare gets that number too
// and divides by it.
BENCH(ThermalMirror)
{
    constexpr u32 width = 640, height = 512, times = 20;
    const std::vector<u8> picture(width * height * 3 / 2, 100);
    std::vector<u8> mirrored(picture.size());
    SAL_FRAME_BUF frame = {};
    frame.virAddr[0] = mirrored.data();
    dsp::layOutNv12(frame, width, height, width);
    bench::compare(
        "mirror of a thermal picture, 640 x 512",
        [&] {
            for (u32 i = 0; i < times; i++)
                dsp::mirrorPicture(frame, picture.data(), width, height);
        },
        "memcpy",
        [&] {
            for (u32 i = 0; i < times; i++)
                memcpy(mirrored.data(), picture.data(), picture.size());
        },
        times);
}
