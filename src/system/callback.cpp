// The one way of events to the host. No lock is held while the host's function runs.
#include "system/callback.h"

#include <atomic>
#include <iterator>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/clock.h"
#include "platform/log.h"
#include "platform/worker.h"
#include "soc/log_service.h"
#include "system/capabilities.h"
#include "system/history.h"

LOG_SOURCE("DSP_VENC", "system_prm");

DSP_DATA_CALLBACK g_pDataCallBackFunc;

namespace {

/** Events on their way to a thread that raises them one after the other. */
class Mailbox {
public:
    void post(const dsp::PostedEvent &event);

private:
    static void *SystemPrm_eventThrMain(void *mailbox);
    std::optional<dsp::PostedEvent> take();

    std::mutex lock_;
    dsp::PostedEvent events_[64] = {};
    u32 first_ = 0;
    u32 count_ = 0;
    dsp::Worker thread_; // begins with the first event
};

Mailbox mailbox;

// An answer to another event may hang, just because a part of the device has failed.
Mailbox errorMailbox;

void Mailbox::post(const dsp::PostedEvent &event)
{
    {
        std::lock_guard guard(lock_);
        if (count_ == std::size(events_)) {
            LOG_WARN("event 0x%x is dropped, the host takes none", event.info.type);
            return;
        }
        events_[(first_ + count_++) % std::size(events_)] = event;
    }
    if (thread_.start(SystemPrm_eventThrMain, this) == 0)
        thread_.wake();
}

void *Mailbox::SystemPrm_eventThrMain(void *arg)
{
    auto &mailbox = *static_cast<Mailbox *>(arg);
    ENTER_THREAD("SystemPrm_eventThrMain");
    while (mailbox.thread_.turn(SAL_WAIT_FOREVER))
        while (auto event = mailbox.take())
            SystemPrm_cbFunProc(&event->info, event->info.size ? event->payload : nullptr,
                                event->info.size);
    return nullptr;
}

std::optional<dsp::PostedEvent> Mailbox::take()
{
    std::lock_guard guard(lock_);
    if (count_ == 0)
        return {};
    u32 first = first_;
    first_ = (first + 1) % std::size(events_);
    count_--;
    return events_[first];
}

thread_local bool isAnswering; // the host's function runs on this thread

/** On how many threads it runs, and whether the way of events is closed: one word for both. */
std::atomic<u32> answering;
constexpr u32 closed = 0x80000000;

constexpr u32 longestWait = 1000; // milliseconds, for answers when the process ends

} // namespace

bool dsp::isInEvent()
{
    return isAnswering;
}

void dsp::callHost(DSP_CB_INFO *info, void *data, u32 size)
{
    const bool wasAnswering = std::exchange(isAnswering, true);
    const u32 newThread = !wasAnswering;
    if (!(answering.fetch_add(newThread) & closed))
        g_pDataCallBackFunc(info, data, size);
    answering -= newThread;
    isAnswering = wasAnswering;
}

void dsp::closeEvents()
{
    answering |= closed;
    const u32 own = isAnswering;
    const u64 end = SAL_getTimeOfJiffies() + longestWait;
    while (answering != (closed | own) && SAL_getTimeOfJiffies() < end)
        SAL_msleep(1);
}

i32 SystemPrm_cbFunProc(DSP_CB_INFO *info, void *data, u32 size)
{
    info->magic = DSP_CB_MAGIC;
    info->size = size;
    if (!g_pDataCallBackFunc) {
        LOG_ERROR("Data Call Back Func Is Null !!!");
        return -1;
    }

    bool isRecorded = info->type != STREAM_ELEMENT_REC_IFRAME_INFO || dsp::recordsKeyFrameEvents();
    if (isRecorded)
        SystemPrm_saveAppcbFunStatus(info, CB_FUNC_RUNNING);
    dsp::countForPrompts(*info);
    dsp::callHost(info, data, size);
    if (isRecorded)
        SystemPrm_saveAppcbFunStatus(info, 0);
    return 0;
}

void dsp::postEvent(const PostedEvent &event)
{
    mailbox.post(event);
}

i32 SystemPrm_cbCacheError(u32)
{
    // A restart may follow: the log must be on its medium before the host hears of the error.
    log4j_msg_write_with_type(2, LOG4J_CONTROL, "DSP", "sync");
    dsp::PostedEvent event = {};
    event.info.type = STREAM_ELEMENT_SYS_ERROR;
    errorMailbox.post(event);
    return 0;
}
