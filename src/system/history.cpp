// The histories of host commands and events. Repetitions in a row share one entry.
#include "system/history.h"

#include <atomic>
#include <mutex>

#include "platform/clock.h"
#include "platform/heap.h"

namespace {

// Created with the first entry.
std::atomic<APP_HOST_CMD_INFO *> hostCmds;
std::atomic<APP_CB_FUNC_INFO *> cbFuncs;

/** NULL when there is no memory. */
template <typename History>
History *openHistory(std::atomic<History *> &slot)
{
    if (slot)
        return slot;
    static std::mutex creation;
    std::lock_guard guard(creation);
    if (!slot) {
        auto *history = dsp::allocRecord<History>("System");
        if (history && SAL_mutexCreate(SAL_MUTEX_NORMAL, &history->lock) != 0) {
            SAL_allocMemFree(history);
            history = nullptr;
        }
        slot = history;
    }
    return slot;
}

template <typename Entry>
Entry *newestEntry(APP_HISTORY<Entry> &history)
{
    return history.wIdx > 0 ? &history.entries[history.wIdx - 1] : nullptr;
}

template <typename Entry>
Entry *addEntry(APP_HISTORY<Entry> &history)
{
    if (history.wIdx == HISTORY_LENGTH) {
        history.wIdx = 0;
        history.wrapped = 1;
    }
    Entry *entry = &history.entries[history.wIdx++];
    *entry = {};
    return entry;
}

/** Calls may run at once: an end belongs to the newest entry that still waits for it. */
template <typename Entry, typename IsWaiting>
Entry *findNewest(APP_HISTORY<Entry> &history, IsWaiting isWaiting)
{
    for (u32 age = 1; age <= HISTORY_LENGTH; age++) {
        Entry &entry = history.entries[(history.wIdx + HISTORY_LENGTH - age) % HISTORY_LENGTH];
        if (isWaiting(entry))
            return &entry;
    }
    return nullptr;
}

} // namespace

void SystemPrm_saveAppHostCmd(u32 cmd, u32 chan, u32 result)
{
    APP_HOST_CMD_INFO *history = openHistory(hostCmds);
    if (!history)
        return;
    dsp::MutexGuard guard(history->lock);
    if (result != HOST_CMD_RUNNING) {
        HOST_CMD_ENTRY *entry = findNewest(*history, [&](const HOST_CMD_ENTRY &known) {
            return known.cmd == cmd && known.channel == chan && known.result == HOST_CMD_RUNNING;
        });
        if (entry) {
            entry->result = result;
            SAL_getDateTime(&entry->endTime);
        }
        return;
    }

    HOST_CMD_ENTRY *entry = newestEntry(*history);
    bool runsElsewhere = entry && entry->result == HOST_CMD_RUNNING && entry->channel != chan;
    if (entry && entry->cmd == cmd && !runsElsewhere)
        entry->repeatCount++;
    else
        entry = addEntry(*history);
    entry->cmd = cmd;
    entry->channel = chan;
    entry->result = HOST_CMD_RUNNING;
    SAL_getDateTime(&entry->beginTime);
}

void SystemPrm_saveAppcbFunStatus(const DSP_CB_INFO *info, u32 status)
{
    APP_CB_FUNC_INFO *history = openHistory(cbFuncs);
    if (!history)
        return;
    dsp::MutexGuard guard(history->lock);
    if (status != CB_FUNC_RUNNING) {
        CB_FUNC_ENTRY *entry = findNewest(*history, [&](const CB_FUNC_ENTRY &known) {
            return known.type == info->type && known.status == CB_FUNC_RUNNING;
        });
        if (entry)
            entry->status = status;
        return;
    }

    CB_FUNC_ENTRY *entry = newestEntry(*history);
    if (entry && entry->type == info->type)
        entry->repeatCount++;
    else
        entry = addEntry(*history);
    entry->channel = info->channel;
    entry->type = info->type;
    entry->size = info->size;
    entry->status = CB_FUNC_RUNNING;
    SAL_getDateTime(&entry->time);
}

APP_HOST_CMD_INFO *SystemPrm_getAppHostCmd()
{
    return hostCmds;
}

APP_CB_FUNC_INFO *SystemPrm_getAppCbFunc()
{
    return cbFuncs;
}
