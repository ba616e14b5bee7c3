// Image fusion for the host: start-up and its command.
#include "vproc/eif_tsk.h"

#include "dsp/fusion.h"
#include "platform/log.h"
#include "system/command_table.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP", "eif_tsk");

namespace {

struct EIF_TSK {
    std::mutex lock;
    u32 createdCount;
    EIF_MOD_PRM *handle;
};

EIF_TSK task;

i32 FUN_HOST_CMD_EIF_SET_PARAM(u32, const EIF_SET_PARAM *prm)
{
    {
        // The lock makes the test and the creation one step, so two commands at once cannot both
        // create the channel. It is let go before Eif_drvSetPrm() and does not put two settings in
        // order.
        std::lock_guard guard(task.lock);
        if (!task.handle) {
            if (EIF_askCreateChan(0, &task.handle) != 0) {
                LOG_ERROR(" ");
                return -1;
            }
            // Counted only after a creation that succeeded; a failed one answers -1, and the next
            // command tries again if the handle is still null.
            task.createdCount++;
        }
    }
    return Eif_drvSetPrm(0, prm);
}

constexpr dsp::CommandRow commands[] = {
    {0x800C0000, dsp::refuse},
    {HOST_CMD_EIF_SET_PARAM, dsp::call<FUN_HOST_CMD_EIF_SET_PARAM>, nullptr, dsp::NEEDS_RECORD},
};

constexpr dsp::CommandSwitch fusion = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: 0x%x !!!",
    .refusedBoards = {107, 123, 127},
};

} // namespace

i32 Eif_tskInit()
{
    Eif_drvInit();
    return 0;
}

i32 CmdProc_eifCmdProc(u32 cmd, u32 chan, void *prm)
{
    return dsp::runCommand(fusion, cmd, chan, prm);
}
