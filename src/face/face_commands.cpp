// Host commands for faces. Their module serves the codes itself.
#include "face/dfr_tsk.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/command_groups.h"

LOG_SOURCE("DSP", "dfr_hostcmd");

i32 CmdProc_dfrCmdProc(u32 cmd, u32 chan, void *param)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, cmd);
    if (!dsp::takesFaceCommands()) {
        LOG_ERROR("sensor num is 0!");
        return -1;
    }
    return Dfr_tskCmdProc(chan, cmd, param);
}
