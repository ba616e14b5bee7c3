// PNG pictures, decoded by the picture converter library.
#include "picture/jdec_png.h"

#include <cstring>
#include <mutex>

#include "picture/jdec_picture.h"
#include "platform/align.h"
#include "platform/log.h"
#include "soc/picture_converter.h"

LOG_SOURCE("DSP_VDEC", "jdec_drv");

namespace {

// The header's chunk comes first: its type, then width and height, big-endian.
constexpr u32 typeOffset = 12;
constexpr u32 widthOffset = 16;
constexpr u32 heightOffset = 20;
constexpr u32 headerSize = 24;

// The library keeps the converted picture in the one handle that all threads share.
std::mutex converterLock;
void *converter;

u32 readSide(const u8 *field)
{
    return field[0] << 24 | field[1] << 16 | field[2] << 8 | field[3];
}

/** Whether the buffer has room for a picture, at the caller's alignment. */
bool hasRoom(const dsp::DecodedLayout &layout, const SAL_FRAME_BUF &out)
{
    if (layout.fits(out))
        return true;
    LOG_ERROR("decbuf not enough %d < %d", out.bufLen, u32(layout.size()));
    return false;
}

} // namespace

i32 Jdec_drvPngParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight)
{
    if (!pPic->virAddr[0] || pPic->bufLen < headerSize) {
        LOG_ERROR("png input null err ! %x %d", uintptr_t(pPic->virAddr[0]), pPic->bufLen);
        return -1;
    }
    // No picture that we decode needs more than the lower half.
    *pWidth = dsp::alignDown(readSide(pPic->virAddr[0] + widthOffset) & 0xFFFF, 2);
    *pHeight = dsp::alignDown(readSide(pPic->virAddr[0] + heightOffset) & 0xFFFF, 2);
    return 0;
}

i32 Jdec_drvSoftPngProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    const u8 *file = pPic->virAddr[0];
    if (!file || pPic->bufLen < headerSize || memcmp(file + typeOffset, "IHDR", 4) != 0) {
        LOG_ERROR("png input null err ! %x %d", uintptr_t(file), pPic->bufLen);
        return -1;
    }
    // Before the lock: a small file can announce a picture that takes seconds and all memory.
    if (!hasRoom({readSide(file + widthOffset), readSide(file + heightOffset), pOut->align}, *pOut))
        return -1;

    std::lock_guard guard(converterLock);
    if (!converter)
        converter = PICCONV_CreateHandle();
    if (!converter) {
        LOG_ERROR("create handle failed \r");
        return -1;
    }

    PICCONV_SOURCE source = {file, pPic->bufLen, {}};
    u32 format = 0;
    if (i32 result = PICCONV_Inspect(converter, &source, &format)) {
        LOG_ERROR("inspect pic failed, nRet = [%x] \r", result);
        return -1;
    }
    LOG_INFO("pic format = [%d] \r", format);
    PICCONV_RESULT converted = {};
    PICCONV_INFO info = {};
    if (i32 result = PICCONV_ConvertOnePicture(converter, format, &source, PICCONV_NV12, &converted,
                                               &info)) {
        LOG_ERROR("convert pic failed, nRet = [%x] \r", result);
        return -1;
    }

    dsp::DecodedLayout layout(info.width, info.height, pOut->align);
    if (!hasRoom(layout, *pOut))
        return -1;
    // The converted lines are as long as the picture's own width, which may be odd.
    auto copyPlane = [&](const u8 *from, u8 *to, u32 lines) {
        for (u32 y = 0; y < lines; y++)
            memcpy(to + u64(layout.stride) * y, from + u64(info.width) * y, layout.width);
    };
    copyPlane(converted.data, pOut->virAddr[0], layout.height);
    copyPlane(converted.data + u64(info.width) * info.height, pOut->virAddr[0] + layout.lumaSize(),
              layout.height / 2);
    layout.describe(*pOut);
    return 0;
}
