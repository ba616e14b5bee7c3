#include "vproc/zorflow_drv.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "capture/capt_geometry.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/capabilities.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "zorflow_drv");

ZORFLOW_DRV_INFO gstZorflowDrvInfo;

namespace {

bool isLogged(ZORFLOW_LOG type)
{
    return gstZorflowDrvInfo.log[type] != 0;
}

u64 now()
{
    u64 microseconds = 0;
    SAL_getCurrentTimeUs(&microseconds);
    return microseconds;
}

/** The moments of a get, for the timing log. */
struct Times {
    u64 asked = now();
    u64 found = 0;
    u64 locked = 0;
    u64 copied = 0;
    u64 filled = 0;
};

/** A client's slot; nullptr when it has none. */
ZORFLOW_CLIENT *findClient(ZORFLOW_DEV_INFO &dev, u32 cliId)
{
    auto client = std::ranges::find_if(dev.clients, [&](const ZORFLOW_CLIENT &other) {
        return other.isUsed && other.id == cliId;
    });
    return client == std::end(dev.clients) ? nullptr : client;
}

i32 takeBuffer(const ZORFLOW_DEV_INFO &dev, SAL_FRAME_BUF &buf)
{
    buf = {};
    buf.width = dev.width;
    buf.height = dev.height;
    dsp::copyText(buf.name, "Zorflow");
    return HAL_getVideotFrameBuff(&buf);
}

i32 Zorflow_drvGetCliChnResource(ZORFLOW_DEV_INFO &dev, u32 d, u32 cliId)
{
    ZORFLOW_CLIENT *client = std::ranges::find_if(
        dev.clients, [](const ZORFLOW_CLIENT &other) { return !other.isUsed; });
    if (client == std::end(dev.clients)) {
        LOG_ERROR("Zorflow(devChn %d): Get Idle Client Channel Resource Failed! i = %d > %d", d,
                  ZORFLOW_CLIENT_MAX, ZORFLOW_CLIENT_MAX);
        return -1;
    }
    const u32 slot = client - dev.clients;
    bool isCopyThere = takeBuffer(dev, client->copy) == 0;
    if (!isCopyThere || takeBuffer(dev, client->scaled) != 0) {
        LOG_ERROR("Zorflowt Get Video Frame Buff failed ! dev channel: %d, client channel: %d", d,
                  slot);
        if (isCopyThere)
            HAL_putVideotFrameBuff(&client->copy);
        return -1;
    }
    client->isBusy = 0;
    client->id = cliId;
    client->isUsed = 1;
    LOG_INFO("Zorflow: Get Idle Client Channel Resource Success! dev channel: %d, client channel: "
             "%d",
             d, slot);
    return 0;
}

i32 Zorflow_drvPutCliChnResource(ZORFLOW_CLIENT &client)
{
    client.isUsed = client.isBusy = client.id = 0;
    i32 copy = HAL_putVideotFrameBuff(&client.copy);
    i32 scaled = HAL_putVideotFrameBuff(&client.scaled);
    if (copy == 0 && scaled == 0)
        return 0;
    LOG_ERROR("Zorflowt Pet Video Frame Buff failed !");
    return -1;
}

i32 Zorflow_drvDupChnCreate(ZORFLOW_DEV_INFO &dev, u32 d)
{
    DUP_ASK_PRM ask = {SYSTEM_MOD_ID_ZORFLOW, DUP_OPS_FLAG_COPY, DUP_CHN_EXTENDED_PATH};
    DUP_CHAN_HANDLE *handle = nullptr;
    if (DUP_askCreateChan(d, &handle, &ask) != 0) {
        LOG_ERROR("Zorflow Create Chn Failed !!!");
        return -1;
    }
    DUP_OUT_RES size = {dev.width, dev.height};
    DUP_CMD_PRM setSize = {DUP_CMD_SET_OUTCHN_RES, &size};
    DUP_CMD_PRM setRotation = {DUP_CMD_SET_OUTCHN_ROTATE, &dev.rotation};
    if (DUP_askChanSetParam(handle, &setSize) != 0 ||
        DUP_askChanSetParam(handle, &setRotation) != 0) {
        LOG_ERROR("Zorflow Ask Chn Set Prm Failed !!!");
        dsp::dropChannel(handle);
        return -1;
    }
    LOG_INFO("set dup param: rotate(%d)-w(%d)-h(%d)", dev.rotation, dev.width, dev.height);
    dev.dupHandle = handle;
    return 0;
}

/** Gives the client what it lacks of a camera. */
i32 openDevice(ZORFLOW_DEV_INFO &dev, u32 d, u32 cliId)
{
    std::lock_guard guard(dev.lock);
    if (!dev.dupHandle) {
        VIDEO_MATRIX_INFO source;
        if (!dsp::readSource(source)) {
            LOG_ERROR("Zorflow Get Vi Info Failed !!!");
            return -1;
        }
        dev.width = source.width;
        dev.height = source.height;
        dev.rotation = source.rotation;
        if (dsp::lendsUprightPictures()) {
            dev.width = 1080;
            dev.height = 1920;
            dev.rotation = 1;
        }
    }
    if (!findClient(dev, cliId) && Zorflow_drvGetCliChnResource(dev, d, cliId) != 0) {
        LOG_ERROR("Zorflowt Get Client Channel Failed !!!");
        return -1;
    }
    if (!dev.dupHandle && Zorflow_drvDupChnCreate(dev, d) != 0) {
        LOG_ERROR("Zorflowt Get Dup Out Chn Failed !!!");
        LOG_ERROR("Zorflow Channel Create Failed !!!");
        return -1;
    }
    return 0;
}

/**
 * The largest window in the middle of the copy that has the wanted aspect ratio, and the place of
 * the result; false when there is none.
 */
bool Zorflow_drvGetCropParam(SAL_FRAME_BUF &copy, SAL_FRAME_BUF &scaled, u32 width, u32 height)
{
    const u32 srcWidth = copy.width, srcHeight = copy.height;
    SAL_CROP crop = {0, 0, srcWidth, srcHeight};
    u64 cropHeight = u64(height) * srcWidth / width;
    if (cropHeight > srcHeight) {
        crop.width = u64(width) * srcHeight / height;
        crop.left = (srcWidth - crop.width) / 2;
    } else {
        crop.height = cropHeight;
        crop.top = (srcHeight - crop.height) / 2;
    }
    // The buffer has the camera's size, whatever the shape of the picture in it.
    if (crop.width == 0 || crop.height == 0 || u64(width) * height * 3 / 2 > scaled.bufLen) {
        LOG_ERROR("srcWidht:%d, srcHeight %d, dstWidht %d, dstHeight %d !!!", srcWidth, srcHeight,
                  width, height);
        return false;
    }
    copy.crop = crop;
    dsp::layOutNv12(scaled, width, height, width);
    scaled.crop = {0, 0, width, height};
    if (isLogged(ZORFLOW_LOG_SCALE)) {
        LOG_WARN("get crop param: x(%d)-y(%d)-w(%d)-h(%d)", crop.left, crop.top, crop.width,
                 crop.height);
        LOG_WARN("src param:  w(%d)-h(%d)", srcWidth, srcHeight);
        LOG_WARN("dst param:  w(%d)-h(%d)", width, height);
    }
    return true;
}

void logSide(const char *prm, const char *name, const SAL_FRAME_BUF &buf)
{
    LOG_WARN("\n<%s->width   :%d>\n<%s->height  :%d>\n<%s.stride[0] :%d>\n<%s.stride[1] :%d>\n"
             "<%s.phyAddr[0]:0x%x>\n<%s.phyAddr[1]:0x%x>\n",
             prm, buf.width, prm, buf.height, name, buf.stride[0], name, buf.stride[1], name,
             buf.phyAddr[0], name, buf.phyAddr[1]);
}

i32 Zorflow_drvVideoScale(const SAL_FRAME_BUF &src, const SAL_FRAME_BUF &dst)
{
    if (isLogged(ZORFLOW_LOG_SCALE)) {
        logSide("pSrcPrm", "srcBuf", src);
        logSide("pDstPrm", "dstBuf", dst);
    }
    i32 ret = HAL_bufQuickCropScale(&src, &dst);
    if (ret != 0)
        LOG_ERROR("Zorflow Quick Crop Scale failed! ret =%d ", ret);
    return ret;
}

/** Copies the newest picture and scales it where wanted; nullptr after a failure. */
const SAL_FRAME_BUF *takePicture(ZORFLOW_DEV_INFO &dev, ZORFLOW_CLIENT &client, u32 width,
                                 u32 height, Times &times)
{
    if (dsp::askForOne(DUP_askChanCopyFrame, dev.dupHandle, &client.copy) != 0) {
        LOG_WARN("Zorflow Dup Ask Channel Copy Frame Failed!");
        return nullptr;
    }
    times.copied = now();
    if (width == 0 || height == 0 || (width == dev.width && height == dev.height))
        return &client.copy;
    if (!Zorflow_drvGetCropParam(client.copy, client.scaled, width, height)) {
        LOG_ERROR("Zorflow Get Crop Param Failed!");
        return nullptr;
    }
    if (Zorflow_drvVideoScale(client.copy, client.scaled) != 0) {
        LOG_ERROR("Zorflow Quick Crop Scale Failed!");
        return nullptr;
    }
    return &client.scaled;
}

/** Tells the client where its picture lies; it has set camera and size. */
void describe(const SAL_FRAME_BUF &lent, DUZADAVO_VIDEO_FRAME &frame)
{
    frame.frameNum = lent.frameNum;
    for (u32 plane = 0; plane < std::size(frame.stride); plane++) {
        frame.stride[plane] = lent.stride[plane];
        frame.vaddr[plane] = reinterpret_cast<u32>(lent.virAddr[plane]);
        frame.paddr[plane] = lent.phyAddr[plane];
    }
    frame.timestamp = SAL_getTimeOfJiffies();
    frame.word20 = 0;
    frame.word28 = 1;
    frame.datalen = frame.width * frame.height * 3 / 2;
    SAL_getDateTime(&frame.dateTime);
}

void saveFrame(const DUZADAVO_VIDEO_FRAME &frame)
{
    char path[128];
    snprintf(path, sizeof(path),
             "/mnt/sd/pic/YUV_chan[%d]_frmNum[%d]_timeStamp[%llu]_w[%d]_h[%d].yuv", frame.chan,
             frame.frameNum, frame.timestamp, frame.width, frame.height);
    LOG_WARN("Zorflow: save video frame to %s", path);
    if (SAL_WriteFile(path, reinterpret_cast<const void *>(frame.vaddr[0]), frame.datalen) != 0)
        LOG_ERROR("Zorflow Write File failed!");
}

void logFrame(const DUZADAVO_VIDEO_FRAME &frame, const SAL_FRAME_BUF &copy)
{
    auto pointer = [](u32 address) { return reinterpret_cast<void *>(address); };
    LOG_WARN("vaddr: [0x%x, 0x%x 0x%x, 0x%x]-[%p, %p, %p]", u32(copy.virAddr[0]),
             u32(copy.virAddr[1]), u32(copy.virAddr[2]), u32(copy.virAddr[3]),
             pointer(frame.vaddr[0]), pointer(frame.vaddr[1]), pointer(frame.vaddr[2]));
    LOG_WARN("paddr: [0x%x, 0x%x 0x%x, 0x%x]-[%p, %p, %p]", copy.phyAddr[0], copy.phyAddr[1],
             copy.phyAddr[2], copy.phyAddr[3], pointer(frame.paddr[0]), pointer(frame.paddr[1]),
             pointer(frame.paddr[2]));
    LOG_WARN("frame info: chan(%d_%d)-timestamp(%llu_%llu)-frameNum(%d_%d)-datalen(%d_%d)-"
             "width(%d_%d)-height(%d_%d)\n",
             frame.chan, frame.chan, frame.timestamp, copy.pts, frame.frameNum, copy.frameNum,
             frame.datalen, copy.bufLen, frame.width, copy.width, frame.height, copy.height);
}

/** What a get does under the device's lock. */
i32 lend(ZORFLOW_DEV_INFO &dev, u32 cliId, DUZADAVO_VIDEO_FRAME &frame, Times &times)
{
    std::lock_guard guard(dev.lock);
    ZORFLOW_CLIENT *client = findClient(dev, cliId);
    if (!client) {
        LOG_ERROR("Zorflow: Get Client Channel Failed!");
        return -1;
    }
    if (client->isBusy) {
        LOG_ERROR("Zorflow: Please Release Frame First!");
        return -1;
    }
    times.locked = now();
    const SAL_FRAME_BUF *lent = takePicture(dev, *client, frame.width, frame.height, times);
    if (!lent)
        return -1;
    describe(*lent, frame);
    times.filled = now();
    if (dev.save)
        saveFrame(frame);
    if (isLogged(ZORFLOW_LOG_BUFFER))
        logFrame(frame, client->copy);
    client->askTime = times.asked;
    client->lendTime = now();
    client->isBusy = 1;
    return 0;
}

} // namespace

i32 Zorflow_drvInit(u32 cliId)
{
    const u32 count = std::min(SystemPrm_getDspInitPara()->uiViChn, ZORFLOW_DEV_MAX);
    for (u32 d = 0; d < count; d++)
        if (openDevice(gstZorflowDrvInfo.devs[d], d, cliId) != 0)
            return -1;
    gstZorflowDrvInfo.initCount++;
    gstZorflowDrvInfo.devCount = count;
    LOG_INFO("Zorflow init success! supportViDevChan %d", count);
    return 0;
}

i32 Zorflow_drvDeInit(u32 cliId)
{
    if (gstZorflowDrvInfo.initCount == 0) {
        LOG_ERROR("Zorflow Is Not Create!");
        return -1;
    }
    for (u32 d = 0; d < gstZorflowDrvInfo.devCount; d++) {
        ZORFLOW_DEV_INFO &dev = gstZorflowDrvInfo.devs[d];
        std::lock_guard guard(dev.lock);
        ZORFLOW_CLIENT *client = findClient(dev, cliId);
        if (!client) {
            LOG_ERROR("Zorflow: Get Client Channel Failed!");
            return -1;
        }
        if (Zorflow_drvPutCliChnResource(*client) != 0) {
            LOG_ERROR("Zorflow Put Client Channel Resource Failed!");
            return -1;
        }
        if (gstZorflowDrvInfo.initCount > 1)
            continue;
        if (DUP_askDeleteChan(dev.dupHandle) != 0) {
            LOG_ERROR("Zorflow: Dup Ask Delete Chan Failed!");
            LOG_ERROR("Zorflowt Put Dup Out Chn Failed !!!");
            LOG_ERROR("Zorflow Channel Create Failed !!!");
            return -1;
        }
        dev.dupHandle = nullptr;
    }
    gstZorflowDrvInfo.initCount--;
    LOG_INFO("Zorflow deinit success!");
    return 0;
}

i32 ZorFlow_drvGetFrame(u32 cliId, u32 chan, DUZADAVO_VIDEO_FRAME *pFrame)
{
    const u32 count = gstZorflowDrvInfo.devCount;
    if (!pFrame) {
        LOG_ERROR("Input Data Info Is NULL !!!");
        return -1;
    }
    if (chan >= count) {
        LOG_ERROR("Input Data Chn %d is Large Than %d !!!", chan, count);
        return -1;
    }
    Times times;
    if (pFrame->chan >= count) {
        LOG_ERROR("Input Channel is not create!!! ");
        LOG_ERROR("Zorflow Get YUV Data Failed! ");
        return -1;
    }
    times.found = now();
    if (lend(gstZorflowDrvInfo.devs[pFrame->chan], cliId, *pFrame, times) != 0) {
        LOG_ERROR("Zorflow Get YUV Data Failed! ");
        return -1;
    }
    if (isLogged(ZORFLOW_LOG_TIME)) {
        u64 end = now();
        LOG_WARN("zorflow get path use time: total(%lluus)-waitLock(%lluus)-askFrame(%lluus)-"
                 "copyFrame(%lluus)-savefile(%lluus)\n",
                 end - times.asked, times.locked - times.found, times.copied - times.locked,
                 times.filled - times.copied, end - times.filled);
    }
    return 0;
}

i32 ZorFlow_drvReleaseFrame(u32 cliId, u32, const DUZADAVO_VIDEO_FRAME *pFrame)
{
    if (!pFrame) {
        LOG_ERROR("Input Data Info Is NULL !!!");
        return -1;
    }
    const u32 count = gstZorflowDrvInfo.devCount;
    if (pFrame->chan >= count) {
        LOG_ERROR("Input Data Chn %d is Large Than %d !!!", pFrame->chan, count);
        return -1;
    }
    const u64 start = now();
    ZORFLOW_CLIENT *client = findClient(gstZorflowDrvInfo.devs[pFrame->chan], cliId);
    if (!client) {
        LOG_ERROR("Zorflow: Get Client Channel Failed!");
        return -1;
    }
    const u64 askTime = client->askTime, lendTime = client->lendTime;
    if (client->isBusy.exchange(0) == 0) {
        LOG_ERROR("Zorflow: Get Frame Already Release!");
        return -1;
    }
    if (isLogged(ZORFLOW_LOG_TIME)) {
        u64 end = now();
        LOG_WARN("zorflow release path use time: pathTotal(%lluus)-outProc(%lluus)-"
                 "release(%lluus)\n",
                 end - askTime, start - lendTime, end - start);
    }
    return 0;
}
