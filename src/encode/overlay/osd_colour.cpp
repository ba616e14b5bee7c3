// Finds the scene behind each character, and measures how bright it is.
#include "encode/overlay/osd_colour.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "encode/overlay/osd_layout.h"
#include "encode/snapshot/jpeg_chn.h"
#include "encode/venc_drv.h"
#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 white = 0xFFFF;
constexpr u32 black = 0xF000;
constexpr u32 firstBright = 129; // luma
constexpr u32 firstSnapshotChan = 3;

struct Area {
    u32 x;
    u32 y;
    u32 width;
    u32 height;
};

/** Where an area lay before its picture was turned; the size is that of the turned picture. */
Area turnBack(const Area &area, u32 width, u32 height, u32 turn)
{
    u32 fromRight = width - area.x - area.width;
    u32 fromBottom = height - area.y - area.height;
    switch (turn) {
    case 1:
        return {area.y, fromRight, area.height, area.width};
    case 2:
        return {fromRight, fromBottom, area.width, area.height};
    case 3:
        return {fromBottom, area.x, area.height, area.width};
    }
    return area;
}

Area scale(const Area &area, u32 fromWidth, u32 fromHeight, u32 width, u32 height)
{
    return {area.x * width / fromWidth, area.y * height / fromHeight,
            area.width * width / fromWidth, area.height * height / fromHeight};
}

/** What the picture with the text shows of the frame; `stream` is nullptr for a snapshot. */
bool findView(u32 osdChan, const VENC_CHN *stream, const SAL_FRAME_BUF &frame, VENC_VIEW &view)
{
    if (stream && &frame != &stream->userPic)
        return dsp::findView(*stream, view);
    view = {frame.width,
            frame.height,
            {0, 0, 0, frame.width, frame.height},
            stream ? 0 : dsp::snapshotTurn(osdChan - firstSnapshotChan)};
    return true;
}

/** Where an area of the picture with the text, which has this size, lies in the frame. */
Area findInFrame(Area area, u32 width, u32 height, VENC_VIEW view, const SAL_FRAME_BUF &frame)
{
    area = turnBack(area, width, height, view.turn);
    if (view.turn & 1)
        std::swap(width, height);
    area = scale(area, width, height, view.part.width, view.part.height);
    area.x += view.part.x;
    area.y += view.part.y;
    // The stream's source may lie on its side while the frame is upright.
    bool isWide = view.width > view.height;
    if (isWide != (frame.width > frame.height)) {
        area = turnBack(area, view.width, view.height, isWide ? 3 : 1);
        std::swap(view.width, view.height);
    }
    return scale(area, view.width, view.height, frame.width, frame.height);
}

u32 meanLuma(const SAL_FRAME_BUF &frame, const Area &area)
{
    u32 sum = 0;
    for (u32 y = area.y; y < area.y + area.height; y++) {
        const u8 *row = frame.virAddr[0] + y * frame.stride[0] + area.x;
        sum = std::accumulate(row, row + area.width, sum);
    }
    return sum / area.width / area.height;
}

} // namespace

i32 OSD_drvGetSrcRes(u32 osdChan, JPEG_SIZE *size)
{
    *size = {};
    if (osdChan >= firstSnapshotChan) {
        Jpeg_drvGetPrm(osdChan - firstSnapshotChan, size);
    } else {
        VENC_CHN_PRM prm = {};
        Venc_drvGetPrm(0, osdChan, &prm);
        *size = {prm.width, prm.height};
    }
    if (size->width && size->height)
        return 0;
    LOG_ERROR("width %d ,height %d !!!", size->width, size->height);
    return -1;
}

i32 RefreshCharColor(u32 osdChan, const SAL_FRAME_BUF *frame, OSD_LINE_INFO *line)
{
    JPEG_SIZE size;
    if (OSD_drvGetSrcRes(osdChan, &size) != 0) {
        LOG_ERROR("OSD_drvGetSrcRes error !!!");
        return -1;
    }
    Osd_drvCharLocationUpdate(osdChan, line, size.width, size.height);
    const VENC_CHN *stream = nullptr;
    if (osdChan < firstSnapshotChan && !(stream = dsp::findVencChannel(0, osdChan)))
        return -1;
    dsp::MutexGuard guard(gstVencDrvCtrl.tableLock);
    if (stream && stream->DataRecvMode == VENC_MODE_INSERT_YUV)
        frame = &stream->userPic; // the host's picture, in place of the camera's
    if (!frame->virAddr[0])
        return 0;
    VENC_VIEW view;
    if (!findView(osdChan, stream, *frame, view))
        return -1;
    for (OSD_CHAR_INFO &character : std::span(line->chars, line->shownCount)) {
        Area area = findInFrame({character.x, line->y, character.width, character.height},
                                size.width, size.height, view, *frame);
        bool isInside = area.x < frame->width && area.width <= frame->width - area.x &&
                        area.y < frame->height && area.height <= frame->height - area.y;
        if (isInside && area.width && area.height)
            character.colour = meanLuma(*frame, area) < firstBright ? white : black;
    }
    return 0;
}
