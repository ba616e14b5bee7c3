// The picture decoder: recognises pictures and hands them to the hardware or to the software
// decoder of their kind.
#include "picture/jdec_drv.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "picture/bmp.h"
#include "picture/jdec_bmp.h"
#include "picture/jdec_hal.h"
#include "picture/jdec_png.h"
#include "picture/jdec_soft.h"
#include "platform/align.h"
#include "platform/log.h"
#include "system/capabilities.h"

// Sorts pictures by their first two bytes and passes each one to a decoder. PNG and BMP files go
// to software, a JPEG goes to the decoder unit or to software depending on decMode, and anything
// else is copied as it is. The unit is used only once Jdec_drvInit has set isInit in
// gstPicdecDrvCtrl; until then pictures are decoded in software. The Ext functions prepare the
// output descriptor, run the plain decode and leave the conversion to a BMP to convertToBmp.
LOG_SOURCE("DSP_VDEC", "jdec_drv");

namespace {

/** What the decoder reports for data that it does not know. */
constexpr u32 rawSide = 32;

// Where two locks are needed, the outer one is taken first and the channel's second;
// Jdec_drvSetPrm takes the channel's alone. The decode functions read isInit without a lock, which
// is why it is atomic, while isCreated is touched only under its channel's lock.
struct PicdecCtrl {
    std::mutex lock; // of the creation
    std::atomic<bool> isInit;
    struct {
        bool isCreated;
        std::mutex lock;
    } chans[JDEC_CHAN_COUNT];
};
PicdecCtrl gstPicdecDrvCtrl;

std::atomic<u32> jdecInformation; // kept for the face module, which sets it
std::atomic<u32> libraryVersion;  // 0 until it has been read

// Gives 0 without data or past its end, so recognise needs no length check: a file of one byte
// matches no kind, because none has 0 as its second byte.
u8 byteOf(const SAL_FRAME_BUF &pic, u32 index)
{
    return pic.virAddr[0] && index < pic.bufLen ? pic.virAddr[0][index] : 0;
}

// Two bytes decide, so a match says nothing about the rest of the file; the parser or decoder of
// that kind may still refuse it.
JDEC_PIC_TYPE recognise(const SAL_FRAME_BUF &pic)
{
    constexpr struct {
        u8 start[2];
        JDEC_PIC_TYPE type;
    } kinds[] = {
        {{0xFF, 0xD8}, JDEC_PIC_JPEG},
        {{0x89, 'P'}, JDEC_PIC_PNG},
        {{'B', 'M'}, JDEC_PIC_BMP},
    };
    for (const auto &kind : kinds)
        if (byteOf(pic, 0) == kind.start[0] && byteOf(pic, 1) == kind.start[1])
            return kind.type;
    return JDEC_PIC_RAW;
}

/** Replaces the decoded picture by the BMP that the caller wants, if any. */
i32 convertToBmp(SAL_FRAME_BUF &out, u32 outType)
{
    // JDEC_OUT_NV12 and unknown values pass the switch and leave the picture as it is. After the
    // decode bufLen is the length of the NV12 data, so the room for the BMP has to come from
    // bmpBufSize.
    switch (outType) {
    case JDEC_OUT_BMP24:
        return SAL_nv12Tobmp(out.virAddr[0], out.width, out.height, out.bmpBufSize, &out.bufLen);
    case JDEC_OUT_BMP32:
    case JDEC_OUT_BMP32_HALF:
        return SAL_nv12To32Bmp(out.virAddr[0], out.width, out.height, out.bmpBufSize, &out.bufLen,
                               outType == JDEC_OUT_BMP32 ? 1 : 2);
    }
    return 0;
}

} // namespace

// --- Recognition --------------------------------------------------------------------------------

i32 Jdec_drvJpgParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight)
{
    if (!pPic->virAddr[0] || pPic->bufLen == 0) {
        LOG_ERROR("jpg input null err ! %x %d", uintptr_t(pPic->virAddr[0]), pPic->bufLen);
        return -1;
    }
    // Both sides are rounded down to even numbers, as DecodedLayout does when decoding: 641 x 481
    // is reported as 640 x 480.
    QJAJPGD_STREAM stream = {pPic->virAddr[0], pPic->bufLen};
    QJAJPGD_IMAGE_INFO info = {};
    if (i32 result = QJAJPGD_GetImageInfo(&stream, &info); result != QJAJPGD_OK) {
        LOG_ERROR("QJAJPGD_GetImageInfo err %x", result);
        return -1;
    }
    *pWidth = dsp::alignDown(info.width, 2);
    *pHeight = dsp::alignDown(info.height, 2);
    return 0;
}

i32 Jdec_drvParse(const SAL_FRAME_BUF *pPic, u32 *pWidth, u32 *pHeight, u32 *pType)
{
    // Stays -1 for an unknown start, so that such data and a file whose own parser fails both end
    // in the 32 x 32 branch.
    i32 result = -1;
    *pType = recognise(*pPic);
    switch (*pType) {
    case JDEC_PIC_JPEG:
        result = Jdec_drvJpgParse(pPic, pWidth, pHeight);
        break;
    case JDEC_PIC_PNG:
        LOG_INFO("the picture is png!");
        result = Jdec_drvPngParse(pPic, pWidth, pHeight);
        break;
    case JDEC_PIC_BMP:
        LOG_INFO("the picture is bmp!");
        result = Jdec_drvBmpParse(pPic, pWidth, pHeight);
        break;
    default:
        LOG_INFO("unrecognized picture format 0x%x 0x%x!", byteOf(*pPic, 0), byteOf(*pPic, 1));
    }
    if (result != 0) {
        LOG_INFO("format yuv 32*32");
        *pWidth = *pHeight = rawSide;
        *pType = JDEC_PIC_RAW;
    }
    return 0;
}

// --- Decoding -----------------------------------------------------------------------------------

i32 Jdec_drvDecOnePic(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    // The kind is worked out afresh from the data, so no earlier Jdec_drvParse is needed.
    switch (recognise(*pPic)) {
    case JDEC_PIC_JPEG:
        return Jdec_drvJpgProc(pPic, pOut);
    case JDEC_PIC_PNG:
        return Jdec_drvPngProc(pPic, pOut);
    case JDEC_PIC_BMP:
        return Jdec_drvBmpProc(pPic, pOut);
    case JDEC_PIC_RAW:
        break;
    }
    LOG_INFO("unrecognized picture format, default YUV!");
    if (!pPic->virAddr[0] || pPic->bufLen > pOut->bufLen) {
        LOG_ERROR("decbuf not enough %d < %d", pOut->bufLen, pPic->bufLen);
        return -1;
    }
    memcpy(pOut->virAddr[0], pPic->virAddr[0], pPic->bufLen);
    return 0;
}

// decMode has no say for a BMP or a PNG: both go straight to software.
i32 Jdec_drvBmpProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    return Jdec_drvSoftBmpProc(pPic, pOut);
}

i32 Jdec_drvPngProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    return Jdec_drvSoftPngProc(pPic, pOut);
}

// JDEC_MODE_HARD and JDEC_MODE_HARD_SOFT act alike here: the unit is tried first, and whatever
// makes it fail, software follows. Values above JDEC_MODE_HARD_SOFT are refused.
i32 Jdec_drvJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (pPic->decMode > JDEC_MODE_HARD_SOFT)
        return -1;
    if (pPic->decMode != JDEC_MODE_SOFT) {
        // isInit is tested first, which keeps pictures away from the unit until its channels
        // exist; the warning below appears in that case too.
        if (gstPicdecDrvCtrl.isInit && Jdec_halHardJpgProc(pPic, pOut) == 0)
            return 0;
        LOG_WARN("Jdec_halHardJpgProc failed and do Jdec_drvSoftJpgProc");
    }
    return Jdec_drvSoftJpgProc(pPic, pOut);
}

i32 Jdec_drvJpgProcExt(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    // The unit refuses output formats it does not know, and the BMP conversion is told width and
    // height but no stride. With align 2 the stride equals the even width, so the rows lie where
    // the conversion looks for them.
    pOut->dataFormat = SAL_FORMAT_NV12;
    pOut->align = 2;
    if (i32 result = Jdec_drvJpgProc(pPic, pOut))
        return result;
    return convertToBmp(*pOut, pOut->outType);
}

// --- Frames of the USB camera -------------------------------------------------------------------

i32 Jdec_drvUsbCamProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!pPic) {
        LOG_ERROR("jpg soft decode finish!");
        return -1;
    }
    // Read once, so that both tests below agree even if another thread finishes Jdec_drvInit in
    // between.
    bool hasHardware = gstPicdecDrvCtrl.isInit;
    if (pPic->decMode > JDEC_MODE_HARD_SOFT || (pPic->decMode == JDEC_MODE_HARD && !hasHardware))
        return -1;
    // JDEC_MODE_HARD and JDEC_MODE_HARD_SOFT both come here when the channels exist. Once the unit
    // is chosen, its failure is final, unlike in Jdec_drvJpgProc.
    if (pPic->decMode != JDEC_MODE_SOFT && hasHardware) {
        // The picture leaves through the bound output: there is nothing here to convert.
        if (Jdec_halUsbCamHardProc(pPic, pOut) == 0)
            return 0;
        LOG_ERROR("Jdec_halHardJpgProc err!");
        return -1;
    }

    // dataFormat carries the caller's wish on the way in: NV12 asks for a BMP. It is read before
    // the decode because DecodedLayout::describe sets it to NV12 for every picture.
    bool wantsBmp = pOut->dataFormat == SAL_FORMAT_NV12;
    if (wantsBmp)
        pOut->align = 2; // a BMP is made of lines without gaps
    if (i32 result = Jdec_drvSoftJpgProc(pPic, pOut)) {
        LOG_ERROR("Jdec_drvSoftJpgProc err!");
        return result;
    }
    return wantsBmp ? convertToBmp(*pOut, JDEC_OUT_BMP24) : 0;
}

i32 Jdec_drvUsbCamProcExt(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    // Only JDEC_OUT_BMP24 leads to a BMP here; the 32-bit kinds are treated like JDEC_OUT_NV12.
    pOut->dataFormat = pOut->outType == JDEC_OUT_BMP24 ? u32(SAL_FORMAT_NV12) : JDEC_FORMAT_NO_BMP;
    if (Jdec_drvUsbCamProc(pPic, pOut) != 0) {
        LOG_ERROR("Jdec_drvJpgProc err!");
        return -1;
    }
    return 0;
}

// The index is ignored, as there is one USB channel. Nothing is created here: the channel's ports
// are filled in by Jdec_drvInit.
i32 Jdec_drvUsbCamAskCreatechn(u32, JDEC_CHAN **pHandle)
{
    Jdec_GetHandle(JDEC_CHAN_USB, pHandle);
    return 0;
}

// --- Hardware channels --------------------------------------------------------------------------

i32 Jdec_drvInit()
{
    // Any thread that decodes the host's first JPEG may come here.
    std::lock_guard guard(gstPicdecDrvCtrl.lock);
    // A thread that waited for the lock while another created the channels finds the work done.
    if (gstPicdecDrvCtrl.isInit) {
        LOG_INFO("gstPicdecDrvCtrl isInit = %d ", 1);
        return 0;
    }
    u32 count = dsp::hasUsbCamera() ? JDEC_CHAN_COUNT : 1;
    for (u32 i = 0; i < count; i++) {
        auto &chan = gstPicdecDrvCtrl.chans[i];
        std::lock_guard chanGuard(chan.lock);
        // An earlier attempt may have failed half-way: if channel 0 was created and channel 1 was
        // not, the next call creates channel 1 only.
        if (chan.isCreated)
            continue;
        if (Jdec_halCreate(i) != 0) {
            LOG_ERROR("Jdec_drvCreate err !!!");
            return -1;
        }
        LOG_WARN("Jdec_drvCreate chan:i:%d SUCCESS!", i);
        chan.isCreated = true;
    }
    // Set last, since the decode functions read it without the lock and must not see it before
    // every wanted channel exists.
    gstPicdecDrvCtrl.isInit = true;
    return 0;
}

i32 Jdec_drvDeInit()
{
    std::lock_guard guard(gstPicdecDrvCtrl.lock);
    // Goes over all channels, with or without a USB camera, and lets isCreated tell which ones
    // there are.
    for (u32 i = 0; i < JDEC_CHAN_COUNT; i++) {
        auto &chan = gstPicdecDrvCtrl.chans[i];
        std::lock_guard chanGuard(chan.lock);
        if (!chan.isCreated)
            continue;
        if (Jdec_halDelete(i) != 0) {
            LOG_ERROR("Jdec_drvDelete err !!!");
            return -1;
        }
        chan.isCreated = false;
    }
    gstPicdecDrvCtrl.isInit = false;
    return 0;
}

i32 Jdec_drvSetPrm(u32 chan, u32 prm)
{
    // Must come before the lock, which is itself found by this index.
    if (chan >= JDEC_CHAN_COUNT)
        return -1;
    std::lock_guard guard(gstPicdecDrvCtrl.chans[chan].lock);
    return Jdec_halSetPrm(chan, prm);
}

// --- Reports ------------------------------------------------------------------------------------

i32 Jdec_drvInformation(const u32 *pJdecInfo)
{
    if (!pJdecInfo) {
        LOG_ERROR("pJdecInfo %p !", pJdecInfo);
        return -1;
    }
    jdecInformation = *pJdecInfo;
    return 0;
}

i32 Jdec_drvPrintVersion(u32 toConsole)
{
    if (libraryVersion == 0) {
        u32 word = 0;
        i32 result = QJAJPGD_GetConfig(nullptr, QJAJPGD_CONFIG_VERSION, &word, sizeof(word));
        if (result != QJAJPGD_OK) {
            LOG_ERROR("[LIB] get version failed: %d.", result);
            return -1;
        }
        libraryVersion = word;
    }
    u32 word = libraryVersion;
    char text[128];
    // From the top, the word holds 6, 5 and 5 bits of version, then 7, 4 and 5 bits of date.
    // Shifts bind tighter than the masks, so 0x10220000 gives version 4.1.2.
    snprintf(text, sizeof(text), "JPGD VERSION: %d.%d.%d    DATE: 20%02d.%02d.%02d", word >> 26,
             word >> 21 & 31, word >> 16 & 31, word >> 9 & 127, word >> 5 & 15, word & 31);
    if (toConsole)
        LOG_TABLE("\n%s\n", text);
    else
        LOG_INFO("%s", text);
    return 0;
}
