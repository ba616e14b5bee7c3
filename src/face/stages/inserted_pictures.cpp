#include "face/stages/inserted_pictures.h"

#include <unistd.h>

#include <cstring>

#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

struct Picture {
    const u8 *data; // NULL: not wanted
    u32 width;
    u32 height;
    DFR_SIZE frame; // of the camera
    const char *badShape;
    const char *tooLarge;
};

/** Makes the camera's frame an empty picture. */
i32 prepare(SAL_FRAME_BUF &frame, const DFR_SIZE &size, u32 camera)
{
    if (!frame.virAddr[0]) {
        if (DfrHal_PhyAllocBuf(&frame, &size, DFR_ALLOC_BLOCK) != 0) {
            LOG_ERROR("alloc dfr buffer failed !!!");
            return -1;
        }
        LOG_INFO("inited buff 0x%d !", camera);
    }
    memset(frame.virAddr[0], 0, frame.bufLen);
    dsp::layOutNv12(frame, size.width, size.height, size.width);
    return 0;
}

bool fits(const Picture &picture)
{
    const auto &[width, height] = picture.frame;
    if (width * picture.height != height * picture.width) {
        LOG_ERROR(picture.badShape, width, height, picture.width, picture.height);
        return false;
    }
    if (picture.width <= width)
        return true;
    LOG_WARN(picture.tooLarge, picture.data, picture.width * picture.height * 3 / 2,
             width * height * 3 / 2);
    return false;
}

void insert(const Picture &picture, SAL_FRAME_BUF &frame)
{
    if (!picture.data || picture.width == 0)
        return;
    dsp::layOutNv12(frame, picture.width, picture.height, picture.width);
    memcpy(frame.virAddr[0], picture.data, picture.width * picture.height * 3 / 2);
}

} // namespace

i32 Dfr_drvInsertFrame(const DfrFdStartParam *start)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    if (!drv.pstCurInProp.insertFrm)
        return 0;
    const u32 type = start->insertType;
    const bool hasVisible = dsp::isReplaced(DFR_VISIBLE, type);
    const bool hasInfrared = dsp::isReplaced(DFR_INFRARED, type);
    if (!start->visiblePicture || (hasInfrared && !start->infraredPicture)) {
        LOG_ERROR("InsertImgPrm null can not start fd");
        return -1;
    }
    const Picture pictures[DFR_CAMERA_NUM] = {
        {hasVisible ? start->visiblePicture : nullptr, start->visibleWidth, start->visibleHeight,
         drv.visibleSize, "WL insert frame error src %dx%d insert %dx%d",
         "wlbuf[%p] size (%u) maxlen(%u)"},
        {hasInfrared ? start->infraredPicture : nullptr, start->infraredWidth,
         start->infraredHeight, drv.infraredSize, "IR insert frame error src %dx%d insert %dx%d",
         "irbuf[%p] size (%u) maxlen(%u)"},
    };
    for (u32 camera : {DFR_VISIBLE, DFR_INFRARED})
        if (prepare(drv.insertFrames[camera], pictures[camera].frame, camera) != 0)
            return -1;
    drv.insertType = type;
    drv.insertId = start->pictureId;
    // Pictures that don't fit leave the frames empty: the host sees that there is nobody.
    if (!fits(pictures[DFR_VISIBLE]) || !fits(pictures[DFR_INFRARED]))
        return 0;
    LOG_INFO("insert info type %d wl %dx%d ir %dx%d!", type, start->visibleWidth,
             start->visibleHeight, start->infraredWidth, start->infraredHeight);
    for (u32 camera : {DFR_VISIBLE, DFR_INFRARED})
        insert(pictures[camera], drv.insertFrames[camera]);
    return 0;
}

i32 Dfr_drvInsertYuvFrms(const char *visPath, const char *nirPath)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    std::lock_guard starting(drv.startLock);
    drv.statusThread.park();
    dsp::Cleanup goOn([&] { drv.statusThread.wake(); });
    const char *paths[DFR_CAMERA_NUM] = {visPath, nirPath};
    const DFR_SIZE sizes[DFR_CAMERA_NUM] = {drv.visibleSize, drv.infraredSize};
    for (u32 camera : {DFR_VISIBLE, DFR_INFRARED}) {
        const char *path = paths[camera];
        if (!path || access(path, F_OK) != 0)
            continue;
        SAL_FRAME_BUF &frame = drv.insertFrames[camera];
        if (prepare(frame, sizes[camera], camera) != 0)
            return -1;
        if (SAL_ReadFile(path, frame.virAddr[0], frame.bufLen) < 0) {
            LOG_WARN("Read path: %s fail ", path);
            return -1;
        }
    }
    if (visPath || nirPath) {
        drv.insertType = !nirPath   ? DFR_INSERT_VISIBLE
                         : !visPath ? DFR_INSERT_INFRARED
                                    : DFR_INSERT_BOTH;
        LOG_WARN("Insert yuv files ");
    } else {
        LOG_WARN("Path null, close test ");
    }
    std::lock_guard guard(drv.lock);
    drv.pstCurInProp.insertFrm = visPath || nirPath;
    return 0;
}
