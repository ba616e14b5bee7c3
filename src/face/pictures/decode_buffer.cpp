#include "face/pictures/decode_buffer.h"

#include "face/pictures/bm_buffer.h"
#include "picture/jdec_drv.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/hardware_record.h"

LOG_SOURCE("DSP", "dfr_imageBm");

BM_DECODE_BUFFER g_bmDecode;

namespace {

/** The largest picture for which this device has memory, in pixels. */
u32 Dfr_drvImageMaxJpg()
{
    switch (Cpld_getDdrVolume()) {
    case 256:
        return 0x1FE000;
    case 1024:
    case 2048:
        return 8'000'000;
    default:
        return 4'000'000;
    }
}

} // namespace

i32 Dfr_ImageDecBufInit()
{
    constexpr u32 decoderSize = 1024 * 1024; // what the decoder itself needs
    BM_DECODE_BUFFER &buffer = g_bmDecode;
    if (buffer.data)
        return 0;
    buffer.maxPix = Dfr_drvImageMaxJpg();
    buffer.size = buffer.maxPix * 3 + decoderSize;
    Jdec_drvInformation(&buffer.maxPix);
    buffer.data = static_cast<u8 *>(SAL_memAlloc(buffer.size, "DfrImg"));
    if (!buffer.data) {
        LOG_ERROR("mallc fail!");
        return -1;
    }
    return 0;
}

i32 Dfr_drvImageDec(const u8 *picture, u32 length, SAL_FRAME_BUF *frame)
{
    if (!picture || length == 0 || !frame) {
        LOG_ERROR("pJpegSize is %u pstJpeg %p pstFrameOut %p !", length, picture, frame);
        return -1;
    }
    SAL_FRAME_BUF file = {};
    file.virAddr[0] = const_cast<u8 *>(picture);
    file.bufLen = length;
    frame->bufLen = BM_FRAME_SIDE * BM_FRAME_SIDE * 3 / 2; // a decoded picture has shortened it
    if (i32 status = Jdec_drvDecOnePic(&file, frame)) {
        LOG_ERROR("Jdec_drvDecOnePic Failed ret = %d!!!", status);
        return -1;
    }
    return 0;
}
