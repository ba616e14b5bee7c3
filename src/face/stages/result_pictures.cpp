#include "face/stages/result_pictures.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "face/dfr_buffer.h"
#include "face/stages/image_encoder.h"
#include "face/stages/visible_face.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/status.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

// --- Files ---------------------------------------------------------------------------------------

/** The first order of a process is good for 50 moments, later ones for one. */
bool takeDump()
{
    constexpr u32 dumpNum = 50;
    static std::atomic<u32> count;
    if (!g_stDspStatus.saveSwitch)
        return false;
    if (++count >= dumpNum)
        g_stDspStatus.saveSwitch = 0;
    return true;
}

struct Path {
    char text[512];
};

Path pathOf(const char *format, ...) __attribute__((format(printf, 1, 2)));

Path pathOf(const char *format, ...)
{
    Path path;
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(path.text, sizeof(path.text), format, arguments);
    va_end(arguments);
    return path;
}

/** Place and points of a face, for file names. */
Path placeText(const DfrFaceRec &face)
{
    const auto &[x, y, w, h] = face.rect;
    const auto &p = face.points;
    return pathOf("%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f", x, y, w, h, p[0].x,
                  p[0].y, p[1].x, p[1].y, p[2].x, p[2].y, p[3].x, p[3].y, p[4].x, p[4].y);
}

void append(const SAL_FRAME_BUF &frame, const Path &path)
{
    SAL_WriteFile(path.text, frame.virAddr[0], frame.bufLen);
}

constexpr struct {
    const char *name;
    DFR_FRAME base;
    DFR_FRAME mid;
} cameras[DFR_CAMERA_NUM] = {{"VIS", VIS_BASE, VIS_MID}, {"NIR", NIR_BASE, NIR_MID}};

DfrFaceRec faceOf(const DfrBuffer &buf, u32 person, u32 camera)
{
    return camera == DFR_VISIBLE ? dsp::visibleFace(buf.moment, person)
                                 : buf.moment.persons[person].face[DFR_INFRARED];
}

void dumpRecognition(const DfrBuffer &buf)
{
    constexpr u32 numbers[DFR_CAMERA_NUM] = {1, 5};
    for (u32 camera = 0; camera < buf.prop.camNum; camera++) {
        const SAL_FRAME_BUF &frame = buf.stBufPrms[cameras[camera].mid];
        append(frame,
               pathOf("/%s_%u_%u_%d_%d_%s.yuv", dsp::dataFolder, buf.frameId, numbers[camera],
                      frame.width, frame.height, placeText(faceOf(buf, 0, camera)).text));
    }
}

/** By the debug shell's order: 1 all, 2 those who may be alive, 3 the others. */
bool isLivenessWanted(const DfrBuffer &buf)
{
    if (!buf.prop.isOpenFaceLd || buf.prop.solidType != DFR_LD_ENGINE)
        return false;
    const float score = buf.moment.results[0].livenessScore;
    switch (g_stDspStatus.sQoxNv12) {
    case 1:
        return true;
    case 2:
        return score >= g_stDspStatus.lvthresh;
    case 3:
        return score < g_stDspStatus.lvthresh;
    }
    return false;
}

void dumpLiveness(const DfrBuffer &buf)
{
    const SAL_FRAME_BUF &frame = buf.stBufPrms[NIR_MID];
    append(frame, pathOf("%s/%u_5_%d_%d_%s_%6f.yuv", dsp::dataFolder, buf.frameId, frame.width,
                         frame.height, placeText(faceOf(buf, 0, DFR_INFRARED)).text,
                         buf.moment.results[0].livenessScore));
}

// --- The host's pictures -------------------------------------------------------------------------

/** By their index in DfrPicCbCtrl. */
constexpr struct {
    DFR_FRAME frame;
    DFR_CAMERA camera;
    bool isJpeg;  // else the frame itself
    bool isSaved; // while the debug shell wants files
} pictureTable[] = {
    {VIS_LIVE, DFR_VISIBLE, false, false}, {VIS_MID, DFR_VISIBLE, true, true},
    {VIS_BASE, DFR_VISIBLE, true, false},  {NIR_LIVE, DFR_INFRARED, false, false},
    {NIR_MID, DFR_INFRARED, true, true},   {NIR_BASE, DFR_INFRARED, true, false},
};

void addPictures(DfrBuffer &buf, u32 person)
{
    DFR_1VN_RESULT &record = buf.moment.results[person];
    const DFR_JPEG &room = Dfr_drvGetDrvInfo()->pictures;
    const bool isSaving = g_stDspStatus.saveSwitch;
    u32 used = 0;
    for (u32 i = 0; i < std::size(pictureTable); i++) {
        const auto &[index, camera, isJpeg, isSaved] = pictureTable[i];
        const SAL_FRAME_BUF &frame = buf.stBufPrms[index];
        const bool isWanted = buf.prop.pictures.pictures[i];
        if (camera >= buf.prop.camNum)
            continue;
        if (!isJpeg) {
            if (isWanted)
                record.pictures[i] = {frame.virAddr[0], frame.bufLen};
            continue;
        }
        if (!room.data || !(isWanted || isSaving))
            continue;
        u8 *jpeg = room.data + used;
        u32 length = room.length - used;
        if (Dfr_drvImageEnc(&frame, jpeg, &length) != 0) {
            LOG_DEBUG("Dfr_drvImageEnc is error");
            continue;
        }
        if (isWanted)
            record.pictures[i] = {jpeg, length};
        if (isSaving && isSaved) {
            const Path path = pathOf("/mnt/pic/%u_%u_%u_%u_%s.jpg", buf.frameId, i, frame.width,
                                     frame.height, placeText(faceOf(buf, person, camera)).text);
            SAL_WriteFileWb(path.text, jpeg, length);
        }
        used += length;
    }
}

} // namespace

void Dfr_drvSaveYuv(const DfrBuffer *buf)
{
    if (!takeDump())
        return;
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const auto &[name, base, mid] = cameras[camera];
        const auto save = [&](DFR_FRAME index, const char *size) {
            const SAL_FRAME_BUF &frame = buf->stBufPrms[index];
            append(frame, pathOf("%s/%s_%s_%u_%ux%u.yuv", dsp::dataFolder, name, size, buf->frameId,
                                 frame.width, frame.height));
        };
        if (buf->hasBase[camera])
            save(base, "mainfd_BASE");
        if (buf->hasLive[camera])
            save(mid, "mainfd_BIG");
        if (buf->hasLive[camera] && camera == DFR_INFRARED)
            save(NIR_LIVE, "mainfd_LIVE");
    }
}

i32 Dfr_drvSaveFrame(DfrBuffer *buf, u32 person)
{
    if (person == 0) {
        if (takeDump())
            dumpRecognition(*buf);
        if (isLivenessWanted(*buf))
            dumpLiveness(*buf);
    }
    if (buf->prop.pictures.enable == 1 || g_stDspStatus.saveSwitch == 1)
        addPictures(*buf, person);
    return 0;
}
