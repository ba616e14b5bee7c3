#include "face/stages/snapshot.h"

#include <algorithm>

#include "face/dfr_buffer.h"
#include "face/stages/image_encoder.h"
#include "face/stages/parallel_work.h"
#include "face/stages/visible_face.h"
#include "platform/align.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

using dsp::elapsed;

constexpr u32 facePictureMax = 512 * 1024; // bytes
constexpr float facePictureScale = 2;

/** The smaller picture of a camera. */
const SAL_FRAME_BUF &sourceOf(const DfrBuffer &buf, u32 camera)
{
    constexpr DFR_FRAME bases[] = {VIS_BASE, NIR_BASE}, mids[] = {VIS_MID, NIR_MID};
    return buf.stBufPrms[dsp::recognisesInFullSize() ? bases[camera] : mids[camera]];
}

/** Codes a camera's picture into the buffer's room for it. Without one the length is 0. */
DFR_JPEG takeWhole(const DfrBuffer &buf, u32 camera)
{
    DFR_JPEG picture = buf.snapshot[camera];
    if (camera >= buf.prop.camNum || buf.prop.isSnapshotOff[camera] || !picture.data ||
        !picture.length)
        return {};
    if (Dfr_drvImageEnc(&sourceOf(buf, camera), picture.data, &picture.length) != 0) {
        LOG_DEBUG("Dfr_drvImageEnc %s is error", camera == DFR_VISIBLE ? "vis" : "nir");
        return {};
    }
    return picture;
}

/** A picture of a person's face, in memory that is freed when the host has it. */
DFR_JPEG takeFace(const DfrBuffer &buf, u32 person)
{
    const DfrFaceRec face = dsp::visibleFace(buf.moment, person);
    SAL_FRAME_BUF frame = sourceOf(buf, DFR_VISIBLE);
    NORM_RECT crop;
    if (Dfr_drvCropPos(&face.rect, &crop, facePictureScale) != 0)
        return {};
    const auto pixels = [](u32 size, float part) { return dsp::alignDown(size * part, 4); };
    frame.crop = {pixels(frame.width, crop.x), pixels(frame.height, crop.y),
                  pixels(frame.width, crop.w), pixels(frame.height, crop.h)};
    if (!frame.crop.width || !frame.crop.height) // that would be the whole picture
        return {};
    DFR_JPEG picture = {facePictureMax, static_cast<u8 *>(SAL_memAlloc(facePictureMax, "dfrcb"))};
    if (!picture.data)
        return {};
    if (Dfr_drvImageEnc(&frame, picture.data, &picture.length) != 0) {
        LOG_DEBUG("Dfr_drvImageEnc is error");
        SAL_allocMemFree(picture.data);
        return {};
    }
    return picture;
}

void Dfr_drvCbCatchPicInfo(DfrBuffer &buf)
{
    DFR_MOMENT &moment = buf.moment;
    const u32 count = dsp::recordCount(moment);
    moment.times[0].encStart = elapsed(buf);
    const DFR_JPEG visible = takeWhole(buf, DFR_VISIBLE);
    const DFR_JPEG infrared = takeWhole(buf, DFR_INFRARED);
    for (u32 p = 0; p < count; p++) {
        moment.results[p].visiblePicture = visible;
        moment.results[p].infraredPicture = infrared;
    }
    if (buf.prop.facePicture != 1) {
        moment.times[0].encEnd = elapsed(buf);
        Dfr_drvClearParallel(&buf, DFR_WORK_SNAPSHOT);
        return;
    }
    for (u32 p = 0; p < count; p++) {
        if (p > 0)
            moment.times[p].encStart = elapsed(buf);
        moment.results[p].facePicture = takeFace(buf, p);
        moment.times[p].encEnd = elapsed(buf);
        dsp::endWork(buf, DFR_WORK_SNAPSHOT, p);
    }
}

} // namespace

void *Dfr_drvEncThread(void *)
{
    ENTER_THREAD("Dfr_drvEncThread");
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    auto &step = drv.step[DFR_THREAD_ENC];
    for (;;) {
        step = "encStart";
        DfrBuffer *buf = dsp::awaitNext(drv.pstEncParallelThQue);
        if (!buf) {
            LOG_WARN("get parallelThQue buffer error");
            continue;
        }
        step = "encProc";
        for (DFR_TEXT text : {DFR_TEXT_SNAPSHOT, DFR_TEXT_HOLDER})
            dsp::setText(*buf, text, "encGet");
        Dfr_drvCbCatchPicInfo(*buf);
        dsp::release(*buf);
        step = "encStop";
    }
}

i32 Dfr_drvCropPos(const NORM_RECT *face, NORM_RECT *crop, float scale)
{
    if (!face || !crop) {
        LOG_ERROR(" %p %p", face, crop);
        return -1;
    }
    if (!(face->w > 0 && face->h > 0)) {
        LOG_ERROR(" %f %f ", face->w, face->h);
        return -1;
    }
    const auto widen = [scale](float start, float length, float &from, float &size) {
        size = length * scale;
        from = std::clamp(start + length / 2 - size / 2, 0.0F, 1.0F);
        size = std::min(size, 1 - from);
    };
    widen(face->x, face->w, crop->x, crop->w);
    widen(face->y, face->h, crop->y, crop->h);
    return 0;
}
