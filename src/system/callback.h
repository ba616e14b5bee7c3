// Events on their way to the host's data callback. Sent by every module.
//
//     DSP_CB_INFO info = {.channel = chan, .type = STREAM_ELEMENT_MD_RESULT};
//     SystemPrm_cbFunProc(&info, &result, sizeof(result));
//
// The host may answer with any command. So whoever raises an event holds no lock that a command
// takes, and is no thread for which a command waits; from such a place it is posted.
#pragma once

#include <cstring>
#include <type_traits>

#include "dsp/dsp.h"

extern "C" {
/** The host's function; called through dsp::callHost. */
extern DSP_DATA_CALLBACK g_pDataCallBackFunc;

/** Returns when the host has consumed the data: 0, or -1 without a callback. */
i32 SystemPrm_cbFunProc(DSP_CB_INFO *info, void *data, u32 size);

/**
 * Reports an error of the SoC or of an engine from which only a restart helps. It is posted: who
 * finds such an error may hold any lock, or be the engine's own thread.
 */
i32 SystemPrm_cbCacheError(u32 ignored);
}

namespace dsp {

/** An event that another thread is to raise. */
struct PostedEvent {
    DSP_CB_INFO info; // with the payload's size
    u8 payload[160];
};

/** Never waits for the host: events that it leaves too long are dropped, and that is logged. */
void postEvent(const PostedEvent &event);

template <typename Payload>
void postEvent(const DSP_CB_INFO &info, const Payload &payload)
{
    static_assert(std::is_trivially_copyable_v<Payload>);
    static_assert(sizeof(payload) <= sizeof(PostedEvent::payload));
    PostedEvent event = {info, {}};
    event.info.size = sizeof(payload);
    memcpy(event.payload, &payload, sizeof(payload));
    postEvent(event);
}

/** Calls the host's function and nothing else. Beside SystemPrm_cbFunProc, only speech does. */
void callHost(DSP_CB_INFO *info, void *data, u32 size);

/** Spoken prompts count the events on their way to the host; entry/links.cpp tells them. */
void countForPrompts(const DSP_CB_INFO &info);

/** Whether the host's function has called: it answers an event with a command. */
bool isInEvent();

/**
 * For the end of the process, which destroys what the host's function uses: the host is called no
 * more. Returns when it has answered the events of all other threads, or after a second.
 */
void closeEvents();

} // namespace dsp
