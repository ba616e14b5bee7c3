/*
 * Decodes a picture into the one shared decode buffer and leaves it, cut or reduced to fit, in the
 * buffer's own frame. Ordinary files and compressed ones have an entry each; both check the size
 * and end in takeDecoded. They hold the decode lock until that has finished, because the next
 * picture or a shut-down would take the decoded rows away.
 */
#include "face/pictures/picture_reader.h"

#include "face/pictures/bm_debug.h"
#include "face/pictures/compressed_head.h"
#include "face/pictures/decode_buffer.h"
#include "face/pictures/picture_size.h"
#include "picture/jdec_drv.h"
#include "platform/align.h"
#include "platform/log.h"
#include "soc/compressed_picture.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

constexpr u32 smallestSide = 32;

i32 fail(BmBufInfo &buf, BM_RESULT_CODE code)
{
    buf.code = code;
    return -1;
}

bool isTooSmall(u32 width, u32 height)
{
    // One short side is enough: 32 x 32 passes, 31 x 1000 doesn't.
    return width < smallestSide || height < smallestSide;
}

bool isTooLarge(u32 width, u32 height)
{
    // Multiplied in 64 bits, since 65536 x 65536 would be 0 in 32 bits and pass as small.
    return u64{width} * height > g_bmDecode.maxPix;
}

/** Takes a picture over from the decode buffer, where its rows have no gaps. */
i32 takeDecoded(BmBufInfo &buf, const SAL_FRAME_BUF &decoded)
{
    const auto &[width, height] = DFR_SIZE{decoded.width, decoded.height};
    SAL_FRAME_BUF &frame = buf.frame;
    dsp::bmStep = "bmDecFinished";
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_DEC, width, height);
    if (width <= BM_FRAME_SIDE && height <= BM_FRAME_SIDE) {
        // A picture that fits isn't scaled but loses up to three columns and rows: 638 x 481
        // becomes 636 x 480. The layout is set before the copy, which reads the frame's size and
        // strides.
        HAL_salBuffUpdateStruct(&frame, dsp::alignDown(width, 4), dsp::alignDown(height, 4), 4);
        dsp::copyPart(decoded, {0, 0, frame.width, frame.height}, frame);
        // How much larger the picture was than what is kept of it, for the example 638 / 636, or
        // about 1.003.
        buf.scale[0] = float(width) / frame.width;
        buf.scale[1] = float(height) / frame.height;
    } else {
        DFR_SIZE size;
        if (Dfr_ImageDownSample(width, height, &size.width, &size.height, decoded.virAddr[0],
                                frame.virAddr[0]) != 0) {
            LOG_ERROR("Dfr_drvPicDownSample Failed !!!");
            return fail(buf, BM_SCALING_FAILED);
        }
        HAL_salBuffUpdateStruct(&frame, size.width, size.height, 4);
        // Tells the later preparation that the frame no longer matches the host's file, so that
        // even a JPEG is encoded anew.
        buf.isReduced = 1;
    }
    dsp::bmStep = "bmResFinished";
    Dfr_imageUpdateInfo(buf.bmTime, BM_TIME_RES, frame.width, frame.height);
    dsp::saveBmFrame(buf, frame, "ds");
    return 0;
}

} // namespace

i32 Dfr_ImageGetPicBmInfo(BmBufInfo *buf)
{
    if (!buf->picture || buf->length == 0) {
        LOG_ERROR("Wrong input data,  inPicBuf = %p, inPicBuf = %d, !!!", buf->picture,
                  buf->length);
        return fail(*buf, BM_NO_PICTURE);
    }
    SAL_FRAME_BUF file = {};
    file.virAddr[0] = buf->picture;
    file.bufLen = buf->length;
    u32 width, height, type;
    Jdec_drvParse(&file, &width, &height, &type);
    if (type == JDEC_PIC_RAW) {
        LOG_ERROR("parse fail!!!");
        return fail(*buf, BM_UNREADABLE);
    }
    dsp::bmStep = "bmParseOK";

    // Parsing needs only the host's file and is done before the lock. The limit on pixels and the
    // decode buffer are read under it.
    std::lock_guard guard(g_bmDecode.lock);
    if (isTooSmall(width, height)) {
        LOG_ERROR("picture too small %dx%d !!!", width, height);
        return fail(*buf, BM_UNREADABLE);
    }
    if (isTooLarge(width, height)) {
        LOG_ERROR("picture too large %dx%d !!! maxpix  :%d", width, height, g_bmDecode.maxPix);
        return fail(*buf, BM_UNREADABLE);
    }
    SAL_FRAME_BUF decoded = {};
    decoded.virAddr[0] = g_bmDecode.data;
    decoded.bufLen = g_bmDecode.data ? g_bmDecode.size : 0; // shut-down frees it
    decoded.align = 2;
    if (i32 status = Jdec_drvDecOnePic(&file, &decoded)) {
        LOG_ERROR("Dec Failed !!!");
        // A decode buffer that is too small is reported as a picture that is too large; other
        // failures count as an unreadable file.
        return fail(*buf, status == JDEC_BUFFER_TOO_SMALL ? BM_TOO_LARGE : BM_UNREADABLE);
    }
    return takeDecoded(*buf, decoded);
}

i32 Dfr_ImageGetCompPicBmInfo(BmBufInfo *buf)
{
    std::lock_guard guard(g_bmDecode.lock);
    if (!buf->picture || buf->length == 0 || !g_bmDecode.data || !buf->frame.virAddr[0]) {
        LOG_ERROR("input inCompBuf %p, inCompLen %u, pYUVData = %p, pDownSampYUVData = %p error",
                  buf->picture, buf->length, g_bmDecode.data, buf->frame.virAddr[0]);
        return fail(*buf, BM_NO_PICTURE);
    }
    ImgCompHead head;
    if (Dfr_ImageGetCompressHead(buf->picture, buf->length, &head) != 0) {
        LOG_ERROR("Jpeg parse fail!!!");
        return fail(*buf, BM_UNREADABLE);
    }
    // These go in as the expected size and come back as the decoded one.
    u32 width = SOC_COMPRESSED_WIDTH, height = SOC_COMPRESSED_HEIGHT;
    const i32 status =
        image_decompress(buf->picture + BM_COMPRESSED_HEAD, buf->length - BM_COMPRESSED_HEAD,
                         g_bmDecode.data, &width, &height, SOC_COMPRESSED_FORMAT);
    // Here 0 is the failure, unlike the other calls in this function.
    if (status == 0) {
        LOG_ERROR("Jpeg Dec Failed, iRet = %d %d %d!!!", status, width, height);
        return fail(*buf, BM_UNREADABLE);
    }
    // Another size is only warned about. What goes on is the decoded size and not the head's,
    // provided that it passes the limits below.
    if (width != SOC_COMPRESSED_WIDTH || height != SOC_COMPRESSED_HEIGHT)
        LOG_WARN("Head parse img size %u x %u error, decode %u x %u ", head.width, head.height,
                 width, height);
    if (isTooSmall(width, height) || isTooLarge(width, height)) {
        LOG_ERROR("image size not avail %dx%d maxPix %d !!!", width, height, g_bmDecode.maxPix);
        return fail(*buf, BM_UNREADABLE);
    }
    SAL_FRAME_BUF decoded = {};
    decoded.virAddr[0] = g_bmDecode.data;
    // The decoded rows have no gaps, so the stride is the width.
    dsp::layOutNv12(decoded, width, height, width);
    return takeDecoded(*buf, decoded);
}
