/*
 * Writes the pictures of a moment to the data folder as raw files, for debugging. Both public
 * functions walk a fixed list of frames, skip those that isHeld() denies, build a name with the
 * frame number in it and leave the writing to save(). The buffers are only read.
 */
#include "face/engine/frame_dumps.h"

#include <cstdio>

#include "platform/file.h"

namespace {

constexpr size_t pathLength = 512;

struct DumpRow {
    DFR_FRAME frame;
    const char *name;
};
// The MID frames are called BIG in the file names.
constexpr DumpRow landmarkDumps[] = {
    {VIS_BASE, "VIS_BASE"}, {VIS_MID, "VIS_BIG"},   {NIR_BASE, "NIR_BASE"},
    {NIR_MID, "NIR_BIG"},   {NIR_LIVE, "NIR_LIVE"},
};
constexpr DFR_FRAME searchedFrames[] = {VIS_BASE, VIS_MID, NIR_BASE, NIR_MID};

/** Whether the moment has this picture; the descriptors of others show older ones. */
bool isHeld(const DfrBuffer &buf, DFR_FRAME frame)
{
    // Relies on the order of DFR_FRAME, where the infrared frames start at NIR_BASE. NIR_MID and
    // NIR_LIVE, for example, both depend on hasLive[DFR_INFRARED].
    const DFR_CAMERA camera = frame >= NIR_BASE ? DFR_INFRARED : DFR_VISIBLE;
    const bool isBase = frame == VIS_BASE || frame == NIR_BASE;
    return isBase ? buf.hasBase[camera] : buf.hasLive[camera];
}

void save(const char *path, const SAL_FRAME_BUF &frame)
{
    // Writes bufLen bytes from the first plane on, so the planes must follow each other in one
    // block.
    SAL_WriteFile(path, frame.virAddr[0], frame.bufLen);
}

} // namespace

void DfrHal_saveLandMarkYuvInfo(const DfrBuffer *buf, const SOC_FACE_LANDMARKS *landmarks)
{
    // The count is not looked at, and landmarks must not be NULL; DfrHal_lmCallbackProc returns
    // before this call if it is.
    const auto &[x, y, w, h] = landmarks->faces[0][0].rect;
    const auto &p = landmarks->faces[0][0].points;
    for (const auto &[frame, name] : landmarkDumps) {
        if (!isHeld(*buf, frame))
            continue;
        char path[pathLength];
        snprintf(path, sizeof(path),
                 "%s/%s%u_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f_%6f.yuv",
                 dsp::dataFolder, name, buf->frameId, x, y, w, h, p[0].x, p[0].y, p[1].x, p[1].y,
                 p[2].x, p[2].y, p[3].x, p[3].y, p[4].x, p[4].y);
        save(path, buf->stBufPrms[frame]);
    }
}

void dsp::saveSearchedFrames(const DfrBuffer &buf, const char *head, const char *tail)
{
    for (DFR_FRAME index : searchedFrames) {
        if (!isHeld(buf, index))
            continue;
        const SAL_FRAME_BUF &frame = buf.stBufPrms[index];
        char path[pathLength];
        // Index and size keep the files of one moment apart: with head "fd_" and an empty tail,
        // frame 7 at index 0 and 640 × 480 becomes fd_7_idx_0_640_480.yuv.
        snprintf(path, sizeof(path), "%s/%s%u_idx_%u_%u_%u%s.yuv", dataFolder, head, buf.frameId,
                 index, frame.width, frame.height, tail);
        save(path, frame);
    }
}
