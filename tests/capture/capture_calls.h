// What the capture unit was asked to do.
#pragma once

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "board/device/control.h"

using Lines = std::vector<std::string>;

/** The calls into the capture unit, such as "set 8 60000001" with the record's words behind it. */
inline Lines captureCalls()
{
    Lines lines;
    for (const board::Call &call : board::calls()) {
        if (!call.function.starts_with("hd_videocap_"))
            continue;
        std::string line = call.function.substr(strlen("hd_videocap_"));
        for (size_t offset = 0; offset < call.argument.size(); offset += sizeof(u32)) {
            char word[16];
            snprintf(word, sizeof(word), " %x", call.word(offset));
            line += word;
        }
        while (line.ends_with(" 0")) // the rest of a record
            line.resize(line.size() - 2);
        lines.push_back(line);
    }
    return lines;
}
