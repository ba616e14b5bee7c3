// Single pictures of the host: their size, and JPEG pictures decoded into its memory.
#include <cstring>

#include "dsp/decode.h"
#include "picture/bmp.h"
#include "picture/jdec_drv.h"
#include "picture/jpeg_segments.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "playback/vdec_tsk.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

constexpr u32 bmpHeaderSize = 54;

SAL_FRAME_BUF describe(u8 *data, u32 length)
{
    SAL_FRAME_BUF picture = {};
    picture.virAddr[0] = data;
    picture.bufLen = length;
    return picture;
}

/** The BMP that the host wants, made in `buffer`, which begins with the picture. */
i32 writeBmp(u8 *buffer, const SAL_FRAME_BUF &decoded, DEC_JPEG_PRM &prm)
{
    const bool has24Bits = prm.outType == JDEC_OUT_BMP24;
    // Each BMP row is padded to a multiple of four bytes: 642 pixels of 24 bits are 1926 bytes and
    // take 1928. Rows of 32-bit pixels need no padding.
    const u32 room =
        bmpHeaderSize + dsp::alignUp(decoded.width * (has24Bits ? 3 : 4), 4) * decoded.height;
    // The converter is given this one buffer, so the NV12 picture must be in it beforehand. At 12
    // bits a pixel, 640x480 is 460800 bytes.
    memcpy(buffer, decoded.virAddr[0], decoded.width * decoded.height * 3 / 2);
    if (has24Bits)
        return SAL_nv12Tobmp(buffer, decoded.width, decoded.height, room, &prm.outLen);
    return SAL_nv12To32Bmp(buffer, decoded.width, decoded.height, room, &prm.outLen,
                           prm.outType == JDEC_OUT_BMP32 ? 1 : 2);
}

/** The host's buffer has the room of its BMP. One of half the size is smaller than the picture. */
i32 makeBmp(const SAL_FRAME_BUF &decoded, DEC_JPEG_PRM &prm)
{
    if (prm.outType != JDEC_OUT_BMP32_HALF)
        return writeBmp(prm.bmp, decoded, prm);
    auto *buffer = static_cast<u8 *>(
        SAL_memAlloc(bmpHeaderSize + decoded.width * decoded.height * 3 / 2, "decbmp"));
    if (!buffer)
        return -1;
    dsp::Cleanup release([&] { SAL_allocMemFree(buffer); });
    if (writeBmp(buffer, decoded, prm) != 0)
        return -1;
    // The converter has set outLen through the pointer it was given, so only the finished BMP goes
    // to the host, not the rest of the scratch buffer.
    memcpy(prm.bmp, buffer, prm.outLen);
    return 0;
}

} // namespace

i32 Vdec_tskHostDecAttri(u32, u32, void *param)
{
    auto *prm = static_cast<DEC_ATTRI_PRM *>(param);
    if (!prm) {
        LOG_ERROR("pBuf is NULL !");
        return -1;
    }
    const SAL_FRAME_BUF picture = describe(prm->data, prm->dataLen);
    if (Jdec_drvParse(&picture, &prm->width, &prm->height, &prm->picType) != 0) {
        LOG_ERROR("Jdec_drvParse Failed !!!");
        return -1;
    }
    return 0;
}

i32 Vdec_tskHostDecJpeg(u32, u32, void *param)
{
    auto *prm = static_cast<DEC_JPEG_PRM *>(param);
    if (!prm) {
        LOG_ERROR("pBuf is NULL !");
        return -1;
    }
    if (!prm->data) {
        LOG_ERROR("pData is NULL !");
        return -1;
    }
    // Data of another kind is no failure: the answer is 0, and width, height and outLen keep what
    // the caller had in them.
    if (!dsp::isJpeg({prm->data, prm->dataLen}))
        return 0;
    // A BMP needs both buffers, since the decoder writes NV12 into prm->nv12 first and makeBmp
    // converts from there.
    const bool wantsBmp = prm->outType == JDEC_OUT_BMP24 || prm->outType == JDEC_OUT_BMP32 ||
                          prm->outType == JDEC_OUT_BMP32_HALF;
    if (!prm->nv12 || (wantsBmp && !prm->bmp)) {
        LOG_ERROR("no buffer for the picture");
        return -1;
    }

    Jdec_drvInit();
    SAL_FRAME_BUF picture = describe(prm->data, prm->dataLen);
    u32 type = 0;
    // The size has to be known before decoding, because the length of the output buffer is
    // computed from it: 1920x1080 gives 3110400 bytes.
    if (Jdec_drvParse(&picture, &picture.width, &picture.height, &type) != 0) {
        LOG_ERROR("Jdec_drvParse Failed !!!");
        return -1;
    }
    picture.decMode = JDEC_MODE_HARD;
    SAL_FRAME_BUF decoded = describe(prm->nv12, picture.width * picture.height * 3 / 2);
    decoded.outType = JDEC_OUT_NV12;
    if (Jdec_drvJpgProcExt(&picture, &decoded) != 0) {
        LOG_ERROR("Jdec_drvProc Failed !!!");
        return -1;
    }
    // Without a BMP the answer is the length of the NV12 picture. With one, makeBmp has put the
    // BMP's length into prm->outLen.
    u32 length = decoded.bufLen;
    if (wantsBmp) {
        if (makeBmp(decoded, *prm) != 0) {
            LOG_ERROR("Jdec_drvProc Failed !!!");
            return -1;
        }
        length = prm->outLen;
    }
    // Width and height are stored only when every step has worked, so after a failure they are
    // still the caller's.
    prm->width = decoded.width;
    prm->height = decoded.height;
    prm->outLen = length;
    return 0;
}
