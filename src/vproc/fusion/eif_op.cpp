// Image fusion as a channel of other modules, with the operations that all channels have. No frame
// moves through it: consumers take the newest one.
#include "platform/log.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP_EIF", "eif_drv");

namespace {

bool areGiven(const EIF_CHAN_HANDLE *handle, const SAL_FRAME_BUF *buffer)
{
    const char *missing = !handle              ? "pChanHandle is NULL ptr !!!"
                          : !buffer            ? "pBuffer is NULL !!!"
                          : !handle->pstModPrm ? "pstModPrm is NULL ptr !!!"
                                               : nullptr;
    if (missing)
        LOG_ERROR("%s", missing);
    return !missing;
}

} // namespace

i32 Eif_opGetBlit(EIF_CHAN_HANDLE *handle, SAL_FRAME_BUF *buffer)
{
    if (!areGiven(handle, buffer))
        return -1;
    if (!handle->pstModPrm->runFlag) {
        LOG_WARN("Eif not start yet !!!");
        return -1;
    }
    return 0;
}

i32 Eif_opPutBlit(EIF_CHAN_HANDLE *handle, SAL_FRAME_BUF *buffer)
{
    return areGiven(handle, buffer) ? 0 : -1;
}

i32 EIF_askDeleteChan(EIF_ASK_PRM *request)
{
    if (!request) {
        LOG_ERROR(" ");
        return -1;
    }
    request->chan = 0;
    LOG_INFO("eif del mod %d chn %d", request->modId, 0);
    return 0;
}

i32 Eif_drvVersionInfo(u32 word)
{
    auto bits = [word](u32 first, u32 count) { return word >> first & ((1U << count) - 1); };
    LOG_WARN("eif version :%02d.%02d.%02d %02d-%02d-%02d", bits(26, 6), bits(21, 5), bits(16, 5),
             bits(9, 7), bits(5, 3), bits(0, 5));
    return 0;
}

i32 Eif_drvDestroy()
{
    return 0;
}
