// The whole library on a chosen board, as a host has it after HOST_CMD_DSP_INIT.
#pragma once

#include "board/control.h"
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
