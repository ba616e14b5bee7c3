// Reads codes with the 2D-code library.
#include "analytics/library_memory.h"
#include "analytics/qr_dev.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "qr_drv");

struct QR_TDCL_CTX {
    CODE_RESULT result; // its text buffer stays
    ZORTDCL_PICTURE picture;
    void *handle;
};
static_assert(sizeof(QR_TDCL_CTX) == 84);

namespace {

constexpr u32 side = 576; // of the searched square

i32 createLibrary(QR_TDCL_CTX &ctx, const ZORTDCL_SIZE &largest)
{
    dsp::LibraryMemory memory("Qr");
    if (i32 result = ZORTDCL_GetMemSize(&largest, memory.table)) {
        LOG_ERROR("s32Ret %d | %d %d %d", result, largest.height, largest.width, largest.count);
        return -1;
    }
    if (!memory.allocate()) {
        LOG_ERROR("memTaballoc failed!");
        return -1;
    }
    if (i32 result = ZORTDCL_Create(&largest, memory.table, &ctx.handle)) {
        LOG_ERROR("s32Ret %d", result);
        ctx.handle = nullptr;
        return -1;
    }
    memory.keep();
    return 0;
}

} // namespace

i32 Qr_drvTdcrCreate(QR_DEV_INFO &dev)
{
    constexpr u32 alignment = 128;
    if (!dev.qrInfo)
        dev.qrInfo = dsp::allocRecord<QR_TDCL_CTX>("Qr");
    if (!dev.qrInfo) {
        LOG_ERROR("ChnHandle malloc error !");
        return -1;
    }
    QR_TDCL_CTX &ctx = *dev.qrInfo;
    if (!ctx.handle && createLibrary(ctx, {side, side, 1}) != 0)
        return -1;
    if (!ctx.result.text)
        ctx.result.text = static_cast<char *>(SAL_memAlign(ZORTDCL_TEXT_MAX, alignment, "Qr"));
    if (!ctx.result.text) {
        LOG_ERROR("alloc out charater failed");
        return -1;
    }
    dev.image.width = dev.image.height = side;
    return dev.image.virAddr[0] ? 0 : HAL_getVideotFrameBuff(&dev.image);
}

QR_ANSWER Qr_drvTdcrProc(QR_DEV_INFO &dev, CODE_RESULT &code)
{
    QR_TDCL_CTX &ctx = *dev.qrInfo;
    const SAL_FRAME_BUF &image = dev.image;
    ctx.picture.width = image.width;
    ctx.picture.height = image.height;
    ctx.picture.stride = image.stride[0];
    ctx.picture.luma = image.virAddr[0];
    u32 length = 0;
    i32 result = ZORTDCL_Process(ctx.handle, 0, &ctx.picture, sizeof(ctx.picture), &ctx.result,
                                 sizeof(ctx.result), &length);
    if (result >= ZORTDCL_ERROR)
        LOG_ERROR("result %d", result);
    dsp::saveSearched(image);
    code = ctx.result;
    return result == ZORTDCL_OK ? QR_CODE : QR_NO_CODE;
}
