#include "analytics/lent_picture.h"

#include <algorithm>

#include "capture/capt_geometry.h"
#include "platform/file.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "vproc/shared_channel.h"

LOG_SOURCE("DSP", "lent_picture");

namespace dsp {

namespace {

constexpr u32 usbCamera = 2;
constexpr u32 mostWaits = 9;          // of 100 ms, for a camera that is slow or starts
constexpr u64 longestGap = 1'000'000; // microseconds

} // namespace

i32 takePart(const SAL_FRAME_BUF &picture, const SAL_CROP &part, SAL_FRAME_BUF &image)
{
    const SAL_FRAME_BUF source = partOf(picture, part);
    i32 result =
        image.rotate ? HAL_bufQuickRotate(&source, &image) : HAL_bufQuickCopy(&source, &image);
    if (result != 0) {
        LOG_ERROR("copy %dx%d err ret = %d", part.width, part.height, result);
        return -1;
    }
    image.pts = picture.pts;
    return HAL_memFlushCache(image.virAddr[0], image.bufLen);
}

i32 takeMiddle(u32 camera, u64 since, SAL_FRAME_BUF &image, u32 above)
{
    VIDEO_MATRIX_INFO source;
    if (!readSource(source, camera == usbCamera ? CAPT_DEV_USB : CAPT_DEV_VISIBLE))
        return -1;
    image.rotate = turnsToUpright(source);
    for (u32 i = 0; i < mostWaits; i++) {
        SharedPicture picture(camera, since);
        if (!picture.isThere())
            continue;
        const SAL_FRAME_BUF &frame = picture.frame();
        if (frame.width < image.width || frame.height < image.height) {
            LOG_ERROR("picture %dx%d, need %dx%d", frame.width, frame.height, image.width,
                      image.height);
            return -1;
        }
        const u32 left = (frame.width - image.width) / 2, top = (frame.height - image.height) / 2;
        return takePart(frame, {left, top - std::min(top, above), image.width, image.height},
                        image);
    }
    LOG_DEBUG("camera %d gives no picture", camera);
    return -1;
}

bool areComparable(u64 earlier, u64 later)
{
    return later - earlier <= longestGap && earlier >= viewSince();
}

void savePicture(const char *module, u32 number, u32 width, u32 height, std::span<const u8> pixels)
{
    char path[64];
    snprintf(path, sizeof(path), "/home/config/%s_%dx%d_%d_nv12.yuv", module, width, height,
             number);
    SAL_WriteFile(path, pixels.data(), pixels.size());
    LOG_WARN("save %s yuv %d*%d  ,path :%s", module, width, height, path);
}

LentPicture::LentPicture(DUP_CHAN_HANDLE *handle, SAL_FRAME_BUF &frame)
    : handle_(handle), frame_(frame), isThere_(DUP_askChanGetFrame(handle, &frame) == 0)
{
}

LentPicture::~LentPicture()
{
    if (pixels_ && HAL_memUmap(pixels_, bytes_) != 0)
        LOG_ERROR("HAL_memUmap(%d) !!\r", bytes_);
    if (!isThere_)
        return;
    if (i32 result = DUP_askChanPutFrame(handle_, &frame_))
        LOG_ERROR("DUP_askChanPutFrame error ret (%d) !!\r", result);
}

u8 *LentPicture::map(u32 bytes)
{
    if (frame_.phyAddr[0] == 0) {
        LOG_ERROR("Get physical addr error !!\r");
        return nullptr;
    }
    pixels_ = HAL_memMmap(0, frame_.phyAddr[0], bytes);
    bytes_ = bytes;
    if (!pixels_)
        LOG_ERROR("memory map error !!\r");
    return static_cast<u8 *>(pixels_);
}

} // namespace dsp
