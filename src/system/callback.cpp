// The one way of events to the host. No lock is held while the host's function runs.
#include "system/callback.h"

#include <iterator>
#include <mutex>
#include <optional>
#include <utility>

#include "audio/audio_tips.h"
#include "board/soc/log_service.h"
#include "encode/fb_osd.h"
#include "platform/log.h"
#include "platform/worker.h"
#include "system/board_set.h"
#include "system/history.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_VENC", "system_prm");

DSP_DATA_CALLBACK g_pDataCallBackFunc;

namespace {

struct {
    std::mutex lock;
    dsp::PostedEvent events[64];
    u32 first;
    u32 count;
    dsp::Worker thread; // begins with the first event
} posted;

std::optional<dsp::PostedEvent> takePosted()
{
    std::lock_guard guard(posted.lock);
    if (posted.count == 0)
        return {};
    u32 first = posted.first;
    posted.first = (first + 1) % std::size(posted.events);
    posted.count--;
    return posted.events[first];
}

void *SystemPrm_eventThrMain(void *)
{
    ENTER_THREAD("SystemPrm_eventThrMain");
    while (posted.thread.turn(SAL_WAIT_FOREVER))
        while (auto event = takePosted())
            SystemPrm_cbFunProc(&event->info, event->info.size ? event->payload : nullptr,
                                event->info.size);
    return nullptr;
}

thread_local bool isAnswering; // the host's function runs on this thread

} // namespace

bool dsp::isInEvent()
{
    return isAnswering;
}

void dsp::callHost(DSP_CB_INFO *info, void *data, u32 size)
{
    bool wasAnswering = std::exchange(isAnswering, true);
    g_pDataCallBackFunc(info, data, size);
    isAnswering = wasAnswering;
}

i32 SystemPrm_cbFunProc(DSP_CB_INFO *info, void *data, u32 size)
{
    info->magic = DSP_CB_MAGIC;
    info->size = size;
    if (!g_pDataCallBackFunc) {
        LOG_ERROR("Data Call Back Func Is Null !!!");
        return -1;
    }

    // On these boards key frames would push all other events out of the history.
    constexpr dsp::BoardSet boards = {123, 124};
    bool isRecorded = info->type != STREAM_ELEMENT_REC_IFRAME_INFO ||
                      !boards.contains(SystemPrm_getDevBoardType());
    if (isRecorded)
        SystemPrm_saveAppcbFunStatus(info, CB_FUNC_RUNNING);
    Audio_drvProcTipsGetCbInfo(info);
    dsp::callHost(info, data, size);
    FbOsdGetCbFuncInfo(data, info->type);
    if (isRecorded)
        SystemPrm_saveAppcbFunStatus(info, 0);
    return 0;
}

void dsp::postEvent(const PostedEvent &event)
{
    {
        std::lock_guard guard(posted.lock);
        if (posted.count == std::size(posted.events)) {
            LOG_WARN("event 0x%x is dropped, the host takes none", event.info.type);
            return;
        }
        posted.events[(posted.first + posted.count++) % std::size(posted.events)] = event;
    }
    if (posted.thread.start(SystemPrm_eventThrMain, nullptr) == 0)
        posted.thread.wake();
}

i32 SystemPrm_cbCacheError(u32)
{
    // A restart may follow: the log must be on its medium before the host hears of the error.
    log4j_msg_write_with_type(2, LOG4J_CONTROL, "DSP", "sync");
    dsp::PostedEvent event = {};
    event.info.type = STREAM_ELEMENT_SYS_ERROR;
    dsp::postEvent(event);
    return 0;
}
