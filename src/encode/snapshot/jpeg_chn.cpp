// Codes the pictures of snapshot devices.
#include "encode/snapshot/jpeg_chn.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <iterator>
#include <utility>

#include "capture/capt_geometry.h"
#include "encode/osd_drv.h"
#include "encode/snapshot/jpeg_hal.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP_FRAME_OUT", "jpeg_drv");

namespace {

/** The number of a channel in jpeg_hal. */
u32 numberOf(const JPEG_CHN_INFO *chan)
{
    return chan - gstJpegDrvCtrl.chan;
}

/** The channel of a device, or nullptr. */
const JPEG_CHN_INFO *findChannel(u32 dev)
{
    return dev < JPEG_DEV_MAX ? gstJpegDrvCtrl.dev[dev].chan : nullptr;
}

/** Cameras count from the first channel on; faces have the last one. */
JPEG_CHN_INFO *Jpeg_drvGetFreeChn(u32 dev)
{
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    u32 free = dev == JPEG_DEV_FACE ? JPEG_CHN_MAX - 1 : std::countr_one(gstJpegDrvCtrl.chanMask);
    if (free >= JPEG_CHN_MAX)
        return nullptr;
    gstJpegDrvCtrl.chanMask |= 1 << free;
    return &gstJpegDrvCtrl.chan[free];
}

/** The caller holds the channels' lock. */
void putFreeChn(const JPEG_CHN_INFO *chan)
{
    gstJpegDrvCtrl.chanMask &= ~(1 << numberOf(chan));
}

/** Lets a channel code pictures of this size and quality from now on. */
i32 Jpeg_drvSetFrameInfo(JPEG_CHN_INFO &chan, const SAL_FRAME_BUF &picture)
{
    if (chan.width == picture.width && chan.height == picture.height &&
        chan.quality == picture.quality)
        return 0;
    JPEG_ENC_PRM prm = {picture.width, picture.height, picture.quality, 0};
    bool isSet = Jpeg_halSetEncPrm(numberOf(&chan), &prm) == 0;
    if (!isSet) {
        LOG_ERROR("JpegHal_drvSetEncPrm err !!!");
        prm = {}; // the path may stand: the next picture sets it again
    }
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    chan.width = prm.width;
    chan.height = prm.height;
    chan.quality = prm.quality;
    return isSet ? 0 : -1;
}

void savePicture(const SAL_FRAME_BUF &picture)
{
    char path[64];
    snprintf(path, sizeof(path), "%sjpeg_yuv_%dx%d.nv12", dsp::dataFolder, picture.width,
             picture.height);
    LOG_INFO("saving %s...... ", path);
    if (HAL_saveOneFrame(&picture, path) != 0)
        LOG_WARN("dumpDataToFile err !!!");
}

void saveJpeg(const u8 *jpeg, u32 length)
{
    static std::atomic<u32> count;
    char path[64];
    snprintf(path, sizeof(path), "%ssave_jpg_%d.jpg", dsp::dataFolder, count++);
    LOG_INFO("name = %s", path);
    SAL_dumpDataToFile(jpeg, length, path);
}

} // namespace

u32 dsp::snapshotTurn(u32 dev)
{
    VIDEO_MATRIX_INFO source;
    if (dev >= JPEG_DEV_FACE || !readSource(source))
        return 0;
    // The newest pictures of a camera that lies on its side are upright already.
    bool isUpright = dsp::usesLatestFrames() && isTurnedUpright(source);
    return isUpright ? 0 : turnsToUpright(source);
}

i32 Jpeg_drvCreateChan(JPEG_DEV_INFO *device)
{
    JPEG_CHN_INFO *chan = Jpeg_drvGetFreeChn(device->dev);
    if (!chan) {
        LOG_ERROR("Jpeg_drvGetFreeChn err !!!");
        return -1;
    }
    JPEG_ENC_PRM prm = {device->width, device->height, device->quality,
                        dsp::snapshotTurn(device->dev)};
    i32 result = Jpeg_halCreateChn(numberOf(chan), &prm);
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    if (result != 0) {
        LOG_ERROR("JpegHal_drvCreate err !!!");
        putFreeChn(chan);
        return -1;
    }
    chan->width = prm.width;
    chan->height = prm.height;
    chan->quality = prm.quality;
    chan->direction = prm.direction;
    device->chan = chan;
    LOG_WARN("Jpeg Create Chan %d Success ", numberOf(chan));
    return 0;
}

i32 Jpeg_drvDeleteChan(JPEG_CHN_INFO *chan)
{
    if (!chan) {
        LOG_ERROR("!!!");
        return -1;
    }
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    auto device = std::ranges::find(gstJpegDrvCtrl.dev, chan, &JPEG_DEV_INFO::chan);
    if (device == std::end(gstJpegDrvCtrl.dev)) {
        LOG_WARN("Chn has been destroyed");
        return 0;
    }
    if (Jpeg_halDeleteChn(numberOf(chan)) != 0) {
        LOG_ERROR("JpegHal_drvDelete err !!!");
        return -1;
    }
    device->chan = nullptr;
    putFreeChn(chan);
    LOG_INFO("Jpeg Delete Success");
    return 0;
}

i32 Jpeg_drvEncOnePic(const JPEG_DEV_INFO *device, const SAL_FRAME_BUF *picture, u8 *buffer,
                      u32 *length, bool hasText)
{
    JPEG_CHN_INFO *chan = device->chan;
    if (!chan) {
        LOG_ERROR("Chn has not been created !!!");
        return -1;
    }
    if (Jpeg_drvSetFrameInfo(*chan, *picture) != 0) {
        LOG_ERROR("Jpeg_drvSetFrameInfo err !!!");
        return -1;
    }

    SAL_FRAME_BUF frame = *picture;
    SOC_VIDEO_FRAME record;
    frame.pVideoFrame = &record;
    HAL_salBuffToFrameBuff(picture, &frame);
    record.signature = SOC_FRAME_SIGNATURE;
    record.width = frame.width;
    record.height = frame.height;
    record.timeUs = hd_gettime_us();

    if (hasText)
        JpegOsdRefresh(device->dev, &frame); // -1 only means that there is no text
    else
        dsp::hideSnapshotText(device->dev);
    if (chan->saveYuv)
        savePicture(frame);
    if (Jpeg_halEncOnePic(numberOf(chan), &frame, buffer, length) != 0) {
        LOG_ERROR("JpegHal_drvEncOnePic err !!!");
        return -1;
    }
    if (chan->saveJpeg)
        saveJpeg(buffer, *length);
    return 0;
}

// --- What others ask ---------------------------------------------------------------------------

i32 Jpeg_drvGetPrm(u32 dev, JPEG_SIZE *size)
{
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    const JPEG_CHN_INFO *chan = findChannel(dev);
    if (!chan)
        return -1;
    *size = {chan->width, chan->height};
    if (chan->direction & 1)
        std::swap(size->width, size->height);
    return 0;
}

i32 Jpeg_drvGetVencInport(u32 dev, u32 *inPort)
{
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    const JPEG_CHN_INFO *chan = findChannel(dev);
    if (chan && Jpeg_halGetChan(numberOf(chan), inPort) == 0)
        return 0;
    LOG_ERROR("DUP_getVprocPath err !!!");
    return -1;
}

i32 Jpeg_drvGetVprocPath(u32 dev, u32 *inPort)
{
    return Jpeg_drvGetVencInport(dev, inPort);
}

i32 Jpeg_drvGetDrvChan(u32 chan, u32 *dev)
{
    std::lock_guard guard(gstJpegDrvCtrl.chanLock);
    for (const JPEG_DEV_INFO &device : gstJpegDrvCtrl.dev)
        if (device.chan && numberOf(device.chan) == chan)
            *dev = device.dev;
    return 0;
}
