// The library's ends of the talk-back, re-pack and broadcast rings. The ends for the host's use
// are declared in dsp/dsp.h.
#pragma once

#include "dsp/dsp.h"
#include "system/stream_pools.h"

extern "C" {
// Talk-back passes two frames (320 bytes) at a time; the channel is ignored.
i32 SystemPrm_readTalkBackPool(u32 chan, void *buf, u32 *size);
i32 SystemPrm_writeTalkBackPool(u32 chan, const void *buf, u32 len);

i32 SystemPrm_writeToIpcPool(u32 chan, u32 ignored, const NET_POOL_WRITE *request);

/** How many such pairs of frames the host has written that were not read. */
u32 SystemPrm_countTalkBackPool();

/** The next unread span of at most 4,096 bytes. */
i32 SystemPrm_readBroadcastSharedPool(u32 chan, u8 **addr, u32 *size);
}

namespace dsp {

/** How much the library can write without touching what the ring's reader still needs. */
u32 roomInRing(SHARE_RING_INFO &ring);

} // namespace dsp
