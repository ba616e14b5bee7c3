// Finds the scene behind each character, and measures how bright it is.
#include "encode/text/osd_colour.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "capture/capt_geometry.h"
#include "encode/snapshot/jpeg_chn.h"
#include "encode/text/osd_layout.h"
#include "encode/venc_drv.h"
#include "platform/log.h"

// Lays out a line of text for its picture and makes its characters white or black, whichever
// stands out from the mean luma behind them. RefreshCharColor asks OSD_drvGetSrcRes for the
// picture's size, has the line laid out, then maps each character's rectangle back into the frame
// and measures it there. The host's picture, where a stream has one, is read while tableLock is
// held. A new colour is only marked in isChanged; the drawing happens elsewhere.
LOG_SOURCE("DSP_VDEC", "osd_drv");

namespace {

constexpr u32 white = 0xFFFF;
constexpr u32 black = 0xF000;
// A mean of 128 still gives white text, 129 gives black.
constexpr u32 firstBright = 129; // luma

SAL_CROP scale(const SAL_CROP &area, u32 fromWidth, u32 fromHeight, u32 width, u32 height)
{
    return {area.left * width / fromWidth, area.top * height / fromHeight,
            area.width * width / fromWidth, area.height * height / fromHeight};
}

/** What the picture with the text shows of the frame; `stream` is nullptr for a snapshot. */
bool findView(u32 osdChan, const VENC_CHN *stream, const SAL_FRAME_BUF &frame, VENC_VIEW &view)
{
    // Only a stream fed by the camera has a view to ask for; the host's picture is recognised by
    // its address and, like a snapshot, is taken whole.
    if (stream && &frame != &stream->userPic)
        return dsp::findView(*stream, view);
    view = {frame.width,
            frame.height,
            {0, 0, 0, frame.width, frame.height},
            stream ? 0 : dsp::snapshotTurn(osdChan - OSD_FIRST_SNAPSHOT)};
    return true;
}

/** Where an area of the picture with the text, which has this size, lies in the frame. */
SAL_CROP findInFrame(SAL_CROP area, u32 width, u32 height, VENC_VIEW view,
                     const SAL_FRAME_BUF &frame)
{
    // Four quarter turns are a full circle, so 4 less the turn undoes it: a picture turned by 1 is
    // turned on by 3.
    area = dsp::turnWindow(area, {width, height}, 4 - view.turn);
    if (view.turn & 1)
        std::swap(width, height);
    area = scale(area, width, height, view.part.width, view.part.height);
    area.left += view.part.x;
    area.top += view.part.y;
    // The stream's source may lie on its side while the frame is upright.
    bool isWide = view.width > view.height;
    if (VIDEO_MATRIX_INFO source;
        isWide != (frame.width > frame.height) && dsp::readSource(source)) {
        area = dsp::turnWindow(area, {view.width, view.height},
                               isWide ? source.rotation : 4 - source.rotation);
        // The turned area is measured on the turned picture, so the sides change places before the
        // last scaling.
        std::swap(view.width, view.height);
    }
    return scale(area, view.width, view.height, frame.width, frame.height);
}

u32 meanLuma(const SAL_FRAME_BUF &frame, const SAL_CROP &area)
{
    constexpr u32 rowStep = 4; // enough to tell dark from bright
    // An area 30 rows high is read at rows 0, 4 and so on to 28, which makes 8 rows. The caller
    // leaves out empty areas, which would divide by zero.
    u32 sum = 0, rows = 0;
    for (u32 y = area.top; y < area.top + area.height; y += rowStep, rows++) {
        const u8 *row = frame.virAddr[0] + y * frame.stride[0] + area.left;
        sum = std::accumulate(row, row + area.width, sum);
    }
    return sum / area.width / rows;
}

} // namespace

i32 OSD_drvGetSrcRes(u32 osdChan, JPEG_SIZE *size)
{
    *size = {};
    if (osdChan >= OSD_FIRST_SNAPSHOT) {
        Jpeg_drvGetPrm(osdChan - OSD_FIRST_SNAPSHOT, size);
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
    // The layout comes first, because it sets shownCount and the rectangles that the loop below
    // reads.
    Osd_drvCharLocationUpdate(osdChan, line, size.width, size.height);
    const VENC_CHN *stream = nullptr;
    if (osdChan < OSD_FIRST_SNAPSHOT && !(stream = dsp::findVencChannel(0, osdChan)))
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
        SAL_CROP area = findInFrame({character.x, line->y, character.width, character.height},
                                    size.width, size.height, view, *frame);
        // Comparing left with the width first keeps the subtraction from wrapping below zero.
        bool isInside = area.left < frame->width && area.width <= frame->width - area.left &&
                        area.top < frame->height && area.height <= frame->height - area.top;
        if (!isInside || !area.width || !area.height)
            continue;
        u32 colour = meanLuma(*frame, area) < firstBright ? white : black;
        // A change still waiting to be drawn must survive a pass in which the colour stays the
        // same.
        character.isChanged |= colour != character.colour;
        character.colour = colour;
    }
    return 0;
}
