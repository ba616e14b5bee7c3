// Runs debug commands through the table of their module, under whose name it logs.
#include "system/shell_table.h"

#include <strings.h>

#include <algorithm>

i32 dsp::runShellCommand(const ShellTable &shell, char *text)
{
    const LogSource &logSource = shell.source;
    if (!text) {
        LOG_ERROR("%s", shell.noText);
        return -1;
    }
    const ShellWords words(text);
    if (words.count() == 0 && shell.noWords) {
        LOG_ERROR("%s", shell.noWords);
        return -1;
    }
    auto row = std::ranges::find_if(shell.rows, [&](const ShellRow &row) {
        return row.run && strcasecmp(row.keyword, words.text(0)) == 0;
    });
    if (row == shell.rows.end()) {
        if (!shell.unknown)
            return 0;
        LOG_AT(shell.unknownLevel, "%s", shell.unknown);
        return -1;
    }
    if (words.count() < row->words) {
        if (row->usage)
            LOG_ERROR(row->usage, words.text(1, nullptr), words.text(2, nullptr),
                      words.text(3, nullptr), words.text(4, nullptr));
        return -1;
    }
    isReporting = true;
    i32 result = row->run(words);
    isReporting = false;
    if (result != 0 && row->failure)
        LOG_ERROR(row->failure, words.number(1), words.number(2), words.number(3));
    return result;
}

void dsp::printShellHelp(const ShellTable &shell)
{
    for (const ShellRow &row : shell.rows)
        if (row.help)
            LOG_TABLE("%s", row.help);
}
