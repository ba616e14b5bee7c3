// JPEG decoding with the SoC's decoder unit.
#include "picture/jdec_hal.h"

#include <algorithm>
#include <cstring>

#include "picture/jdec_drv.h"
#include "picture/jdec_picture.h"
#include "platform/align.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/video_decoder.h"
#include "system/hardware_record.h"
#include "system/resource.h"
#include "system/task_id.h"

// Copies a coded picture into its channel's bitstream area, pushes it to the decoder unit together
// with a fresh output block, and deals with the result by channel. For the picture channel the
// result is pulled back, copied to the caller's buffer and its block released; for the USB channel
// it leaves through the bound output. A channel's lock is held during all of this, because the
// write position, the path and the pictures still inside the unit belong to the channel.
// Jdec_halCreate has to succeed before a channel takes pictures. Output blocks are taken for each
// picture, whereas the bitstream area is mapped once and kept.
LOG_SOURCE("DSP", "jdec_hal");

namespace {

constexpr u32 maxWidth = 1920;
constexpr u32 maxHeight = 1080;
// The limit is on the area, not on each side: 1600 x 1200 is 1920000 pixels and passes under
// 2073600, although it is higher than 1080 lines.
constexpr u32 maxPixels = maxWidth * maxHeight;

/** Of a channel's bitstream area and of each decoded picture: 1920 x 1088 in NV12. */
constexpr u32 blockSize = 3133952;

constexpr u32 commonPool = 1;
constexpr u32 streamAlign = 64;
constexpr i32 pullWaitMs = 500;

// The mapping of an output block stands in the caller's words of its frame record.
constexpr u32 addressWord = 1;
constexpr u32 sizeWord = 2;

// Static storage starts as zeros, and the code relies on it: created 0 turns pictures away,
// outPort 0 means that no ports have been taken, and a null virAddr that there is no bitstream
// area.
JDEC_CHAN gStJdecHalCtrl[JDEC_CHAN_COUNT];

/** Copies a coded picture into the channel's bitstream area. */
SOC_BITSTREAM writeStream(JDEC_CHAN &chan, const SAL_FRAME_BUF &pic)
{
    // A picture must lie in one piece, so one that does not fit into the rest goes to the start:
    // at position 3100000 of 3133952, a picture of 50000 bytes is written at 0. That it fits there
    // is ensured by isSuitable, which has to be asked first.
    if (chan.writePos + pic.bufLen > chan.size)
        chan.writePos = 0;
    memcpy(chan.virAddr + chan.writePos, pic.virAddr[0], pic.bufLen);

    SOC_BITSTREAM stream = {};
    stream.signature = SOC_STREAM_SIGNATURE;
    stream.codec = SOC_CODEC_JPEG;
    stream.timeUs = hd_gettime_us();
    stream.ddrId = dsp::largeDdr();
    stream.phyAddr = chan.phyAddr + chan.writePos;
    stream.size = pic.bufLen;
    stream.block = chan.block;
    // Keeps each start at a multiple of 64: after 1000 bytes at position 0 the next picture begins
    // at 1024. The area's size is itself such a multiple, so the position can reach its end but
    // not pass it.
    chan.writePos += dsp::alignUp(pic.bufLen, streamAlign);
    return stream;
}

/** Whether the decoder unit can take the picture, and the caller takes what it gives. */
bool isSuitable(const SAL_FRAME_BUF &pic, const SAL_FRAME_BUF &out)
{
    // A longer file would overrun the bitstream area even when written from its start.
    if (pic.bufLen > blockSize) {
        LOG_ERROR("hard jdec bufLen %d > 200*1024 ", pic.bufLen);
        return false;
    }
    // Multiplied in 64 bits: in 32 bits, 65536 x 65536 would come out as 0 and pass. The sides are
    // those in the caller's descriptor, not read from the file.
    if (u64 pixels = u64(pic.width) * pic.height; pixels > maxPixels) {
        LOG_ERROR("hard jdec pix %d > %d ", i32(std::min<u64>(pixels, INT32_MAX)), maxPixels);
        return false;
    }
    // JDEC_FORMAT_NO_BMP has to pass as well, since Jdec_drvUsbCamProcExt sets it for frames that
    // stay as they are.
    if (out.dataFormat != SAL_FORMAT_NV12 && out.dataFormat != JDEC_FORMAT_NO_BMP) {
        LOG_ERROR("dec dataformat 0x%x error!", out.dataFormat);
        return false;
    }
    return true;
}

// Works only for a frame from Jdec_halMemAlloc with noMap 0, which stores address and size in
// these words. The block itself stays taken and is released separately.
void unmapFrame(const SOC_VIDEO_FRAME &frame)
{
    auto address = reinterpret_cast<void *>(frame.callerWords[addressWord]);
    if (i32 result = hd_common_mem_munmap(address, frame.callerWords[sizeWord]))
        LOG_ERROR("mnumap error(%d) !!\r\n\r", result);
}

/** Gives the caller the picture as NV12 with lines of its width. */
i32 copyOut(const SOC_VIDEO_FRAME &frame, SAL_FRAME_BUF &out)
{
    bool is422 = frame.pixelFormat == SOC_FORMAT_YUV422;
    if (!is422 && frame.pixelFormat != SOC_FORMAT_NV12) {
        LOG_ERROR("dec dataformat 0x%x error!", frame.pixelFormat);
        return -1;
    }
    // Alignment 0 makes the stride equal to the width, so the copy has no gaps: 1366 x 768 needs
    // 1573632 bytes. An empty picture does not fit either.
    dsp::DecodedLayout layout(frame.width, frame.height, 0);
    if (!layout.fits(out)) {
        LOG_ERROR("decbuf not enough %d < %d", out.bufLen, u32(layout.size()));
        return -1;
    }

    // Lines in the block are further apart than in the copy: an offset of 1366 becomes a pitch of
    // 1376.
    u32 pitch = dsp::alignUp(frame.lineOffset[0], 16);
    auto luma = reinterpret_cast<const u8 *>(frame.callerWords[addressWord]);
    // The block is mapped in one piece, so the distance between the physical planes is also the
    // distance between the mapped ones.
    const u8 *chroma = luma + (frame.phyAddr[1] - frame.phyAddr[0]);
    u8 *line = out.virAddr[0];
    for (u32 y = 0; y < layout.height; y++, line += layout.width)
        memcpy(line, luma + size_t(pitch) * y, layout.width);
    u32 chromaStep = is422 ? 2 : 1; // 4:2:2 has a chroma line for each line
    for (u32 y = 0; y < layout.height / 2; y++, line += layout.width)
        memcpy(line, chroma + size_t(pitch) * y * chromaStep, layout.width);

    // The descriptor changes only once the picture is copied. After a refusal above, bufLen is
    // still the size of the buffer, which the software decoder needs when it is tried next.
    out.width = layout.width;
    out.height = layout.height;
    out.virAddr[1] = out.virAddr[0] + layout.lumaSize();
    out.bufLen = layout.size();
    return 0;
}

/** Lets go of all pictures that the unit has not handed on yet, and of their blocks. */
void dropPictures(const JDEC_CHAN &chan)
{
    // The caller holds the channel's lock, so no picture can be pushed between the two calls.
    hd_videodec_stop(chan.path);
    hd_videodec_start(chan.path);
}

/** The channel's bitstream area outlives the channel's end. */
i32 takeStreamArea(JDEC_CHAN &chan)
{
    u32 block = hd_common_mem_get_block(commonPool, blockSize, dsp::largeDdr());
    if (block == SOC_NO_BLOCK) {
        LOG_ERROR("get block fail, blk = 0x%x", block);
        return -1;
    }
    // Gives the block back on each early return until it is dismissed.
    dsp::Cleanup giveBack([&] { hd_common_mem_release_block(block); });
    u32 phyAddr = hd_common_mem_blk2pa(block);
    if (phyAddr == 0) {
        LOG_ERROR("blk2pa fail, blk(0x%x)", block);
        return -1;
    }
    void *address = hd_common_mem_mmap(0, phyAddr, blockSize);
    if (!address) {
        LOG_ERROR("get va fail, va(0x%x)", 0);
        return -1;
    }
    // From here the block belongs to the channel. The fields are filled in together, so a virAddr
    // that is not null stands for a complete area.
    giveBack.dismiss();
    chan.block = block;
    chan.phyAddr = phyAddr;
    chan.virAddr = static_cast<u8 *>(address);
    chan.size = blockSize;
    return 0;
}

// Takes the ports, then opens, configures and starts the path, and sets created only when the
// bitstream area is there too. A channel that fails on its first creation therefore takes no
// pictures.
i32 Jdec_halJpgCreate(u32 index)
{
    JDEC_CHAN &chan = gStJdecHalCtrl[index];
    std::lock_guard guard(chan.lock);
    if (chan.outPort == 0) { // ports never come back: a second attempt uses those of the first
        RESOURCE_PRM pair = {};
        if (i32 result = resourceGet(RESOURCE_DECODER_PATH, &pair)) {
            LOG_ERROR("get resource failed, ret: %#x", result);
            return result;
        }
        chan.inPort = pair.val1;
        chan.outPort = pair.val2;
    }
    if (i32 result = hd_videodec_open(chan.inPort, chan.outPort, &chan.path)) {
        LOG_ERROR("vid_enc_get failed %d path %d", result, chan.path);
        return result;
    }

    SOC_DECODER_CONFIG config = {SOC_CODEC_JPEG, maxWidth, maxHeight, {}};
    // The camera's frames are higher than the 1080 lines of the default, so its channel is
    // configured for their size.
    if (index == JDEC_CHAN_USB) {
        config.maxWidth = USB_CAMERA_WIDTH;
        config.maxHeight = USB_CAMERA_HEIGHT;
    }
    if (i32 result = hd_videodec_set(chan.path, HD_VIDEODEC_PARAM_PATH_CONFIG, &config)) {
        LOG_ERROR("HD_VIDEODEC_PARAM_PATH_CONFIG failed ret %d,jdecpath 0x%x", result, chan.path);
        return -1;
    }
    u32 codec = SOC_CODEC_JPEG;
    if (i32 result = hd_videodec_set(chan.path, HD_VIDEODEC_PARAM_IN, &codec)) {
        LOG_ERROR("HD_VIDEODEC_PARAM_IN failed ret %d", result);
        return -1;
    }
    LOG_INFO("jdecinit start!jdecpath 0x%x", chan.path);
    if (i32 result = hd_videodec_start(chan.path)) {
        LOG_ERROR("hd_videodec_start failed ret %d", result);
        return -1;
    }

    // A repeated creation finds the area of the first one and goes on using it, because
    // Jdec_halDelete does not give it back.
    if (!chan.virAddr && takeStreamArea(chan) != 0)
        return -1;
    chan.created = 1;
    return 0;
}

} // namespace

i32 Jdec_halCreate(u32 chan)
{
    return chan < JDEC_CHAN_COUNT ? Jdec_halJpgCreate(chan) : -1;
}

i32 Jdec_halDelete(u32 chan)
{
    if (chan >= JDEC_CHAN_COUNT)
        return -1;
    // Waits until a picture that is going through the channel is done.
    std::lock_guard guard(gStJdecHalCtrl[chan].lock);
    if (i32 result = hd_videodec_stop(gStJdecHalCtrl[chan].path)) {
        LOG_ERROR("hd_videodec_stop failed ret 0x%x", result);
        return -1;
    }
    return 0;
}

i32 Jdec_halSetPrm(u32, u32)
{
    return 0;
}

// The handle points into the static array: the caller owns nothing and must not free it. It can be
// had before the channel is created, when the ports are still 0.
i32 Jdec_GetHandle(u32 chan, JDEC_CHAN **pHandle)
{
    if (!pHandle || chan >= JDEC_CHAN_COUNT) {
        LOG_ERROR("%p %d", pHandle, chan);
        return -1;
    }
    *pHandle = &gStJdecHalCtrl[chan];
    return 0;
}

// Takes a block for one decoded picture and describes it in pFrame. With noMap 0 the block is also
// mapped, for a caller that reads the pixels, who must then call unmapFrame as well as release the
// block. On failure the block is given back and pFrame is unchanged.
i32 Jdec_halMemAlloc(SOC_VIDEO_FRAME *pFrame, u32 noMap, u32 ddrId)
{
    if (!pFrame) {
        LOG_ERROR("config_vdo_frm: p_video_frame is null");
        return -1;
    }
    u32 block = hd_common_mem_get_block(commonPool, blockSize, ddrId);
    if (block == SOC_NO_BLOCK) {
        LOG_ERROR("config_vdo_frm: get blk fail, blk(0x%x)", block);
        return -1;
    }
    dsp::Cleanup giveBack([&] { hd_common_mem_release_block(block); });
    u32 phyAddr = hd_common_mem_blk2pa(block);
    if (phyAddr == 0) {
        LOG_ERROR("config_vdo_frm: blk2pa fail, blk(0x%x)", block);
        return -1;
    }
    if (noMap == 0) {
        void *address = hd_common_mem_mmap(0, phyAddr, blockSize);
        if (!address) {
            LOG_ERROR("hd_common_mem_mmap fail, va(0x%x)", 0);
            return -1;
        }
        pFrame->callerWords[addressWord] = reinterpret_cast<uintptr_t>(address);
        pFrame->callerWords[sizeWord] = blockSize;
    }
    giveBack.dismiss();
    pFrame->signature = SOC_FRAME_SIGNATURE;
    pFrame->ddrId = ddrId;
    pFrame->pixelFormat = SOC_FORMAT_NV12;
    // The largest size, not that of the picture at hand; copyOut works with the size in the frame
    // after the pull.
    pFrame->width = maxWidth;
    pFrame->height = maxHeight;
    pFrame->phyAddr[0] = phyAddr;
    pFrame->block = block;
    return 0;
}

i32 Jdec_halHardJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!pPic->virAddr[0] || !pOut->virAddr[0])
        return -1; // the software decoder, which is tried next, names what is missing
    if (!isSuitable(*pPic, *pOut))
        return -1;
    // The USB camera's channel feeds the frame distribution and never serves for pictures.
    JDEC_CHAN &chan = gStJdecHalCtrl[JDEC_CHAN_PICTURE];
    // Does not wait: if another thread's picture is in the unit, this one fails at once and
    // Jdec_drvJpgProc decodes it in software.
    std::unique_lock guard(chan.lock, std::try_to_lock);
    if (!guard || !chan.created) {
        LOG_ERROR("all jdec chan are used !!");
        return -1;
    }

    SOC_VIDEO_FRAME frame = {};
    if (i32 result = Jdec_halMemAlloc(&frame, 0, dsp::largeDdr())) {
        LOG_ERROR("get_video_frame_buf error(%d) !!\r", result);
        return -1;
    }
    SOC_BITSTREAM stream = writeStream(chan, *pPic);
    i32 pushed = hd_videodec_push_in_buf(chan.path, &stream, &frame);
    if (pushed != 0) {
        LOG_ERROR("hd_videodec_push_in_buf error(%d) !!\r", pushed);
        unmapFrame(frame); // the release is the block's last
    }
    // Ends this function's own hold on the block, whether or not the push worked. After a
    // successful push the picture is still to come in it, so the mapping stays and the block is
    // released once more after the pull.
    if (i32 result = hd_videodec_release_out_buf(chan.path, &frame))
        LOG_ERROR("release video frame error(%d) !!\r\n\r", result);
    if (pushed != 0)
        return -1;

    // The lock stays held during this wait of up to 500 ms, so pictures of other threads go to
    // software meanwhile.
    if (i32 result = hd_videodec_pull_out_buf(chan.path, &frame, pullWaitMs)) {
        LOG_ERROR("vdodec_pull error !ret:%d !\r\n\r", result);
        unmapFrame(frame);
        dropPictures(chan); // it may still come, and must not reach the next caller
        return -1;
    }
    // The result is kept until the end, so that a picture that could not be copied still has its
    // mapping and block given back.
    i32 copied = copyOut(frame, *pOut);
    unmapFrame(frame);
    if (i32 result = hd_common_mem_release_block(frame.block)) {
        LOG_ERROR("release error(%d) !!", result);
        return result;
    }
    return copied;
}

i32 Jdec_halUsbCamHardProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut)
{
    if (!isSuitable(*pPic, *pOut))
        return -1;
    JDEC_CHAN &chan = gStJdecHalCtrl[JDEC_CHAN_USB];
    // Waits for its turn, unlike the picture channel, because Jdec_drvUsbCamProc does not try
    // software after the unit.
    std::lock_guard guard(chan.lock);
    if (!chan.created)
        return -1;

    // The decoded picture leaves through the bound output: nobody maps the block.
    SOC_VIDEO_FRAME frame = {};
    if (i32 result = Jdec_halMemAlloc(&frame, 1, dsp::largeDdr())) {
        LOG_ERROR("get_video_frame_buf error(%d) !!\r", result);
        return -1;
    }
    SOC_BITSTREAM stream = writeStream(chan, *pPic);
    i32 pushed = hd_videodec_push_in_buf(chan.path, &stream, &frame);
    if (pushed != 0)
        LOG_ERROR("hd_videodec_push_in_buf error(%d) !!\r", pushed);
    i32 released = hd_videodec_release_out_buf(chan.path, &frame);
    if (released != 0)
        LOG_ERROR("release video frame error(%d) !!\r\n\r", released);
    // A failed push decides the answer; otherwise it is that of the release, so 0 means that both
    // worked.
    return pushed != 0 ? -1 : released;
}

void dsp::forgetUsbPictures()
{
    JDEC_CHAN &chan = gStJdecHalCtrl[JDEC_CHAN_USB];
    std::lock_guard guard(chan.lock);
    // A channel that was not created has no open path to stop and start.
    if (chan.created)
        dropPictures(chan);
}

i32 Jdec_halAllocFrameBuf(JDEC_FRAME_REQ *pReq, SOC_VIDEO_FRAME *pFrame)
{
    if (!pReq || !pFrame) {
        LOG_ERROR("config_vdo_frm: p_video_frame is null");
        return -1;
    }
    // What is allocated here is entered in the request, so a second call with the same request
    // describes the same block again. If the allocation fails, request and frame are unchanged.
    if (pReq->phyAddr == 0) {
        HAL_BLK_MEM_PRM request = {
            .poolType = HAL_POOL_COMMON,
            .ddrId = pReq->ddrId,
            .blkSize = pReq->size,
            .mapSize = pReq->size,
            .modId = SYSTEM_MOD_ID_JPEG,
            .reserved = {},
        };
        HAL_BLK_MEM_INFO info = {};
        if (i32 result = HAL_blkMemAlloc("Jdec", &request, &info)) {
            LOG_ERROR("mod: vdec, HAL_blkMemAlloc failed !!!");
            return result;
        }
        pReq->pixelFormat = SOC_FORMAT_YUV422;
        // Translated together with the allocation, and so only once for a block; later calls find
        // the SoC's own id.
        pReq->ddrId = pReq->ddrId == HAL_DDR_FIRST ? 0 : 1;
        pReq->blk = info.blk;
        pReq->phyAddr = info.phyAddr;
        pReq->virAddr = info.virAddr;
    }
    // The plane addresses follow from the number of pixels: for 1600 x 1200 the second lies
    // 1920000 bytes after the first, and the third 2400000.
    u32 size = pReq->width * pReq->height;
    pFrame->signature = SOC_FRAME_SIGNATURE;
    pFrame->ddrId = pReq->ddrId;
    pFrame->pixelFormat = pReq->pixelFormat;
    pFrame->width = pReq->width;
    pFrame->height = pReq->height;
    pFrame->block = pReq->blk;
    pFrame->phyAddr[0] = pReq->phyAddr;
    pFrame->phyAddr[1] = pReq->phyAddr + size;
    pFrame->phyAddr[2] = pReq->phyAddr + size * 5 / 4;
    return 0;
}
