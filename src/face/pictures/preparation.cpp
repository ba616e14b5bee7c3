// Makes of a picture that has been read what the engine is to learn, and the file that the host
// gets back.
#include <algorithm>
#include <cstring>

#include "encode/jpeg_drv.h"
#include "face/pictures/bm_debug.h"
#include "face/pictures/compressed_head.h"
#include "face/pictures/decode_buffer.h"
#include "face/pictures/face_search.h"
#include "face/pictures/picture_engine.h"
#include "face/pictures/picture_reader.h"
#include "face/pictures/picture_size.h"
#include "face/stages/image_encoder.h"
#include "picture/bmp.h"
#include "platform/align.h"
#include "platform/geometry.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/compressed_picture.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr DFR_SIZE modelSize = {352, 432}; // of a picture cut to its face

i32 fail(BmBufInfo &buf, BM_RESULT_CODE code)
{
    buf.code = code;
    return -1;
}

bool isLarger(const SAL_FRAME_BUF &picture, const DFR_SIZE &size)
{
    return picture.width > size.width && picture.height > size.height;
}

/** Whether there is more to see than a face. */
bool isSearched(const BmBufInfo &buf)
{
    const auto &[width, height] = modelSize;
    const SAL_FRAME_BUF &picture = *buf.frames[0];
    return picture.width >= width && picture.height >= height &&
           (picture.width != width || picture.height != height) && buf.skipDetection != 1;
}

// --- A picture of the face -----------------------------------------------------------------------

/** Whether a crop shows the whole face, but for what rounding takes away. */
bool holdsFace(const SAL_CROP &crop, const SAL_FRAME_BUF &picture, const NORM_RECT &face)
{
    constexpr float rounding = 4;
    const auto holds = [](u32 start, u32 length, float faceStart, float faceLength, u32 side) {
        const float first = std::max(faceStart, 0.0F) * side;
        const float end = std::min(faceStart + faceLength, 1.0F) * side;
        return start <= first + rounding && end <= start + length + rounding;
    };
    return holds(crop.left, crop.width, face.x, face.w, picture.width) &&
           holds(crop.top, crop.height, face.y, face.h, picture.height);
}

/**
 * Cuts frames[0] to the face that has been found in it. A face that is too close for the shape of
 * such pictures keeps the whole one.
 */
i32 Dfr_ImageCropScale(BmBufInfo &buf)
{
    const auto &[width, height] = modelSize;
    const u32 divisor = SAL_calMaxComDivisor(width, height);
    SAL_FRAME_BUF &picture = *buf.frames[0];
    SAL_CROP crop;
    if (i32 status =
            SAL_calCropRectWithRatio(picture.width, picture.height, width / divisor,
                                     height / divisor, divisor, 1, &buf.answer.face.rect, &crop)) {
        LOG_ERROR("SAL_calCropRectWithRatio fail !");
        LOG_ERROR("CropScale err ret %d", status);
        return -1;
    }
    crop.width = dsp::alignDown(crop.width, 4);
    crop.height = dsp::alignDown(crop.height, 4);
    if (!holdsFace(crop, picture, buf.answer.face.rect))
        return 0;
    HAL_salBuffUpdateStruct(&buf.frame, crop.width, crop.height, 4);
    dsp::copyPart(picture, crop, buf.frame);
    dsp::saveBmFrame(buf, buf.frame, "beforeCrop");

    if (!isLarger(buf.frame, modelSize))
        dsp::copyPicture(buf.frame, picture);
    else if (dsp::reducePicture(buf.frame, picture, modelSize) != 0)
        return -1;
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_CROP, picture.width, picture.height);
    dsp::saveBmFrame(buf, picture, "cropScale");
    return 0;
}

/** Replaces the host's file by a JPEG of frames[0]. */
i32 encode(BmBufInfo &buf)
{
    SAL_FRAME_BUF jpeg = {};
    jpeg.virAddr[0] = buf.picture;
    jpeg.bufLen = BM_PICTURE_MAX;
    jpeg.quality = buf.prop.encQuality ? buf.prop.encQuality : DFR_JPEG_QUALITY;
    if (dsp::encodeWithoutText(JPEG_DEV_FACE, *buf.frames[0], jpeg) != 0) {
        LOG_ERROR("Dfr_drvImageEnc error !");
        return -1;
    }
    if (jpeg.bufLen == 0) {
        LOG_ERROR("outSize is zero !");
        return -1;
    }
    buf.length = jpeg.bufLen;
    return 0;
}

/** The face is learnt from the very picture that the host gets. */
i32 Dfr_ImageEncAndDec(BmBufInfo &buf)
{
    SAL_FRAME_BUF &picture = *buf.frames[0];
    if (encode(buf) != 0)
        return -1;
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_ENC, picture.width, picture.height);
    if (Dfr_drvImageDec(buf.picture, buf.length, &picture) != 0) {
        LOG_ERROR("Dfr_drvImageDec error !");
        return -1;
    }
    HAL_memFlushCache(picture.virAddr[0], picture.bufLen);
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_REDEC, picture.width, picture.height);
    return 0;
}

// --- Compressed pictures -------------------------------------------------------------------------

/** Replaces the host's file by the compressed form of frames[0], and that by what is left of it. */
i32 compress(BmBufInfo &buf)
{
    constexpr u8 grey = 0x80;
    SAL_FRAME_BUF &picture = *buf.frames[0];
    u8 *payload = buf.picture + BM_COMPRESSED_HEAD;
    memset(payload, 0, SOC_COMPRESSED_SIZE); // the codec's answer doesn't tell a failure
    image_compress(picture.virAddr[0], picture.width, picture.height, SOC_COMPRESSED_FORMAT,
                   payload, SOC_COMPRESSED_SIZE);
    memset(picture.virAddr[0], grey, picture.bufLen);
    u32 width = SOC_COMPRESSED_WIDTH, height = SOC_COMPRESSED_HEIGHT;
    if (image_decompress(payload, SOC_COMPRESSED_SIZE, picture.virAddr[0], &width, &height,
                         SOC_COMPRESSED_FORMAT) == 0) {
        LOG_ERROR("Jpeg Dec Failed, iRet = %d %d %d!!!", 0, width, height);
        return -1;
    }
    HAL_salBuffUpdateStruct(&picture, width, height, 4);
    HAL_memFlushCache(picture.virAddr[0], picture.bufLen);

    buf.length = buf.compressedLength = BM_COMPRESSED_HEAD + SOC_COMPRESSED_SIZE;
    const ImgCompHead head = {0, BM_COMPRESSED_HEAD, buf.length, width, height};
    Dfr_ImagePutCompressHead(buf.picture, &head, &buf.answer.face);
    return 0;
}

/** Blue, green and red of a row of NV12 with the full range of levels. */
u8 *writeBmpRow(const u8 *luma, const u8 *chroma, u32 width, u8 *out)
{
    for (u32 x = 0; x < width; x++) {
        const i32 u = chroma[x / 2 * 2] - 128;
        const i32 v = chroma[x / 2 * 2 + 1] - 128;
        for (i32 share : {u * 455 >> 8, -((u * 88 + v * 184) >> 8), v * 360 >> 8})
            *out++ = std::clamp(luma[x] + share, 0, 255);
    }
    return out;
}

/** Replaces the host's file by a BMP of frames[0]. */
i32 writeBmp(BmBufInfo &buf)
{
    constexpr u32 pixelBytes = 3;
    const SAL_FRAME_BUF &picture = *buf.frames[0];
    const u32 length = picture.width * picture.height * pixelBytes + sizeof(dsp::BmpHeader);
    if (length > BM_PICTURE_MAX) {
        LOG_ERROR("no room for a bmp of %d x %d", picture.width, picture.height);
        return -1;
    }
    u8 *out = dsp::writeBmpHeader(buf.picture, picture.width, picture.height, pixelBytes);
    for (u32 y = picture.height; y-- > 0;)
        out = writeBmpRow(picture.virAddr[0] + y * picture.stride[0],
                          picture.virAddr[1] + y / 2 * picture.stride[1], picture.width, out);
    buf.length = length;
    return 0;
}

/** Replaces a compressed picture by a file that any viewer opens. */
i32 Dfr_ImageCompressProc(BmBufInfo &buf)
{
    if ((buf.mode == BM_MODE_TO_BMP ? writeBmp(buf) : encode(buf)) == 0)
        return 0;
    LOG_ERROR("enc jpeg fail!");
    return fail(buf, BM_UNREADABLE);
}

} // namespace

i32 Dfr_ImageFacePreProcess(BmBufInfo *info)
{
    BmBufInfo &buf = *info;
    SAL_FRAME_BUF &picture = *buf.frames[0];
    if (buf.rotation > 0) {
        LOG_WARN("JPG RotParse: angle = %u !", buf.rotation * 90);
        if (dsp::turnPicture(buf, buf.rotation, "rot") != 0)
            return fail(buf, BM_DETECTION_FAILED);
        dsp::copyPicture(picture, buf.frame); // later tries begin with the turned picture, too
    } else {
        dsp::copyPicture(buf.frame, picture);
    }

    bool isCropped = false;
    if (isSearched(buf)) {
        if (Dfr_ImageFaceDetect(&buf) != 0)
            return -1;
        Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_DET, picture.width, picture.height);
        isCropped = isLarger(picture, modelSize);
    }

    if (buf.kind == BM_KIND_COMPRESSED)
        return Dfr_ImageCompressProc(buf);
    if (buf.mode == BM_MODE_COMPRESS)
        return compress(buf) == 0 ? 0 : fail(buf, BM_UNREADABLE);

    const bool isFilesOwn =
        buf.kind == BM_KIND_JPEG && !buf.isReduced && !isCropped && buf.rotation == 0;
    if (isFilesOwn && !g_bmSwitches.isForced)
        return 0;
    if (isCropped && Dfr_ImageCropScale(buf) != 0)
        return fail(buf, BM_SCALING_FAILED);
    if (Dfr_ImageEncAndDec(buf) != 0) {
        LOG_ERROR("enc and dec jpeg fail!");
        return fail(buf, BM_UNREADABLE);
    }
    return 0;
}
