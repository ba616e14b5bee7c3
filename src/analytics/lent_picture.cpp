#include "analytics/lent_picture.h"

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
