// Streams from the host: start-up, host commands, debug commands.
#pragma once

#include "dsp/types.h"

extern "C" {
i32 Vdec_tskModuleInit();

i32 Vdec_tskHostDecStart(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStop(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransPack(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecAttri(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecJpeg(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransToEnc(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStreamType(u32 chan, u32 reserved, void *prm);

i32 Vdec_drvProcProcess(char *text);
void Vdec_drvHelpInfo();
const char *Vdec_tskGetFuncitonList();
}
