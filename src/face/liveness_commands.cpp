// Host commands for the parameters of the liveness engine.
#include "dsp/face.h"
#include "face/dfr_drv.h"
#include "platform/log.h"
#include "system/command_groups.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "fld_hostcmd");

namespace {

i32 setParameter(u32 chan, const FldKeyParam *prm)
{
    return Dfr_drvSolidSetPrm(chan, prm->key, prm->value) == 0 ? 0 : -1;
}

i32 accept(u32, void *)
{
    return 0;
}

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_FLD_SET_PARAM, dsp::call<setParameter>, "Chn %x Host Cmd %x Failed !!!",
     dsp::NEEDS_RECORD},
    {HOST_CMD_FLD_RESERVED_02, accept},
};

constexpr dsp::CommandSwitch liveness = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: %x !!!",
    .refusedBoards = {123, 127},
};

} // namespace

i32 CmdProc_fldCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(liveness, cmd, chan, param);
}
