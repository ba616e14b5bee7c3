// How long the library has asked the processing unit to wait for pictures: on a busy machine it
// takes longer, but never asks for more. As on a device, the host's function takes the place of the
// board's: one file of a test program includes this.
#pragma once

#include <dlfcn.h>

#include <atomic>

#include "soc/processing.h"

namespace test {

inline std::atomic<u64> askedWaitMs;

} // namespace test

i32 hd_videoproc_pull_out_buf(u32 path, SOC_VIDEO_FRAME *frame, i32 milliseconds)
{
    static const auto board = reinterpret_cast<decltype(&hd_videoproc_pull_out_buf)>(
        dlsym(RTLD_NEXT, "hd_videoproc_pull_out_buf"));
    test::askedWaitMs += static_cast<u32>(milliseconds); // for good: a negative time
    return board(path, frame, milliseconds);
}
