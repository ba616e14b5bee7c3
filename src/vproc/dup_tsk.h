// Frame distribution: one object for each camera, whose pictures it gives to many consumers.
#pragma once

#include "dsp/types.h"

extern "C" {
/** Creates each camera's capture object and the distribution of its pictures. */
i32 DUP_tskInit();
i32 DUP_setInMirror(u32 idx, u32 mirror);

i32 Dup_drvProcProcess(char *text);
void Dup_drvHelpInfo();
const char *Dup_tskGetFuncitonList();
}
