// Runs host commands through the table of their group. Called by the groups' switches, under
// whose file names it logs.
#include "system/command_table.h"

#include <algorithm>

#include "system/init_para.h"

i32 dsp::runCommand(const CommandSwitch &group, u32 cmd, u32 chan, void *param)
{
    const LogSource &logSource = group.source;
    if (group.received)
        LOG_INFO(group.received, chan, cmd);
    if (group.refusedBoards.contains(SystemPrm_getDevBoardType())) {
        LOG_ERROR("sensor num is 0!");
        return -1;
    }
    auto row = std::ranges::find(group.rows, cmd, &CommandRow::cmd);
    if (row == group.rows.end()) {
        if (group.unknown)
            LOG_ERROR(group.unknown, cmd);
        return -1;
    }
    i32 result = row->needsRecord && !param ? -1 : row->run(chan, param);
    if (result != 0 && row->failure)
        LOG_ERROR(row->failure, chan, cmd);
    return result;
}
