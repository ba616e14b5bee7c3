// What a snapshot device is to take, and the thread that takes it.
#include "encode/jpeg_drv.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "encode/snapshot/jpeg_chn.h"
#include "encode/snapshot/jpeg_frame.h"
#include "encode/snapshot/jpeg_hal.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

JPEG_DRV_CTRL gstJpegDrvCtrl;

namespace {

constexpr u32 bufferSize = 1920 * 1080; // of a picture with the host's bytes
constexpr u32 shortestPauseMs = 10;
constexpr u32 shortestIntervalMs = 100;
constexpr u32 longestIntervalMs = 24 * 3600 * 1000;
constexpr u32 highestQuality = 95;

JPEG_DEV_INFO *findDevice(u32 dev)
{
    if (dev < JPEG_DEV_MAX)
        return &gstJpegDrvCtrl.dev[dev];
    LOG_ERROR("Chan err !!!");
    return nullptr;
}

/** Whether the encoder takes this size, and the frame into which all pictures are scaled, too. */
bool isPossible(const JPEG_SIZE &size)
{
    JPEG_SIZE largest = dsp::largestSnapshot();
    return std::max(size.width, size.height) <= std::max(largest.width, largest.height) &&
           size.width * size.height <= largest.width * largest.height;
}

void useDefaults(JPEG_DEV_INFO &device)
{
    JPEG_SIZE size = {1280, 720};
    if (!isPossible(size))
        size = dsp::largestSnapshot();
    device.width = size.width;
    device.height = size.height;
    device.quality = 80;
    device.mode = 0;
    LOG_INFO("Jpeg Dev %d Use Defaule Prm ", device.dev);
}

/** Gets what a device lacks. */
i32 Jpeg_drvCreate(JPEG_DEV_INFO &device)
{
    if (!device.chan) {
        if (Jpeg_drvCreateChan(&device) != 0) {
            LOG_ERROR("Jpeg_drvCreateChan err !!!");
            return -1;
        }
        LOG_INFO("Jpeg Dev %d Create Success", device.dev);
    }
    if (!device.buffer)
        device.buffer = static_cast<u8 *>(SAL_memAlloc(bufferSize, "Jenc"));
    if (!device.buffer) {
        LOG_ERROR("malloc err");
        return -1;
    }
    return 0;
}

// --- The thread --------------------------------------------------------------------------------

/** Puts the host's bytes and the newest picture into the device's buffer. */
i32 Jpeg_drvCaptureOnce(JPEG_DEV_INFO &device, u32 &size)
{
    std::unique_lock frameLock(gstJpegDrvCtrl.frameLock, std::defer_lock);
    i32 result = Jpeg_drvDupGetFrame(&device, frameLock);
    if (result < 0)
        LOG_ERROR("Jpeg_drvDupGetFrame err. status %d", result);
    if (result != 0)
        return result;

    std::copy_n(device.info, device.infoLength, device.buffer);
    gstJpegDrvCtrl.frame.quality = device.quality;
    u32 length = bufferSize - device.infoLength;
    if (Jpeg_drvEncOnePic(&device, &gstJpegDrvCtrl.frame, device.buffer + device.infoLength,
                          &length) != 0) {
        LOG_ERROR("Jpeg_drvEncOnePic err");
        return -1;
    }
    size = device.infoLength + length;
    return 0;
}

/** Takes a picture if one is wanted, and answers the pause until the next one. */
u32 takePicture(JPEG_DEV_INFO &device)
{
    std::unique_lock guard(device.lock);
    if (!device.isWanted)
        return SAL_WAIT_FOREVER;
    u64 next = SAL_getTimeOfJiffies() + device.burstIntervalMs;
    JPEG_PIC_INFO picture = {};
    if (i32 result = Jpeg_drvCaptureOnce(device, picture.size)) {
        if (result < 0)
            LOG_ERROR("Jpeg_drvCaptureOnce err");
        return shortestPauseMs;
    }
    picture.data = device.buffer;
    device.takenCount++;
    bool goesOn = device.mode == JPEG_MODE_BURST && device.takenCount < device.burstCount;
    device.isWanted = goesOn;

    std::lock_guard sending(device.sending);
    guard.unlock(); // the host may answer with commands
    DSP_CB_INFO info = {};
    info.channel = device.dev;
    info.type = STREAM_ELEMENT_JPEG_PIC;
    SystemPrm_cbFunProc(&info, &picture, sizeof(picture));
    return goesOn ? std::max<i64>(next - SAL_getTimeOfJiffies(), shortestPauseMs)
                  : SAL_WAIT_FOREVER;
}

/** Rests while its device has nothing to take. */
void *Jpeg_drvThrMain(void *arg)
{
    auto &device = *static_cast<JPEG_DEV_INFO *>(arg);
    ENTER_THREAD("Jpeg_drvThrMain");
    u32 pause = 0;
    while (device.thread.turn(pause))
        pause = takePicture(device);
    return nullptr;
}

} // namespace

// --- Life of the devices -----------------------------------------------------------------------

i32 Jpeg_drvInit()
{
    for (u32 dev = 0; dev < JPEG_DEV_MAX; dev++)
        gstJpegDrvCtrl.dev[dev].dev = dev;
    return Jpeg_halInit() == 0 ? Jpeg_drvInitFrame() : -1;
}

i32 Jpeg_drvDeInit()
{
    for (JPEG_DEV_INFO &device : gstJpegDrvCtrl.dev) {
        Jpeg_drvStop(device.dev);
        if (dsp::isInEvent()) // whose picture may lie in one of the buffers
            continue;
        std::scoped_lock guard(device.lock, device.sending);
        device.isWanted = 0; // a start may have come meanwhile
        SAL_allocMemFree(std::exchange(device.buffer, nullptr));
    }
    return 0;
}

i32 Jpeg_drvStart(u32 dev)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    if (dev >= SystemPrm_getDspInitPara()->uiViChn) {
        LOG_ERROR("Jpeg Dev %d has no camera !!!", dev);
        return -1;
    }
    std::lock_guard guard(device->lock);
    if (Jpeg_drvCreate(*device) != 0) {
        LOG_ERROR("Jpeg_drvCreate err !!!");
        return -1;
    }
    if (device->thread.start(Jpeg_drvThrMain, device) != 0)
        return -1;
    if (!std::exchange(device->isWanted, 1)) // else it would cut a burst's pause short
        device->thread.wake();
    return 0;
}

i32 Jpeg_drvStop(u32 dev)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    {
        std::lock_guard guard(device->lock);
        device->isWanted = 0;
    }
    // The host's answer to the last picture ends first. A stop that is part of an answer waits for
    // no other one, which might wait for this.
    if (!dsp::isInEvent())
        std::lock_guard sending(device->sending);
    return 0;
}

// --- Parameters --------------------------------------------------------------------------------

i32 Jpeg_drvSavePrm(u32 dev, JPEG_SNAP_PARAM *prm)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    LOG_INFO("Jpeg Dev %d  Prm ,w %d,h %d,qual %d,mod %d,cnt %d,sec %d", dev, prm->width,
             prm->height, prm->quality, prm->mode, prm->burstCount, prm->burstSeconds);
    if (!isPossible({prm->width, prm->height})) {
        LOG_ERROR("enc resolution too large!");
        return -1;
    }
    std::lock_guard guard(device->lock);
    device->width = prm->width;
    device->height = prm->height;
    if (dsp::snapshotTurn(dev) & 1) // the host means the turned picture
        std::swap(device->width, device->height);
    device->quality = prm->quality = std::min(prm->quality, highestQuality);
    device->mode = prm->mode == JPEG_MODE_BURST ? JPEG_MODE_BURST : 0;
    device->burstCount = prm->burstCount ? prm->burstCount : 10;
    u64 burstMs = u64(prm->burstSeconds ? prm->burstSeconds : 1) * 1000;
    device->burstIntervalMs =
        std::clamp<u64>(burstMs / device->burstCount, shortestIntervalMs, longestIntervalMs);
    device->takenCount = 0;
    device->isPrmSet = 1;
    return 0;
}

i32 Jpeg_drvSetDefaultPrm(u32 dev)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    std::lock_guard guard(device->lock);
    useDefaults(*device);
    device->isPrmSet = 1;
    return 0;
}

u32 Jpeg_drvIsPrmSet(u32 dev)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return 0;
    std::lock_guard guard(device->lock);
    LOG_INFO("Jpeg Dev %d  Prm is Set,w %d,h %d", dev, device->width, device->height);
    return device->isPrmSet;
}

i32 Jpeg_drvSetAddInfo(u32 dev, const void *data, u32 length)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    std::lock_guard guard(device->lock);
    device->infoLength = data ? std::min(length, JPEG_INFO_MAX) : 0;
    if (device->infoLength) {
        memcpy(device->info, data, device->infoLength);
        LOG_INFO("Jpeg Dev %d Add Info Success", dev);
    }
    return 0;
}

i32 Jpeg_drvGetDupHandle(u32 dev, DUP_CHAN_HANDLE *handle)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    if (!handle) {
        LOG_ERROR("!!!");
        return -1;
    }
    device->dupHandle = handle;
    return 0;
}

// --- Pictures of others ------------------------------------------------------------------------

i32 Jpeg_drvExtraCreate(u32 dev)
{
    if (dev < JPEG_DEV_FACE) {
        LOG_ERROR("extra uidev %d", dev);
        return -1;
    }
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    std::lock_guard guard(device->lock);
    if (!device->chan && !device->isPrmSet)
        useDefaults(*device);
    if (Jpeg_drvCreate(*device) != 0) {
        LOG_ERROR("Jpeg_drvCreate err !!!");
        return -1;
    }
    return 0;
}

namespace {

i32 encode(u32 dev, const SAL_FRAME_BUF &source, SAL_FRAME_BUF &destination, bool hasText)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    std::lock_guard guard(device->lock);
    if (!destination.virAddr[0]) {
        destination.virAddr[0] = device->buffer;
        destination.bufLen = bufferSize;
    }
    SAL_FRAME_BUF picture = source;
    picture.stride[1] = picture.stride[0];
    picture.quality = destination.quality;
    return Jpeg_drvEncOnePic(device, &picture, destination.virAddr[0], &destination.bufLen,
                             hasText);
}

} // namespace

i32 Jpeg_drvEncDev(u32 dev, const SAL_FRAME_BUF *source, SAL_FRAME_BUF *destination)
{
    return encode(dev, *source, *destination, true);
}

i32 dsp::encodeWithoutText(u32 dev, const SAL_FRAME_BUF &source, SAL_FRAME_BUF &destination)
{
    return encode(dev, source, destination, false);
}
