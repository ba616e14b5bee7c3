// The whole library on a chosen board, as a host has it after HOST_CMD_DSP_INIT.
#pragma once

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "board/device/control.h"
#include "dsp/capture.h"
#include "dsp/dsp.h"
#include "dsp/system.h"

inline i32 command(u32 cmd, u32 chan = 0, void *prm = nullptr)
{
    return SendCmdToDsp(cmd, chan, 0, prm);
}

/** Sends a command with its record. */
template <typename Record>
i32 commandWith(u32 cmd, u32 chan, Record record)
{
    return SendCmdToDsp(cmd, chan, 0, &record);
}

inline i32 startBoard(u32 boardType, DSP_DATA_CALLBACK callback = nullptr)
{
    board::chooseBoard(boardType);
    DSP_INIT_PARA *para = nullptr;
    if (InitDspSys(&para, callback) != 0)
        return -1;
    return command(HOST_CMD_DSP_INIT);
}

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
