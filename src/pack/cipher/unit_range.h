// Which bytes of a video unit travel enciphered: whole blocks from its header on, up to a limit.
#pragma once

#include <span>

#include "dsp/types.h"

namespace dsp {

/** For encryption: from the first slice or parameter set on. Empty when it is too short. */
std::span<u8> rangeToEncipher(std::span<u8> unit);

/** For decryption: right behind the start code, since the header cannot be read. */
std::span<u8> rangeToDecipher(std::span<u8> unit);

} // namespace dsp
