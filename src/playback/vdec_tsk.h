// Streams from the host: start-up, host commands, debug commands.
#pragma once

#include <atomic>

#include "dsp/types.h"

constexpr u32 VDEC_MAX_CHN = 4;

enum VDEC_DEC_MODE : u32 {
    VDEC_DEC_MODE_REAL_TIME = 1,
    VDEC_DEC_MODE_FILE = 2,
};

/** What a decode channel plays, as far as others ask for it. */
struct VDEC_DEMUX_OBJ {
    std::atomic<u32> uiDecMode;  // VDEC_DEC_MODE
    std::atomic<u32> streamType; // of the host; 1: pictures of a file are not shown
};

struct VDEC_OBJ_COMMON {
    VDEC_DEMUX_OBJ demux[VDEC_MAX_CHN];
};

extern "C" {
extern VDEC_OBJ_COMMON g_stVdecObjCommon;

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
