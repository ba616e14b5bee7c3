#include "face/pictures/face_search.h"

#include <algorithm>
#include <cstring>

#include "face/pictures/bm_debug.h"
#include "face/pictures/picture_engine.h"
#include "face/pictures/picture_size.h"
#include "platform/align.h"
#include "platform/frame_transform.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

// The tries after the first: the picture as large as it gets, then ever smaller, then a smaller one
// in the corner of ever smaller canvases.
constexpr u32 firstCanvas = 10;
constexpr u32 tryNum = 15;
constexpr u32 canvasLevel = 4; // of the picture on the canvases

enum class Search { Found, Nothing, Failed };

Search search(BmBufInfo &buf)
{
    if (Dfr_ImageDFR(&buf, SOC_MODE_PICTURE_FACES) != 0)
        return Search::Failed;
    DFR_ENG_RESULT &answer = buf.answer;
    if (answer.status == 0 && answer.faceNum == 0)
        answer.status = SOC_FACE_NONE;
    return answer.status == 0 ? Search::Found : Search::Nothing;
}

Search Dfr_ImageRotateAll(BmBufInfo &buf)
{
    for (u32 turns : {1, 2, 3}) {
        if (dsp::turnPicture(buf, turns, "RotDet") != 0) {
            buf.answer.status = -1; // not "no face": some turns are missing
            return Search::Nothing;
        }
        const Search result = search(buf);
        if (result == Search::Found)
            buf.rotation = turns;
        if (result != Search::Nothing)
            return result;
    }
    return Search::Nothing;
}

// --- Other sizes ---------------------------------------------------------------------------------

/** Enlarges the buffer's picture until it fills its frame. One that nearly does stays. */
void Dfr_ImageDetectUpYuv(BmBufInfo &buf)
{
    constexpr u32 largeSide = 928;
    SAL_FRAME_BUF &picture = buf.frame;
    if (picture.width >= largeSide || picture.height >= largeSide)
        return;
    SAL_FRAME_BUF &enlarged = *buf.frames[0];
    const DFR_SIZE size = dsp::fullSize(picture.width, picture.height);
    HAL_salBuffUpdateStruct(&enlarged, size.width, size.height, 4);
    if (i32 status = HAL_bufQuickScale(&picture, &enlarged))
        LOG_ERROR("HAL_bufQuickScale err ret = %d", status);
    else
        dsp::copyPicture(enlarged, picture);
}

/** Reduces the buffer's picture into frames[0]: from level 1, its own size, to 9, 80 pixels. */
i32 Dfr_ImageDetectDownYuv(BmBufInfo &buf, u32 level)
{
    constexpr u32 smallest = 80; // of the shorter side
    const SAL_FRAME_BUF &picture = buf.frame;
    const auto [shorter, longer] = std::minmax({picture.width, picture.height});
    const u32 side = dsp::alignDown((shorter - smallest) * (9 - level) / 8 + smallest, 4);
    const u32 other = dsp::alignDown(side * longer / shorter, 4);
    const bool isUpright = picture.width <= picture.height;
    return dsp::reducePicture(picture, *buf.frames[0],
                              isUpright ? DFR_SIZE{side, other} : DFR_SIZE{other, side});
}

/** Puts the buffer's picture on grey; `part` of 5 of the room that its longer side has left. */
void drawOnCanvas(BmBufInfo &buf, u32 part)
{
    constexpr u8 grey = 0x80;
    const SAL_FRAME_BUF &picture = buf.frame;
    SAL_FRAME_BUF &canvas = *buf.frames[0];
    const u32 longer = std::max(picture.width, picture.height);
    const u32 side = longer + (BM_FRAME_SIDE - longer) * part / 5;
    HAL_salBuffUpdateStruct(&canvas, dsp::alignDown(picture.width * side / longer, 4),
                            dsp::alignDown(picture.height * side / longer, 4), 4);
    memset(canvas.virAddr[0], grey, canvas.bufLen);
    dsp::copyPart(picture, {0, 0, picture.width, picture.height}, canvas);
}

/** Makes frames[0] the picture of a try. */
i32 prepareTry(BmBufInfo &buf, u32 index)
{
    if (index < firstCanvas)
        return Dfr_ImageDetectDownYuv(buf, index);
    if (index == firstCanvas) {
        if (Dfr_ImageDetectDownYuv(buf, canvasLevel) != 0)
            return -1;
        dsp::copyPicture(*buf.frames[0], buf.frame);
    }
    drawOnCanvas(buf, tryNum - index);
    return 0;
}

Search searchOtherSizes(BmBufInfo &buf)
{
    Dfr_ImageDetectUpYuv(buf);
    for (u32 i = 1; i < tryNum; i++) {
        if (prepareTry(buf, i) != 0)
            continue;
        dsp::saveBmFrame(buf, *buf.frames[0], "det");
        const Search result = search(buf);
        if (result == Search::Found)
            buf.isReduced = 1;
        if (result != Search::Nothing)
            return result;
    }
    return Search::Nothing;
}

} // namespace

i32 dsp::turnPicture(BmBufInfo &buf, u32 turns, const char *step)
{
    const SAL_FRAME_BUF &picture = buf.frame;
    const bool isUpsideDown = turns == 2;
    HAL_salBuffUpdateStruct(buf.frames[0], isUpsideDown ? picture.width : picture.height,
                            isUpsideDown ? picture.height : picture.width, 4);
    SAL_FRAME_BUF turned = *buf.frames[0];
    turned.rotate = turns;
    if (HAL_bufQuickRotate(&picture, &turned) != 0) {
        LOG_ERROR("ZOR_yuv_Image RotateProc err,rotAngle %u !!!", turns * 90);
        return -1;
    }
    saveBmFrame(buf, turned, step, turns);
    return 0;
}

i32 Dfr_ImageFaceDetect(BmBufInfo *info)
{
    BmBufInfo &buf = *info;
    dsp::saveBmFrame(buf, *buf.frames[0], "det");
    Search result = search(buf);
    if (result == Search::Nothing && g_bmSwitches.isTurning)
        result = Dfr_ImageRotateAll(buf);
    if (result == Search::Nothing && g_bmSwitches.isTrying)
        result = searchOtherSizes(buf);
    if (result == Search::Found)
        return 0;

    const auto &[width, height] = DFR_SIZE{buf.frames[0]->width, buf.frames[0]->height};
    if (buf.answer.status == SOC_FACE_NONE) {
        LOG_ERROR("detect num is 0! w %d h %d", width, height);
        buf.code = BM_NO_FACE;
    } else {
        LOG_ERROR("landmask fail!, ret = %x,w %d h %d", buf.answer.status, width, height);
        buf.code = BM_DETECTION_FAILED;
    }
    return -1;
}
