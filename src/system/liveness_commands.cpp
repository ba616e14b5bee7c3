// Host commands for the parameters of the liveness engine.
#include "dsp/face.h"
#include "face/dfr_drv.h"
#include "platform/log.h"
#include "system/board_set.h"
#include "system/command_groups.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "fld_hostcmd");

namespace {

constexpr dsp::BoardSet boardsWithoutCamera = {123, 127};

} // namespace

i32 CmdProc_fldCmdProc(u32 cmd, u32 chan, void *param)
{
    LOG_INFO("Chn: %d cmd: %x !!!", chan, cmd);
    if (boardsWithoutCamera.contains(SystemPrm_getDevBoardType())) {
        LOG_ERROR("sensor num is 0!");
        return -1;
    }
    switch (cmd) {
    case HOST_CMD_FLD_SET_PARAM: {
        auto *prm = static_cast<const FldKeyParam *>(param);
        if (!prm || Dfr_drvSolidSetPrm(chan, prm->key, prm->value) != 0) {
            LOG_ERROR("Chn %x Host Cmd %x Failed !!!", chan, cmd);
            return -1;
        }
        return 0;
    }
    case HOST_CMD_FLD_RESERVED_02:
        return 0;
    default:
        LOG_ERROR("CMD <%x> is ERROR !!!", cmd);
        return -1;
    }
}
