// The board's record of calls, kept by every simulated function.
//
//     if (auto refused = noteCall("hd_gfx_scale", *scale))
//         return *refused;
#pragma once

#include <errno.h>

#include <optional>
#include <span>

#include "dsp/types.h"

namespace board {

/** Records a call; answers the result that a test has ordered for it, if any. */
std::optional<i32> noteCall(const char *function, std::span<const u8> argument);

template <typename T>
std::optional<i32> noteCall(const char *function, const T &argument)
{
    return noteCall(function, std::span(reinterpret_cast<const u8 *>(&argument), sizeof(argument)));
}

inline std::optional<i32> noteCall(const char *function)
{
    return noteCall(function, std::span<const u8>());
}

/**
 * Records a call with a numbered setting as {item, argument}. A failure can be ordered for the
 * function, and for one item alone as "function item".
 */
std::optional<i32> noteItem(const char *function, u32 item, std::span<const u8> argument);

/** The same for a record of a path, as {parameter, path, record}. */
std::optional<i32> noteSetting(const char *function, u32 path, u32 parameter, const void *record,
                               u32 size);

/** For calls that come with every frame or oftener: counts without a copy. */
std::optional<i32> countCall(const char *function);

/** The same with an item of its own, for which alone a failure can be ordered, too. */
std::optional<i32> countItem(const char *function, u32 item);

/** Answers as the C library does: -1, and why in errno. An ordered failure may leave that open. */
inline int failWith(int error)
{
    errno = error > 0 ? error : EIO;
    return -1;
}

} // namespace board
