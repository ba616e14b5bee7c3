// Streams from the host: start-up, host commands, debug commands.
#pragma once

#include "dsp/types.h"

struct CIPHER_DEC_START_PRM;

extern "C" {
i32 Vdec_tskModuleInit();

i32 Vdec_tskHostDecStart(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStop(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransPack(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecAttri(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecJpeg(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecTransToEnc(u32 chan, u32 reserved, void *prm);
i32 Vdec_tskHostDecStreamType(u32 chan, u32 reserved, void *prm);

// For encryption on board 107, whose input is a stream of the host.
i32 Vdec_tskModuleCreate(u32 chan, CIPHER_DEC_START_PRM *cipherPrm);
i32 Vdec_tskEncryptCtrl(u32 chan, u32 on); // frames go to the encryption channel of this number
i32 Vdec_tskDemuxCtrl(u32 chan, u32 run);
i32 Vdec_tskDemuxreset(u32 chan);

i32 Vdec_drvProcProcess(char *text);
void Vdec_drvHelpInfo();
const char *Vdec_tskGetFuncitonList();
}
