// What a snapshot device is to take, and the thread that takes it.
#include "encode/jpeg_drv.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "encode/snapshot/jpeg_chn.h"
#include "encode/snapshot/jpeg_frame.h"
#include "encode/snapshot/jpeg_hal.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/callback.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

JPEG_DRV_CTRL gstJpegDrvCtrl;

namespace {

constexpr u32 bufferSize = 1920 * 1080; // of a picture with the host's bytes
constexpr u32 shortestPauseMs = 10;
constexpr u32 shortestIntervalMs = 100;
constexpr u32 longestIntervalMs = 24 * 3600 * 1000;
constexpr u32 highestQuality = 95;
constexpr u32 lowestQuality = 10; // of a picture that was too large
constexpr u32 qualityStep = 10;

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

/** The caller holds the device's lock. */
void wantNothing(JPEG_DEV_INFO &device)
{
    device.since = 0;
    dsp::leaveSharedChannel(device.dev, SYSTEM_MOD_ID_JPEG);
}

/** Puts the host's bytes and a picture into the device's buffer. */
i32 Jpeg_drvCaptureOnce(JPEG_DEV_INFO &device, std::optional<dsp::SharedPicture> &next, u32 &size)
{
    std::lock_guard frameGuard(gstJpegDrvCtrl.frameLock);
    i32 result = Jpeg_drvDupGetFrame(&device, next ? &*next : nullptr);
    next.reset(); // the camera has few to lend
    if (result < 0)
        LOG_ERROR("Jpeg_drvDupGetFrame err. status %d", result);
    if (result != 0)
        return result;

    std::copy_n(device.info, device.infoLength, device.buffer);
    gstJpegDrvCtrl.frame.quality = device.codedQuality;
    u32 length = bufferSize - device.infoLength;
    if (Jpeg_drvEncOnePic(&device, &gstJpegDrvCtrl.frame, device.buffer + device.infoLength,
                          &length) != 0) {
        LOG_ERROR("Jpeg_drvEncOnePic err");
        if (device.codedQuality > lowestQuality) // the picture may have been too large
            device.codedQuality -= std::min(device.codedQuality - lowestQuality, qualityStep);
        return -1;
    }
    size = device.infoLength + length;
    return 0;
}

/** The longer a picture has been awaited, the longer the pause until the next try. */
u32 pauseUntilRetry(const JPEG_DEV_INFO &device, bool hasFailed)
{
    i64 waitedMs = i64(hd_gettime_us() - device.since) / 1000;
    return hasFailed ? std::clamp<i64>(waitedMs, 100, 2000)
                     : std::clamp<i64>(waitedMs / 8, 10, 100);
}

/** Takes a picture if one is wanted, and answers the pause until the next one. */
u32 takePicture(JPEG_DEV_INFO &device)
{
    u64 begin = hd_gettime_us();
    std::optional<dsp::SharedPicture> next;
    if (!dsp::usesLatestFrames())
        next.emplace(device.dev, device.since); // it waits, and commands need the lock
    std::unique_lock guard(device.lock);
    if (device.since == 0)
        return SAL_WAIT_FOREVER;
    JPEG_PIC_INFO picture = {};
    if (i32 result = Jpeg_drvCaptureOnce(device, next, picture.size)) {
        if (result < 0)
            LOG_ERROR("Jpeg_drvCaptureOnce err");
        return pauseUntilRetry(device, result < 0);
    }
    picture.data = device.buffer;
    device.takenCount++;
    bool goesOn = device.mode == JPEG_MODE_BURST && device.takenCount < device.burstCount;
    u64 due = std::max(begin + device.burstIntervalMs * 1000ULL, hd_gettime_us());
    if (goesOn)
        device.since = due; // no picture comes twice
    else
        wantNothing(device);

    std::lock_guard sending(device.sending);
    guard.unlock(); // the host may answer with commands
    DSP_CB_INFO info = {};
    info.channel = device.dev;
    info.type = STREAM_ELEMENT_JPEG_PIC;
    SystemPrm_cbFunProc(&info, &picture, sizeof(picture));
    return goesOn ? std::max<i64>(i64(due - hd_gettime_us()) / 1000, shortestPauseMs)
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
        wantNothing(device); // a start may have come meanwhile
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
    if (!dsp::usesLatestFrames() && dsp::openSharedChannel(dev, SYSTEM_MOD_ID_JPEG) != 0)
        return -1;
    const u64 awaited = device->since;                  // 0: nothing
    device->since = std::max(awaited, hd_gettime_us()); // a burst's next is due later
    device->codedQuality = device->quality;
    if (device->thread.start(Jpeg_drvThrMain, device) != 0) {
        wantNothing(*device);
        return -1;
    }
    if (awaited == 0) // else it would cut a burst's pause short
        device->thread.wake();
    return 0;
}

i32 Jpeg_drvStop(u32 dev)
{
    JPEG_DEV_INFO *device = findDevice(dev);
    if (!device)
        return -1;
    std::lock_guard guard(device->lock);
    wantNothing(*device);
    return 0;
}

void dsp::awaitSnapshotEvent(u32 dev)
{
    if (!isInEvent()) // another answer might wait for this one
        std::lock_guard sending(gstJpegDrvCtrl.dev[dev].sending);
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
    device->codedQuality = device->quality;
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
