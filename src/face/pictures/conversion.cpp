#include "face/pictures/conversion.h"

#include <mutex>
#include <utility>

#include "encode/jpeg_drv.h"
#include "face/dfr_start.h"
#include "face/pictures/bm_buffer.h"
#include "face/pictures/decode_buffer.h"
#include "face/pictures/picture_engine.h"
#include "face/stages/image_encoder.h"
#include "picture/image_scale.h"
#include "picture/jdec_drv.h"
#include "platform/align.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u32 smallestSide = 32;
constexpr u32 largestWidth = 1920;
constexpr u32 largestHeight = 1080;
constexpr u32 lineAlign = 4; // of the encoder

/** What the scaler works in, made by the first command. */
struct {
    std::mutex lock;
    bool isCreated;
    SAL_FRAME_BUF in;
    SAL_FRAME_BUF out;
} scaling;

SAL_FRAME_BUF fileOf(const u8 *data, u32 length)
{
    SAL_FRAME_BUF file = {};
    file.virAddr[0] = const_cast<u8 *>(data);
    file.bufLen = length;
    return file;
}

/** -1 for a file that is no picture. */
i32 readSize(const SAL_FRAME_BUF &file, DFR_SIZE &size)
{
    u32 type;
    Jdec_drvParse(&file, &size.width, &size.height, &type);
    return type == JDEC_PIC_RAW ? -1 : 0;
}

/** These may be the first commands for faces at all. */
i32 createEncoder()
{
    if (Dfr_drvCreateHal() != 0) {
        LOG_ERROR("Dfr_drvCreateHal fail!");
        return -1;
    }
    if (Jpeg_drvExtraCreate(JPEG_DEV_FACE) != 0) {
        LOG_ERROR("Jpeg_drvCreate err !!!");
        return -1;
    }
    return 0;
}

/** Decodes into g_bmDecode, whose lock the caller holds until it has used the picture. */
i32 decode(const SAL_FRAME_BUF &file, SAL_FRAME_BUF &picture)
{
    if (Dfr_ImageDecBufInit() != 0) {
        LOG_ERROR("imgDecode.pBuf mallc fail!");
        return -1;
    }
    picture = {};
    picture.virAddr[0] = g_bmDecode.data;
    picture.bufLen = g_bmDecode.size;
    picture.align = lineAlign;
    if (Jdec_drvDecOnePic(&file, &picture) != 0) {
        LOG_ERROR("Dec Failed !!!");
        return -1;
    }
    return 0;
}

// --- Scaling -------------------------------------------------------------------------------------

i32 checkSource(const SAL_FRAME_BUF &file)
{
    constexpr u32 largestSide = 1920;
    constexpr u32 mostPixels = largestWidth * largestHeight;
    constexpr u32 fewestPixels = smallestSide * smallestSide;
    DFR_SIZE size;
    if (readSize(file, size) != 0) {
        LOG_ERROR("Jpeg parse fail!!!");
        return -1;
    }
    const auto &[width, height] = size;
    if (width > largestSide || height > largestSide) {
        LOG_ERROR("Jpeg width or height length too larger width*height: %dx%d!", width, height);
        return -1;
    }
    if (width * height > mostPixels) {
        LOG_ERROR("Jpeg resolution too large width*height: %dx%d!", width, height);
        return -1;
    }
    if (width * height < fewestPixels) {
        LOG_ERROR("Jpeg resolution too small width*height: %dx%d!", width, height);
        return -1;
    }
    return 0;
}

i32 check(const JPG_SCALE_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstJpgScale is Null !!!");
        return -1;
    }
    if (!prm->srcJpgAddr || prm->srcJpgSize == 0) {
        LOG_ERROR("srcJpgAddr uiAddr is Null !!!");
        return -1;
    }
    if (prm->srcJpgSize > BM_PICTURE_MAX) {
        LOG_ERROR("JPG size = %d, exceed  %d!!!", prm->srcJpgSize, BM_PICTURE_MAX);
        return -1;
    }
    if (checkSource(fileOf(prm->srcJpgAddr, prm->srcJpgSize)) != 0)
        return -1;
    const auto &[width, height] = DFR_SIZE{prm->dstJpgWidth, prm->dstJpeHeight};
    if (width < smallestSide || height < smallestSide) {
        LOG_ERROR("Jpeg width or height length too small width*height: %dx%d!", width, height);
        return -1;
    }
    if (width > largestWidth || height > largestHeight) {
        LOG_ERROR("dst Jpeg width or height length too large width*height: %dx%d!", width, height);
        return -1;
    }
    return 0;
}

/** Where a side ends after the first pass: the scaler changes one by less than 16 times. */
u32 firstPass(u32 from, u32 to)
{
    constexpr u32 most = 16;
    constexpr u32 step = 15;
    if (to * most <= from)
        return dsp::alignUp((from + step - 1) / step, 2);
    return to >= from * most ? from * step : to;
}

/** Scales the file onto white; `result` is one of the scaling frames. */
i32 scale(const SAL_FRAME_BUF &file, const DFR_SIZE &target, SAL_FRAME_BUF &result)
{
    SAL_FRAME_BUF from = scaling.in, to = scaling.out;
    {
        std::lock_guard guard(g_bmDecode.lock);
        SAL_FRAME_BUF decoded;
        if (decode(file, decoded) != 0 || decoded.bufLen > from.bufLen)
            return -1;
        dsp::copyPicture(decoded, from);
    }
    if (imageScaleNV12Pre(&from, &to, target.width, target.height) != 0) {
        LOG_ERROR("imageScaleNV12Pre err !!!");
        return -1;
    }
    const DFR_SIZE last = {to.width, to.height};
    const DFR_SIZE first = {firstPass(from.width, last.width), firstPass(from.height, last.height)};
    for (const auto &[width, height] : {first, last}) {
        if (from.width == width && from.height == height)
            continue;
        dsp::layOutNv12(to, width, height, dsp::alignUp(width, lineAlign));
        if (imageJpegScaleProc(&from, &to) != 0) {
            LOG_ERROR("imageJpegScaleProc err !!!");
            return -1;
        }
        std::swap(from, to);
    }
    if (imageScaleNV12Padding(&from, &to, target.width, target.height) != 0) {
        LOG_ERROR("imageScaleNV12Padding err !!!");
        return -1;
    }
    result = to;
    return 0;
}

} // namespace

i32 Dfr_ImageJpegScale(JPG_SCALE_PRM *pstJpgScale)
{
    if (check(pstJpgScale) != 0)
        return -1;
    JPG_SCALE_PRM &prm = *pstJpgScale;
    LOG_INFO("input info: srcJpgAddr=%p, srcJpgSize=%d, dstJpgWidth=%d, dstJpeHeight=%d",
             prm.srcJpgAddr, prm.srcJpgSize, prm.dstJpgWidth, prm.dstJpeHeight);
    if (createEncoder() != 0)
        return -1;

    std::lock_guard guard(scaling.lock);
    if (!scaling.isCreated && imageScaleBuffInit(&scaling.in, &scaling.out) != 0) {
        LOG_ERROR("ZOR_ImageScaleBuffInit err !!!");
        return -1;
    }
    scaling.isCreated = true;
    const DFR_SIZE target = {dsp::alignDown(prm.dstJpgWidth, 2),
                             dsp::alignDown(prm.dstJpeHeight, 2)};
    SAL_FRAME_BUF scaled;
    if (scale(fileOf(prm.srcJpgAddr, prm.srcJpgSize), target, scaled) != 0)
        return -1;
    prm.codedWidth = target.width;
    prm.codedHeight = target.height;
    u32 length = prm.uiSize;
    if (Dfr_drvImageEnc(&scaled, prm.uiAddr, &length) != 0) {
        LOG_ERROR("Dfr_drvImageEnc_ext err !!!");
        return -1;
    }
    prm.uiSize = length;
    LOG_INFO("pstJpgScale->uiSize %d", prm.uiSize);
    return 0;
}

// --- Conversion ----------------------------------------------------------------------------------

i32 Dfr_ImageGetBMP24ToJpeg(BMP_TO_JPEG_PRM *pstBmpToJpeg)
{
    if (!pstBmpToJpeg) {
        LOG_ERROR("pstBmpToJpeg is Null !!!");
        return -1;
    }
    BMP_TO_JPEG_PRM &prm = *pstBmpToJpeg;
    if (!prm.uiAddr || prm.uiBmpSize == 0) {
        LOG_ERROR("pstBmpToJpeg uiAddr is Null !!!");
        return -1;
    }
    if (prm.uiBmpSize >= prm.uiSize || prm.uiBmpSize > BM_PICTURE_MAX) {
        LOG_ERROR("(uiBmpSize(%d) exceed(uiSize(%d) or MAX(%d))) not satisfied!!!", prm.uiBmpSize,
                  prm.uiSize, BM_PICTURE_MAX);
        return -1;
    }
    if (createEncoder() != 0)
        return -1;
    const SAL_FRAME_BUF file = fileOf(prm.uiAddr, prm.uiBmpSize);
    DFR_SIZE size;
    if (readSize(file, size) != 0) {
        LOG_ERROR("parse fail!!!");
        return -1;
    }
    if (size.width < smallestSide || size.height < smallestSide) {
        LOG_ERROR("picture too small %dx%d !!!", size.width, size.height);
        return -1;
    }

    std::lock_guard guard(g_bmDecode.lock);
    SAL_FRAME_BUF decoded;
    if (decode(file, decoded) != 0)
        return -1;
    u32 length = prm.uiSize - prm.uiBmpSize;
    if (Dfr_drvImageEnc(&decoded, prm.uiAddr + prm.uiBmpSize, &length) != 0) {
        LOG_ERROR("Dfr_drvImageEnc_ext err !!!");
        return -1;
    }
    prm.uiJpegSize = length;
    prm.uiSize = prm.uiBmpSize + length;
    return 0;
}
