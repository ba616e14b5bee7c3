// The switch of a command group as a table: a row for each code that the group serves.
//
//     constexpr dsp::CommandRow commands[] = {
//         {HOST_CMD_DEC_START, call<Vdec_tskHostDecStart>, "Vdec Start Chn %d Failed !!!"},
//     };
#pragma once

#include <span>

#include "dsp/types.h"
#include "platform/log.h"
#include "system/board_set.h"

namespace dsp {

struct CommandRow {
    u32 cmd;
    i32 (*run)(u32 chan, void *param);
    const char *failure = nullptr; // log line, with channel and code
    bool needsRecord = false;      // fails when the host gives none
};

inline constexpr bool NEEDS_RECORD = true;

struct CommandSwitch {
    LogSource source;
    std::span<const CommandRow> rows;
    const char *received = nullptr;                // log line, with channel and code
    BoardSet refusedBoards = {};                   // they have no sensor
    const char *unknown = "CMD <%x> is ERROR !!!"; // log line, with the code, or NULL
};

/** Refuses the command or runs its row. Answers -1 or the row's result. */
i32 runCommand(const CommandSwitch &group, u32 cmd, u32 chan, void *param);

// A module's handler takes what it needs of channel, stream and parameter record.

inline i32 pass(i32 (*handler)(), u32, u32, void *)
{
    return handler();
}

inline i32 pass(i32 (*handler)(u32), u32 chan, u32, void *)
{
    return handler(chan);
}

inline i32 pass(i32 (*handler)(u32, u32), u32 chan, u32 stream, void *)
{
    return handler(chan, stream);
}

template <typename Record>
i32 pass(i32 (*handler)(Record *), u32, u32, void *param)
{
    return handler(static_cast<Record *>(param));
}

template <typename Record>
i32 pass(i32 (*handler)(u32, Record *), u32 chan, u32, void *param)
{
    return handler(chan, static_cast<Record *>(param));
}

template <typename Record>
i32 pass(i32 (*handler)(u32, u32, Record *), u32 chan, u32 stream, void *param)
{
    return handler(chan, stream, static_cast<Record *>(param));
}

template <auto handler, u32 stream = 0>
i32 call(u32 chan, void *param)
{
    return pass(handler, chan, stream, param);
}

/** For codes without a command that fail without a log line. */
inline i32 refuse(u32, void *)
{
    return -1;
}

} // namespace dsp
