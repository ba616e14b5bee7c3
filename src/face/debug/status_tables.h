// What the debug shell and the status dump show of the face pipeline.
#pragma once

#include <cstdio>

extern "C" {
void Dfr_drvStatusInfo();
void Dfr_drvLivenessInfo();
void Dfr_drvVersionInfo();
void Dfr_drvOldDebugFuncInfo(); // the module's counters in the status record

void Dfr_drvBuffStatus(); // as error lines, which the log service keeps
void Dfr_drvBuffStatusTofile(FILE *file);
}
