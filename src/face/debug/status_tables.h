// What the debug shell shows of the face pipeline. Its part of the status dump stands beside these
// tables, too (dfr_shell.h).
#pragma once

extern "C" {
void Dfr_drvStatusInfo();
void Dfr_drvLivenessInfo();
void Dfr_drvVersionInfo();
void Dfr_drvOldDebugFuncInfo(); // the module's counters in the status record

void Dfr_drvBuffStatus(); // as error lines, which the log service keeps
}
