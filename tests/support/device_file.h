// Files that the library has written on the device.
#pragma once

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "board/device/control.h"
#include "dsp/types.h"

namespace test {

/** Empty when there is none. */
template <typename Bytes = std::vector<u8>>
Bytes readFile(const std::string &devicePath)
{
    std::ifstream file(board::machinePath(devicePath), std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

} // namespace test
