// Reads 2D codes with the face engine of the ID-card reader.
#include "analytics/qr_dev.h"
#include "face/dfr_hal.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "qr_drv");

namespace {

constexpr DFR_SIZE engineSize = {1280, 1024};

QR_IDR_BUFFER buffer; // hosts search with one device only

} // namespace

i32 Qr_drvIdrCreate(QR_DEV_INFO &dev)
{
    if (DfrHal_CreateIdrHandle() != 0) {
        LOG_ERROR("Dfr_drvCreateHal err!");
        return -1;
    }
    if (!dev.image.virAddr[0] &&
        DfrHal_PhyAllocBuf(&dev.image, &engineSize, DFR_ALLOC_MEDIA) != 0) {
        LOG_ERROR("IDR DFR_ALLOC_COM error");
        return -1;
    }
    buffer.frame = dev.image;
    return 0;
}

QR_ANSWER Qr_drvIdrProc(QR_DEV_INFO &dev, CODE_RESULT &code)
{
    const auto [width, height] = engineSize;
    auto &found = buffer.result;
    found = {};
    DfrHalProcPrm request = {width, height, DFR_PROC_CODE, &buffer};
    DfrHal_Process(&request, DFR_HAL_TRY_FOREVER);
    dsp::saveSearched(dev.image);
    if (!found.isFound)
        return QR_NO_CODE;
    const auto &[first, second] = found.corners;
    code = {found.texts[0],
            found.lengths[0],
            found.centres[0].x,
            found.centres[0].y,
            {first[0].x, first[0].y, second[0].x, second[0].y},
            found.angles[0]};
    return QR_CODE;
}

i32 Qr_drvIdrProcLog(u32 flag)
{
    buffer.prop.halLog[DFR_HAL_LOG_CODE] = flag;
    return 0;
}
