// Runs host commands through the table of their group. Called by the groups' switches, under
// whose file names it logs.
#include "system/command_table.h"

#include <algorithm>

#include "system/init_para.h"

i32 dsp::runCommand(const CommandSwitch &group, u32 cmd, u32 chan, void *param)
{
    const LogSource &logSource = group.source;
    const bool isRefused = group.refusedBoards.contains(SystemPrm_getDevBoardType());
    auto row = std::ranges::find(group.rows, cmd, &CommandRow::cmd);
    const bool isKnown = row != group.rows.end();
    i32 result = -1;
    if (!isRefused && isKnown && (param || !row->needsRecord))
        result = row->run(chan, param);

    // Only now: a serial console takes 9 ms for a line, in which the stop of another thread would
    // overtake a start that has no lock yet.
    if (group.received)
        LOG_INFO(group.received, chan, cmd);
    if (isRefused)
        LOG_ERROR("sensor num is 0!");
    else if (isKnown && result != 0 && row->failure)
        LOG_ERROR(row->failure, chan, cmd);
    else if (!isKnown && group.unknown)
        LOG_ERROR(group.unknown, cmd);
    return result;
}
