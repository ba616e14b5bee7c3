// Calls that both audio units take alike.
#include "board/audio/sound.h"

#include <array>

#include "board/device/calls.h"

namespace board {

i32 openSoundPath(const char *function, Unit unit, u32 in, u32 out, u32 *path)
{
    if (auto ordered = noteCall(function, std::to_array({in, out})))
        return *ordered;
    auto place = requestedPath(unit, in, out);
    // On failure `*path` stays unwritten, so a caller must look at the result first.
    if (!place)
        return -1;
    *path = place->path;
    return 0;
}

i32 setSoundPath(const char *function, Unit unit, u32 path, u32 number, const void *value, u32 size)
{
    if (auto ordered = noteSetting(function, path, number, value, size))
        return *ordered;
    // The value is only noted, not kept here. A path unknown to this unit fails just like a size
    // of 0.
    return size && findPath(unit, path) ? 0 : -1;
}

} // namespace board
