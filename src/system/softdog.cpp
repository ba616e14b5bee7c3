// The watchdog's table of tasks and its supervision pass, which runs on the host's thread.
#include "system/softdog.h"

#include <cstring>
#include <iterator>
#include <mutex>

#include "dsp/dsp.h"
#include "platform/log.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "softdog");

namespace {

constexpr u32 firstTaskId = 236;

struct Slot {
    bool inUse;
    SOFTDOG_TASK task;
};

std::mutex slotLock;
Slot slots[16];

} // namespace

i32 SoftDog_tskRegister(SOFTDOG_TASK *task)
{
    if (!task) {
        LOG_ERROR("pstTskIn is NULL !");
        return -1;
    }
    if (!task->getTskStatus || !task->tskReset) {
        LOG_ERROR("getTskStatus or tskReset is NULL !");
        return -1;
    }
    std::lock_guard guard(slotLock);
    for (u32 i = 0; i < std::size(slots); i++) {
        if (slots[i].inUse)
            continue;
        task->taskId = firstTaskId + i;
        slots[i] = {true, *task};
        char *name = slots[i].task.name;
        name[sizeof(task->name) - 1] = '\0';
        if (!name[0]) {
            LOG_WARN("tskName use default !");
            strcpy(name, "unKonw");
        }
        LOG_INFO("softdog tsk register succss i:%d!", i);
        return 0;
    }
    LOG_ERROR("softdog tsk is full !");
    return -1;
}

i32 SoftDog_tskUnRegister(u32 taskId)
{
    std::lock_guard guard(slotLock);
    u32 index = taskId - firstTaskId;
    if (index >= std::size(slots) || !slots[index].inUse) {
        LOG_ERROR("softdog tskId %d is not find !", taskId);
        return -1;
    }
    slots[index].inUse = false;
    LOG_INFO("softdog tsk unregister succss i:%d!", index);
    return 0;
}

i32 SoftDog_tskProc()
{
    for (Slot &slot : slots) {
        // Probes and resets may take long and may register tasks: they run without the lock.
        SOFTDOG_TASK task;
        {
            std::lock_guard guard(slotLock);
            if (!slot.inUse)
                continue;
            task = slot.task;
        }
        SOFTDOG_STATUS status = {};
        status.taskId = task.taskId;
        u32 answer = task.getTskStatus(&status);
        if (answer == SOFTDOG_RESET || answer == SOFTDOG_ALARM)
            SoftDog_tskCallback(&status);
        if (answer == SOFTDOG_RESET)
            task.tskReset();
    }
    return 0;
}

i32 SoftDog_tskCallback(const SOFTDOG_STATUS *status)
{
    if (!status) {
        LOG_ERROR("pstTskOut is NULL !");
        return -1;
    }
    LOG_INFO("softdog callback buffSize %d !", status->length);
    LOG_INFO("softdog callback pstBuff  %.*s !", int(sizeof(status->text)), status->text);
    DSP_CB_INFO info = {};
    info.type = STREAM_ELEMENT_SOFTDOG_ALARM;
    SystemPrm_cbFunProc(&info, nullptr, 0);
    return 0;
}
