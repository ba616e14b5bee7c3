// Motion detection: start-up, host commands, debug commands.
#pragma once

#include "dsp/analytics.h"

extern "C" {
i32 Md_tskInit();
i32 Md_CmdStart(u32 chan, u32 reserved);
i32 Md_CmdStop(u32 chan, u32 reserved);
i32 Md_CmdSetPrm(u32 chan, const MD_PARAM *prm);
i32 Debug_mdSetLevel(u32 chan, u32 level); // kept for its name

i32 Md_drvProcProcess(char *text);
void Md_drvHelpInfo();
/** Kept for its name. */
i32 Md_drvStatusInfoToFile(i32 result); // the status dump has nothing about motion
const char *Md_tskGetFuncitonList();
}

namespace dsp {

/** What looks for motion: the motion library or the sensor. */
struct MdEngine {
    const char *name;
    i32 (*start)(u32 chan);
    i32 (*stop)(u32 chan);
    i32 (*setPrm)(u32 chan, const MD_PARAM *prm);
};

/** The one that the board uses. */
const MdEngine &mdEngine();

} // namespace dsp
