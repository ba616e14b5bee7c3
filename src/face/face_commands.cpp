// Host commands for faces. Their module serves the codes itself.
#include "face/dfr_tsk.h"
#include "platform/log.h"
#include "system/board_set.h"
#include "system/command_groups.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "dfr_hostcmd");

namespace {

constexpr dsp::BoardSet boardsWithoutCamera = {123, 127};

} // namespace

i32 CmdProc_dfrCmdProc(u32 cmd, u32 chan, void *param)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, cmd);
    if (boardsWithoutCamera.contains(SystemPrm_getDevBoardType())) {
        LOG_ERROR("sensor num is 0!");
        return -1;
    }
    return Dfr_tskCmdProc(chan, cmd, param);
}
