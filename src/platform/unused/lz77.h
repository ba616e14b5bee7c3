// Expands data of a simple LZ77 scheme: a marker byte, chosen for each stream, announces copies of
// what has been written before.
#pragma once

#include <span>

#include "dsp/types.h"

extern "C" {
/** Answers the number of bytes written; out needs room for all of them. */
u32 LZ_Uncompress(const u8 *in, u8 *out, u32 inSize);
}

namespace dsp {

/** LZ_Uncompress with a limit. Ends before the first copy that is malformed or does not fit. */
u32 expandLz(std::span<const u8> in, std::span<u8> out);

} // namespace dsp
