// The start of the SoC's units, in the order that the library keeps.
#include "soc/start.h"

#include <atomic>

#include "board/device/calls.h"
#include "board/memory/clock.h"
#include "board/memory/paths.h"
#include "soc/memory.h"

namespace board {
namespace {

// One bit for each Unit, at the place of its enum value. Atomic, so that inits on several threads
// don't lose each other's bits.
std::atomic<u32> startedUnits = 0;

i32 start(const char *function, Unit unit)
{
    // A refused init returns before the bit is set, so requestedPath goes on answering nothing for
    // this unit.
    if (auto refused = noteCall(function))
        return *refused;
    startedUnits |= 1U << u32(unit);
    return 0;
}

} // namespace

bool isStarted(Unit unit)
{
    // The shift binds before the `&`: for Encoder, whose value is 3, bit 3 moves to the lowest
    // place and is tested there.
    return startedUnits >> u32(unit) & 1;
}

} // namespace board

using namespace board;

i32 hd_common_init(u32 mode)
{
    return noteCall("hd_common_init", mode).value_or(0);
}

i32 hd_common_sysconfig(u32 a, u32 b, u32 c, u32 d)
{
    const u32 words[] = {a, b, c, d};
    return noteCall("hd_common_sysconfig", words).value_or(0);
}

i32 hd_common_uninit()
{
    return noteCall("hd_common_uninit").value_or(0);
}

// Other threads still run until the process ends: their memory stays.
i32 hd_common_mem_uninit()
{
    return noteCall("hd_common_mem_uninit").value_or(0);
}

i32 hd_videocap_init()
{
    return start("hd_videocap_init", Unit::Capture);
}

i32 hd_videoproc_init()
{
    return start("hd_videoproc_init", Unit::Processing);
}

i32 hd_videoproc_uninit()
{
    // A refused call leaves the waits alone. The unit's bit stays set in either case, so isStarted
    // keeps its answer.
    if (auto refused = noteCall("hd_videoproc_uninit"))
        return *refused;
    endWaits();
    return 0;
}

i32 hd_videoenc_init()
{
    return start("hd_videoenc_init", Unit::Encoder);
}

i32 hd_videoout_init()
{
    return start("hd_videoout_init", Unit::Display);
}

i32 hd_gfx_init()
{
    // The graphics engine has no Unit, so its init is noted without setting a bit.
    return noteCall("hd_gfx_init").value_or(0);
}

i32 hd_videodec_init()
{
    return start("hd_videodec_init", Unit::Decoder);
}

i32 hd_audioout_init()
{
    return start("hd_audioout_init", Unit::AudioOutput);
}

i32 hd_audiocap_init()
{
    return start("hd_audiocap_init", Unit::AudioCapture);
}
