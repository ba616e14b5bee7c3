// A picture of the host in place of the camera's: a thread of its own gives it to the encoder again
// and again.
#include <algorithm>
#include <utility>

#include "encode/sources/venc_pic.h"
#include "encode/sources/venc_source.h"
#include "picture/bmp.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 showsPicture = 1; // VENC_USER_PIC::type
constexpr u32 formatNv12 = 0;
constexpr u32 formatBmp = 2;
constexpr u32 largestPicture = 1920 * 1080 * 3 / 2; // bytes

// --- Loading -----------------------------------------------------------------------------------

u64 sizeOf(u32 width, u32 height)
{
    return u64(width) * height * 3 / 2;
}

i32 refuse(const VENC_USER_PIC &pic, u32 width, u32 height)
{
    LOG_ERROR("insert prm error,Format %d w %d,h %d,size %d !!!", pic.format, width, height,
              pic.size);
    return -1;
}

/** Whether the encoder can take an NV12 picture of this size. */
bool isPicture(u32 width, u32 height)
{
    u64 size = sizeOf(width, height);
    return size > 0 && size <= largestPicture && width % 2 == 0 && height % 2 == 0;
}

/** Codes on, in the channel's mode and for its picture's size. */
i32 startAgain(VENC_CHN &chn)
{
    if (i32 result = Venc_drvSetPrm(&chn, &chn.prm, 1)) {
        LOG_ERROR("Venc_drvSetPrm ret %d fail!", result);
        return -1;
    }
    if (i32 result = Venc_drvStartRecvStream(&chn)) {
        LOG_ERROR("Venc_drvStartRecvStream ret %d  fail!", result);
        return -1;
    }
    return 0;
}

/** Puts an NV12 picture in the place of the last one, which is shown until then. */
i32 replacePicture(VENC_CHN &chn, const u8 *nv12, u32 width, u32 height)
{
    SAL_FRAME_BUF frame = {};
    frame.width = width;
    frame.height = height;
    dsp::copyText(frame.name, "Venc");
    if (HAL_getVideotFrameBuff(&frame) != 0) {
        LOG_ERROR("HAL_getVideotFrameBuff Failed !!!");
        return -1;
    }
    dsp::layOutNv12(frame, width, height, width);
    SAL_memCpy(frame.virAddr[0], nv12, sizeOf(width, height));
    bool isResized = chn.DataRecvMode == VENC_MODE_INSERT_YUV &&
                     (width != chn.userPic.width || height != chn.userPic.height);
    chn.userPicThread.park();
    if (isResized)
        Venc_drvStopRecvStream(&chn);
    auto exchange = [&] {
        dsp::MutexGuard guard(gstVencDrvCtrl.tableLock); // the text's colours follow the picture
        std::swap(frame, chn.userPic);
    };
    exchange();
    i32 result = isResized ? startAgain(chn) : 0;
    if (result != 0) {
        exchange();
        startAgain(chn);
    }
    chn.userPicThread.wake();
    if (frame.virAddr[0])
        HAL_putVideotFrameBuff(&frame);
    return result;
}

i32 loadNv12(VENC_CHN &chn, const VENC_USER_PIC &pic)
{
    bool isWhole = pic.data && pic.size >= sizeOf(pic.width, pic.height);
    if (!isWhole || !isPicture(pic.width, pic.height))
        return refuse(pic, pic.width, pic.height);
    return replacePicture(chn, pic.data, pic.width, pic.height);
}

i32 loadBmp(VENC_CHN &chn, const VENC_USER_PIC &pic)
{
    if (!pic.data || pic.size == 0)
        return refuse(pic, pic.width, pic.height);
    auto nv12 = static_cast<u8 *>(SAL_memAlloc(largestPicture, "VencInsertPicYUV"));
    if (!nv12)
        return -1;
    dsp::Cleanup freePicture([&] { SAL_allocMemFree(nv12); });
    u32 width, height;
    if (dsp::decodeBmp({pic.data, pic.size}, {nv12, largestPicture}, &width, &height) != 0)
        return -1;
    LOG_INFO("VENC Receive insert BMP Pic, picWidth %d picHeight %d !!!", width, height);
    if (!isPicture(width, height))
        return refuse(pic, width, height);
    return replacePicture(chn, nv12, width, height);
}

// --- Showing -----------------------------------------------------------------------------------

void pushPicture(VENC_CHN &chn)
{
    if (i32 result = Venc_halInsertPic(chn.slot, &chn.userPic))
        LOG_ERROR("Venc_halInsertPic %d!!", result);
}

void *Venc_drvInsertPicThread(void *arg)
{
    auto &chn = *static_cast<VENC_CHN *>(arg);
    ENTER_THREAD("Venc_drvInsertPicThread");
    dsp::feedPicture(chn, chn.userPicThread, VENC_MODE_INSERT_YUV, pushPicture);
    return nullptr;
}

/** Codes on with what the mode shows. After a failure the stream stands until its next start. */
i32 codeOn(VENC_CHN &chn, u32 mode)
{
    dsp::chooseMode(chn, mode);
    if (i32 result = Venc_drvGetDataSource(&chn)) {
        LOG_ERROR("Venc_drvGetDataSource ret %d fail!", result);
        return -1;
    }
    if (startAgain(chn) == 0)
        return 0;
    Venc_drvPutDataSource(&chn);
    return -1;
}

/** When that fails, the stream shows what it has shown: the camera may have no channel left. */
i32 switchMode(VENC_CHN &chn, u32 mode)
{
    if (i32 result = Venc_drvStopRecvStream(&chn)) {
        LOG_ERROR("Venc_drvStopRecvStream ret %d fail!", result);
        return -1;
    }
    const u32 last = chn.DataRecvMode;
    if (i32 result = Venc_drvPutDataSource(&chn))
        LOG_ERROR("Venc_drvPutDataSource ret %d fail!", result);
    else if (codeOn(chn, mode) == 0)
        return 0;
    codeOn(chn, last);
    return -1;
}

i32 showPicture(VENC_CHN &chn)
{
    if (chn.DataRecvMode == VENC_MODE_INSERT_YUV) {
        LOG_ERROR("already INSERT_YUV mode ,please confirm !!!");
        return -1;
    }
    if (chn.userPicThread.start(Venc_drvInsertPicThread, &chn) != 0 ||
        switchMode(chn, VENC_MODE_INSERT_YUV) != 0)
        return -1;
    chn.userPicThread.wake();
    return 0;
}

i32 showCamera(VENC_CHN &chn)
{
    if (chn.DataRecvMode != VENC_MODE_INSERT_YUV)
        return 0;
    chn.userPicThread.park();
    if (!chn.IsTaskRun()) { // its next start shows it
        chn.DataRecvMode = chn.liveMode;
        return 0;
    }
    if (switchMode(chn, chn.liveMode) == 0)
        return 0;
    chn.userPicThread.wake();
    return -1;
}

} // namespace

void dsp::chooseMode(VENC_CHN &chn, u32 mode)
{
    u32 last = chn.DataRecvMode;
    if (last != VENC_MODE_INSERT_YUV && last != VENC_MODE_FUSION)
        chn.liveMode = last;
    chn.DataRecvMode = mode;
}

void dsp::feedPicture(VENC_CHN &chn, Worker &thread, VENC_DATA_MODE mode,
                      void (*push)(VENC_CHN &chn))
{
    constexpr u32 idleMs = 1000;
    u32 pauseMs = 0;
    while (thread.turn(pauseMs)) {
        bool isShown = chn.DataRecvMode == mode && chn.isReceiving();
        if (isShown)
            push(chn);
        pauseMs = isShown ? 1000 / chn.prm.fps : idleMs;
    }
}

i32 Venc_drvSetInsertPic(VENC_CHN *chn, const VENC_USER_PIC *pic)
{
    if (!chn || !pic) {
        LOG_ERROR("handle %p,pstVencUserPic %p,err!!!", static_cast<void *>(chn),
                  static_cast<const void *>(pic));
        return -1;
    }
    switch (pic->format) {
    case formatNv12:
        return loadNv12(*chn, *pic);
    case formatBmp:
        return loadBmp(*chn, *pic);
    }
    return -1;
}

i32 Venc_drvInsertUserPic(u32, u32, VENC_CHN *chn, u32 type)
{
    if (!chn) {
        LOG_ERROR("handle is NULL !!!");
        return -1;
    }
    return type == showsPicture ? showPicture(*chn) : showCamera(*chn);
}
