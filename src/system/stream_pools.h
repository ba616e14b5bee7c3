// Writers of the network and record pools: every packed frame and packet leaves the library here.
#pragma once

#include <cstddef>
#include <optional>

#include "dsp/dsp.h"
#include "dsp/encode.h"
#include "platform/mutex.h"

constexpr u32 VENC_USB_DEV = 2; // the USB camera's number, on boards that can have one

struct NET_POOL_WRITE {
    const void *data;
    u32 length;
    u32 isKeyFrame;
};
static_assert(sizeof(NET_POOL_WRITE) == 12);

constexpr u32 REC_FRAME_KEY = 1;
constexpr u32 REC_FRAME_PRIVATE = 5;

struct REC_POOL_WRITE {
    const void *data;
    u32 length;
    u32 isVideo;   // 0: audio and analysis packets
    u32 frameType; // REC_FRAME_KEY enters the key-frame index
    DATE_TIME dateTime;
    u32 time;
    u32 reserved36;
    u64 pts;         // milliseconds
    u32 frameLength; // length << 1 | 1; without bit 0 the frame is neither counted nor indexed
    u32 reserved52;
};
static_assert(sizeof(REC_POOL_WRITE) == 56);
static_assert(offsetof(REC_POOL_WRITE, frameLength) == 48);

extern "C" {
i32 SystemPrm_writeToNetPool(u32 chan, u32 stream, const NET_POOL_WRITE *request);

/**
 * Into a pool of the encryption module, whose thread is its only writer. `chan` is an encryption
 * channel, not a camera.
 */
i32 SystemPrm_writeToCryptNetPool(u32 chan, u32 stream, NET_POOL_INFO *pool,
                                  const NET_POOL_WRITE *request);

/** 0 also when the frame is dropped because the host reads too slowly. */
i32 SystemPrm_writeRecPool(u32 chan, u32 stream, const REC_POOL_WRITE *request);

USB_ENC_POOL_PARA *Venc_GetUsbInitPara(); // NULL before the first start of the USB camera's stream
}

namespace dsp {

struct StreamPools {
    NET_POOL_INFO *net;
    REC_POOL_INFO *rec;
    SAL_MUTEX *lock; // of both
};

/** None for the USB camera's stream before its start command, which brings its own pools. */
std::optional<StreamPools> findStreamPools(u32 chan, u32 stream);

/** The USB camera's stream comes with pools of its own, which stay the host's. */
void setUsbPools(USB_ENC_POOL_PARA *pools);

/** Creates the locks that do not exist yet; false when there is no memory. */
bool createPoolLocks();

} // namespace dsp
