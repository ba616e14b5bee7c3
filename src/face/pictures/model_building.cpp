#include "face/pictures/model_building.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>

#include "face/library/face_compare.h"
#include "face/library/jpeg_face_data.h"
#include "face/pictures/bm_debug.h"
#include "face/pictures/model_pacing.h"
#include "face/pictures/model_result.h"
#include "face/pictures/modelling.h"
#include "face/pictures/picture_engine.h"
#include "face/pictures/picture_reader.h"
#include "picture/jpeg_segments.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

// --- What a JPEG says of itself ------------------------------------------------------------------

enum class Known { Nothing, Place, Model };

Known Dfr_ImageGetComData(const BmBufInfo &buf, DFR_FD_INFO &fd, DFR_BM_INFO &bm)
{
    const u32 status = Dfr_getJPEGCOMdata(buf.picture, &buf.length, &fd, &bm, nullptr);
    u32 isInvalid = 1;
    switch (status) {
    case DFR_COM_OK:
        return DfrHal_CheckModel(bm.model, bm.modelLen, &isInvalid) == 0 && !isInvalid
                   ? Known::Model
                   : Known::Place;
    case DFR_COM_OTHER_PLATFORM:
        return Known::Place;
    case DFR_COM_NONE:
        return Known::Nothing;
    default:
        LOG_WARN("can not get jpeg com data!!!, ret = %x", status);
        LOG_WARN("COM_ERR,not care jpeg com!!!");
        return Known::Nothing;
    }
}

/** Quarter turns by which the JPEG is to be shown. */
u32 Dfr_ImageGetrotAngle(std::span<const u8> jpeg)
{
    constexpr size_t farthest = 4097; // where a tag may begin
    constexpr struct {
        u8 orientation[4]; // a tag and its type
        u32 valueAt;       // from the tag on
    } byteOrders[] = {{{0x01, 0x12, 0x00, 0x03}, 9}, {{0x12, 0x01, 0x03, 0x00}, 8}};
    constexpr size_t entrySize = 10;
    if (!dsp::isJpeg(jpeg)) {
        LOG_ERROR("not jpeg!");
        return 0;
    }
    std::span<const u8> rest = jpeg.first(std::min(jpeg.size(), farthest + entrySize));
    while (const auto segment = dsp::takeJpegSegment(rest)) {
        if (segment->marker != dsp::jpegExif)
            continue;
        for (std::span<const u8> at = segment->data; at.size() >= entrySize; at = at.subspan(1))
            for (const auto &[orientation, valueAt] : byteOrders)
                if (memcmp(at.data(), orientation, sizeof(orientation)) == 0)
                    return at[valueAt] == 3 ? 2 : at[valueAt] == 6 ? 1 : at[valueAt] == 8 ? 3 : 0;
    }
    return 0;
}

// --- A given face --------------------------------------------------------------------------------

DfrFaceRec faceOf(const DFR_FD_INFO &fd)
{
    DfrFaceRec face = {};
    face.rect = fd.rect;
    std::ranges::copy(fd.points, face.points);
    face.eyeDist = fd.eyeDist;
    return face;
}

/** Whether a place that comes from outside is one in the picture. */
bool isPlace(const DfrFaceRec &face)
{
    constexpr float edge = 1.0001F; // rounding
    const auto isInside = [](float at) { return at >= 0 && at <= edge; };
    const auto &[x, y, w, h] = face.rect;
    return w > 0 && h > 0 && isInside(x) && isInside(y) && isInside(x + w) && isInside(y + h) &&
           std::ranges::all_of(face.points, [&](const SAL_VideoPoint &point) {
               return isInside(point.x) && isInside(point.y);
           });
}

/** The same place after reading has cut the picture's right and lower edge. */
DfrFaceRec scaled(DfrFaceRec face, const float (&scale)[2])
{
    const auto grow = [](float &start, float &length, float factor) {
        start = std::min(start * factor, 1.0F);
        length = std::min(length * factor, 1 - start);
    };
    grow(face.rect.x, face.rect.w, scale[0]);
    grow(face.rect.y, face.rect.h, scale[1]);
    for (SAL_VideoPoint &point : face.points)
        point = {std::min(point.x * scale[0], 1.0F), std::min(point.y * scale[1], 1.0F)};
    return face;
}

// --- The model -----------------------------------------------------------------------------------

/** How fast models come; only the modelling thread asks. */
void Dfr_imageTimeUpdateInfo(const BmBufInfo &buf, const dsp::BM_TURN &turn)
{
    constexpr u32 rateLength = 25;
    static u64 last, sum;
    static u32 count;
    const u64 now = SAL_getTimeOfJiffies();
    sum += last == 0 ? buf.bmTime[BM_TIME_BM] : now - last;
    last = now;
    count++;
    if (g_bmSwitches.logs[BM_LOG_RATE])
        LOG_INFO("bm %f fps interval %lld bmPicCnt %lld", sum ? count * 1000.0 / sum : 0,
                 turn.interval, u64(turn.count));
    if (count == rateLength)
        sum = count = 0;
}

/** The face of frames[0]. Its place stands in `answer` afterwards, unless it is given. */
i32 Dfr_ImageFaceBuildModel(BmBufInfo &buf)
{
    const u32 width = buf.frames[0]->width;
    const u32 height = buf.frames[0]->height;
    dsp::saveBmFrame(buf, *buf.frames[0], "beforeBm");
    const dsp::BM_TURN turn = dsp::awaitModelTurn();
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_WAIT, width, height);

    buf.code = BM_NO_MODEL;
    if (Dfr_ImageDFR(&buf, SOC_MODE_PICTURE_MODEL) != 0)
        return -1;
    DFR_ENG_RESULT &answer = buf.answer;
    if (answer.status == SOC_FACE_NONE) {
        LOG_ERROR("dfr detect num is 0! YuvW %d  YuvH %d", width, height);
        buf.code = BM_NO_FACE;
        return -1;
    }
    if (answer.status != 0 || answer.featureLen == 0 || answer.featureLen > DFR_FEATURE_MAX) {
        LOG_ERROR("build model fail!, ret = %x width %d height %d", answer.status, width, height);
        return -1;
    }
    if (!buf.hasFace)
        buf.face = answer.face;
    if (i32 status = Dfr_ImageEyeDist(buf.face.points, width, height, &buf.face.eyeDist)) {
        LOG_ERROR("ImageEyeDist cal fail!, ret = %x,w = %d h = %d", status, width, height);
        return -1;
    }
    dsp::bmStep = "bmBuildModelFinished";
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_BM, width, height);
    Dfr_imageTimeUpdateInfo(buf, turn);
    return 0;
}

// --- The result ----------------------------------------------------------------------------------

void setModel(BM_RESULT &result, const u8 *model, u32 length)
{
    result.modelValid = 1;
    result.modelLen = length;
    std::copy_n(model, length, result.model);
}

void setFace(BM_RESULT &result, const DfrFaceRec &face)
{
    result.face = hostFace(face);
    result.eyeDistance = face.eyeDist;
}

/** Writes face and model into the JPEG that the host gets back, as far as it is one with room. */
void addFaceData(BmBufInfo &buf)
{
    constexpr u32 dataSize = 520; // without the model's bytes
    const DFR_ENG_RESULT &answer = buf.answer;
    if (buf.length + dataSize + answer.featureLen > BM_PICTURE_MAX) {
        LOG_WARN("no room for face data, length %u", buf.length);
        return;
    }
    DFR_FD_INFO fd = {};
    fd.rect = buf.face.rect;
    std::ranges::copy(buf.face.points, fd.points);
    fd.eyeDist = buf.face.eyeDist;
    DFR_BM_INFO bm = {};
    std::ranges::copy(answer.feature, bm.model);
    bm.modelLen = answer.featureLen;
    bm.valid = 1;
    DFR_COM_PICTURE picture = {buf.length, buf.picture};
    if (u32 status = Dfr_addCOM2JPEG(&fd, &bm, nullptr, &picture))
        LOG_WARN("com jpeg fail!, ret = %x", status);
    buf.length = picture.length;
}

void sendModel(BmBufInfo &buf)
{
    if (buf.compressedLength == 0)
        addFaceData(buf);
    const DFR_ENG_RESULT &answer = buf.answer;
    BM_RESULT result = dsp::bmResult(buf, BM_OK);
    setModel(result, answer.feature, answer.featureLen);
    setFace(result, buf.face);
    result.pitch = answer.pitch;
    result.yaw = answer.yaw;
    result.roll = answer.roll;
    result.faceScore = answer.faceScore;
    result.helmet = buf.helmet;
    result.mask = u8(buf.attribute.words[SOC_ATTRIBUTE_MASK]);
    result.picture = {buf.length, buf.picture};
    if (buf.compressedLength > 0)
        result.compressed = {buf.compressedLength, buf.picture};
    Dfr_drvBMResultCallBack(&buf, &result);
}

void sendKnownModel(const BmBufInfo &buf, const DFR_FD_INFO &fd, const DFR_BM_INFO &bm)
{
    BM_RESULT result = dsp::bmResult(buf, BM_OK);
    setModel(result, bm.model, bm.modelLen);
    setFace(result, faceOf(fd));
    result.picture = {buf.length, buf.picture};
    Dfr_drvBMResultCallBack(&buf, &result);
}

void sendConverted(const BmBufInfo &buf)
{
    BM_RESULT result = dsp::bmResult(buf, BM_OK);
    result.picture = {buf.length, buf.picture};
    Dfr_drvBMResultCallBack(&buf, &result);
}

/** Prepares a picture in which nobody has said where the face is. */
i32 searchFace(BmBufInfo &buf)
{
    if (buf.kind == BM_KIND_JPEG && g_bmSwitches.isFollowingTurn)
        buf.rotation = Dfr_ImageGetrotAngle({buf.picture, buf.length});
    if (i32 status = Dfr_ImageFacePreProcess(&buf)) {
        LOG_ERROR("Dfr_ImageFacePreProcess error ! ret %d rotAngle %d", status, buf.rotation);
        return -1;
    }
    dsp::bmStep = "bmFacePreProFinished";
    return 0;
}

i32 fail(const BmBufInfo &buf)
{
    Dfr_imageBmCntUpdate(0);
    dsp::sendBmFailure(buf);
    return -1;
}

} // namespace

i32 Dfr_ImageDfrProcess(BmBufInfo *info)
{
    BmBufInfo &buf = *info;
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_TOENG, buf.frame.width, buf.frame.height);
    DFR_FD_INFO fd = {};
    DFR_BM_INFO bm = {};
    const Known known =
        buf.kind == BM_KIND_JPEG ? Dfr_ImageGetComData(buf, fd, bm) : Known::Nothing;
    if (known == Known::Model && buf.mode != BM_MODE_COMPRESS) {
        Dfr_imageBmCntUpdate(1);
        sendKnownModel(buf, fd, bm);
        return 0;
    }
    if (known == Known::Place)
        buf.face = faceOf(fd);

    const DfrFaceRec given = buf.face;
    buf.hasFace = isPlace(given);
    if (buf.hasFace) {
        buf.face = scaled(given, buf.scale);
        dsp::copyPicture(buf.frame, *buf.frames[0]);
    } else if (searchFace(buf) != 0) {
        return fail(buf);
    }
    if (buf.kind == BM_KIND_COMPRESSED && buf.mode >= BM_MODE_TO_JPEG) {
        Dfr_imageBmCntUpdate(1);
        sendConverted(buf);
        return 0;
    }
    if (i32 status = Dfr_ImageFaceBuildModel(buf)) {
        LOG_ERROR("Dfr_ImageFaceBuildModel error ! ret %d ", status);
        return fail(buf);
    }
    if (buf.hasFace) { // the host gets its own file back: the place in it is as before
        const u32 eyeDist = buf.face.eyeDist;
        buf.face = given;
        buf.face.eyeDist = eyeDist;
    }
    Dfr_imageBmCntUpdate(1);
    sendModel(buf);
    dsp::bmStep = "bmCallBackFinished";
    return 0;
}
