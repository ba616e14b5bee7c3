// Starts and stops the USB camera's stream, which writes into rings of its own.
#include "encode/venc_usb.h"

#include <algorithm>
#include <cstring>

#include "encode/venc_tsk.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/stream_pools.h"

// Runs the USB camera's stream on rings that the host's record describes. A start prepares the
// rings, sends the parameters through VENC_CmdSetPrm and then starts the encoder; the lock is
// dropped in between because that command takes it too. A stop is refused until the host has
// cleared both enable flags. The rings are not freed by a stop and can serve the next start.
LOG_SOURCE("DSP_VENC", "venc_tsk");

namespace {

// 4194304 bytes, or 4 MiB.
constexpr u32 ringSize = 0x400000; // the largest, and that of our own
constexpr u32 frameRate = 25;

/** The library allocates one of each kind at most; the host's record keeps its address. */
struct OwnRing {
    const char *name;
    const char *tag;
    // Never cleared, so each kind is allocated once for as long as the program runs.
    bool isAllocated;
};

OwnRing ownNetRing = {"Net", "usbNetPool", false};
OwnRing ownRecRing = {"Rec", "usbRecPool", false};

/** Clears the record's ring; one without gets the library's own. */
i32 prepareRing(OwnRing &own, u8 *&ring, u32 &length)
{
    // The references point into the host's record, so the host sees the results. A length of 0
    // becomes 0x400000, 0x600000 is cut to 0x400000, and 0x100000 stays.
    if (ring) {
        length = length == 0 ? ringSize : std::min(length, ringSize);
        LOG_WARN("Usb %s Pool,vAddr:%p, len %u", own.name, ring, length);
    } else {
        // An empty address after the allocation means another record or a lost pointer; a second
        // ring is refused.
        if (own.isAllocated) {
            LOG_ERROR("Usb %s Pool has already malloced!!!", own.name);
            return -1;
        }
        ring = static_cast<u8 *>(SAL_memAlloc(ringSize, own.tag));
        if (!ring) {
            LOG_ERROR("No Enough Mem For Usb %s Pool!!!", own.name);
            return -1;
        }
        own.isAllocated = true;
        length = ringSize;
        LOG_WARN("Usb %s Pool,vAddr:%p,alloc len %u", own.name, ring, length);
    }
    memset(ring, 0, length);
    return 0;
}

/** Under the stream's lock. While it runs, its rings are left alone. */
i32 Venc_UsbInit(const VENC_TSK_STREAM &stream, USB_ENC_POOL_PARA *prm)
{
    if (!prm) {
        LOG_ERROR("input empty");
        return -1;
    }
    // Tested before setUsbPools, so a refused record cannot take the place of the one in use.
    if (stream.isStarted && prm != Venc_GetUsbInitPara()) {
        LOG_ERROR("the stream runs with other rings");
        return -1;
    }
    dsp::setUsbPools(prm);
    if (!prm->netEnable && !prm->recEnable) {
        LOG_ERROR("USB venc init fail, netEnable %d, recEnable %d", prm->netEnable, prm->recEnable);
        return -1;
    }
    // The same record on a running stream is fine, but clearing its rings would destroy data being
    // written.
    if (stream.isStarted)
        return 0;
    NET_POOL_INFO &net = prm->netPool;
    REC_POOL_INFO &rec = prm->recPool;
    // Both rings are prepared even if only one of them is enabled.
    if (prepareRing(ownNetRing, net.vAddr, net.TotalLen) != 0 ||
        prepareRing(ownRecRing, rec.vAddr, rec.TotalLen) != 0)
        return -1;
    // Reset together with the cleared memory, so that writing starts at the front and no old
    // record data seems unread.
    net.wIdx = 0;
    rec.wOffset = rec.rOffset = 0;
    return 0;
}

/** The host must have stopped reading. */
i32 Venc_UsbDeInit(const USB_ENC_POOL_PARA *prm)
{
    if (!prm) {
        LOG_ERROR("input empty");
        return -1;
    }
    // Either flag still set means that the host has not finished with the rings.
    if (!prm->netEnable && !prm->recEnable)
        return 0;
    LOG_ERROR("Usb venc deinit fail, netEnable %d, recEnable %d", prm->netEnable, prm->recEnable);
    return -1;
}

i32 Venc_UsbSetEncoderParam(const USB_ENC_POOL_PARA &prm)
{
    // Fields not set below stay zero and go through the checks of VENC_CmdSetPrm.
    ENCODER_PARAM param = {};
    param.streamType = ENCODER_STREAM_AUDIO_VIDEO;
    param.resolution = prm.resolution;
    param.fps = frameRate;
    LOG_INFO("resolution  = %x", param.resolution);
    i32 result = VENC_CmdSetPrm(VENC_USB_DEV, MAIN_STREAM_CHN, &param);
    if (result != 0)
        LOG_ERROR("Usb Enc Set Encode Param Failed !!!");
    return result;
}

/** The USB camera's stream, where the device can have that camera; a refusal is logged. */
VENC_TSK_STREAM *findUsbStream(u32 dev, u32 stream)
{
    // The test against devCnt makes sure that VENC_TskInit has given this record its lock.
    if (dev == VENC_USB_DEV && stream == MAIN_STREAM_CHN && dev < gstVencTskCtrl.devCnt &&
        dsp::hasUsbCamera())
        return &gstVencTskCtrl.streams[dev][stream];
    LOG_ERROR("DevChan %d, SubChan: %d is not support", dev, stream);
    return nullptr;
}

} // namespace

i32 Venc_CmdStartUsb(u32 dev, u32 stream, USB_ENC_POOL_PARA *prm)
{
    VENC_TSK_STREAM *usb = findUsbStream(dev, stream);
    if (!usb)
        return -1;
    {
        dsp::MutexGuard guard(usb->lock);
        if (Venc_UsbInit(*usb, prm) != 0) {
            LOG_ERROR("Venc_UsbInit Failed!");
            return -1;
        }
    }
    // prm may be dereferenced here, because Venc_UsbInit has already refused a null one.
    if (Venc_UsbSetEncoderParam(*prm) != 0) { // locks the stream itself
        LOG_ERROR("Venc_UsbSetEncoderParam Failed!");
        return -1;
    }
    dsp::MutexGuard guard(usb->lock);
    // Returns 0 at once if the stream already runs and receives, so a repeated start with the same
    // record succeeds.
    if (Venc_tskStartEncode(dev, stream, usb) != 0) {
        LOG_WARN("Enc Dev %d Chan %d start fail !!!", dev, stream);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chan %d Start Success!", dev, stream);
    return 0;
}

i32 Venc_CmdStopUsb(u32 dev, u32 stream, USB_ENC_POOL_PARA *prm)
{
    VENC_TSK_STREAM *usb = findUsbStream(dev, stream);
    if (!usb)
        return -1;
    // Comes before the stop, so a refusal leaves the stream running.
    if (Venc_UsbDeInit(prm) != 0) {
        LOG_ERROR("Venc_UsbDeInit Failed!");
        return -1;
    }
    dsp::MutexGuard guard(usb->lock);
    if (Venc_tskStopEncode(usb) != 0) {
        LOG_ERROR("Enc Dev %d Chan %d stop Failed !!!", dev, stream);
        return -1;
    }
    LOG_INFO("Venc Dev %d Chan %d Stop Success!", dev, stream);
    return 0;
}
