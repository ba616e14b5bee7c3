#include "analytics/lent_picture.h"

#include "platform/file.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "lent_picture");

namespace dsp {

i32 setUpChannel(DUP_CHAN_HANDLE *&handle, const DUP_OUT_ATTR &attr, const DUP_CROP_ATTR &crop)
{
    DUP_CMD_PRM setOutput = {DUP_CMD_SET_OUTCHN, &attr};
    DUP_CMD_PRM setCrop = {DUP_CMD_SET_OUTCHN_CROP, &crop};
    i32 result = DUP_askChanSetParam(handle, &setOutput);
    if (result == 0 && crop.mode != 0)
        result = DUP_askChanSetParam(handle, &setCrop);
    if (result != 0 && DUP_askDeleteChan(handle) == 0)
        handle = nullptr;
    return result;
}

i32 openSlowChannel(DUP_CHAN_HANDLE *&handle, u32 modId, u32 source, DUP_OUT_ATTR attr,
                    const DUP_CROP_ATTR &crop)
{
    constexpr u32 captureDevices[] = {0, 2};
    const u32 device = captureDevices[source];
    if (handle)
        return 0;
    DUP_ASK_PRM ask = {modId, DUP_OPS_FLAG_QUE, DUP_CHN_EXTENDED_PATH};
    if (DUP_askCreateChan(device, &handle, &ask) != 0)
        return -1;
    attr.fpsDst = 1;
    attr.fpsSrc = 10;
    if (i32 result = setUpChannel(handle, attr, crop)) {
        LOG_ERROR("ret %x", result);
        return -1;
    }
    LOG_INFO("i %d muduleIdx %d", source, device);
    return 0;
}

DUP_CROP_ATTR middleOf(const VIDEO_MATRIX_INFO &camera, u32 width, u32 height)
{
    const CAPT_RECT_SIZE picture = deliveredSize(camera);
    return {.mode = 1,
            .x = (picture.width - width) / 2,
            .y = (picture.height - height) / 2,
            .width = width,
            .height = height,
            .start = 1};
}

i32 copyMiddle(const SAL_FRAME_BUF &picture, const SAL_FRAME_BUF &image)
{
    const u32 width = image.width, height = image.height;
    if (picture.width < width || picture.height < height)
        return -1;
    SAL_FRAME_BUF source = picture;
    source.crop = {(picture.width - width) / 2, (picture.height - height) / 2, width, height};
    i32 result = HAL_bufQuickCopy(&source, &image);
    if (result != 0)
        LOG_ERROR("HAL_bufQuickScale err ret = %d", result);
    return result;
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
