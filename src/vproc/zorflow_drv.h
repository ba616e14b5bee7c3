// Lends single camera pictures to open-platform clients. Each camera has one copying out channel
// for all, each client a pair of buffers per camera: one for the copy, one for another size.
//
//     Zorflow_drvInit(cliId);
//     while (ZorFlow_drvGetFrame(cliId, 0, &frame) == 0) { // frame.chan, width and height are set
//         ... // reads the picture in place
//         ZorFlow_drvReleaseFrame(cliId, 0, &frame);
//     }
#pragma once

#include <atomic>
#include <mutex>

#include "dsp/dsp.h"
#include "platform/frame.h"
#include "vproc/dup_chan.h"

constexpr u32 ZORFLOW_DEV_MAX = 2;
constexpr u32 ZORFLOW_CLIENT_MAX = 10;

enum ZORFLOW_LOG : u32 { ZORFLOW_LOG_TIME, ZORFLOW_LOG_BUFFER, ZORFLOW_LOG_SCALE, ZORFLOW_LOGS };

/** Its buffers change under the device's lock; a release takes no lock. */
struct ZORFLOW_CLIENT {
    std::atomic<u32> isUsed;
    std::atomic<u32> id;
    std::atomic<u32> isBusy; // a picture is lent
    SAL_FRAME_BUF copy;
    SAL_FRAME_BUF scaled;
    std::atomic<u64> askTime; // microseconds, of the last picture
    std::atomic<u64> lendTime;
};

struct ZORFLOW_DEV_INFO {
    std::mutex lock; // one copy and one scaling at a time
    DUP_CHAN_HANDLE *dupHandle;
    u32 width;
    u32 height;
    u32 rotation;
    ZORFLOW_CLIENT clients[ZORFLOW_CLIENT_MAX];
    std::atomic<u32> save; // every lent picture into a file
};

struct ZORFLOW_DRV_INFO {
    std::atomic<u32> devCount; // 0 until the first client is there
    u32 initCount;             // clients
    ZORFLOW_DEV_INFO devs[ZORFLOW_DEV_MAX];
    std::atomic<u32> log[ZORFLOW_LOGS];
};

/** For the module's own sources. */
extern ZORFLOW_DRV_INFO gstZorflowDrvInfo;

extern "C" {
/** Registers a client on every camera; after a failure the next call goes on where it stopped. */
i32 Zorflow_drvInit(u32 cliId);
i32 Zorflow_drvDeInit(u32 cliId);

/**
 * Lends the newest picture of the record's camera, cut to the wanted aspect ratio and scaled. It
 * stays unchanged until the client's next get, which must follow a release.
 */
i32 ZorFlow_drvGetFrame(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *pFrame);
i32 ZorFlow_drvReleaseFrame(u32 cliId, u32 chan, const DUZADAVO_VIDEO_FRAME *pFrame);
}
