#include "tests/support/log.h"

#include <algorithm>

#include "board/device/control.h"

u32 test::logged(std::string_view text)
{
    auto lines = board::logLines();
    return std::count_if(lines.begin(), lines.end(), [text](const std::string &line) {
        return line.find(text) != std::string::npos;
    });
}
